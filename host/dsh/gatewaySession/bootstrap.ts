// Handles a sign-in: obtains a model credential for the user and makes sure that the running engine has it. Repeating a
// recent successful request returns the first result. If the user signs out meanwhile, the request fails.
import { DSH_BRIDGE_LIMITS, isDtoId } from '#shared/protocol/bridgeTables.ts';
import { isIdentifier, isListOf } from '#shared/simpleValues.ts';
import { dropOldest } from '../../common/dropOldest.ts';
import { DEFAULT_MODEL_ALIAS } from '../runtimeConfig.ts';
import { BOOTSTRAP_CACHE_LIMIT } from './contract.ts';
import { type GatewayCredential, GatewayCredentialError } from './credentialClient.ts';
import type { CredentialDelivery } from './credentialDelivery.ts';
import { type CredentialKeeper, findMissingAliases } from './credentialKeeper.ts';
import type { SharedSessionState, SignIn } from './sessionState.ts';
import type {
  GatewayBootstrapFailure,
  GatewayBootstrapInput,
  GatewayBootstrapOutcome,
  GatewayBootstrapSummary,
} from './types.ts';

export const VOKT_TOKEN_MAX_LENGTH = DSH_BRIDGE_LIMITS.maxVoktTokenLength;
export const MAX_MODEL_ALIASES = DSH_BRIDGE_LIMITS.maxModelAliases;
export const FALLBACK_DEVICE_ID = 'morvelin-desktop';

const DELIVERY_FAILED: GatewayBootstrapOutcome = {
  ok: false,
  failure: {
    kind: 'internal-error',
    message: 'sidecar credential delivery restart failed',
    retryable: true,
  },
};

export interface GatewayBootstrap {
  bootstrap(input: GatewayBootstrapInput): Promise<GatewayBootstrapOutcome>;
  clearRecentResults(): void;
}

export interface GatewayBootstrapDeps {
  readonly session: SharedSessionState;
  readonly keeper: CredentialKeeper;
  readonly delivery: CredentialDelivery;
  /** Returns the sign-in of the token's user. If another user is signed in, his session is ended. */
  ensureSignIn(voktToken: string): SignIn;
  /** Resolves when the previous user's engine has stopped. */
  waitForFormerSession(): Promise<void>;
}

export function createGatewayBootstrap(parts: GatewayBootstrapDeps): GatewayBootstrap {
  const { session, keeper, delivery } = parts;
  const { deps } = session;
  const summaryByRequestId = new Map<string, GatewayBootstrapSummary>();
  const runByRequestId = new Map<string, { signIn: SignIn; outcome: Promise<GatewayBootstrapOutcome> }>();

  async function bootstrap(input: GatewayBootstrapInput): Promise<GatewayBootstrapOutcome> {
    const problem = findInputProblem(input);
    if (problem !== null)
      return { ok: false, failure: { kind: 'invalid-request', message: problem, retryable: false } };
    const signIn = parts.ensureSignIn(input.voktToken);
    const summary = summaryByRequestId.get(input.requestId);
    if (summary) return { ok: true, summary };
    const earlierRun = runByRequestId.get(input.requestId);
    if (earlierRun?.signIn === signIn) return earlierRun.outcome;
    const run = { signIn, outcome: performBootstrap(input, signIn) };
    runByRequestId.set(input.requestId, run);
    const outcome = await run.outcome;
    if (runByRequestId.get(input.requestId) === run) runByRequestId.delete(input.requestId);
    return outcome;
  }

  async function performBootstrap(
    input: GatewayBootstrapInput,
    signIn: SignIn,
  ): Promise<GatewayBootstrapOutcome> {
    try {
      await parts.waitForFormerSession();
      throwIfSignedOut(signIn);
      if (!reuseCredentialIfPossible(input, signIn)) await obtainCredential(input, signIn);
      const delivered = await delivery.ensureCredentialDelivery();
      throwIfSignedOut(signIn);
      const { credential } = session.record;
      if (!delivered.ok || credential === null) return DELIVERY_FAILED;
      const summary = { expiresAt: session.expiryOf(credential), runtimeStatus: session.state };
      summaryByRequestId.set(input.requestId, summary);
      dropOldest(summaryByRequestId, BOOTSTRAP_CACHE_LIMIT);
      return { ok: true, summary };
    } catch (error) {
      // After a sign-out, report an internal error: `auth-required` would ask the user to sign in again.
      const failure = failureOf(session.isCurrent(signIn) ? error : null);
      deps.logger.warn(`gateway bootstrap failed: ${failure.kind}`);
      return { ok: false, failure };
    }
  }

  function throwIfSignedOut(signIn: SignIn): void {
    if (!session.isCurrent(signIn)) throw new Error('the user has signed out since');
  }

  /** Returns false if a new credential is needed. A new credential restarts the engine and stops its turns. */
  function reuseCredentialIfPossible(
    { voktToken, deviceId, modelAliases = [] }: GatewayBootstrapInput,
    signIn: SignIn,
  ): boolean {
    const { credential } = session.record;
    if (credential === null || session.remainingMsOf(credential) <= 0) return false;
    const isHealthy = session.state !== 'degraded' && session.state !== 'expired';
    const isSameUser = signIn.voktToken === voktToken || (isHealthy && signIn.userId !== null);
    const missingAliases = findMissingAliases(credential, modelAliases);
    const canWait = isHealthy && isEngineBusy();
    if (!isSameUser || (missingAliases.length > 0 && !canWait)) return false;
    signIn.voktToken = voktToken;
    if (deviceId !== undefined) session.deviceId = deviceId;
    if (missingAliases.length > 0) keeper.addAliases(missingAliases);
    return true;
  }

  const isEngineBusy = () => session.idleSignal?.isIdle?.() === false;

  async function obtainCredential(input: GatewayBootstrapInput, signIn: SignIn): Promise<void> {
    const { voktToken } = input;
    const aliases = input.modelAliases ?? session.record.credential?.modelAliases ?? [DEFAULT_MODEL_ALIAS];
    const deviceId = input.deviceId ?? session.deviceId ?? deps.deviceProvider?.() ?? FALLBACK_DEVICE_ID;
    let credential: GatewayCredential;
    try {
      credential = await keeper.issue(voktToken, deviceId, aliases);
    } catch (error) {
      throwIfSignedOut(signIn);
      const isRefused = error instanceof GatewayCredentialError && error.kind === 'auth-required';
      const retriedCredential = isRefused ? await reregisterAndIssue(voktToken, aliases) : null;
      if (retriedCredential === null) throw error;
      credential = retriedCredential;
    }
    // The new credential may no longer be needed: another request has obtained one, or a turn has started that a
    // restart of the engine would stop.
    const isStillNeeded = session.isCurrent(signIn) && !reuseCredentialIfPossible(input, signIn);
    if (!isStillNeeded) void keeper.revoke(voktToken, { token: credential.token });
    throwIfSignedOut(signIn);
    if (isStillNeeded) adoptCredential(credential, voktToken, signIn);
  }

  /**
   * Registers this computer again and requests the credential once more: the backend may have forgotten the computer.
   * Returns null if that fails, too.
   */
  async function reregisterAndIssue(
    voktToken: string,
    aliases: readonly string[],
  ): Promise<GatewayCredential | null> {
    if (!deps.reregisterDevice) return null;
    let deviceId: string | null = null;
    try {
      deviceId = await session.withCallTimeout(deps.reregisterDevice(voktToken));
    } catch {
      deps.logger.warn('gateway device re-registration hook failed');
    }
    if (deviceId === null) return null;
    try {
      const credential = await keeper.issue(voktToken, deviceId, aliases);
      deps.logger.info('gateway bootstrap succeeded after device re-registration');
      return credential;
    } catch {
      deps.logger.warn('gateway bootstrap retry after device re-registration still failed');
      return null;
    }
  }

  function adoptCredential(credential: GatewayCredential, voktToken: string, signIn: SignIn): void {
    const previousCredential = session.record.credential;
    signIn.voktToken = voktToken;
    session.record = { signIn, credential, pendingAliases: [] };
    session.deviceId = credential.deviceId;
    session.consecutiveFailures = 0;
    session.deliveryBlocked = false;
    session.setState('active', null);
    delivery.notifyCredentialAvailable();
    if (previousCredential !== null) void keeper.revoke(voktToken, { token: previousCredential.token });
    keeper.scheduleNextCheck();
  }

  return { bootstrap, clearRecentResults: () => summaryByRequestId.clear() };
}

function findInputProblem(input: GatewayBootstrapInput): string | null {
  const { requestId, voktToken, deviceId, modelAliases } = input;
  if (!isDtoId(requestId)) return 'requestId must be a non-empty id';
  if (!isIdentifier(voktToken, VOKT_TOKEN_MAX_LENGTH)) return 'voktToken must be a non-empty opaque token';
  if (deviceId !== undefined && !isDtoId(deviceId)) return 'deviceId must be a non-empty id';
  if (modelAliases === undefined) return null;
  if (!isListOf(modelAliases, (_alias): _alias is string => true, 1, MAX_MODEL_ALIASES))
    return 'modelAliases must be a non-empty array within limit';
  return modelAliases.every(isDtoId) ? null : 'modelAliases entries must be ids';
}

function failureOf(error: unknown): GatewayBootstrapFailure {
  const { kind, isFromOtherServer } = error instanceof GatewayCredentialError ? error : {};
  if (kind === undefined)
    return { kind: 'internal-error', message: 'gateway bootstrap internal error', retryable: false };
  if (kind === 'auth-required')
    return { kind, message: 'vokt identity rejected by gateway', retryable: false };
  if (kind === 'unreachable' || isFromOtherServer)
    return { kind: 'gateway-unreachable', message: 'gateway endpoint unreachable', retryable: true };
  return { kind: 'internal-error', message: 'gateway rejected credential request', retryable: true };
}
