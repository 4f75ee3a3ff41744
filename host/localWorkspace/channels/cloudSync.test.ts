/*
 * Checks how the local workspace starts, informs and stops its cloud sync parts, and how page
 * requests and part events travel between them. Each test passes substitutes from
 * createTestSyncParts to startLocalWorkspace. The substitutes record their calls in one shared
 * list, answer with prepared values, and keep the options with which the parts were created.
 * Requests go in through ask and events through the hooks in those options; the tests then compare
 * answers, recorded calls and pushes to the page. The call list also collects what happens at
 * start and sign-in, so tests that look at a later step empty it first.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { createTestClock } from '../../common/testClock.ts';
import type { LocalDeviceAgentOptions } from '../device-agent/agent.ts';
import type { InboxPullerOptions } from '../mirror-inbox/inboxPuller.ts';
import type { OutboxSenderOptions } from '../mirror-outbox/outboxSender.ts';
import { createTestSyncParts, startLocalWorkspace } from '../testLocalWorkspace.ts';

/**
 * The scope that belongs to signIn('1'). Expected calls spread it in, so a call made for another
 * user fails the comparison.
 */
const OWNER = { ownerScope: 'vokt-customer:1' };

test('the sync parts start before anybody is signed in, and are told about each sign-in and sign-out', async (t) => {
  // Prepared answers are keyed by part and method. An Error as the answer makes that method fail
  // instead of returning.
  const { syncParts, calls } = createTestSyncParts({ 'LocalDeviceAgent.ensureDeviceId': 'desktop_1' });
  const { desktop, signIn } = startLocalWorkspace(t, { syncParts });
  // splice(0) empties the shared list in place and returns what was in it, so each use sees only
  // the calls made since the use before.
  const takeCallNames = () => calls.splice(0).map(([name]) => name);
  // The comparison includes the order: the outbox store is initialized before its sender starts,
  // and the inbox store before its puller. The device agent isn't called yet, because it has
  // nothing to do without a user.
  assert.deepEqual(takeCallNames(), [
    'MirrorOutboxStore.initialize',
    'MirrorOutboxSender.start',
    'MirrorInboxStore.initialize',
    'MirrorInboxPuller.start',
    'WorkspaceFileMirrorStore.initialize',
  ]);
  await signIn('1');
  // All three parts know the user before the device id is requested.
  assert.deepEqual(takeCallNames(), [
    'LocalDeviceAgent.setIdentity',
    'MirrorOutboxSender.setIdentity',
    'MirrorInboxPuller.setIdentity',
    'LocalDeviceAgent.ensureDeviceId',
  ]);
  // An empty token means sign-out. The agent is stopped then, while the sender and the puller only
  // lose their identity and aren't stopped.
  await desktop.localWorkspace.setIdentityToken('');
  assert.deepEqual(takeCallNames(), [
    'LocalDeviceAgent.stop',
    'MirrorOutboxSender.clearIdentity',
    'MirrorInboxPuller.clearIdentity',
  ]);
});

test('if a sync database cannot be opened, only the parts that need it are missing', async (t) => {
  // Keeps the expected errors out of the test output and records them for the comparison below.
  const lines = t.mock.method(console, 'error', () => {});
  const failure = new Error('disk I/O error');
  const { syncParts, optionsByPart } = createTestSyncParts({
    'MirrorOutboxStore.initialize': failure,
    'MirrorInboxStore.initialize': failure,
    'WorkspaceFileMirrorStore.initialize': failure,
  });
  const { ask, signIn } = startLocalWorkspace(t, { syncParts });
  await signIn('1');
  // optionsByPart has a key for each part that was created. The three stores are there because
  // they fail only in initialize, after their creation. The sender and the puller are absent
  // because each needs its store, and the device agent doesn't depend on any of the three.
  assert.deepEqual(Object.keys(optionsByPart).sort(), [
    'LocalDeviceAgent',
    'MirrorInboxStore',
    'MirrorOutboxStore',
    'WorkspaceFileMirrorStore',
  ]);
  // One line for each store that failed, in the order in which they are initialized, ending with
  // the text of the error.
  assert.deepEqual(
    lines.mock.calls.map((call) => call.arguments[0]),
    [
      '[mirror-outbox] 外发队列初始化失败，跨重启续投不可用（本次运行回落内存语义）：disk I/O error',
      '[mirror-inbox] 下行缓存初始化失败，本会话下行拉取不可用：disk I/O error',
      '[workspace-file-mirror] 文件镜像库初始化失败，文件身份映射/删除状态桥面不可用：disk I/O error',
    ],
  );
  // Without a sender the page still gets a normal answer instead of an error.
  assert.deepEqual(await ask('mirrorOutboxStatus'), { available: false, state: 'stopped' });
});

test('requests of the page reach the sync stores with the id of the signed-in user', async (t) => {
  t.mock.method(console, 'warn', () => {});
  // The two cancel methods answer 2 and 1, and the two methods that clear the inbox answer 4 and
  // 5, so an answer taken from the wrong method would show.
  const { syncParts, calls } = createTestSyncParts({
    'MirrorOutboxStore.enqueueTurn': { outcome: 'inserted', id: 3 },
    'MirrorOutboxStore.cancelPendingRowsByConversation': 2,
    'MirrorOutboxStore.cancelPendingTurn': 1,
    'MirrorOutboxStore.listTerminalRowDigests': [],
    'MirrorOutboxSender.getStatus': { state: 'idle', sentCount: 1 },
    'MirrorOutboxStore.watchConversation': new Error('OUTBOX_WATCH_INVALID'),
    'MirrorInboxStore.resetConversation': 4,
    'MirrorInboxStore.clearAllConversations': 5,
    'WorkspaceFileMirrorStore.removeMappingsByName': 1,
    'WorkspaceFileMirrorStore.upsertMapping': new Error('MIRROR_FILE_NAME_INVALID'),
  });
  const { ask, signIn } = startLocalWorkspace(t, { syncParts });
  await signIn('1');
  // Only the last mark is usable: null and 5 aren't objects, and the id ' ' is empty once trimmed.
  // This is why the case below expects applied to be 1 for four marks.
  const marks = [
    null,
    5,
    { dshcConversationId: ' ' },
    { dshcConversationId: ' c1 ', cloudDeletedThroughTurnSeq: 2.5 },
  ];
  // What the store gets for the last mark: the id is trimmed from ' c1 ' to 'c1', the sequence
  // number 2.5 becomes null because it isn't whole, and fields that the page left out become null
  // or an empty string.
  const mark = {
    ...OWNER,
    dshcConversationId: 'c1',
    cloudDeletedAtMs: null,
    cloudMirrorConversationId: '',
    cloudDeletedThroughTurnSeq: null,
    localDeletedAtMs: null,
  };
  // Shared by the watch and the track case. Ids that the page left out arrive as empty strings,
  // not as undefined.
  const track = {
    serverConversationId: 's1',
    dshcConversationId: '',
    serverWorkspaceId: '',
    localWorkspaceId: '',
  };
  // The page sends the kind 'task_receipt' in the first case, but the store must get
  // 'mirror_turn': the page can't choose the kind of an entry.
  const turn = { turnId: 't1', kind: 'mirror_turn' };
  // The workspace id is there to show that cancelling doesn't pass it on: only the conversation id
  // or the turn id reaches the store.
  const both = { dshcConversationId: 'c1', localWorkspaceId: 'w1' };
  // One key of the three survives: the unknown area 'other' becomes 'my_file', while the entry
  // with the empty name and the null are dropped.
  const keys = [{ fileName: 'a.txt', area: 'other' }, { fileName: '' }, null];

  type Method = Parameters<typeof ask>[0];
  // Each case holds the method, the request, the answer for the page, and then the expected calls
  // in their order. Some pairs differ in a single field that changes the path: a turn id cancels
  // one turn instead of a conversation, and a missing conversation id clears the whole inbox and
  // wakes the puller. In the last case the page names user 2, but the store is still called for
  // user 1. Where a store throws, the page gets accepted: false.
  const cases: [Method, object | undefined, unknown, ...unknown[][]][] = [
    [
      'mirrorOutboxEnqueue',
      { turnId: 't1', kind: 'task_receipt' },
      { accepted: true, outcome: 'inserted', id: 3 },
      ['MirrorOutboxStore.enqueueTurn', { ...OWNER, entry: turn }],
      ['MirrorOutboxSender.nudge'],
    ],
    [
      'mirrorOutboxStatus',
      undefined,
      { available: true, state: 'idle', sentCount: 1, terminalRows: [] },
      ['MirrorOutboxSender.getStatus'],
      ['MirrorOutboxStore.listTerminalRowDigests', { ...OWNER, limit: 50 }],
    ],
    [
      'mirrorOutboxWatchConversation',
      { taskId: 7 },
      { accepted: false },
      ['MirrorOutboxStore.watchConversation', { ...OWNER, ...track, serverConversationId: '', taskId: '7' }],
    ],
    [
      'mirrorOutboxCancelPending',
      both,
      { cancelled: 2 },
      ['MirrorOutboxStore.cancelPendingRowsByConversation', { ...OWNER, dshcConversationId: 'c1' }],
    ],
    [
      'mirrorOutboxCancelPending',
      { ...both, turnId: ' t1 ' },
      { cancelled: 1 },
      ['MirrorOutboxStore.cancelPendingTurn', { ...OWNER, turnId: 't1' }],
    ],
    [
      'mirrorOutboxDeletionMarksWrite',
      { marks },
      { accepted: true, applied: 1 },
      ['MirrorOutboxStore.upsertDeletionMark', mark],
    ],
    [
      'mirrorInboxTrack',
      { serverConversationId: 's1' },
      { accepted: true },
      ['MirrorInboxStore.trackConversation', { ...OWNER, ...track, shared: true }],
    ],
    [
      'mirrorInboxClear',
      { serverConversationId: ' s1 ' },
      { accepted: true, removed: 4 },
      ['MirrorInboxStore.resetConversation', { ...OWNER, serverConversationId: 's1' }],
    ],
    [
      'mirrorInboxClear',
      {},
      { accepted: true, removed: 5 },
      ['MirrorInboxStore.clearAllConversations', OWNER],
      ['MirrorInboxPuller.wake'],
    ],
    [
      'workspaceFileMirrorRemoveFilesByName',
      { localWorkspaceId: 'w1', keys },
      { accepted: true, removed: 1 },
      [
        'WorkspaceFileMirrorStore.removeMappingsByName',
        { ...OWNER, localWorkspaceId: 'w1', keys: [{ fileName: 'a.txt', area: 'my_file' }] },
      ],
    ],
    [
      'workspaceFileMirrorUpsert',
      { ownerScope: 'vokt-customer:2' },
      { accepted: false },
      ['WorkspaceFileMirrorStore.upsertMapping', OWNER],
    ],
  ];
  for (const [method, request, answer, ...expectedCalls] of cases) {
    // Drops the calls of the start, the sign-in and the previous case. The array must be emptied,
    // not replaced, because the substitutes keep writing to this one.
    calls.length = 0;
    assert.deepEqual(await ask(method, request), answer, method);
    // The whole list is compared, so an additional call fails the case too. The method name as the
    // message tells which case failed.
    assert.deepEqual(calls, expectedCalls, method);
  }
});

test('while nobody is signed in, the page can neither read from the sync stores nor write to them', async (t) => {
  const lines = t.mock.method(console, 'warn', () => {});
  const { ask } = startLocalWorkspace(t, { syncParts: createTestSyncParts().syncParts });
  // Reads report available: false with empty lists. Not every write is refused, though: the
  // deletion marks and the inbox pull answer accepted: true, the marks with applied: 0.
  const cases: [Parameters<typeof ask>[0], unknown][] = [
    ['mirrorOutboxEnqueue', { accepted: false, outcome: 'rejected', id: null }],
    ['mirrorOutboxDeletionMarksWrite', { accepted: true, applied: 0 }],
    ['mirrorOutboxDeletionMarksRead', { available: false, marks: [] }],
    ['mirrorInboxPull', { accepted: true }],
    ['workspaceFileMirrorUpsert', { accepted: false }],
    ['workspaceFileMirrorList', { available: false, mappings: [], cloudDeleted: [] }],
  ];
  // The same request serves all methods. Its turn id matters only for the enqueue case, whose
  // warning must name it.
  for (const [method, answer] of cases) assert.deepEqual(await ask(method, { turnId: 't1' }), answer, method);
  // Only the two refused writes leave a warning. The others answer without one.
  assert.deepEqual(
    lines.mock.calls.map((call) => call.arguments[0]),
    [
      '[mirror-outbox] 入队被拒绝（desktop customer identity unavailable） turn_id=t1（ID 级留痕，正文不落日志）',
      '[workspace-file-mirror] upsert 拒绝（desktop customer identity unavailable）',
    ],
  );
});

test('events of one sync part reach the other parts and the page, with the user whom they concern', async (t) => {
  const { syncParts, calls, optionsByPart } = createTestSyncParts();
  const { pushes, signIn } = startLocalWorkspace(t, { syncParts });
  // The hooks are optional in the option types. Required lets the test call them directly, and it
  // would fail here if a part had been created without them.
  const sender = optionsByPart['MirrorOutboxSender'] as Required<OutboxSenderOptions>;
  const puller = optionsByPart['MirrorInboxPuller'] as Required<InboxPullerOptions>;
  const agent = optionsByPart['LocalDeviceAgent'] as Required<LocalDeviceAgentOptions>;
  // The receipt belongs to user 1 and the deletion to user 2, so neither matches the signed-in
  // user 3.
  const receipt = { ...OWNER, taskId: 'task', payload: { status: 'done' }, attempts: 1 };
  const deleted = { ownerScope: 'vokt-customer:2', dshcConversationId: 'c1', serverConversationId: 's1' };

  // User 3 signs in, but the following events still belong to users 1 and 2.
  await signIn('3');
  calls.length = 0;
  // Each event crosses to another part: an undeliverable report is queued in the outbox and the
  // sender nudged, a delivered one is removed from there, an answer from the cloud is reported to
  // the sender, and a deletion seen by the puller becomes a mark in the outbox store.
  agent.onReportDeadLetter(receipt);
  agent.onReportDelivered('task', OWNER.ownerScope);
  agent.onCloudAnswer();
  puller.noteDeletionMark(deleted);
  // Only the name and the scope are compared. Nudge and noteCloudAnswer carry no user, which gives
  // undefined.
  assert.deepEqual(
    calls.map(([name, given]) => [name, (given as typeof OWNER | undefined)?.ownerScope]),
    [
      ['MirrorOutboxStore.enqueueTaskReceipt', OWNER.ownerScope],
      ['MirrorOutboxSender.nudge', undefined],
      ['MirrorOutboxStore.removeTaskReceipts', OWNER.ownerScope],
      ['MirrorOutboxSender.noteCloudAnswer', undefined],
      ['MirrorOutboxStore.upsertDeletionMark', 'vokt-customer:2'],
    ],
  );

  // An empty notice is enough, because only the channel of each push is compared. The type never
  // fits the parameter of every hook.
  const notice = {} as never;
  for (const hook of [
    sender.onConversationRecreated,
    sender.onConversationDeleted,
    puller.onEventsAbsorbed,
    puller.onConversationDeleted,
    agent.onArtifactsWritten,
    agent.onTaskClaimedExecute,
  ]) {
    hook(notice);
  }
  // The pushes were never emptied, so this also proves that the start, the sign-in and the four
  // events above pushed nothing to the page.
  assert.deepEqual(
    pushes.map(([channel]) => channel),
    [
      'local-workspace:mirror-conversation-recreated',
      'local-workspace:mirror-conversation-deleted',
      'local-workspace:mirror-inbox-updated',
      'local-workspace:mirror-inbox-deleted',
      'local-workspace:artifacts-written',
      'local-workspace:task-claimed-execute',
    ],
  );
});

test('findWorkspace returns null if the user has no such workspace, and throws if the store is unavailable', async (t) => {
  t.mock.method(console, 'error', () => {});
  const { syncParts, optionsByPart } = createTestSyncParts();
  const { signIn, workspace } = startLocalWorkspace(t, { syncParts });
  await signIn('1');
  const { findWorkspace } = optionsByPart['MirrorOutboxSender'] as Required<OutboxSenderOptions>;
  const { store } = workspace.getDshLocalWorkspaceAccess()!;
  // No workspace was created here: the user has one as soon as he is signed in.
  const { id } = store.listWorkspaces(OWNER)[0];
  assert.equal(findWorkspace({ ...OWNER, workspaceId: id })?.id, id);
  // An existing id under another user gives null, just like an unknown id.
  assert.equal(findWorkspace({ ownerScope: 'vokt-customer:2', workspaceId: id }), null);
  assert.equal(findWorkspace({ ...OWNER, workspaceId: 'w1' }), null);
  // With the store closed, null would wrongly say that the user has no such workspace, so the
  // error must come through.
  store.close();
  assert.throws(() => findWorkspace({ ...OWNER, workspaceId: id }));

  const unopened = createTestSyncParts();
  // A plain file takes the name local-agent in the user data folder before the start, which keeps
  // the store from opening. The sender is created all the same, and its findWorkspace has to
  // throw.
  const prepare = (userData: string) => writeFileSync(path.join(userData, 'local-agent'), '');
  startLocalWorkspace(t, { syncParts: unopened.syncParts, prepare });
  const withoutStore = unopened.optionsByPart['MirrorOutboxSender'] as Required<OutboxSenderOptions>;
  assert.throws(() => withoutStore.findWorkspace({ ...OWNER, workspaceId: id }), {
    message: 'local workspace store unavailable',
  });
});

test('quitting waits until the cloud has ended the device session, but at most 1.5 seconds', async (t) => {
  const clock = createTestClock();
  // This promise never settles, so only the time limit can end the shutdown.
  const never = new Promise(() => {});
  const { syncParts, calls } = createTestSyncParts({ 'LocalDeviceAgent.pendingRevoke': never });
  const { workspace } = startLocalWorkspace(t, { syncParts, clock });
  calls.length = 0;
  // Not awaited yet: the calls below must already have been made by the time the function returns
  // its promise.
  const ended = workspace.shutdownLocalWorkspace();
  // The sender and the puller each stop before their store is closed, so neither is left working
  // on a closed store.
  assert.deepEqual(
    calls.map(([name]) => name),
    [
      'LocalDeviceAgent.stop',
      'MirrorOutboxSender.stop',
      'MirrorOutboxStore.close',
      'MirrorInboxPuller.stop',
      'MirrorInboxStore.close',
      'WorkspaceFileMirrorStore.close',
    ],
  );
  // Both timers are set at once, not one after the other. Advancing the clock by 1500 therefore
  // reaches both, and the shutdown ends although the cloud never answered.
  assert.deepEqual(clock.pending(), [300, 1500]);
  await clock.advance(1500);
  await ended;
});

test('unlinking a workspace from this PC returns the result of the device agent, or why it failed', async (t) => {
  const { syncParts, answers } = createTestSyncParts();
  const { ask } = startLocalWorkspace(t, { syncParts });
  const unlink = (conversationWorkspaceId?: string) =>
    ask('unlinkWorkspaceDevice', { conversationWorkspaceId });
  // The id is empty after trimming, so the request is refused before the agent is asked.
  assert.deepEqual(await unlink(' '), { ok: false, reason: 'conversation_workspace_id_required' });
  // Answers can be changed while the workspace runs. A result of the agent reaches the page
  // unchanged.
  answers['LocalDeviceAgent.unlinkCloudWorkspace'] = { ok: true, alreadyGone: true };
  assert.deepEqual(await unlink('w1'), { ok: true, alreadyGone: true });
  // A failure of the agent becomes an answer with its message, so the page's request doesn't fail.
  answers['LocalDeviceAgent.unlinkCloudWorkspace'] = new Error('device identity missing');
  const message = 'device identity missing';
  assert.deepEqual(await unlink('w1'), { ok: false, reason: 'request_failed', message });
});
