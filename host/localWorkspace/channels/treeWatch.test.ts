import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { createTestClock } from '../../common/testClock.ts';
import type { PublicWorkspace } from '../store/records.ts';
import { startLocalWorkspace } from '../testLocalWorkspace.ts';

/** A watched folder, and a way to wait until the system has told of a change in it. */
async function startWatching(t: TestContext) {
  const clock = createTestClock();
  let noticed = Promise.withResolvers<void>();
  const running = startLocalWorkspace(t, {
    clock: {
      ...clock,
      setTimeout(callback, delayMs) {
        noticed.resolve();
        return clock.setTimeout(callback, delayMs);
      },
    },
  });
  await running.signIn('1');
  const [{ id: workspaceId }] = await running.ask<[PublicWorkspace]>('listWorkspaces');
  const folder = path.join(running.userData, 'workspaces', workspaceId, '证据');
  mkdirSync(folder);
  return {
    ...running,
    clock,
    workspaceId,
    watchAs: (relativePath: string) => running.ask('treeWatch', { workspaceId, relativePath }),
    async change(name: string) {
      noticed = Promise.withResolvers();
      writeFileSync(path.join(folder, name), name);
      await noticed.promise;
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

test('a watch serves only the user who asked for it', async (t) => {
  const { change, clock, pushes, signIn, watchAs } = await startWatching(t);
  await watchAs('证据');
  await change('a');
  await signIn('2');
  await clock.advance(300);
  assert.deepEqual(pushes, []);
  await assert.rejects(watchAs('证据'), { message: 'WORKSPACE_NOT_FOUND' });
});
