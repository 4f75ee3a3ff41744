/*
 * Imports, moves and deletes session attachments in a test workspace, then compares what the store
 * lists with what is left on the disk. Both are checked because a record and its file can part: a
 * folder may vanish, move or be replaced by a link. `openWithSessions` names sessions by single
 * letters, so that a test reads as a sequence of small imports. The order of these imports decides
 * which session the size limit hits, so it can't be changed without changing the expected lists.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { openTestWorkspace } from '../testStore.ts';

const ATTACHMENTS = 'hollarvine-session-attachments';

function openWithSessions(...args: Parameters<typeof openTestWorkspace>) {
  const testWorkspace = openTestWorkspace(...args);
  const { store, scope, clock, root } = testWorkspace;
  // The letter 'a' gives the id `dshs_aaaaaaaa`, which is also the name of the session's folder.
  const sessionOf = (letter: string) => ({ ...scope, sessionId: `dshs_${letter.repeat(8)}` });
  const attach = (letter: string, fileName: string, size = 1) => {
    // Lists are sorted by `updated_at` first, so the clock moves on before each import.
    clock.now += 1;
    return store.importSessionAttachment({
      ...sessionOf(letter),
      fileName,
      bytes: Buffer.alloc(size, letter),
    });
  };
  const attachmentNames = (letter: string) =>
    store.listSessionAttachments(sessionOf(letter)).map(({ name }) => name);
  // Contains folders as well as files, so an empty result also proves that emptied attachment
  // folders were pruned.
  const listRemaining = () => readdirSync(root, { recursive: true }).sort();
  return { ...testWorkspace, sessionOf, attach, attachmentNames, listRemaining };
}

test('an attachment is listed only in its session, until it is moved to the files of the workspace', async (t) => {
  const { store, scope, attach, attachmentNames, sessionOf, listRemaining } = openWithSessions(t);
  // Both imports ask for the same path and so queue for the same lock. The second finds the name
  // taken and gets a number.
  const pasted = await Promise.all([attach('a', 'image.png'), attach('a', 'image.png')]);
  assert.deepEqual(
    pasted.map(({ name }) => name),
    ['image.png', 'image (2).png'],
  );
  assert.deepEqual(attachmentNames('a'), ['image (2).png', 'image.png']);
  assert.deepEqual(attachmentNames('b'), []);
  const [{ id: fileId, session_id }, second] = pasted;
  assert.equal(session_id, 'dshs_aaaaaaaa');
  assert.equal(store.findFileRowById({ ...scope, fileId })?.area, 'session_attachment');
  assert.equal(store.findFileRowById({ ...scope, ownerScope: 'vokt-customer:8', fileId }), null);
  await assert.rejects(store.removeSessionAttachment({ ...sessionOf('b'), fileId }), {
    message: 'FILE_NOT_FOUND',
  });

  // Takes the name `image.png` in the workspace's folder, so that the moved attachment must become
  // `image (2).png` there.
  await store.importFileFromBytes({ ...scope, fileName: 'image.png', bytes: Buffer.from('other') });
  const moved = await store.moveSessionAttachmentToMyFile({ ...sessionOf('a'), fileId });
  assert.deepEqual([moved.id, moved.name, moved.area], [fileId, 'image (2).png', 'my_file']);
  assert.equal('session_id' in moved, false);
  assert.equal(await store.removeSessionAttachment({ ...sessionOf('a'), fileId: second.id }), true);
  assert.deepEqual(listRemaining(), ['image (2).png', 'image.png']);
  assert.deepEqual(attachmentNames('a'), []);
});

test('above the size limit, the session with the oldest attachments loses all of them', async (t) => {
  const warnings = t.mock.method(console, 'warn', () => {}).mock;
  const { store, attach, attachmentNames, listRemaining } = openWithSessions(t, {
    maxSessionAttachmentTotalBytes: 10,
  });
  await attach('a', '1.txt', 2);
  await attach('b', '1.txt', 3);
  await attach('a', '2.txt', 2);
  // The total is now 2 + 3 + 2 + 3 = 10 bytes, exactly the limit, which is still allowed.
  await attach('c', '1.txt', 3);
  assert.equal(warnings.callCount(), 0);
  // One more byte would make 11. The only file of b is older than the latest one of a, so b goes,
  // although `1.txt` of a is older still. That leaves 7 + 1 = 8 bytes.
  await attach('d', '1.txt', 1);
  assert.deepEqual(['a', 'b', 'c', 'd'].map(attachmentNames), [['2.txt', '1.txt'], [], ['1.txt'], ['1.txt']]);
  assert.deepEqual(warnings.calls[0].arguments, [
    '[local-workspace] session attachment budget exceeded: evicted 1 file(s) from 1 session(s)',
  ]);

  // None of these refused imports may cost another session its files. Session a already holds 4
  // bytes, and 4 + 7 exceeds 10 without its own files being evicted for it; 11 bytes can't fit at
  // all. The two files of 9 bytes would fit only after evictions, so their names must be refused
  // first.
  for (const [letter, fileName, size] of [
    ['a', 'x.txt', 7],
    ['e', 'x.txt', 11],
    ['e', 'x.exe', 9],
    ['e', `${'法'.repeat(90)}.txt`, 9],
  ] as const)
    await assert.rejects(
      attach(letter, fileName, size),
      /FILE_TOO_LARGE|FORMAT_UNSUPPORTED|FILE_NAME_INVALID/,
    );
  assert.deepEqual(['a', 'c', 'd'].map(attachmentNames), [['2.txt', '1.txt'], ['1.txt'], ['1.txt']]);
  // 8 + 4 = 12 bytes are too many. The importing session is spared, so c loses its 3 bytes and 9
  // remain.
  await attach('a', '3.txt', 4);
  assert.deepEqual(['a', 'c', 'd'].map(attachmentNames), [['3.txt', '2.txt', '1.txt'], [], ['1.txt']]);
  // Without `excludeSession` no session is spared. Room for 10 bytes means that all four files
  // must go.
  assert.equal(store.enforceSessionAttachmentBudget({ pendingBytes: 10 }), 4);
  assert.deepEqual(listRemaining(), []);
});

test('opening the store deletes attachments until they are within the size limit', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const limits = { maxSessionAttachmentTotalBytes: 4 };
  const { store, attach, attachmentNames } = openWithSessions(t, limits);
  await attach('a', '1.txt', 2);
  const { id: fileId, workspace_id: workspaceId } = await attach('b', '1.txt', 2);
  // Lets the file of b grow from 2 to 3 bytes, which brings the total to 5, above the limit of 4.
  await store.overwriteDocumentBytesById({
    ownerScope: 'vokt-customer:7',
    workspaceId,
    fileId,
    bytes: Buffer.alloc(3),
  });
  store.initialize();
  assert.deepEqual(['a', 'b'].map(attachmentNames), [[], ['1.txt']]);
});

test('the attachments of a deleted session are removed even if their folder is missing', async (t) => {
  const { store, root, attach, sessionOf, attachmentNames, listRemaining } = openWithSessions(t);
  const { id: fileId } = await attach('a', '1.txt');
  await attach('a', '2.txt');
  rmSync(path.join(root, ATTACHMENTS), { recursive: true });
  // With the file gone, only the record is left to remove, and the call still succeeds.
  assert.equal(await store.removeSessionAttachment({ ...sessionOf('a'), fileId }), true);
  const { ownerScope, sessionId } = sessionOf('a');
  // The same session id under another owner matches nothing, because the owner's hash is part of
  // the search.
  assert.deepEqual(store.cleanupSessionAttachments({ ownerScope: 'vokt-customer:8', sessionId }), {
    removed: 0,
  });
  assert.deepEqual(store.cleanupSessionAttachments({ ownerScope, sessionId }), { removed: 1 });
  assert.deepEqual(attachmentNames('a'), []);

  await attach('a', '1.txt');
  renameSync(root, `${root}-away`);
  assert.deepEqual(store.cleanupSessionAttachments({ ownerScope, sessionId }), { removed: 1 });
  renameSync(`${root}-away`, root);
  // The file was out of reach during the cleanup, so it is still there with its session folder and
  // the attachment folder: three entries, but no record.
  assert.equal(listRemaining().length, 3);
  assert.throws(() => store.cleanupSessionAttachments({ ownerScope, sessionId: 'dshs_a-b-c-d-e' }), {
    message: 'ATTACHMENT_SESSION_ID_INVALID',
  });
});

test('attachments are neither written nor deleted through a symbolic link', async (t) => {
  const { store, root, folder, attach, sessionOf } = openWithSessions(t);
  const outsideFolder = path.join(folder, 'outside');
  // Mirrors the layout of the attachment folder, so that a deletion that followed the link would
  // hit a real file.
  mkdirSync(path.join(outsideFolder, 'dshs_aaaaaaaa'), { recursive: true });
  writeFileSync(path.join(outsideFolder, 'dshs_aaaaaaaa', '1.txt'), '');
  const { id: fileId } = await attach('a', '1.txt');
  renameSync(path.join(root, ATTACHMENTS), path.join(root, 'away'));
  symlinkSync(outsideFolder, path.join(root, ATTACHMENTS));
  await assert.rejects(attach('b', '1.txt'), { message: 'SYMLINK_BLOCKED' });
  await assert.rejects(store.removeSessionAttachment({ ...sessionOf('a'), fileId }), {
    message: 'SYMLINK_BLOCKED',
  });
  // The record goes even though the file behind the link must stay.
  assert.deepEqual(store.cleanupSessionAttachments(sessionOf('a')), { removed: 1 });
  assert.ok(existsSync(path.join(outsideFolder, 'dshs_aaaaaaaa', '1.txt')));
  // The refused import for b has not left a `dshs_bbbbbbbb` folder behind the link either.
  assert.deepEqual(readdirSync(outsideFolder), ['dshs_aaaaaaaa']);
});

test('an attachment from the disk keeps the extension of its source file', async (t) => {
  const { store, folder, sessionOf } = openWithSessions(t);
  const sourcePath = path.join(folder, 'source.pdf');
  writeFileSync(sourcePath, 'pdf');
  const attach = (fileName: string) =>
    store.importSessionAttachment({ ...sessionOf('a'), fileName, sourcePath });
  // The given name must have a supported extension of its own, and `.pdf` is added only if the two
  // differ. Case doesn't count, so `.PDF` stays as it is.
  assert.equal((await attach('证据.txt')).name, '证据.txt.pdf');
  assert.equal((await attach('证据.PDF')).name, '证据.PDF');
  await assert.rejects(attach('证据'), { message: 'FORMAT_UNSUPPORTED' });
});
