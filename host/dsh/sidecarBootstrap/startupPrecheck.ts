// Checks in the background, after the application has started, whether the user can ask questions: whether the engine
// is running, the credential is valid and the backend can be reached. Logs the result. An engine that has failed is
// started again once.
import {
  classifyDshStartupPrecheck,
  type DshRuntimeFailureScenario,
  type DshStartupPrecheckInput,
  dshRuntimeFailureCopy,
} from '#shared/runtimeFailureCopy.ts';
import { type Clock, pause, realClock } from '../../common/clock.ts';
import type { GatewaySessionManager } from '../gatewaySession/index.ts';
import type { SidecarManager } from '../sidecarManager.ts';

export const PRECHECK_SIDECAR_POLL_MS = 500;
/**
 * Limits a single probe. With the pauses, three probes that all time out take up to 3 × (8 + 3) =
 * 33 seconds.
 */
export const PRECHECK_PROBE_TIMEOUT_MS = 8_000;
export const PRECHECK_PROBE_ATTEMPTS = 3;
export const PRECHECK_PROBE_BACKOFF_MS = 3_000;

type CredentialState = DshStartupPrecheckInput['credentialState'];

export interface DshStartupPrecheckDeps {
  readonly manager: Pick<SidecarManager, 'health' | 'retry'>;
  readonly session: Pick<GatewaySessionManager, 'currentVoktTokenSnapshot' | 'canStartNewTurn' | 'bootstrap'>;
  readonly baseUrl: string;
  /**
   * Limits the wait for the engine and decides whether a failed probe is repeated. It doesn't
   * interrupt a call that is already running.
   */
  readonly budgetMs: number;
  log(message: string): void;
  waitingForCredentialStart?(): boolean;
  readonly clock?: Clock;
  readonly fetchFn?: typeof fetch;
}

export interface DshStartupPrecheckResult {
  readonly sidecarReady: boolean;
  readonly credentialState: CredentialState;
  readonly backendReachable: boolean;
  /**
   * Null means that no problem was found. `waiting-credential` is decided here and not by the
   * shared classifier.
   */
  readonly scenario: 'waiting-credential' | DshRuntimeFailureScenario | null;
}

/**
 * Runs the three checks one after another: engine, credential, backend. A problem found by one
 * doesn't skip the next, so the result describes all three. The promise doesn't reject if a check
 * throws, which matters because the host starts this without awaiting it.
 */
export async function runDshStartupPrecheck(deps: DshStartupPrecheckDeps): Promise<DshStartupPrecheckResult> {
  const { clock = realClock, log } = deps;
  const deadline = clock.now() + Math.max(0, deps.budgetMs);
  // `waitForEngine` changes this object instead of returning a value, so the `catch` block can
  // still report whether the engine was ready.
  const engine = { ready: false, waiting: false };
  try {
    const hasTimeLeft = () => clock.now() < deadline;
    await waitForEngine(deps, engine, hasTimeLeft);
    const credentialState = await ensureCredential(deps, clock.now());
    const backendReachable = await probeBackend(deps, hasTimeLeft);
    const findings = { sidecarReady: engine.ready, credentialState, backendReachable };
    // An engine that waits for its first credential isn't a failure, so this case goes before the
    // classifier, which would see only that the engine isn't ready.
    const scenario = engine.waiting ? 'waiting-credential' : classifyDshStartupPrecheck(findings);
    log(describeScenario(scenario));
    return { ...findings, scenario };
  } catch {
    return {
      sidecarReady: engine.ready,
      credentialState: null,
      backendReachable: false,
      scenario: 'unknown',
    };
  }
}

/**
 * Polls until the engine is ready or the budget is used up. With a budget of 0 the loop doesn't
 * run, and both flags stay false.
 */
async function waitForEngine(
  { manager, log, waitingForCredentialStart, clock }: DshStartupPrecheckDeps,
  engine: { ready: boolean; waiting: boolean },
  hasTimeLeft: () => boolean,
): Promise<void> {
  let hasRetried = false;
  while (hasTimeLeft() && !engine.ready) {
    // Read again at each poll, because the credential may arrive during the wait. The value of the
    // last poll decides the scenario.
    engine.waiting = waitingForCredentialStart?.() === true;
    // A deferred engine is treated as stopped whatever its health says, so the retry below can't
    // start it before its credential is there.
    const status = engine.waiting ? 'stopped' : manager.health().status;
    engine.ready = status === 'ready';
    if (engine.ready) return;
    // After the retry the status is read again without a pause. If the engine fails once more, the
    // loop only keeps polling until the deadline.
    if (!hasRetried && (status === 'degraded' || status === 'crashed')) {
      hasRetried = true;
      log('startup precheck: sidecar degraded/crashed; one controlled retry (reuse manager.retry)');
      await manager.retry().catch(() => {});
    } else await pause(PRECHECK_SIDECAR_POLL_MS, clock);
  }
  log(
    engine.waiting
      ? 'startup precheck: sidecar start deferred; still waiting for first gateway credential at budget end ' +
          '(normal pre-login state)'
      : 'startup precheck: sidecar not ready before budget; honest degraded state kept',
  );
}

/**
 * Contacts the gateway only if a user is signed in and the session can't start a new turn. `now`
 * serves only to build the request's id.
 */
async function ensureCredential(
  { session, log }: DshStartupPrecheckDeps,
  now: number,
): Promise<CredentialState> {
  const voktToken = session.currentVoktTokenSnapshot();
  if (!voktToken) {
    log('startup precheck: no vokt token yet (waiting for renderer login bootstrap)');
    return 'absent';
  }
  if (session.canStartNewTurn()) return 'ok';
  const outcome = await session.bootstrap({ requestId: `startup-precheck-${now}`, voktToken });
  if (outcome.ok) {
    log('startup precheck: gateway credential re-issued via bootstrap (BT3 controlled restart path)');
    return 'ok';
  }
  const { kind } = outcome.failure;
  // Only a refused sign-in and an unreachable gateway are told apart. Each other kind of failure
  // becomes `invalid`.
  if (kind === 'auth-required') return 'auth-rejected';
  return kind === 'gateway-unreachable' ? 'unreachable' : 'invalid';
}

async function probeBackend(
  { baseUrl, fetchFn = fetch, log, clock }: DshStartupPrecheckDeps,
  hasTimeLeft: () => boolean,
): Promise<boolean> {
  for (let attempt = 1; attempt <= PRECHECK_PROBE_ATTEMPTS; attempt += 1) {
    if (await probeBackendOnce(baseUrl, fetchFn)) return true;
    // Checked after the probe and not before it, so the backend is tried at least once even if
    // waiting for the engine has used up the whole budget.
    if (!hasTimeLeft()) return false;
    log(`startup precheck: backend probe failed (attempt ${attempt}/${PRECHECK_PROBE_ATTEMPTS})`);
    await pause(PRECHECK_PROBE_BACKOFF_MS, clock);
  }
  return false;
}

/** Returns true if the backend responds at all, even with an error status. */
export async function probeBackendOnce(baseUrl: string, fetchFn: typeof fetch): Promise<boolean> {
  try {
    // `fetch` resolves for error statuses too and rejects only if no response arrives, for example
    // when the time limit aborts it.
    const response = await fetchFn(baseUrl, { signal: AbortSignal.timeout(PRECHECK_PROBE_TIMEOUT_MS) });
    // The body isn't needed, and cancelling it releases the connection. A failure to cancel is
    // ignored, because the backend has already answered.
    void response.body?.cancel().catch(() => {});
    return true;
  } catch {
    return false;
  }
}

function describeScenario(scenario: DshStartupPrecheckResult['scenario']): string {
  if (scenario === null) return 'startup precheck passed (sidecar ready / credential ok / backend reachable)';
  if (scenario === 'waiting-credential')
    return 'startup precheck honest result: scenario=waiting-credential (deferred first start; not degraded)';
  const { userCopy } = dshRuntimeFailureCopy(scenario);
  return `startup precheck honest result: scenario=${scenario} copy=${userCopy}`;
}
