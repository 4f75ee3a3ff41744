// The agent bridge connects the page with the local agent: it answers the page's requests, starts turns, and sends the
// page the events of running turns. The application creates one bridge when it starts.
import { DSH_BRIDGE_CHANNELS, type DshBridgeResult } from '#shared/protocol/bridgeTables.ts';
import type { Caller } from '../common/callerCheck.ts';
import { createBridge } from './ipcBridge/assembly.ts';
import type { Bridge } from './ipcBridge/bridge.ts';
import type { DshIpcBridgeDeps } from './ipcBridge/deps.ts';
import { dispatch } from './ipcBridge/requests/dispatch.ts';
import { stopWatching } from './ipcBridge/runtimeWatcher.ts';
import { clearSessionState } from './ipcBridge/turns/clearing.ts';

export { originOf as urlOriginOf } from '../common/callerCheck.ts';
export * from '../localWorkspace/access.ts';
export type { DshIpcBridgeDeps, ShellBridgeDeps } from './ipcBridge/deps.ts';
export { checkPayload, verifySender, withinObjectDepth } from './ipcBridge/requests/payloadCheck.ts';
export { err, notImplemented, sanitizeCode } from './ipcBridge/results.ts';
export { isCitationGatePartialWaived } from './ipcBridge/turns/citationGate.ts';

export const createDshIpcBridge = (deps: DshIpcBridgeDeps) => connectToPage(createBridge(deps));

/** Answers the page's requests from now on. */
export function connectToPage(bridge: Bridge) {
  const handleRequest = (channel: string, caller: Caller, input: unknown): Promise<DshBridgeResult> =>
    dispatch(bridge, channel, caller, input);
  for (const channel of DSH_BRIDGE_CHANNELS)
    bridge.deps.handle(channel, (caller, input) => handleRequest(channel, caller, input));
  return {
    dispatch: handleRequest,
    registry: bridge.registry,
    /** Closes all subscriptions and streams. The bridge still answers later requests, which can open new streams. */
    dispose(): void {
      stopWatching(bridge);
      bridge.decisions.teardownEventsStream();
      bridge.registry.disposeAll();
      for (const listener of [...bridge.queueListeners.values()]) listener.close();
      clearSessionState(bridge, 'disposal');
    },
  };
}
