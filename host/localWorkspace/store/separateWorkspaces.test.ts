// Two workspaces may hold the files of different clients. No workspace may show or change the files of another
// workspace, even if the files have the same names.
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { openTestWorkspace } from '../testStore.ts';

/**
 * Shared by both workspaces on purpose: a lookup by session alone would mix their attachments.
 */
const sessionId = 'dshs_aaaaaaaa';

test('a workspace lists, finds and changes only its own files, attachments and backups', async (t) => {
  const { store, folder, clock, scope } = openTestWorkspace(t);
  const otherRoot = path.join(folder, 'other');
  mkdirSync(otherRoot);
  const { ownerScope } = scope;
  const otherScope = {
    ownerScope,
    workspaceId: store.createWorkspace({ ownerScope, name: '', rootPath: otherRoot }).id,
  };
  // Creates the same set of data in the given workspace: a document, its changed version and an
  // attachment. Creating a document makes no backup, so the first entry of the list is the one
  // from the overwrite.
  const addDocuments = async (workspace: typeof scope, content: string) => {
    const { file_id: fileId } = await store.createDocument({
      ...workspace,
      relativePath: '合同.txt',
      content,
    });
    clock.now += 1;
    await store.overwriteDocumentBytesById({
      ...workspace,
      fileId,
      bytes: Buffer.from(`${content}, changed`),
    });
    await store.importSessionAttachment({
      ...workspace,
      sessionId,
      fileName: '证据.txt',
      bytes: Buffer.from(content),
    });
    return { ...workspace, fileId, backupId: store.listDocumentBackups(workspace)[0].id };
  };
  // Collects what the store reports about a workspace, so that one comparison covers the lists,
  // the search and the count.
  const listContents = (workspace: typeof scope) => ({
    files: store.listFiles({ ...workspace, area: 'output_file' }),
    found: store.findFiles({ ...workspace, query: '合同' }),
    attachments: store.listSessionAttachments({ ...workspace, sessionId }),
    backups: store.listDocumentBackups(workspace),
    count: store.countWorkspaceFiles(workspace),
  });
  const ownDocument = await addDocuments(scope, 'first client');
  // Must be taken before the second workspace is filled; otherwise foreign rows could already be
  // part of the expected result.
  const ownBefore = listContents(scope);
  const foreignDocument = await addDocuments(otherScope, 'second client');
  assert.deepEqual(listContents(scope), ownBefore);
  // Equal results could also be equally wrong. So each list must hold exactly one row, and it must
  // belong to this workspace.
  for (const rows of [ownBefore.files, ownBefore.found, ownBefore.attachments, ownBefore.backups])
    assert.deepEqual(
      rows.map(({ workspace_id }) => workspace_id),
      [scope.workspaceId],
    );

  const { fileId, backupId } = foreignDocument;
  // A foreign file id gives null here, while the calls that would change something reject.
  assert.equal(store.findFileRowById({ ...scope, fileId }), null);
  await assert.rejects(store.deleteDocument({ ...scope, fileId }), { message: 'FILE_NOT_FOUND' });
  await assert.rejects(store.deleteDocumentBackup({ ...scope, backupId }), { message: 'BACKUP_NOT_FOUND' });
  await assert.rejects(store.restoreDocumentBackup({ ...scope, fileId, backupId }), {
    message: 'BACKUP_NOT_FOUND',
  });
  // Taken after the rejected calls, so the comparison below shows the effect of the cleanup and
  // the deletion.
  const otherBefore = listContents(otherScope);
  store.cleanupDocumentBackups({ ...scope, maxAgeMs: 0 });
  // The deleted document has the same relative path as the one in the other workspace, which must
  // stay in the index and on disk.
  await store.deleteDocument(ownDocument);
  assert.deepEqual(listContents(otherScope), otherBefore);
  assert.equal(readFileSync(path.join(otherRoot, '合同.txt'), 'utf8'), 'second client, changed');

  store.createWorkspace({ ownerScope: 'vokt-customer:8', name: '', rootPath: otherRoot });
  // The two are the workspace from the test setup and the one in `otherRoot`. The new link to that
  // folder belongs to a different owner.
  assert.equal(store.listWorkspaces({ ownerScope }).length, 2);
});
