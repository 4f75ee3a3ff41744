/*
 * Runs the workspace store adapter against a real test workspace on disk, and once against a stub
 * that returns almost empty rows. In the first two tests, files are written and scanned to get
 * their IDs, then changed on the disk or read under another owner, so that the store's records and
 * the real state differ. The answers show how store errors become reasons, and when a file counts
 * as changed.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { renameSync, rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { LocalWorkspaceAccess } from '../../../localWorkspace/access.ts';
import { openTestWorkspace } from '../../../localWorkspace/testStore.ts';
import { createWorkspaceResourceStoreAdapter } from './workspaceStoreAdapter.ts';

test('files in all areas can be looked up and read, and each failure has its reason', async (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  const { ownerScope, workspaceId } = scope;
  addFile('案卷.v2/起诉状.TXT', '请求判令被告支付货款');
  addFile('合同.docx', 'PK');
  addFile('改名.txt');
  store.scanWorkspace(scope);
  const idOf = (name: string) => store.listFiles(scope).find((file) => file.name === name)!.id;
  const pasted = { fileName: '粘贴.md', bytes: Buffer.from('# 要点') };
  const attachment = await store.importSessionAttachment({ ...scope, sessionId: 'dshs_12345678', ...pasted });
  let signedInOwner = ownerScope;
  const adapter = createWorkspaceResourceStoreAdapter({
    store,
    ownerScope() {
      if (signedInOwner === '') throw new Error('desktop customer identity unavailable');
      return signedInOwner;
    },
  });
  const complaint = { workspaceId, fileId: idOf('起诉状.TXT') };
  const contract = { workspaceId, fileId: idOf('合同.docx') };
  const linkedFile = { workspaceId, fileId: idOf('改名.txt') };
  // The ID comes from the scan, when this was a regular file. Replacing it with a link afterwards
  // makes the later read fail as forbidden, although the link's target lies in the same workspace.
  rmSync(path.join(root, '改名.txt'));
  symlinkSync(path.join(root, '合同.docx'), path.join(root, '改名.txt'));
  // Of the ten characters in the complaint, this page covers indexes 2 to 5, so four remain and
  // `hasMore` is true.
  const page = { offset: 2, length: 4 };

  const countLists = () =>
    store.listAuditEvents({ ownerScope }).filter(({ operation }) => operation === 'document_list').length;
  const listsBefore = countLists();
  const lookup = await adapter.lookupFile(complaint);
  assert.ok(lookup.ok);
  // The strict comparison below also fails on additional fields, so a file with a unique name must
  // not get a `nameForModel`.
  const { contentHash, ...entry } = lookup.entry;
  assert.match(contentHash, /^[\da-f]{64}$/);
  assert.deepEqual(entry, {
    ...complaint,
    name: '起诉状.TXT',
    extension: 'txt',
    sizeBytes: 30,
    mediaType: 'text/plain;charset=utf-8',
    canReadText: true,
  });
  assert.ok((await adapter.lookupFile({ workspaceId, fileId: attachment.id })).ok);
  // The files of both areas are listed only once, not for each lookup, because listing takes longer than the lookup
  // itself.
  assert.equal(countLists() - listsBefore, 2);
  assert.deepEqual(await adapter.readTextPage({ ...complaint, ...page }), {
    ok: true,
    content: '判令被告',
    hasMore: true,
  });
  assert.deepEqual(await adapter.readBinaryFile(contract), { ok: true, bytes: Buffer.from('PK') });

  const failures: [Promise<{ ok: boolean; reason?: string }>, string][] = [
    [adapter.lookupFile({ workspaceId, fileId: `lf_${'0'.repeat(32)}` }), 'file-not-found'],
    [adapter.readTextPage({ ...contract, ...page }), 'unsupported'],
    [adapter.readBinaryFile(complaint), 'unsupported'],
    [adapter.readTextPage({ ...linkedFile, ...page }), 'forbidden'],
  ];
  // The adapter asks for the owner synchronously when an operation is called, so the calls above
  // have already used the real owner. The cached names are kept per owner, so this lookup must
  // list the files again, which fails.
  signedInOwner = 'vokt-customer:8';
  failures.push([adapter.lookupFile(complaint), 'workspace-not-found']);
  // Now `ownerScope` itself throws. Its message contains none of the store's codes, so the general
  // reason is returned.
  signedInOwner = '';
  failures.push([adapter.lookupFile(complaint), 'store-unavailable']);
  for (const [answer, reason] of failures) assert.deepEqual(await answer, { ok: false, reason });
});

test('comparing a large file doesn’t block the host, and a file written meanwhile counts as changed', async (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  addFile('a.txt', '');
  store.scanWorkspace(scope);
  const file = { workspaceId: scope.workspaceId, fileId: store.listFiles(scope)[0].id };
  const content = 'a'.repeat(600_000);
  // The scan saw an empty file. The comparison must therefore use the bytes on the disk, not what
  // the scan recorded.
  addFile('a.txt', content);
  const adapter = createWorkspaceResourceStoreAdapter({ store, ownerScope: () => scope.ownerScope });
  // Simulates a slow computer, on which the comparison pauses after every step.
  let now = 0;
  t.mock.method(performance, 'now', () => {
    now += 1000;
    return now;
  });
  // A renamed root makes the file unreadable, which doesn't count as changed. This case must come
  // last because it moves the folder away.
  const cases: [() => unknown, boolean][] = [
    [() => {}, false],
    [() => addFile('a.txt', `${content}b`), true],
    [() => renameSync(root, `${root}2`), false],
  ];
  for (const [changeMeanwhile, isChanged] of cases) {
    addFile('a.txt', content);
    const comparison = adapter.isChanged(file, hash('sha256', content));
    // `isChanged` has already queued its own turn of the event loop, so it starts first and the
    // change comes during its pauses.
    setImmediate(changeMeanwhile);
    assert.equal(await comparison, isChanged, `${changeMeanwhile}`);
  }
});

test('missing fields of a file get default values, and a file without bytes counts as unavailable', async () => {
  const file = { workspaceId: 'lws_1', fileId: 'lf_1' };
  // Only the path has an extension, so the expected `txt` must come from there.
  const row = { id: 'lf_1', name: '甲', relative_path: '案卷.v2/甲.TXT' };
  const store = {
    listFiles: () => [],
    findFileRowById: () => row,
    readDocumentById: () => ({}),
    readBinaryDocumentById: () => ({}),
  } as unknown as LocalWorkspaceAccess['store'];
  const adapter = createWorkspaceResourceStoreAdapter({ store, ownerScope: () => 'vokt-customer:7' });
  const expectedFields = { ...file, name: '甲', extension: 'txt', contentHash: '', sizeBytes: 0 };
  assert.deepEqual(await adapter.lookupFile(file), {
    ok: true,
    entry: { ...expectedFields, mediaType: 'text/plain;charset=utf-8', canReadText: false },
  });
  const page = { ...file, offset: 0, length: 9 };
  // Missing text counts as an empty page, whereas missing bytes are a failure.
  assert.deepEqual(await adapter.readTextPage(page), { ok: true, content: '', hasMore: false });
  assert.deepEqual(await adapter.readBinaryFile(file), { ok: false, reason: 'store-unavailable' });
});
