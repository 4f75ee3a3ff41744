// For tests: a gateway session with a simulated gateway and a simulated engine. `takeEvents` returns what has happened
// to both, in order.
import type { BackendHttpRequest, BackendHttpResponse } from '../../common/backendClient.ts';
import { createTestClock } from '../../common/testClock.ts';
import { createTestToken } from '../../common/testToken.ts';
import { createRedactor } from '../redaction.ts';
import {
  createGatewayRedactor,
  GATEWAY_TOKEN_STEM,
  GatewayCredentialClient,
  GatewaySessionManager,
  type GatewaySessionManagerDeps,
} from './index.ts';

export const MINUTE = 60_000;
export const HOUR = 60 * MINUTE;

/** Returns a backend token of this user. Different numbers in `renewal` make different tokens. */
export function tokenOf(user: string, renewal = 0): string {
  // With `renewal` 0 the field is left out. The user id stays the same for each number, so the
  // session sees a renewed token as the same user.
  return createTestToken({ userId: user, ...(renewal > 0 && { renewal }) });
}

/**
 * Reads the user from the payload of the token in the request header. The renewal number is
 * appended, so renewal 2 of anna appears as "anna2" in the events and shows which token was used.
 */
function userOf(request: BackendHttpRequest): string {
  const payload = request.headers['vokt-auth'].split('.')[1];
  const { userId, renewal = '' } = JSON.parse(Buffer.from(payload, 'base64url').toString());
  return userId + renewal;
}

type Step = 'issue' | 'renew' | 'revoke' | 'restart' | 'stop';

/**
 * The simulation sits below the real credential client, at its HTTP function, so the client's own
 * code runs in the tests, too. Properties in `overrides` replace the simulated dependencies.
 */
export function createTestSession(overrides: Partial<GatewaySessionManagerDeps> = {}) {
  const clock = createTestClock();
  const events: string[] = [];
  const pendingHolds: { readonly step: Step; readonly released: Promise<void> }[] = [];
  let issuedCount = 0;

  const gateway = {
    /** HTTP statuses of the next responses; 200 if the list is empty. 0 means that there is no response. */
    statuses: { issue: [], renew: [], revoke: [] } as Record<string, number[]>,
    issueLifetimeMs: 2 * HOUR,
    renewLifetimeMs: 2 * HOUR,
    /** How far the gateway's clock is ahead of this computer's clock. */
    clockLeadMs: 0,
  };

  /** Makes the next step of this kind wait until the returned function is called. */
  function hold(step: Step): () => void {
    // Several holds of one kind queue up: the oldest is used by the first step that arrives.
    const { promise, resolve } = Promise.withResolvers<void>();
    pendingHolds.push({ step, released: promise });
    return resolve;
  }

  async function waitWhileHeld(step: Step): Promise<void> {
    const index = pendingHolds.findIndex((held) => held.step === step);
    // The hold is removed before the wait, so a later step of the same kind passes while this one
    // is still waiting.
    if (index !== -1) await pendingHolds.splice(index, 1)[0].released;
  }

  const shortenToken = (token: string | null) => token?.slice(GATEWAY_TOKEN_STEM.length) ?? 'nothing';

  async function http(url: string, request: BackendHttpRequest): Promise<BackendHttpResponse> {
    const endpoint = url.slice(url.lastIndexOf('/') + 1) as Step;
    const record = JSON.parse(String(request.body));
    // Renewals and revocations by token are shown with the short token, requests without a token
    // with the device id.
    const subject = record.token ? shortenToken(record.token) : record.device_id;
    // A single model isn't shown. With two, the event ends in " with a+b".
    const aliases = record.model_aliases?.length > 1 ? ` with ${record.model_aliases.join('+')}` : '';
    // Recorded before the wait, so the log shows when a request arrived, not when it was answered.
    events.push(`${endpoint} ${subject} for ${userOf(request)}${aliases}`);
    await waitWhileHeld(endpoint);
    // Taken after the wait, so a test can still choose the status of a request that is being held.
    // The time below is also that of the answer.
    const status = gateway.statuses[endpoint].shift() ?? 200;
    if (status === 0) throw new Error('no network');
    const now = clock.now() + gateway.clockLeadMs;
    const data: Record<string, object> = {
      issue: () => ({
        token: `${GATEWAY_TOKEN_STEM}c${++issuedCount}`,
        issued_at: now,
        expires_at: now + gateway.issueLifetimeMs,
        model_aliases: record.model_aliases,
      }),
      renew: () => ({ expires_at: now + gateway.renewLifetimeMs }),
      revoke: () => ({ revoked: true }),
    };
    // Only the chosen function runs, and only for status 200, so a refused request doesn't use up
    // a credential number.
    const answer = status === 200 ? (data[endpoint] as () => object)() : {};
    return { status, text: async () => JSON.stringify({ data: answer }) };
  }

  const engine = {
    running: false,
    token: null as string | null,
    /** If true, the engine fails to start. */
    broken: false,
    launch(label: string) {
      engine.running = !engine.broken;
      // Reads the credential at the moment of the launch. After a held restart, the engine
      // therefore gets the one that is current then.
      engine.token = engine.running ? session.currentCredentialToken() : null;
      events.push(`${label} with ${shortenToken(engine.token)}`);
    },
  };

  const lines: string[] = [];
  const log = (line: unknown) => void lines.push(String(line));
  const logger = { info: log, warn: log, error: log };
  // The engine's functions refer to `session`, so they must not run before this constructor has
  // returned.
  const session: GatewaySessionManager = new GatewaySessionManager({
    client: new GatewayCredentialClient({ http, baseUrl: 'http://gateway.test', logger }),
    clock,
    logger,
    redactor: createGatewayRedactor(createRedactor()),
    async restartSidecar() {
      // The engine counts as stopped before the hold, so a first start attempted during the
      // restart would launch it again and show up as an extra event.
      engine.running = false;
      await waitWhileHeld('restart');
      engine.launch('restart');
    },
    async stopSidecar() {
      // Until the hold is released, the engine keeps running with its old token. The event follows
      // the stop, unlike gateway events, which precede their answer.
      await waitWhileHeld('stop');
      engine.running = false;
      engine.token = null;
      events.push('engine stopped');
    },
    sidecarDeliveryProbe: () => ({ running: engine.running, deliveredToken: engine.token }),
    deferredSidecarStart() {
      // Depends only on whether the engine runs, so it can start again after a stop without
      // `deferredSidecarReset`.
      if (engine.running) return false;
      engine.launch('start');
      return true;
    },
    ...overrides,
  });

  let requestCount = 0;
  // Each call gets a new request id, so no earlier result is returned again. A test can pass its
  // own `requestId` to repeat a request.
  const signIn = (user: string, overrides: object = {}) =>
    session.bootstrap({ requestId: `request-${++requestCount}`, voktToken: tokenOf(user), ...overrides });
  /** Returns the events since the last call. */
  const takeEvents = () => events.splice(0);
  return { session, signIn, gateway, engine, clock, hold, takeEvents, lines };
}
