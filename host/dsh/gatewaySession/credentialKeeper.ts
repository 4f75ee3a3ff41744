// Keeps the credential alive: renews it before it runs out, replaces it by a new one when it cannot be extended,
// and gives it back when its time is over.
import { randomUUID } from 'node:crypto';
import type { TimerHandle } from '../../common/clock.ts';
import {
  CLOCK_LOOK_INTERVAL_MS,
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
const RECHECKED_STATES: readonly GatewaySessionState[] = ['reissue-pending', 'expired', 'degraded'];

export interface CredentialKeeper {
  issue(voktToken: string, deviceId: string, modelAliases: readonly string[]): Promise<GatewayCredential>;
  /** Never fails and ends within the call limit. */
  revoke(voktToken: string, request: GatewayRevokeRequest): Promise<void>;
  /** One check waits at a time; each call replaces the one before. */
  scheduleNextCheck(): void;
  cancelNextCheck(): void;
  /** For a credential that the model gateway refuses: where its renewal is refused, too, it has run out. */
  renewRefused(): void;
  /** Has the credential replaced between turns by one that covers these, too. */
  addAliases(modelAliases: readonly string[]): void;
  noteIdleSignalAttached(): void;
  /** True from the idle moment in which the credential is replaced until the engine's restart begins. */
  readonly refusesTurns: boolean;
}

/** Which of these the credential doesn't cover. */
export function aliasesBeyond(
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
  let inHand: GatewayCredential | null = null;
  /** The credential whose replacement keeps new turns out. */
  let closedFor: GatewayCredential | null = null;
  let lastFailure: string | null = null;
  /** The credential as the last refresh left it. */
  let refreshed: GatewayCredential | null = null;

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
    const credential = await session.within(client.issue(voktToken, request));
    deps.redactor.register(credential.token);
    const lead = clock.now() - credential.issuedAt;
    session.clockLeadMs = Math.abs(lead) > MAX_CLOCK_DIFFERENCE_MS ? lead : 0;
    return credential;
  }

  async function revoke(voktToken: string, request: GatewayRevokeRequest): Promise<void> {
    const unreachable = () => logger.warn('gateway revoke failed: unreachable');
    await session.within(client.revoke(voktToken, request)).catch(unreachable);
  }

  function cancelNextCheck(): void {
    clock.clearTimeout(checkTimer);
    checkTimer = null;
  }

  function scheduleNextCheck(): void {
    cancelNextCheck();
    const { credential } = session.record;
    if (session.disposed || credential === null) return;
    checkAt(clock.now() + delayOfNextCheck(credential));
  }

  function checkAt(dueAt: number): void {
    const startedAt = clock.now();
    const lookAt = Math.min(dueAt, startedAt + CLOCK_LOOK_INTERVAL_MS);
    checkTimer = clock.setTimeout(() => {
      const now = clock.now();
      // A clock that was set back takes the gateway's times and the next check with it.
      const setBackMs = now < startedAt ? lookAt - now : 0;
      session.clockLeadMs -= setBackMs;
      if (now >= dueAt - setBackMs) void runStep(check);
      else checkAt(dueAt - setBackMs);
    }, lookAt - startedAt);
  }

  function delayOfNextCheck(credential: GatewayCredential): number {
    const remaining = session.remainingOf(credential);
    if (RECHECKED_STATES.includes(session.state)) {
      // Not after the credential's end: from then on the user would be asked to sign in again.
      const limit = remaining > 0 ? remaining : timings.idleRecheckIntervalMs;
      return Math.min(timings.idleRecheckIntervalMs, limit);
    }
    if (remaining <= 0 || session.record.furtherAliases.length > 0) return 0;
    const untilDue = remaining - timings.renewThresholdMs + 1;
    // Where a fresh credential is due at once, by a short lifetime, renewing would never pause.
    if (untilDue < 1 && credential === refreshed && session.consecutiveFailures === 0)
      return Math.min(timings.idleRecheckIntervalMs, remaining / 2);
    return Math.max(untilDue, 1);
  }

  /** One step at a time for a credential; what comes next is scheduled at its end. */
  async function runStep(step: (credential: GatewayCredential, signIn: SignIn) => Promise<void>) {
    const { credential, signIn } = session.record;
    if (session.disposed || credential === null || signIn === null || credential === inHand) return;
    inHand = credential;
    await step(credential, signIn);
    if (inHand === credential) inHand = null;
    scheduleNextCheck();
  }

  async function check(credential: GatewayCredential, signIn: SignIn): Promise<void> {
    const { state } = session;
    // Only a new sign-in or a delivery helps here; what the network or the gateway did may have passed.
    if (state === 'degraded' && (session.deliveryBlocked || lastFailure === 'auth-required')) return;
    const remaining = session.remainingOf(credential);
    if (remaining > 0) {
      if (session.record.furtherAliases.length > 0) await reissue('further-aliases', credential, signIn);
      else if (remaining < timings.renewThresholdMs) await renew(credential, signIn);
    } else if (RECHECKED_STATES.includes(state)) await reissue('recheck', credential, signIn);
    else {
      session.enter('expired', 'credential-expired');
      logger.warn('gateway credential expired; new turns blocked until re-bootstrap');
      await reissue('expired', credential, signIn);
    }
  }

  async function renew(credential: GatewayCredential, signIn: SignIn, isRefused = false): Promise<void> {
    session.enter('renewing');
    try {
      const answer = await session.within(client.renew(signIn.voktToken, credential.token));
      if (session.record.credential !== credential) return;
      const expiresAt = Math.min(answer.expiresAt, credential.issuedAt + CREDENTIAL_ABSOLUTE_TTL_MS);
      if (expiresAt <= credential.expiresAt)
        throw new GatewayCredentialError('renew-rejected', 'gateway renew did not extend credential');
      holdRefreshed({ ...credential, expiresAt });
    } catch (error) {
      const { kind, isRefusal } = error instanceof GatewayCredentialError ? error : {};
      if (isRefused && isRefusal && session.record.credential === credential)
        session.record = { ...session.record, credential: { ...credential, expiresAt: 0 } };
      else if (kind === 'renew-rejected') await reissue('renew-rejected', credential, signIn);
      else recordRefreshFailure(error, credential);
    }
  }

  function holdRefreshed(credential: GatewayCredential): void {
    const furtherAliases = aliasesBeyond(credential, session.record.furtherAliases);
    session.record = { ...session.record, credential, furtherAliases };
    refreshed = credential;
    session.consecutiveFailures = 0;
    session.rest(null);
  }

  function recordRefreshFailure(error: unknown, credential: GatewayCredential): void {
    if (session.record.credential !== credential) return;
    lastFailure = error instanceof GatewayCredentialError ? error.kind : 'unknown';
    session.consecutiveFailures += 1;
    logger.warn(`gateway refresh failed (${lastFailure}); consecutive=${session.consecutiveFailures}`);
    if (session.consecutiveFailures >= MAX_CONSECUTIVE_FAILURES) {
      session.enter('degraded', 'relogin-required');
      logger.error('gateway refresh failures exhausted; re-login required');
    } else if (lastFailure === 'auth-required' && session.remainingOf(credential) <= 0)
      session.enter('expired', 'credential-expired');
    else if (session.state !== 'reissue-pending' && session.state !== 'expired') session.rest();
  }

  async function reissue(trigger: ReissueTrigger, old: GatewayCredential, signIn: SignIn): Promise<void> {
    if (session.record.credential !== old || session.deliveryBlocked) return;
    session.enter('reissue-pending');
    if (delivery.isDelivering) return;
    if (session.idleSignal === null) {
      logger.info('gateway reissue waiting for idle signal (frozen until S2-02/S2-03 wiring)');
      return;
    }
    let held = old;
    try {
      const fresh = await obtainReplacement(old, signIn);
      if (fresh === null) return;
      held = fresh;
      session.deliveryBlocked = false;
      holdRefreshed(fresh);
      // The engine works with the old one until it has been stopped.
      await delivery.restartEngine().finally(() => revoke(signIn.voktToken, { token: old.token }));
      logger.info(`gateway credential reissued (${trigger})`);
    } catch (error) {
      recordRefreshFailure(error, held);
    } finally {
      if (closedFor === old) closedFor = null;
    }
  }

  /** Comes when no turn is running, and keeps new ones out; null when the old credential is no longer held. */
  async function obtainReplacement(
    old: GatewayCredential,
    signIn: SignIn,
  ): Promise<GatewayCredential | null> {
    const isWanted = () => !session.disposed && session.record.credential === old && !delivery.isDelivering;
    await closeToTurns(old);
    if (!isWanted()) return null;
    // Taken out before they are asked for: the gateway may refuse them, and the next try must not fail for that.
    const aliases = new Set([...old.modelAliases, ...session.record.furtherAliases]);
    session.record = { ...session.record, furtherAliases: [] };
    const fresh = await issue(signIn.voktToken, old.deviceId, [...aliases]);
    // Restarts for credentials that have run out by then would never end.
    const isUsable = () => isWanted() && session.remainingOf(fresh) > 0;
    if (isUsable()) await deps.prepareRestart?.().catch(() => {});
    // The next turn of the engine's queue may have begun since.
    if (isUsable()) await closeToTurns(old);
    if (isUsable()) return fresh;
    void revoke(signIn.voktToken, { token: fresh.token });
    if (!isWanted()) return null;
    throw new GatewayCredentialError('bad-response', 'gateway issued an expired credential');
  }

  async function closeToTurns(credential: GatewayCredential): Promise<void> {
    do {
      if (closedFor === credential) closedFor = null;
      await session.idleSignal?.waitForIdle();
      if (session.record.credential !== credential) return;
      closedFor = credential;
    } while (session.idleSignal?.isIdle?.() === false);
  }

  return {
    issue,
    revoke,
    scheduleNextCheck,
    cancelNextCheck,
    renewRefused() {
      const { credential } = session.record;
      if (credential === null || session.remainingOf(credential) <= 0) return;
      void runStep((held, signIn) => renew(held, signIn, true));
    },
    addAliases(modelAliases) {
      const furtherAliases = [...session.record.furtherAliases, ...modelAliases];
      session.record = { ...session.record, furtherAliases };
      void runStep(check);
    },
    noteIdleSignalAttached() {
      if (session.state !== 'reissue-pending') return;
      void runStep((credential, signIn) => reissue('idle-signal-attached', credential, signIn));
    },
    get refusesTurns() {
      return closedFor !== null && closedFor === session.record.credential;
    },
  };
}
