// Reacts to changes of the engine's state. If the engine is ready, opens the stream of its requests to the user. If it
// isn't, marks the running turns as failed, so that no page waits for them forever.
import type { SidecarState } from '../sidecarManager.ts';
import type { Bridge } from './bridge.ts';
import type { EngineManager } from './deps.ts';
import { failRunningTurns } from './following/subscription.ts';
import { purgeFilesAgain } from './services/durableLogs.ts';
import { dropSentPrompts } from './turns/clearing.ts';
import { synthesizedTurnFailureFor } from './turns/turnFailures.ts';

export interface EngineWatch {
  manager: EngineManager | null;
  detach(): void;
  /** When the engine last started. Turns that began earlier have ended, even if the engine's records don't say so. */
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
  const { decisions } = bridge;
  if (state === 'ready') {
    decisions.ensureEventsStream();
    decisions.ensureCloudAgentService();
    return;
  }
  if (state === 'starting') bridge.engineWatch.lastStartAt = bridge.clock.now();
  decisions.teardownEventsStream();
  const failure = synthesizedTurnFailureFor('runtime-unavailable');
  for (const subscription of bridge.subscriptions.values()) failRunningTurns(subscription, failure);
  for (const sessionId of bridge.turnsBySession.keys()) dropSentPrompts(bridge, sessionId);
  bridge.registry.disposeAll({
    kind: 'stream-error',
    code: 'runtime-unavailable',
    message: 'sidecar runtime left ready state',
  });
  purgeFilesAgain(bridge);
}

/**
 * Tells the gateway session how many running turns the pages follow, because it waits for them before it restarts the
 * engine.
 */
export function reportObservedActiveTurns(bridge: Bridge): void {
  const count = bridge.subscriptions.values().reduce((sum, { pipeline }) => sum + pipeline.runningTurns, 0);
  bridge.deps.getGatewaySession?.()?.noteObservedActiveTurns?.(count);
}
