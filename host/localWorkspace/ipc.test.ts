/*
 * Starts the local workspace with a test page and checks how its channels behave when something is
 * wrong: a foreign caller, a store that can't be opened, or no signed-in user. Each test starts
 * its own instance, and a broken store has to be prepared in the user's folder before that start,
 * through `prepare`. Where all channels matter, `requestAllChannels` sends them the same request
 * and collects answers and error messages in one object. `buildExpectedAnswers` creates the
 * matching object from the tables of answers, so that a single comparison covers every channel
 * that was asked.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { SYNC_PARTS } from './service/sync.ts';
import { startLocalWorkspace } from './testLocalWorkspace.ts';
import { testKeyProtector } from './testStore.ts';

type Running = ReturnType<typeof startLocalWorkspace>;

const WORKSPACE_ID = `lws_${'0'.repeat(32)}`;

/** This request passes all checks that the channels make before they need the store or the user. */
const REQUEST = {
  workspaceId: WORKSPACE_ID,
  fileId: `lf_${'0'.repeat(32)}`,
  sessionId: 'dshs_00000000',
  relativePath: '',
  sourcePaths: ['/nowhere.txt'],
  rootPath: '/nowhere',
  path: '/nowhere.txt',
  html: '<p>',
  bytes: new Uint8Array(),
  shared: true,
  key: 'key',
  prefix: 'key',
  marks: [{ dshcConversationId: 'c1' }],
  conversationWorkspaceId: 'cloud',
};

/** The answers of the channels that don't need the workspace store. */
const ANSWERS_WITHOUT_STORE: Record<string, unknown> = {
  'local-workspace:is-available': false,
  'local-workspace:pick-workspace-folder': { path: null },
  'local-workspace:get-bootstrap-state': {
    state: 'unavailable',
    ownerScope: '',
    activeWorkspaceId: null,
    activeWorkspaceIsDefault: false,
    degradedWorkspaceIds: [],
    initFailed: true,
    initErrorMessage: 'secure storage key invalid',
  },
  'local-workspace:tree-unwatch': { success: true, watched: false },
  'local-workspace:open-html-externally': true,
  'local-workspace:read-external-file': `ENOENT: no such file or directory, stat '${path.resolve('/nowhere.txt')}'`,
  'resource-cache:read': null,
  'resource-cache:write': { size: 0 },
  'resource-cache:invalidate': null,
  'resource-cache:invalidate-prefix': 0,
  'resource-cache:stats': { entryCount: 0, totalBytes: 0 },
};

/**
 * The answers of the cloud channels if the databases of the synchronisation can't be opened. While nobody is signed in,
 * most answers are the same.
 */
const ANSWERS_WITHOUT_CLOUD: Record<string, unknown> = {
  'local-workspace:device-agent-status': { enabled: false },
  'local-workspace:task-execute-result': 'device agent unavailable',
  'local-workspace:unlink-workspace-device': { ok: false, reason: 'device_agent_unavailable' },
  'local-workspace:mirror-outbox-enqueue': { accepted: false, outcome: 'unavailable', id: null },
  'local-workspace:mirror-outbox-status': { available: false, state: 'stopped' },
  'local-workspace:mirror-outbox-watch': { accepted: false },
  'local-workspace:mirror-outbox-list-watch': { conversations: [] },
  'local-workspace:mirror-outbox-turn-digests': { turns: [] },
  'local-workspace:mirror-outbox-cancel-pending': { cancelled: 0 },
  'local-workspace:mirror-outbox-deletion-marks-write': { accepted: false, applied: 0 },
  'local-workspace:mirror-outbox-deletion-marks-read': { available: false, marks: [] },
  'local-workspace:mirror-inbox-track': { accepted: false },
  'local-workspace:mirror-inbox-untrack': { accepted: false },
  'local-workspace:mirror-inbox-untrack-batch': { untracked: 0 },
  'local-workspace:mirror-inbox-pull': { accepted: false },
  'local-workspace:mirror-inbox-events': { available: false, events: [] },
  'local-workspace:mirror-inbox-clear': { accepted: false, removed: 0 },
  'local-workspace:mirror-inbox-status': { available: false, state: 'stopped' },
  'local-workspace:workspace-file-mirror-list': { available: false, mappings: [], cloudDeleted: [] },
  'local-workspace:workspace-file-mirror-upsert': { accepted: false },
  'local-workspace:workspace-file-mirror-record-cloud-deleted': { accepted: false },
  'local-workspace:workspace-file-mirror-clear-cloud-deleted': { accepted: false, removed: 0 },
  'local-workspace:workspace-file-mirror-remove-files': { accepted: false, removed: 0 },
  'local-workspace:workspace-file-mirror-remove-files-by-name': { accepted: false, removed: 0 },
};

/** The answers of the channels that don't need a signed-in user. */
const ANSWERS_WHEN_SIGNED_OUT: Record<string, unknown> = {
  'local-workspace:is-available': true,
  'local-workspace:tree-unwatch': { success: true, watched: false },
  'local-workspace:mirror-outbox-enqueue': { accepted: false, outcome: 'rejected', id: null },
  'local-workspace:mirror-inbox-pull': { accepted: true },
  'local-workspace:mirror-inbox-status': { available: true, state: 'stopped' },
  // The device agent of these tests returns nothing.
  'local-workspace:task-execute-result': { accepted: undefined },
  'local-workspace:unlink-workspace-device': null,
};

/** Writes a key that is too short, so that the store in this folder can't be opened. */
const writeInvalidKey = (folder: string) => (userData: string) => {
  mkdirSync(path.join(userData, folder));
  writeFileSync(path.join(userData, folder, 'key.enc'), testKeyProtector.encryptString('short'));
};

/** Sends the request to every channel and returns the answers. If a channel throws, its error message is the answer. */
async function requestAllChannels(
  { channels, invoke }: Running,
  from?: object,
): Promise<Record<string, unknown>> {
  const answers: Record<string, unknown> = {};
  // The channels are asked one after another on the same running instance, so what one request
  // changes is still in effect for the next.
  for (const channel of channels()) {
    // On this channel, a request without a token signs the user out. The other channels need him.
    if (channel === 'local-workspace:set-identity-token' && !from) continue;
    answers[channel] = await invoke(channel, REQUEST, from).catch((error: Error) => error.message);
  }
  return answers;
}

/** Returns the given exceptions, the answers of the cloud channels, and `otherwise` for all other channels. */
function buildExpectedAnswers(
  actualAnswers: object,
  exceptions: object,
  otherwise: string,
): Record<string, unknown> {
  // The names come from the actual answers, so a channel that was skipped isn't expected either. A
  // new channel that no table lists is expected to answer with `otherwise`, and the test fails
  // until its own answer is added to a table.
  const others = Object.keys(actualAnswers).map((channel) => [channel, otherwise]);
  // Later entries win. For example, 'local-workspace:mirror-inbox-pull' first gets `otherwise`,
  // then `{ accepted: false }` from the cloud answers, and while nobody is signed in the
  // exceptions replace that with `{ accepted: true }`.
  return { ...Object.fromEntries(others), ...ANSWERS_WITHOUT_CLOUD, ...exceptions };
}

test('each method of the page has a channel, which refuses requests from anybody else', async (t) => {
  const running = startLocalWorkspace(t);
  const { localWorkspace, conversationCache, resourceCache, reportTaskExecuteResult } = running.desktop;
  // `getPathForFile` is taken out because it isn't counted among the methods that have a channel.
  const { getPathForFile: _local, ...requests } = localWorkspace;
  const methods = [
    ...Object.values(requests),
    ...Object.values(conversationCache),
    ...Object.values(resourceCache),
    reportTaskExecuteResult,
  ] as ((request: object) => Promise<unknown>)[];
  // Fails if a method is added without a channel, or a channel without a method.
  assert.equal(running.channels().length, methods.length);

  const { page, caller } = running;
  const foreign = { url: 'tqxapp://bundle.example/' };
  // The callers are a copy of the page's frame, no frame at all, a copy of the page, and the page
  // itself after its main frame has changed to a foreign address. The copies have the same content
  // as the originals, so they are only refused if the check compares identity. `Object.assign`
  // changes the shared page for good, so this entry must stay last: the first one still copies the
  // original frame.
  const callers = [
    { ...caller, senderFrame: { ...page.mainFrame } },
    { ...caller, senderFrame: null },
    { ...caller, sender: { ...page } },
    { sender: Object.assign(page, { mainFrame: foreign }), senderFrame: foreign },
  ];
  for (const from of callers) {
    // A caller is passed here, so the channel that sets the identity token is asked too.
    const refused = Object.values(await requestAllChannels(running, from));
    // The set reduces all answers to the different ones. Exactly one may remain, so a single
    // channel that answers otherwise makes this fail.
    assert.deepEqual(new Set(refused), new Set(['untrusted IPC caller']));
  }
  // The page still has the foreign main frame from above, so its own methods are refused as well.
  for (const method of methods) await assert.rejects(method({}), { message: 'untrusted IPC caller' });
  assert.deepEqual(running.asked, []);
});

test("if the workspace store can't be opened, every channel still answers and the page gets the reason", async (t) => {
  const logLines = t.mock.method(console, 'error', () => {});
  const prepare = writeInvalidKey('local-agent');
  const running = startLocalWorkspace(t, { prepare, syncParts: SYNC_PARTS });
  // With a user signed in, a refusal can't come from a missing sign-in and must come from the
  // store.
  await running.signIn('7');
  const actualAnswers = await requestAllChannels(running);
  assert.deepEqual(
    actualAnswers,
    buildExpectedAnswers(actualAnswers, ANSWERS_WITHOUT_STORE, 'local workspace store unavailable'),
  );
  // The rest of the host gets null instead of an error, so it can go on without the workspace.
  assert.equal(running.workspace.getDshLocalWorkspaceAccess(), null);

  // The pattern ends with a line break because the stack trace follows the message.
  assert.match(
    String(logLines.mock.calls[0]?.arguments[0]),
    /^\[local-workspace\] 本地工作空间初始化失败，PC 端在线状态与本地工作空间不可用：Error: secure storage key invalid\n/,
  );
  // The record must hold a time in UTC, the message and at least one further line, which is the
  // stack trace.
  const record = readFileSync(path.join(running.userData, 'startup-error.log'), 'utf8');
  assert.match(
    record,
    /^\S+Z local workspace store initialize failed: Error: secure storage key invalid\n(.*\n)+$/,
  );
});

test("if the store can't be opened, the error log doesn't contain the path of the user's folder", (t) => {
  t.mock.method(console, 'error', () => {});
  // A file stands where the store needs its folder. The system's error for this names the path,
  // unlike the error for an invalid key.
  const prepare = (userData: string) => writeFileSync(path.join(userData, 'local-agent'), 'in the way');
  const { userData } = startLocalWorkspace(t, { prepare });
  const record = readFileSync(path.join(userData, 'startup-error.log'), 'utf8');
  // The code of the error is left open, because it can differ between systems. This check also
  // makes the next one meaningful: an empty record wouldn't contain the path either.
  assert.match(record, /Error: E[A-Z]+: /);
  assert.ok(!record.includes(userData), record);
});

test("if the resource cache can't be opened, only its own channels fail", async (t) => {
  t.mock.method(console, 'error', () => {});
  const running = startLocalWorkspace(t, { prepare: writeInvalidKey('resource-cache') });
  await running.signIn('7');
  for (const method of Object.values(running.desktop.resourceCache)) {
    // The methods take different requests, so `as never` lets one request fit them all.
    await assert.rejects(method({ key: 'a' } as never), { message: 'resource cache unavailable' });
  }
  // The workspace list still answers, and it has one entry although the test created none itself.
  assert.deepEqual(await running.ask('listWorkspaces').then((list) => (list as []).length), 1);
});

test('while nobody is signed in, requests that need a user are refused without showing a dialog', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const running = startLocalWorkspace(t);
  const actualAnswers = await requestAllChannels(running);
  assert.deepEqual(
    actualAnswers,
    buildExpectedAnswers(actualAnswers, ANSWERS_WHEN_SIGNED_OUT, 'desktop customer identity unavailable'),
  );
  // A channel that opens a dialog, such as the one that picks a folder, must notice the missing
  // user before it asks anything. The comparison above would miss a dialog that was shown before
  // the refusal.
  assert.deepEqual(running.asked, [], 'no dialog should be shown');
});
