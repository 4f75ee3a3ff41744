// If the engine wasn't ready in time, the manager restarts it at once. If that fails in the same way, this module tries
// again after a while, at most twice. After any other error, it doesn't try again, because the error would only be
// repeated.
import type { Clock, TimerHandle } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';

export const DEGRADED_SELF_HEAL_MAX_ROUNDS = 2;
export const DEGRADED_SELF_HEAL_ROUND_DELAYS_MS: readonly number[] = [30_000, 60_000];

export interface SelfHealDeps {
  readonly clock: Clock;
  readonly logger: Pick<BoundedLogger, 'warn'>;
  /** True if the engine has failed to start and hasn't been shut down since. */
  isDegraded(): boolean;
  wasTooSlow(): boolean;
  retry(): Promise<void>;
}

export function createSelfHeal({ clock, logger, isDegraded, wasTooSlow, retry }: SelfHealDeps) {
  let roundsUsed = 0;
  let timer: TimerHandle | null = null;
  let isRoundRunning = false;

  function scheduleRound(): void {
    if (!isDegraded() || timer !== null || isRoundRunning) return;
    if (!wasTooSlow() || roundsUsed >= DEGRADED_SELF_HEAL_MAX_ROUNDS) return;
    const delay = DEGRADED_SELF_HEAL_ROUND_DELAYS_MS[roundsUsed];
    roundsUsed += 1;
    const round = roundsUsed;
    logger.warn(
      `sidecar degraded self-heal: scheduling bounded retry round ${round}/${DEGRADED_SELF_HEAL_MAX_ROUNDS} ` +
        `in ${delay}ms (readiness-timeout path)`,
    );
    timer = clock.setTimeout(() => {
      timer = null;
      void runRound(round);
    }, delay);
  }

  async function runRound(round: number): Promise<void> {
    isRoundRunning = true;
    if (isDegraded()) {
      if (wasTooSlow()) {
        logger.warn(`sidecar degraded self-heal: retry round ${round} starting (reuse manual retry entry)`);
        await retry();
      } else
        logger.warn(
          'sidecar degraded self-heal: round skipped (last start failure not readiness-timeout; ' +
            'deterministic failure not retried)',
        );
    }
    isRoundRunning = false;
    scheduleRound();
  }

  return {
    /** Schedules the next attempt to start the engine, if one is allowed. */
    scheduleRound,
    cancelRound(): void {
      clock.clearTimeout(timer);
      timer = null;
    },
    /** Call this when the engine is ready. After the next failure, all attempts are allowed again. */
    resetRounds(): void {
      roundsUsed = 0;
    },
  };
}
