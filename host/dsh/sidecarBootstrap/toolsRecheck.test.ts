import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestSession, MINUTE } from '../gatewaySession/testSession.ts';
import type { PcConfigRefreshOutcome } from '../pcEffectiveConfig.ts';
import { createToolsRecheck } from './toolsRecheck.ts';

const logger = { info() {}, warn() {} };

/** A signed-in user's engine, started while the backend told nothing of his tools. */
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
  for (let attempt = 0; attempt < 3; attempt += 1) await recheck.refreshTools(logger);
  await testSession.signIn('anna');
  recheck.handleEngineStart();
  testSession.takeEvents();
  return { ...testSession, backend, recheck, refreshes: () => refreshes };
}

test('tools that the backend tells of late reach the engine between turns, with its credential', async () => {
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
  assert.equal(refreshes(), 6);
});

test('an engine that needs no restart gets none', async () => {
  const unchangedTools = await startWithoutTools();
  unchangedTools.backend.outcome = 'applied-fresh';
  await unchangedTools.clock.advance(5 * MINUTE);
  assert.deepEqual(unchangedTools.takeEvents(), []);

  const { session, clock, backend, recheck, takeEvents, refreshes } = await startWithoutTools();
  session.noteObservedActiveTurns(1);
  Object.assign(backend, { outcome: 'applied-fresh', tools: 'workspace legal' });
  await clock.advance(5 * MINUTE);
  // Somebody else has restarted it meanwhile.
  recheck.handleEngineStart();
  session.noteObservedActiveTurns(0);
  await clock.advance(0);
  assert.deepEqual(takeEvents(), []);

  backend.outcome = 'applied-fallback';
  await recheck.refreshTools(logger);
  recheck.stop();
  await clock.advance(5 * MINUTE);
  assert.equal(refreshes(), 5);
});
