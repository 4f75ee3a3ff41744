/*
 * Checks how `validateCloudDelegateTerminal` grades the end of a cloud task, and when
 * `workflowRetryExhaustedNotices` tells the model to stop retrying. A table pairs raw input, some
 * of it malformed, with the expected status and issues, and one loop runs through it. The wording
 * of two notices that contain numbers or types is compared separately, because the loop only
 * counts the notices.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateCloudDelegateTerminal } from './delegationQuality.ts';
import { WORKFLOW_RETRY_EXHAUSTED_GUIDANCE, workflowRetryExhaustedNotices } from './workflowRisk.ts';

const artifact = (artifactId: unknown, artifactType: unknown) => ({ artifactId, artifactType });

/**
 * The first four values describe the end of a task. The last two are the status that the model gets, and the issues
 * found.
 */
type Case = [
  terminalStatus: unknown,
  answerText: unknown,
  artifacts: unknown,
  capabilityId: unknown,
  string,
  string[],
];

/**
 * `constructor` is a key that plain objects inherit. A lookup that found it would yield a function
 * without a list of formats, and checking `pptx` against that would throw. In `[null, []]`, the
 * `null` is dropped, but the empty array is an object and counts as a file without an id.
 */
const cases: Case[] = [
  [
    'completed',
    ' \n',
    [],
    'legal.element.indictment',
    'partial',
    ['completed-empty-result', 'artifact-count-below-expected'],
  ],
  [
    'completed',
    '见附件',
    [artifact('  ', 'docx')],
    'legal.document.write',
    'partial',
    ['artifact-reference-unreachable', 'artifact-count-below-expected'],
  ],
  [
    'completed',
    '见附件',
    [artifact('1', 'DOCX '), artifact('2', 'xlsx'), artifact('3', 'pdf')],
    'legal.contract.review',
    'partial',
    ['artifact-type-mismatch'],
  ],
  [
    'completed',
    '见附件',
    [artifact('1', 'docx'), artifact('2', 'zip')],
    'legal.contract.review',
    'completed',
    [],
  ],
  ['completed', '', [artifact('1', 'pptx')], 'constructor', 'completed', []],
  ['completed', '答复', 'none', undefined, 'completed', []],
  ['completed', '答复', [null, []], 'legal.law.search', 'partial', ['artifact-reference-unreachable']],
  ['partial', '', [artifact('', '')], 'legal.law.search', 'partial', []],
  ['partial', 3, [null], 'legal.law.search', 'failed', ['partial-without-result']],
  ['unsupported', '', [artifact('1', 'pdf')], '', 'failed', ['unsupported-without-reason']],
  ['needs_input', ' ', [artifact('1', 'pdf')], '', 'failed', ['needs-input-without-guidance']],
  ['needs_input', '请上传合同', [], '', 'needs_input', []],
  ['failed', '', [], '', 'failed', []],
  ['cancelled', '', [], '', 'cancelled', []],
  ['Completed', '答复', [], '', 'failed', ['unknown-terminal-status']],
  [undefined, '答复', [], '', 'failed', ['unknown-terminal-status']],
];

test('a result that is incomplete for its status gets a lower status, with the reasons', () => {
  for (const [terminalStatus, answerText, artifacts, capabilityId, effectiveStatus, issues] of cases) {
    const verdict = validateCloudDelegateTerminal({ terminalStatus, answerText, artifacts, capabilityId });
    // The notices are taken out because `deepEqual` would otherwise need their full texts in the
    // table.
    const { notices, ...rest } = verdict;
    // Both flags follow from the table: a row without issues keeps its status, so `partial` with
    // an empty list is not a downgrade.
    assert.deepEqual(rest, {
      effectiveStatus,
      downgradedToPartial: issues.length > 0 && effectiveStatus === 'partial',
      downgradedToFailed: issues.length > 0 && effectiveStatus === 'failed',
      issues,
    });
    assert.equal(notices.length, issues.length);
  }
});

test('a notice about missing files or a wrong file type says what was expected and what was received', () => {
  const notices = (capabilityId: string, artifactType: string) =>
    validateCloudDelegateTerminal({
      terminalStatus: 'completed',
      answerText: '见附件',
      artifacts: [artifact('', artifactType)],
      capabilityId,
    }).notices;
  // The count is the second notice, because the file without an id is first reported as
  // unreachable. That file doesn't count, so 0 of 1 were received.
  assert.equal(
    notices('legal.element.indictment', 'docx')[1],
    '质量校验提示：该能力完成判据要求至少 1 个文件产物，本次实际 0 个，已按「部分完成」处理。',
  );
  // The type is quoted without its spaces but with its capitals, although the comparison ignores
  // case.
  assert.equal(
    notices('legal.contract.review', ' XLSX ')[1],
    '质量校验提示：产物类型「XLSX」不在该能力声明的产物类型（markdown、docx）内，已按「部分完成」处理。',
  );
});

test('the model is told to stop retrying only if a task failed and its retry is used up', () => {
  const notices = (terminalStatus: unknown, retryExhausted: unknown) =>
    workflowRetryExhaustedNotices({ terminalStatus, retryExhausted });
  assert.deepEqual(notices('failed', true), [WORKFLOW_RETRY_EXHAUSTED_GUIDANCE]);
  // The number 1 is not accepted in place of `true`.
  assert.deepEqual([...notices('cancelled', true), ...notices('failed', 1)], []);
});
