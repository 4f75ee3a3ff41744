/*
 * Checks, on a test clock, when a late tool configuration restarts the engine and when it doesn't.
 * Each scenario begins in `startWithoutTools`, which connects the recheck to a test session and to
 * a `backend` object that the test changes later. The tests then advance the clock, change the
 * number of running turns, and compare the refresh count and the recorded session events.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestSession, MINUTE } from '../gatewaySession/testSession.ts';
import type { PcConfigRefreshOutcome } from '../pcEffectiveConfig.ts';
import { createToolsRecheck } from './toolsRecheck.ts';

const logger = { info() {}, warn() {} };

/** Starts the engine of a signed-in user while the backend doesn't say which tools he has. */
async function startWithoutTools() {
  const testSession = createTestSession();
  const backend = { outcome: 'applied-fallback' as PcConfigRefreshOutcome, tools: 'workspace' };
  let refreshes = 0;
  const recheck = createToolsRecheck({
    async refresh() {
      refreshes += 1;
      return backend.outcome;
    },
    enabledTools: () => backend.tools,
    restartWhenIdle: (isStillWanted) => testSession.session.restartSidecarWhenIdle(isStillWanted),
    clock: testSession.clock,
  });
  // Each refresh replaces the timer of the previous one, so three quick calls leave a single
  // timer. After ten minutes the first test therefore counts 3 + 2 = 5 refreshes.
  for (let attempt = 0; attempt < 3; attempt += 1) await recheck.refreshToolConfig(logger);
  await testSession.signIn('anna');
  recheck.handleEngineStart();
  testSession.takeEvents();
  return { ...testSession, backend, recheck, refreshes: () => refreshes };
}

test('if the tool configuration is loaded late, the engine restarts after the running turn with the same credential', async () => {
  const { session, clock, backend, takeEvents, refreshes } = await startWithoutTools();
  await clock.advance(10 * MINUTE);
  assert.equal(refreshes(), 5);
  assert.deepEqual(takeEvents(), []);
  session.noteObservedActiveTurns(1);
  Object.assign(backend, { outcome: 'applied-fresh', tools: 'workspace legal' });
  await clock.advance(5 * MINUTE);
  assert.deepEqual(takeEvents(), []);
  session.noteObservedActiveTurns(0);
  await clock.advance(0);
  assert.deepEqual(takeEvents(), ['restart with c1']);
  await clock.advance(30 * MINUTE);
  // The sixth refresh was answered with 'applied-fresh', which sets no new timer, so the count no
  // longer grows.
  assert.equal(refreshes(), 6);
});

test("the engine isn't restarted if it already has the right tools", async () => {
  const unchangedTools = await startWithoutTools();
  unchangedTools.backend.outcome = 'applied-fresh';
  await unchangedTools.clock.advance(5 * MINUTE);
  assert.deepEqual(unchangedTools.takeEvents(), []);

  const { session, clock, backend, recheck, takeEvents, refreshes } = await startWithoutTools();
  session.noteObservedActiveTurns(1);
  Object.assign(backend, { outcome: 'applied-fresh', tools: 'workspace legal' });
  await clock.advance(5 * MINUTE);
  // The engine has meanwhile been restarted for another reason.
  recheck.handleEngineStart();
  // The start above recorded 'workspace legal' as the engine's tools. The waiting restart asks
  // again when the turn ends, finds no difference and is dropped.
  session.noteObservedActiveTurns(0);
  await clock.advance(0);
  assert.deepEqual(takeEvents(), []);

  backend.outcome = 'applied-fallback';
  await recheck.refreshToolConfig(logger);
  recheck.stop();
  await clock.advance(5 * MINUTE);
  assert.equal(refreshes(), 5);
});
