/*
 * Checks the store on a real database in a temporary folder: how pages change the messages and the
 * cursor, which events are refused, and how tracking, failures and deletion affect a conversation.
 * `openInbox` gives each test a new store in which `CHAT` is already tracked, with the cursor at
 * 0. The tests then call the store's operations directly and read the result back through
 * `getTarget`, `listTargets` and `listEvents`. No puller or network is involved, so retry times
 * are only computed and stored here, not waited for.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryFolder } from '../../common/testFolder.ts';
import { MirrorInboxStore } from '../mirror-inbox.ts';
import { testKeyProtector } from '../testStore.ts';

const OWNER = { ownerScope: 'vokt-customer:1' };
/**
 * A conversation is identified by both fields together; another user can have the same
 * conversation id.
 */
const CHAT = { ...OWNER, serverConversationId: 'c1' };

function openInbox(t: TestContext) {
  const baseDir = temporaryFolder(t);
  const store = new MirrorInboxStore({ baseDir, keyProtector: testKeyProtector });
  store.initialize();
  t.after(() => store.close());
  store.trackConversation({ ...CHAT, dshcConversationId: 'dshs_a', localWorkspaceId: 'lws_1' });
  return {
    store,
    baseDir,
    // Reduces each message to id, number and text, in the order in which the store lists them.
    messages: () =>
      store.listEvents(CHAT).map(({ messageId, syncSeq, content }) => [messageId, syncSeq, content]),
    cursor: () => store.getTarget(CHAT)!.lastSyncSeq,
  };
}

test('an empty page writes nothing to the database, unless it clears an earlier failure', (t) => {
  const { store } = openInbox(t);
  // The position 7 is the same each time. The first call moves the cursor there, so a repetition
  // has nothing left to change.
  const absorbNothing = () => store.absorbBatch({ ...CHAT, events: [], serverSyncSeq: 7 });
  const updatedAt = () => store.getTarget(CHAT)!.updatedAtMs;
  absorbNothing();
  // Moves the date one minute ahead. Without that, a second write could get the same `updatedAtMs`
  // and go unnoticed.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 60_000 });
  const before = updatedAt();
  absorbNothing();
  assert.equal(updatedAt(), before);
  // Now the same empty page has something to do: it proves that the conversation can be reached
  // again, so the attempts and the retry time return to 0.
  store.scheduleRetry(CHAT);
  absorbNothing();
  assert.deepEqual([store.getTarget(CHAT)!.attempts, store.getTarget(CHAT)!.nextRetryAtMs], [0, 0]);
});

const createMessage = (id: string, seq: number, content = '请补充证据') => ({
  kind: 'upsert',
  message_id: id,
  sync_seq: seq,
  role: 'user',
  content,
});
/**
 * A removal carries no text, just the id of the message and its own sequence number.
 */
const createRemoval = (id: string, seq: number) => ({ kind: 'tombstone', message_id: id, sync_seq: seq });

test('changes are applied in the order of the page, and the cursor moves forward', (t) => {
  const { store, messages, cursor } = openInbox(t);
  const absorb = (events: object[], otherFields: object = {}) =>
    store.absorbBatch({ ...CHAT, events, ...otherFields });
  // m1 is created and removed within the page, so applying the events in another order could leave
  // it behind. m2 comes before m3 in the page although its number is higher.
  absorb(
    [createMessage('m1', 5), createRemoval('m1', 6), createMessage('m2', 9, '甲'), createMessage('m3', 7)],
    { hasMore: true },
  );
  // The list is sorted by sequence number, not by arrival: 7 comes before 9.
  assert.deepEqual(messages(), [
    ['m3', 7, '请补充证据'],
    ['m2', 9, '甲'],
  ]);
  assert.equal(cursor(), 9, 'while more pages follow, the cursor is the highest number in the page');
  // The same id with a higher number replaces the text of m2. The position is accepted as a
  // string, and 40 wins over the 12 in the page.
  assert.deepEqual(absorb([createMessage('m2', 12, '乙')], { serverSyncSeq: '40' }), {
    absorbed: 1,
    cursor: 40,
  });
  assert.equal(cursor(), 40, 'after the last page, the cursor is the position that the server reports');
  // Removing an unknown message is not an error, and its number 3 lies below the cursor.
  absorb([createRemoval('never seen', 3)]);
  assert.equal(cursor(), 40, 'the cursor never moves back');
  // Without events and without a position, there is no cursor to report, hence null.
  assert.deepEqual(absorb([]), { absorbed: 0, cursor: null });
  assert.equal(messages().length, 2);

  // m3 was sent without metadata and citations. They are read back as an empty object and as null.
  const [stored] = store.listEvents(CHAT);
  assert.deepEqual([stored!.metadata, stored!.citations, stored!.resultVersion], [{}, null, null]);
  // An empty list of citations stays a list and does not become null. The version is sent as text
  // and read back as the number 2.
  absorb([
    {
      ...createMessage('m4', 41),
      citations: [],
      metadata: { request_id: 'r', result_version: '2', title: '案' },
    },
  ]);
  const { requestId, resultVersion, citations, metadata } = store.listEvents(CHAT).at(-1)!;
  assert.deepEqual([requestId, resultVersion, citations, metadata.title], ['r', 2, [], '案']);
  // 1e18 is larger than the integers that a JavaScript number can hold exactly. The version
  // becomes null, but the message itself is still accepted.
  absorb([{ ...createMessage('m5', 42), metadata: { result_version: 1e18 } }]);
  assert.equal(store.listEvents(CHAT).at(-1)!.resultVersion, null);
});

test('a page with one invalid event is rejected as a whole', (t) => {
  const { store, messages, cursor } = openInbox(t);
  // 349,525 characters of three bytes plus one of a single byte make 1,048,576 bytes. This text is
  // accepted; the one with another "b" below is one byte longer and refused.
  const atLimit = `${'法'.repeat(349_525)}a`;
  store.absorbBatch({ ...CHAT, events: [createMessage('m1', 1, atLimit)] });
  // In turn: no object, an empty id, a negative and a fractional number, a kind in the wrong case,
  // a text that is too long, and metadata that is too long.
  const refused = [
    null,
    createMessage('', 2),
    createMessage('m2', -1),
    createMessage('m2', 1.5),
    { ...createMessage('m2', 2), kind: 'Upsert' },
    createMessage('m2', 2, `${atLimit}b`),
    { ...createMessage('m2', 2), metadata: { text: atLimit } },
  ];
  // The valid m3 stands before the invalid event each time. If events were saved one by one, it
  // would remain in the cache.
  for (const event of refused)
    assert.throws(() => store.absorbBatch({ ...CHAT, events: [createMessage('m3', 3), event] }), {
      message: 'INBOX_EVENT_INVALID',
    });
  assert.equal(messages().length, 1);
  assert.equal(cursor(), 1);
});

test('tracking a stopped conversation again keeps its cursor, and a reset sets the cursor to 0', (t) => {
  const { store, messages, cursor } = openInbox(t);
  store.absorbBatch({ ...CHAT, events: [createMessage('m1', 4)] });
  // The code has 120 characters, and the store keeps the first 100.
  store.stopTarget({ ...CHAT, code: 'x'.repeat(120) });
  assert.deepEqual(store.listTargets(OWNER), []);
  assert.equal(store.listTargets({ ...OWNER, includeStopped: true })[0].lastError.length, 100);
  // A blank id does not overwrite the known "dshs_a", while `shared` takes the new value. The
  // cursor stays at 4, so the earlier messages are not downloaded again.
  store.trackConversation({ ...CHAT, dshcConversationId: ' ', shared: false });
  const { stopped, shared, dshcConversationId, lastSyncSeq } = store.getTarget(CHAT)!;
  assert.deepEqual([stopped, shared, dshcConversationId, lastSyncSeq], [false, false, 'dshs_a', 4]);
  assert.equal(store.resetConversation(CHAT), 1);
  assert.deepEqual([messages(), cursor()], [[], 0]);
  assert.throws(() => store.trackConversation({ ...CHAT, serverConversationId: ' ' }), {
    message: 'INBOX_TARGET_INVALID',
  });
});

test('untracking a conversation deletes its messages, but not those of another user', (t) => {
  const { store } = openInbox(t);
  const other = { ...CHAT, ownerScope: 'vokt-customer:2' };
  store.trackConversation(other);
  for (const id of ['c2', 'c3', 'c4']) store.trackConversation({ ...OWNER, serverConversationId: id });
  // Tracking c4 again with a workspace moves it there, so the filter below finds it.
  store.trackConversation({ ...OWNER, serverConversationId: 'c4', localWorkspaceId: 'lws_2' });
  for (const key of [CHAT, other]) store.absorbBatch({ ...key, events: [createMessage('m1', 1)] });
  // A blank filter matches nothing. If it were treated as no filter, all conversations of the user
  // would be deleted.
  assert.equal(store.untrackConversations({ ...OWNER, dshcConversationId: ' ' }), 0);
  // The filters add up: c2 is found by its id and c4 by its workspace, while the empty id matches
  // nothing.
  assert.equal(
    store.untrackConversations({ ...OWNER, serverConversationIds: ['c2', ''], localWorkspaceId: 'lws_2' }),
    2,
  );
  assert.equal(store.untrackConversation(CHAT), true);
  assert.equal(store.untrackConversation(CHAT), false);
  assert.deepEqual(store.listEvents(CHAT), []);
  assert.equal(store.listEvents(other).length, 1);
  // Saving a page for an untracked conversation does not track it again: the list below contains
  // only c3, which also shows that clearing the cache keeps the tracked conversations.
  store.absorbBatch({ ...CHAT, events: [createMessage('stray', 1)] });
  assert.equal(store.clearAllConversations(OWNER), 1);
  assert.deepEqual(
    store.listTargets(OWNER).map(({ serverConversationId }) => serverConversationId),
    ['c3'],
  );
});

test('each operation changes only the given conversation of the given user', (t) => {
  // One call for each way of changing a conversation. A new operation that changes one belongs in
  // this list too.
  const changes: [string, (inbox: ReturnType<typeof openInbox>['store']) => unknown][] = [
    ['a page', (inbox) => inbox.absorbBatch({ ...CHAT, events: [createRemoval('m1', 9)] })],
    ['a reset', (inbox) => inbox.resetConversation(CHAT)],
    ['a failure', (inbox) => inbox.scheduleRetry(CHAT)],
    ['an error', (inbox) => inbox.noteError({ ...CHAT, code: 'x' })],
    ['a stop', (inbox) => inbox.stopTarget(CHAT)],
    ['untracking', (inbox) => inbox.untrackConversations({ ...OWNER, localWorkspaceId: 'lws_1' })],
  ];
  // The neighbours differ from `CHAT` in the conversation, in the user, and in both, so a
  // condition that forgets one of the two fields hits at least one of them.
  const others = [
    { ...OWNER, serverConversationId: 'c2' },
    { ...CHAT, ownerScope: 'vokt-customer:2' },
    { ownerScope: 'vokt-customer:2', serverConversationId: 'c2' },
  ];
  for (const [name, change] of changes) {
    const { store } = openInbox(t);
    // Another user also has a conversation "c2", in the workspace "lws_1". Untracking "lws_1" must not delete the first
    // user's "c2".
    store.trackConversation({ ...others[2], localWorkspaceId: 'lws_1' });
    for (const other of others.slice(0, 2)) store.trackConversation(other);
    for (const key of [CHAT, ...others]) store.absorbBatch({ ...key, events: [createMessage('m1', 1)] });
    const readState = (key: typeof CHAT) => [store.getTarget(key), store.listEvents(key)];
    // The state of `CHAT` comes first, so index 0 is compared separately from the rest.
    const before = [CHAT, ...others].map(readState);
    change(store);
    // Makes sure that the operation did something; one without effect would pass the comparison of
    // the others.
    assert.notDeepEqual(readState(CHAT), before[0], name);
    assert.deepEqual(others.map(readState), before.slice(1), name);
  }
});

test('the first three failures postpone the next download, and cached messages are encrypted on disk', (t) => {
  const { store, baseDir } = openInbox(t);
  store.absorbBatch({ ...CHAT, events: [createMessage('m1', 1, '违约金三十万元')] });
  // The time is fixed at 1,000, so each retry time is 1,000 plus the delay. The fourth failure
  // gives no delay and the retry time 0, which means no wait.
  const times = Array.from({ length: 4 }, () => {
    const { nextDelayMs } = store.scheduleRetry({ ...CHAT, now: 1_000 });
    return [nextDelayMs, store.getTarget(CHAT)!.nextRetryAtMs];
  });
  assert.deepEqual(times, [
    [5_000, 6_000],
    [15_000, 16_000],
    [30_000, 31_000],
    [null, 0],
  ]);
  // Reads every file in the folder, not just the database, because SQLite can keep recent changes
  // in files beside it.
  for (const name of readdirSync(baseDir))
    assert.equal(readFileSync(path.join(baseDir, name)).includes('违约金'), false);
});
