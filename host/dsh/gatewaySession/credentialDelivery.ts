// Makes sure that the running engine has the current credential. An engine gets its credential when it starts, so a new
// credential needs a restart. If the restart fails, no turns can start until the engine has the credential.
import { withTimeLimit } from '../../common/clock.ts';
import type { SharedSessionState } from './sessionState.ts';

export type DeliveryResult = { readonly ok: true; readonly restarted: boolean } | { readonly ok: false };

const NOT_RESTARTED: DeliveryResult = { ok: true, restarted: false };

export interface CredentialDelivery {
  /** Starts the engine if its first start has waited for a credential. */
  notifyCredentialAvailable(): void;
  ensureCredentialDelivery(): Promise<DeliveryResult>;
  /** Call this when the engine is ready. Allows turns again if the engine now has the credential. */
  handleEngineReady(): void;
  /**
   * Restarts the engine with the current credential. If another restart is running, waits for it first, and restarts
   * the engine again only if it lacks the current credential.
   */
  restartEngine(): Promise<void>;
  /**
   * Restarts an engine that no longer accepts the host's commands. Does nothing if a restart is running, or if the last
   * such restart was only minutes ago.
   */
  replaceRefusingEngine(): void;
  /**
   * Waits until no turn is running, then restarts the engine. Doesn't restart it if there is no credential, if
   * `isStillWanted` returns false, or if another restart is running.
   */
  restartWhenIdle(isStillWanted: () => boolean): Promise<void>;
  forgetFirstStart(): void;
  /** Resolves when the restarts that are running now have ended. */
  waitForRestarts(): Promise<void>;
  readonly isDelivering: boolean;
  readonly isRestarting: boolean;
}

export function createCredentialDelivery(
  session: SharedSessionState,
  scheduleNextCheck: () => void,
): CredentialDelivery {
  const { deps, timings } = session;
  const { logger } = deps;
  /** Set when the engine's first start is requested: the engine gets the credential at that start. */
  let firstSpawnPending = false;
  let currentDelivery: Promise<DeliveryResult> | null = null;
  let currentRestart: Promise<void> | null = null;
  let lastReplacedAt = Number.NEGATIVE_INFINITY;

  const currentToken = () => session.record.credential?.token ?? null;

  async function ensureCredentialDelivery(): Promise<DeliveryResult> {
    while (currentRestart !== null && currentDelivery === null) await currentRestart;
    if (currentDelivery !== null) return currentDelivery;
    const engine = deps.sidecarDeliveryProbe?.() ?? null;
    const token = currentToken();
    if (engine === null || token === null) return NOT_RESTARTED;
    // A stopped engine gets the credential when it starts. But if the last restart failed, try another restart now.
    if (!engine.running && !session.deliveryBlocked) return NOT_RESTARTED;
    if (engine.running && engine.deliveredToken === token) {
      firstSpawnPending = false;
      return session.deliveryBlocked ? markDelivered() : NOT_RESTARTED;
    }
    if (firstSpawnPending && engine.deliveredToken === null) return NOT_RESTARTED;
    return startDelivery('sidecar running without current token');
  }

  function startDelivery(reason: string): Promise<DeliveryResult> {
    logger.info(`gateway credential delivery restart starting (${reason})`);
    currentDelivery = restartForDelivery().finally(() => {
      currentDelivery = null;
    });
    return currentDelivery;
  }

  async function restartForDelivery(): Promise<DeliveryResult> {
    firstSpawnPending = false;
    await cancelActiveTurns();
    await waitForDeliveryIdle();
    if (!deps.restartSidecar) {
      logger.warn('gateway delivery restart skipped: restart hook not wired');
      return NOT_RESTARTED;
    }
    await deps.prepareRestart?.().catch(() => {});
    for (;;) {
      const token = currentToken();
      // The user has signed out or the credential was revoked, so there is nothing to deliver.
      if (token === null) return { ok: false };
      await restartEngine().catch(() => {});
      if (hasEngineCurrentToken()) return markDelivered();
      // If the credential was replaced during the restart, the loop restarts the engine once more.
      if (currentToken() === token) return markDeliveryFailed();
    }
  }

  async function cancelActiveTurns(): Promise<void> {
    try {
      if (deps.cancelActiveTurns) await session.withCallTimeout(deps.cancelActiveTurns());
    } catch {
      logger.warn('gateway delivery cancel-active-turns hook failed (continuing)');
    }
  }

  async function waitForDeliveryIdle(): Promise<void> {
    if (session.idleSignal === null) return;
    const createTimeoutError = () => new Error('turns still running');
    await withTimeLimit(
      session.idleSignal.waitForIdle(),
      timings.deliveryIdleWaitMs,
      createTimeoutError,
      deps.clock,
    ).catch(() => {});
  }

  async function restartEngine(): Promise<void> {
    while (currentRestart !== null) {
      await currentRestart;
      // That restart may have used an older credential: then the engine must be restarted again.
      if (hasEngineCurrentToken()) return;
    }
    const { promise, resolve } = Promise.withResolvers<void>();
    // Set this before the engine stops. Otherwise, its stop would revoke the credential that the new engine needs.
    currentRestart = promise;
    try {
      await deps.restartSidecar?.();
    } finally {
      currentRestart = null;
      resolve();
    }
  }

  async function restartWhenIdle(isStillWanted: () => boolean): Promise<void> {
    const { idleSignal } = session;
    if (idleSignal === null) return;
    do await idleSignal.waitForIdle();
    while (idleSignal.isIdle?.() === false);
    if (isRestarting() || currentToken() === null || !isStillWanted()) return;
    await restartEngine().catch(() => {});
  }

  const isRestarting = () => currentDelivery !== null || currentRestart !== null;

  function hasEngineCurrentToken(): boolean {
    const engine = deps.sidecarDeliveryProbe?.();
    return (
      engine?.running === true && engine.deliveredToken !== null && engine.deliveredToken === currentToken()
    );
  }

  function markDelivered(): DeliveryResult {
    session.deliveryBlocked = false;
    if (session.state === 'degraded') session.setState('active', null);
    scheduleNextCheck();
    logger.info('gateway credential delivered via controlled sidecar restart');
    return { ok: true, restarted: true };
  }

  function markDeliveryFailed(): DeliveryResult {
    session.deliveryBlocked = true;
    session.setActiveOrDegraded();
    logger.error('gateway credential delivery restart failed (fail-closed; new turns blocked)');
    scheduleNextCheck();
    return { ok: false };
  }

  return {
    notifyCredentialAvailable() {
      if (session.record.credential === null || !deps.deferredSidecarStart) return;
      if (!deps.deferredSidecarStart()) return;
      firstSpawnPending = true;
      logger.info('gateway credential available; deferred sidecar start initiated (single cold load)');
    },
    ensureCredentialDelivery,
    handleEngineReady() {
      if (session.deliveryBlocked && currentDelivery === null && hasEngineCurrentToken()) markDelivered();
    },
    restartEngine,
    replaceRefusingEngine() {
      const now = deps.clock.now();
      // If the engine refuses again soon after a restart, another restart wouldn't help.
      if (isRestarting() || now - lastReplacedAt < timings.idleRecheckIntervalMs) return;
      lastReplacedAt = now;
      void startDelivery('sidecar refuses its client');
    },
    restartWhenIdle,
    forgetFirstStart() {
      firstSpawnPending = false;
    },
    async waitForRestarts() {
      await Promise.allSettled([currentDelivery, currentRestart]);
    },
    get isDelivering() {
      return currentDelivery !== null;
    },
    get isRestarting() {
      return isRestarting();
    },
  };
}
