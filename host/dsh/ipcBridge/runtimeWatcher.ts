// Follows the engine's state for the bridge: opens what needs a running engine, and ends what waits for an engine
// that is gone, so that no page does so for ever.
import type { SidecarState } from '../sidecarManager.ts';
import type { Bridge } from './bridge.ts';
import type { EngineManager } from './deps.ts';
import { failRunningTurns } from './following/subscription.ts';
import { purgeLogsAgain } from './services/durableLogs.ts';
import { endSentPrompts } from './turns/clearing.ts';
import { synthesizedTurnFailureFor } from './turns/turnFailures.ts';

export interface EngineWatch {
  manager: EngineManager | null;
  detach(): void;
  /** When the engine was last heard to start: turns from before that have ended, whatever their records say. */
  lastStartAt: number | null;
}

export function createEngineWatch(): EngineWatch {
  return { manager: null, detach() {}, lastStartAt: null };
}

export function ensureManagerWatcher(bridge: Bridge): void {
  const watch = bridge.engineWatch;
  const manager = bridge.deps.getManager();
  if (manager === null || manager === watch.manager) return;
  watch.detach();
  watch.manager = manager;
  watch.detach = manager.onStateChange((state) => handleEngineState(bridge, state));
}

export function stopWatching({ engineWatch }: Bridge): void {
  engineWatch.detach();
  engineWatch.manager = null;
  engineWatch.detach = () => {};
}

function handleEngineState(bridge: Bridge, state: SidecarState): void {
  const { decisions } = bridge.parts;
  if (state === 'ready') {
    decisions?.ensureEventsStream();
    decisions?.ensureCloudAgentService();
    return;
  }
  if (state === 'starting') bridge.engineWatch.lastStartAt = bridge.clock.now();
  decisions?.teardownEventsStream();
  const failure = synthesizedTurnFailureFor('runtime-unavailable');
  for (const subscription of bridge.subscriptions.values()) failRunningTurns(subscription, failure);
  for (const sessionId of bridge.turnsBySession.keys()) endSentPrompts(bridge, sessionId);
  bridge.registry.disposeAll({
    kind: 'stream-error',
    code: 'runtime-unavailable',
    message: 'sidecar runtime left ready state',
  });
  purgeLogsAgain(bridge);
}

/** Tells the gateway session how many turns run, so that it restarts the engine only between them. */
export function reportObservedActiveTurns(bridge: Bridge): void {
  const count = bridge.subscriptions.values().reduce((sum, { pipeline }) => sum + pipeline.runningTurns, 0);
  bridge.deps.getGatewaySession?.()?.noteObservedActiveTurns?.(count);
}
