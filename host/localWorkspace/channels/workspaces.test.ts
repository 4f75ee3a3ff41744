/*
 * Sends requests through `ask` to a started local workspace and checks how they behave while scans
 * or folder checks are slow. The first two tests pass in a test clock, so a time limit runs out
 * only when `clock.advance` moves it; the third holds the folder checks open with a promise that
 * it rejects itself. Each test signs in before it asks for anything else.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { PublicWorkspace, WorkspaceCreation } from '#shared/workspaceRecords.ts';
import { createTestClock } from '../../common/testClock.ts';
import { findChanges } from '../access.ts';
import { startLocalWorkspace } from '../testLocalWorkspace.ts';
import { mockFolderChecks } from '../testStore.ts';

test('a new case opens after a second at most, and all requests that arrive during its first scan wait for one more scan', async (t) => {
  const clock = createTestClock();
  const { ask, folder, signIn, workspace } = startLocalWorkspace(t, { clock });
  await signIn('1');
  const rootPath = path.join(folder, '大案');
  mkdirSync(rootPath);
  for (let number = 0; number < 50; number += 1) writeFileSync(path.join(rootPath, `${number}.txt`), '');
  // Every call returns a time one second later, so the scan pauses after each step.
  let now = 0;
  t.mock.method(performance, 'now', () => {
    now += 1000;
    return now;
  });
  // Not awaited here: the answer may depend on the clock, which stands still until `advance` is
  // called below.
  const creating = ask<WorkspaceCreation>('createWorkspaceAt', { name: '大案', rootPath });
  // Waits until the scan has started. Before that, the host checks on the real disk whether the folder exists.
  while (now === 0) await new Promise(setImmediate);
  await clock.advance(1000);
  const workspaceId = (await creating).workspace.id;
  const { store, ownerScope } = workspace.getDshLocalWorkspaceAccess()!;
  const scope = { ownerScope: ownerScope(), workspaceId };
  // Fewer than 50 recorded files show that the case opened while its first scan was still running.
  assert.ok(store.countWorkspaceFiles(scope) < 50);

  // These start during the first scan and are left pending, so that the `scan` request below joins
  // them.
  const questions = [1, 2, 3].map(() => findChanges(workspaceId));
  assert.equal((await ask<{ unchanged: number }>('scan', { workspaceId })).unchanged, 50);
  await Promise.all(questions);
  const scans = store.listAuditEvents(scope).filter(({ operation }) => operation === 'workspace_scan');
  // Three questions and one `scan` request share a single scan. With the first scan of the new
  // case, that makes 2 rather than 5.
  assert.equal(scans.length, 2);
});

test('a question waits until its case is scanned for changes, but at most three seconds', async (t) => {
  const clock = createTestClock();
  const { ask, folder, signIn, workspace } = startLocalWorkspace(t, { clock });
  await signIn('1');
  const [{ id: opened }] = await ask<[PublicWorkspace]>('listWorkspaces');
  const rootPath = path.join(folder, '案卷');
  mkdirSync(path.join(rootPath, '证据'), { recursive: true });
  const { id: workspaceId } = (await ask<WorkspaceCreation>('createWorkspaceAt', { name: '', rootPath }))
    .workspace;
  // Written after the case was created, so `findChanges` has to pick up all 1001 files itself.
  for (let number = 0; number < 1001; number += 1)
    writeFileSync(path.join(rootPath, `证据/${number}.txt`), '');
  await ask('setActiveWorkspace', { workspaceId: opened });
  await findChanges(workspaceId);
  const { store, ownerScope } = workspace.getDshLocalWorkspaceAccess()!;
  assert.equal(store.countWorkspaceFiles({ ownerScope: ownerScope(), workspaceId }), 1001);

  // This check never settles, so only the time limit can end the question.
  mockFolderChecks(t, () => new Promise(() => {}));
  let isWaiting = true;
  const finding = findChanges(workspaceId).then(() => {
    isWaiting = false;
  });
  // One millisecond short of the limit: 2999 must still wait, and the next step reaches 3000.
  await clock.advance(2999);
  assert.ok(isWaiting);
  await clock.advance(1);
  await finding;
});

test('while a file server does not answer, requests share one check per folder, and the checks run one by one', async (t) => {
  const { ask, folder, signIn } = startLocalWorkspace(t);
  await signIn('1');
  const [{ id: workspaceId }] = await ask<[PublicWorkspace]>('listWorkspaces');
  const other = await ask<WorkspaceCreation>('createWorkspaceAt', { name: '', rootPath: folder });
  const checkFailed = Promise.withResolvers<void>();
  const folderChecks = mockFolderChecks(t, () => checkFailed.promise);
  const detailsOf = (id: string) =>
    ask<{ directoryAvailable: boolean }>('getManagementDetails', { workspaceId: id });
  const asked = [detailsOf(workspaceId), detailsOf(other.workspace.id)];
  await new Promise(setImmediate);
  // Asks about the first folder again while its check is pending. The count stays at 1 because
  // this request shares that check and the other folder's check has to queue.
  asked.push(detailsOf(workspaceId));
  await new Promise(setImmediate);
  assert.equal(folderChecks.mock.callCount(), 1);
  checkFailed.reject(new Error('EHOSTDOWN'));
  for (const { directoryAvailable } of await Promise.all(asked)) assert.equal(directoryAvailable, false);
  assert.equal(folderChecks.mock.callCount(), 2);
  for (const method of ['scan', 'treeList'] as const)
    await assert.rejects(ask(method, { workspaceId }), { message: 'WORKSPACE_UNAVAILABLE' });
  // The failed result isn't reused: `scan` and `treeList` each check the folder again, so 2
  // becomes 4.
  assert.equal(folderChecks.mock.callCount(), 4);
});
