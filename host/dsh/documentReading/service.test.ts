/*
 * Sends JSON bodies through the real request handler of the document reading service and checks
 * its answers, the requests to the worker, the permission cards and the saved files. `openTools`
 * connects the service to test materials, a scripted worker and a test clock, and `openForm`
 * builds on it for pleadings. Both hand out live objects such as `state` and `chosen`, which a
 * test changes between or even during calls to simulate a rejection, a sign-out or an abandoned
 * request. Drafts and files stay from one call to the next, so the order of calls within a test
 * matters.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { createTestClock } from '../../common/testClock.ts';
import { docx } from '../../common/testDocuments.ts';
import { MATERIAL_SESSION, openTestMaterials } from '../documentWorker/testMaterials.ts';
import { startTestWorker } from '../documentWorker/testWorker.ts';
import type { DesensitizeTurnSettings } from '../fileDesensitization/turnSettings.ts';
import { normalizeDesensitizeTurnSettings } from '../fileDesensitization/turnSettings.ts';
import { MARKER_TOKENS, tokenOf } from '../tools/markerTokenStore.ts';
import { registerSharedSpawnAgentToolService, resetSharedToolServices } from '../tools/toolServices.ts';
import { deleteElementDrafts } from './pleadingDrafts.ts';
import { createDocumentReadingToolService } from './service.ts';

type Materials = Parameters<typeof openTestMaterials>;
type SubAgentService = Parameters<typeof registerSharedSpawnAgentToolService>[0];

/**
 * Sets up one service for one test. `answer` plays the worker: it gets the method and the
 * parameters and returns the result. The returned `state`, `asked` and `cards` are the same
 * objects that the materials use, so a test can empty `asked` with `length = 0` and count from
 * there.
 */
function openTools(t: TestContext, files: Materials[1], answer?: Materials[2]) {
  const materials = openTestMaterials(t, files, answer);
  const { deps, state, scope, folder } = materials;
  const drafts = path.join(folder, 'element-drafts');
  // The settings sit in an object because `settingsOf` reads them at the time of the call. A test
  // can therefore set them after the service has been created.
  const chosen = { settings: null as DesensitizeTurnSettings | null };
  const localTools: string[] = [];
  const clock = createTestClock();
  const { handleDocumentReading, noteModelCall } = createDocumentReadingToolService({
    ...deps,
    noteLocalTool: (sessionId) => void localTools.push(sessionId),
    settingsOf: () => chosen.settings,
    draftFolder: () => drafts,
    clock,
  });
  let calls = 0;
  // Counts the calls that have started but not ended. It decides whether a new call may assume
  // that the model has read the earlier answers.
  let runningCalls = 0;
  /** Calls a tool. Returns the answer with the text for the model instead of the marker, or the refusal in one line. */
  const call = async (toolId: string, input: object = {}): Promise<Record<string, unknown>> => {
    calls += 1;
    // Gives each call an id of its own, so that two calls with the same input count as two
    // requests.
    const requestId = `${scope.workspaceId}-${calls}`;
    // `input` is spread last, so a test can replace the tool id or the session, for example to
    // call as a sub-agent.
    const body = JSON.stringify({ toolId, sessionId: MATERIAL_SESSION, requestId, ...input });
    // Reads `state.isGone` anew at each check. A test can thus abandon a call while it is already
    // running.
    const isAbandoned = () => state.isGone;
    // If no other call is running, the model has read all earlier answers.
    if (runningCalls === 0) noteModelCall(Buffer.from(''));
    // Raised only after the check above, so a call doesn't count itself. With `Promise.all([save,
    // render])` the save sees 0 and reports a model request, but the render sees 1 and reports
    // none: the service must treat the save's answer as unread.
    runningCalls += 1;
    // The count is lowered in `finally`, because a call that throws would otherwise keep it above
    // 0, and no later call would report a model request.
    const outcome = await handleDocumentReading({ authOk: true, body, isAbandoned }).finally(() => {
      runningCalls -= 1;
    });
    const { marker, error, ...answer } = JSON.parse(outcome.body);
    // The 17 characters cut off are the prefix DOCUMENT_READING_ that `refuse` puts before the
    // reason. Empty messages are filtered out, so a plain refusal reads '403 REJECTED' and one
    // with a message has it at the end.
    if (error)
      return { refusal: [outcome.status, error.code.slice(17), error.message].filter(Boolean).join(' ') };
    // The answer contains only a marker; the text for the model is in the token store. `text` is
    // added only if an entry is found, so answers without a marker can be compared as they are.
    const entry = marker && MARKER_TOKENS.documentReading.getSharedStore().lookup(tokenOf(marker));
    return { ...answer, ...(entry && { text: entry.injection }) };
  };
  const refusal = async (toolId: string, input?: object) => (await call(toolId, input)).refusal;
  return { ...materials, call, refusal, noteModelCall, chosen, drafts, localTools, clock };
}

const createSnapshot = (...texts: string[]) => ({
  status: 'succeeded',
  snapshot: { parser: 'docx', blocks: texts.map((text) => ({ text })) },
});

test('files are read with the user’s permission, and text files without the worker', async (t) => {
  const files = {
    '合同.docx': docx(['付款']),
    '说明.txt': '甲\n\n乙',
    '图.png': 'x',
    '旧档.txt': Buffer.from([0xbc, 0xd7]),
  };
  // The worker finds only a space in the image. Such a file counts as having no text and is
  // refused with 415 below, although the worker reported success.
  const { call, refusal, asked, cards, state, localTools } = openTools(t, files, (_, { format }) =>
    createSnapshot(format === 'png' ? ' ' : '甲方付款'),
  );
  assert.match(
    String((await call('contract_review', { resource: 'r1' })).text),
    /name="合同.docx" parser="docx" .*\n甲方付款\n/,
  );
  assert.deepEqual(
    [cards[0].reason, cards[0].target, cards[0].dataEgress],
    ['助手请求在本机读取一个本地合同用于审核分析', '《合同.docx》', { contentClass: 'full-content' }],
  );
  // Fixes the order of the requests: the worker is configured and the file registered before it is
  // read.
  assert.deepEqual(
    asked.map(({ method }) => method),
    ['configure', 'register_workspace_file', 'invoke'],
  );
  // Emptied so that the next check counts only the requests of the following call. That call names
  // r2 twice, which becomes one file, and it needs no worker.
  asked.length = 0;
  assert.match(
    String((await call('document_reading', { resources: ['r2', 'r2'] })).text),
    /parser="main-plain-text"/,
  );
  assert.equal(asked.length, 0);

  // The first input also replaces the tool id by an unknown one. It still gives BAD_IDENTITY,
  // because the length is checked before the tool id.
  const cases = [
    [{ identity: '甲'.repeat(51), toolId: 'x' }, '400 BAD_IDENTITY'],
    [{ resources: [] }, '400 BAD_RESOURCE'],
    [{ resource: '../a' }, '400 BAD_RESOURCE'],
    [{ resource: 'r1', outputStyle: 'formal' }, '400 BAD_OUTPUT_STYLE'],
    [{ resource: 'r9' }, '404 NOT_FOUND'],
    [{ resource: 'r3' }, '415 UNSUPPORTED 文档中未提取到可识别文字'],
    [{ resource: 'r4' }, '415 UNSUPPORTED 文档中未提取到可识别文字'],
  ] as const;
  for (const [input, expected] of cases) assert.equal(await refusal('document_reading', input), expected);
  state.decision = 'rejected';
  asked.length = 0;
  assert.equal(await refusal('document_reading', { resource: 'r2' }), '403 REJECTED');
  // Masking asks for permission as well. The card for two files names both and gives their number,
  // and after the rejection nothing is sent to the worker.
  assert.equal(await refusal('file_desensitization', { resources: ['r1', 'r2'] }), '403 REJECTED');
  assert.equal(cards.at(-1)!.target, '《合同.docx》《说明.txt》等 2 个文件');
  assert.equal(asked.length, 0);
  // Eleven calls were made: two successful ones, seven from the table and two rejected ones. The
  // one with the tool id 'x' failed before it was known as a reading call, so ten are noted,
  // including refused ones.
  assert.equal(localTools.length, 10);
});

// The three files take different paths: the worker refuses the first, the second is split at its
// blank line with Windows line ends, and the third contains a null character and counts as having
// no text. Paragraph numbers run over the readable text only.
test('evidence that can’t be read is listed for the model if other files could be read', async (t) => {
  const files = { 'a.docx': docx(['一']), 'b.txt': '二\r\n\r\n三', 'c.txt': 'x\0' };
  const { call, refusal } = openTools(t, files, (method) =>
    method === 'invoke' ? { status: 'failed', error: { code: 'unsupported_format' } } : {},
  );
  const { text } = await call('evidence_organization', { resources: ['r1', 'r2', 'r3'] });
  assert.match(
    String(text),
    /\[段1\] 二\n\[段2\] 三\n[\s\S]*- a.docx——本地暂不支持读取该格式\n- c.txt——未提取到可识别文字/,
  );
  // Skipping needs at least one readable file. With r1 and r3 nothing is left, so the call is
  // refused and the message gives the number of files.
  assert.equal(
    await refusal('evidence_organization', { resources: ['r1', 'r3'] }),
    '415 UNSUPPORTED 没有可在本地读取的材料（2 份材料超出本次处理范围）',
  );
  // case_prediction has no `shouldSkipUnreadable`, so one unreadable file refuses the whole call,
  // even though r2 could be read.
  assert.equal(await refusal('case_prediction', { resources: ['r2', 'r1'] }), '415 UNSUPPORTED');
});

test('reading ends if nobody waits for the answer or the user signs out', async (t) => {
  const { refusal, state, cancelled, asked, clock, names, scope } = openTools(t, { 'a.docx': docx(['一']) });
  // Plays a worker that is still reading when the caller leaves. Moving the clock on by a second
  // gives the service time to notice this; the answer then depends on whether a cancellation has
  // arrived.
  const readSlowly = async () => {
    state.isGone = true;
    await clock.advance(1000);
    return cancelled.length > 0 ? { status: 'failed', error: { code: 'cancelled' } } : createSnapshot('一');
  };
  state.answer = (method) => (method === 'invoke' ? readSlowly() : {});
  assert.equal(await refusal('document_reading', { resource: 'r1' }), '499 CANCELLED');
  assert.equal(cancelled.length, 1);
  state.isGone = false;
  // From here on, a request to the worker fails the test. This proves that the change of owner is
  // noticed before the file is handed over, not just before the answer.
  state.answer = () => assert.fail('the file was read');
  asked.length = 0;
  state.onCard = () => {
    state.ownerScope = 'vokt-customer:somebody-else';
  };
  for (const [toolId, input] of [
    ['document_reading', { resource: 'r1' }],
    ['file_desensitization', { resources: ['r1'] }],
  ] as const) {
    // The card handler of the previous round has changed the owner, so he is set back before each
    // call. Otherwise the second tool would start with the wrong owner and the moment of the
    // change wouldn't be tested.
    state.ownerScope = scope.ownerScope;
    assert.equal(await refusal(toolId, input), '503 UNAVAILABLE');
  }
  state.ownerScope = scope.ownerScope;
  // The same change of owner now happens while the worker starts, after permission was given. The
  // handler must be copied before `onCard` is replaced in the next line.
  state.onWorkerStart = state.onCard;
  state.onCard = () => {};
  assert.equal(await refusal('document_reading', { resource: 'r1' }), '500 WORKER_FAILED');
  assert.equal(asked.length, 0);

  state.ownerScope = scope.ownerScope;
  state.onWorkerStart = () => {};
  state.answer = (method) => {
    // The user signs out while the copy is being made. The worker does return a copy, but it must
    // not be saved, which the empty list of names shows.
    if (method === 'desensitize') state.ownerScope = null;
    return { artifact_b64: 'eA==' };
  };
  assert.equal(await refusal('file_desensitization', { resources: ['r1'] }), '503 UNAVAILABLE');
  assert.deepEqual(names(), []);

  state.ownerScope = scope.ownerScope;
  state.answer = (method) => {
    // Here the sign-out happens while the form's template is fetched. `prepare` must check the
    // owner again after that and not go on with the file.
    if (method === 'element_template') state.ownerScope = null;
    return { fields: FIELDS, ...createSnapshot('一') };
  };
  const prepare = { action: 'prepare', templateId: 't1', resource: 'r1' };
  assert.equal(await refusal('element_indictment', prepare), '503 UNAVAILABLE');
});

// No card is shown: the service compares the cases before it asks the user, so he isn't asked
// about a file that can't be read anyway.
test('a file that is attached from another case isn’t read', async (t) => {
  const { refusal, state, cards } = openTools(t, { 'a.txt': '一' });
  state.workspaceId = 'lws_another';
  assert.equal(await refusal('document_reading', { resource: 'r1' }), '403 FORBIDDEN');
  assert.equal(cards.length, 0);
});

test('if the worker dies while reading a file, only that call fails', async (t) => {
  const files = { 'a.docx': docx(['一']), 'b.docx': docx(['二']) };
  const { call, refusal, state } = openTools(t, files);
  // Starts a real worker process that exits when it is asked for a.docx and answers for other
  // files.
  const { manager } = startTestWorker(
    t,
    `if (method === 'invoke' && params.filename === 'a.docx') process.exit(1);
     say({ id, ok: true, result: { status: 'succeeded', snapshot: { blocks: [{ text: '二' }] } } });`,
  );
  // `ensure` is called for each request instead of once. After the process has died, the next
  // request therefore gets a running worker, and the second file can be read.
  state.answer = async (method, params) => (await manager.ensure())(method, params);
  assert.equal(await refusal('document_reading', { resource: 'r1' }), '500 WORKER_FAILED');
  assert.match(String((await call('document_reading', { resource: 'r2' })).text), /\n二\n/);
});

test('masked copies are made with the user’s settings and saved in the workspace', async (t) => {
  const files = { '报告.docx': docx(['甲公司']), '说明.txt': '乙', '图.png': 'x' };
  // Only the docx yields a copy. The empty result for the text file shows that a worker answer
  // without a copy is reported as a failure of this file and doesn't stop the others.
  const { call, refusal, asked, cards, chosen, names, written } = openTools(
    t,
    files,
    (method, { filename }) =>
      method === 'desensitize' && filename === '报告.docx'
        ? {
            artifact_b64: Buffer.from('copy').toString('base64'),
            masked_summary: [{ category: '手机号', count: 2.5 }],
          }
        : {},
  );
  chosen.settings = normalizeDesensitizeTurnSettings({
    maskChar: '□',
    extraTerms: [' 甲公司 ', '乙'],
    outputStem: '终稿:一',
    beautifyLayout: true,
    policyJson: '{ "a": 1 }',
    supplementary: '隐去地址',
    outputFormat: 'docx',
  });
  // With several files, the user's name for the copy isn't used, since it would fit only one: the
  // result is named after the source file. The calls with a single file further down do use it.
  const resources = ['r1', 'r2', 'r3', 'r8'];
  const answer = await call('file_desensitization', {
    resources,
    maskChar: '#',
    extraTerms: ['乙', ' 丙 ', '丁'.repeat(65)],
  });
  // The count 2.5 from the worker is cut to a whole number before the model sees it.
  assert.deepEqual(answer.desensitized, [
    { file: '报告.docx', output: '报告_脱敏.docx', maskedSummary: [{ category: '手机号', count: 2 }] },
  ]);
  // Files that can't be masked at all come first, then those that failed in the worker. This is
  // why r2 stands after r8.
  assert.deepEqual(answer.outOfScope, [
    { name: '图.png', reason: '本地暂不支持该格式' },
    { name: 'r8', reason: '文件不可访问' },
    { name: '说明.txt', reason: '脱敏处理失败（没有产出文件）' },
  ]);
  // The user's mask character wins over the model's '#'. Of the words, only the model's own are
  // reported back, trimmed and without the one of 65 characters; the user's word that the model
  // didn't send isn't named.
  assert.deepEqual([answer.maskChar, answer.extraTerms, answer.settingsApplied], ['□', ['乙', '丙'], true]);
  assert.deepEqual(
    asked.slice(0, 3).map(({ method }) => method),
    ['configure', 'register_workspace_file', 'desensitize'],
  );
  const { content_b64: _, ...maskingParams } = asked.find(({ method }) => method === 'desensitize')!.params;
  // The user's words come before the model's, and a word that both gave is sent once. The policy
  // is parsed and written anew, which removes its spaces.
  assert.deepEqual(maskingParams, {
    filename: '报告.docx',
    mask_char: '□',
    extra_terms: ['甲公司', '乙', '丙'],
    supplementary_conditions: '隐去地址',
    policy_json: '{"a":1}',
    output_format: 'docx',
  });
  assert.equal(cards[0].dataEgress, undefined);

  // The user's two words and these 58 make 60. The worker takes 50, so the model's first 48 are
  // used and 10 are reported as not masked.
  const manyWords = Array.from({ length: 58 }, (_, index) => `词${index}`);
  const { desensitized, extraTerms } = await call('file_desensitization', {
    resources: ['r1'],
    extraTerms: manyWords,
  });
  const [{ unresolvedConditions }] = desensitized as { unresolvedConditions: string[] }[];
  assert.deepEqual(unresolvedConditions, ['另有 10 个词没有遮盖：一次最多 50 个']);
  assert.deepEqual(
    extraTerms,
    manyWords.slice(0, 48),
    'the user’s own two words count towards the limit of 50',
  );
  // The second copy with the user's chosen name gets the number (2) instead of replacing the
  // first. The colon in that name has become a space.
  await call('file_desensitization', { resources: ['r1'] });
  assert.deepEqual(names().sort(), ['报告_脱敏.docx', '终稿 一_脱敏 (2).docx', '终稿 一_脱敏.docx']);
  assert.equal(written.length, 3);
  assert.equal(
    await refusal('file_desensitization', { resources: ['r3'] }),
    '415 UNSUPPORTED 没有可脱敏的材料。图.png：本地暂不支持该格式',
  );
});

test('words that the user wants masked appear neither in the copy’s name nor in the report to the model', async (t) => {
  const files = {
    '张三合同13800138000.docx': docx(['张三']),
    '买买提•吐尔逊借条.txt': '乙',
    '收据.txt': '丙',
  };
  // The worker's notes repeat the words in other spellings: another middle dot, another apostrophe
  // and capital letters. The service must recognize these too, not just the exact words from the
  // settings.
  const { call, chosen, names, asked } = openTools(t, files, (method, { filename }) => {
    if (filename === '收据.txt')
      throw new Error(`EACCES: permission denied, open '/home/林律师/张三案/收据.txt'`);
    const notes = {
      condition_notes: ['张三已遮盖', '买买提・吐尔逊、O’NEILL 已遮盖；王五（电话 13900139000）未遮盖'],
      unresolved_conditions: ['王五写作某人'],
      masked_summary: [{ category: '指定词：张三', count: 1 }],
    };
    return method === 'desensitize' ? { artifact_b64: 'eA==', output_suffix: '.txt', ...notes } : {};
  });
  // Names with a dot or an apostrophe have several spellings, so seven words are enough to reach
  // the limit of 50 texts.
  const extraTerms = ['张三', '赵六', '买买提·吐尔逊', "O'Neill", '古丽·努尔', '阿里·玉山', "D'Arcy"];
  chosen.settings = normalizeDesensitizeTurnSettings({
    extraTerms,
    supplementary: '保留日期；王五写作某人',
  });
  const answer = await call('file_desensitization', { resources: ['r1', 'r2', 'r3'] });
  // Each character of a masked word becomes one mask character, so the name with the dot gives
  // seven, while the phone number gives four whatever its length. The ending comes from
  // `output_suffix`, not from the source file.
  assert.deepEqual(names().sort(), ['□□合同□□□□_脱敏.txt', '□□□□□□□借条_脱敏.txt'].sort());
  // The worker's error contains a path with a name in it. The report keeps the kind of error and
  // drops the path.
  assert.deepEqual(answer.outOfScope, [
    { name: '收据.txt', reason: '脱敏处理失败（EACCES: permission denied, open）' },
  ]);
  // `file` is taken out before the search below, because the source file's name may still show the
  // masked word; only its phone number is replaced. The model needs this name to know which file
  // is meant.
  const { file, ...copy } = (answer.desensitized as { file: string }[])[0];
  assert.equal(file, '张三合同[已脱敏:手机号].docx');
  assert.doesNotMatch(
    JSON.stringify({ ...answer, desensitized: copy }),
    /张三|赵六|王五|保留日期|吐尔逊|Neill|139/i,
  );
  // The worker finds only exact spellings, so it also gets other spellings of each word, but at most 50 texts.
  const words = asked.find(({ method }) => method === 'desensitize')!.params.extra_terms as string[];
  assert.equal(words.length, 50);
  // The words themselves come first and the other spellings after them, so the limit cuts off
  // spellings and not words.
  assert.deepEqual(words.slice(0, extraTerms.length), extraTerms);
  assert.ok(['买买提•吐尔逊', 'O’Neill'].every((word) => words.includes(word)));
});

test('the model can send the words to mask as a string or a list, and learns if some spellings had to be left out', async (t) => {
  const { call, asked } = openTools(t, { 'a.docx': docx(['张三']) }, () => ({ artifact_b64: 'eA==' }));
  // Thirteen names. Twelve of them fit with all their spellings and thirteen don't, so the last
  // two rows of the table stand on both sides of the limit.
  const names = Array.from('甲乙丙丁戊己庚辛壬癸子丑寅', (letter) => `王${letter}`);
  // Shows the accepted forms: a text with separators, a list written as JSON text, numbered lines
  // and nested lists. The comma in the company name must not split it when the list is JSON, and
  // only a leading number is removed, not the 3 within an address.
  for (const [extraTerms, words, areManySpellings = false] of [
    ['张三丰、李四光', ['张三丰', '李四光']],
    ['["张三丰", "ABC Co., Ltd."]', ['张三丰', 'ABC Co., Ltd.']],
    [
      ['1. 张三丰、李四光', '2. 北京 3 号院'],
      ['张三丰', '李四光', '北京 3 号院'],
    ],
    [
      [['张三丰', '李四光'], ['北京 3 号院']],
      ['张三丰', '李四光', '北京 3 号院'],
    ],
    [names.slice(1), names.slice(1)],
    [names, names, true],
  ] as const) {
    const answer = await call('file_desensitization', { resources: ['r1'], extraTerms });
    const [{ unresolvedConditions }] = answer.desensitized as { unresolvedConditions?: string[] }[];
    assert.deepEqual(answer.extraTerms, words);
    assert.equal(/写法太多/.test(unresolvedConditions?.[0] ?? ''), areManySpellings);
    const { extra_terms: sought = [] } = asked.at(-1)!.params as { extra_terms?: string[] };
    assert.deepEqual(sought.slice(0, words.length), words);
  }
});

// Only the ASCII asterisk is forbidden and becomes an underscore; the full-width question mark
// stays. The second round shows that the numbering also works with the changed name.
test('on Windows, a copy is saved even if the user’s name for it contains forbidden characters', async (t) => {
  const { call, chosen, names } = openTools(t, { 'a.txt': '张三' }, () => ({ artifact_b64: 'eA==' }));
  chosen.settings = normalizeDesensitizeTurnSettings({ outputStem: '张*诉李*？' });
  // Lets the test run on other systems as well. The mock belongs to this test's context, which
  // restores the platform when the test ends.
  t.mock.property(process, 'platform', 'win32');
  for (const name of ['张_诉李_？_脱敏.docx', '张_诉李_？_脱敏 (2).docx']) {
    const { desensitized } = await call('file_desensitization', { resources: ['r1'] });
    assert.deepEqual(desensitized, [{ file: 'a.txt', output: name }]);
    assert.ok(names().includes(name));
  }
});

test('if nobody waits for the answer any more, no further masked copy and no pleading is created', async (t) => {
  const files = { 'a.txt': '一', 'b.txt': '二', 'c.txt': '三' };
  const { refusal, state, names, asked } = openTools(t, files);
  const resources = ['r1', 'r2', 'r3'];
  // The caller leaves while the second file is being masked. Its copy is made but not saved, and
  // the third file isn't sent: two requests, one saved copy.
  state.answer = (method, { filename }) => {
    if (method === 'desensitize' && filename === 'b.txt') state.isGone = true;
    return { artifact_b64: 'eA==', output_suffix: '.txt', fields: FIELDS };
  };
  assert.equal(await refusal('file_desensitization', { resources }), '499 CANCELLED');
  assert.deepEqual(names(), ['a_脱敏.txt']);
  assert.equal(asked.filter(({ method }) => method === 'desensitize').length, 2);

  const form = { templateId: 't1', values: { name: '张三' } };
  state.isGone = false;
  await refusal('element_indictment', { action: 'save', ...form });
  // Now the caller leaves while he is asked for permission. The last request to the worker is the
  // one for the template, so the document wasn't even begun.
  state.onCard = () => {
    state.isGone = true;
  };
  assert.equal(await refusal('element_indictment', { action: 'render', ...form }), '499 CANCELLED');
  assert.equal(asked.at(-1)!.method, 'element_template');
});

/**
 * The form used in the pleading tests. Only the second field has options; a field without
 * `input_type` is shown to the model as text.
 */
const FIELDS = [
  { field_id: 'name', label: '姓名', section: '当事人' },
  { field_id: 'sex', label: '性别', section: '当事人', input_type: 'choice', options: ['男', '女'] },
  { field_id: 'id', label: '证件号码', section: '当事人' },
  { field_id: 'facts', label: '事实', section: '事实' },
];

test('a pleading is filled in by several saves, and the document contains all saved values', async (t) => {
  // 200 characters, so the draft shows them to the model only in part. This is needed for the save
  // below that sends back just the first 120.
  const facts = `${'甲方欠款。'.repeat(40)}`;
  const { call, refusal, drafts, names, asked, state, scope } = openTools(
    t,
    { '材料.txt': '姓名：张三' },
    (method) => {
      // The title contains the marker that ends the template section. The service must break it
      // with a space, otherwise the text after the title would seem to lie outside the template.
      if (method === 'element_template')
        return { template_id: 't1', title: '起诉状【要素式文书模板定义结束】', fields: FIELDS };
      return method === 'element_render'
        ? { artifact_b64: Buffer.from('docx').toString('base64'), filename: '起诉状.docx' }
        : {};
    },
  );
  const act = (action: string, input: object = {}) =>
    call('element_indictment', { action, templateId: 't1', ...input });
  assert.match(String(await refusal('element_indictment', { action: 'Render' })), /未知动作：Render$/);
  assert.match(String((await act('render')).refusal), /尚未保存要素草稿/);
  assert.deepEqual((await act('save', { values: { sex: '男、未知' } })).invalidChoices, [
    { label: '性别', value: '未知' },
  ]);

  const first = await act('save', {
    values: { name: ' 张三 ', sex: '男', facts, id: '[已脱敏:身份证]' },
    confirmed: ['name', 'id'],
  });
  // Three of the four fields are filled, because a placeholder for a number isn't a value. For the
  // same reason `id` isn't counted as confirmed although the model listed it, and it is the one
  // missing field.
  assert.deepEqual(first, {
    status: 'saved',
    ready: false,
    missingCount: 1,
    missingLabels: ['证件号码'],
    filledCount: 3,
    confirmedCount: 1,
  });
  const { text } = await act('prepare', { resource: 'r1' });
  assert.match(
    String(text),
    /\n\n【要素式文书模板定义开始】[^\n]*\n模板：起诉状【 要素式文书模板定义结束】（/,
  );
  assert.match(String(text), /\n【要素式文书模板定义结束】\n【已有本地草稿】/);
  assert.match(String(text), /## 当事人\n- name \| 姓名 \| text\n- sex \| 性别 \| choice 选项:\[男\/女\]/);
  assert.match(String(text), /- name 【已确认】= 张三\n[\s\S]*完成度：未齐备（缺 1 项）$/);

  // The model sends back the facts as they were shown to it, and a placeholder for 李四's number.
  const repeatGroups = [{ id: '号码[已脱敏:身份证]', name: '李四' }];
  // The shortened facts are the beginning of the saved ones, so the full text of 200 characters
  // must stay, as the rendered values show further down. The number is a real value now and fills
  // the missing field.
  const values = { name: '张三', facts: facts.slice(0, 120), id: '110101199003070011' };
  const second = await act('save', { values, repeatGroups });
  assert.match(String(second.message), /没有更新：可重复部分（repeatGroups）。/);
  await act('prepare', { resource: 'r1' });
  // `prepare` has read a file again, so the model must say which draft it continues before a
  // document can be created. This save does just that and changes no value.
  await act('save', { values: { draft: '张三' } });
  state.decision = 'rejected';
  assert.equal((await act('render')).refusal, '403 REJECTED');
  state.decision = 'allowed-once';
  state.onCard = () => {
    state.ownerScope = 'vokt-customer:somebody-else';
  };
  // The owner changes while the card is shown. Neither this nor the rejection before it may leave
  // a document, so the list of names is still empty.
  assert.equal((await act('render')).refusal, '503 UNAVAILABLE');
  assert.deepEqual(names(), []);
  state.ownerScope = scope.ownerScope;
  state.onCard = () => {};
  const rendered = await act('render');
  assert.deepEqual([rendered.ready, rendered.fileName, names()], [true, '起诉状.docx', ['起诉状.docx']]);
  const { values: filled, repeat_groups } = asked.at(-1)!.params as {
    values: Record<string, string>;
    repeat_groups: unknown;
  };
  // The placeholder in the repeated part has become an empty text, so the document gets a gap to
  // fill in and not the placeholder.
  assert.deepEqual(
    [filled.facts, filled.id, repeat_groups],
    [facts, '110101199003070011', [{ id: '', name: '李四' }]],
  );
  assert.equal((await act('render')).fileName, '起诉状 (2).docx');

  // The template id becomes part of the draft's file name, so one with path parts must be refused.
  assert.match(String((await act('save', { templateId: '/../../t1' })).refusal), /草稿目录不可用/);
  // From here on, the sub-agent's session has the conversation as its parent. Its saves go to the
  // parent's draft, and it can read the files that are attached there.
  registerSharedSpawnAgentToolService({ parentOf: () => MATERIAL_SESSION } as unknown as SubAgentService);
  t.after(resetSharedToolServices);
  const byHim = { sessionId: 'dshs_sub-agent', values: { sex: '女' }, repeatGroups: [] };
  // The render starts while the sub-agent's save is running, and it must wait for it: the document
  // contains the new value. Four fields count as filled, since the save replaces one and adds
  // none.
  const [ofSubAgent, renderResult] = await Promise.all([act('save', byHim), act('render')]);
  assert.deepEqual([ofSubAgent.filledCount, renderResult.status], [4, 'rendered']);
  assert.equal((asked.at(-1)!.params.values as Record<string, string>).sex, '女');
  const attached = await call('document_reading', { sessionId: 'dshs_sub-agent', resource: 'r1' });
  assert.equal(attached.status, 'ok');
  // Drafts are deleted by session. Another session's id leaves the file alone, and the
  // conversation's own id removes it.
  deleteElementDrafts(drafts, 'dshs_other');
  assert.equal(readdirSync(drafts).length, 1);
  deleteElementDrafts(drafts, MATERIAL_SESSION);
  assert.equal(readdirSync(drafts).length, 0);
});

/**
 * r1 and r2 each name one client and the same company. r3 names nobody, so after reading it the
 * service can't tell whose values come next.
 */
const TWO_CLIENTS = {
  '张三.txt': '原告张三诉远山公司',
  '李四.txt': '原告李四诉远山公司',
  '补充.txt': '收据三张',
};

/** Opens a court form that is used for several clients, who all sue the same company. */
function openForm(t: TestContext) {
  const other = [
    { field_id: 'other', label: '被告名称', section: '当事人' },
    { field_id: 'place', label: '被告住所地', section: '当事人' },
    { field_id: 'signature', label: '具状人', section: '落款' },
  ];
  const fields = [...FIELDS, ...other];
  // The file name has a slash and a phone number in it, for the test that checks how such names
  // are saved and shown.
  const tools = openTools(t, TWO_CLIENTS, (method) =>
    method === 'element_template'
      ? { title: '民事起诉状', fields }
      : { artifact_b64: 'eA==', filename: '张三/远山 13800138000.docx' },
  );
  const act = (action: string, input: object = {}) =>
    tools.call('element_indictment', { action, templateId: 't1', ...input });
  // Gives one text for three cases: the refusal, the message after a save, or '' if the save went
  // through without a remark.
  const save = async (values: object) => {
    const { refusal, message = '' } = await act('save', { values });
    return String(refusal ?? message);
  };
  // Creates a document and returns the values that the worker got for it. If it is refused, the
  // text of the refusal comes back instead, so a test can check either with one call.
  const renderedValues = async () => {
    const { refusal } = await act('render');
    return refusal ?? tools.asked.at(-1)!.params.values;
  };
  return { ...tools, act, save, renderedValues };
}

/**
 * 363 characters, long enough that the first 120 are clearly a shortened form of it.
 */
const FACTS = `张三向远山公司供应钢材。${Array.from({ length: 40 }, (_, index) => `第${index + 1}批货款未付。`).join('')}`;
/**
 * A draft with both parties. It leaves out `place` and `signature`, so tests can add these later.
 */
const ZHANG = { name: '张三', sex: '男', id: '110101199003070011', other: '远山公司', facts: FACTS };

// Follows one conversation through two clients. Reading a file with any of the tools makes the
// current draft uncertain; a save that names the parties, or answers in `draft`, settles it. The
// checks compare whole sets of values, so a value that slipped over from the other client would
// show.
test('each client gets his own pleading, without another client’s data', async (t) => {
  const { call, act, save, renderedValues } = openForm(t);
  await act('prepare', { resource: 'r1' });
  assert.match(String(await renderedValues()), /尚未保存/);
  await save(ZHANG);
  assert.deepEqual(await renderedValues(), ZHANG);

  // Another file was read. It may be about 张三 and contain another number of his, which the model can't see.
  await act('prepare', { resource: 'r3' });
  assert.match(String(await renderedValues()), /尚未保存/);
  assert.match(await save({ sex: '女' }), /^400 BAD_REQUEST 读取了新的材料.*“张三、远山公司”.*draft.*“另起”/);
  // `draft` is an answer to the service and not a field, so it doesn't appear in the rendered
  // values.
  assert.match(await save({ sex: '女', draft: '张三、远山公司' }), /没有更新：证件号码（id）。.*向用户询问/);
  assert.deepEqual(await renderedValues(), { ...ZHANG, sex: '女' });

  // The model corrects name and number, and sends back the shortened facts. At first it only repeats its earlier
  // answer, so it is asked again.
  const corrected = { name: '张三峰', id: '110101199003070038', facts: FACTS.slice(0, 120) };
  const answered = { ...corrected, draft: '张三、远山公司' };
  // The answer in `draft` fits the old name, but the values contain a new one. That could be a
  // correction or another client, so the first try is refused and the same save is accepted the
  // second time.
  assert.match(await save(answered), /^400 BAD_REQUEST 当事人或签名与草稿不同/);
  assert.equal(await save(answered), '');
  // The shortened facts must not replace the full ones, even though name and number did change in
  // the same save.
  const zhang = { ...ZHANG, ...corrected, sex: '女', facts: FACTS };
  assert.deepEqual(await renderedValues(), zhang);

  // The next client's file is read with another tool. The model has to name the parties after that, too.
  await call('document_reading', { resource: 'r2' });
  assert.match(await save({ facts: '运费未付' }), /^400 BAD_REQUEST/);
  const { text } = await act('prepare', { resource: 'r2' });
  assert.doesNotMatch(String(text), /张三|已有本地草稿/);
  const next = { name: '李四', other: '远山公司' };
  // Starts a new draft. The placeholder and the shortened facts come from what the model saw of
  // the first client, so both are left out and only the two parties remain.
  await save({ ...next, id: '[已脱敏:身份证]', facts: corrected.facts, draft: '另起' });
  assert.deepEqual(await renderedValues(), next);
  // '另起' is repeated here, but a draft with this name exists already. The save goes there, as the
  // company that it doesn't send is still present below.
  await save({ name: '李四', sex: '女', draft: '另起' });

  // The model goes back to the first client, whose name it now writes with a space, and then to the second.
  await save({ name: '张 三峰', other: '远山公司' });
  assert.deepEqual(await renderedValues(), { ...zhang, name: '张 三峰' });
  // The answer names the first client while the values name the second. The parties in the values
  // decide, so the outdated answer doesn't change the first client's draft.
  await save({ ...next, draft: '张三峰、远山公司' });
  assert.deepEqual(await renderedValues(), { ...next, sex: '女' });
  assert.match(String((await act('render')).message), /（李四、远山公司）/);
  assert.match(String((await act('prepare', { resource: 'r2' })).text), /已有本地草稿[\s\S]*- name = 李四\n/);
});

test('while it is unclear whose values the model sends, they aren’t saved and no document is created', async (t) => {
  const { act, save, renderedValues, asked } = openForm(t);
  const repeatGroups = [{ name: '王五' }];
  await act('save', { values: ZHANG, repeatGroups });
  const facts = '运费未付';
  // Four unclear saves: another client's name, no party, one party of two, and an answer that
  // matches no draft. None may be stored, and until this is settled the old draft can't be turned
  // into a document either.
  for (const values of [
    { name: '李四', facts },
    { facts },
    { name: '张三', facts },
    { facts, draft: '哪份？' },
  ]) {
    assert.match(await save(values), /^400 BAD_REQUEST .*“张三、远山公司”/);
    assert.match(String(await renderedValues()), /尚未保存/);
  }
  // Naming both parties settles it. The facts and repeated parts are still the original ones,
  // which proves that the refused saves left nothing behind.
  await save({ name: '张三', other: '远山公司' });
  assert.deepEqual([await renderedValues(), asked.at(-1)!.params.repeat_groups], [ZHANG, repeatGroups]);

  await save({ name: '李四' });
  await save({ name: '李四', facts, draft: '“另起”' });
  assert.deepEqual(await renderedValues(), { name: '李四', facts });
  // 未知 isn't an option of the form, so the save fails. The corrected save doesn't name the parties: it is refused.
  await save({ name: '张三', other: '远山公司', sex: '未知' });
  assert.match(await save({ sex: '女' }), /^400 BAD_REQUEST/);
  // The answer is understood even with quotation marks around each party.
  await act('save', { values: { sex: '女', draft: '「张三」、「远山公司」' }, repeatGroups });
  // With several drafts, some models name the parties again before each document, in quotation marks.
  await save({ name: '“张三”', other: '「远山公司」' });
  assert.deepEqual(
    [await renderedValues(), asked.at(-1)!.params.repeat_groups],
    [{ ...ZHANG, sex: '女' }, repeatGroups],
  );
});

test('with drafts for several clients, a save that could be for any of them is refused with a question', async (t) => {
  const { save, renderedValues } = openForm(t);
  const wang = { name: '王五', other: '远山公司' };
  await save(ZHANG);
  await save({ ...wang, draft: '另起' });
  // The company is a party in both drafts, so naming it alone decides nothing. An empty name or
  // '另起' without any party doesn't either.
  for (const nobody of [{}, { draft: '另起' }, { other: '远山公司' }, { name: '' }]) {
    const refusalText = await save({ ...nobody, facts: '十二万元' });
    assert.match(
      refusalText,
      /^400 BAD_REQUEST 草稿不止一份.*“王五、远山公司”、“张三、远山公司”.*给出全部当事人名称/,
    );
    assert.match(String(await renderedValues()), /尚未保存/);
    // Makes the second client's draft the current one again, so that the next round starts from a
    // clear state and not from this refusal.
    await save({ ...wang, draft: '另起' });
  }
  // Later saves may just repeat the answer, or name only one party.
  const draft = '张三、远山公司';
  // After the answer, the name alone is enough, because only one of the two drafts has it.
  for (const values of [
    { facts: '十二万元', draft },
    { sex: '女', draft },
    { name: '张三', place: '上海' },
  ])
    assert.equal(await save(values), '');
  assert.deepEqual(await renderedValues(), { ...ZHANG, facts: '十二万元', sex: '女', place: '上海' });
  // The second client's draft still has just its two parties, so none of the refused facts got
  // into it.
  await save(wang);
  assert.deepEqual(await renderedValues(), wang);
});

test('a document that is requested together with a save contains the saved values, or isn’t created', async (t) => {
  const { act, save, renderedValues, names, asked, state } = openForm(t);
  // Collects the values of the documents requested so far. Looking only at the last request
  // wouldn't do, since a refused render may leave another request at the end.
  const renderedForms = () =>
    asked.flatMap(({ method, params }) =>
      method === 'element_render' ? [params.values as Record<string, string>] : [],
    );
  await save(ZHANG);
  // The second element is the text expected in the document, or null if none may be created: an
  // invalid option, a value that isn't text, an unknown field, and another client's name. In these
  // cases the model must read the answer to its save first.
  const savesBesideRender = [
    [{ facts: '六万' }, '六万'],
    [{ facts: '十万', sex: '未知' }, null],
    [{ facts: 120000 }, null],
    [{ 金额: '十万' }, null],
    [{ name: '李四', facts: '十万' }, null],
  ] as const;
  for (const [values, facts] of savesBesideRender) {
    // The result must not depend on which of the two calls arrives first, so the render has to
    // take account of a save that starts after it.
    for (const order of [
      ['save', 'render'],
      ['render', 'save'],
    ]) {
      const before = names().length;
      await Promise.all(order.map((action) => act(action, { values })));
      assert.equal(names().length - before, facts ? 1 : 0, `${order} ${JSON.stringify(values)}`);
      if (facts) assert.equal(renderedForms().at(-1)!.facts, facts);
    }
    // By now the model has read the answer to its save.
    assert.equal((await act('render')).status, 'name' in values ? undefined : 'rendered');
  }

  // One save arrives while the user is asked for permission, the next while the document is being created.
  await save({ name: '张三', other: '远山公司' });
  // A save that arrives while the card is shown is still in time for the document. The callback
  // can't wait for it, hence `void`.
  state.onCard = () => void act('save', { values: { facts: '七万' } });
  assert.equal((await act('render')).status, 'rendered');
  assert.equal(renderedForms().at(-1)!.facts, '七万');
  state.onCard = () => {};
  const { answer } = state;
  state.answer = (method, params) => {
    // Puts the normal answer back at the first document request, so the extra save is sent only
    // once.
    state.answer = method === 'element_render' ? answer : state.answer;
    if (method === 'element_render') void act('save', { values: { facts: '八万' } });
    return answer(method, params);
  };
  // The values have already gone to the worker when this save arrives, so the finished document
  // would be out of date. It is refused, and the next one contains the new value.
  assert.match(String((await act('render')).refusal), /草稿同时在保存.*单独执行 render/);
  // The unknown field from the table above is in the document: its value was saved, and only the
  // document beside it was held back.
  assert.deepEqual(await renderedValues(), { ...ZHANG, 金额: '十万', facts: '八万' });

  // Saves and documents for two clients at the same time: each document has the values of its own client.
  const zhang = act('save', { values: { sex: '女', draft: '张三、远山公司' } });
  const zhangRender = act('render');
  const li = act('save', { values: { name: '李四', other: '远山公司', draft: '另起' } });
  // The four calls start in this order. The first document must belong to the save before it, even
  // though the second save switches the draft while the document is still being made.
  await Promise.all([zhang, zhangRender, li, act('render')]);
  assert.deepEqual(
    renderedForms()
      .slice(-2)
      .map(({ name }) => name),
    ['张三', '李四'],
  );
});

test('no document is created until the model has read the message about its last save', async (t) => {
  const { act, noteModelCall } = openForm(t);
  const render = async () => (await act('render')).status;
  await act('save', { values: ZHANG });
  // A number isn't a text, so this save has a message that the model must read. `callId` links the
  // message to the request that will contain it.
  await act('save', { values: { facts: 120000 }, callId: 'call_2' });
  // This request to the model contains another call's answer, so the save's message is still unread.
  noteModelCall(Buffer.from('{"tool_call_id":"call_1"}'));
  // Both start before the model could read the first refusal, so the second isn't let through just
  // because the first was refused.
  assert.deepEqual(await Promise.all([render(), render()]), [undefined, undefined]);
  // After a refusal, any request to the model counts: the answer to the save may have been lost.
  assert.equal(await render(), 'rendered');
  await act('save', { values: { facts: 120000 }, callId: 'call_3' });
  // This request contains the answer with the save's own id, so the next document is created
  // without a refusal in between.
  noteModelCall(Buffer.from('{"tool_call_id":"call_3"}'));
  assert.equal(await render(), 'rendered');
});

test('sub-agents that fill in the same form for different clients don’t mix up their drafts', async (t) => {
  const { act, asked } = openForm(t);
  // The conversation has no parent and any other session is its sub-agent. All of them share one
  // set of drafts.
  const parentOf = (id: string) => (id === MATERIAL_SESSION ? null : MATERIAL_SESSION);
  registerSharedSpawnAgentToolService({ parentOf } as unknown as SubAgentService);
  t.after(resetSharedToolServices);
  const li = { name: '李四', other: '远山公司', facts: '运费未付' };
  const renderedValues = async (sessionId: string) => {
    assert.equal((await act('render', { sessionId })).status, 'rendered');
    return asked.at(-1)!.params.values;
  };
  await act('save', { sessionId: 'sub-1', values: ZHANG });
  // The second sub-agent names no party, and the only draft so far is its sibling's. It gets the
  // question instead of writing into that draft.
  const { refusal } = await act('save', { sessionId: 'sub-2', values: { facts: li.facts } });
  assert.match(String(refusal), /“张三、远山公司”/);
  await act('save', { sessionId: 'sub-2', values: { ...li, draft: '另起' } });
  // The first sub-agent's current draft is unchanged by the second one's save: each session
  // remembers its own.
  assert.deepEqual([await renderedValues('sub-1'), await renderedValues('sub-2')], [ZHANG, li]);
  // The conversation itself continues with the latest draft, even if a sub-agent saved it.
  assert.deepEqual(await renderedValues(MATERIAL_SESSION), li);
});

test('after a save with only empty values, the model learns that nothing was deleted, and how to delete', async (t) => {
  const { act, asked, save, renderedValues } = openForm(t);
  await save(ZHANG);
  // Empty values don't delete anything. Only the two fields that had a value are named; the
  // address was empty before.
  assert.match(
    await save({ id: '', sex: null, place: '' }),
    /没有更新：证件号码（id）、性别（sex）。.*“（删除）”/,
  );
  // As soon as a save also has a real value, the empty ones are skipped without a message.
  assert.equal(await save({ id: '', sex: '女' }), '');
  const { name, other, facts } = ZHANG;
  // The values may also come as JSON text. Two fields are deleted by the word for it, in different
  // brackets: three of seven remain filled and four are missing.
  const deleted = await act('save', { values: JSON.stringify({ id: '（删除）', sex: '【已删除】' }) });
  assert.deepEqual(
    [deleted.filledCount, deleted.missingLabels],
    [3, ['性别', '证件号码', '被告住所地', '具状人']],
  );
  assert.deepEqual(await renderedValues(), { name, other, facts });

  // Deleting a party also deletes its address. The word 删除 itself doesn't appear in the document.
  const repeatGroups = [{ name: '王五', id: '删除' }];
  await act('save', { values: { place: '上海' }, repeatGroups });
  // The document below has neither the company nor its address, and in the repeated part the word
  // for deleting has become an empty text.
  await act('save', { values: { other: '删去。', draft: '张三、远山公司' }, repeatGroups });
  assert.deepEqual(await renderedValues(), { name, facts });
  assert.deepEqual(asked.at(-1)!.params.repeat_groups, [{ name: '王五', id: '' }]);
});

test('after a save, the model learns which values weren’t saved, and that repeated parts are deleted if it doesn’t send them', async (t) => {
  const { act, renderedValues } = openForm(t);
  const save = async (values: object, more: object = {}) =>
    String((await act('save', { values, ...more })).message ?? '');
  const repeatGroups = [{ name: '王五' }];
  // Empty texts, null and empty lists count as nothing sent, even in an unknown field, so there is
  // no message.
  assert.equal(await save({ name: '张三', facts: ' ', place: null, id: [], 备注: '' }, { repeatGroups }), '');
  // A number and a list aren't saved and are reported. The unknown field is reported too, but its
  // value is kept, as the document shows.
  const dropped = await save({ facts: 120000, place: ['上海'], sex: '男', 备注: '急' }, { repeatGroups });
  assert.match(dropped, /没有保存：事实（facts）、被告住所地（place）。请写成文字.*1 个字段编号.*：备注。/);
  assert.deepEqual(await renderedValues(), { name: '张三', sex: '男', 备注: '急' });

  // Leaving out the repeated parts clears them, which is reported once. The next save has nothing
  // left to clear and gives no message.
  assert.match(await save({ sex: '女' }), /^没有收到.*repeatGroups.*已清空/);
  assert.equal(await save({ sex: '女' }), '');
  // Unlike `values`, the repeated parts aren't accepted as JSON text: they count as not received.
  assert.match(await save({ sex: '女' }, { repeatGroups: '[{"name":"王五"}]' }), /^没有收到.*repeatGroups/);

  // 500 field names of growing length, each with a phone number. The message gives the total but
  // must stay below 2000 characters and show placeholders instead of the numbers.
  const unknownValues = Array.from({ length: 500 }, (_, index) => [`${'项'.repeat(index)}13800138000`, '值']);
  const unknown = await save(Object.fromEntries(unknownValues));
  assert.match(unknown, / 500 个.*：\[已脱敏:手机号\]、/);
  assert.ok(unknown.length < 2000 && !unknown.includes('138'));
});

test('parties can be added to a pleading and removed, but not all of them', async (t) => {
  const { save, renderedValues } = openForm(t);
  await save({ name: '张三' });
  const other = { other: '远山公司', place: '上海' };
  // The draft has no company yet, so this adds a party and isn't taken for another client.
  await save(other);
  await save({ name: '张三', other: '', facts: '' });
  assert.deepEqual(await renderedValues(), { name: '张三', ...other });
  // An empty party alone could mean a deletion or a different case, so it is refused with a
  // question. With the answer in `draft`, the company is removed together with its address.
  assert.match(await save({ other: '' }), /“张三、远山公司”/);
  await save({ other: '', draft: '张三、远山公司' });
  assert.deepEqual(await renderedValues(), { name: '张三' });
  // Emptying all parties would leave a draft that can't be found by name, so the name stays while
  // the other value is saved.
  await save({ name: '', other: '', sex: '男' });
  assert.deepEqual(await renderedValues(), { name: '张三', sex: '男' });
});

// The saves here send no repeated parts, yet these stay, because the saves contain only parties
// and a signature. In the test above, a save with another field clears them.
test('a signature can be added and emptied, and the repeated parts stay', async (t) => {
  const { act, save, renderedValues, asked } = openForm(t);
  const repeatGroups = [{ name: '王五' }];
  await act('save', { values: ZHANG, repeatGroups });
  assert.equal(await save({ name: '张三', other: '远山公司', signature: '张三' }), '');
  assert.deepEqual(await renderedValues(), { ...ZHANG, signature: '张三' });
  // An empty signature does delete the old one, without the special word that other fields need.
  assert.equal(await save({ signature: '' }), '');
  assert.deepEqual([await renderedValues(), asked.at(-1)!.params.repeat_groups], [ZHANG, repeatGroups]);
});

test('a draft from an older version can be used, but needs a new save if files were read since', async (t) => {
  const { renderedValues, drafts, save } = openForm(t);
  // Writes the draft directly to disk under the name that the service looks for, made from the
  // session and the template id. `readings` lists files that were read after the draft's own
  // `files`.
  const storeOldDraft = (readings: readonly string[][]) => {
    const draft = { templateId: 't1', sessionId: MATERIAL_SESSION, values: ZHANG, updatedAt: '2026-01-01' };
    const material = { files: ['lf_1'], readings, promptId: '' };
    mkdirSync(drafts, { recursive: true });
    writeFileSync(path.join(drafts, `${MATERIAL_SESSION}-t1.json`), JSON.stringify({ ...draft, material }));
  };
  storeOldDraft([]);
  assert.deepEqual(await renderedValues(), ZHANG);
  // A file was read that the draft doesn't include, so its parties must be confirmed. The save
  // below names only these, and the stored values are used unchanged.
  storeOldDraft([['lf_2']]);
  assert.match(String(await renderedValues()), /尚未保存/);
  await save({ name: '张三', other: '远山公司' });
  assert.deepEqual(await renderedValues(), ZHANG);
});

test('a pleading’s file name loses slashes, and the model sees it without the phone number', async (t) => {
  const { act, save, names, cards } = openForm(t);
  await save({ name: '张三', other: '远山公司' });
  assert.equal((await act('render')).fileName, '张三 远山 [已脱敏:手机号].docx');
  // On disk the file keeps the phone number, so the user finds the name he expects; only the
  // answer to the model has the placeholder. The slash is replaced in both, since it would
  // otherwise separate folders.
  assert.deepEqual(names(), ['张三 远山 13800138000.docx']);
  assert.equal(cards.at(-1)!.target, '《民事起诉状》（张三、远山公司）');
});
