import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { mkdirSync, renameSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { pdf } from '../../common/testDocuments.ts';
import { registerLocalWorkspaceEntryPoints } from '../../localWorkspace/access.ts';
import { openTestWorkspace } from '../../localWorkspace/testStore.ts';
import { getSharedWorkspaceReadTokenStore, substituteWorkspaceReadMarkersInText } from '../outsideNames.ts';
import type { LocalApprovalAsk } from '../permissionBroker/approvalChannel.ts';
import type { ClientToolRequest } from '../permissionBroker/toolDecision.ts';
import { createTestExtraction } from '../resourceContext/fileText/testExtraction.ts';
import {
  createDefaultWorkspaceResourceStoreAdapter,
  type ImageOcrReader,
  type PromptOcrContext,
  registerDocumentExtraction,
  registerSharedWorkspaceAiReadSource,
} from '../resourceContext/index.ts';
import type { ApprovalCardText } from '../tools/authorizeToolCall.ts';
import { authorizeFileCall, forgetRefusedFiles } from '../tools/guardedFiles.ts';
import { registerSharedSpawnAgentToolService, resetSharedToolServices } from '../tools/toolServices.ts';
import { createWorkspaceToolService, type WorkspaceToolDeps } from './service.ts';

/**
 * The session of each call that doesn't name another one. Several tests share it, so what is
 * remembered by session can carry over from one test to the next.
 */
const SESSION = 'dshs_12345678';

/**
 * Creates a workspace with these files, and the tools for reading them. By default, the user allows the assistant to
 * read files.
 */
function openTools(
  t: TestContext,
  names: Record<string, string | Uint8Array>,
  more: Partial<WorkspaceToolDeps> = {},
) {
  const { store, scope, root, addFile, clock } = openTestWorkspace(t);
  for (const [name, content] of Object.entries(names)) addFile(name, content);
  // The scan enters the files in the index. Without it, `idOf` finds no ids for them.
  store.scanWorkspace(scope);
  const state = {
    aiRead: true,
    answer: 'allowed-once' as 'allowed-once' | 'rejected',
    isDenied: false,
    ownerScope: scope.ownerScope,
    workspaceId: scope.workspaceId as string | null,
  };
  // The host's side of the workspace: it tells the store's users who the owner is. The open
  // workspace comes from the service's own `activeWorkspaceId` below, so this one may return null.
  const access = {
    store,
    activeWorkspaceId: () => null,
    // An empty owner stands for a missing identity and throws. The test of error codes expects a
    // 503 from this, and not the 403 that another owner gets.
    ownerScope() {
      if (state.ownerScope === '') throw new Error('desktop customer identity unavailable');
      return state.ownerScope;
    },
  };
  // Registering returns the function that undoes it, and `t.after` calls that at the end of the
  // test, so the next test doesn't get this workspace.
  t.after(registerLocalWorkspaceEntryPoints({ getDshLocalWorkspaceAccess: () => access }));
  t.after(registerSharedWorkspaceAiReadSource({ aiReadFor: () => state.aiRead }));
  const asked: string[] = [];
  const log: string[] = [];
  const readFileIds: string[] = [];
  // The duration differs from run to run, so it is cut out. The remaining lines can be compared
  // word for word.
  const write = (line: unknown) => void log.push(`${line}`.replace(/ durationMs=\d+/, ''));
  const service = createWorkspaceToolService({
    broker: {
      // The value of `via` turns up again in the log as `via=read-only-workspace`. As it isn't
      // `approval`, a later refusal of the file withholds a text that was read this way.
      decide: ({ toolId }: ClientToolRequest) =>
        state.isDenied
          ? { kind: 'deny', reason: 'invalid-capability' }
          : { kind: 'allow', via: 'read-only-workspace', capabilityKey: `tool:${toolId}` },
    },
    channel: {
      // Records what the user would see: reason, target and kind of content, joined by spaces.
      // Absent parts are left out, so a card without `dataEgress` ends after the file name. A
      // rejection must also call `onRefused`, because this is how the file is remembered as
      // refused.
      async askLocal({ reason, target, dataEgress, onRefused }) {
        asked.push([reason, target, dataEgress?.contentClass].filter(Boolean).join(' '));
        if (state.answer === 'rejected') onRefused?.();
        return state.answer;
      },
      // An arbitrary number that `pendingApprovals()` must pass on unchanged.
      pendingCount: () => 2,
    },
    activeWorkspaceId: () => state.workspaceId,
    noteRead: (_, fileId) => void readFileIds.push(fileId),
    logger: { info: write, warn: write },
    ...more,
  });
  // A repeated request id gets the stored answer instead of a new read, so each call needs its
  // own. The count starts at 1 in every test, so the workspace id is put in front of it.
  let calls = 0;
  const call = async (toolId: string, input: object = {}) => {
    calls += 1;
    // `input` comes last, so a test can replace the session or request id. Fields that are
    // undefined vanish from the JSON, as `pageToken` does for the first page.
    const body = JSON.stringify({
      toolId,
      sessionId: SESSION,
      requestId: `${scope.workspaceId} ${calls}`,
      ...input,
    });
    // One entry point serves all three tools. The `toolId` in the body selects which one runs.
    const { status, body: answer } = await service.handleWorkspaceRead({ authOk: true, body });
    return { status, answer: JSON.parse(answer) };
  };
  // Joins status and code, for example `403 WORKSPACE_READ_DENIED`. A call that succeeds gives
  // `200 undefined`, so it can't pass for a refusal.
  const refusal = async (toolId: string, input?: object) => {
    const { status, answer } = await call(toolId, input);
    return `${status} ${answer.error?.code}`;
  };
  // Compares the bare file name, without its folder, and returns the first match. An unknown name
  // throws here, before any request is sent.
  const idOf = (name: string) =>
    store.listFiles({ ...scope, limit: 500 }).find((file) => file.name === name)!.id;
  /** Reads a file and returns the text that the model gets. */
  const read = async (name: string, input: object = {}) => {
    const { status, answer } = await call('workspace_read', { fileId: idOf(name), ...input });
    assert.equal(status, 200, JSON.stringify(answer));
    // The pattern must match the whole marker. If its form changes, this throws instead of reading
    // a wrong token.
    const token = /^\[morvelin-workspace-read (wsk_\w+)\]$/.exec(answer.marker)![1];
    // The injection wraps the text in three lines before it and two after it. These are cut off,
    // and line breaks within the text are kept.
    return getSharedWorkspaceReadTokenStore().lookup(token)!.injection.split('\n').slice(3, -2).join('\n');
  };
  return {
    service,
    call,
    refusal,
    read,
    idOf,
    state,
    asked,
    log,
    readFileIds,
    store,
    scope,
    root,
    addFile,
    clock,
  };
}

// The folder's files are added a second later, so the first place of the statement can't be due to
// its being the newest. Three files match and the limit is 2, so the result is truncated.
test('a search for a client finds the files in his folder, after those that are named after him', async (t) => {
  const { call, addFile, clock, store, scope } = openTools(t, { '盛达钢材对账单.txt': '' });
  clock.now += 1000;
  for (const name of ['债权申报表.txt', '营业执照.txt']) addFile(`0007 盛达钢材公司/${name}`);
  store.scanWorkspace(scope);
  const { answer } = await call('workspace_search', { query: '盛达钢材', limit: 2 });
  assert.equal(answer.candidates[0].fileName, '盛达钢材对账单.txt');
  assert.equal(answer.candidates.length, 2);
  assert.equal(answer.truncated, true);
});

test('the agent finds a file by its name and reads it, and reads a long file in segments', async (t) => {
  // Each of these characters takes three bytes in UTF-8, so with the final 完 the file has 330,003
  // bytes. The test expects six segments of it.
  const long = '长'.repeat(110_000);
  let timesRead = 0;
  // Wraps the real adapter to count how often a file is read from its start. A long file is
  // fetched in several pages, but only the one at offset 0 counts.
  async function getAdapter() {
    const adapter = (await createDefaultWorkspaceResourceStoreAdapter())!;
    const readTextPage: typeof adapter.readTextPage = (page) => {
      timesRead += Number(page.offset === 0);
      return adapter.readTextPage(page);
    };
    return { ...adapter, readTextPage };
  }
  const files = {
    '催款函 (2).txt': '请付款',
    '采购合同.txt': '甲方应当付款',
    '聊天.txt': `${long}完`,
    'b.md': 'b',
  };
  const { call, read, idOf, log, clock } = openTools(t, files, { getAdapter });
  const { answer } = await call('workspace_search', { query: ' 合同 ', limit: 1 });
  const [{ updatedAt, ...found }] = answer.candidates;
  const fileId = idOf('采购合同.txt');
  // Six characters of three bytes each make 18 bytes. `updatedAt` is taken out first because it is
  // checked separately.
  assert.deepEqual(found, { fileId, fileName: '采购合同.txt', fileType: 'txt', sizeBytes: 18 });
  assert.equal(updatedAt, clock.now - 3_600_000, 'when the file was changed, and not when the host found it');
  // The segment number is sent as a string here. The short text still comes back whole and the
  // call isn't refused.
  assert.equal(await read('采购合同.txt', { segment: '2' }), '甲方应当付款');
  // The order follows the read: OCR is loaded before the file is resolved, and the audit line is
  // written after the answer has been registered.
  assert.deepEqual(log.slice(-3), [
    'workspace_read ocr fallback unavailable: loadOcrContextDep=missing',
    'workspace read issued: bytes=18 truncated=false via=read-only-workspace',
    `workspace tool audit: tool=workspace_read decisionVia=ai-read-consent fileId=${fileId} truncated=false reason=broker=read-only-workspace`,
  ]);

  // Starts the count anew, so that the short file read above has no part in it.
  timesRead = 0;
  // The six requests start together but have the same key, so `readText` lets them run one after
  // another. The first one stores the whole text and the other five take their segments from it,
  // hence a single read.
  const segments = await Promise.all([1, 2, 3, 4, 5, 6].map((segment) => read('聊天.txt', { segment })));
  // Without their heading lines, the segments must add up to the exact text. This shows that
  // nothing is lost or repeated where two segments meet.
  assert.equal(
    segments.map((text, index) => text.replace(`【分段 ${index + 1}/6】\n`, '')).join(''),
    `${long}完`,
  );
  assert.equal(timesRead, 1);
  // Without a segment number, or with one past the end, the agent gets a notice with the number of
  // segments. Segment 7 of 6 isn't an error.
  for (const input of [{}, { segment: 7 }])
    assert.match(await read('聊天.txt', input), /^《聊天\.txt》为超长文档.*\n.*共 6 段/);

  // The model sees file names without brackets, so it also searches for them without brackets.
  const byToldName = await call('workspace_search', { query: '催款函 2 .txt' });
  assert.equal(byToldName.answer.candidates[0]?.fileId, idOf('催款函 (2).txt'));
});

test('if a long file has changed, the next question reads the new text, even before a scan', async (t) => {
  // The running prompt is part of the key under which a long text is kept, so changing this
  // variable acts as the user's next question.
  let prompt = 'r1';
  const { read, addFile } = openTools(
    t,
    { '合同.txt': '旧'.repeat(110_000) },
    { runningPrompt: () => prompt },
  );
  assert.match(await read('合同.txt', { segment: 1 }), /旧$/);
  // The file changes on disk without a scan, so the index still has the old hash. With `r1` still
  // running, segment 2 comes from the stored text.
  addFile('合同.txt', '新'.repeat(110_000));
  assert.match(
    await read('合同.txt', { segment: 2 }),
    /旧$/,
    'all segments in one answer are from the same text',
  );
  // The key now ends in `r2`, under which nothing is stored, so the file is read again.
  prompt = 'r2';
  assert.match(await read('合同.txt', { segment: 2 }), /新$/);
});

test('the agent sees different names for files with the same name, and phone numbers in names are masked', async (t) => {
  const names = ['张三案/借条.txt', '李四案/借条.txt', '王五 13800138000.txt'];
  // Each file contains its own path, so the text shows which of the files with the same name was
  // read.
  const { call } = openTools(t, Object.fromEntries(names.map((name) => [name, name])));
  const find = async (query: string) => {
    const { answer } = await call('workspace_search', { query });
    return answer.candidates.map(({ fileName }: { fileName: string }) => fileName).sort();
  };
  assert.deepEqual(await find('借条'), ['张三案 借条.txt', '李四案 借条.txt']);
  assert.deepEqual(await find('王五'), ['王五 [已脱敏:手机号].txt']);
  assert.deepEqual(await find('王五 [已脱敏:手机号]'), ['王五 [已脱敏:手机号].txt']);

  // The agent may write the path with a slash, with a backslash and no extension, or with a
  // full-width space and capitals. Each form must find just the one file.
  for (const query of ['李四案/借条.txt', '李四案\\借条', '李四案　借条.TXT'])
    assert.deepEqual(await find(query), ['李四案 借条.txt'], query);
  const { answer } = await call('workspace_search', { query: '李四案 借条.txt' });
  const read = await call('workspace_read', { fileId: answer.candidates[0].fileId });
  const [, token = ''] = /(wsk_\w+)/.exec(read.answer.marker) ?? [];
  const injection = getSharedWorkspaceReadTokenStore().lookup(token)?.injection ?? '';
  // The name in the frame has a space instead of the slash, while the text below it keeps the
  // slash: names are changed for the model, but this text isn't.
  assert.match(injection, / name="李四案 借条\.txt" [\s\S]*\n李四案\/借条\.txt\n/);
});

test('without consent, the user is asked about each file, and no file is uploaded to the cloud', async (t) => {
  for (const level of ['info', 'warn'] as const) t.mock.method(console, level, () => {});
  t.after(registerDocumentExtraction(createTestExtraction(t).extraction));
  const uploads: string[] = [];
  let prompt = 'r1';
  let isStopping = false;
  // Recognizing a page fails each time, so the cloud is the next resort. The result then tells
  // what happened: 云端文字 means that the file was uploaded, and 甲, the PDF's own text, means that it
  // wasn't.
  const getOcrContext = async (): Promise<PromptOcrContext> => ({
    createPageRecognizer() {
      // Changes the prompt after the read has begun. `isStopped` compares the prompt with the one
      // from the start of the read, so it now returns true.
      if (isStopping) prompt = 'r2';
      return async () => ({ ok: false, kind: 'failed' });
    },
    ...{ maxOcrPages: 1, timeoutMs: 1000, budgetMsPerTurn: 1000, cache: null },
    async cloudOcrFallback({ filename }) {
      uploads.push(filename);
      return '云端文字';
    },
  });
  const files = { '合同.pdf': pdf(['甲']) };
  const { refusal, read, idOf, state, asked, readFileIds } = openTools(t, files, {
    getOcrContext,
    runningPrompt: () => prompt,
  });
  assert.equal(await read('合同.pdf'), '云端文字');
  assert.deepEqual(asked, []);
  // Without consent, the user's approval allows the read, but `mayUpload` stays false and the
  // cloud isn't called. The card doesn't mention `full-content` either.
  state.aiRead = false;
  assert.equal(await read('合同.pdf'), '甲');
  assert.deepEqual([uploads, asked], [['合同.pdf'], ['助手请求读取一个本地工作空间文件 《合同.pdf》']]);

  state.answer = 'rejected';
  const fileId = idOf('合同.pdf');
  assert.equal(await refusal('workspace_read', { fileId }), '403 WORKSPACE_READ_REJECTED');
  assert.equal(await refusal('workspace_list'), '403 WORKSPACE_LIST_DENIED');
  assert.equal(await refusal('workspace_search', { query: '合同' }), '403 WORKSPACE_SEARCH_DENIED');
  // The user has refused this file, so he is asked about it again although he now allows reading files.
  Object.assign(state, { aiRead: true, answer: 'allowed-once' });
  // Empties the array in place, because the approval channel goes on adding to this same array.
  asked.length = 0;
  // The approval also lifts the earlier refusal, so the file may be uploaded again. As there is
  // consent now, the card says that the full content will be sent.
  assert.equal(await read('合同.pdf'), '云端文字');
  assert.deepEqual(asked, ['助手请求读取一个本地工作空间文件 《合同.pdf》 full-content']);
  // The user stops the answer while the file is being read. The file isn't uploaded any more.
  isStopping = true;
  assert.equal(await read('合同.pdf'), '甲');
  state.isDenied = true;
  assert.equal(await refusal('workspace_read', { fileId }), '403 WORKSPACE_READ_DENIED');
  // Four reads succeeded: two with the cloud text and two with the PDF's own. The rejected and the
  // denied call aren't noted, since `noteRead` runs only after an answer is registered.
  assert.deepEqual(readFileIds, [fileId, fileId, fileId, fileId]);
});

test('`aiRead` replaces the shared source of consent, and `noteRead` is optional', async (t) => {
  const aiRead = { aiReadFor: () => false };
  // The shared source still says yes here, so the question to the user proves that the service's
  // own `aiRead` is the one that counts.
  const { service, read, asked } = openTools(t, { '合同.txt': '甲方' }, { aiRead, noteRead: undefined });
  assert.equal(await read('合同.txt'), '甲方');
  assert.deepEqual(asked, ['助手请求读取一个本地工作空间文件 《合同.txt》']);
  assert.equal(service.pendingApprovals(), 2);
});

test('a refused call returns the error code for its cause', async (t) => {
  const { call, refusal, idOf, state } = openTools(t, {
    '合同.txt': '甲方',
    '程序.txt': 'a\0b',
    '旧合同.doc': 'doc',
  });
  const fileId = idOf('合同.txt');
  // Some cases sit just past a limit: 129 characters in a request id, 201 files in a page. The
  // query of `a` and 128 spaces is refused although little is left after trimming, so its length
  // counts with the spaces. The id of 32 zeros has a valid form but no file, and gets the same
  // code as a file of another owner.
  const cases: [string, object, string][] = [
    ['workspace_write', {}, '400 WORKSPACE_READ_BAD_REQUEST'],
    ['workspace_list', { requestId: 'r'.repeat(129) }, '400 WORKSPACE_READ_BAD_REQUEST'],
    ['workspace_read', { fileId: `${fileId}0` }, '400 WORKSPACE_READ_BAD_FILE_ID'],
    ['workspace_read', { fileId: `lf_${'0'.repeat(32)}` }, '403 WORKSPACE_FILE_ID_INVALID'],
    ['workspace_read', { fileId: idOf('程序.txt') }, '404 WORKSPACE_READ_UNSUPPORTED'],
    ['workspace_list', { pageSize: 201 }, '400 WORKSPACE_LIST_FAILED'],
    ['workspace_list', { pageToken: 'wlp12345678' }, '400 WORKSPACE_LIST_FAILED'],
    ['workspace_search', { query: ' ' }, '400 WORKSPACE_SEARCH_INVALID_QUERY'],
    ['workspace_search', { query: `a${' '.repeat(128)}` }, '400 WORKSPACE_SEARCH_INVALID_QUERY'],
    ['workspace_search', { query: 'a', limit: 0 }, '400 WORKSPACE_SEARCH_FAILED'],
  ];
  for (const [toolId, input, expected] of cases) assert.equal(await refusal(toolId, input), expected);

  // The code is the same as for a file without text, so the message must tell the agent which tool
  // can read the file.
  const old = await call('workspace_read', { fileId: idOf('旧合同.doc') });
  assert.deepEqual(old.answer.error, {
    code: 'WORKSPACE_READ_UNSUPPORTED',
    message: `doc 文件请改用 document_reading(resources=["${idOf('旧合同.doc')}"]) 读取`,
  });

  // The second call has the same request id, so it gets the stored answer before permission is
  // checked. That is why it succeeds although the broker now denies reading.
  const repeated = { requestId: 'again', fileId };
  const { answer } = await call('workspace_read', repeated);
  state.isDenied = true;
  assert.deepEqual(await call('workspace_read', repeated), { status: 200, answer });
  state.isDenied = false;

  const refusals = async () => [await refusal('workspace_read', { fileId }), await refusal('workspace_list')];
  // For another owner, the existing file gets the same code as an id that doesn't exist, so the
  // reply doesn't reveal that there is such a file.
  state.ownerScope = 'vokt-customer:8';
  assert.deepEqual(await refusals(), ['403 WORKSPACE_FILE_ID_INVALID', '403 WORKSPACE_LIST_DENIED']);
  const unavailable = ['503 WORKSPACE_READ_UNAVAILABLE', '503 WORKSPACE_LIST_FAILED'];
  state.ownerScope = '';
  assert.deepEqual(await refusals(), unavailable);
  // With no workspace open, `readFile` refuses before it loads the adapter. The agent sees the
  // same code as for an unavailable store.
  state.workspaceId = null;
  assert.deepEqual(await refusals(), unavailable);
});

test('if an answer has reached its limit of texts, the model is told to name the unread files to the user', async (t) => {
  const { call, idOf, log } = openTools(t, { '收据.txt': '五万元' });
  const read = (sessionId: string) => call('workspace_read', { fileId: idOf('收据.txt'), sessionId });
  // A session has room for 64 texts. Each call has a new request id, so reading one file 64 times
  // fills 64 places, and the 65th read is refused.
  for (let count = 0; count < 64; count += 1) assert.equal((await read('dshs_full')).status, 200);
  const { status, answer } = await read('dshs_full');
  assert.deepEqual([status, answer.error.code], [503, 'WORKSPACE_READ_UNAVAILABLE']);
  assert.match(answer.error.message, /已满.+告诉用户哪些文件没有读到/);
  assert.match(log.at(-1) ?? '', /reason=register-limit/);
  // The places are counted for each session, so a full one doesn't block another.
  assert.equal((await read('dshs_other')).status, 200);
});

test('a text that was read isn’t sent if the user then refuses the file to another tool', async (t) => {
  const { call, idOf } = openTools(t, { '底线.txt': '八十万' });
  // Refusals are kept by session, and other tests use this session too, so they must be forgotten
  // at the end.
  t.after(() => forgetRefusedFiles(SESSION));
  const fileId = idOf('底线.txt');
  const { answer } = await call('workspace_read', { fileId });
  assert.match(substituteWorkspaceReadMarkersInText(answer.marker), /八十万/);
  // A second tool's view of the same user: the broker leaves each decision to him, and he rejects
  // it.
  const authority = {
    broker: { decide: () => ({ kind: 'ask', capabilityKey: '' }) as const },
    channel: {
      async askLocal({ onRefused }: LocalApprovalAsk) {
        onRefused?.();
        return 'rejected' as const;
      },
    },
  };
  const other = { sessionId: SESSION, requestId: 'r', callId: '', arguments: {}, capabilityVersion: '' };
  const refuse = (toolId: string, card: Partial<ApprovalCardText> = {}) =>
    authorizeFileCall(authority, { ...other, toolId }, { reason: '', ...card }, { fileIds: [fileId] });
  // The user refuses a tool that only converts the file. The model may still read the text.
  await refuse('document_capability');
  assert.match(substituteWorkspaceReadMarkersInText(answer.marker), /八十万/);
  // This card would send the full content to the model, so refusing it means that the model may
  // not read the file. The marker is the same as before, but `isWithheld` is evaluated when the
  // text is put in, so a notice replaces it.
  await refuse('document_reading', { dataEgress: { contentClass: 'full-content' } });
  assert.equal(substituteWorkspaceReadMarkersInText(answer.marker), '（该文件内容已不可用）');
});

test('files are listed in pages, and the search also finds attachments of the conversation', async (t) => {
  const names = Array.from({ length: 5 }, (_, index) => `${index}.txt`);
  const { call, store, scope } = openTools(t, Object.fromEntries(names.map((name) => [name, name])));
  // Attachments belong to a session. The one from the other session also matches `abc` and must
  // not be found.
  const attach = (sessionId: string, fileName: string) =>
    store.importSessionAttachment({ ...scope, sessionId, fileName, bytes: Buffer.from('x') });
  await attach(SESSION, '粘贴ABC.txt');
  await attach('dshs_87654321', '别处abc.txt');

  const seen: string[] = [];
  let pageToken: string | undefined;
  // Five files in pages of two give 2, 2 and 1. The token counts the files already listed, so
  // `wlp2` follows the first page and `wlp4` the second. The last page has no token and isn't
  // truncated.
  for (const expected of ['wlp2', 'wlp4', undefined]) {
    const { answer } = await call('workspace_list', { pageSize: 2, pageToken });
    seen.push(...answer.files.map(({ fileName }: { fileName: string }) => fileName));
    ({ pageToken } = answer);
    assert.deepEqual([pageToken, answer.truncated], [expected, expected !== undefined]);
  }
  // Each file is listed exactly once, and the attachments aren't in the list.
  assert.deepEqual(seen.sort(), names);
  t.after(resetSharedToolServices);
  // `sub` is an agent started by the session, so it finds its parent's attachment. The search also
  // ignores case: `abc` finds `ABC`.
  registerSharedSpawnAgentToolService({ parentOf: (id: string) => (id === 'sub' ? SESSION : null) } as never);
  for (const sessionId of [SESSION, 'sub']) {
    const { answer } = await call('workspace_search', { sessionId, query: 'abc' });
    assert.deepEqual(
      answer.candidates.map(({ fileName }: { fileName: string }) => fileName),
      ['粘贴ABC.txt'],
    );
  }
});

test('the agent finds its own draft by the name that it gave the file, and is told which drafts are from other conversations', async (t) => {
  const { call, store, scope, root, addFile, clock, state } = openTools(t, {});
  // A file that is older than its record counts as moved, not as new.
  clock.now = Date.now() + 60_000;
  const OTHER = 'dshs_87654321';
  let count = 0;
  /** Hands over 草稿.md in the session, saves it under the given name, and returns the file's id. */
  async function saveDraft(sessionId: string, relativePath: string, fields: object = {}): Promise<string> {
    // The count makes each draft differ in content, candidate id and event number. The first draft
    // contains `1`, and its id is `ac_` with 31 zeros and a 1.
    count += 1;
    const bytes = Buffer.from(`${count}`);
    const candidate = { ...scope, candidateId: `ac_${`${count}`.padStart(32, '0')}` };
    const presentation = {
      turnId: 't',
      presentedEventSeq: count,
      presentedFileIndex: 0,
      sourceInstanceId: 's',
    };
    // The candidate must be registered before it is committed. Its sandbox path is 草稿.md whatever
    // name the file is saved under, and the search later matches this name.
    store.registerArtifactCandidate({ ...candidate, ...presentation, sessionId, sandboxPath: '/s/草稿.md' });
    const content = { bytes, contentHash: hash('sha256', bytes) };
    const target = { operation: 'create', relativePath, ...fields } as const;
    const { record } = await store.commitArtifactCandidate({ ...candidate, ...content, ...target });
    return record.file_id ?? '';
  }
  // A file without a known origin is shown as `undefined`, which the tests below use for files
  // that the user wrote himself.
  const find = async (sessionId: string, query = '草稿.md') => {
    const { answer } = await call('workspace_search', { sessionId, query });
    return answer.candidates.map(({ fileName, origin }: Record<string, string>) => `${fileName}：${origin}`);
  };
  const ownId = await saveDraft(SESSION, '草稿 (2).md');
  const otherId = await saveDraft(OTHER, '草稿.md');
  const isOwn = '本对话写的《草稿.md》';
  // The session's own draft is found by the name the agent gave it, although it was saved as 草稿
  // (2).md. The other conversation doesn't find that file by 草稿.md, because the given name counts
  // only for the draft's own conversation.
  assert.deepEqual(await find(SESSION), [`草稿 2 .md：${isOwn}`, '草稿.md：另一个对话写的']);
  assert.deepEqual(await find(OTHER), [`草稿.md：${isOwn}`]);
  const { answer } = await call('workspace_list', { pageSize: 1 });
  assert.equal(answer.files[0].origin, isOwn);
  t.after(resetSharedToolServices);
  registerSharedSpawnAgentToolService({ parentOf: (id: string) => (id === 'sub' ? OTHER : null) } as never);
  assert.deepEqual(await find('sub'), [`草稿.md：${isOwn}`]);

  // The user renames the file, and another program then moves it.
  await store.renameDocument({ ...scope, fileId: ownId, name: '二稿.md' });
  mkdirSync(path.join(root, '李四'));
  renameSync(path.join(root, '二稿.md'), path.join(root, '李四/定稿.md'));
  // The scan must recognize the moved file as the same one. The draft then keeps its id and origin
  // under a new name in a new folder.
  store.scanWorkspace(scope);
  assert.deepEqual(await find(SESSION), [`定稿.md：${isOwn}`, '草稿.md：另一个对话写的']);

  // Another owner opens the same folder. He sees 草稿.md as a plain file, without a word about the
  // conversation that wrote it.
  const stranger = { ownerScope: 'vokt-customer:8' };
  const { id: workspaceId } = store.createWorkspace({ ...stranger, name: '', rootPath: root });
  store.scanWorkspace({ ...stranger, workspaceId });
  Object.assign(state, stranger, { workspaceId });
  assert.deepEqual(await find(SESSION), ['草稿.md：undefined']);
  // Puts back the first owner and workspace, which the remaining checks need.
  Object.assign(state, scope);

  // The record no longer names its session, so even the conversation that wrote the draft is told
  // that it came from another one.
  store.anonymizeArtifactRecords({ ...scope, sessionId: OTHER });
  assert.deepEqual(await find(OTHER), ['草稿.md：另一个对话写的']);
  // Overwriting must name the version that it replaces. Afterwards the origin follows the last
  // writer: the session's former draft now counts as written by another conversation.
  const { version: expectedVersion } = store.getArtifactOverwriteTarget({ ...scope, fileId: ownId });
  const overwriting = { operation: 'overwrite', overwriteFileId: ownId, expectedVersion };
  await saveDraft(OTHER, '李四/定稿.md', overwriting);
  assert.deepEqual(await find(SESSION, '定稿'), ['定稿.md：另一个对话写的']);

  await store.deleteDocument({ ...scope, fileId: otherId });
  // The user's new file has the same name and place as the deleted draft. It must not inherit the
  // draft's origin.
  addFile('草稿.md', '用户自己写的');
  store.scanWorkspace(scope);
  assert.deepEqual(await find(SESSION), ['草稿.md：undefined']);
});

test('in a large case, the search also finds old files', async (t) => {
  const newerFiles = Array.from({ length: 500 }, (_, index) => [`付款/收据${index}.txt`, `${index}`]);
  const { call, addFile, clock, store, scope } = openTools(t, {
    '李某/王某的借条.txt': '五万元',
    '付款说明.txt': '',
  });
  // Makes the 500 receipts newer than the two files of interest, so a search among the latest
  // files alone would miss them.
  clock.now += 1000;
  for (const [name = '', content] of newerFiles) addFile(name, content);
  store.scanWorkspace(scope);
  const findNames = async (query: string) => {
    const { answer } = await call('workspace_search', { query });
    return [answer.candidates.map(({ fileName }: { fileName: string }) => fileName), answer.truncated];
  };
  assert.deepEqual(await findNames('借条'), [['李某 王某的借条.txt'], false]);
  assert.deepEqual(await findNames('李某'), [['李某 王某的借条.txt'], false]);
  assert.equal((await findNames('收据'))[1], true);
  const [[firstName]] = await findNames('付款');
  assert.equal(
    firstName,
    '根目录 付款说明.txt',
    'a file with this name comes before a folder with newer files',
  );
});

test('the agent gets the text that is recognized in an image', async (t) => {
  let answer: Awaited<ReturnType<ImageOcrReader>> = { ok: false, kind: 'unavailable' };
  const { call, read, idOf } = openTools(t, { '照片.PNG': 'png' }, { imageOcr: async () => answer });
  const fileId = idOf('照片.PNG');
  assert.deepEqual(await call('workspace_read', { fileId }), {
    status: 503,
    answer: { error: { code: 'WORKSPACE_READ_UNAVAILABLE', message: '本地图片识别暂不可用，请稍后重试' } },
  });
  const createOcrResult = (text: string) =>
    ({ ok: true, text, parser: '', blockCount: 1, tableCount: 0 }) as const;
  answer = createOcrResult('收据');
  assert.equal(await read('照片.PNG'), '收据');
  // 102,401 characters of three bytes are 307,203 bytes, three more than the limit of 300 KiB,
  // which is 307,200. One character fewer would just fit.
  answer = createOcrResult('字'.repeat(102_401));
  assert.deepEqual((await call('workspace_read', { fileId })).answer.error, {
    code: 'WORKSPACE_READ_TOO_LARGE',
    message: '图片识别出的文字超出单文件读取上限（300 KiB），无法完整读取',
  });
});

test('a scan during an answer doesn’t mix two versions of a long file', async (t) => {
  const { read, addFile, store, scope } = openTools(
    t,
    { '合同.txt': '旧'.repeat(110_000) },
    { runningPrompt: () => 'r1' },
  );
  await read('合同.txt', { segment: 1 });
  addFile('合同.txt', '新'.repeat(110_001));
  // The scan gives the file a new hash. The stored text is still found because the key holds the
  // prompt's id instead of the hash while a prompt is running.
  store.scanWorkspace(scope);
  assert.equal((await read('合同.txt', { segment: 2 })).at(-1), '旧');
});
