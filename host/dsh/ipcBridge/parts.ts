// Optional parts of the bridge. If a part is missing, requests that need it fail as unavailable, and all other requests
// still work. `createDshIpcBridge` gets a function that creates the parts.
import type {
  AgentInput,
  AgentResult,
  DshPromptDesensitizationSettings,
} from '../../../src/services/dsh/protocol/agentRequests.ts';
import type { ResourceRef } from '../../../src/services/dsh/protocol/index.ts';
import type { ConversationExport } from '../documentWorker/conversationExport.ts';
import type { DocumentWorkerSource } from '../documentWorker/sharedManager.ts';
import type { SubscriptionEventPipeline } from '../eventProjection/subscriptionPipeline.ts';
import type { SessionTierApplier } from '../permissionBroker/sessionTierApplier.ts';
import type { PromptFileResolution } from '../resourceContext/attachedFiles.ts';
import type { DshRuntimeSelection } from '../tools/runtimeSessionRegistry.ts';
import type { Bridge } from './bridge.ts';

export interface BridgeParts {
  readonly promptFiles?: PromptFiles;
  readonly decisions?: UserDecisions;
  readonly toolSettings?: Partial<ToolSettings>;
  readonly documentWorker?: DocumentWorkerSource;
  readonly exportConversation?: ConversationExport;
}

/** Creates the parts. `bridge.parts` is still empty during this call. */
export type MakeBridgeParts = (bridge: Bridge) => BridgeParts;

/** Reads the workspace files that are attached to a prompt. */
export interface PromptFiles {
  /**
   * With `namesOnly`, the model gets the names of the files but not their text. With `isForCloud`, the whole call fails
   * if a file is too long, unless the user has agreed to cut this file.
   */
  resolve(
    refs: readonly ResourceRef[],
    options: {
      readonly namesOnly: boolean;
      readonly isForCloud: boolean;
      readonly isStopped: () => boolean;
    },
  ): Promise<PromptFileResolution>;
}

/** Asks the user for permission or for an answer, on behalf of the engine and of the host's own tools. */
export interface UserDecisions {
  /** Opens the stream of the engine's requests to the user, unless it is open already. */
  ensureEventsStream(): void;
  /** Closes the stream of the engine's requests, and cancels all requests that wait for the user. */
  teardownEventsStream(): void;
  /** Creates the cloud agent's service after the other tool services, unless it exists already. */
  ensureCloudAgentService(): void;
  /** Creates the cloud agent's service at once, unless it exists already. */
  loadCloudAgentService(): void;
  /** Returns undefined until the applier has been created, and null if that failed. */
  tierApplier(): TierApplier | null | undefined;
  hasPending(sessionId: string): boolean;
  /** Shows the session's unanswered questions and requests for permission on the page. */
  showPending(sessionId: string, pipeline: SubscriptionEventPipeline): void;
  /** Cancels the session's requests to the user from before `endedAt`, or all of them if `endedAt` is missing. */
  endTurn(sessionId: string, endedAt?: number): void;
  /** Takes back what the user allowed for the whole session. */
  revokeGrants(sessionId: string): void;
  decideApproval(request: AgentInput<'dsh.decideApproval'>): Promise<AgentResult<'dsh.decideApproval'>>;
  answerUserQuestion(
    request: AgentInput<'dsh.answerUserQuestion'>,
  ): Promise<AgentResult<'dsh.answerUserQuestion'>>;
}

type TierApplier = Pick<
  SessionTierApplier,
  'ensureAppliedStrict' | 'onTierChanged' | 'applyDeferred' | 'forgetSession'
>;

/** Stores the user's choices for the tools, by session id. */
export interface ToolSettings {
  registerRuntimeSession(sessionId: string, runtime: DshRuntimeSelection): unknown;
  runtimeForSession(sessionId: string): DshRuntimeSelection | null;
  registerMountedKnowledgeBases(sessionId: string, ids: readonly string[]): unknown;
  /** Null removes the settings. */
  setDesensitization(sessionId: string, settings: DshPromptDesensitizationSettings | null): void;
}
