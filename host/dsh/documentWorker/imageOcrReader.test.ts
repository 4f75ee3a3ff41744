/*
 * These tests run the image reader against a hand-made manager, so no worker process starts.
 * `openReader` gives out one `state` object that the fakes consult during each call, and a test
 * changes it between reads to choose the worker's answer, the signed-in user or a failing start.
 * Each request that reaches the worker is recorded in `state.asked`. This shows both what was sent
 * and that refused images caused no request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageToRead } from '../resourceContext/index.ts';
import { createWorkspaceImageOcrReader } from './imageOcrReader.ts';
import type { DocumentWorkerManager } from './manager.ts';

function openReader() {
  const state = {
    answer: {} as object | Error,
    ownerScope: 'someone' as string | null,
    // Runs inside `ensure`, after the reader has noted the user and before it sends the first
    // request. A test can switch the user in this gap.
    onWorkerStart: () => {},
    isUsedUp: false,
    needsRestart: (() => '请重新启动应用') as (() => string) | undefined,
    asked: [] as { method: string; params: Readonly<Record<string, unknown>> }[],
  };
  const manager = {
    ensure: async () => {
      state.onWorkerStart();
      if (state.isUsedUp) throw new Error('worker restart budget exhausted');
      return callWorker;
    },
    // A getter, so that setting the state to undefined makes this a manager without the optional
    // method.
    get needsRestart() {
      return state.needsRestart;
    },
  };
  // Gives the same answer to every request, whatever its method.
  const callWorker = async (method: string, params: Readonly<Record<string, unknown>>) => {
    state.asked.push({ method, params });
    if (state.answer instanceof Error) throw state.answer;
    return state.answer;
  };
  const read = createWorkspaceImageOcrReader({
    getWorker: () => manager as unknown as DocumentWorkerManager,
    ownerScope() {
      if (state.ownerScope === null) throw new Error('signed out');
      return state.ownerScope;
    },
  });
  // The image's `fileId` differs from the entry's, so that the test can tell which of them reaches
  // the worker.
  const image = (entry: Partial<ImageToRead['entry']> = {}): ImageToRead => ({
    workspaceId: 'w',
    fileId: 'page-1',
    bytes: Buffer.from('pixels'),
    requestId: 'call',
    entry: {
      workspaceId: 'w',
      fileId: 'f',
      name: 'letter.JPG',
      extension: 'jpg',
      contentHash: 'AB',
      sizeBytes: 6,
      mediaType: 'image/jpeg',
      canReadText: false,
      ...entry,
    },
  });
  return { read, image, state };
}

test('the worker gets the image and returns its text', async () => {
  const { read, image, state } = openReader();
  state.answer = { status: 'succeeded', snapshot: { parser: 'p', blocks: [{ text: '函' }], tables: [] } };
  assert.deepEqual(await read(image()), { ok: true, text: '函', parser: 'p', blockCount: 1, tableCount: 0 });
  // The requests come in a fixed order: set the user and workspace, register the file, read it.
  // The second one isn't checked here.
  const [configured, , { params }] = state.asked;
  assert.deepEqual(configured.params, { user_id: 'someone', workspace_id: 'w' });
  assert.deepEqual([params.file_id, params.format], ['page-1', 'jpeg']);
});

test('if an image can’t be read, the answer says why', async () => {
  const { read, image, state } = openReader();
  const kindOf = async (given = image()) => {
    const answer = await read(given);
    return answer.ok ? 'ok' : answer.kind;
  };
  // Without an argument, the error has no code. Such a failure must end as `internal`.
  const failed = (code?: string) => ({ status: 'failed', error: { code } });
  const kinds: readonly (readonly [answer: object, kind: string])[] = [
    [failed('source_not_found'), 'not-found'],
    [failed('policy_rejected'), 'too-large'],
    [failed('provider_timeout'), 'unavailable'],
    [failed('parse_failed'), 'unsupported'],
    [failed(), 'internal'],
    [{ status: 'succeeded', snapshot: { blocks: [{ text: ' ' }] } }, 'unsupported'],
    [Object.assign(new Error('no'), { code: 'DOCUMENT_TOOL_TIMEOUT' }), 'unavailable'],
    [new Error('no'), 'internal'],
  ];
  for (const [answer, kind] of kinds) {
    state.answer = answer;
    assert.equal(await kindOf(), kind);
  }
  // Forget the requests made so far. None of the cases below may reach the worker, which the last
  // assertion checks.
  state.asked.length = 0;
  // `heic` is unknown, so it counts as `docx`, which isn't an image format.
  assert.equal(await kindOf(image({ extension: 'heic' })), 'unsupported-format');
  assert.equal(await kindOf(image({ sizeBytes: 20 * 1024 * 1024 + 1 })), 'too-large');
  state.isUsedUp = true;
  assert.equal(await kindOf(), 'needs-restart');
  state.needsRestart = undefined;
  assert.equal(await kindOf(), 'unavailable');
  state.isUsedUp = false;
  state.onWorkerStart = () => {
    state.ownerScope = 'somebody else';
  };
  // The reader noted `someone` before the start and now finds another user, so it must not send
  // the image.
  assert.equal(await kindOf(), 'unavailable');
  state.ownerScope = null;
  assert.equal(await kindOf(), 'unavailable');
  assert.deepEqual(state.asked, []);
});
