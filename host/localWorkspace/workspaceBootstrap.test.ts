import assert from 'node:assert/strict';
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { LinkedWorkspaceStore } from './linked-workspace-store.ts';
import { openTestStore } from './testStore.ts';
import { createWorkspaceBootstrapService, type WorkspaceBootstrapDeps } from './workspaceBootstrap.ts';

const ownerScope = 'vokt-customer:7';

function createBootstrap(
  t: TestContext,
  more: Pick<WorkspaceBootstrapDeps, 'isFolderThere' | 'getSignInNumber'> = {},
) {
  const { store, folder } = openTestStore(t);
  const deps = {
    store: store as LinkedWorkspaceStore | null,
    deviceId: 'desktop_1',
    userData: folder,
  };
  const service = createWorkspaceBootstrapService({
    getStore: () => deps.store,
    getUserDataPath: () => deps.userData,
    getDeviceId: () => deps.deviceId,
    getEnvironment: () => 'development',
    ...more,
  });
  const linkFolder = (name: string, owner = ownerScope) => {
    const rootPath = path.join(folder, name);
    mkdirSync(rootPath);
    return { rootPath, id: store.createWorkspace({ ownerScope: owner, name, rootPath }).id };
  };
  return {
    store,
    deps,
    service,
    linkFolder,
    run: () => service.ensureBootstrapped({ ownerScope }),
    rootOf: (workspaceId: string) => path.join(deps.userData, 'workspaces', workspaceId),
  };
}

test('a new user gets one default workspace, even if ensureBootstrapped is called several times', async (t) => {
  const { store, service, run, rootOf } = createBootstrap(t);
  assert.equal(service.getBootstrapState({ ownerScope }).state, 'pending');
  const [state, same] = await Promise.all([run(), run()]);
  assert.equal(state, same);
  assert.deepEqual(await run(), state);

  const [workspace, ...others] = store.listWorkspaces({ ownerScope });
  assert.deepEqual(others, []);
  const { id, name, type, source, is_default } = workspace!;
  assert.deepEqual(
    { name, type, source, is_default },
    {
      name: '默认工作空间',
      type: 'managed-local',
      source: 'system',
      is_default: true,
    },
  );
  assert.ok(existsSync(rootOf(id)));
  assert.deepEqual(service.getBootstrapState({ ownerScope }), {
    state: 'ready',
    ownerScope,
    activeWorkspaceId: id,
    activeWorkspaceIsDefault: true,
    degradedWorkspaceIds: [],
  });
});

test('the last active workspace stays active on its device while its folder exists', async (t) => {
  const { store, deps, service, linkFolder, run } = createBootstrap(t);
  const { id, rootPath } = linkFolder('案件');
  await service.setActiveWorkspace({ ownerScope, workspaceId: id });
  assert.equal((await run()).activeWorkspaceId, id);
  assert.equal(store.findDefaultWorkspace({ ownerScope }), null);

  deps.deviceId = 'desktop_2';
  assert.equal((await run()).activeWorkspaceIsDefault, true);
  deps.deviceId = 'desktop_1';
  assert.equal((await run()).activeWorkspaceId, id);
  rmSync(rootPath, { recursive: true });
  const { activeWorkspaceId } = await run();
  assert.equal(activeWorkspaceId, store.findDefaultWorkspace({ ownerScope })?.id);
  mkdirSync(rootPath);
  assert.equal(
    (await run()).activeWorkspaceId,
    activeWorkspaceId,
    'the default workspace should stay active',
  );
});

test("a slow file server doesn't block the store, and the workspace that the user chose last is active", async (t) => {
  let folderCheck = Promise.withResolvers<boolean>();
  folderCheck.resolve(true);
  let signIn = 1;
  const { store, service, linkFolder, run } = createBootstrap(t, {
    isFolderThere: (folder) => (folder.endsWith('案件甲') ? folderCheck.promise : Promise.resolve(true)),
    getSignInNumber: () => signIn,
  });
  const [slow, other] = [linkFolder('案件甲'), linkFolder('案件乙')];
  const chooseWorkspace = ({ id: workspaceId }: typeof slow) =>
    service.setActiveWorkspace({ ownerScope, workspaceId });
  const activeWorkspaceId = () => service.getBootstrapState({ ownerScope }).activeWorkspaceId;
  await chooseWorkspace(slow);
  folderCheck = Promise.withResolvers();
  const availabilityCalls = t.mock.method(store, 'isWorkspaceRootAvailable');
  const running = run();
  await chooseWorkspace(other);
  folderCheck.resolve(false);
  assert.equal((await running).activeWorkspaceId, other.id);
  await assert.rejects(chooseWorkspace(slow), { message: 'WORKSPACE_NOT_ACTIVE_CANDIDATE' });
  assert.ok(!availabilityCalls.mock.calls.some(({ arguments: [asked] }) => asked.workspaceId === slow.id));

  folderCheck = Promise.withResolvers();
  const choosing = chooseWorkspace(slow);
  await chooseWorkspace(other);
  folderCheck.resolve(true);
  await choosing;
  assert.equal(activeWorkspaceId(), other.id);

  folderCheck = Promise.withResolvers();
  const chosenBefore = chooseWorkspace(slow);
  signIn = 2;
  await run();
  folderCheck.resolve(true);
  await assert.rejects(chosenBefore, { message: 'desktop customer identity unavailable' });
  assert.equal(activeWorkspaceId(), other.id, 'a choice from before the sign-in must have no effect');
  await chooseWorkspace(slow);
  assert.equal(activeWorkspaceId(), slow.id);
});

test('the missing folder of the default workspace is created again only if no files were indexed', async (t) => {
  const { store, run, rootOf } = createBootstrap(t);
  const { activeWorkspaceId } = await run();
  const workspaceId = activeWorkspaceId!;
  const root = rootOf(workspaceId);
  rmSync(root, { recursive: true });
  assert.equal((await run()).activeWorkspaceId, workspaceId);

  writeFileSync(path.join(root, '合同.txt'), '甲方');
  store.scanWorkspace({ ownerScope, workspaceId });
  renameSync(root, `${root}.away`);
  const degraded = {
    state: 'ready',
    ownerScope,
    activeWorkspaceId: null,
    activeWorkspaceIsDefault: false,
    degradedWorkspaceIds: [workspaceId],
  };
  assert.deepEqual(await run(), degraded);
  assert.deepEqual(await run(), degraded);
  assert.equal(store.countWorkspaceFiles({ ownerScope, workspaceId }), 1);
  renameSync(`${root}.away`, root);
  assert.equal((await run()).activeWorkspaceId, workspaceId);
  assert.equal(store.findWorkspaceById({ ownerScope, workspaceId })?.status, 'available');
});

test('the default workspace moves with the user data folder, and its files keep their ids', async (t) => {
  const { store, deps, linkFolder, run, rootOf } = createBootstrap(t);
  const { activeWorkspaceId } = await run();
  const scope = { ownerScope, workspaceId: activeWorkspaceId! };
  const first = deps.userData;
  const moveTo = (name: string) => {
    deps.userData = path.join(first, name);
    mkdirSync(deps.userData);
  };
  moveTo('empty');
  mkdirSync(rootOf(scope.workspaceId), { recursive: true });
  // A file now has the name of the old folder, so no new folder can be created there.
  rmSync(path.join(first, 'workspaces'), { recursive: true });
  writeFileSync(path.join(first, 'workspaces'), '');
  assert.equal((await run()).activeWorkspaceId, scope.workspaceId);

  const document = { ...scope, relativePath: '合同.md', content: '甲方' };
  const { file_id: fileId } = await store.createDocument(document);
  const formerRoot = rootOf(scope.workspaceId);
  moveTo('renamed');
  mkdirSync(rootOf(scope.workspaceId), { recursive: true });
  renameSync(formerRoot, `${formerRoot}.away`);
  assert.deepEqual(
    (await run()).degradedWorkspaceIds,
    [scope.workspaceId],
    'an empty folder must not be used, because the index would be lost',
  );

  rmSync(rootOf(scope.workspaceId), { recursive: true });
  renameSync(`${formerRoot}.away`, rootOf(scope.workspaceId));
  const other = linkFolder('案件');
  store.setLastActiveWorkspaceId({
    ownerScope,
    deviceId: deps.deviceId,
    environment: 'development',
    workspaceId: other.id,
  });
  assert.equal((await run()).activeWorkspaceId, other.id);
  assert.equal(store.readDocumentById({ ...scope, fileId }).content, '甲方');
});

test('a workspace cannot become active if its folder is missing or it belongs to another user', async (t) => {
  const { store, service, linkFolder, run } = createBootstrap(t);
  const ready = await run();
  const missing = linkFolder('missing');
  rmSync(missing.rootPath, { recursive: true });
  const degraded = linkFolder('degraded').id;
  store.markWorkspaceDegraded({ ownerScope, workspaceId: degraded });
  const foreign = linkFolder('foreign', 'vokt-customer:8').id;
  for (const workspaceId of [missing.id, degraded, foreign, 'lws_1', `lws_${'0'.repeat(32)}`]) {
    await assert.rejects(service.setActiveWorkspace({ ownerScope, workspaceId }), {
      message: 'WORKSPACE_NOT_ACTIVE_CANDIDATE',
    });
  }
  assert.deepEqual(service.getBootstrapState({ ownerScope }), ready);
});

test('on a full disk, the user can still open his workspace', async (t) => {
  const logLines = t.mock.method(console, 'warn', () => {});
  const { store, deps, run } = createBootstrap(t);
  const ready = await run();
  deps.store = Object.assign(Object.create(store), {
    setLastActiveWorkspaceId() {
      throw new Error('database or disk is full');
    },
  });
  assert.deepEqual(await run(), ready);
  assert.equal(logLines.mock.callCount(), 1);
});

test('if choosing the workspace fails, the error code is logged and the previous state stays', async (t) => {
  const logLines = t.mock.method(console, 'error', () => {});
  const { store, deps, service, run } = createBootstrap(t);
  const ready = await run();
  store.close();
  assert.equal((await run()).state, 'unavailable');
  assert.deepEqual(logLines.mock.calls[0]?.arguments, ['[workspace-bootstrap] failed: BOOTSTRAP_FAILED']);
  assert.deepEqual(service.getBootstrapState({ ownerScope }), ready);

  deps.store = null;
  await run();
  assert.equal(service.getBootstrapState({ ownerScope }).state, 'unavailable');
  assert.equal((await service.ensureBootstrapped({ ownerScope: '' })).state, 'unavailable');
  assert.equal(service.getBootstrapState({ ownerScope: '' }).state, 'pending');
});
