// If the account's tool configuration can't be loaded, the engine may start without some tools. This module then asks
// the backend again every few minutes. If the engine should have other tools, it is restarted when no turn is running.
import type { Clock, TimerHandle } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { PcConfigRefreshOutcome } from '../pcEffectiveConfig.ts';

const TOOLS_RECHECK_INTERVAL_MS = 300_000;

type Logger = Pick<BoundedLogger, 'info' | 'warn'>;

interface ToolsRecheckDeps {
  refresh(logger: Logger): Promise<PcConfigRefreshOutcome>;
  /** Returns the names of the tools that the engine would have if it started now. */
  enabledTools(): string;
  restartWhenIdle(isStillWanted: () => boolean): Promise<void>;
  readonly clock: Clock;
}

export function createToolsRecheck({ refresh, enabledTools, restartWhenIdle, clock }: ToolsRecheckDeps) {
  let timer: TimerHandle = null;
  let isStopped = false;
  let toolsOfEngine = '';
  const haveToolsChanged = () => enabledTools() !== toolsOfEngine;

  async function refreshToolConfig(logger: Logger): Promise<PcConfigRefreshOutcome> {
    const outcome = await refresh(logger);
    clock.clearTimeout(timer);
    if (outcome === 'applied-fallback' && !isStopped)
      timer = clock.setTimeout(() => void recheck(logger), TOOLS_RECHECK_INTERVAL_MS);
    return outcome;
  }

  async function recheck(logger: Logger): Promise<void> {
    if ((await refreshToolConfig(logger)) !== 'applied-fresh' || !haveToolsChanged()) return;
    logger.info('pc effective config came late; sidecar restarts for its tools once idle');
    await restartWhenIdle(haveToolsChanged);
  }

  return {
    refreshToolConfig,
    handleEngineStart(): void {
      toolsOfEngine = enabledTools();
    },
    stop(): void {
      isStopped = true;
      clock.clearTimeout(timer);
    },
  };
}
