/*
 * Checks the rollout policy from its parts up to the whole sync: which policies are accepted, how
 * the user id is read from a token, and when a cached policy may be used. The sync tests replace
 * the clock, the timer and the backend, so requests start when a test notes a token. The sync
 * keeps its state in the module, so it must be stopped after each test.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { isGrayscalePolicy } from '#shared/policyResolver.ts';
import { resolveVoktTokenUserId } from '../common/backendToken.ts';
import { createTestToken } from '../common/testToken.ts';
import {
  getGrayscalePolicySnapshot,
  invalidateGrayscalePolicyCache,
  noteGrayscalePolicyVoktToken,
  startGrayscalePolicySync,
  stopGrayscalePolicySync,
} from './grayscalePolicy.ts';

const policy = {
  rollout_mode: 'percentage',
  user_allowlist: ['u'],
  device_allowlist: [],
  user_denylist: [],
  device_denylist: [],
  version_min: '1.2.3.4',
  version_max: null,
  percent: 100,
  salt: 's',
  policy_revision: 'r1',
  expires_at: null,
};

test('a policy with a missing or invalid field is refused', () => {
  // Unknown fields are tolerated. The broken policies below each differ from the valid one in a
  // single field, so each refusal has one cause.
  assert.ok(isGrayscalePolicy({ ...policy, kill_switch: true, other: 1 }));
  const { expires_at: _, ...withoutExpiry } = policy;
  for (const broken of [
    withoutExpiry,
    { ...policy, rollout_mode: 'some' },
    { ...policy, percent: 50.5 },
    { ...policy, percent: 101 },
    { ...policy, version_min: '1.2.3.4.5' },
    { ...policy, version_min: '1.' },
    { ...policy, user_denylist: Array(10_001).fill('u') },
    { ...policy, device_allowlist: ['x'.repeat(129)] },
    { ...policy, expires_at: 'soon' },
    { ...policy, kill_switch: null },
    null,
  ])
    assert.equal(isGrayscalePolicy(broken), false);
});

test('the user id is read from a backend token, and is null if the token has none', () => {
  // A null `userId` falls through to `user_id`, which is trimmed and comes before `sub`. Numbers
  // become text. A blank id, a payload that isn't an object, an additional token part and an
  // unreadable payload all give null.
  for (const [token, expected] of [
    [createTestToken({ userId: null, user_id: ' 7 ', sub: 'x' }), '7'],
    [createTestToken({ sub: 12 }), '12'],
    [createTestToken({ userId: ' ' }), null],
    [createTestToken([]), null],
    [`${createTestToken({ sub: 'x' })}.more`, null],
    ['a.!!.b', null],
  ] as const)
    assert.equal(resolveVoktTokenUserId(token), expected);
});

/**
 * Starts the sync with a clock that the test sets. The backend returns a policy for the user of each request's token.
 */
function startTestSync() {
  const state = { now: 1_000_000, token: null as string | null, requests: 0, killSwitch: false };
  startGrayscalePolicySync({
    baseUrl: 'http://backend',
    // Null at first, so the refresh at the start sends nothing and `requests` stays 0 until a
    // token is noted.
    tokenProvider: () => state.token,
    getAppVersion: () => '1.0',
    // Parsing hides from the type checker that this is a number. The snapshot must turn such a
    // device id into null.
    getDeviceId: () => JSON.parse('5'),
    now: () => state.now,
    setTimer: () => 0,
    clearTimer: () => {},
    http: async (_url, { headers }) => {
      state.requests += 1;
      const resolved_user_id = resolveVoktTokenUserId(headers['vokt-auth'].slice('bearer '.length));
      const data = { ...policy, kill_switch: state.killSwitch, resolved_user_id };
      return { status: 200, text: async () => JSON.stringify({ data }) };
    },
  });
  return state;
}

/**
 * The test backend answers through promises alone, and those settle before `setImmediate` runs.
 */
const waitForAnswer = () => new Promise<void>((resolve) => setImmediate(resolve));

afterEach(stopGrayscalePolicySync);

test('a cached policy is used only for its own user and only until it is too old', async () => {
  assert.deepEqual(getGrayscalePolicySnapshot().fetchedAt, null);
  const state = startTestSync();
  state.killSwitch = true;
  noteGrayscalePolicyVoktToken(createTestToken({ sub: 'a' }));
  await waitForAnswer();
  const { resolvedUserId, killSwitch, deviceId, clientVersion } = getGrayscalePolicySnapshot();
  assert.deepEqual([resolvedUserId, killSwitch, deviceId, clientVersion], ['a', true, null, '1.0']);

  // Twice the default interval of 300,000 ms. The limit itself already counts as too old, but
  // `fetchedAt` still tells when the policy was fetched.
  state.now += 600_000;
  assert.deepEqual(
    [getGrayscalePolicySnapshot().policy, getGrayscalePolicySnapshot().killSwitch],
    [null, false],
  );
  assert.equal(getGrayscalePolicySnapshot().fetchedAt, 1_000_000);

  noteGrayscalePolicyVoktToken(createTestToken({ sub: 'b' }));
  // Checked before the answer arrives: user b must not see the policy of user a in the meantime.
  assert.equal(getGrayscalePolicySnapshot().policy, null);
  await waitForAnswer();
  assert.equal(getGrayscalePolicySnapshot().resolvedUserId, 'b');
});

test('after an unusable answer, the policy is not requested again at once for the same user', async () => {
  const state = startTestSync();
  const tokenWithoutUser = createTestToken({});
  noteGrayscalePolicyVoktToken(tokenWithoutUser);
  await waitForAnswer();
  // The clock stands still and both attempts have the user id null, so this one falls within the
  // 30-second pause. Invalidating the cache also forgets the last attempt, which permits the
  // second request.
  noteGrayscalePolicyVoktToken(tokenWithoutUser);
  await waitForAnswer();
  assert.equal(state.requests, 1);
  invalidateGrayscalePolicyCache();
  noteGrayscalePolicyVoktToken(tokenWithoutUser);
  await waitForAnswer();
  assert.equal(state.requests, 2);
});
