// The bridge's state in one record. Each concern is a module of functions that take it; what belongs to a session's
// turns goes through `turnsOf`, so that nothing of one turn is taken for another's.
import type { DshAccessMode } from '../../../src/services/dsh/accessMode.ts';
import type { Clock } from '../../common/clock.ts';
import { type ApprovalWorkspaceContext, getLocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { CloudDelegateConversationRegistry } from '../cloudDelegateConversationRegistry.ts';
import type { DshAccessModeAuthority } from '../permissionBroker/index.ts';
import type { ResourceContextStore } from '../resourceContext/index.ts';
import type { SubscriptionRegistry } from '../subscriptionRegistry.ts';
import { askingSessionOf } from '../tools/toolServices.ts';
import type { DshTurnContextRegistry, DshTurnContextSnapshot } from '../turnContext/turnContext.ts';
import type { TurnSnapshots } from '../turnContext/turnSnapshots.ts';
import type { DshIpcBridgeDeps } from './deps.ts';
import type { QueueListener } from './following/queueListener.ts';
import type { Subscription } from './following/subscription.ts';
import type { BridgeParts } from './parts.ts';
import type { PendingPrompt } from './prompts/promptHandover.ts';
import type { EngineWatch } from './runtimeWatcher.ts';
import type { ArtifactSlot } from './services/artifactService.ts';
import type { CloudFiles } from './turns/cloudFiles.ts';
import type { GateInputs } from './turns/gateInputs.ts';
import type { HangWatch } from './turns/hangWatchdog.ts';
import { SessionTurns } from './turns/sessionTurns.ts';
import type { ShownCitations } from './turns/shownCitations.ts';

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
  /** The host's own streams, of sessions that no page follows. */
  readonly queueListeners: Map<string, QueueListener>;
  readonly turnsBySession: Map<string, SessionTurns>;
  readonly pendingPrompts: Set<PendingPrompt>;
  readonly contextStore: ResourceContextStore;
  readonly accessMode: DshAccessModeAuthority;
  readonly turnContexts: DshTurnContextRegistry;
  /** In which workspace each prompt was asked. Kept when the session is left: it goes on there. */
  readonly promptWorkspaces: TurnSnapshots<string>;
  readonly artifacts: ArtifactSlot;
  /** Deleted for good since the engine started; it may write their logs anew until it stops. */
  readonly purgedSessions: Set<string>;
  readonly delegatedConversations: CloudDelegateConversationRegistry | null;
  readonly gateInputs: GateInputs;
  readonly shownCitations: ShownCitations;
  readonly cloudFiles: CloudFiles;
  readonly engineWatch: EngineWatch;
  readonly hangWatch: HangWatch;
}

/** To be compared after each wait of what is done for the user. */
export function currentSignInIdOf({ deps }: Bridge): number | null {
  return deps.currentSignIn ? deps.currentSignIn() : 0;
}

export function turnsOf(bridge: Bridge, sessionId: string): SessionTurns {
  const turns = bridge.turnsBySession.get(sessionId) ?? new SessionTurns(bridge.clock.now);
  bridge.turnsBySession.set(sessionId, turns);
  return turns;
}

export function subscriptionsOf(bridge: Bridge, sessionId: string): Subscription[] {
  return [...bridge.subscriptions.values()].filter((subscription) => subscription.sessionId === sessionId);
}

/** The host's own, and those of pages. One that is lost for good may keep its page for a while. */
export function streamsOf(bridge: Bridge, sessionId: string): readonly Pick<Subscription, 'isUpToDate'>[] {
  const pageStreams = subscriptionsOf(bridge, sessionId).filter(({ stream }) => stream !== null);
  return [...pageStreams, bridge.queueListeners.get(sessionId) ?? []].flat();
}

/** How many turns the session's subscriptions see running. */
export function sessionRunningTurns(bridge: Bridge, sessionId: string): number {
  return subscriptionsOf(bridge, sessionId).reduce((sum, { pipeline }) => sum + pipeline.runningTurns, 0);
}

/** Whoever takes the consent back does so at once; one that he gives counts from the next prompt. */
export function aiReadOf(bridge: Bridge, sessionId: string): boolean {
  const { accessMode } = bridge;
  const askingSessionId = askingSessionOf(sessionId);
  return (
    accessMode.aiRead() &&
    accessMode.aiReadFor(askingSessionId, turnsOf(bridge, askingSessionId).runningRequestId)
  );
}

/** The access tier under which the running turn was accepted. A sub-agent has that of the turn it works for. */
export function tierOf(bridge: Bridge, sessionId: string): DshAccessMode {
  const askingSessionId = askingSessionOf(sessionId);
  return bridge.accessMode.modeFor(askingSessionId, turnsOf(bridge, askingSessionId).runningRequestId);
}

/**
 * The workspace in which the running turn was accepted, or the session's newest one: whatever the user opens
 * meanwhile, the agent stays in the case in which it was asked. Before any prompt it is the one that is open.
 */
export function workspaceOf(
  bridge: Bridge,
  sessionId: string,
  openWorkspace: Pick<ApprovalWorkspaceContext, 'activeWorkspaceId'> | null = getLocalWorkspaceAccess(),
): string | null {
  const askingSessionId = askingSessionOf(sessionId);
  const { runningRequestId = '' } = turnsOf(bridge, askingSessionId);
  return (
    bridge.promptWorkspaces.get(askingSessionId, runningRequestId) ??
    bridge.promptWorkspaces.latest(askingSessionId) ??
    openWorkspace?.activeWorkspaceId() ??
    null
  );
}

/** The settings under which the running turn was accepted, or those of the session's newest one. */
export function turnContextOf(
  bridge: Bridge,
  sessionId: string,
  requestId = turnsOf(bridge, sessionId).runningRequestId,
): DshTurnContextSnapshot | null {
  const ownContext = requestId === undefined ? null : bridge.turnContexts.lookup(sessionId, requestId);
  return ownContext ?? bridge.turnContexts.lookupLatest(sessionId);
}
