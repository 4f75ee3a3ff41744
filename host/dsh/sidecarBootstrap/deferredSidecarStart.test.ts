import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestClock } from '../../common/testClock.ts';
import type { SidecarState } from '../sidecarManager.ts';
import { createDeferredSidecarStartController } from './deferredSidecarStart.ts';

/** The controller over an engine that only counts its starts; the configuration is fetched as the list says. */
function controllerOf(...fetched: boolean[]) {
  const clock = createTestClock();
  const engine = { currentState: 'stopped' as SidecarState, starts: [] as number[] };
  const began = clock.now();
  let fetches = 0;
  const controller = createDeferredSidecarStartController({
    getManager: () => ({
      get currentState() {
        return engine.currentState;
      },
      async start() {
        engine.starts.push(clock.now() - began);
        engine.currentState = 'ready';
      },
    }),
    logger: { info() {}, warn() {}, error() {} },
    async applyPcEffectiveConfigGate() {
      fetches += 1;
      return fetched.shift() ?? false;
    },
    clock,
  });
  return { controller, clock, engine, fetches: () => fetches };
}

test('the first start waits for the credential and the tools, and for the tools not for ever', async () => {
  const prompt = controllerOf(true);
  await prompt.clock.advance(60_000);
  assert.deepEqual([prompt.fetches(), prompt.engine.starts], [0, []]);
  assert.ok(prompt.controller.isWaitingForCredentialStart());
  assert.equal(prompt.controller.notifyCredentialAvailable(), true);
  assert.equal(prompt.controller.notifyCredentialAvailable(), false);
  await prompt.clock.advance(0);
  assert.deepEqual([prompt.fetches(), prompt.engine.starts], [1, [60_000]]);
  assert.ok(!prompt.controller.isWaitingForCredentialStart());
  assert.equal(prompt.controller.notifyCredentialAvailable(), false);

  const refused = controllerOf();
  refused.controller.notifyCredentialAvailable();
  await refused.clock.advance(60_000);
  assert.deepEqual([refused.fetches(), refused.engine.starts], [3, [6_000]]);
});

test('a credential that is gone takes its first start with it', async () => {
  const { controller, clock, engine } = controllerOf(false, true);
  controller.notifyCredentialAvailable();
  await clock.advance(1_000);
  controller.reset();
  assert.equal(controller.notifyCredentialAvailable(), true);
  await clock.advance(60_000);
  assert.deepEqual(engine.starts, [1_000]);

  controller.reset();
  await clock.advance(60_000);
  assert.equal(engine.starts.length, 1);
});

test('an engine that runs already needs no first start', async () => {
  const { controller, clock, engine } = controllerOf(true);
  engine.currentState = 'starting';
  assert.equal(controller.notifyCredentialAvailable(), false);
  await clock.advance(60_000);
  engine.currentState = 'stopped';
  assert.equal(controller.notifyPcEffectiveConfigApplied(), false);
  assert.deepEqual(engine.starts, []);
});
