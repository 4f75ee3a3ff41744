/*
 * Checks the progress texts with tables of inputs and exact expected strings, so rewording a text
 * or reordering the rules in `phase.ts` means updating these tables.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deriveTurnPhase, dshToolPhaseText, type TurnProgress } from './phase.ts';

test('the text for a running tool comes from the first rule that matches its id', () => {
  // Stems match anywhere in the lowercased id: 'credited' contains 'edit', but 'document_writing'
  // lacks 'write'. 'lookup_read' fits two rules, and the earlier one wins.
  const cases: [text: string, ids: unknown[]][] = [
    ['正在读取本机文件…', ['workspace_read', 'document_reading', 'lookup_read']],
    ['正在检索…', ['legal_retrieval', 'kb_search', 'Web_Search']],
    ['正在生成文档…', ['todo_write', 'credited']],
    ['正在执行操作…', ['workspace_list', 'document_writing', 'present', undefined]],
  ];
  for (const [text, ids] of cases) for (const id of ids) assert.equal(dshToolPhaseText(id), text);
});

test('an ended turn shows its result; a running one shows a request to stop, or else its tool, answer or thinking', () => {
  const running = { toolId: 'kb_search', phase: 'running' } as const;
  const ended = { toolId: 'workspace_read', phase: 'failed' } as const;
  // Rows combine competing states to fix their priority. In the third, the running tool wins
  // although a failed one follows it. The answer ' ' counts as text because it isn't trimmed.
  const cases: [turn: TurnProgress, text: string][] = [
    [{ status: 'failed', cancelRequested: true, tools: [running] }, '任务失败'],
    [{ status: 'streaming', cancelRequested: true, tools: [running] }, '正在停止…'],
    [{ status: 'streaming', tools: [running, ended], answerText: '答' }, '正在检索…'],
    [{ status: 'streaming', tools: [ended], answerText: '' }, '正在生成回答…'],
    [{ status: 'streaming', tools: [], answerText: ' ' }, '正在生成回答…'],
    [{ status: 'streaming' }, '正在思考…'],
  ];
  for (const [turn, text] of cases) assert.equal(deriveTurnPhase(turn), text);
});
