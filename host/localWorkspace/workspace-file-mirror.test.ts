/*
 * Runs the ledger against a real database in a temporary folder, with the test key protector doing
 * the encryption. Each test opens its own ledger and builds its requests from one valid record,
 * overriding only the fields that matter. Results are read back through the ledger's own methods;
 * the first test also searches the raw files on disk.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import { testKeyProtector } from './testStore.ts';
import { WorkspaceFileMirrorStore } from './workspace-file-mirror.ts';

const WORKSPACE = { ownerScope: 'vokt-customer:1', localWorkspaceId: 'lws_1' };

function openLedger(t: TestContext) {
  const baseDir = temporaryFolder(t);
  const ledger = new WorkspaceFileMirrorStore({ baseDir, keyProtector: testKeyProtector });
  ledger.initialize();
  t.after(() => ledger.close());
  // The overrides are a plain `object`, so a test can pass values of the wrong type, such as a
  // number as an ID.
  const createFileRecord = (overrides: object = {}) => ({
    ...WORKSPACE,
    localFileId: 'lf_1',
    workspaceFileId: 'wf_1',
    area: 'my_file',
    fileName: '合同.docx',
    ...overrides,
  });
  return { ledger, baseDir, createFileRecord };
}

test("a new record of a file's cloud copy replaces the old one, and file names are stored encrypted", (t) => {
  const { ledger, baseDir, createFileRecord } = openLedger(t);
  ledger.upsertMapping(createFileRecord({ syncedDigest: 'AB12', syncedContentVersion: 1 }));
  // The same `localFileId` makes this a replacement. The empty digest must overwrite the earlier
  // one, not leave it in place, and the version '3' must come back as a number.
  ledger.upsertMapping(
    createFileRecord({
      workspaceFileId: ' wf_2 ',
      fileName: ' 合同二.docx',
      syncedDigest: '',
      syncedContentVersion: '3',
    }),
  );
  // The update time comes from the real clock, so it is left out of the comparison.
  const { updatedAtMs, ...mapping } = ledger.getMapping({ ...WORKSPACE, localFileId: 'lf_1' })!;
  assert.deepEqual(mapping, {
    localFileId: 'lf_1',
    conversationWorkspaceId: '',
    workspaceFileId: 'wf_2',
    area: 'my_file',
    fileName: ' 合同二.docx',
    syncedDigest: '',
    syncedContentVersion: 3,
  });
  assert.equal(ledger.listMappingsByWorkspace(WORKSPACE).length, 1);
  assert.deepEqual(ledger.listMappingsByWorkspace({ ...WORKSPACE, ownerScope: 'vokt-customer:2' }), []);
  for (const name of readdirSync(baseDir))
    assert.equal(readFileSync(path.join(baseDir, name)).includes('合同'), false);
});

test('records are found and removed by file name, ignoring spaces around the name', (t) => {
  const { ledger, createFileRecord } = openLedger(t);
  ledger.upsertMapping(createFileRecord({ fileName: ' 合同.docx ' }));
  ledger.upsertMapping(createFileRecord({ localFileId: 'lf_2' }));
  ledger.upsertMapping(createFileRecord({ localFileId: 'lf_3', area: 'output_file' }));
  ledger.upsertMapping(createFileRecord({ localFileId: 'lf_4', fileName: '说明.docx' }));
  ledger.recordCloudDeleted(createFileRecord({ localFileId: 'lf_1', lastSyncedDigest: 'aa' }));
  ledger.recordCloudDeleted(createFileRecord({ localFileId: 'lf_2', lastSyncedDigest: 'bb' }));
  const name = { area: 'my_file', fileName: '合同.docx' };
  // Both deleted copies have this name; the one recorded last wins, even if both were recorded in
  // the same millisecond.
  assert.equal(ledger.findCloudDeletedByName({ ...WORKSPACE, ...name })!.lastSyncedDigest, 'bb');
  assert.equal(ledger.findCloudDeletedByName({ ...WORKSPACE, ...name, area: 'session_attachment' }), null);
  // Counts the mappings of lf_1 and lf_2 only: lf_3 is in another area, lf_4 has another name, and
  // the blank name is skipped. The deleted-copy records go too, but aren't counted.
  assert.equal(ledger.removeMappingsByName({ ...WORKSPACE, keys: [name, { ...name, fileName: ' ' }] }), 2);
  assert.deepEqual(ledger.listCloudDeletedByWorkspace(WORKSPACE), []);
  const leftFileIds = ledger.listMappingsByWorkspace(WORKSPACE).map(({ localFileId }) => localFileId);
  assert.deepEqual(leftFileIds.sort(), ['lf_3', 'lf_4']);
});

test('removing a file or a workspace removes its mappings and its records of deleted cloud copies', (t) => {
  const { ledger, createFileRecord } = openLedger(t);
  for (const localFileId of ['lf_1', 'lf_2']) {
    ledger.upsertMapping(createFileRecord({ localFileId }));
    ledger.recordCloudDeleted(createFileRecord({ localFileId }));
  }
  const other = { ...WORKSPACE, localWorkspaceId: 'lws_2' };
  ledger.upsertMapping(createFileRecord(other));
  // The empty ID is dropped and the other one trimmed, so one mapping goes. Its deleted-copy
  // record goes with it, which is why the next call finds nothing.
  assert.equal(ledger.removeFiles({ ...WORKSPACE, localFileIds: ['', ' lf_1 '] }), 1);
  assert.equal(ledger.clearCloudDeleted({ ...WORKSPACE, localFileIds: ['lf_1'] }), 0);
  assert.deepEqual(ledger.removeWorkspace(WORKSPACE), { removedMappings: 1, removedDeleted: 1 });
  assert.equal(ledger.listMappingsByWorkspace(other).length, 1);
  ledger.close();
  // An empty list is answered before the database is needed, so this works even after closing,
  // while a read throws.
  assert.equal(ledger.removeFiles({ ...WORKSPACE, localFileIds: [] }), 0);
  const message = 'workspace file mirror store unavailable';
  assert.throws(() => ledger.listMappingsByWorkspace(WORKSPACE), { message });
});

test('each invalid value from the page is refused with its own error code', (t) => {
  const { ledger, createFileRecord } = openLedger(t);
  // Exactly at the limits: 341 characters of 3 bytes plus 1 byte make 1024 bytes, and the digest
  // has 128 digits. One more of either is refused below.
  ledger.upsertMapping(createFileRecord({ fileName: `${'名'.repeat(341)}a`, syncedDigest: 'a'.repeat(128) }));
  const refused: [object, string][] = [
    [{ ownerScope: ' ' }, 'MIRROR_OWNER_SCOPE_INVALID'],
    [{ localWorkspaceId: 5 }, 'MIRROR_LOCAL_WORKSPACE_INVALID'],
    [{ localFileId: 'x'.repeat(201) }, 'MIRROR_LOCAL_FILE_INVALID'],
    [{ workspaceFileId: '' }, 'MIRROR_SERVER_FILE_INVALID'],
    [{ area: 'session_attachment' }, 'MIRROR_AREA_INVALID'],
    [{ fileName: ' ' }, 'MIRROR_FILE_NAME_INVALID'],
    [{ fileName: `${'名'.repeat(341)}ab` }, 'MIRROR_FILE_NAME_INVALID'],
    [{ syncedDigest: 'a'.repeat(129) }, 'MIRROR_DIGEST_INVALID'],
    [{ syncedDigest: 'xyz' }, 'MIRROR_DIGEST_INVALID'],
  ];
  for (const [given, message] of refused)
    assert.throws(() => ledger.upsertMapping(createFileRecord(given)), { message });
  assert.throws(() => ledger.recordCloudDeleted(createFileRecord({ area: '' })), {
    message: 'MIRROR_AREA_INVALID',
  });
});
