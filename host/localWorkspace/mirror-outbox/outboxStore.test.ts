/*
 * Runs the outbox store against a real SQLite file and checks how rows are inserted, replaced,
 * retried, ended, cancelled and deleted. Every test gets a fresh store from `openOutbox`, queues
 * turns or task receipts, drives them through the store's methods, and compares the return values
 * with the rows read back. Row ids are written as plain numbers that follow from the order of the
 * enqueue calls, so adding or moving such a call changes what the later assertions refer to.
 * States such as damaged texts, old dates or missing columns are written straight into the
 * database file.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { temporaryFolder } from '../../common/testFolder.ts';
import { MirrorOutboxStore } from '../mirror-outbox.ts';
import { testKeyProtector } from '../testStore.ts';
import type { TerminalSendStatus } from './rows.ts';
import { createTurnEntry } from './testTurn.ts';

const OWNER = { ownerScope: 'vokt-customer:1' };
const DAY_MS = 86_400_000;

/**
 * Gives the caller a store in its own temporary folder, so ids start at 1 again. The store is
 * closed when the test ends, even if the test has already closed it, which relies on a repeated
 * `close` doing nothing.
 */
function openOutbox(t: TestContext) {
  const baseDir = temporaryFolder(t);
  const store = new MirrorOutboxStore({ baseDir, keyProtector: testKeyProtector });
  store.initialize();
  t.after(() => store.close());
  const databasePath = path.join(baseDir, 'mirror-outbox.sqlite');
  return {
    store,
    baseDir,
    databasePath,
    // The overrides replace fields of a default turn. The tests count on those defaults: the turn
    // id is `t1`, the conversation `dshs_a` and the local workspace `lws_1`.
    enqueue: (overrides: object = {}) => store.enqueueTurn({ ...OWNER, entry: createTurnEntry(overrides) }),
    /** Changes the database directly, to create states that the store's own methods can't produce. */
    changeDatabase(sql: string, ...values: (string | number)[]) {
      // This is a second connection to the same file, often used while the store is open. It is
      // closed right after the one statement, so it holds nothing when the store works on.
      const database = new DatabaseSync(databasePath);
      database.prepare(sql).run(...values);
      database.close();
    },
  };
}

test('a newer version of a turn replaces the old one, and a repeated version is ignored', (t) => {
  const { store, enqueue } = openOutbox(t);
  assert.deepEqual(enqueue(), { outcome: 'inserted', id: 1 });
  // The version decides, not the content: a different answer under the same version is dropped.
  assert.deepEqual(enqueue({ answer: '另一个回答' }), { outcome: 'ignored_stale', id: 1 });
  assert.deepEqual(enqueue({ resultVersion: 2 }), { outcome: 'updated', id: 1, revived: false });
  assert.deepEqual(enqueue({ resultVersion: 1 }), { outcome: 'ignored_stale', id: 1 });

  // The failed try raises `attempts` and the delivery sets a message id, so the reset by version 3
  // becomes visible below. Reviving the row clears both but keeps `lastAck`.
  store.scheduleRetry({ id: 1 });
  store.markSynced({ id: 1, assistantMessageId: 'm1', note: 'accepted' });
  assert.deepEqual(enqueue({ resultVersion: 3, answer: '新的回答' }), {
    outcome: 'updated',
    id: 1,
    revived: true,
  });
  const [row] = store.listDueRows(OWNER);
  const { sendStatus, attempts, answer, lastAck, assistantMessageId } = row!;
  assert.deepEqual(
    { sendStatus, attempts, answer, lastAck, assistantMessageId },
    { sendStatus: 'pending', attempts: 0, answer: '新的回答', lastAck: 'accepted', assistantMessageId: '' },
  );

  // The digest has 20 characters, and the error code keeps the first 16.
  store.markConflicted({ id: 1, serverDigest: '0123456789abcdef0123' });
  assert.equal(store.getRow(1)!.lastErrorCode, 'content_conflict:0123456789abcdef');
  // Version 3 equals the stored version, yet the outcome isn't `ignored_stale`: a conflict is
  // checked before the version.
  assert.deepEqual(enqueue({ turnId: 't1', resultVersion: 3 }), { outcome: 'ignored_conflicted', id: 1 });
});

test('a new task report replaces a waiting one, but not one that has been delivered', (t) => {
  const { store } = openOutbox(t);
  const report = (attempts: number) =>
    store.enqueueTaskReceipt({
      ...OWNER,
      taskId: ' task-1 ',
      payload: { claim_token: 'c', attempts },
      attempts,
    });
  assert.deepEqual(report(1), { outcome: 'inserted', id: 1 });
  // The later start puts the retry time a second ahead of a normal one, so a replaced value would
  // be noticed.
  store.scheduleRetry({ id: 1, now: Date.now() + 1_000 });
  const { nextRetryAtMs } = store.getRow(1)!;
  // The new report brings its own count of 4 instead of adding to the 1 from the retry. The
  // waiting time stays, so a fresh report doesn't shorten the delay.
  assert.deepEqual(report(4), { outcome: 'updated', id: 1 });
  const row = store.getRow(1)!;
  assert.deepEqual(
    [row.attempts, row.payload, row.nextRetryAtMs],
    [4, { claim_token: 'c', attempts: 4 }, nextRetryAtMs],
  );
  store.markSynced({ id: 1, note: 'receipt_already_terminal' });
  assert.deepEqual(report(1), { outcome: 'ignored_terminal', id: 1 });
  // The id was queued as ` task-1 ` and is found as `task-1`, so it is stored trimmed. Removal
  // also takes a delivered receipt.
  assert.equal(store.removeTaskReceipts({ ...OWNER, taskId: 'task-1' }), 1);

  for (const taskId of ['', ' ', 'x'.repeat(201)])
    assert.throws(() => store.enqueueTaskReceipt({ ...OWNER, taskId }), {
      message: 'OUTBOX_TASK_ID_INVALID',
    });
  // The text alone fills 1 MiB, so the serialized payload around it is larger than that.
  const payload = { text: 'x'.repeat(1024 * 1024) };
  assert.throws(() => store.enqueueTaskReceipt({ ...OWNER, taskId: 't', payload }), {
    message: 'OUTBOX_PAYLOAD_TOO_LARGE',
  });
});

test('the delay grows with each failure, and the seventh failure ends the row unless the network is down', (t) => {
  const { store, enqueue } = openOutbox(t);
  enqueue();
  const scheduleRetry = (neverExhausts = false) => store.scheduleRetry({ id: 1, now: 1_000, neverExhausts });
  const delays = Array.from({ length: 5 }, () => scheduleRetry().nextDelayMs);
  assert.deepEqual(delays, [5_000, 15_000, 30_000, 60_000, 120_000]);
  // Failures with `neverExhausts` wait the longest delay but aren't counted: after 20 of them
  // `attempts` is still 5. The next ordinary failure is therefore the sixth and not the last.
  for (let hour = 0; hour < 20; hour += 1)
    assert.deepEqual(scheduleRetry(true), { exhausted: false, nextDelayMs: 300_000 });
  assert.equal(store.getRow(1)!.attempts, 5);
  assert.deepEqual(scheduleRetry(), { exhausted: false, nextDelayMs: 300_000 });
  // The retry was scheduled at 1,000 with a delay of 300,000, so the row is due from 301,000 on,
  // that moment included.
  assert.deepEqual(store.listDueRows({ ...OWNER, now: 300_999 }), []);
  assert.equal(store.listDueRows({ ...OWNER, now: 301_000 }).length, 1);
  assert.deepEqual(scheduleRetry(), { exhausted: true, nextDelayMs: null });
  assert.equal(store.getRow(1)!.sendStatus, 'exhausted');
  // An unknown id is no error. It is told apart from an exhausted row by `exhausted: false`
  // together with a null delay.
  assert.deepEqual(store.scheduleRetry({ id: 99 }), { exhausted: false, nextDelayMs: null });

  enqueue({ turnId: 't2' });
  // The delay grows although `attempts` stays 0, so its length can't be derived from `attempts`
  // alone.
  const offlineRetries = Array.from({ length: 7 }, () =>
    store.scheduleRetry({ id: 2, now: 1_000, neverExhausts: true }),
  );
  assert.deepEqual(
    offlineRetries.map(({ nextDelayMs }) => nextDelayMs),
    [5_000, 15_000, 30_000, 60_000, 120_000, 300_000, 300_000],
  );
  assert.equal(store.getRow(2)!.attempts, 0);
});

test('a database without the newer columns is upgraded and keeps its rows', (t) => {
  const { store, enqueue, changeDatabase } = openOutbox(t);
  enqueue();
  store.close();
  // Dropping the columns imitates an older database. The store must be closed first, and
  // `initialize` then has to add the columns to a table that already has rows.
  for (const column of ['turn_seq', 'failing_ms'])
    changeDatabase(`ALTER TABLE outbox_entries DROP COLUMN ${column}`);
  store.initialize();
  enqueue({ turnId: 't2', turnSeq: 2 });
  assert.deepEqual(
    store.listDueRows(OWNER).map(({ turnSeq }) => turnSeq),
    [null, 2],
  );
  // Row 1 has lost its sequence number but still holds back row 2 of the same conversation. The
  // list of due rows contains both, so a caller must ask `openRowIfSendable` just before sending,
  // as the sender's sweep does.
  assert.equal(store.openRowIfSendable(2), null, 'the earlier turn must be sent first');
});

test('a row that cannot be decrypted is marked as failed and does not block later rows', (t) => {
  const { store, enqueue, changeDatabase } = openOutbox(t);
  for (const turnId of ['t1', 't2', 't3']) enqueue({ turnId });
  changeDatabase("UPDATE outbox_entries SET answer_enc = x'00' WHERE id < 3");
  // With a limit of 1 the result is row 3, so the two unreadable rows are marked as failed without
  // using up the limit.
  assert.deepEqual(
    store.listDueRows({ ...OWNER, limit: 1 }).map(({ id }) => id),
    [3],
  );
  const endedRows = store
    .listTerminalRowDigests(OWNER)
    .map((row) => [row.id, row.send_status, row.last_error_code]);
  assert.deepEqual(endedRows, [
    [2, 'terminal_error', 'ROW_UNREADABLE'],
    [1, 'terminal_error', 'ROW_UNREADABLE'],
  ]);

  enqueue({ turnId: 't4' });
  changeDatabase("UPDATE outbox_entries SET question_enc = x'00' WHERE id = 3");
  // Opening the damaged row 3 gives null instead of throwing, and row 4 can still be opened.
  // Opening alone doesn't change the status of row 4.
  assert.deepEqual(
    [3, 4].map((id) => store.openRowIfSendable(id)?.id),
    [undefined, 4],
  );
  assert.equal(store.getRow(4)!.sendStatus, 'pending');
});

test('waiting turns move to the new copy of their conversation, except turns that the user has deleted', (t) => {
  const { store, enqueue } = openOutbox(t);
  // Rows 1 to 4 get the sequence numbers 3 to 6, and row 5 has none. Row 6 belongs to another
  // conversation, and row 4 is delivered before the move.
  for (const turnSeq of [3, 4, 5, 6, undefined])
    enqueue({ turnId: `t${turnSeq}`, turnSeq, serverConversationId: 'old' });
  enqueue({ turnId: 'other', turnSeq: 9, serverConversationId: 'old', dshcConversationId: 'dshs_other' });
  store.markSynced({ id: 4 });
  const move = {
    ...OWNER,
    dshcConversationId: 'dshs_a',
    fromServerConversationId: 'old',
    toServerConversationId: 'new',
  };
  // The limit itself is excluded: with `minTurnSeq` 4 just row 3, with number 5, moves. The call
  // without a limit then moves rows 1 and 2, but not row 5, because a turn without a number is
  // left where it is.
  assert.equal(store.readdressPendingRows({ ...move, minTurnSeq: 4 }), 1);
  assert.equal(store.readdressPendingRows(move), 2);
  const addresses = [1, 2, 3, 4, 5, 6].map((id) => store.getRow(id)!.serverConversationId);
  assert.deepEqual(addresses, ['new', 'new', 'new', 'old', 'old', 'old']);
  assert.equal(store.readdressPendingRows({ ...move, toServerConversationId: ' ' }), 0);
});

test('the values of a deletion mark never decrease, and waiting turns of a deleted conversation are cancelled', (t) => {
  const { store, enqueue } = openOutbox(t);
  const mark = { ...OWNER, dshcConversationId: 'dshs_a' };
  store.upsertDeletionMark({
    ...mark,
    cloudDeletedAtMs: 50.7,
    cloudDeletedThroughTurnSeq: 5,
    cloudMirrorConversationId: 'c',
  });
  // Each field is merged on its own: the lower values 40 and 3 are ignored, the new local time is
  // added, and the cloud conversation id that isn't given here is kept.
  store.upsertDeletionMark({
    ...mark,
    cloudDeletedAtMs: 40,
    cloudDeletedThroughTurnSeq: 3,
    localDeletedAtMs: 60,
  });
  // Invalid values are ignored and not repaired. A time such as 50.7 is cut to 50, but the turn
  // number 9.5 doesn't become 9, so 5 stays.
  store.upsertDeletionMark({ ...mark, cloudDeletedAtMs: -1, cloudDeletedThroughTurnSeq: 9.5 });
  const { updatedAtMs, ...stored } = store.getDeletionMark(mark)!;
  assert.deepEqual(stored, {
    dshcConversationId: 'dshs_a',
    cloudMirrorConversationId: 'c',
    cloudDeletedAtMs: 50,
    cloudDeletedThroughTurnSeq: 5,
    localDeletedAtMs: 60,
  });
  assert.equal(store.getDeletionMark({ ...mark, ownerScope: 'vokt-customer:2' }), null);
  assert.equal(store.getDeletionMark({ ...mark, dshcConversationId: 'dshs_b' }), null);
  store.upsertDeletionMark({ ...mark, localDeletedAtMs: 1e18 });
  // Larger times are capped, since a number beyond this limit is no longer an exact integer in
  // JavaScript.
  assert.equal(store.getDeletionMark(mark)!.localDeletedAtMs, Number.MAX_SAFE_INTEGER);
  assert.throws(() => store.upsertDeletionMark({ ...OWNER, dshcConversationId: ' ' }), {
    message: 'OUTBOX_DELETION_MARK_INVALID',
  });

  enqueue();
  store.enqueueTaskReceipt({ ...OWNER, taskId: 'task-1' });
  // The count is 1 because the task receipt isn't part of the conversation. A second call finds
  // nothing left to cancel.
  assert.equal(store.cancelPendingRowsByConversation(mark), 1);
  assert.equal(store.cancelPendingRowsByConversation(mark), 0);
  assert.equal(store.cancelPendingRowsByWorkspace({ ...OWNER, localWorkspaceId: ' ' }), 0);
  assert.equal(store.getRow(1)!.lastErrorCode, 'LOCAL_CONVERSATION_DELETED');
});

test('each operation changes only the rows that it is meant for', (t) => {
  type Outbox = ReturnType<typeof openOutbox>['store'];
  const other = { ownerScope: 'vokt-customer:2' };
  const dshcConversationId = 'dshs_a';
  const readdressing = { dshcConversationId, fromServerConversationId: 'old', toServerConversationId: 'new' };
  // Each case pairs one operation with the ids of the rows it may change. The case with seven
  // retries goes as far as exhausting row 2, which must leave its neighbours as they were.
  const cases: [(outbox: Outbox) => unknown, number[]][] = [
    [(outbox) => outbox.markSynced({ id: 1 }), [1]],
    [(outbox) => outbox.markConflicted({ id: 1 }), [1]],
    [(outbox) => outbox.markTerminal({ id: 1, sendStatus: 'terminal_error' }), [1]],
    [(outbox) => outbox.scheduleRetry({ id: 1 }), [1]],
    [(outbox) => [1, 2, 3, 4, 5, 6, 7].map(() => outbox.scheduleRetry({ id: 2 })), [2]],
    [(outbox) => outbox.updateConversationTarget({ id: 1, serverConversationId: 'new' }), [1]],
    [(outbox) => outbox.readdressPendingRows({ ...OWNER, ...readdressing }), [1]],
    [(outbox) => outbox.enqueueTurn({ ...OWNER, entry: createTurnEntry({ resultVersion: 2 }) }), [1]],
    [(outbox) => outbox.enqueueTaskReceipt({ ...OWNER, taskId: 'task-1', attempts: 1 }), [3]],
    [(outbox) => outbox.removeTaskReceipts({ ...OWNER, taskId: 'task-1' }), [3]],
    [(outbox) => outbox.cancelPendingRowsByConversation({ ...OWNER, dshcConversationId }), [1]],
    [(outbox) => outbox.cancelPendingRowsByWorkspace({ ...OWNER, localWorkspaceId: 'lws_1' }), [1]],
    [(outbox) => outbox.cancelPendingTurn({ ...OWNER, turnId: 't2' }), [2]],
  ];
  for (const [change, expected] of cases) {
    const { store } = openOutbox(t);
    // Rows 1 and 2 are turns of different conversations and workspaces, 3 and 4 are receipts, and
    // 5 and 6 repeat rows 1 and 3 for another user. The turns share a sequence number, a server
    // conversation and a task id, so an operation that filters by too few columns changes an extra
    // row and fails its case.
    const address = { turnSeq: 1, serverConversationId: 'old', taskId: 'task-1' };
    const otherAddress = { turnId: 't2', dshcConversationId: 'dshs_b', localWorkspaceId: 'lws_2' };
    store.enqueueTurn({ ...OWNER, entry: createTurnEntry(address) });
    store.enqueueTurn({ ...OWNER, entry: createTurnEntry({ ...address, ...otherAddress }) });
    for (const taskId of ['task-1', 'task-2']) store.enqueueTaskReceipt({ ...OWNER, taskId });
    store.enqueueTurn({ ...other, entry: createTurnEntry(address) });
    store.enqueueTaskReceipt({ ...other, taskId: 'task-1' });
    // The update time is set to 0 because it depends on the clock. A deleted row spreads to an
    // empty object, so it also counts as changed.
    const rows = () =>
      [1, 2, 3, 4, 5, 6].map((id) => JSON.stringify({ ...store.getRow(id), updatedAtMs: 0 }));
    const before = rows();
    change(store);
    const after = rows();
    const changed = [1, 2, 3, 4, 5, 6].filter((id) => before[id - 1] !== after[id - 1]);
    // The message is the source text of the operation, which shows which case has failed.
    assert.deepEqual(changed, expected, `${change}`);
  }
});

test('counts, lists and metrics include only the rows of the given user', (t) => {
  const { store, enqueue } = openOutbox(t);
  const zeroCounts = {
    pending: 0,
    synced: 0,
    terminal_skipped: 0,
    terminal_error: 0,
    conflicted: 0,
    exhausted: 0,
  };
  assert.deepEqual(store.getObservabilityMetrics(OWNER).pendingOldestWaitMs, null);
  enqueue();
  enqueue({ turnId: 't2' });
  enqueue({ turnId: 't3', dshcConversationId: 'dshs_b' });
  const other = { ownerScope: 'vokt-customer:2' };
  store.enqueueTurn({ ...other, entry: createTurnEntry() });
  for (const id of [1, 4]) store.scheduleRetry({ id });
  // The note matters here: this delivered row is what `staleRejectsTotal` counts below.
  store.markSynced({ id: 2, note: 'stale_version:3', assistantMessageId: 'm2' });
  assert.deepEqual(store.getStatusCounts(OWNER), { ...zeroCounts, pending: 2, synced: 1 });
  store.markTerminal({ id: 4, sendStatus: 'terminal_error' });
  // Delivered rows belong to this list too. Row 4 has failed but is missing because it belongs to
  // the other user.
  assert.deepEqual(
    store.listTerminalRowDigests(OWNER).map(({ id }) => id),
    [2],
  );
  assert.equal(store.getObservabilityMetrics(other).staleRejectsTotal, 0);
  // With `now` at 0 the rows seem to come from the future, and the waiting time is 0 instead of
  // negative. The one attempt is that of row 1; the retry of row 4 isn't included.
  const { attemptsPending, staleRejectsTotal, pendingOldestWaitMs } = store.getObservabilityMetrics({
    ...OWNER,
    now: 0,
  });
  assert.deepEqual([attemptsPending, staleRejectsTotal, pendingOldestWaitMs], [1, 1, 0]);
  const digests = store.listTurnDigestsByConversation({ ...OWNER, dshcConversationId: 'dshs_a' });
  assert.deepEqual(
    digests.map(({ turnId, sendStatus, assistantMessageId }) => [turnId, sendStatus, assistantMessageId]),
    [
      ['t1', 'pending', ''],
      ['t2', 'synced', 'm2'],
    ],
  );

  const watchedConversation = {
    ...OWNER,
    dshcConversationId: 'dshs_a',
    serverWorkspaceId: '',
    localWorkspaceId: 'w',
  };
  store.watchConversation({ ...watchedConversation, serverConversationId: 'c1', taskId: 'task-1' });
  // Watching the same conversation again replaces `c1` with `c2` instead of adding an entry.
  // Without a new task id the earlier one stays.
  store.watchConversation({ ...watchedConversation, serverConversationId: 'c2' });
  store.watchConversation({ ...watchedConversation, ...other, serverConversationId: 'c3' });
  assert.deepEqual(
    store
      .listWatchedConversations(OWNER)
      .map(({ serverConversationId, lastTaskId }) => [serverConversationId, lastTaskId]),
    [['c2', 'task-1']],
  );
  assert.throws(
    () => store.watchConversation({ ...watchedConversation, serverConversationId: 'c'.repeat(201) }),
    {
      message: 'OUTBOX_WATCH_INVALID',
    },
  );
});

test('delivered rows are deleted after a week, failed rows only when there are too many', (t) => {
  const warnings = t.mock.method(console, 'warn', () => {});
  const { store, enqueue, changeDatabase } = openOutbox(t);
  for (const turnId of ['kept', 'gone', 'waiting']) enqueue({ turnId });
  for (const id of [1, 2]) store.markSynced({ id });
  const now = Date.now() + 30 * DAY_MS;
  // All three rows become one millisecond older than a week, then row 1 is set to exactly a week.
  // Just row 2 is deleted: row 1 isn't past the limit, and row 3 is equally old but still waiting.
  changeDatabase('UPDATE outbox_entries SET updated_at_ms = ?', now - 7 * DAY_MS - 1);
  changeDatabase('UPDATE outbox_entries SET updated_at_ms = ? WHERE id = 1', now - 7 * DAY_MS);
  const deleted = { ...OWNER, dshcConversationId: 'dshs_a' };
  store.upsertDeletionMark({ ...deleted, localDeletedAtMs: 1 });
  assert.equal(store.pruneExpiredRows({ now }), 1);
  assert.ok(store.getDeletionMark(deleted), 'the deletion mark is kept longer than delivered rows');
  assert.deepEqual(
    [1, 2, 3].map((id) => store.getRow(id)?.turnId),
    ['kept', undefined, 'waiting'],
  );

  // Two more failed rows than the 200 that are kept. The next enqueue drops the two oldest and
  // reports their number in a warning.
  for (let index = 0; index < 202; index += 1) enqueue({ turnId: `failed${index}` });
  changeDatabase("UPDATE outbox_entries SET send_status = 'exhausted' WHERE turn_id LIKE 'failed%'");
  enqueue({ turnId: 'next' });
  assert.equal(store.getStatusCounts(OWNER).exhausted, 200);
  assert.match(String(warnings.mock.calls[0]?.arguments[0]), /丢弃最旧 2 行/);

  // The table holds 203 rows: `kept`, `waiting`, `next` and 200 failed ones. Another 4,797 bring
  // it to 5,000. They belong to a different owner, so the capacity is shared by all users, and
  // even a newer version of the queued turn `next` is refused.
  changeDatabase(`INSERT INTO outbox_entries (owner_scope_hash, kind, operation_id, question_enc, answer_enc, created_at_ms, updated_at_ms)
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 4797)
    SELECT 'another', 'mirror_turn', i, x'', x'', 0, 0 FROM n`);
  assert.deepEqual(enqueue({ turnId: 'next', resultVersion: 3 }), { outcome: 'rejected_capacity', id: null });
  // The mark was written at the real current time, so it is about 91 days old here. At about 30
  // days, in the first call, it was still kept.
  store.pruneExpiredRows({ now: now + 61 * DAY_MS });
  assert.equal(store.getDeletionMark(deleted), null);
});

test('all texts are encrypted on disk, and a closed store throws', (t) => {
  const { store, baseDir, databasePath, enqueue } = openOutbox(t);
  enqueue({ title: '违约金纠纷', citations: [{ document_title: '民法典' }] });
  store.enqueueTaskReceipt({ ...OWNER, taskId: 'task-1', payload: { assistant_message: '证据清单' } });
  // The files are read while the store is open, so any that SQLite keeps beside the database are
  // searched as well. The owner must not appear in plain text either.
  for (const name of readdirSync(baseDir)) {
    const bytes = readFileSync(path.join(baseDir, name));
    for (const word of ['违约金', '三十万', '民法典', '证据清单', OWNER.ownerScope])
      assert.equal(bytes.includes(word), false, `${word} in ${name}`);
  }
  // The mask removes the file type bits and leaves the permissions: reading and writing for the
  // file's owner alone. Windows has no such permission bits.
  if (process.platform !== 'win32') assert.equal(statSync(databasePath).mode & 0o777, 0o600);
  store.close();
  store.close();
  const unavailable = { message: 'mirror outbox store unavailable' };
  assert.throws(() => enqueue(), unavailable);
  assert.throws(() => store.listDueRows(OWNER), unavailable);
  // The cast gets a value past the type checker to reach the check at run time. The store is
  // closed, yet the error is about the status, so arguments are checked before the database is
  // used.
  const sendStatus = 'pending' as TerminalSendStatus;
  assert.throws(() => store.markTerminal({ id: 1, sendStatus }), { message: 'OUTBOX_STATUS_INVALID' });
});
