// Keeps the credential alive: renews it before it runs out, replaces it by a new one when it cannot be extended,
// and gives it back when its time is over.
import { randomUUID } from 'node:crypto';
import type { TimerHandle } from '../../common/clock.ts';
import {
  CLOCK_CHECK_INTERVAL_MS,
  CREDENTIAL_ABSOLUTE_TTL_MS,
  MAX_CLOCK_DIFFERENCE_MS,
  MAX_CONSECUTIVE_FAILURES,
} from './contract.ts';
import {
  type GatewayCredential,
  GatewayCredentialError,
  type GatewayRevokeRequest,
} from './credentialClient.ts';
import type { CredentialDelivery } from './credentialDelivery.ts';
import type { SharedSessionState, SignIn } from './sessionState.ts';
import type { GatewaySessionState } from './types.ts';

export type ReissueTrigger =
  'renew-rejected' | 'expired' | 'recheck' | 'idle-signal-attached' | 'further-aliases';

/** In these the credential is in trouble already; the next look at it waits a while. */
const TROUBLED_STATES: readonly GatewaySessionState[] = ['reissue-pending', 'expired', 'degraded'];

export interface CredentialKeeper {
  issue(voktToken: string, deviceId: string, modelAliases: readonly string[]): Promise<GatewayCredential>;
  /** Never fails and ends within the call limit. */
  revoke(voktToken: string, request: GatewayRevokeRequest): Promise<void>;
  /** One check waits at a time; each call replaces the one before. */
  scheduleNextCheck(): void;
  cancelNextCheck(): void;
  /** For a credential that the model gateway refuses: where its renewal is refused, too, it has run out. */
  renewRefusedCredential(): void;
  /** Has the credential replaced between turns by one that covers these, too. */
  addAliases(modelAliases: readonly string[]): void;
  handleIdleSignalAttached(): void;
  /** True from the idle moment in which the credential is replaced until the engine's restart begins. */
  readonly isClosedToTurns: boolean;
}

/** Which of these the credential doesn't cover. */
export function findMissingAliases(
  { modelAliases }: GatewayCredential,
  wanted: readonly string[],
): readonly string[] {
  return wanted.filter((alias) => !modelAliases.includes(alias));
}

export function createCredentialKeeper(
  session: SharedSessionState,
  delivery: CredentialDelivery,
): CredentialKeeper {
  const { deps, timings } = session;
  const { client, clock, logger } = deps;
  let checkTimer: TimerHandle = null;
  /** The credential that a refresh step is working on. A step for an earlier one may still be on its way out. */
  let credentialInProgress: GatewayCredential | null = null;
  /** The credential whose replacement keeps new turns out. */
  let turnsBlockedFor: GatewayCredential | null = null;
  let lastFailure: string | null = null;
  /** The credential as the last refresh left it. */
  let lastRefreshed: GatewayCredential | null = null;

  async function issue(
    voktToken: string,
    deviceId: string,
    modelAliases: readonly string[],
  ): Promise<GatewayCredential> {
    const request = {
      device_id: deviceId,
      sidecar_launch_id: randomUUID(),
      model_aliases: [...modelAliases],
    };
    const credential = await session.withCallTimeout(client.issue(voktToken, request));
    deps.redactor.register(credential.token);
    const clockLeadMs = clock.now() - credential.issuedAt;
    session.clockLeadMs = Math.abs(clockLeadMs) > MAX_CLOCK_DIFFERENCE_MS ? clockLeadMs : 0;
    return credential;
  }

  async function revoke(voktToken: string, request: GatewayRevokeRequest): Promise<void> {
    const logUnreachable = () => logger.warn('gateway revoke failed: unreachable');
    await session.withCallTimeout(client.revoke(voktToken, request)).catch(logUnreachable);
  }

  function cancelNextCheck(): void {
    clock.clearTimeout(checkTimer);
    checkTimer = null;
  }

  function scheduleNextCheck(): void {
    cancelNextCheck();
    const { credential } = session.record;
    if (session.disposed || credential === null) return;
    scheduleCheckAt(clock.now() + delayOfNextCheck(credential));
  }

  function scheduleCheckAt(dueAt: number): void {
    const startedAt = clock.now();
    const timerDueAt = Math.min(dueAt, startedAt + CLOCK_CHECK_INTERVAL_MS);
    checkTimer = clock.setTimeout(() => {
      const now = clock.now();
      // A clock that was set back takes the gateway's times and the next check with it.
      const setBackMs = now < startedAt ? timerDueAt - now : 0;
      session.clockLeadMs -= setBackMs;
      if (now >= dueAt - setBackMs) void runStep(checkCredential);
      else scheduleCheckAt(dueAt - setBackMs);
    }, timerDueAt - startedAt);
  }

  function delayOfNextCheck(credential: GatewayCredential): number {
    const remainingMs = session.remainingMsOf(credential);
    if (TROUBLED_STATES.includes(session.state)) {
      // Not after the credential's end: from then on the user would be asked to sign in again.
      const limit = remainingMs > 0 ? remainingMs : timings.idleRecheckIntervalMs;
      return Math.min(timings.idleRecheckIntervalMs, limit);
    }
    if (remainingMs <= 0 || session.record.pendingAliases.length > 0) return 0;
    const msUntilDue = remainingMs - timings.renewThresholdMs + 1;
    // Where a fresh credential is due at once, by a short lifetime, renewing would never pause.
    if (msUntilDue < 1 && credential === lastRefreshed && session.consecutiveFailures === 0)
      return Math.min(timings.idleRecheckIntervalMs, remainingMs / 2);
    return Math.max(msUntilDue, 1);
  }

  /** One step at a time for a credential; what comes next is scheduled at its end. */
  async function runStep(step: (credential: GatewayCredential, signIn: SignIn) => Promise<void>) {
    const { credential, signIn } = session.record;
    if (session.disposed || credential === null || signIn === null || credential === credentialInProgress)
      return;
    credentialInProgress = credential;
    await step(credential, signIn);
    if (credentialInProgress === credential) credentialInProgress = null;
    scheduleNextCheck();
  }

  async function checkCredential(credential: GatewayCredential, signIn: SignIn): Promise<void> {
    const { state } = session;
    // Only a new sign-in or a delivery helps here; what the network or the gateway did may have passed.
    if (state === 'degraded' && (session.deliveryBlocked || lastFailure === 'auth-required')) return;
    const remainingMs = session.remainingMsOf(credential);
    if (remainingMs > 0) {
      if (session.record.pendingAliases.length > 0) await reissue('further-aliases', credential, signIn);
      else if (remainingMs < timings.renewThresholdMs) await renew(credential, signIn);
    } else if (TROUBLED_STATES.includes(state)) await reissue('recheck', credential, signIn);
    else {
      session.setState('expired', 'credential-expired');
      logger.warn('gateway credential expired; new turns blocked until re-bootstrap');
      await reissue('expired', credential, signIn);
    }
  }

  async function renew(credential: GatewayCredential, signIn: SignIn, isRefused = false): Promise<void> {
    session.setState('renewing');
    try {
      const answer = await session.withCallTimeout(client.renew(signIn.voktToken, credential.token));
      if (session.record.credential !== credential) return;
      const expiresAt = Math.min(answer.expiresAt, credential.issuedAt + CREDENTIAL_ABSOLUTE_TTL_MS);
      if (expiresAt <= credential.expiresAt)
        throw new GatewayCredentialError('renew-rejected', 'gateway renew did not extend credential');
      storeRefreshedCredential({ ...credential, expiresAt });
    } catch (error) {
      const { kind, isRefusal } = error instanceof GatewayCredentialError ? error : {};
      if (isRefused && isRefusal && session.record.credential === credential)
        session.record = { ...session.record, credential: { ...credential, expiresAt: 0 } };
      else if (kind === 'renew-rejected') await reissue('renew-rejected', credential, signIn);
      else recordRefreshFailure(error, credential);
    }
  }

  function storeRefreshedCredential(credential: GatewayCredential): void {
    const pendingAliases = findMissingAliases(credential, session.record.pendingAliases);
    session.record = { ...session.record, credential, pendingAliases };
    lastRefreshed = credential;
    session.consecutiveFailures = 0;
    session.setRestingState(null);
  }

  function recordRefreshFailure(error: unknown, credential: GatewayCredential): void {
    if (session.record.credential !== credential) return;
    lastFailure = error instanceof GatewayCredentialError ? error.kind : 'unknown';
    session.consecutiveFailures += 1;
    logger.warn(`gateway refresh failed (${lastFailure}); consecutive=${session.consecutiveFailures}`);
    if (session.consecutiveFailures >= MAX_CONSECUTIVE_FAILURES) {
      session.setState('degraded', 'relogin-required');
      logger.error('gateway refresh failures exhausted; re-login required');
    } else if (lastFailure === 'auth-required' && session.remainingMsOf(credential) <= 0)
      session.setState('expired', 'credential-expired');
    else if (session.state !== 'reissue-pending' && session.state !== 'expired') session.setRestingState();
  }

  async function reissue(
    trigger: ReissueTrigger,
    oldCredential: GatewayCredential,
    signIn: SignIn,
  ): Promise<void> {
    if (session.record.credential !== oldCredential || session.deliveryBlocked) return;
    session.setState('reissue-pending');
    if (delivery.isDelivering) return;
    if (session.idleSignal === null) {
      logger.info('gateway reissue waiting for idle signal (frozen until S2-02/S2-03 wiring)');
      return;
    }
    let heldCredential = oldCredential;
    try {
      const newCredential = await obtainReplacement(oldCredential, signIn);
      if (newCredential === null) return;
      heldCredential = newCredential;
      session.deliveryBlocked = false;
      storeRefreshedCredential(newCredential);
      // The engine works with the old one until it has been stopped.
      await delivery.restartEngine().finally(() => revoke(signIn.voktToken, { token: oldCredential.token }));
      logger.info(`gateway credential reissued (${trigger})`);
    } catch (error) {
      recordRefreshFailure(error, heldCredential);
    } finally {
      if (turnsBlockedFor === oldCredential) turnsBlockedFor = null;
    }
  }

  /** Comes when no turn is running, and keeps new ones out; null when the old credential is no longer held. */
  async function obtainReplacement(
    oldCredential: GatewayCredential,
    signIn: SignIn,
  ): Promise<GatewayCredential | null> {
    const isStillNeeded = () =>
      !session.disposed && session.record.credential === oldCredential && !delivery.isDelivering;
    await waitForIdleAndBlockTurns(oldCredential);
    if (!isStillNeeded()) return null;
    // Taken out before they are asked for: the gateway may refuse them, and the next try must not fail for that.
    const aliases = new Set([...oldCredential.modelAliases, ...session.record.pendingAliases]);
    session.record = { ...session.record, pendingAliases: [] };
    const newCredential = await issue(signIn.voktToken, oldCredential.deviceId, [...aliases]);
    // Restarts for credentials that have run out by then would never end.
    const isUsable = () => isStillNeeded() && session.remainingMsOf(newCredential) > 0;
    if (isUsable()) await deps.prepareRestart?.().catch(() => {});
    // The next turn of the engine's queue may have begun since.
    if (isUsable()) await waitForIdleAndBlockTurns(oldCredential);
    if (isUsable()) return newCredential;
    void revoke(signIn.voktToken, { token: newCredential.token });
    if (!isStillNeeded()) return null;
    throw new GatewayCredentialError('bad-response', 'gateway issued an expired credential');
  }

  async function waitForIdleAndBlockTurns(credential: GatewayCredential): Promise<void> {
    do {
      if (turnsBlockedFor === credential) turnsBlockedFor = null;
      await session.idleSignal?.waitForIdle();
      if (session.record.credential !== credential) return;
      turnsBlockedFor = credential;
    } while (session.idleSignal?.isIdle?.() === false);
  }

  return {
    issue,
    revoke,
    scheduleNextCheck,
    cancelNextCheck,
    renewRefusedCredential() {
      const { credential } = session.record;
      if (credential === null || session.remainingMsOf(credential) <= 0) return;
      void runStep((held, signIn) => renew(held, signIn, true));
    },
    addAliases(modelAliases) {
      const pendingAliases = [...session.record.pendingAliases, ...modelAliases];
      session.record = { ...session.record, pendingAliases };
      void runStep(checkCredential);
    },
    handleIdleSignalAttached() {
      if (session.state !== 'reissue-pending') return;
      void runStep((credential, signIn) => reissue('idle-signal-attached', credential, signIn));
    },
    get isClosedToTurns() {
      return turnsBlockedFor !== null && turnsBlockedFor === session.record.credential;
    },
  };
}
