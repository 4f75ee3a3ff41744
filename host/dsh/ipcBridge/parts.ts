// Places for what the bridge works with but doesn't build itself. Each may be empty: then the channels that need it
// answer that it is unavailable, and the steps that would use it pass. They are filled by the second argument of
// `createDshIpcBridge`.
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
  /** Each tool that reads such a choice fills in its own members. */
  readonly toolSettings?: Partial<ToolSettings>;
  readonly documentWorker?: DocumentWorkerSource;
  readonly exportConversation?: ConversationExport;
}

/** What it makes may use the bridge from the first request on, not before. */
export type MakeBridgeParts = (bridge: Bridge) => BridgeParts;

/** Reads the workspace files that are attached to a prompt. */
export interface PromptFiles {
  /**
   * With `namesOnly` no text is read, and the model learns only which there are. With `isForCloud` all are refused where one is
   * too long.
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

/** What the engine may do only after the user was asked, and the tool services that ask the same way. */
export interface UserDecisions {
  /** Opens the stream of the engine's requests unless it is open. */
  ensureEventsStream(): void;
  /** Closes it, and everything that waits for a decision with it. */
  teardownEventsStream(): void;
  /** Makes the cloud delegation service, unless there is one, as soon as the other tool services stand. */
  ensureCloudAgentService(): void;
  /** The same without waiting for them. */
  loadCloudAgentService(): void;
  /** Undefined until the tool services were assembled; null when that failed before there was one. */
  tierApplier(): TierApplier | null | undefined;
  hasPending(sessionId: string): boolean;
  /** Shows the cards that still wait for an answer. */
  showPending(sessionId: string, pipeline: SubscriptionEventPipeline): void;
  /** A turn of the session ended at that time, or its last one: what was asked until then needs no answer. */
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

/** What the user chose with a prompt and the tools read by session. */
export interface ToolSettings {
  registerRuntimeSession(sessionId: string, runtime: DshRuntimeSelection): unknown;
  runtimeForSession(sessionId: string): DshRuntimeSelection | null;
  registerMountedKnowledgeBases(sessionId: string, ids: readonly string[]): unknown;
  /** Null takes the settings back. */
  setDesensitization(sessionId: string, settings: DshPromptDesensitizationSettings | null): void;
}
