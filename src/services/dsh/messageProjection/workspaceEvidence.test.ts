/*
 * Checks which answers `detectUnevidencedWorkspaceAnswer` reports, which tool calls prevent a
 * report, and how the search time grows with the answer. The first test varies only the answer and
 * the second only the tools, so a failure points either to the patterns or to the evidence check.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../../../../host/common/testSpeed.ts';
import { detectUnevidencedWorkspaceAnswer, type EvidenceSignal } from './workspaceEvidence.ts';

test('an answer without tool calls is reported if it counts, lists or names files', () => {
  // The order of the signals counts, because `deepEqual` compares the lists by position. 四个以上文件
  // gives none because 以上 separates 个 from 文件, and in 共有很多。12 条文档 the full stop ends the stretch
  // that may follow 共.
  const cases: [answerText: unknown, signals: EvidenceSignal[]][] = [
    ['以下 3 份材料', ['file-count']],
    ['两个文件', ['file-count']],
    ['共找到相关的 12 条文档', ['file-count']],
    ['文件清单如下', ['file-count']],
    ['四个以上文件', []],
    ['共有很多。12 条文档', []],
    ['起诉状.docx 和 证据目录.pdf', ['file-name']],
    ['请看起诉状.docx', []],
    ['工作空间里的 report.PDF', ['file-name']],
    ['工作空间里的 report.pdfx', []],
    ['目录里有 2 个文件：a.txt、b.txt', ['file-count', 'file-name']],
    ['违约金过高。', []],
    [undefined, []],
  ];
  for (const [answerText, signals] of cases)
    assert.deepEqual(
      detectUnevidencedWorkspaceAnswer({ answerText, tools: [] }),
      { violated: signals.length > 0, signals },
      String(answerText),
    );
});

test('only a completed call of a tool that looks at files counts as evidence', () => {
  // This answer always matches a count pattern, so the result depends on the tools alone.
  const isViolatedWith = (tools: unknown) =>
    detectUnevidencedWorkspaceAnswer({ answerText: '共有 3 个文件', tools }).violated;
  // The null entry must be skipped without an exception and without hiding the valid call after
  // it.
  assert.equal(isViolatedWith([null, { toolId: 'workspace_search', phase: 'completed' }]), false);
  assert.equal(isViolatedWith([{ toolId: 'contract_review', phase: 'completed' }]), false);
  assert.equal(isViolatedWith([{ toolId: 'workspace_read', phase: 'failed' }]), true);
  assert.equal(isViolatedWith([{ toolId: 'web_search', phase: 'completed' }]), true);
  assert.equal(isViolatedWith(undefined), true);
});

test('searching a long answer takes only linear time', () =>
  assertLinearForRepeats(['共', '共1', '1 ', '文件清单', '字', '.'], 200_000, (answerText) =>
    detectUnevidencedWorkspaceAnswer({ answerText, tools: [] }),
  ));
