/*
 * Checks that `withTargetLock` queues operations by path, and that `writeFileAtomically` cleans up
 * when its last check refuses. The queue lives in `targetLocks` of the context, so calls must
 * share one context to wait for each other.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../common/testFolder.ts';
import { writeFileAtomically } from '../atomicWrite.ts';
import { testKeyProtector } from '../testStore.ts';
import { StoreContext } from './context.ts';
import { storeError } from './errors.ts';
import { withTargetLock } from './targetLock.ts';

test('writes to the same path run one after another, and each sees the result of the one before', async (t) => {
  const folder = temporaryFolder(t);
  const context = new StoreContext({ baseDir: folder, keyProtector: testKeyProtector });
  const target = path.join(folder, 'a.txt');
  const create = (content: string) =>
    withTargetLock(context, target, () => {
      // Check and write happen in one synchronous operation. If they ran side by side, all three
      // calls could find the path free.
      if (existsSync(target)) throw storeError('VERSION_CONFLICT');
      writeFileAtomically(target, content);
      return content;
    });
  // All three are queued before the first one runs. The second one's failure doesn't keep the
  // third from its turn.
  const outcomes = await Promise.allSettled([create('first'), create('second'), create('third')]);
  assert.deepEqual(
    outcomes.map((outcome) => (outcome.status === 'fulfilled' ? outcome.value : outcome.reason.message)),
    ['first', 'VERSION_CONFLICT', 'VERSION_CONFLICT'],
  );
  assert.equal(readFileSync(target, 'utf8'), 'first');
  // The last operation in the queue removes the path's entry, so the map doesn't grow with each
  // path written.
  assert.equal(context.targetLocks.size, 0);
});

test('an async operation is a type error, but the next write would still wait for its end', async (t) => {
  const context = new StoreContext({ baseDir: temporaryFolder(t), keyProtector: testKeyProtector });
  const steps: string[] = [];
  // @ts-expect-error: while it waits, writes to other paths could change what it has checked.
  const waiting = withTargetLock(context, 'a', async () => {
    steps.push('first begins');
    // Gives the operation on `b` time to finish while `a` is still held.
    await new Promise(setImmediate);
    steps.push('first ends');
    throw new Error('lost');
  });
  const next = withTargetLock(context, 'a', () => steps.push('second'));
  await withTargetLock(context, 'b', () => steps.push('another path'));
  await assert.rejects(waiting, /lost/);
  await next;
  // `second` runs although the operation before it failed, because the queue waits for an end of
  // either kind.
  assert.deepEqual(steps, ['first begins', 'another path', 'first ends', 'second']);
});

test('if the last check refuses a write, the old file stays and no temporary file is left', (t) => {
  const folder = temporaryFolder(t);
  const target = path.join(folder, 'a.txt');
  writeFileSync(target, 'old');
  const lastCheck = () => {
    // At this moment the new content lies in a temporary file beside the old one, hence two
    // entries.
    assert.equal(readdirSync(folder).length, 2);
    throw storeError('VERSION_CONFLICT');
  };
  assert.throws(() => writeFileAtomically(target, 'new', { lastCheck }), { message: 'VERSION_CONFLICT' });
  assert.equal(readFileSync(target, 'utf8'), 'old');
  assert.deepEqual(readdirSync(folder), ['a.txt']);
});
