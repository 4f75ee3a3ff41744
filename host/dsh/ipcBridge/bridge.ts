// The bridge's state in one record. Each concern is a module of functions that take it; what belongs to a session's
// turns goes through `turnsOf`, so that nothing of one turn is taken for another's.

import type { Clock } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { CloudDelegateConversationRegistry } from '../cloudDelegateConversationRegistry.ts';
import type { DshAccessModeAuthority } from '../permissionBroker/index.ts';
import type { ResourceContextStore } from '../resourceContext/index.ts';
import type { SubscriptionRegistry } from '../subscriptionRegistry.ts';
import type { DshTurnContextRegistry, DshTurnContextSnapshot } from '../turnContext/turnContext.ts';
import type { DshIpcBridgeDeps } from './deps.ts';
import type { Subscription } from './following/subscription.ts';
import type { BridgeParts } from './parts.ts';
import type { PromptHandover } from './prompts/promptHandover.ts';
import type { EngineWatch } from './runtimeWatcher.ts';
import type { GateInputs } from './turns/gateInputs.ts';
import type { HangWatch } from './turns/hangWatchdog.ts';
import { SessionTurns } from './turns/sessionTurns.ts';

export interface Bridge {
  readonly deps: DshIpcBridgeDeps;
  readonly parts: BridgeParts;
  readonly clock: Clock;
  readonly env: NodeJS.ProcessEnv;
  /** Every line passes the bridge's redactor. */
  readonly logger: Pick<BoundedLogger, 'info' | 'warn' | 'error'>;
  /** Knows the pages and their streams; tells the bridge of every subscription that ends. */
  readonly registry: SubscriptionRegistry;
  readonly subscriptions: Map<string, Subscription>;
  readonly turnsBySession: Map<string, SessionTurns>;
  readonly handovers: Set<PromptHandover>;
  readonly contextStore: ResourceContextStore;
  readonly accessMode: DshAccessModeAuthority;
  readonly turnContexts: DshTurnContextRegistry;
  readonly delegatedConversations: CloudDelegateConversationRegistry | null;
  readonly gateInputs: GateInputs;
  readonly engineWatch: EngineWatch;
  readonly hangWatch: HangWatch;
}

export function turnsOf(bridge: Bridge, sessionId: string): SessionTurns {
  const turns = bridge.turnsBySession.get(sessionId) ?? new SessionTurns(bridge.clock.now);
  bridge.turnsBySession.set(sessionId, turns);
  return turns;
}

export function subscriptionsOf(bridge: Bridge, sessionId: string): Subscription[] {
  return [...bridge.subscriptions.values()].filter((subscription) => subscription.sessionId === sessionId);
}

/** How many turns the session's subscriptions see running. */
export function sessionRunningTurns(bridge: Bridge, sessionId: string): number {
  return subscriptionsOf(bridge, sessionId).reduce((sum, { pipeline }) => sum + pipeline.runningTurns, 0);
}

/** The consent under which the running turn was accepted; the user may have changed it since. */
export function aiReadOf(bridge: Bridge, sessionId: string): boolean {
  return bridge.accessMode.aiReadFor(sessionId, turnsOf(bridge, sessionId).runningRequestId);
}

/** The settings under which the running turn was accepted, or those of the session's newest one. */
export function turnContextOf(
  bridge: Bridge,
  sessionId: string,
  requestId = turnsOf(bridge, sessionId).runningRequestId,
): DshTurnContextSnapshot | null {
  const own = requestId === undefined ? null : bridge.turnContexts.lookup(sessionId, requestId);
  return own ?? bridge.turnContexts.lookupLatest(sessionId);
}
