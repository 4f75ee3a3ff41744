import assert from 'node:assert/strict';
import { once } from 'node:events';
import { closeSync, mkdirSync, openSync, watch, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { PublicWorkspace } from '../../../src/services/dsh/workspaceRecords.ts';
import { pause } from '../../common/clock.ts';
import { createTestClock } from '../../common/testClock.ts';
import { startLocalWorkspace } from '../testLocalWorkspace.ts';
import { isChangeInLevel } from './treeWatch.ts';

/** A watched folder, and a way to wait until the system has told of a change in it. */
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
  /** Below a watched folder, Wine tells of open folders only: this one is until the given function runs. */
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

test('a burst of changes is told once, when the folder has become quiet', async (t) => {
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
  assert.deepEqual(clock.pending(), [], 'no notice follows the end of a watch');

  await watchAs('证据');
  await change('e');
  page.emit('destroyed');
  assert.deepEqual(clock.pending(), []);
});

test('nothing is watched while the user works elsewhere, and the page hears of his return', async (t) => {
  const { change, clock, folder, mainWindow, pushes, watchAs, workspaceId, write } = await startWatching(t);
  await watchAs('证据');
  mainWindow.emit('blur');
  // The system tells everybody in the order in which they began.
  const other = watch(folder);
  const close = write('a');
  await once(other, 'change');
  other.close();
  close();
  assert.deepEqual(clock.pending(), []);

  mainWindow.emit('focus');
  // First the host looks whether the folder is there.
  while (clock.pending().length === 0) await pause(10);
  await clock.advance(300);
  const notice = ['morvelin:local-workspace-tree-changed', { workspaceId, relativePath: '证据' }];
  assert.deepEqual(pushes, [notice]);
  await change('b');
  await clock.advance(300);
  assert.deepEqual(pushes, [notice, notice]);
  // On Windows the test's folder can't be removed otherwise.
  mainWindow.emit('blur');
});

test('of what happens in a whole case, a level takes only its own', () => {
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

test('a watch serves only the user who asked for it', async (t) => {
  const { change, clock, pushes, signIn, watchAs } = await startWatching(t);
  await watchAs('证据');
  await change('a');
  await signIn('2');
  await clock.advance(300);
  assert.deepEqual(pushes, []);
  await assert.rejects(watchAs('证据'), { message: 'WORKSPACE_NOT_FOUND' });
});
