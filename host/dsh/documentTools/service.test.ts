import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { docx } from '../../common/testDocuments.ts';
import { registerLocalWorkspaceEntryPoints } from '../../localWorkspace/access.ts';
import { openTestWorkspace } from '../../localWorkspace/testStore.ts';
import type { DocumentWorkerManager } from '../documentWorker/manager.ts';
import { type DocumentWorkerCall, DocumentWorkerError } from '../documentWorker/workerProcess.ts';
import type { LocalApprovalAsk } from '../permissionBroker/approvalChannel.ts';
import type { ClientToolRequest } from '../permissionBroker/toolDecision.ts';
import { createResourceContextStore, formatDurableResourceMarkerLine } from '../resourceContext/index.ts';
import { MARKER_TOKENS, tokenOf } from '../tools/markerTokenStore.ts';
import { createDocumentToolService, type DocumentFileWritten } from './service.ts';

const SESSION = 'dshs_12345678';
const PDF = Buffer.from('%PDF-1.7 converted');

const artifact = (bytes: Buffer) => ({
  status: 'succeeded',
  artifact_b64: bytes.toString('base64'),
  artifact_sha256: hash('sha256', bytes),
});
const converted = (bytes: Buffer, stated?: string) => ({
  status: 'succeeded',
  pdf_b64: bytes.toString('base64'),
  pdf_sha256: stated,
});

/** The tool over a workspace with these files, all attached to the question, with a worker that gives this answer. */
function openTool(t: TestContext, files: Readonly<Record<string, string | Uint8Array>> = {}) {
  const { store, scope, addFile, root } = openTestWorkspace(t);
  for (const [name, content] of Object.entries(files)) addFile(name, content);
  store.scanWorkspace(scope);
  const state = {
    answer: converted(PDF) as object | Error,
    decision: 'allowed-once' as 'allowed-once' | 'rejected',
    ownerScope: scope.ownerScope as string | null,
    onCard: () => {},
    onWork: () => {},
    isGone: false,
  };
  const access = { store, activeWorkspaceId: () => null, ownerScope: () => state.ownerScope ?? '' };
  t.after(registerLocalWorkspaceEntryPoints({ getDshLocalWorkspaceAccess: () => access }));

  const contextStore = createResourceContextStore();
  const listed = store.listFiles(scope);
  const markerLines = Object.keys(files).map((displayName, index) => {
    const file = listed.find(({ name }) => name === displayName)!;
    const uri = `local://${scope.workspaceId}/${file.id}`;
    const contentVersion = `sha256:${file.content_hash}`;
    return formatDurableResourceMarkerLine({
      resourceIndex: index + 1,
      uri,
      displayName,
      contentVersion,
      truncated: false,
      mediaType: '',
      content: '',
      byteLength: 0,
    });
  });
  contextStore.register({
    sessionId: SESSION,
    requestId: 'prompt',
    markerLines,
    modelContext: { kind: 'dsh-sensitive-model-context', sensitive: true, openForInjection: () => '' },
    auditMetadata: [],
  });

  const asked: { readonly method: string; readonly params: Readonly<Record<string, unknown>> }[] = [];
  const cancelled: string[] = [];
  const worker: DocumentWorkerCall = async (method, params = {}) => {
    asked.push({ method, params: params as Record<string, unknown> });
    if (method !== 'invoke') return {};
    state.onWork();
    if (state.answer instanceof Error) throw state.answer;
    return state.answer as Record<string, unknown>;
  };
  const manager = { ensure: async () => worker, cancel: (id: string) => void cancelled.push(id) };
  const cards: LocalApprovalAsk[] = [];
  const written: DocumentFileWritten[] = [];
  const { handleDocumentTool } = createDocumentToolService({
    broker: {
      decide: ({ toolId }: ClientToolRequest) => ({ kind: 'ask', capabilityKey: `tool:${toolId}` }),
    },
    channel: {
      async askLocal(card) {
        cards.push(card);
        state.onCard();
        return state.decision;
      },
    },
    ownerScope: () => state.ownerScope,
    workspaceOf: () => scope.workspaceId,
    contextStore,
    getWorker: () => manager as unknown as DocumentWorkerManager,
    onFileWritten: (file) => void written.push(file),
  });

  let calls = 0;
  const call = async (input: object) => {
    calls += 1;
    const requestId = `${scope.workspaceId}-${calls}`;
    const body = JSON.stringify({ toolId: 'document_capability', sessionId: SESSION, requestId, ...input });
    const { status, body: answer } = await handleDocumentTool({
      authOk: true,
      body,
      isAbandoned: () => state.isGone,
    });
    const { marker, error } = JSON.parse(answer);
    return status === 200
      ? { marker, text: MARKER_TOKENS.documentTool.getSharedStore().lookup(tokenOf(marker))!.injection }
      : { marker: `${status} ${error.code.replace('DOCUMENT_TOOL_', '')}`, text: '' };
  };
  const refusal = async (input: object) => (await call(input)).marker;
  const names = () => store.listFiles({ ...scope, area: 'output_file' }).map(({ name }) => name);
  return { call, refusal, names, state, asked, cards, written, cancelled, root, scope };
}

test('a call that asks for nothing sensible is refused before anybody is asked', async (t) => {
  const { refusal, cards, asked } = openTool(t, { '合同.docx': docx(['甲方']) });
  const refused: readonly (readonly [input: object, answer: string])[] = [
    [{ toolId: 'other', action: 'read', resourceId: 'r1' }, '400 BAD_REQUEST'],
    [{ action: 'shred', resourceId: 'r1' }, '400 BAD_REQUEST'],
    [{ action: 'read' }, '400 BAD_RESOURCE_ID'],
    [{ action: 'convert_to_pdf', resourceId: 'r10000' }, '400 BAD_RESOURCE_ID'],
    [{ action: 'read', resourceId: 'r2' }, '404 NOT_FOUND'],
    [{ action: 'generate', content: ' \n' }, '400 BAD_REQUEST'],
    [{ action: 'generate', content: '函', resourceId: 'r1' }, '400 BAD_REQUEST'],
    [{ action: 'generate', content: '函'.repeat(60_001) }, '400 BAD_REQUEST'],
    [{ action: 'generate', content: '函', format: 'DOCX' }, '415 UNSUPPORTED'],
    [{ action: 'generate', content: '函', fileName: '名'.repeat(81) }, '400 BAD_REQUEST'],
  ];
  for (const [input, answer] of refused) assert.equal(await refusal(input), answer, JSON.stringify(input));
  assert.deepEqual([cards, asked], [[], []]);
});

test('a Word file becomes a PDF beside it, once for each content', async (t) => {
  const { call, names, state, asked, cards, written, root, scope } = openTool(t, {
    '合同.docx': docx(['甲方']),
  });
  const convert = { action: 'convert_to_pdf', resourceId: 'r1', requestId: `${scope.workspaceId}-same` };
  const [first, overlapping] = await Promise.all([call(convert), call(convert)]);
  const repeated = await call(convert);
  assert.deepEqual([overlapping.marker, repeated.marker], [first.marker, first.marker]);
  assert.equal(cards.length, 1);
  assert.deepEqual(readFileSync(path.join(root, '合同.pdf')), PDF);
  assert.match(
    first.text,
    /name="合同.pdf" bytes=18 sha256=[0-9a-f]{64} saved="local-workspace">>>\nOffice 转 PDF/,
  );
  assert.deepEqual(
    asked.map(({ method }) => method),
    ['configure', 'register_workspace_file', 'invoke'],
  );
  assert.equal(asked[0].params.user_id, '7');
  assert.equal(written[0].fileName, '合同.pdf');

  const again = { action: 'convert_to_pdf', resourceId: 'r1' };
  state.answer = converted(PDF, hash('sha256', PDF).toUpperCase());
  await call(again);
  assert.deepEqual([names(), written.length], [['合同.pdf'], 2]);
  rmSync(path.join(root, '合同.pdf'));
  await call(again);
  assert.ok(existsSync(path.join(root, '合同.pdf')));
  state.answer = converted(Buffer.from('%PDF-1.7 other'));
  assert.match((await call(again)).text, /name="合同 2 .pdf"/);
});

test('a new document takes the next free name, also where only the disk knows the taken ones', async (t) => {
  const { call, names, state, cards, root, asked } = openTool(t);
  state.answer = artifact(Buffer.from('PK new'));
  for (const taken of ['催款函.docx', '催款函 (2).docx']) writeFileSync(path.join(root, taken), 'old');
  await call({ action: 'generate', content: '# 催款函', fileName: '催款函.DOCX' });
  assert.deepEqual(names(), ['催款函 (3).docx']);
  assert.equal(readFileSync(path.join(root, '催款函.docx'), 'utf8'), 'old');
  assert.deepEqual([cards[0].action, cards[0].target], ['generate', '催款函.DOCX']);
  const { filename, media_type, output_format } = asked.at(-1)!.params;
  assert.match(`${filename}`, /^生成素材-[0-9a-f]{8}\.md$/);
  assert.deepEqual([media_type, output_format], ['text/markdown', 'docx']);
});

test('what is no whole file is never written', async (t) => {
  const { refusal, names, state } = openTool(t, { '合同.docx': docx(['甲方']) });
  const tooLarge = Buffer.concat([PDF, Buffer.alloc(20 * 1024 * 1024)]);
  for (const answer of [
    converted(Buffer.from('half')),
    converted(PDF, 'f'.repeat(64)),
    converted(tooLarge),
    {},
  ]) {
    state.answer = { status: 'succeeded', ...answer };
    assert.equal(await refusal({ action: 'convert_to_pdf', resourceId: 'r1' }), '500 WRITE_FAILED');
  }
  const word = artifact(Buffer.from('PK'));
  const broken: readonly (readonly [format: string, answer: object])[] = [
    ['docx', artifact(Buffer.from('no zip'))],
    ['docx', { ...word, artifact_sha256: undefined }],
    ['docx', { ...word, artifact_sha256: word.artifact_sha256.toUpperCase() }],
    ['txt', artifact(Buffer.from([0xc3, 0x28]))],
    ['md', artifact(Buffer.alloc(0))],
  ];
  for (const [format, answer] of broken) {
    state.answer = answer;
    assert.equal(await refusal({ action: 'generate', content: '函', format }), '500 WRITE_FAILED');
  }
  assert.deepEqual(names(), []);
});

test('the model reads a file as the worker does, and learns where a long text goes on', async (t) => {
  const { call, state, asked, cards } = openTool(t, { '笔录.md': '# 笔录' });
  const snapshot = {
    parser: 'md',
    blocks: [{ text: '笔录' }, {}],
    tables: [{ rows: [['一', null, 3], 'x'] }],
  };
  state.answer = { status: 'succeeded', snapshot };
  const read = { action: 'read', resourceId: 'r1' };
  const { text } = await call(read);
  assert.match(
    text,
    /<<<morvelin-doc-read name="笔录.md" parser="md" blocks=2 tables=1>>>\n笔录\n一 \| {2}\| 3\n<<</,
  );
  assert.equal(asked[1].params.content_b64, Buffer.from('# 笔录').toString('base64'));
  assert.deepEqual(cards[0].dataEgress, { contentClass: 'full-content' });

  state.answer = { status: 'succeeded', snapshot: { blocks: [{ text: '笔'.repeat(60_000) }] } };
  const { text: long } = await call(read);
  assert.ok(Buffer.byteLength(long) < 66_500);
  assert.match(
    long,
    /笔\n（以上不是全文.*workspace_read\(fileId="lf_[0-9a-f]{32}", segment=k\).*）\n<<<\/morvelin-doc-read>>/,
  );
});

test('without leave, or for another user, nothing is done', async (t) => {
  const { refusal, names, state, asked } = openTool(t, { '合同.docx': docx(['甲方']) });
  const convert = { action: 'convert_to_pdf', resourceId: 'r1' };
  state.decision = 'rejected';
  assert.equal(await refusal(convert), '403 REJECTED');
  state.decision = 'allowed-once';
  const signInOther = () => {
    state.ownerScope = 'vokt-customer:8';
  };
  state.onCard = signInOther;
  assert.equal(await refusal(convert), '503 UNAVAILABLE');
  assert.deepEqual(asked, []);
  state.ownerScope = 'vokt-customer:7';
  state.onCard = () => {};
  state.onWork = signInOther;
  assert.equal(await refusal(convert), '503 UNAVAILABLE');
  state.ownerScope = null;
  assert.equal(await refusal(convert), '503 UNAVAILABLE');
  assert.deepEqual(names(), []);
});

test('each failure of the worker has its own answer', async (t) => {
  const { refusal, state, cancelled } = openTool(t, { '合同.docx': docx(['甲方']) });
  const convert = { action: 'convert_to_pdf', resourceId: 'r1' };
  const failed = (code?: string) => ({ status: 'failed', error: { code } });
  const answers: readonly (readonly [answer: object, refusal: string])[] = [
    [failed('source_version_conflict'), '409 VERSION_MISMATCH'],
    [failed('provider_unavailable'), '503 WORKER_FAILED'],
    [failed('unheard_of'), '500 WORKER_FAILED'],
    [failed(), '500 WORKER_FAILED'],
    [new DocumentWorkerError('DOCUMENT_TOOL_WORKER_EXITED'), '503 WORKER_FAILED'],
    [new DocumentWorkerError('worker-error'), '500 INTERNAL'],
  ];
  for (const [answer, refused] of answers) {
    state.answer = answer;
    assert.equal(await refusal(convert), refused);
  }
  state.isGone = true;
  assert.equal(await refusal(convert), '499 CANCELLED');
  assert.equal(cancelled.length, 1);
});
