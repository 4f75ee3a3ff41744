// Tries a degraded engine again after a while, a few times only. A start that was merely too slow is worth that; one
// that failed for another reason would fail again.
import type { Clock, TimerHandle } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';

export const DEGRADED_SELF_HEAL_MAX_ROUNDS = 2;
export const DEGRADED_SELF_HEAL_ROUND_DELAYS_MS: readonly number[] = [30_000, 60_000];

export interface SelfHealDeps {
  readonly clock: Clock;
  readonly logger: Pick<BoundedLogger, 'warn'>;
  /** Whether the engine is degraded and still wanted. */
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
    /** Does nothing where no round is due. */
    scheduleRound,
    cancelRound(): void {
      clock.clearTimeout(timer);
      timer = null;
    },
    /** For an engine that has come up: the next trouble gets all rounds again. */
    resetRounds(): void {
      roundsUsed = 0;
    },
  };
}
