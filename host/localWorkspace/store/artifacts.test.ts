/*
 * Runs the artifact ledger, the commits, the recovery after a crash and the sandbox cleanup
 * against a real folder and a real SQLite file, and checks the returned values as well as what is
 * left on disk. Each test opens its own workspace through openWithLedger, whose helpers register
 * and commit candidates by a small number. Crashes are not provoked: a commit runs to its end,
 * then its files and database rows are set back to an earlier moment before the recovery is
 * called. A candidate must be registered before it can be committed, and recovery must run before
 * the remaining candidates are expired.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { fillDatabase, openTestWorkspace } from '../testStore.ts';

const HOUR_MS = 60 * 60 * 1000;
/**
 * Pads the number to 32 digits, so 1 becomes "ac_", 31 zeros and "1". The short form ac_1 is
 * refused as an invalid candidate id.
 */
const idOf = (number: number) => `ac_${String(number).padStart(32, '0')}`;

/**
 * Adds the ledger helpers to a test workspace. The arguments go to openTestWorkspace unchanged, so
 * a test can also pass its own size limits.
 */
function openWithLedger(...args: Parameters<typeof openTestWorkspace>) {
  const testWorkspace = openTestWorkspace(...args);
  const { store, scope, root, databasePath } = testWorkspace;
  const { ownerScope } = scope;
  // The number is both the candidate id and the file index, so different numbers are different
  // files of the same event. A test has to override presentedFileIndex to make two candidate ids
  // compete for one file.
  const register = (number: number, fields: object = {}) =>
    store.registerArtifactCandidate({
      ownerScope,
      candidateId: idOf(number),
      sessionId: 'dshs_1',
      turnId: 'dshs_1:turn:1',
      presentedEventSeq: 7,
      presentedFileIndex: number,
      sourceInstanceId: 'start-1',
      displayName: `${number}.txt`,
      ...fields,
    });
  // The hash is computed from the content before the overrides are applied. A test that overrides
  // bytes or contentHash therefore sends a pair that doesn't match.
  const commit = (number: number, relativePath: string, content: string, fields: object = {}) =>
    store.commitArtifactCandidate({
      ...scope,
      candidateId: idOf(number),
      operation: 'create',
      relativePath,
      bytes: Buffer.from(content),
      contentHash: hash('sha256', content),
      ...fields,
    });
  const recordOf = (number: number) =>
    store.getArtifactCandidateRecord({ ownerScope, candidateId: idOf(number) });
  // Must stay equal to the path that the store derives for a candidate's temporary file. Otherwise
  // recovery would not find the file that the crash test puts here, and would report "untouched".
  const stagingPathOf = (number: number) => path.join(root, `.hv-artifact-staging-${idOf(number)}`);
  /** Removes what a commit records after it has written the file, as if the application had crashed in between. */
  const forgetOutcome = (number: number) => {
    // A second connection to the same file changes the rows behind the store's back.
    const database = new DatabaseSync(databasePath);
    // Has to come before the update, because recordOf reads the file id that the update clears.
    // The update leaves relative_path_enc and content_hash alone: recovery selects rows by the
    // former and compares the file with the latter.
    database.prepare('DELETE FROM linked_files WHERE id = ?').run(recordOf(number)?.file_id ?? null);
    database
      .prepare(
        `UPDATE artifact_candidate_records SET status = 'proposed', artifact_id = NULL, file_id = NULL,
           media_type = NULL, size_bytes = NULL, content_version = NULL, decided_at = NULL WHERE candidate_id = ?`,
      )
      .run(idOf(number));
    database.close();
  };
  return { ...testWorkspace, ownerScope, register, commit, recordOf, stagingPathOf, forgetOutcome };
}

test('a presented file is registered once and decided once', (t) => {
  const { store, ownerScope, register, recordOf } = openWithLedger(t);
  const { record: firstRecord, existing } = register(1);
  assert.equal(existing, false);
  assert.deepEqual(
    [firstRecord.status, firstRecord.display_name, firstRecord.has_pending_commit, firstRecord.presented_at],
    ['proposed', '1.txt', false, '2026-03-01T08:00:00.000Z'],
  );
  // The insert does nothing on a conflict, and the old row is read back. It carries the same
  // candidate id, so this repetition doesn't count as existing.
  assert.deepEqual(register(1), { record: firstRecord, existing: false });
  // Candidate 9 claims file index 1 of the same event, which belongs to candidate 1. The old
  // record is returned, and no row for 9 is created.
  assert.deepEqual(register(9, { presentedFileIndex: 1 }), { record: firstRecord, existing: true });
  const cases: [object, string][] = [
    [{ candidateId: 'ac_1' }, 'candidate id invalid'],
    [{ presentedEventSeq: -1 }, 'PRESENTED_SEQ_INVALID'],
    [{ presentedFileIndex: 0.5 }, 'PRESENTED_INDEX_INVALID'],
    [{ turnId: '' }, 'CANDIDATE_BINDING_INVALID'],
  ];
  // These checks run before the insert, so candidate 2 leaves no row. The list of file indexes
  // below would show one.
  for (const [fields, message] of cases) assert.throws(() => register(2, fields), { message });

  // Registered after file 1, so the expected order 0, 1 can only come from sorting by file index,
  // not from the order of insertion.
  register(0);
  const event = { ownerScope, sessionId: 'dshs_1', turnId: 'dshs_1:turn:1', presentedEventSeq: 7 };
  const fileIndexes = store
    .findArtifactCandidatesForEvent(event)
    .map(({ presented_file_index }) => presented_file_index);
  assert.deepEqual(fileIndexes, [0, 1]);
  // The cast lets a test pass a status that the type forbids, to reach the check at run time.
  const mark = (candidateId: string, status: string, errorCode?: string) =>
    store.markArtifactCandidateTerminal({ ownerScope, candidateId, status: status as 'failed', errorCode });
  // The status is checked before the id, so the malformed id "x" isn't what gets reported.
  assert.throws(() => mark('x', 'created'), { message: 'CANDIDATE_STATUS_INVALID' });
  assert.equal(mark(idOf(1), 'failed', 'FILE_TOO_LARGE'), true);
  assert.throws(() => mark(idOf(1), 'rejected'), { message: 'CANDIDATE_STATE_CHANGED' });
  assert.equal(store.expirePendingArtifactCandidates({ ownerScope: 'vokt-customer:8' }), 0);
  // Only candidate 0 is still undecided. Candidate 1 has failed already and keeps its status and
  // error code.
  assert.equal(store.expirePendingArtifactCandidates({ ownerScope }), 1);
  assert.deepEqual([recordOf(0)?.status, recordOf(1)?.error_code], ['expired', 'FILE_TOO_LARGE']);
  const countWithStatuses = (statuses: string[]) =>
    store.listArtifactCandidateRecords({ ownerScope, sessionId: 'dshs_1', statuses }).length;
  // Unknown statuses are dropped from the filter. If none remains, the result is empty rather than
  // the whole session.
  assert.deepEqual(
    [
      countWithStatuses(['failed', 'expired', 'x']),
      countWithStatuses(['failed']),
      countWithStatuses(['x']),
      countWithStatuses([]),
    ],
    [2, 1, 0, 0],
  );
});

test('an approved candidate is saved only once, and never over an existing file with its name', async (t) => {
  const { store, scope, root, addFile, register, commit, recordOf } = openWithLedger(t);
  register(1);
  addFile('意见.md', 'mine');
  await assert.rejects(commit(1, '意见.md', 'new'), { message: 'FILE_EXISTS' });
  assert.deepEqual(readdirSync(root), ['意见.md']);
  // The path is recorded before the file is written, so it remains after this refusal. The
  // candidate is still undecided and can be committed again under another name.
  assert.equal(recordOf(1)?.has_pending_commit, true);
  const relativePath = store.suggestArtifactFileName({ ...scope, desiredName: '意见.md' });
  assert.equal(relativePath, '意见 (2).md');

  const created = await commit(1, relativePath, 'new', { mediaType: 'text/markdown' });
  assert.ok(created.status === 'created');
  assert.deepEqual(created.record, recordOf(1));
  assert.deepEqual(
    [created.record.artifact_id, created.record.display_name, created.record.media_type],
    [idOf(1), relativePath, 'text/markdown'],
  );
  const file = store.findFileRowById({ ...scope, fileId: created.file.file_id });
  assert.deepEqual([file?.area, file?.version], ['output_file', created.file.version]);
  assert.equal(readFileSync(path.join(root, relativePath), 'utf8'), 'new');
  // A candidate that is already created is answered with its old record, whatever the new request
  // says. The path "../x" would otherwise be refused as outside the workspace.
  assert.deepEqual(await commit(1, '../x', 'again', { operation: 'overwrite' }), {
    status: 'already-created',
    record: created.record,
  });
});

test('an artifact overwrites only the version that the user saw, and the old content is backed up', async (t) => {
  const { store, scope, root, addFile, register, commit } = openWithLedger(t);
  addFile('a.txt', 'old');
  store.scanWorkspace(scope);
  const fileId = store.listFiles(scope)[0].id;
  const target = store.getArtifactOverwriteTarget({ ...scope, fileId });
  register(1);
  const overwrite = (fields: object) =>
    commit(1, target.relativePath, 'new', {
      operation: 'overwrite',
      overwriteFileId: fileId,
      expectedVersion: target.version,
      ...fields,
    });
  const cases: [object, string][] = [
    [{ overwriteFileId: undefined }, 'OVERWRITE_TARGET_INVALID'],
    [{ relativePath: 'b.txt' }, 'OVERWRITE_TARGET_MISMATCH'],
    [{ expectedVersion: undefined }, 'VERSION_CONFLICT'],
  ];
  // Each case spoils one field of a valid request. The refusals leave the candidate undecided and
  // make no backup, so the same candidate can still be used for the valid overwrite below.
  for (const [fields, message] of cases) await assert.rejects(overwrite(fields), { message });
  assert.deepEqual(store.listDocumentBackups(scope), []);
  const result = await overwrite({});
  assert.equal(result.status === 'created' && result.file.file_id, fileId);
  assert.equal(readFileSync(path.join(root, 'a.txt'), 'utf8'), 'new');
  assert.equal(store.listDocumentBackups({ ...scope, fileId }).length, 1);
});

test('a refused commit changes neither the ledger nor the folder', async (t) => {
  const { scope, root, register, commit, recordOf } = openWithLedger(t, {
    maxTextBytes: 4,
    maxArtifactFileBytes: 8,
  });
  const { record: recordBefore } = register(1);
  // With these limits, nine bytes exceed the artifact limit of 8, while five bytes of text are
  // below it but exceed the text limit of 4. Empty content gets the same error code.
  const cases: [string, string, object, string][] = [
    ['a.txt', 'x', { operation: 'move' }, 'OPERATION_INVALID'],
    ['a.txt', 'x', { candidateId: 'x' }, 'candidate id invalid'],
    ['a.txt', 'x', { bytes: 'x' }, 'BINARY_CONTENT_INVALID'],
    ['a.txt', '', {}, 'FILE_TOO_LARGE'],
    ['a.pdf', '123456789', {}, 'FILE_TOO_LARGE'],
    ['a.txt', '12345', {}, 'FILE_TOO_LARGE'],
    ['a.txt', 'x', { contentHash: 'X' }, 'CONTENT_HASH_INVALID'],
    ['a.txt', 'x', { candidateId: idOf(2) }, 'CANDIDATE_NOT_FOUND'],
    ['a.txt', 'x', { workspaceId: scope.workspaceId.replace(/.$/, 'x') }, 'workspace id invalid'],
    ['../a.txt', 'x', {}, 'PATH_OUTSIDE_WORKSPACE'],
    ['a.html', 'x', {}, 'FORMAT_UNSUPPORTED'],
  ];
  for (const [relativePath, content, fields, message] of cases)
    await assert.rejects(commit(1, relativePath, content, fields), { message }, message);
  // The comparison includes has_pending_commit, so these refusals must happen before the path is
  // recorded. This differs from FILE_EXISTS, which leaves a pending commit behind.
  assert.deepEqual(recordOf(1), recordBefore);
  assert.deepEqual(readdirSync(root), []);
});

test('a commit that a crash interrupted is finished or given up at the next start', async (t) => {
  const {
    store,
    scope,
    ownerScope,
    root,
    addFile,
    register,
    commit,
    recordOf,
    stagingPathOf,
    forgetOutcome,
  } = openWithLedger(t);
  const missingWorkspaceId = 'lws_'.padEnd(36, '0');
  // Each candidate is committed normally. Then its function from this table changes the files to what a crash at that
  // moment would leave.
  const interruptions: [string, (target: string, number: number) => void, string, string, string | null][] = [
    ['after the ledger entry', (target) => rmSync(target), 'untouched', 'expired', null],
    [
      'while the temporary file was written',
      (target, number) => {
        // Leaves half of the content in the temporary file and no target. Recovery deletes the
        // temporary file and leaves the candidate undecided.
        rmSync(target);
        writeFileSync(stagingPathOf(number), 'ne');
      },
      'rolled-back-staging',
      'expired',
      null,
    ],
    [
      'before an old file was replaced',
      (target, number) => {
        // The temporary file is complete here, yet recovery discards it and doesn't finish the
        // replacement. The target's hash is that of "old", not the recorded one of "new", so the
        // candidate fails and the old file stays.
        writeFileSync(target, 'old');
        writeFileSync(stagingPathOf(number), 'new');
      },
      'rolled-back-content-mismatch',
      'failed',
      'CONTENT_MISMATCH',
    ],
    ['after the file was written', () => {}, 'finalized', 'created', null],
  ];
  for (const [number] of interruptions.entries()) {
    register(number);
    await commit(number, `${number}.txt`, 'new');
    interruptions[number][1](path.join(root, `${number}.txt`), number);
    forgetOutcome(number);
  }
  // The name is taken, so this commit stops after recording its path. That makes candidate 8
  // pending without forgetOutcome, and its workspace id can then be pointed at a workspace that
  // doesn't exist.
  register(8);
  addFile('8.txt');
  await assert.rejects(commit(8, '8.txt', 'new'), { message: 'FILE_EXISTS' });
  const database = new DatabaseSync(path.join(root, '..', 'local-agent', 'state.sqlite'));
  database
    .prepare('UPDATE artifact_candidate_records SET workspace_id = ? WHERE candidate_id = ?')
    .run(missingWorkspaceId, idOf(8));
  database.close();

  // The outcomes come in the order of registration, because recovery sorts by row id.
  assert.deepEqual(store.reconcileArtifactCommitStaging({ ownerScope }), [
    ...interruptions.map(([, , outcome], number) => ({ candidateId: idOf(number), outcome })),
    { candidateId: idOf(8), outcome: 'failed-workspace-unavailable' },
  ]);
  // Candidates 0 and 1 are still undecided after recovery and become expired only here. If this
  // ran first, recovery would find no undecided rows, and the finished file of candidate 3 would
  // never be linked to its record.
  store.expirePendingArtifactCandidates({ ownerScope });
  for (const [number, [name, , , status, errorCode]] of interruptions.entries())
    assert.deepEqual([recordOf(number)?.status, recordOf(number)?.error_code], [status, errorCode], name);
  assert.equal(recordOf(8)?.error_code, 'WORKSPACE_UNAVAILABLE');
  // The list also proves that no temporary file is left. 8.txt is the user's own file, which the
  // failed candidate must not touch.
  assert.deepEqual(readdirSync(root).sort(), ['2.txt', '3.txt', '8.txt']);
  assert.equal(readFileSync(path.join(root, '2.txt'), 'utf8'), 'old');
  const finishedFile = store.findFileRowById({ ...scope, fileId: recordOf(3)?.file_id ?? '' });
  assert.deepEqual([finishedFile?.name, finishedFile?.area], ['3.txt', 'output_file']);
  assert.deepEqual(store.reconcileArtifactCommitStaging({ ownerScope }), []);
});

test('if the database is full, a new file is removed, but an overwritten file keeps its new content', async (t) => {
  const { store, scope, ownerScope, root, addFile, register, commit, databasePath } = openWithLedger(t);
  addFile('a.txt', 'old');
  store.scanWorkspace(scope);
  const [{ id: overwriteFileId, version: expectedVersion }] = store.listFiles(scope);
  for (const number of [1, 2]) register(number);
  // The condition limits the second filling to rows that become "created". Earlier ledger writes
  // still succeed, so both commits have recorded their paths when they hit the full database.
  const undoFillings = [
    fillDatabase(databasePath, 'linked_files'),
    fillDatabase(databasePath, 'artifact_candidate_records', "NEW.status = 'created'"),
  ];
  await assert.rejects(commit(1, 'b.txt', 'new'), { message: 'database or disk is full' });
  const overwrite = { operation: 'overwrite', overwriteFileId, expectedVersion };
  const { status, record } = await commit(2, 'a.txt', 'new', overwrite);
  // The caller is told "created" because the new content is in place, although the ledger row is
  // still undecided. The recovery below completes that row.
  assert.deepEqual([status, record.status, record.file_id], ['created', 'created', overwriteFileId]);
  assert.deepEqual([readdirSync(root), readFileSync(path.join(root, 'a.txt'), 'utf8')], [['a.txt'], 'new']);

  for (const undoFilling of undoFillings) undoFilling();
  const outcomes = store.reconcileArtifactCommitStaging({ ownerScope }).map(({ outcome }) => outcome);
  // Candidate 1 has neither a target nor a temporary file, so there is nothing to do. For
  // candidate 2, the content of a.txt matches the recorded hash, so its commit is finished.
  assert.deepEqual(outcomes, ['untouched', 'finalized']);
});

test('the sandbox files of decided candidates are deleted, but no files outside the sandbox', (t) => {
  const { store, ownerScope, folder, clock, register } = openWithLedger(t);
  const sandboxRoot = path.join(folder, 'sandbox');
  mkdirSync(sandboxRoot);
  // The link leads from the sandbox back to its parent folder. The path link/linked.txt looks as
  // if it were inside, but the file lies outside and must survive.
  symlinkSync(folder, path.join(sandboxRoot, 'link'));
  const originals = [
    'rejected.txt',
    'open.txt',
    'expired.txt',
    '../outside.txt',
    'link/linked.txt',
    'gone.txt',
  ];
  for (const [number, name] of originals.entries()) {
    const sandboxPath = path.join(sandboxRoot, name);
    if (name !== 'gone.txt') writeFileSync(sandboxPath, '');
    register(number, { sandboxPath });
    // Stays undecided, so the cleanup never selects its file, however much time passes.
    if (name === 'open.txt') continue;
    const status = name === 'expired.txt' ? 'expired' : 'rejected';
    store.markArtifactCandidateTerminal({ ownerScope, candidateId: idOf(number), status });
  }
  const cleanUp = () => store.cleanupArtifactSandboxOriginals({ ownerScope, sandboxRoot });
  const listRemaining = () => originals.filter((name) => existsSync(path.join(sandboxRoot, name)));
  clock.now += 23 * HOUR_MS;
  // After 23 hours the expired file is still within its 24 hours. The rejected file is deleted,
  // and gone.txt counts as cleaned because nothing exists at its path. The two files outside the
  // sandbox count as failed.
  assert.deepEqual(cleanUp(), { cleaned: 2, failed: 2 });
  assert.deepEqual(listRemaining(), ['open.txt', 'expired.txt', '../outside.txt', 'link/linked.txt']);
  clock.now += 2 * HOUR_MS;
  // After 25 hours the expired file goes too. The two files cleaned before are marked and not
  // counted again, while the two failures are retried and fail again.
  assert.deepEqual(cleanUp(), { cleaned: 1, failed: 2 });
  assert.deepEqual(listRemaining(), ['open.txt', '../outside.txt', 'link/linked.txt']);
});
