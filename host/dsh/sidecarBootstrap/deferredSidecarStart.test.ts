/*
 * Exercises the controller for the engine's first start against a fake engine and a clock that
 * moves only when the test advances it. `createController` feeds one scripted result to each
 * attempt to load the configuration and records the clock time of each start. The tests then call
 * the controller's notifications in different orders and compare the start times and return
 * values. No real process, backend or waiting is involved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestClock } from '../../common/testClock.ts';
import type { SidecarState } from '../sidecarManager.ts';
import { createDeferredSidecarStartController } from './deferredSidecarStart.ts';

/**
 * Creates a controller with a fake engine that only records when it is started. `fetchResults` says for each attempt to
 * load the configuration whether it succeeds.
 */
function createController(...fetchResults: boolean[]) {
  const clock = createTestClock();
  const engine = { currentState: 'stopped' as SidecarState, starts: [] as number[] };
  const startedAt = clock.now();
  let fetchCount = 0;
  const controller = createDeferredSidecarStartController({
    getManager: () => ({
      get currentState() {
        return engine.currentState;
      },
      async start() {
        // Stores the time since the controller was created, so `[6_000]` means one start after six
        // seconds.
        engine.starts.push(clock.now() - startedAt);
        engine.currentState = 'ready';
      },
    }),
    logger: { info() {}, warn() {}, error() {} },
    async applyPcEffectiveConfigGate() {
      fetchCount += 1;
      // Once the scripted results are used up, loading fails, so `createController()` without
      // arguments fails at each attempt.
      return fetchResults.shift() ?? false;
    },
    clock,
  });
  return { controller, clock, engine, fetches: () => fetchCount };
}

test('the engine starts once it has a credential and the tool configuration has loaded, or has failed to load three times', async () => {
  const immediate = createController(true);
  await immediate.clock.advance(60_000);
  assert.deepEqual([immediate.fetches(), immediate.engine.starts], [0, []]);
  assert.ok(immediate.controller.isWaitingForCredentialStart());
  assert.equal(immediate.controller.notifyCredentialAvailable(), true);
  assert.equal(immediate.controller.notifyCredentialAvailable(), false);
  // Moves no time, but lets the pending promises finish, because the start happens only after the
  // configuration has loaded asynchronously.
  await immediate.clock.advance(0);
  assert.deepEqual([immediate.fetches(), immediate.engine.starts], [1, [60_000]]);
  assert.ok(!immediate.controller.isWaitingForCredentialStart());
  assert.equal(immediate.controller.notifyCredentialAvailable(), false);

  const refused = createController();
  refused.controller.notifyCredentialAvailable();
  await refused.clock.advance(60_000);
  // Attempts run at 0, 3,000 and 6,000 ms. The third failure starts the engine at once, without
  // another pause.
  assert.deepEqual([refused.fetches(), refused.engine.starts], [3, [6_000]]);
});

test('a reset cancels the first start until there is a new credential', async () => {
  const { controller, clock, engine } = createController(false, true);
  controller.notifyCredentialAvailable();
  await clock.advance(1_000);
  // The first attempt has failed and its loop is pausing until 3,000 ms. After the reset it
  // belongs to an old epoch, so it ends without a start when it wakes.
  controller.reset();
  assert.equal(controller.notifyCredentialAvailable(), true);
  await clock.advance(60_000);
  assert.deepEqual(engine.starts, [1_000]);

  controller.reset();
  await clock.advance(60_000);
  assert.equal(engine.starts.length, 1);
});

test("an engine that is already running isn't started again", async () => {
  const { controller, clock, engine } = createController(true);
  engine.currentState = 'starting';
  assert.equal(controller.notifyCredentialAvailable(), false);
  await clock.advance(60_000);
  // The deferred start was already used up while the engine was active, so a later stop doesn't
  // trigger it.
  engine.currentState = 'stopped';
  assert.equal(controller.notifyPcEffectiveConfigApplied(), false);
  assert.deepEqual(engine.starts, []);
});
