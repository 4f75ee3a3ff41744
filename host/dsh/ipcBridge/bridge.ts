// `Bridge` is the state that the modules of the agent bridge share. The functions below look up what applies to a
// session: its turns, workspace, access tier and settings.
import type { DshAccessMode } from '#shared/accessMode.ts';
import type { Clock } from '../../common/clock.ts';
import { type ApprovalWorkspaceContext, getLocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { CloudDelegateConversationRegistry } from '../cloudDelegateConversationRegistry.ts';
import type { DshAccessModeAuthority } from '../permissionBroker/index.ts';
import type { SavingOcrContext } from '../resourceContext/fileText/promptOcrContext.ts';
import type { ResourceContextStore } from '../resourceContext/index.ts';
import type { SubscriptionRegistry } from '../subscriptionRegistry.ts';
import { askingSessionOf } from '../tools/toolServices.ts';
import type { DshTurnContextRegistry, DshTurnContextSnapshot } from '../turnContext/turnContext.ts';
import type { TurnSnapshots } from '../turnContext/turnSnapshots.ts';
import type { DshIpcBridgeDeps } from './deps.ts';
import type { QueueListener } from './following/queueListener.ts';
import type { Subscription } from './following/subscription.ts';
import type { PendingPrompt } from './prompts/pendingPrompt.ts';
import type { PromptFiles } from './prompts/promptFiles.ts';
import type { EngineWatch } from './runtimeWatcher.ts';
import type { ArtifactSlot } from './services/artifactService.ts';
import type { BridgeDocumentWorker } from './services/document.ts';
import type { UserDecisions } from './services/userDecisions.ts';
import type { CloudFiles } from './turns/cloudFiles.ts';
import type { GateInputs } from './turns/gateInputs.ts';
import type { HangWatch } from './turns/hangWatchdog.ts';
import { SessionTurns } from './turns/sessionTurns.ts';
import type { ShownCitations } from './turns/shownCitations.ts';

/**
 * The parts of the bridge that tests can replace. Read them from the bridge each time you use them, because tests
 * replace them after `createBridge`.
 */
export interface ReplaceableParts {
  readonly promptFiles: PromptFiles;
  readonly decisions: UserDecisions;
  readonly documentWorker: BridgeDocumentWorker;
}

export interface Bridge extends ReplaceableParts {
  readonly deps: DshIpcBridgeDeps;
  readonly clock: Clock;
  readonly env: NodeJS.ProcessEnv;
  /** Masks tokens and other secrets in each line before it is written. */
  readonly logger: Pick<BoundedLogger, 'info' | 'warn' | 'error'>;
  /** Sends events to the pages that follow sessions. Calls `handleSubscriptionEnd` when a subscription ends. */
  readonly registry: SubscriptionRegistry;
  readonly subscriptions: Map<string, Subscription>;
  /** By session id: the stream that the host opens if a prompt is queued and no page follows the session. */
  readonly queueListeners: Map<string, QueueListener>;
  readonly turnsBySession: Map<string, SessionTurns>;
  readonly pendingPrompts: Set<PendingPrompt>;
  readonly contextStore: ResourceContextStore;
  readonly accessMode: DshAccessModeAuthority;
  readonly turnContexts: DshTurnContextRegistry;
  /** The workspace in which each prompt was asked. Still needed after the turn, because files may arrive later. */
  readonly promptWorkspaces: TurnSnapshots<string>;
  readonly artifacts: ArtifactSlot;
  /** Ids of deleted sessions. When the engine stops, their files are deleted again: it may have written new ones. */
  readonly purgedSessions: Set<string>;
  readonly delegatedConversations: CloudDelegateConversationRegistry | null;
  readonly gateInputs: GateInputs;
  readonly shownCitations: ShownCitations;
  readonly cloudFiles: CloudFiles;
  readonly engineWatch: EngineWatch;
  readonly hangWatch: HangWatch;
  /** Use `loadPromptOcrContext`, which creates it if it is null. */
  ocrContext: SavingOcrContext | null;
}

/**
 * Returns the number of the current sign-in, or null after a sign-out. If the number changes while the host waits for
 * something, another user may have signed in.
 */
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

/** Returns the session's event streams: those for pages and the host's own. Leaves out pages whose stream was lost. */
export function streamsOf(bridge: Bridge, sessionId: string): readonly Pick<Subscription, 'isUpToDate'>[] {
  const pageStreams = subscriptionsOf(bridge, sessionId).filter(({ stream }) => stream !== null);
  return [...pageStreams, bridge.queueListeners.get(sessionId) ?? []].flat();
}

/** Adds up the running turns of the session's subscriptions. A turn that two pages follow counts twice. */
export function sessionRunningTurns(bridge: Bridge, sessionId: string): number {
  return subscriptionsOf(bridge, sessionId).reduce((sum, { pipeline }) => sum + pipeline.runningTurns, 0);
}

/**
 * Returns whether the model may read the user's files. If the user forbids this, that applies at once. If he allows it,
 * that applies from his next prompt on.
 */
export function aiReadOf(bridge: Bridge, sessionId: string): boolean {
  const { accessMode } = bridge;
  const askingSessionId = askingSessionOf(sessionId);
  return (
    accessMode.aiRead() &&
    accessMode.aiReadFor(askingSessionId, turnsOf(bridge, askingSessionId).runningRequestId)
  );
}

/**
 * Returns the access tier that applied when the running turn's prompt was accepted. A sub-agent has the tier of the
 * session that it works for.
 */
export function tierOf(bridge: Bridge, sessionId: string): DshAccessMode {
  const askingSessionId = askingSessionOf(sessionId);
  return bridge.accessMode.modeFor(askingSessionId, turnsOf(bridge, askingSessionId).runningRequestId);
}

/**
 * Returns the workspace in which the running question was asked, even if the user has opened another one since. Between
 * turns, returns the workspace of the session's latest prompt. Before the first prompt, returns the open workspace.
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

/** Returns the settings stored for the prompt `requestId`, or else those of the session's latest prompt. */
export function turnContextOf(
  bridge: Bridge,
  sessionId: string,
  requestId = turnsOf(bridge, sessionId).runningRequestId,
): DshTurnContextSnapshot | null {
  const ownContext = requestId === undefined ? null : bridge.turnContexts.lookup(sessionId, requestId);
  return ownContext ?? bridge.turnContexts.lookupLatest(sessionId);
}
