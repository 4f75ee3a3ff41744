// Sees to it that the running engine carries the current credential. An engine that lacks it is restarted once for
// everybody who asks; where that does not help, it gets no turns until it has the credential after all.
import { withTimeLimit } from '../../common/clock.ts';
import type { SharedSessionState } from './sessionState.ts';

export type DeliveryResult = { readonly ok: true; readonly restarted: boolean } | { readonly ok: false };

const NOT_RESTARTED: DeliveryResult = { ok: true, restarted: false };

export interface CredentialDelivery {
  /** Tells the engine's deferred first start that there is a credential. */
  notifyCredentialAvailable(): void;
  ensureCredentialDelivery(): Promise<DeliveryResult>;
  /** An engine that came up by another way than a delivery may carry the credential that a delivery failed on. */
  handleEngineReady(): void;
  /** The restart itself, also for a credential that replaces another. */
  restartEngine(): Promise<void>;
  /** Does nothing while the engine is being restarted anyway, nor again within minutes. */
  replaceRefusingEngine(): void;
  /** Waits for running turns, however long they take. */
  restartWhenIdle(isStillWanted: () => boolean): Promise<void>;
  forgetFirstStart(): void;
  /** Resolves once no controlled restart is running. */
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
  /** The first start is under way and will pick the credential up at launch. */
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
    // Its next launch reads the credential, unless the launch is what failed: then nobody else tries again.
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
      // Signed out or revoked meanwhile: nothing is left to deliver, and the state is no longer ours to set.
      if (token === null) return { ok: false };
      await restartEngine().catch(() => {});
      if (hasEngineCurrentToken()) return markDelivered();
      // A credential adopted after the launch needs one more.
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
      // It may have begun before the credential was there, or just after.
      if (hasEngineCurrentToken()) return;
    }
    const { promise, resolve } = Promise.withResolvers<void>();
    // In force before the engine is stopped: its end must not revoke the credential that it is to come back with.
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
    session.setRestingState();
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
      // One that refuses just after it was replaced would do so for ever.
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
