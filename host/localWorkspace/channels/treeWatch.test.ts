import assert from 'node:assert/strict';
import { once } from 'node:events';
import { closeSync, mkdirSync, openSync, watch, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { PublicWorkspace } from '#shared/workspaceRecords.ts';
import { pause } from '../../common/clock.ts';
import { createTestClock } from '../../common/testClock.ts';
import { startLocalWorkspace } from '../testLocalWorkspace.ts';
import { isChangeInLevel } from './treeWatch.ts';

/**
 * Signs in a user and creates a folder. `change` writes a file there and waits until the host has noticed the change.
 */
async function startWatching(t: TestContext) {
  const clock = createTestClock();
  let changeNoticed = Promise.withResolvers<void>();
  const running = startLocalWorkspace(t, {
    clock: {
      ...clock,
      setTimeout(callback, delayMs) {
        changeNoticed.resolve();
        return clock.setTimeout(callback, delayMs);
      },
    },
  });
  await running.signIn('1');
  const [{ id: workspaceId }] = await running.ask<[PublicWorkspace]>('listWorkspaces');
  const folder = path.join(running.userData, 'workspaces', workspaceId, '证据');
  mkdirSync(folder);
  /**
   * Opens the folder, writes a file in it, and returns a function that closes the folder. Wine reports changes in a
   * subfolder only while the subfolder is open.
   */
  const write = (name: string) => {
    const descriptor = openSync(folder, 'r');
    writeFileSync(path.join(folder, name), name);
    return () => closeSync(descriptor);
  };
  return {
    ...running,
    clock,
    workspaceId,
    folder,
    watchAs: (relativePath: string) => running.ask('treeWatch', { workspaceId, relativePath }),
    write,
    async change(name: string) {
      changeNoticed = Promise.withResolvers();
      const close = write(name);
      await changeNoticed.promise;
      close();
    },
  };
}

test('several quick changes in a folder cause one notice, after the last change', async (t) => {
  const { change, clock, page, pushes, watchAs, workspaceId, ask } = await startWatching(t);
  assert.deepEqual(await watchAs('证据'), { success: true, watched: true });
  await watchAs('证据');
  for (const name of ['a', 'b', 'c']) await change(name);
  assert.deepEqual(clock.pending(), [300]);
  await clock.advance(300);
  const notice = ['morvelin:local-workspace-tree-changed', { workspaceId, relativePath: '证据' }];
  assert.deepEqual(pushes, [notice]);

  await change('d');
  await ask('treeUnwatch', { workspaceId, relativePath: '证据' });
  assert.deepEqual(clock.pending(), [], 'no notice is sent after the watch has ended');

  await watchAs('证据');
  await change('e');
  page.emit('destroyed');
  assert.deepEqual(clock.pending(), []);
});

test('folders are watched only while the window is in front, and the page is notified when the window returns', async (t) => {
  const { change, clock, folder, mainWindow, pushes, watchAs, workspaceId, write } = await startWatching(t);
  await watchAs('证据');
  mainWindow.emit('blur');
  // If the host still watched the folder, its watcher would be notified before this one.
  const other = watch(folder);
  const close = write('a');
  await once(other, 'change');
  other.close();
  close();
  assert.deepEqual(clock.pending(), []);

  mainWindow.emit('focus');
  // The host first checks whether the folder exists, which takes a moment.
  while (clock.pending().length === 0) await pause(10);
  await clock.advance(300);
  const notice = ['morvelin:local-workspace-tree-changed', { workspaceId, relativePath: '证据' }];
  assert.deepEqual(pushes, [notice]);
  await change('b');
  await clock.advance(300);
  assert.deepEqual(pushes, [notice, notice]);
  // Ends the watch: on Windows, a watched folder can't be removed after the test.
  mainWindow.emit('blur');
});

test('a change concerns a folder if it is directly in the folder, or if the folder or one above it is renamed', () => {
  const inCase = (...names: string[]) => path.join(...names);
  for (const [level, kind, changed, expected] of [
    ['', 'rename', 'a.docx', true],
    ['', 'change', inCase('证据', 'a.docx'), false],
    ['证据/一', 'change', inCase('证据', '一', 'a.docx'), true],
    ['证据/一', 'rename', inCase('证据', '一', '二', 'a.docx'), false],
    ['证据/一', 'rename', inCase('证据', 'a.docx'), false],
    ['证据/一', 'rename', inCase('证据', '一'), true],
    ['证据/一', 'rename', '证据', true],
    ['证据/一', 'change', '证据', false],
    ['证据/一', 'rename', '证据材料', false],
    ['证据/一', 'change', null, true],
  ] as const) {
    assert.equal(isChangeInLevel(level, kind, changed), expected, `${level}: ${kind} ${changed}`);
  }
});

test('after another user signs in, a watch of the previous user sends no notices', async (t) => {
  const { change, clock, pushes, signIn, watchAs } = await startWatching(t);
  await watchAs('证据');
  await change('a');
  await signIn('2');
  await clock.advance(300);
  assert.deepEqual(pushes, []);
  await assert.rejects(watchAs('证据'), { message: 'WORKSPACE_NOT_FOUND' });
});
