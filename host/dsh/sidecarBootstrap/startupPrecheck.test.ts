/*
 * Runs the startup check against fake versions of the engine's manager, the session and the
 * backend, and compares its findings for a table of situations. `runPrecheck` turns one situation
 * into those fakes, moves a test clock far enough for the polls and pauses to finish, and adds the
 * number of retries, the number of probes and the elapsed seconds to the result. A situation names
 * only what differs from the defaults: an engine that is ready, a user who is signed in and a
 * backend that answers with 503.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestClock } from '../../common/testClock.ts';
import type { GatewayBootstrapOutcome } from '../gatewaySession/index.ts';
import type { SidecarState } from '../sidecarManager.ts';
import { runDshStartupPrecheck } from './startupPrecheck.ts';

interface Situation {
  readonly waiting?: boolean;
  readonly status?: SidecarState;
  readonly signedIn?: boolean;
  readonly canStartNewTurn?: boolean;
  readonly bootstrap?: 'auth-required' | 'gateway-unreachable' | 'ok';
  /** The HTTP status of each answer. When the list is used up, the backend can't be reached. */
  readonly answers?: readonly number[];
  readonly budgetMs?: number;
}

async function runPrecheck(situation: Situation) {
  const { waiting = false, status = 'ready', signedIn = true, canStartNewTurn = true } = situation;
  // Copied because `shift` below empties the list, and the situation is printed if the assertion
  // fails.
  const answers = [...(situation.answers ?? [503])];
  const clock = createTestClock();
  const callCounts = { retries: 0, probes: 0 };
  const startedAt = clock.now();
  const precheck = runDshStartupPrecheck({
    manager: {
      health: () => ({ status, protocolVersion: 0 }),
      async retry() {
        callCounts.retries += 1;
      },
    },
    session: {
      currentVoktTokenSnapshot: () => (signedIn ? 'token' : null),
      canStartNewTurn: () => canStartNewTurn,
      bootstrap: async () =>
        (situation.bootstrap === 'ok'
          ? { ok: true }
          : { ok: false, failure: { kind: situation.bootstrap } }) as GatewayBootstrapOutcome,
    },
    baseUrl: 'http://backend.example',
    budgetMs: situation.budgetMs ?? 60_000,
    log() {},
    waitingForCredentialStart: () => waiting,
    clock,
    fetchFn: async () => {
      callCounts.probes += 1;
      const answer = answers.shift();
      if (answer === undefined) throw new TypeError('fetch failed');
      // The status doesn't matter to the check: the default 503 still counts as a backend that can
      // be reached.
      return new Response('', { status: answer });
    },
  }).then((result) => ({ ...result, ...callCounts, seconds: (clock.now() - startedAt) / 1_000 }));
  // The time must move before the result is awaited, because the pauses end only when this clock
  // advances. The elapsed seconds are taken when the check finishes, so they don't include the
  // rest of these ten minutes.
  await clock.advance(10 * 60_000);
  return precheck;
}

test("the check reports why the user can't ask questions, and starts a failed engine again once", async () => {
  // Some rows fix an order of precedence. A deferred start hides the degraded state, so there is
  // no retry, and a rejected sign-in is reported even if the backend can't be reached either. With
  // a budget of 0 the engine is never polled, yet the backend is still probed once. Three failed
  // probes take 9 seconds, because a pause of 3 seconds follows each.
  for (const [situation, expected] of [
    [{}, { scenario: null, credentialState: 'ok', retries: 0, probes: 1, seconds: 0 }],
    [{ signedIn: false }, { scenario: null, credentialState: 'absent' }],
    [
      { waiting: true, status: 'degraded' },
      { scenario: 'waiting-credential', retries: 0, seconds: 60 },
    ],
    [{ status: 'degraded' }, { scenario: 'runtime-down', sidecarReady: false, retries: 1, seconds: 60 }],
    [
      { status: 'crashed', budgetMs: 0 },
      { scenario: 'runtime-down', retries: 0, probes: 1 },
    ],
    [
      { answers: [], budgetMs: 0 },
      { scenario: 'network', probes: 1, seconds: 0 },
    ],
    [{ answers: [] }, { scenario: 'network', backendReachable: false, probes: 3, seconds: 9 }],
    [
      { canStartNewTurn: false, bootstrap: 'ok' },
      { scenario: null, credentialState: 'ok' },
    ],
    [
      { canStartNewTurn: false, bootstrap: 'auth-required', answers: [] },
      { scenario: 'auth-expired', credentialState: 'auth-rejected' },
    ],
    [
      { canStartNewTurn: false, bootstrap: 'gateway-unreachable' },
      { scenario: 'starting', credentialState: 'unreachable' },
    ],
  ] as [Situation, object][]) {
    const found = await runPrecheck(situation);
    // Compares only the keys that the row lists. The situation is the message, so a failure shows
    // which row it was.
    assert.partialDeepStrictEqual(found, expected, JSON.stringify(situation));
  }
});
