/*
 * Checks the text and rows that trace events turn into, with tables of inputs and exact expected
 * outputs. The first tests call `sanitizeTraceText` directly, including its length limit, its
 * option for number slashes and its running time. The later ones pass whole events through
 * `projectTraceEvent`, which cleans summaries with that same function, and compare the title,
 * summary, status and key of the row. The tests share only constant strings, so they can run in
 * any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../../../host/common/testSpeed.ts';
import { projectTraceEvent, sanitizeTraceText } from './safeTraceProjection.ts';

/**
 * Written out instead of imported, so a change to `DSH_TRACE_MASKED` makes these tests fail.
 */
const MASKED = '〈已脱敏〉';
const token = `eyJ${'a'.repeat(10)}`;

test('paths, addresses, tokens and phone numbers are removed from a text, and the rest stays', () => {
  const cases: [text: unknown, shown: string][] = [
    ['请查看 /Users/a/cases/起诉状.docx。', '请查看 起诉状.docx。'],
    [
      '见~/材料/合同.pdf，和C:\\Users\\a\\判决书.doc、\\\\server\\share\\证据.xlsx',
      '见合同.pdf，和判决书.doc、证据.xlsx',
    ],
    ['打开 /a/b.txt, 再看 https://user@example.com/x?y=/z; 完', '打开 b.txt, 再看 z; 完'],
    ['file://host/ 与 https://example.com 与 ~/ 与 /', `${MASKED} 与 example.com 与 ${MASKED} 与 ${MASKED}`],
    ['“/a/b”（/c/d）3://e/f', '“b”（d）3:f'],
    ['甲/乙 1/2 C:/x', '甲乙 12 C:x'],
    [`eyJ${'a'.repeat(9)} ${token}.${token}.签名`, `eyJ${'a'.repeat(9)} ${MASKED}.${MASKED}.签名`],
    ['电话13812345678转 138123456789 12812345678', `电话${MASKED}转 138123456789 12812345678`],
    ['\u0000 一\t二\n三\u007f ', '一\t二\n三'],
    ['😀'.repeat(80), '😀'.repeat(80)],
    ['😀'.repeat(81), `${'😀'.repeat(80)}…`],
    [undefined, ''],
  ];
  for (const [text, shown] of cases) assert.equal(sanitizeTraceText(text), shown);
  // A `maxLen` of 0 turns cutting off, so 100 characters stay although the default limit is 80.
  assert.equal(sanitizeTraceText('字'.repeat(100), { maxLen: 0 }), '字'.repeat(100));
});

test('slashes in fractions and dates can stay, but not those in a path', () => {
  // In "1//2" neither slash has a digit on both sides, so the path begins at the first one and
  // only its last part, "2", is kept after the "1".
  const cases: [text: string, shown: string][] = [
    ['付1/3，于2024/05/01前', '付1/3，于2024/05/01前'],
    ['/data/2024/05/01 甲/乙 1//2', '01 甲乙 12'],
    // If the text was cut or masked after a slash, sanitizing it again must not change it.
    ['1/13812345678', `1/${MASKED}`],
    [`${'字'.repeat(18)}1/2`, `${'字'.repeat(18)}1/…`],
  ];
  for (const [text, shown] of cases) {
    const once = sanitizeTraceText(text, { maxLen: 20, keepNumberSlashes: true });
    assert.equal(once, shown);
    // The last case has 21 characters and is cut to 20, right after the slash. The second pass
    // keeps that slash only because "…" counts as a digit, then cuts the added "…" and appends it
    // again.
    assert.equal(sanitizeTraceText(once, { maxLen: 20, keepNumberSlashes: true }), shown);
  }
});

test('the time to sanitize a text grows only linearly with its length', () =>
  assertLinearForRepeats(['a', '1', 'eyJ', 'a:', '...a', '/.', ' '], 300_000, (run) =>
    sanitizeTraceText(run, { keepNumberSlashes: true }),
  ));

test('a row shows the Chinese name of the tool, and what it searches for or why it failed', () => {
  const proposed = (toolId: string, summary: string) => ({
    type: 'tool.proposed',
    callId: 'c',
    toolId,
    summary,
  });
  const failed = (errorCode?: string) => ({
    type: 'tool.completed',
    callId: 'c',
    toolId: 'web_search',
    isError: true,
    errorCode,
  });
  // "constructor" is a property that every plain object inherits, so the name lookup must accept
  // own keys only. For `cloud_delegate` the proposed summary is a capability id: it selects the
  // title, and the row's summary stays empty.
  const cases: [event: object, title: string, summary: string, status: string][] = [
    [proposed('legal_retrieval', '合同法 违约金'), '法条检索', '检索：合同法 违约金', 'running'],
    [proposed('present', '/a/b.pdf'), '交付文件', 'b.pdf', 'running'],
    [proposed('web_search', ' {"query":"x"}'), '联网搜索', '', 'running'],
    [proposed('web_search', 'call "toolId" x'), '联网搜索', '', 'running'],
    [proposed('Workspace_Read', ''), '系统操作', '', 'running'],
    [proposed('constructor', ''), '系统操作', '', 'running'],
    [proposed('cloud_delegate', 'legal.contract.review'), '合同审核专家', '', 'running'],
    [proposed('cloud_delegate', 'legal.general.qa'), '通用问答', '', 'running'],
    [proposed('cloud_delegate', 'legal.unknown.thing'), '专业任务处理', '', 'running'],
    [proposed('cloud_delegate', 'legal.Contract.review'), '专业任务处理', '', 'running'],
    [{ type: 'tool.started', callId: 'c', toolId: 'bash' }, '受限系统操作', '', 'running'],
    [
      { type: 'tool.completed', callId: 'c', toolId: 'bash', isError: false },
      '受限系统操作',
      '已完成',
      'done',
    ],
    [failed('WEB_SEARCH_DENIED'), '联网搜索', '需要你的允许才能执行', 'failed'],
    [failed('TOOL_TIMEOUT'), '联网搜索', '失败', 'failed'],
    [failed(), '联网搜索', '失败', 'failed'],
    [
      { type: 'cloud.progress', taskId: 't', title: '第1/3步', capabilityId: 'legal.document.read' },
      '文档阅读',
      '第1/3步',
      'running',
    ],
    [{ type: 'cloud.progress', taskId: 't', title: '[1]' }, '专业任务处理', '', 'running'],
  ];
  for (const [event, title, summary, status] of cases) {
    const row = projectTraceEvent(event, { sessionId: 's', turnId: 't1' });
    // If no row is returned, the three values are undefined and the comparison fails, with the
    // event as the message.
    assert.deepEqual(
      [row?.title, row?.summary, row?.status],
      [title, summary, status],
      JSON.stringify(event),
    );
  }
});

test('a tool call gets a row in each turn, a cloud task gets one row in the session, and incomplete events get no row', () => {
  const call = { type: 'tool.started', callId: 'c', toolId: 'bash' };
  const stage = { type: 'cloud.progress', taskId: 'task', title: '' };
  // Gives undefined when there is no row, so the null cases below call `projectTraceEvent`
  // directly.
  const keyOf = (event: unknown, context: unknown) => projectTraceEvent(event, context)?.key;
  assert.equal(keyOf(call, { sessionId: 's', turnId: 't1' }), 's:t1:c:tool');
  assert.equal(keyOf(call, { sessionId: 's' }), 's:-:c:tool');
  assert.equal(keyOf(stage, { sessionId: 's', turnId: 't1' }), 's:-:task:cloud.progress');
  assert.equal(keyOf(stage, { sessionId: 's', turnId: 't2' }), 's:-:task:cloud.progress');
  const context = { sessionId: 's' };
  for (const [event, turnContext] of [
    [{ ...call, callId: '' }, context],
    [{ ...call, toolId: 7 }, context],
    [{ ...stage, taskId: undefined }, context],
    [call, {}],
    [call, null],
    [null, context],
    [{ type: 'answer.delta', turnId: 't1', text: 'x' }, context],
  ])
    assert.equal(projectTraceEvent(event, turnContext), null);
});
