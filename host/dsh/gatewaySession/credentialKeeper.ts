// Keeps the model credential valid: renews it before it expires, and replaces it if it can't be renewed.
import { randomUUID } from 'node:crypto';
import type { TimerHandle } from '../../common/clock.ts';
import {
  CREDENTIAL_ABSOLUTE_TTL_MS,
  MAX_CLOCK_DIFFERENCE_MS,
  MAX_CONSECUTIVE_FAILURES,
  MAX_TIMER_MS,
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

/** In these states, renewing or replacing the credential has failed or must wait. The next check is delayed. */
const TROUBLED_STATES: readonly GatewaySessionState[] = ['reissue-pending', 'expired', 'degraded'];

export interface CredentialKeeper {
  issue(voktToken: string, deviceId: string, modelAliases: readonly string[]): Promise<GatewayCredential>;
  /** Never throws, and takes no longer than the request timeout. */
  revoke(voktToken: string, request: GatewayRevokeRequest): Promise<void>;
  /** Sets the timer for the next check. If a timer is already set, replaces it. */
  scheduleNextCheck(): void;
  cancelNextCheck(): void;
  /**
   * Call this when the gateway has refused a model request because of the credential. Renews the credential. If the
   * gateway refuses the renewal, too, the credential counts as expired.
   */
  renewRefusedCredential(): void;
  /** Replaces the credential with one that also covers these models, but only when no turn is running. */
  addAliases(modelAliases: readonly string[]): void;
  handleIdleSignalAttached(): void;
  /** True while the credential is being replaced. No turn may start then, because the engine is about to restart. */
  readonly isClosedToTurns: boolean;
}

/** Returns the wanted models that the credential doesn't cover. */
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
  /** The credential that is being renewed or replaced. An earlier credential's renewal may still be running. */
  let credentialInProgress: GatewayCredential | null = null;
  /** While this credential is being replaced, no new turn may start. */
  let credentialBlockingTurns: GatewayCredential | null = null;
  let lastFailureKind: string | null = null;
  /** The credential that the last successful renewal or replacement returned. */
  let lastRefreshedCredential: GatewayCredential | null = null;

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
    const timerDueAt = Math.min(dueAt, startedAt + MAX_TIMER_MS);
    checkTimer = clock.setTimeout(() => {
      const now = clock.now();
      // If the clock was set back, correct the times that were calculated with the old clock.
      const setBackMs = now < startedAt ? timerDueAt - now : 0;
      session.clockLeadMs -= setBackMs;
      if (now >= dueAt - setBackMs) void runStep(checkCredential);
      else scheduleCheckAt(dueAt - setBackMs);
    }, timerDueAt - startedAt);
  }

  function delayOfNextCheck(credential: GatewayCredential): number {
    const remainingMs = session.remainingMsOf(credential);
    if (TROUBLED_STATES.includes(session.state)) {
      // Check no later than the credential expires: no turn can start after that.
      const limit = remainingMs > 0 ? remainingMs : timings.idleRecheckIntervalMs;
      return Math.min(timings.idleRecheckIntervalMs, limit);
    }
    if (remainingMs <= 0 || session.record.pendingAliases.length > 0) return 0;
    const msUntilDue = remainingMs - timings.renewThresholdMs + 1;
    // A credential with a very short lifetime is always due for renewal, so wait between renewals.
    if (msUntilDue < 1 && credential === lastRefreshedCredential && session.consecutiveFailures === 0)
      return Math.min(timings.idleRecheckIntervalMs, remainingMs / 2);
    return Math.max(msUntilDue, 1);
  }

  /** Runs the step, unless another step for this credential is running. Then schedules the next check. */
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
    // Another try wouldn't help: the user must sign in again, or the engine must first get the credential.
    if (state === 'degraded' && (session.deliveryBlocked || lastFailureKind === 'auth-required')) return;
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
    lastRefreshedCredential = credential;
    session.consecutiveFailures = 0;
    session.setActiveOrDegraded(null);
  }

  function recordRefreshFailure(error: unknown, credential: GatewayCredential): void {
    if (session.record.credential !== credential) return;
    lastFailureKind = error instanceof GatewayCredentialError ? error.kind : 'unknown';
    session.consecutiveFailures += 1;
    logger.warn(`gateway refresh failed (${lastFailureKind}); consecutive=${session.consecutiveFailures}`);
    if (session.consecutiveFailures >= MAX_CONSECUTIVE_FAILURES) {
      session.setState('degraded', 'relogin-required');
      logger.error('gateway refresh failures exhausted; re-login required');
    } else if (lastFailureKind === 'auth-required' && session.remainingMsOf(credential) <= 0)
      session.setState('expired', 'credential-expired');
    else if (session.state !== 'reissue-pending' && session.state !== 'expired')
      session.setActiveOrDegraded();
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
      // The engine uses the old credential until it stops, so revoke that credential only after the restart.
      await delivery.restartEngine().finally(() => revoke(signIn.voktToken, { token: oldCredential.token }));
      logger.info(`gateway credential reissued (${trigger})`);
    } catch (error) {
      recordRefreshFailure(error, heldCredential);
    } finally {
      if (credentialBlockingTurns === oldCredential) credentialBlockingTurns = null;
    }
  }

  /**
   * Waits until no turn is running, blocks new turns, and requests a new credential. Returns null if the old credential
   * needn't be replaced any more.
   */
  async function obtainReplacement(
    oldCredential: GatewayCredential,
    signIn: SignIn,
  ): Promise<GatewayCredential | null> {
    const isStillNeeded = () =>
      !session.disposed && session.record.credential === oldCredential && !delivery.isDelivering;
    await waitForIdleAndBlockTurns(oldCredential);
    if (!isStillNeeded()) return null;
    // Remove the new models from the list before requesting them: if the gateway refuses them, the next try must not
    // fail for the same reason.
    const aliases = new Set([...oldCredential.modelAliases, ...session.record.pendingAliases]);
    session.record = { ...session.record, pendingAliases: [] };
    const newCredential = await issue(signIn.voktToken, oldCredential.deviceId, [...aliases]);
    // Don't use a credential that has expired already: the engine would be restarted again and again.
    const isUsable = () => isStillNeeded() && session.remainingMsOf(newCredential) > 0;
    if (isUsable()) await deps.prepareRestart?.().catch(() => {});
    // Meanwhile, the engine may have started the next prompt of its queue.
    if (isUsable()) await waitForIdleAndBlockTurns(oldCredential);
    if (isUsable()) return newCredential;
    void revoke(signIn.voktToken, { token: newCredential.token });
    if (!isStillNeeded()) return null;
    throw new GatewayCredentialError('bad-response', 'gateway issued an expired credential');
  }

  async function waitForIdleAndBlockTurns(credential: GatewayCredential): Promise<void> {
    do {
      if (credentialBlockingTurns === credential) credentialBlockingTurns = null;
      await session.idleSignal?.waitForIdle();
      if (session.record.credential !== credential) return;
      credentialBlockingTurns = credential;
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
      return credentialBlockingTurns !== null && credentialBlockingTurns === session.record.credential;
    },
  };
}
