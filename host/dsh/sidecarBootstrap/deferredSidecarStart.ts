// Delays the engine's first start until there is a credential for the models and the account's tool configuration has
// been loaded. An engine that started earlier would soon have to restart. If the configuration can't be loaded, the
// engine starts without it after a few attempts. After `reset`, the next start waits in the same way.
import { type Clock, pause, realClock } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { SidecarManager } from '../sidecarManager.ts';

export const PC_CONFIG_GATE_MAX_ATTEMPTS = 3;
export const PC_CONFIG_GATE_RETRY_DELAY_MS = 3_000;

export interface DeferredSidecarStartDeps {
  getManager(): Pick<SidecarManager, 'currentState' | 'start'> | null;
  readonly logger: Pick<BoundedLogger, 'info' | 'warn' | 'error'>;
  /** Loads and applies the account's tool configuration. Returns false if the backend didn't provide it. */
  applyPcEffectiveConfigGate(): Promise<boolean>;
  readonly gateMaxAttempts?: number;
  readonly gateRetryDelayMs?: number;
  readonly clock?: Clock;
}

export interface DeferredSidecarStartController {
  /** Returns true if this call has started the engine or will start it later. */
  notifyCredentialAvailable(): boolean;
  notifyPcEffectiveConfigApplied(): boolean;
  isWaitingForCredentialStart(): boolean;
  reset(): void;
}

/**
 * What has happened since the last `reset`. If `applyConfigThenStart` is still running for an older epoch, it no longer starts
 * the engine.
 */
interface Epoch {
  startedOnce: boolean;
  credentialReady: boolean;
  /** Also true if the configuration couldn't be loaded after several attempts. */
  configApplied: boolean;
  gateRunning: boolean;
}

export function createDeferredSidecarStartController(
  deps: DeferredSidecarStartDeps,
): DeferredSidecarStartController {
  const { getManager, logger, clock = realClock } = deps;
  const maxAttempts = Math.max(1, deps.gateMaxAttempts ?? PC_CONFIG_GATE_MAX_ATTEMPTS);
  const retryDelayMs = Math.max(0, deps.gateRetryDelayMs ?? PC_CONFIG_GATE_RETRY_DELAY_MS);
  const createEpoch = (): Epoch => ({
    startedOnce: false,
    credentialReady: false,
    configApplied: false,
    gateRunning: false,
  });
  let epoch = createEpoch();

  const isEngineActive = () => ['starting', 'ready'].includes(getManager()?.currentState ?? '');

  const attemptStart = (reason: string): boolean => {
    const manager = getManager();
    if (epoch.startedOnce || !epoch.credentialReady || !epoch.configApplied || manager === null) return false;
    epoch.startedOnce = true;
    if (isEngineActive()) {
      logger.info('dsh sidecar already active; deferred first start not needed');
      return false;
    }
    logger.info(
      `dsh sidecar first start with gateway credential + pc effective config (plan A: single cold load; ${reason})`,
    );
    manager.start().catch((error: unknown) => logger.error(`sidecar start unhandled: ${error}`));
    return true;
  };

  const applyConfigThenStart = async (ownEpoch: Epoch): Promise<void> => {
    const isObsolete = () => ownEpoch !== epoch || ownEpoch.startedOnce;
    for (let attempt = 1; attempt <= maxAttempts && !isObsolete(); attempt += 1) {
      const isApplied = await deps.applyPcEffectiveConfigGate().catch(() => false);
      if (isObsolete()) break;
      if (isApplied) {
        ownEpoch.configApplied = true;
        attemptStart('pc effective config applied');
        break;
      }
      if (attempt < maxAttempts) await pause(retryDelayMs, clock);
    }
    ownEpoch.gateRunning = false;
    if (isObsolete() || ownEpoch.configApplied) return;
    logger.warn(
      'pc effective config gate exhausted; starting sidecar with current tool face (fallback semantics: own ' +
        'shard or fail-closed defaults; no brick)',
    );
    ownEpoch.configApplied = true;
    attemptStart('pc effective config gate exhausted');
  };

  const startApplyingConfig = (): boolean => {
    if (epoch.configApplied || epoch.gateRunning) return false;
    epoch.gateRunning = true;
    void applyConfigThenStart(epoch);
    return true;
  };

  return {
    notifyCredentialAvailable() {
      epoch.credentialReady = true;
      const hasStartedApplying = startApplyingConfig();
      return attemptStart('credential available') || (hasStartedApplying && !isEngineActive());
    },
    notifyPcEffectiveConfigApplied() {
      epoch.configApplied = true;
      return attemptStart('pc effective config applied');
    },
    isWaitingForCredentialStart() {
      return !epoch.startedOnce && (getManager()?.currentState ?? 'stopped') === 'stopped';
    },
    reset() {
      epoch = createEpoch();
    },
  };
}
