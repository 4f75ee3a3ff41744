// Each workspace holds the files of one client. Two of them with the same file names must not see or touch each other.
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { openTestWorkspace } from '../testStore.ts';

/**
 * Both workspaces use the same session id, so only the workspace can keep their attachments apart.
 */
const sessionId = 'dshs_aaaaaaaa';

test('a workspace answers with its own files, attachments and backups only', async (t) => {
  const { store, folder, clock, scope } = openTestWorkspace(t);
  const otherRoot = path.join(folder, 'other');
  mkdirSync(otherRoot);
  const { ownerScope } = scope;
  const other = {
    ownerScope,
    workspaceId: store.createWorkspace({ ownerScope, name: '', rootPath: otherRoot }).id,
  };
  // Gives a workspace one document, one backup and one attachment. The names are the same in both
  // workspaces; only the contents differ. The overwrite creates the backup whose id is returned.
  const fill = async (place: typeof scope, content: string) => {
    const { file_id: fileId } = await store.createDocument({ ...place, relativePath: '合同.txt', content });
    clock.now += 1;
    await store.overwriteDocumentBytesById({ ...place, fileId, bytes: Buffer.from(`${content}, changed`) });
    await store.importSessionAttachment({
      ...place,
      sessionId,
      fileName: '证据.txt',
      bytes: Buffer.from(content),
    });
    return { ...place, fileId, backupId: store.listDocumentBackups(place)[0].id };
  };
  const seen = (place: typeof scope) => ({
    files: store.listFiles({ ...place, area: 'output_file' }),
    found: store.findFiles({ ...place, query: '合同' }),
    attachments: store.listSessionAttachments({ ...place, sessionId }),
    backups: store.listDocumentBackups(place),
    count: store.countWorkspaceFiles(place),
  });
  const own = await fill(scope, 'first client');
  const before = seen(scope);
  const foreign = await fill(other, 'second client');
  // The second workspace now has files with the same names. An extra row, a changed score or a
  // higher count would fail here.
  assert.deepEqual(seen(scope), before);
  // The expected list has one id, so an empty result fails as well as a foreign row.
  for (const rows of [before.files, before.found, before.attachments, before.backups])
    assert.deepEqual(
      rows.map(({ workspace_id }) => workspace_id),
      [scope.workspaceId],
    );

  const { fileId, backupId } = foreign;
  assert.equal(store.findFileRowById({ ...scope, fileId }), null);
  // These ids exist, but in the other workspace. The errors are those for an unknown file or
  // backup.
  await assert.rejects(store.deleteDocument({ ...scope, fileId }), { message: 'FILE_NOT_FOUND' });
  await assert.rejects(store.deleteDocumentBackup({ ...scope, backupId }), { message: 'BACKUP_NOT_FOUND' });
  await assert.rejects(store.restoreDocumentBackup({ ...scope, fileId, backupId }), {
    message: 'BACKUP_NOT_FOUND',
  });
  const beside = seen(other);
  // An age of 0 is the strictest limit, yet the cleanup may only reach backups of the workspace in
  // the request.
  store.cleanupDocumentBackups({ ...scope, maxAgeMs: 0 });
  await store.deleteDocument(own);
  assert.deepEqual(seen(other), beside);
  // The lists come from the store, so the file itself is read to show that its content is
  // untouched.
  assert.equal(readFileSync(path.join(otherRoot, '合同.txt'), 'utf8'), 'second client, changed');

  // Another owner links the same folder. The first owner must still see just two workspaces.
  store.createWorkspace({ ownerScope: 'vokt-customer:8', name: '', rootPath: otherRoot });
  assert.equal(store.listWorkspaces({ ownerScope }).length, 2);
});
