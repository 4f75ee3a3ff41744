import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createExitCoordinator } from './exitCoordinator.ts';

test('all tasks run at the same time, a hanging task ends by its timeout, and the process ends once', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const events: string[] = [];
  const coordinator = createExitCoordinator({ exit: () => events.push('exit') });
  const never = new Promise(() => {});
  const outcomes = coordinator.coordinate([
    { name: 'hangs', run: () => never, timeoutMs: 8000 },
    { name: 'ends', run: async () => events.push('ends'), timeoutMs: 1000 },
    {
      name: 'throws',
      run() {
        throw new Error('disk full');
      },
      timeoutMs: 1000,
    },
    { name: 'rejects', run: () => Promise.reject('no network'), timeoutMs: 1000 },
  ]);
  const second = coordinator.coordinate([
    { name: 'late', run: async () => events.push('late'), timeoutMs: 1 },
  ]);
  assert.equal(second, outcomes);

  await new Promise(setImmediate);
  t.mock.timers.tick(7999);
  assert.deepEqual(events, ['ends']);
  t.mock.timers.tick(1);

  assert.deepEqual(await outcomes, [
    { name: 'hangs', status: 'timeout', detail: 'timeout after 8000ms' },
    { name: 'ends', status: 'ok' },
    { name: 'throws', status: 'failed', detail: 'disk full' },
    { name: 'rejects', status: 'failed', detail: 'no network' },
  ]);
  assert.deepEqual(events, ['ends', 'exit']);
  assert.equal(coordinator.exitCallCount, 1);
});
