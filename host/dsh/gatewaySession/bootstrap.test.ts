import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GatewayCredentialClient } from './index.ts';
import { createTestSession, HOUR, tokenOf } from './testSession.ts';

test('an invalid request is refused before anything is sent to the gateway', async () => {
  const { signIn, takeEvents } = createTestSession();
  const idMessage = 'requestId must be a non-empty id';
  const tokenMessage = 'voktToken must be a non-empty opaque token';
  const aliasesMessage = 'modelAliases must be a non-empty array within limit';
  const cases: [object, string][] = [
    [{ requestId: 'a b' }, idMessage],
    [{ requestId: 'x'.repeat(257) }, idMessage],
    [{ voktToken: '' }, tokenMessage],
    [{ voktToken: 'x'.repeat(8193) }, tokenMessage],
    [{ deviceId: '' }, 'deviceId must be a non-empty id'],
    [{ modelAliases: [] }, aliasesMessage],
    [{ modelAliases: Array(65).fill('a') }, aliasesMessage],
    [{ modelAliases: ['a\tb'] }, 'modelAliases entries must be ids'],
  ];
  for (const [invalidFields, message] of cases) {
    const failure = { kind: 'invalid-request', message, retryable: false };
    assert.deepEqual(await signIn('anna', invalidFields), { ok: false, failure });
  }
  assert.deepEqual(takeEvents(), []);
});

test('another sign-in of the same user reuses the credential, unless it needs another model', async () => {
  const { session, signIn, clock, takeEvents } = createTestSession();
  const first = await signIn('anna', { modelAliases: ['large', 'small'] });
  assert.deepEqual(first, {
    ok: true,
    summary: { expiresAt: clock.now() + 2 * HOUR, runtimeStatus: 'active' },
  });
  assert.deepEqual(session.currentModelAliases(), ['large', 'small']);
  takeEvents();
  assert.deepEqual(await signIn('anna', { modelAliases: ['small'], deviceId: 'this-pc' }), first);
  assert.deepEqual(takeEvents(), []);
  await signIn('anna', { modelAliases: ['other'] });
  assert.deepEqual(takeEvents(), ['issue this-pc for anna', 'revoke c1 for anna', 'restart with c2']);
});

test("a renewed user token doesn't restart the engine, and all later requests use it", async () => {
  const { session, signIn, gateway, clock, takeEvents } = createTestSession();
  await signIn('anna');
  session.noteObservedActiveTurns(1);
  takeEvents();
  assert.equal((await signIn('anna', { voktToken: tokenOf('anna', 2) })).ok, true);
  assert.deepEqual(takeEvents(), []);
  assert.equal(session.currentVoktTokenSnapshot(), tokenOf('anna', 2));
  gateway.statuses.renew.push(422);
  await clock.advance(1.5 * HOUR + 1);
  await signIn('anna', { voktToken: tokenOf('anna', 3) });
  session.noteObservedActiveTurns(0);
  await clock.advance(0);
  await session.revokeForSidecarStop();
  assert.deepEqual(takeEvents(), [
    'renew c1 for anna2',
    'issue morvelin-desktop for anna3',
    'restart with c2',
    'revoke c1 for anna3',
    'revoke c2 for anna3',
  ]);
});

test("a renewed user token gets a new credential if the old credential couldn't be renewed", async () => {
  const { signIn, gateway, clock, takeEvents } = createTestSession();
  await signIn('anna');
  gateway.statuses.renew = [401, 401, 401];
  await clock.advance(1.5 * HOUR + 3);
  takeEvents();
  await signIn('anna', { voktToken: tokenOf('anna', 2) });
  assert.deepEqual(takeEvents(), [
    'issue morvelin-desktop for anna2',
    'revoke c1 for anna2',
    'restart with c2',
  ]);
});

test('a new model is requested only after the running turn, and only once if it is refused', async () => {
  const { session, signIn, gateway, clock, takeEvents } = createTestSession();
  await signIn('anna', { modelAliases: ['large'] });
  session.noteObservedActiveTurns(1);
  takeEvents();
  for (const alias of ['small', 'other']) {
    const outcome = await signIn('anna', { modelAliases: [alias] });
    assert.equal(outcome.ok && outcome.summary.runtimeStatus, 'reissue-pending');
  }
  assert.deepEqual(takeEvents(), []);
  session.noteObservedActiveTurns(0);
  await clock.advance(0);
  assert.deepEqual(takeEvents(), [
    'issue morvelin-desktop for anna with large+small+other',
    'restart with c2',
    'revoke c1 for anna',
  ]);

  session.noteObservedActiveTurns(1);
  gateway.statuses.issue.push(400);
  await signIn('anna', { modelAliases: ['unknown'] });
  session.noteObservedActiveTurns(0);
  await clock.advance(HOUR);
  assert.deepEqual(takeEvents(), ['issue morvelin-desktop for anna with large+small+other+unknown']);
  assert.equal(session.canStartNewTurn(), true);
});

test('a repeated request returns the first result, but never to another user', async () => {
  const { signIn, takeEvents } = createTestSession();
  const repeatedRequest = { requestId: 'one' };
  const [first, second] = await Promise.all([
    signIn('anna', repeatedRequest),
    signIn('anna', repeatedRequest),
  ]);
  assert.equal(first, second);
  assert.equal(takeEvents().filter((event) => event.startsWith('issue')).length, 1);
  const renewedToken = `${tokenOf('anna')}ed`;
  assert.deepEqual(await signIn('anna', { ...repeatedRequest, voktToken: renewedToken }), first);
  assert.deepEqual(takeEvents(), []);
  await signIn('bruno', repeatedRequest);
  assert.equal(takeEvents().includes('issue morvelin-desktop for bruno'), true);

  for (let count = 0; count < 16; count += 1) await signIn('bruno');
  takeEvents();
  await signIn('bruno', { ...repeatedRequest, modelAliases: ['another'] });
  assert.equal(takeEvents()[0], 'issue morvelin-desktop for bruno');
});

test('if the gateway issues no credential, the error says why and the old credential stays', async () => {
  const refused = { kind: 'auth-required', message: 'vokt identity rejected by gateway', retryable: false };
  const rejected = {
    kind: 'internal-error',
    message: 'gateway rejected credential request',
    retryable: true,
  };
  const unreachable = {
    kind: 'gateway-unreachable',
    message: 'gateway endpoint unreachable',
    retryable: true,
  };
  for (const [status, failure] of [
    [403, refused],
    [500, rejected],
    [0, unreachable],
  ] as const) {
    const { session, signIn, gateway } = createTestSession({ reregisterDevice: async () => null });
    await signIn('anna');
    const credentialBefore = session.currentCredentialToken();
    gateway.statuses.issue.push(status);
    assert.deepEqual(await signIn('anna', { modelAliases: ['other'] }), { ok: false, failure });
    assert.equal(session.currentCredentialToken(), credentialBefore);
    assert.deepEqual(session.health(), { status: 'active' });
  }

  const { signIn, hold, clock } = createTestSession();
  hold('issue');
  const outcome = signIn('anna');
  await clock.advance(10_000);
  assert.deepEqual(await outcome, { ok: false, failure: unreachable });

  const answerWithHtml = async () => ({ status: 200, text: async () => '<html>' });
  const client = new GatewayCredentialClient({ baseUrl: 'http://gateway.test', http: answerWithHtml });
  const sessionInHotel = createTestSession({ client });
  assert.deepEqual(await sessionInHotel.signIn('anna'), { ok: false, failure: unreachable });
});

test('a device that the gateway has forgotten is registered again', async () => {
  const { signIn, gateway, takeEvents } = createTestSession({
    deviceProvider: () => 'desktop_old',
    reregisterDevice: async () => 'desktop_new',
  });
  gateway.statuses.issue.push(401);
  assert.equal((await signIn('anna')).ok, true);
  await signIn('anna', { modelAliases: ['other'] });
  assert.deepEqual(takeEvents(), [
    'issue desktop_old for anna',
    'issue desktop_new for anna',
    'start with c1',
    'issue desktop_new for anna',
    'revoke c1 for anna',
    'restart with c2',
  ]);
});

test('no log line contains a token', async () => {
  const { signIn, session, lines } = createTestSession();
  await signIn('anna');
  await signIn('anna', { modelAliases: ['other'] });
  const credential = String(session.currentCredentialToken());
  await session.revokeForLogout();
  const log = lines.join('\n');
  assert.match(log, /credential issued/);
  for (const secret of [credential, tokenOf('anna')]) assert.equal(log.includes(secret), false);
});
