/*
 * Runs the page's document and workspace requests against real files in a test folder, with the
 * desktop's dialogs replaced. Most tests begin with startWithFolder, which signs in user 1 and
 * creates a workspace from a folder with one file. Dialogs take their answers from the front of
 * choices, and an empty queue counts as the user cancelling, so answers must be pushed before the
 * request that needs them. The list asked records what the desktop was told to do, which lets
 * tests check that something was not opened.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type {
  PublicFile,
  PublicWorkspace,
  WorkspaceCreation,
  WrittenFile,
} from '#shared/workspaceRecords.ts';
import { registerFileTextDeletion } from '../access.ts';
import { startLocalWorkspace } from '../testLocalWorkspace.ts';

/** Signs in a user and creates a workspace from a folder with one file. `write` creates more files. */
async function startWithFolder(t: TestContext) {
  const running = startLocalWorkspace(t);
  await running.signIn('1');
  const write = (name: string, text = name) => {
    const target = path.join(running.folder, name);
    // Creates missing folders such as 'dropped', and does nothing if they exist.
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, text);
    return target;
  };
  // Must be written before the workspace is created, because creation scans the folder and the
  // tests expect this file in the index.
  write('案件/合同.txt', '甲方 乙方');
  const rootPath = path.join(running.folder, '案件');
  // The spaces around the path check that it is trimmed.
  const { workspace } = await running.ask<WorkspaceCreation>('createWorkspaceAt', {
    name: '案件',
    rootPath: ` ${rootPath} `,
  });
  const scope = { workspaceId: workspace.id };
  const files = () => running.ask<PublicFile[]>('listFiles', scope);
  return { ...running, write, rootPath, scope, files };
}

test('a scan fails when another user signs in, but not when its user opens another workspace', async (t) => {
  const { ask, scope, signIn } = await startWithFolder(t);
  const workspaces = await ask<PublicWorkspace[]>('listWorkspaces');
  // The user has a default workspace besides the one created above.
  const otherWorkspace = { workspaceId: workspaces.find(({ is_default }) => is_default)!.id };
  // Every call returns a time one second later, so the scan pauses after each step.
  let now = 0;
  t.mock.method(performance, 'now', () => {
    now += 1000;
    return now;
  });
  await ask('setActiveWorkspace', scope);
  // Not awaited, so the change of workspace overlaps with the scan on the next line. The scan
  // still finishes and counts the one file.
  const change = ask('setActiveWorkspace', otherWorkspace);
  assert.equal((await ask<{ scanned: number }>('scan', scope)).scanned, 1);
  await change;
  // The first request starts a scan, and the second waits for the next scan. Both fail when another user signs in.
  const foreign = [1, 2].map(() => assert.rejects(ask('scan', scope), { message: 'USER_CHANGED' }));
  // Both scans are still running here. Their rejections are already being handled by
  // assert.rejects, so they can't surface as unhandled ones in the meantime.
  await signIn('2');
  await Promise.all(foreign);
});

test('a document can be imported, changed, restored from a backup, exported and deleted', async (t) => {
  const { ask, asked, choices, files, folder, scope, write } = await startWithFolder(t);
  assert.deepEqual(
    (await files()).map(({ name, summary }) => [name, summary]),
    [['合同.txt', '甲方 乙方']],
    'a new workspace is scanned at once',
  );

  choices.push({ canceled: false, filePaths: [write('dropped/答辩状.md', '第一稿')] });
  // A path of only spaces counts as none, so the open dialog appears and takes the answer pushed
  // above.
  const [file] = await ask<WrittenFile[]>('importFiles', { ...scope, sourcePaths: [' '] });
  const document = { ...scope, fileId: file!.id };
  // Changing the text keeps '第一稿' as a backup, which is restored below.
  await ask('updateDocumentById', { ...document, content: '第二稿', expectedVersion: file!.version });
  const [backup] = await ask<{ id: string }[]>('listDocumentBackups', document);
  // The version is read again, because the one in file dates from before the update.
  const { version } = (await files()).find(({ id }) => id === file!.id)!;
  await ask('restoreDocumentBackup', { ...document, backupId: backup!.id, expectedVersion: version });

  const destination = path.join(folder, 'copy.md');
  // No answer is queued, so the save dialog counts as cancelled.
  assert.equal(await ask('exportDocument', document), false);
  choices.push({ canceled: false, filePath: destination });
  assert.equal(await ask('exportDocument', document), true);
  assert.equal(readFileSync(destination, 'utf8'), '第一稿');
  await ask('deleteDocument', document);
  // Refused before a dialog opens, which is why the list below has two save dialogs for three
  // exports.
  await assert.rejects(ask('exportDocument', document), { message: 'FILE_NOT_FOUND' });
  const dialogs = asked.filter(([name]) => name === 'open' || name === 'save');
  assert.deepEqual(dialogs, [
    ['open', '导入到当前本地工作空间'],
    ['save', '导出文件副本'],
    ['save', '导出文件副本'],
  ]);
});

test('a file is deleted for good only after its texts elsewhere are deleted', async (t) => {
  const { ask, files, scope } = await startWithFolder(t);
  await ask('deleteDocument', { ...scope, fileId: (await files())[0]!.id });
  const countBackups = async () => (await ask<unknown[]>('listDocumentBackups', scope)).length;
  // With an age limit of 0 no backup is too young to be removed.
  const deleteForGood = () => ask('cleanupDocumentBackups', { ...scope, maxAgeMs: 0 });
  // Stands for a place that holds texts of the file and can't delete them at the moment.
  const unregister = registerFileTextDeletion(() => {
    throw new Error('locked');
  });
  await assert.rejects(deleteForGood(), { message: 'locked' });
  // The backup has to stay after the failure, so that the deletion can be tried again, as happens
  // below once the hook is gone.
  assert.equal(await countBackups(), 1);
  unregister();
  await deleteForGood();
  assert.equal(await countBackups(), 0);
});

test('if a file name is taken, the user is asked, and the import goes on without the files that he cancels', async (t) => {
  const { ask, choices, files, scope, write } = await startWithFolder(t);
  const takenFile = write('dropped/合同.txt', '丙方');
  // The taken name comes first and last. The user cancels the first and keeps both for the last,
  // while '证据.txt' is free and takes no answer from the queue.
  const sourcePaths = [takenFile, write('dropped/证据.txt'), takenFile];
  choices.push({ response: 0 }, { response: 1 });
  const imported = await ask<WrittenFile[]>('importFiles', { ...scope, sourcePaths });
  assert.deepEqual(
    imported.map(({ name }) => name),
    ['证据.txt', '合同 (2).txt'],
  );

  const pasted = { ...scope, name: ' 合同.txt ', bytes: Buffer.from('丁方') };
  // The name matches only once its spaces are trimmed. The queue is empty again, so the import is
  // cancelled and gives null.
  assert.equal(await ask('importFileBytes', pasted), null);
  choices.push({ response: 1 });
  // The number goes up to 3 because '合同 (2).txt' exists by now.
  assert.equal((await ask<WrittenFile>('importFileBytes', pasted)).name, '合同 (3).txt');

  // The second file has an unsupported format, so the third is never reached.
  const refused = [write('dropped/新.txt'), write('dropped/程序.exe'), write('dropped/后.txt')];
  await assert.rejects(ask('importFiles', { ...scope, sourcePaths: refused }), {
    message: 'FORMAT_UNSUPPORTED',
  });
  // The five are '合同.txt', '证据.txt', '合同 (2).txt', '合同 (3).txt' and '新.txt'.
  assert.equal((await files()).length, 5, 'files imported before the failure stay');
});

test('an attachment can be imported from bytes or a path, but not exported', async (t) => {
  const { ask, scope, write } = await startWithFolder(t);
  const session = { ...scope, sessionId: 'dshs_00000001', name: '笔录.txt' };
  const bytes = Buffer.from('问：');
  // Both bytes and a path are given. The bytes win, so it doesn't matter that the path leads
  // nowhere.
  const attachment = await ask<WrittenFile>('importSessionAttachment', {
    ...session,
    bytes,
    sourcePath: '/x',
  });
  await ask('importSessionAttachment', { ...session, sourcePath: write('dropped/笔录.txt') });
  await assert.rejects(ask('importSessionAttachment', { ...session, sourcePath: ' ' }), {
    message: 'ATTACHMENT_SOURCE_INVALID',
  });
  // Both attachments have the same name, and neither import asked the user about it.
  assert.equal((await ask<PublicFile[]>('listSessionAttachments', session)).length, 2);
  // The id exists, but an attachment is reported as if it didn't.
  await assert.rejects(ask('exportDocument', { ...scope, fileId: attachment.id }), {
    message: 'FILE_NOT_FOUND',
  });
});

test('only documents can be opened in other programs, but every file can be shown in its folder', async (t) => {
  const { ask, asked, rootPath, scope, write } = await startWithFolder(t);
  for (const name of ['run.sh', 'setup.exe', 'macro.JS', 'no-extension']) {
    write(`案件/${name}`);
    const request = { ...scope, relativePath: name };
    await assert.rejects(ask('openPathInSystem', request), { message: 'FORMAT_UNSUPPORTED' });
    await ask('showPathInFolder', request);
  }
  // The scripts were written after the first scan, and only indexed files have an id for
  // openDocument.
  await ask('scan', scope);
  const [script] = await ask<PublicFile[]>('listFiles', scope).then((files) =>
    files.filter(({ name }) => name === 'run.sh'),
  );
  await assert.rejects(ask('openDocument', { ...scope, fileId: script!.id }), {
    message: 'FORMAT_UNSUPPORTED',
  });
  await ask('openPathInSystem', { ...scope, relativePath: '合同.txt' });
  await ask('openWorkspaceFolder', scope);
  const opened = asked.filter(([name]) => name === 'openPath').map(([, target]) => target);
  // None of the refused files got as far as the desktop. The workspace's folder itself opens
  // without a check of its format.
  assert.deepEqual(opened, [path.join(rootPath, '合同.txt'), rootPath]);
  assert.equal(asked.filter(([name]) => name === 'reveal').length, 4);
});

test('a workspace is created in the folder that the user chooses, and not at all if he cancels', async (t) => {
  const { ask, choices, folder, rootPath, workspace } = await startWithFolder(t);
  // Nothing is queued, so the user cancels both this dialog and the next.
  assert.equal(await ask('chooseAndCreateWorkspace', { name: '新' }), null);
  assert.deepEqual(await ask('pickWorkspaceFolder'), { path: null });
  const { store } = workspace.getDshLocalWorkspaceAccess()!;
  const events = store.listAuditEvents({ ownerScope: 'vokt-customer:1' });
  // Only the cancelled creation is logged. Picking a folder creates nothing and leaves no event.
  assert.deepEqual(
    events.filter(({ result }) => result === 'cancelled').map(({ operation }) => operation),
    ['workspace_create'],
  );

  const chosen = path.join(folder, '新案件');
  mkdirSync(chosen);
  // The second folder already belongs to the workspace '案件', so choosing it brings that one back
  // instead of creating another.
  for (const filePaths of [[chosen], [rootPath]]) choices.push({ canceled: false, filePaths });
  const created = await ask<WorkspaceCreation>('chooseAndCreateWorkspace', { name: '新' });
  const restored = await ask<WorkspaceCreation>('chooseAndCreateWorkspace', { name: '旧' });
  assert.deepEqual([created.restored, restored.restored], [false, true]);
  const { workspaceId, rootPath: shownPath } = await ask<{ workspaceId: string; rootPath: string }>(
    'getManagementDetails',
    { workspaceId: created.workspace.id },
  );
  assert.deepEqual([workspaceId, shownPath], [created.workspace.id, chosen]);
  const operations = store
    .listAuditEvents({ ownerScope: 'vokt-customer:1' })
    .map(({ operation }) => operation);
  assert.ok(
    !operations.includes('workspace_open_system'),
    'reading the details of a workspace is not logged',
  );
  const listed = await ask<PublicWorkspace[]>('listWorkspaces');
  // '案件' keeps its name although the request said '旧', and there is no fourth workspace.
  assert.deepEqual(
    listed.map(({ name }) => name),
    ['新', '案件', '默认工作空间'],
  );
  await assert.rejects(ask('createWorkspaceAt'), { message: 'WORKSPACE_ROOT_PATH_REQUIRED' });
  await assert.rejects(ask('scan', { workspaceId: 'x' }), { message: 'workspace id invalid' });
  // The id is invalid too, but the error is about the flag, so the flag is checked first. The text
  // 'true' isn't accepted as a boolean.
  await assert.rejects(ask('setWorkspaceShared', { workspaceId: 'x', shared: 'true' }), {
    message: 'WORKSPACE_SHARED_INVALID',
  });
});
