/*
 * Checks the registry's limit per turn, its separation of turns and its removal of old entries.
 * Each test builds its own registry on a clock that moves only when the test changes it, so expiry
 * can be checked to the millisecond. Tasks are registered and ended through the registry, and the
 * gate's reason shows what the turn may do next.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createCloudDelegateTaskRegistry } from './taskRegistry.ts';

const REVIEW = 'legal.contract.review';

/**
 * Ids count up (`t1`, `c1`, `r1`), so calls differ unless a test passes its own `callId`.
 */
function createRegistry() {
  const clock = { now: 1_000 };
  const registry = createCloudDelegateTaskRegistry({ now: () => clock.now });
  let count = 0;
  const register = (given: object = {}) => {
    count += 1;
    const ids = { taskId: `t${count}`, callId: `c${count}`, requestId: `r${count}` };
    return registry.register({
      sessionId: 's',
      capabilityId: REVIEW,
      registeredAt: clock.now,
      ...ids,
      ...given,
    }).entry;
  };
  return { registry, clock, register, gate: () => registry.delegationGate('s', REVIEW).reason };
}

test('a turn may request a capability once, and once more if the first task failed or was cancelled', () => {
  for (const [end, retry] of [
    ['failed', 'retry-after-failure'],
    ['cancelled', 'after-cancelled'],
  ] as const) {
    const { registry, register, gate } = createRegistry();
    const reasons = [gate()];
    const first = register();
    reasons.push(gate());
    registry.markTerminal(first.taskId, end);
    // The first end wins. If this second one counted, the next reason would be 'blocked-terminal'.
    registry.markTerminal(first.taskId, 'completed');
    reasons.push(gate());
    registry.markTerminal(register().taskId, end);
    reasons.push(gate());
    assert.deepEqual(reasons, ['first-attempt', 'blocked-in-flight', retry, 'blocked-retry-exhausted']);
  }
  const { registry, register, gate } = createRegistry();
  registry.markTerminal(register().taskId, 'partial');
  assert.equal(gate(), 'blocked-terminal');
});

test('the end of a task doesn’t change the limits of a later turn', () => {
  const { registry, register, gate } = createRegistry();
  const old = register();
  const uncounted = register({ countTowardsGate: false });
  // Both tasks have ended no attempt yet, but only the first was counted, so one record is
  // removed.
  assert.equal(registry.clearTurnTerminal('s'), 1);
  assert.equal(gate(), 'first-attempt');
  register();
  // The old task still holds its removed record, and the uncounted one holds none, so neither end
  // reaches the new turn's running attempt.
  for (const { taskId } of [old, uncounted]) registry.markTerminal(taskId, 'completed');
  assert.equal(gate(), 'blocked-in-flight');
  assert.equal(registry.activeBySession('s').length, 1);
});

test('a repeated call gets the same entry, which is deleted 15 minutes after the end of its task', () => {
  const { registry, register, clock } = createRegistry();
  const first = register({ callId: 'same' });
  assert.equal(register({ callId: 'same' }), first);
  clock.now += 60_000;
  registry.markTerminal(first.taskId, 'failed');
  // The task ended at 61,000. At 960,999 the cutoff is 60,999, so the entry stays; one millisecond
  // later it is reached.
  clock.now += 15 * 60_000 - 1;
  // Registering is what removes expired entries; `find` only looks them up.
  register();
  assert.equal(registry.find('s', 'same'), first);
  clock.now += 1;
  register();
  assert.equal(registry.find('s', 'same'), null);
  assert.equal(registry.findByTaskId(first.taskId), null);
  // The two later calls remain. The repeated call never stored an entry of its own.
  assert.equal(registry.clearSession('s'), 2);
});
