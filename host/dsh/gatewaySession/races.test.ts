/*
 * Plays out situations in which two pieces of session work overlap, and checks what the simulated
 * gateway and engine saw. Each table entry drives a fresh test session: it keeps one step waiting
 * with `hold`, lets something else happen meanwhile, and then releases the step.
 * `clock.advance(0)` between two actions lets work that is already due get as far as it can, which
 * fixes the order of the overlap. The loop at the end lets the remaining work finish and then
 * compares the event log, the session's credential and the engine's token.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestSession, HOUR, MINUTE, tokenOf } from './testSession.ts';

/** A credential lasts two hours and is renewed in its last half hour. */
const RENEWAL_DUE_MS = 90 * MINUTE + 1;

type TestSession = ReturnType<typeof createTestSession>;

interface Race {
  readonly name: string;
  run(testSession: TestSession): Promise<unknown>;
  /** The credential that both the session and the engine have at the end, or null. */
  readonly heldCredential: string | null;
  /**
   * The complete log in order, so an extra request, a second restart or a swapped pair also fails
   * the test. `run` must not call `takeEvents`, because that would remove events from this
   * comparison.
   */
  readonly events: readonly string[];
}

/**
 * Credentials are numbered in the order in which the gateway answers, not in which they were
 * requested. An issue request that is held can therefore get c2 although it was sent first.
 */
const RACES: readonly Race[] = [
  {
    name: 'two sign-ins at the same time restart the engine only once',
    async run({ signIn, engine, clock }) {
      // A running engine makes `deferredSidecarStart` return false, so c1 can only reach it by a
      // restart.
      engine.running = true;
      const bothSignIns = [signIn('anna'), signIn('anna')];
      await clock.advance(0);
      // Both succeed although c2 is revoked, because the second sign-in ends up with c1 as well.
      assert.deepEqual(
        (await Promise.all(bothSignIns)).map(({ ok }) => ok),
        [true, true],
      );
    },
    heldCredential: 'c1',
    events: [
      'issue morvelin-desktop for anna',
      'issue morvelin-desktop for anna',
      'revoke c2 for anna',
      'restart with c1',
    ],
  },
  {
    name: 'a credential that arrives after another user has signed in is revoked and not used',
    async run({ signIn, hold, clock }) {
      // Only the first issue request to arrive is held. Anna's must reach the gateway before Bruno
      // signs in, or his request could be the one that waits.
      const answerAnna = hold('issue');
      const anna = signIn('anna');
      await clock.advance(0);
      const bruno = signIn('bruno');
      await clock.advance(0);
      // Bruno's credential has already been issued as c1, so Anna's late answer becomes c2. No
      // revocation precedes "engine stopped", since she had no credential yet when her session
      // ended.
      answerAnna();
      assert.equal((await bruno).ok, true);
      const failure = {
        kind: 'internal-error',
        message: 'gateway bootstrap internal error',
        retryable: false,
      };
      assert.deepEqual(await anna, { ok: false, failure });
    },
    heldCredential: 'c1',
    events: [
      'issue morvelin-desktop for anna',
      'engine stopped',
      'issue morvelin-desktop for bruno',
      'start with c1',
      'revoke c2 for anna',
    ],
  },
  {
    name: 'a sign-out while the credential is being replaced revokes the old and the new credential',
    async run({ session, signIn, gateway, hold, clock }) {
      await signIn('anna');
      // A 409 refuses the renewal, which makes the session request a replacement. That request is
      // the one held by the next line.
      gateway.statuses.renew.push(409);
      const answer = hold('issue');
      await clock.advance(RENEWAL_DUE_MS);
      // Not awaited yet: the call replaces the session record synchronously, so the answer
      // released next already meets a signed-out session.
      const signedOut = session.revokeForLogout();
      answer();
      await signedOut;
      // Gives leftover timers the time to fire. A renewal or an engine start after the sign-out
      // would appear in the events.
      await clock.advance(HOUR);
      assert.equal(session.currentVoktTokenSnapshot(), null);
    },
    heldCredential: null,
    events: [
      'issue morvelin-desktop for anna',
      'start with c1',
      'renew c1 for anna',
      'issue morvelin-desktop for anna',
      'revoke c1 for anna',
      'engine stopped',
      'revoke c2 for anna',
    ],
  },
  {
    name: "if the engine lacks the credential, a successful renewal doesn't hide that",
    async run({ session, signIn, engine, hold, clock }) {
      await signIn('anna');
      const renewed = hold('renew');
      await clock.advance(RENEWAL_DUE_MS);
      // The engine still runs but has lost its token, so the next sign-in has to restart it. As it
      // is broken, that restart delivers nothing and the sign-in fails.
      engine.token = null;
      engine.broken = true;
      assert.equal((await signIn('anna')).ok, false);
      renewed();
      await clock.advance(0);
      // The renewal has succeeded by now, but `deliveryBlocked` is still set, so the state has to
      // stay degraded instead of becoming active.
      assert.deepEqual(session.health(), { status: 'degraded', detail: 'sidecar-delivery-failed' });
      assert.equal(session.canStartNewTurn(), false);
      engine.broken = false;
      // This start doesn't come from the session. The engine must have c1 before the session is
      // told that it is ready.
      engine.launch('self-heal');
      session.handleSidecarReady();
      assert.deepEqual(session.health(), { status: 'active' });
    },
    heldCredential: 'c1',
    events: [
      'issue morvelin-desktop for anna',
      'start with c1',
      'renew c1 for anna',
      'restart with nothing',
      'self-heal with c1',
    ],
  },
  {
    name: "a sign-in waits until the previous user's engine has stopped",
    async run({ session, signIn, hold, clock }) {
      await signIn('anna');
      const stopped = hold('stop');
      // Signs Anna out at once, while stopping the engine is still held. That is why the
      // credential is already null below, although the engine hasn't stopped.
      const ended = session.endSessionOfOtherUser(tokenOf('bruno'));
      const bruno = signIn('bruno');
      await clock.advance(0);
      assert.equal(session.currentCredentialToken(), null);
      stopped();
      await ended;
      assert.equal((await bruno).ok, true);
    },
    heldCredential: 'c2',
    events: [
      'issue morvelin-desktop for anna',
      'start with c1',
      'revoke c1 for anna',
      'engine stopped',
      'issue morvelin-desktop for bruno',
      'start with c2',
    ],
  },
  {
    name: 'a sign-in while the engine restarts for a new credential causes no second restart',
    async run({ session, signIn, gateway, hold, clock }) {
      await signIn('anna');
      gateway.statuses.renew.push(409);
      // Holds the restart that follows the refused renewal, so that the second sign-in arrives
      // while the engine is down and c2 is already issued.
      const restarted = hold('restart');
      await clock.advance(RENEWAL_DUE_MS);
      assert.equal(session.canStartNewTurn(), false);
      const second = signIn('anna');
      await clock.advance(0);
      restarted();
      assert.equal((await second).ok, true);
      assert.equal(session.canStartNewTurn(), true);
    },
    heldCredential: 'c2',
    events: [
      'issue morvelin-desktop for anna',
      'start with c1',
      'renew c1 for anna',
      'issue morvelin-desktop for anna',
      'restart with c2',
      'revoke c1 for anna',
    ],
  },
  {
    name: 'if new tools and a new credential both need a restart, the engine restarts only once',
    async run({ session, signIn, gateway, hold, clock }) {
      await signIn('anna');
      // A running turn delays the restart for c2, so the tool change requested below meets a
      // restart that is still waiting.
      session.noteObservedActiveTurns(1);
      gateway.statuses.renew.push(409);
      await clock.advance(RENEWAL_DUE_MS);
      // Not awaited, because the restart can't happen before the turn count drops to 0 further
      // down.
      void session.restartSidecarWhenIdle(() => true);
      const restarted = hold('restart');
      session.noteObservedActiveTurns(0);
      await clock.advance(0);
      assert.equal(session.canStartNewTurn(), false);
      restarted();
      await clock.advance(0);
      assert.equal(session.canStartNewTurn(), true);
    },
    heldCredential: 'c2',
    events: [
      'issue morvelin-desktop for anna',
      'start with c1',
      'renew c1 for anna',
      'issue morvelin-desktop for anna',
      'restart with c2',
      'revoke c1 for anna',
    ],
  },
  {
    name: "a turn that starts while another model is being requested isn't cut off",
    async run({ session, signIn, hold, clock }) {
      await signIn('anna');
      const answer = hold('issue');
      const further = signIn('anna', { modelAliases: ['small'] });
      await clock.advance(0);
      // The turn starts after the request was sent but before it is answered. Switching to c2
      // would need a restart and cut the turn off, so c2 is revoked and c1 stays.
      session.noteObservedActiveTurns(1);
      answer();
      assert.equal((await further).ok, true);
      assert.equal(session.currentCredentialToken()?.endsWith('c1'), true);
      // Now that the engine is idle, the remembered model is requested together with the default
      // one. This happens during the final `clock.advance(0)` of the test loop.
      session.noteObservedActiveTurns(0);
    },
    heldCredential: 'c3',
    events: [
      'issue morvelin-desktop for anna',
      'start with c1',
      'issue morvelin-desktop for anna',
      'revoke c2 for anna',
      'issue morvelin-desktop for anna with hollarvine-default+small',
      'restart with c3',
      'revoke c1 for anna',
    ],
  },
  {
    name: 'a sign-in while an expired credential is being replaced causes no second restart',
    async run({ signIn, hold, clock }) {
      await signIn('anna');
      clock.jump(9 * HOUR);
      // Stops one millisecond before the first pending timer. The sign-in is then called just
      // ahead of it, and `advance(1)` fires the timer, so both request a credential. The one that
      // arrives second, c3, is revoked.
      await clock.advance(clock.pending()[0] - 1);
      const answer = hold('issue');
      const second = signIn('anna');
      await clock.advance(1);
      answer();
      assert.equal((await second).ok, true);
    },
    heldCredential: 'c2',
    events: [
      'issue morvelin-desktop for anna',
      'start with c1',
      'issue morvelin-desktop for anna',
      'issue morvelin-desktop for anna',
      'restart with c2',
      'revoke c1 for anna',
      'revoke c3 for anna',
    ],
  },
  {
    name: 'if the application quits during a sign-in, the new credential is revoked and not used',
    async run({ session, signIn, hold, clock }) {
      const answer = hold('issue');
      const anna = signIn('anna');
      await clock.advance(0);
      session.dispose();
      // There is no credential to revoke yet, so this sends nothing. The only revocation in the
      // events is that of c1, once its answer arrives.
      await session.revokeForSidecarStop();
      answer();
      assert.equal((await anna).ok, false);
      // A sign-in after `dispose` fails without a request: the events contain a single issue.
      assert.equal((await signIn('anna')).ok, false);
    },
    heldCredential: null,
    events: ['issue morvelin-desktop for anna', 'revoke c1 for anna'],
  },
];

for (const { name, run, heldCredential, events } of RACES) {
  test(name, async () => {
    const testSession = createTestSession();
    await run(testSession);
    // Finishes work that `run` didn't wait for, such as revoking the old credential after a
    // restart.
    await testSession.clock.advance(0);
    const token = testSession.session.currentCredentialToken();
    assert.deepEqual(testSession.takeEvents(), events);
    // Removes everything up to the last underscore, which leaves the short name, such as c1. A
    // missing token becomes null.
    assert.equal(token?.replace(/^.*_/, '') ?? null, heldCredential);
    // Session and engine must agree in each race; after a sign-out both are null.
    assert.equal(testSession.engine.token, token);
  });
}
