/*
 * Runs a gateway session against a test gateway, a test engine and a clock that the tests move by
 * hand, and checks how the session keeps its credential usable. A test signs in, moves the clock
 * or scripts the gateway's next answers, and then compares the recorded events with the expected
 * ones. Taking the events also empties the record, so each comparison covers just the time since
 * the previous one. The order within a replacement matters: issue the new credential, restart the
 * engine with it, then revoke the old one. Advancing by 0 lets work that is already due finish
 * without moving time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestSession, HOUR, MINUTE } from './testSession.ts';

/**
 * The credentials here last two hours unless a test shortens them. Renewal starts in the last half
 * hour, so nothing happens at exactly 90 minutes, and the first renewal comes one millisecond
 * later.
 */
const RENEWAL_DUE_MS = 90 * MINUTE + 1;

/**
 * Checks the sign-in here, so that a broken setup fails at once and not as a puzzling event list
 * later. It also drops the events of the sign-in, so a test sees just what follows.
 */
async function createSignedInSession(overrides = {}) {
  const testSession = createTestSession(overrides);
  assert.equal((await testSession.signIn('anna')).ok, true);
  testSession.takeEvents();
  return testSession;
}

test('a credential is renewed in its last half hour, and replaced when it has lasted almost twelve hours', async () => {
  const { session, clock, takeEvents } = await createSignedInSession();
  await clock.advance(RENEWAL_DUE_MS - 1);
  assert.deepEqual(takeEvents(), []);
  await clock.advance(1);
  assert.deepEqual(takeEvents(), ['renew c1 for anna']);
  // No renewal extends a credential beyond twelve hours. So the credential is replaced after eleven and a half hours.
  await clock.advance(11.5 * HOUR - RENEWAL_DUE_MS);
  // The set ignores how many renewals took place. What counts is that nothing was issued,
  // restarted or revoked up to exactly eleven and a half hours.
  assert.deepEqual(new Set(takeEvents()), new Set(['renew c1 for anna']));
  assert.equal(session.currentCredentialToken()?.endsWith('c1'), true);
  await clock.advance(1);
  assert.deepEqual(takeEvents(), [
    'renew c1 for anna',
    'issue morvelin-desktop for anna',
    'restart with c2',
    'revoke c1 for anna',
  ]);
  assert.deepEqual(session.health(), { status: 'active' });
});

test('the engine restarts for a new credential only after the running turn and a queued turn have ended', async () => {
  const { session, gateway, clock, hold, takeEvents } = await createSignedInSession();
  // The next renewal is answered with 422, a refusal, so the session has to plan a replacement.
  // Renewals after it succeed again.
  gateway.statuses.renew.push(422);
  const prompt = session.trackInFlight();
  session.noteObservedActiveTurns(1);
  await clock.advance(RENEWAL_DUE_MS);
  // The queued prompt ends, but one turn is still observed. The replacement therefore stays
  // pending, and new turns may start because the old credential has half an hour left.
  prompt.release();
  await clock.advance(0);
  assert.deepEqual(takeEvents(), ['renew c1 for anna']);
  assert.deepEqual(session.health(), { status: 'reissue-pending' });
  assert.equal(session.canStartNewTurn(), true);

  // Keeps the gateway's answer back until `answer` is called, which opens a gap between asking for
  // the new credential and restarting.
  const answer = hold('issue');
  session.noteObservedActiveTurns(0);
  await clock.advance(0);
  assert.equal(session.canStartNewTurn(), false);
  // A turn appears while the credential is being issued. The session must look again after the
  // answer: restarting now would interrupt this turn, so c2 waits and turns are allowed meanwhile.
  session.noteObservedActiveTurns(1);
  answer();
  await clock.advance(0);
  assert.deepEqual(takeEvents(), ['issue morvelin-desktop for anna']);
  assert.equal(session.canStartNewTurn(), true);

  session.noteObservedActiveTurns(0);
  await clock.advance(0);
  assert.deepEqual(takeEvents(), ['restart with c2', 'revoke c1 for anna']);
  assert.equal(session.canStartNewTurn(), true);
});

const OUTAGES: readonly {
  name: string;
  /**
   * Each entry is the status of one renewal, in order. Once the list is used up, renewals succeed.
   */
  renewals: number[];
  lastsMs: number;
  expectedEvents: readonly string[];
}[] = [
  {
    name: 'after a short outage of the gateway, the credential is renewed',
    renewals: [0, 0, 0],
    lastsMs: 5 * MINUTE,
    expectedEvents: ['renew c1 for anna'],
  },
  {
    name: 'if the credential expires during an outage of the gateway, it is replaced afterwards',
    renewals: Array(9).fill(503),
    lastsMs: 35 * MINUTE,
    expectedEvents: ['issue morvelin-desktop for anna', 'restart with c2', 'revoke c1 for anna'],
  },
];

for (const { name, renewals, lastsMs, expectedEvents } of OUTAGES)
  test(name, async () => {
    const { session, gateway, clock, takeEvents } = await createSignedInSession();
    gateway.statuses.renew = [...renewals];
    // All three attempts of the first round fall within these two milliseconds, so the short
    // outage has used up its three failures by now.
    await clock.advance(RENEWAL_DUE_MS + 2);
    assert.deepEqual(takeEvents(), Array(3).fill('renew c1 for anna'));
    assert.deepEqual(session.health(), { status: 'degraded', detail: 'relogin-required' });
    // Failed renewals alone don't block turns: at 90 minutes the credential is still valid for
    // another 30.
    assert.equal(session.canStartNewTurn(), true);
    await clock.advance(lastsMs);
    // Compares just the last events, because the number of renewals before them isn't fixed here.
    // In the second case the clock reaches 90 + 35 = 125 minutes, which is past the expiry at 120,
    // so a replacement must come last.
    assert.deepEqual(takeEvents().slice(-expectedEvents.length), expectedEvents);
    assert.deepEqual(session.health(), { status: 'active' });
    assert.equal(session.canStartNewTurn(), true);
  });

test('if renewals have failed, the credential is replaced as soon as it expires', async () => {
  const { session, signIn, gateway, clock, takeEvents } = createTestSession();
  // Must be set before the sign-in, which issues the credential. Four minutes lie entirely within
  // the last half hour, so renewal is due at once, and its three attempts fail during the first
  // minute.
  gateway.issueLifetimeMs = 4 * MINUTE;
  gateway.statuses.renew = [0, 0, 0];
  await signIn('anna');
  await clock.advance(MINUTE);
  assert.equal(session.health().status, 'degraded');
  takeEvents();
  // One minute plus three reaches the expiry at four minutes exactly.
  await clock.advance(3 * MINUTE);
  assert.deepEqual(takeEvents(), [
    'issue morvelin-desktop for anna',
    'restart with c2',
    'revoke c1 for anna',
  ]);
  assert.equal(session.canStartNewTurn(), true);
});

test('if the gateway refuses the user, renewals stop and the credential expires', async () => {
  const { session, gateway, clock, takeEvents } = await createSignedInSession();
  gateway.statuses.renew = [401, 401, 401];
  // Ends at 150 minutes, half an hour after the expiry. Three events in total mean that neither
  // another renewal nor a new credential was requested after the three refusals.
  await clock.advance(RENEWAL_DUE_MS + HOUR);
  assert.equal(takeEvents().length, 3);
  assert.deepEqual(session.health(), { status: 'degraded', detail: 'relogin-required' });
  assert.equal(session.canStartNewTurn(), false);
});

test('a credential that expired while the computer slept is replaced within a minute', async () => {
  const { session, clock, takeEvents } = await createSignedInSession();
  // Five hours take the clock past the two-hour lifetime in one step. The minute that follows
  // gives the session time to notice.
  clock.jump(5 * HOUR);
  await clock.advance(MINUTE);
  assert.deepEqual(takeEvents(), [
    'issue morvelin-desktop for anna',
    'restart with c2',
    'revoke c1 for anna',
  ]);
  assert.equal(session.canStartNewTurn(), true);
});

test('a refused credential is renewed; if that fails, it is replaced when no turn is running', async () => {
  const { session, gateway, clock, takeEvents } = await createSignedInSession();
  await clock.advance(MINUTE);
  const current = `Bearer ${session.currentCredentialToken()}`;
  // None of these is the current header, so a late refusal of another credential must not trigger
  // a renewal. The last one has a single extra character, which shows that a matching beginning
  // isn't enough.
  for (const other of [undefined, 'Bearer an older one', `${current}1`])
    session.handleCredentialRefused(other);
  await clock.advance(0);
  assert.deepEqual(takeEvents(), []);

  // A running turn doesn't delay a renewal, because c1 stays the same and the engine needs no
  // restart. It does delay the replacement further down.
  session.noteObservedActiveTurns(1);
  session.handleCredentialRefused(current);
  await clock.advance(0);
  assert.deepEqual(takeEvents(), ['renew c1 for anna']);
  assert.deepEqual(session.health(), { status: 'active' });

  gateway.statuses.renew.push(422);
  // Three refusals in a row must share one renewal. A second one would appear as another event,
  // and it would succeed, because just one 422 is scripted.
  for (let call = 0; call < 3; call += 1) session.handleCredentialRefused(current);
  await clock.advance(0);
  assert.deepEqual(takeEvents(), ['renew c1 for anna']);
  session.noteObservedActiveTurns(0);
  await clock.advance(0);
  assert.deepEqual(takeEvents(), [
    'issue morvelin-desktop for anna',
    'restart with c2',
    'revoke c1 for anna',
  ]);
  assert.equal(session.canStartNewTurn(), true);
});

test('a refused credential is replaced only if the gateway also refuses to renew it', async () => {
  // With 401 twice, renewal and issue are both refused, and the user has to sign in again. A 404
  // leads to a new credential. 0 and 503 say nothing about the credential, so it is kept and the
  // scripted issue status goes unused.
  for (const [renewal, issue, status, canAsk] of [
    [401, 401, 'expired', false],
    [404, 200, 'active', true],
    [0, 200, 'active', true],
    [503, 200, 'active', true],
  ] as const) {
    const { session, gateway, clock, takeEvents, signIn } = await createSignedInSession();
    gateway.statuses.renew.push(renewal);
    gateway.statuses.issue.push(issue);
    session.handleCredentialRefused(`Bearer ${session.currentCredentialToken()}`);
    await clock.advance(0);
    const isRefused = renewal >= 400 && renewal < 500;
    assert.equal(takeEvents().includes('issue morvelin-desktop for anna'), isRefused, String(renewal));
    assert.equal(session.health().status, status);
    assert.equal(session.canStartNewTurn(), canAsk);
    if (canAsk) continue;
    assert.equal((await signIn('anna')).ok, true);
    assert.equal(session.canStartNewTurn(), true);
  }
});

test('an engine that keeps refusing the host is restarted at most every five minutes', async () => {
  const { session, clock, takeEvents } = await createSignedInSession();
  // The waits add up: the second refusal comes one second after the first restart, the third after
  // five minutes and one second. A restart is a single event, so the counts also show that no
  // credential is issued or revoked.
  for (const [waitMs, restarts] of [
    [0, 1],
    [1_000, 0],
    [5 * MINUTE, 1],
  ]) {
    await clock.advance(waitMs);
    session.handleSidecarRefusal();
    await clock.advance(0);
    assert.equal(takeEvents().length, restarts, String(waitMs));
  }
});

test('a credential lasts as long as the gateway says, even if the clock of this computer is wrong', async () => {
  for (const clockLeadMs of [5 * HOUR, -5 * HOUR])
    for (const correctedMs of [0, -4 * HOUR]) {
      const { session, signIn, gateway, clock, takeEvents } = createTestSession();
      gateway.clockLeadMs = clockLeadMs;
      await signIn('anna');
      takeEvents();
      await clock.advance(MINUTE / 2);
      clock.jump(correctedMs);
      // The lead is relative to this computer's clock, so it must change by the opposite amount to
      // leave the gateway's own time untouched. With a lead of 5 hours and a correction of -4, it
      // becomes 9.
      gateway.clockLeadMs -= correctedMs;
      await clock.advance(RENEWAL_DUE_MS - MINUTE / 2 - 1);
      assert.deepEqual(takeEvents(), []);
      assert.equal(session.canStartNewTurn(), true);
      gateway.statuses.renew = [401, 401, 401];
      // Brings the time since the sign-in to one millisecond under two hours, whatever the clocks
      // show. Turns must still be allowed here, and refused a minute later.
      await clock.advance(30 * MINUTE - 1);
      assert.equal(takeEvents().length, 3);
      assert.equal(session.canStartNewTurn(), true);
      await clock.advance(MINUTE);
      assert.equal(session.canStartNewTurn(), false);
    }
});

test('credentials with a very short lifetime are renewed with pauses in between', async () => {
  const { session, signIn, gateway, clock, takeEvents } = createTestSession();
  // Ten minutes are shorter than the half hour before expiry, so renewal is due again right after
  // each renewal. Twelve in an hour means one every five minutes; without a pause they would
  // follow each other endlessly.
  gateway.issueLifetimeMs = 10 * MINUTE;
  gateway.renewLifetimeMs = 10 * MINUTE;
  await signIn('anna');
  takeEvents();
  await clock.advance(HOUR);
  assert.deepEqual(takeEvents(), Array(12).fill('renew c1 for anna'));
  assert.equal(session.canStartNewTurn(), true);
});

test('if the restart for the credential fails, no turn can start until a later restart works', async () => {
  const { session, engine, signIn, takeEvents } = await createSignedInSession();
  // The engine holds a token other than the session's, so the next sign-in has to restart it, and
  // that restart fails.
  engine.token = 'an older one';
  engine.broken = true;
  const failure = {
    kind: 'internal-error',
    message: 'sidecar credential delivery restart failed',
    retryable: true,
  };
  // Both sign-ins use the same id. The failure must not be remembered as the answer to it, or the
  // second attempt could not succeed.
  const request = { requestId: 'repeated' };
  assert.deepEqual(await signIn('anna', request), { ok: false, failure });
  assert.deepEqual(session.health(), { status: 'degraded', detail: 'sidecar-delivery-failed' });
  assert.equal(session.canStartNewTurn(), false);
  engine.broken = false;
  assert.equal((await signIn('anna', request)).ok, true);
  assert.equal(session.canStartNewTurn(), true);
  assert.deepEqual(takeEvents(), ['restart with nothing', 'restart with c1']);
});

test('a restart for a new credential is reported as in progress until it has ended', async () => {
  const known: boolean[] = [];
  // The callback reads `session`, which is assigned after the sign-in has finished. A restart
  // during the sign-in would throw here.
  const { session, gateway, clock } = await createSignedInSession({
    restartSidecar: async () => void known.push(session.isReissueRestartInProgress),
  });
  gateway.statuses.renew.push(409);
  await clock.advance(RENEWAL_DUE_MS);
  assert.deepEqual([known, session.isReissueRestartInProgress], [[true], false]);
});

test('a restart for the credential waits at most ten seconds for running turns', async () => {
  const cancelled: string[] = [];
  const { session, engine, signIn, clock, takeEvents } = await createSignedInSession({
    // Records the request but ends no turn, so the wait has to run its full ten seconds.
    cancelActiveTurns: async () => void cancelled.push('all'),
  });
  engine.token = null;
  session.noteObservedActiveTurns(1);
  // Not awaited yet, because it can't finish until the clock moves.
  const secondSignIn = signIn('anna');
  await clock.advance(9_999);
  assert.deepEqual([cancelled, takeEvents()], [['all'], []]);
  assert.equal(session.canStartNewTurn(), false);
  assert.equal(session.isReissueRestartInProgress, true);
  await clock.advance(1);
  assert.equal((await secondSignIn).ok, true);
  assert.deepEqual(takeEvents(), ['restart with c1']);
});

test("each revocation removes the credential, but only a sign-out removes the user's token", async () => {
  const cases = [
    ['revokeForSidecarStop', ['revoke c1 for anna'], true],
    ['revokeForDeviceRevocation', ['revoke morvelin-desktop for anna'], true],
    ['revokeForLogout', ['revoke c1 for anna', 'engine stopped'], false],
  ] as const;
  for (const [operation, events, keepsToken] of cases) {
    const { session, clock, takeEvents } = await createSignedInSession();
    await session[operation]();
    assert.deepEqual(takeEvents(), events);
    assert.deepEqual(session.health(), { status: 'revoked' });
    assert.equal(session.canStartNewTurn(), false);
    assert.equal(session.currentVoktTokenSnapshot() !== null, keepsToken);
    // A timer left behind could renew or issue a credential after the revocation. The second
    // revocation below must find nothing left to revoke.
    assert.deepEqual(clock.pending(), []);
    await session.revokeForSidecarStop();
    assert.deepEqual(takeEvents(), []);
  }
});

test("if the gateway doesn't respond, a revocation ends after ten seconds", async () => {
  const { session, hold, clock } = await createSignedInSession();
  // The function that would release the answer is dropped, so the gateway stays silent for the
  // whole test.
  hold('revoke');
  let hasEnded = false;
  const revoked = session.revokeForSidecarStop().then(() => {
    hasEnded = true;
  });
  await clock.advance(9_999);
  assert.equal(hasEnded, false);
  await clock.advance(1);
  await revoked;
});

test("without an idle signal, the credential isn't replaced until a signal is attached", async () => {
  const { session, gateway, clock, takeEvents } = await createSignedInSession({ idleSignal: null });
  gateway.statuses.renew.push(409);
  await clock.advance(RENEWAL_DUE_MS);
  assert.deepEqual(takeEvents(), ['renew c1 for anna']);
  // Attaching the signal is enough to resume the pending replacement. This one reports idle
  // immediately.
  session.attachIdleSignal({ waitForIdle: async () => {} });
  await clock.advance(0);
  assert.deepEqual(takeEvents(), [
    'issue morvelin-desktop for anna',
    'restart with c2',
    'revoke c1 for anna',
  ]);
});
