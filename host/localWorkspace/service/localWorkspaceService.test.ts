/*
 * Drives the local workspace service as the page and the agent would: tokens sign users in and
 * out, `ask` sends requests, and the access object shows the resulting user and active workspace.
 * The tests follow what must survive a renewed token, a change of user, a sign-out or quitting.
 * Calls to the agent's runtime and events for the page are recorded in `asked` and `pushes`, so
 * their order and number can be compared.
 */
import assert from 'node:assert/strict';
import { mkdirSync, renameSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { BootstrapState, PublicWorkspace, WorkspaceCreation } from '#shared/workspaceRecords.ts';
import { createTestClock } from '../../common/testClock.ts';
import { createTestToken } from '../../common/testToken.ts';
import { startLocalWorkspace } from '../testLocalWorkspace.ts';
import { mockFolderChecks } from '../testStore.ts';

test('the backend token says who is signed in, and an invalid token changes nothing', async (t) => {
  const { ask, desktop, workspace } = startLocalWorkspace(t);
  const signIn = (token: unknown) => desktop.localWorkspace.setIdentityToken(token as string);
  const ownerScope = () => workspace.getDshLocalWorkspaceAccess()?.ownerScope();
  // A usable `userId` wins over `sub` and is trimmed. With null there, `user_id` is next, and its
  // number 42 becomes text.
  const owners: [object, string][] = [
    [{ userId: ' u1 ', sub: 'other' }, 'vokt-customer:u1'],
    [{ userId: null, user_id: 42 }, 'vokt-customer:42'],
    [{ sub: 'u3' }, 'vokt-customer:u3'],
  ];
  for (const [claims, owner] of owners) {
    await signIn(createTestToken(claims));
    assert.equal(ownerScope(), owner);
  }
  // A token needs exactly three parts: the first has two, the second four. The third has three,
  // but its payload isn't JSON. The last two can be parsed but yield no user id: a number isn't
  // accepted as `sub`.
  const refusedTokens: [unknown, string][] = [
    ['head.payload', 'authenticated token required'],
    [`${createTestToken({ sub: 'u4' })}.more`, 'authenticated token required'],
    ['head.payload.signature', 'authenticated token invalid'],
    [createTestToken({ userId: '', sub: 42 }), 'authenticated customer id missing'],
    [createTestToken([]), 'authenticated customer id missing'],
  ];
  for (const [token, message] of refusedTokens) await assert.rejects(signIn(token), { message });
  // The id is read before any state changes, so the last valid sign-in is still in force.
  assert.equal(ownerScope(), 'vokt-customer:u3');
  assert.equal((await ask<BootstrapState>('getBootstrapState')).ownerScope, 'vokt-customer:u3');
});

test('the next user gets no data of the previous user', async (t) => {
  const { ask, asked, desktop, signIn, workspace } = startLocalWorkspace(t);
  const readCachedFile = () => desktop.resourceCache.read({ key: 'file:1' });
  await signIn('1');
  // The same user signs in again, which must not reset the agent: one pair of calls is expected,
  // not two. `splice(0)` also empties the record for the next step.
  await signIn('1');
  assert.deepEqual(asked.splice(0), [
    ['invalidate', '1'],
    ['endDshSession', createTestToken({ userId: '1' })],
  ]);
  await desktop.resourceCache.write({ key: 'file:1', bytes: Buffer.from('卷宗') });
  // This object is kept across the following sign-ins on purpose: it looks up the current user at
  // each call.
  const access = workspace.getDshLocalWorkspaceAccess()!;
  const [own] = await ask<PublicWorkspace[]>('listWorkspaces');
  assert.equal(access.activeWorkspaceId(), own!.id);

  await signIn('2');
  assert.deepEqual(asked.splice(0), [
    ['invalidate', '2'],
    ['endDshSession', createTestToken({ userId: '2' })],
  ]);
  assert.equal(await readCachedFile(), null);
  assert.notEqual(access.activeWorkspaceId(), own!.id);
  // The request claims user 1's scope while user 2 is signed in. It must fail as if the workspace
  // didn't exist.
  const forged = { workspaceId: own!.id, ownerScope: 'vokt-customer:1' };
  await assert.rejects(ask('listFiles', forged), { message: 'WORKSPACE_NOT_FOUND' });
  await assert.rejects(ask('getManagementDetails', forged), { message: 'WORKSPACE_NOT_FOUND' });

  await signIn('1');
  assert.notEqual(await readCachedFile(), null, 'cached files are kept while another user is signed in');
  asked.length = 0;
  // A blank token is a sign-out, so the agent is reset without a next user or token.
  await desktop.localWorkspace.setIdentityToken(' ');
  assert.deepEqual(asked, [
    ['invalidate', undefined],
    ['endDshSession', undefined],
  ]);
  // After a sign-out, asking for the owner throws, but asking for the active workspace gives null.
  assert.throws(access.ownerScope, { message: 'desktop customer identity unavailable' });
  assert.equal(access.activeWorkspaceId(), null);
  await signIn('1');
  assert.equal(await readCachedFile(), null, 'a sign-out deletes the cached files');
});

test('work from before the first sign-in belongs to that sign-in, and not to later ones', async (t) => {
  const { desktop, signIn, workspace } = startLocalWorkspace(t);
  // Nobody has signed in yet, so the count is 0, but the number given is already 1.
  const first = workspace.currentSignIn();
  assert.notEqual(first, null);
  // A sign-out before the first sign-in leaves the count at 0, so the early work still belongs to
  // sign-in 1.
  await desktop.localWorkspace.setIdentityToken('');
  await signIn('1');
  // A repeated sign-in of the same user doesn't raise the count.
  await signIn('1');
  assert.equal(workspace.currentSignIn(), first);
  await desktop.localWorkspace.setIdentityToken('');
  assert.equal(workspace.currentSignIn(), null);
  // Even the same user gets a new number, 2, after a sign-out. Work from before it can therefore
  // be told apart.
  await signIn('1');
  assert.notEqual(workspace.currentSignIn(), first);
});

test('a new token of the same user leaves his case open, even if its folder is missing for a moment', async (t) => {
  const { ask, desktop, folder, signIn, workspace } = startLocalWorkspace(t);
  // The changing `number` makes each token different while the user stays the same.
  const renewToken = (number: number) =>
    desktop.localWorkspace.setIdentityToken(createTestToken({ userId: '1', number }));
  const openWorkspaceId = () => workspace.getDshLocalWorkspaceAccess()?.activeWorkspaceId();
  await signIn('1');
  const first = openWorkspaceId();
  const rootPath = path.join(folder, '张三案');
  mkdirSync(rootPath);
  const { workspace: own } = await ask<WorkspaceCreation>('createWorkspaceAt', { name: '张三案', rootPath });
  const reopenWorkspace = () => ask('setActiveWorkspace', { workspaceId: own.id });
  await reopenWorkspace();
  // The folder is gone but the workspace's record remains. A renewal looks at the record alone, so
  // the case stays open.
  renameSync(rootPath, `${rootPath} away`);
  await renewToken(1);
  assert.equal(openWorkspaceId(), own.id);

  // The sign-out clears the current user, so the next token counts as a new sign-in and the active
  // workspace is chosen afresh, this time with regard to the folder.
  await desktop.localWorkspace.setIdentityToken('');
  await renewToken(2);
  assert.equal(openWorkspaceId(), first, 'after a new sign-in, a case whose folder is missing is not opened');
  renameSync(`${rootPath} away`, rootPath);
  await reopenWorkspace();
  // Without its record, the case no longer counts as open, so even a mere renewal chooses again.
  await ask('deleteWorkspace', { workspaceId: own.id });
  await renewToken(3);
  assert.equal(openWorkspaceId(), first, 'a deleted case does not stay open');

  // If a file server is down, the check for the folder doesn't end.
  await desktop.localWorkspace.setIdentityToken('');
  mockFolderChecks(t, () => new Promise(() => {}));
  // Not awaited, because signing in waits for the choice of workspace, which depends on the
  // endless check. The sign-out after it drops that choice and must therefore finish.
  void renewToken(4);
  await desktop.localWorkspace.setIdentityToken('');
  assert.equal(openWorkspaceId(), null);
});

test('the page is told about files from the agent only if their workspace is shared', async (t) => {
  // Silences the log and counts the skipped notifications.
  const logLines = t.mock.method(console, 'info', () => {});
  const { ask, pushes, signIn, workspace } = startLocalWorkspace(t);
  await signIn('1');
  const [{ id: workspaceId }] = await ask<[PublicWorkspace]>('listWorkspaces');
  // Names are trimmed and blank ones dropped, so one of these two reaches the page.
  const notify = () => workspace.notifyDshArtifactsWritten({ workspaceId, names: [' 起诉状.docx ', ' '] });
  notify();
  assert.deepEqual(logLines.mock.calls[0]?.arguments, [
    '[local-workspace] dsh artifacts-written skipped (store unavailable, not found, or not shared)',
  ]);

  const conversationWorkspaceId = '11111111-1111-4111-8111-111111111111';
  // A link to a conversation isn't enough: the second notification is skipped as well. The third,
  // after sharing, is sent.
  await ask('setConversationWorkspaceId', { workspaceId, conversationWorkspaceId });
  notify();
  await ask('setWorkspaceShared', { workspaceId, shared: true });
  notify();
  const payload = {
    localWorkspaceId: workspaceId,
    conversationWorkspaceId,
    ownerScope: 'vokt-customer:1',
    names: ['起诉状.docx'],
  };
  assert.deepEqual(pushes, [['local-workspace:artifacts-written', payload]]);
  assert.equal(logLines.mock.callCount(), 2);
});

test('a large file is still saved when the application quits, but not when its user signs out', async (t) => {
  const clock = createTestClock();
  const { ask, signIn, workspace } = startLocalWorkspace(t, { clock });
  await signIn('1');
  const store = workspace.getDshLocalWorkspaceAccess()!.store;
  const [{ id: workspaceId }] = (await ask<PublicWorkspace[]>('listWorkspaces')) as [PublicWorkspace];
  const scan = { workspaceId, name: '扫描件.pdf', bytes: Buffer.alloc(5 * 1024 * 1024) };
  // Asks the store directly with user 1's scope, so it also works while user 2 is signed in.
  const listNames = () =>
    store.listFiles({ ownerScope: 'vokt-customer:1', workspaceId }).map(({ name }) => name);

  // The expectation is attached before the user changes, so the rejection is handled whenever it
  // comes. Signing in as user 2 stops the unfinished write, which must leave no file behind.
  const foreign = assert.rejects(ask('importFileBytes', scan), { message: 'WRITE_STOPPED' });
  await signIn('2');
  await foreign;
  assert.deepEqual(listNames(), []);

  await signIn('1');
  const saving = ask('importFileBytes', scan);
  // Not awaited yet: quitting first pauses for 300 ms on the test clock, which stands still until
  // it is advanced.
  const quitting = workspace.shutdownLocalWorkspace();
  await clock.advance(300);
  await quitting;
  // Checked before `saving` is awaited, to show that quitting itself waited for the file.
  assert.deepEqual(listNames(), ['扫描件.pdf']);
  await saving;
});
