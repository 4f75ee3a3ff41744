// The requests that the page can send to the host about the agent: for each channel, the fields of the request and the
// answer. Host and page share these types.
import type { DshAccessMode } from '../accessMode.ts';
import type { GrayscalePolicy } from '../policyResolver.ts';
import type {
  DSH_APPROVAL_GRANTS,
  DSH_ARTIFACT_DECISIONS,
  DSH_DESENSITIZATION_OUTPUT_FORMATS,
  DshBridgeChannel,
  DshBridgeResult,
} from './bridgeTables.ts';
import type { ArtifactRef, ResourceBinding, ResourceRef } from './guards.ts';
import type { APPROVAL_DECISIONS } from './vocabulary.ts';

interface AgentRequests {
  'dsh.status': {
    input: NoFields;
    answer: {
      readonly status: string;
      readonly protocolVersion: number;
      /** Sessions that have, or may have, a prompt on its way to the engine. Missing if there are none. */
      readonly promptedSessionIds?: readonly string[];
      /**
       * Ids of the questions that are still being worked on, or whose files wait in the cloud. `workIdOfTurn` creates
       * these ids. If the question of a cloud task is unknown, the list contains the session's id instead. Missing if
       * the list is empty.
       */
      readonly workUnderWay?: readonly string[];
    };
  };
  'dsh.createSession': {
    input: { readonly sessionId?: string };
    answer: { readonly sessionId: string; readonly agentPreset?: string };
  };
  'dsh.prompt': {
    input: PromptRequest;
    /** Null if no file was left out. */
    answer: { readonly droppedFiles: readonly OmittedFile[] } | null;
  };
  'dsh.bindResources': {
    input: WithSessionId & { readonly bindings: readonly ResourceBinding[] };
    answer: never;
  };
  'dsh.unbindResources': { input: WithSessionId & { readonly bindingIds: readonly string[] }; answer: never };
  'dsh.cancel': { input: WithSessionId; answer: { readonly accepted: boolean } };
  'dsh.decideApproval': { input: ApprovalDecision; answer: null };
  'dsh.subscribe': { input: SubscribeRequest; answer: { readonly subscriptionId?: string } };
  'dsh.bootstrapGatewaySession': {
    input: GatewayCredentialRequest;
    answer: { readonly expiresAt: number; readonly runtimeStatus: string };
  };
  'dsh.artifacts': { input: ArtifactRequest; answer: ArtifactAnswer };
  'dsh.getRuntimePolicy': { input: { readonly voktToken?: string }; answer: GrayscalePolicySnapshot };
  'dsh.accessMode': { input: AccessModeRequest; answer: AccessModeAnswer };
  'dsh.purgeSession': { input: WithSessionId; answer: PurgeReport };
  'dsh.answerUserQuestion': {
    input: { readonly questionId: string; readonly answers: readonly UserQuestionAnswer[] };
    answer: null;
  };
  'dsh.spawnRuns': { input: WithSessionId; answer: { readonly runs: readonly SubAgentSummary[] } };
  'dsh:legal-retrieval-supplement': {
    input: WithSessionId & { readonly turnRequestId: string; readonly queries: readonly string[] };
    answer: LegalRetrievalSupplement;
  };
  'dsh.cloudDelegateConversations': {
    input: NoFields;
    answer: { readonly conversationIds: readonly string[] };
  };
  'dsh.exportConversation': { input: ConversationToExport; answer: ExportedConversation };
}

/** Fields that a request has in addition to those of its channel. */
interface RequestHead {
  readonly protocolVersion: number;
  readonly requestId: string;
}

/** On these channels, a request may leave out `requestId`. */
export const CHANNELS_WITHOUT_REQUEST_ID = ['dsh.status', 'dsh.subscribe'] as const;

type RequestHeadFor<Channel> = Channel extends (typeof CHANNELS_WITHOUT_REQUEST_ID)[number]
  ? Omit<RequestHead, 'requestId'> & Partial<RequestHead>
  : RequestHead;

export type AgentInput<Channel extends DshBridgeChannel> = AgentRequests[Channel]['input'];
export type AgentRequest<Channel extends DshBridgeChannel> = RequestHeadFor<Channel> & AgentInput<Channel>;
/** What the host returns if a request on this channel succeeds. It isn't the model's answer. */
export type AgentAnswer<Channel extends DshBridgeChannel> = AgentRequests[Channel]['answer'];
export type AgentResult<Channel extends DshBridgeChannel> = DshBridgeResult<AgentAnswer<Channel>>;

/** The names of all fields that a request on this channel may have, in any of its variants. */
export type AgentRequestKey<Channel extends DshBridgeChannel> = KeyOf<AgentRequest<Channel>>;
type KeyOf<Union> = Union extends unknown ? keyof Union & string : never;

type NoFields = object;
interface WithSessionId {
  readonly sessionId: string;
}

export interface PromptRequest extends WithSessionId {
  readonly text: string;
  readonly resourceRefs?: readonly PromptFileRef[];
  readonly delegation?: DshPromptDelegationMarker;
  readonly localToolIntent?: DshPromptLocalToolIntent;
  /** An unknown value is ignored: the prompt is sent all the same. */
  readonly selectedRuntime?: unknown;
  readonly mountedKnowledgeBaseIds?: readonly string[];
  readonly modelAlias?: string;
}

/** A workspace file that the user has attached to a prompt. */
export interface PromptFileRef extends ResourceRef {
  /** Set if the user agrees that a longer file is cut to this many bytes. */
  readonly truncationLimit?: number;
  /** If true, the host refuses the prompt when the file on the disk is missing or has changed. */
  readonly isNeeded?: boolean;
}

/** The part of a prompt that asks for work by the cloud agent. */
export interface DshPromptDelegationMarker {
  readonly capabilityId: string;
  readonly question: string;
  readonly selectionSnapshot?: string;
  readonly attachmentRefs?: readonly DshDelegationAttachmentRef[];
}

export interface DshDelegationAttachmentRef {
  readonly displayName: string;
  readonly sourceUri: string;
  readonly mimeType?: string;
  readonly sizeBytes?: number;
}

export interface DshPromptLocalToolIntent {
  readonly toolId: string;
  readonly desensitization?: DshPromptDesensitizationSettings;
}

export interface DshPromptDesensitizationSettings {
  readonly maskChar?: '*' | '□';
  readonly extraTerms?: readonly string[];
  readonly supplementary?: string;
  readonly outputStem?: string;
  readonly outputFormat?: (typeof DSH_DESENSITIZATION_OUTPUT_FORMATS)[number];
  readonly beautifyLayout?: boolean;
  /** The masking policy, as the JSON text of an object. */
  readonly policyJson?: string;
}

export interface OmittedFile {
  readonly displayName: string;
  /** Why the file was left out, in Chinese. */
  readonly message: string;
}

export interface ApprovalDecision {
  readonly approvalId: string;
  readonly decision: (typeof APPROVAL_DECISIONS)[number];
  /** If set, similar calls in this session or workspace are allowed as well. */
  readonly grant?: (typeof DSH_APPROVAL_GRANTS)[number];
}

type SubscribeRequest =
  | { readonly op: 'unsubscribe'; readonly subscriptionId: string }
  | ({ readonly op?: 'subscribe' } & WithSessionId);

export interface GatewayCredentialRequest {
  /** The signed-in user's backend token. */
  readonly voktToken: string;
  readonly deviceId?: string;
  readonly modelAliases?: readonly string[];
}

type ArtifactRequest =
  | ({ readonly op: 'list-candidates' } & WithSessionId)
  | ({ readonly op: 'stage-cloud-artifact' } & CloudArtifactRequest)
  | ({ readonly op: 'decide' } & ArtifactDecision);

type ArtifactAnswer =
  | { readonly op: 'list-candidates'; readonly candidates: readonly ArtifactCandidateView[] }
  | { readonly op: 'stage-cloud-artifact'; readonly result: CloudArtifactResult }
  | { readonly op: 'decide'; readonly result: ArtifactDecisionOutcome };

/** What the page is told about a file that the user has neither saved nor rejected yet. */
export interface ArtifactCandidateView extends WithSessionId {
  readonly candidateId: string;
  readonly turnId: string;
  readonly displayName: string;
  readonly description: string | null;
  readonly mediaType: string;
  readonly sizeBytes: number;
  readonly presentedAt: string;
  readonly expiresAt: number;
}

export interface ArtifactDecision {
  readonly candidateId: string;
  readonly decision: (typeof DSH_ARTIFACT_DECISIONS)[number];
  readonly displayName?: string;
  readonly overwriteFileId?: string;
  /** The version that the user saw. If the file has changed since then, it isn't overwritten. */
  readonly overwriteContentVersion?: string;
}

export type ArtifactDecisionOutcome =
  | {
      readonly outcome:
        | 'busy'
        | 'not-found'
        | 'expired'
        | 'rejected'
        | 'turn-limit-exceeded'
        | 'workspace-unavailable'
        | 'version-mismatch';
    }
  | { readonly outcome: 'validation-failed'; readonly reason: string }
  | { readonly outcome: 'name-conflict'; readonly suggestedName: string }
  | {
      readonly outcome: 'created';
      readonly artifact: ArtifactRef;
      readonly fileId: string;
      readonly workspaceId: string;
      readonly contentVersion: string;
    };

/** Asks the host to save a file of a cloud task in the workspace. */
export interface CloudArtifactRequest extends WithSessionId {
  readonly taskId: string;
  readonly artifactId: string;
}

export type CloudArtifactResult =
  | {
      readonly outcome: 'created';
      readonly displayName: string;
      readonly fileId: string;
      readonly contentVersion: string;
    }
  | {
      readonly outcome:
        | 'pending'
        | 'failed'
        | 'unavailable'
        | 'task-not-found'
        | 'artifact-not-found'
        | 'empty-answer'
        | 'unsupported-type';
    };

export interface GrayscalePolicySnapshot {
  readonly policy: GrayscalePolicy | null;
  readonly resolvedUserId: string | null;
  readonly deviceId: string | null;
  readonly clientVersion: string;
  readonly killSwitch: boolean;
  readonly fetchedAt: number | null;
}

type AccessModeRequest =
  { readonly op: 'get' } | { readonly op: 'set'; readonly mode?: DshAccessMode; readonly aiRead?: boolean };

export type AccessModeAnswer = { readonly mode: DshAccessMode; readonly aiRead: boolean } & (
  | {
      readonly op: 'get';
      /** True if an update has taken back the user's full access and he hasn't chosen a tier since then. */
      readonly legacyFullAccess: boolean;
    }
  | { readonly op: 'set' }
);

interface PurgeReport extends WithSessionId {
  readonly turnStopped: boolean;
  readonly memoryCleared: boolean;
  readonly grantsRevoked: boolean;
  readonly durableLog: 'deleted' | 'unavailable' | 'failed';
  /** True if all steps above have succeeded. */
  readonly irreversible: boolean;
}

export interface UserQuestionAnswer {
  readonly id: string;
  readonly selected: readonly string[];
  readonly custom?: string;
}

export interface SubAgentSummary {
  readonly callId: string;
  readonly subSessionId: string;
  readonly state: 'running' | 'completed' | 'failed' | 'cancelled';
}

export interface LegalRetrievalSupplement {
  readonly ok: boolean;
  readonly code: string | null;
  readonly citations: readonly object[];
  readonly executed: number;
  readonly truncated: number;
}

export interface ConversationToExport {
  readonly title: string;
  readonly format: 'word' | 'pdf';
  readonly messages: readonly {
    readonly role: 'user' | 'assistant';
    readonly content: string;
    readonly createdAt?: string;
  }[];
}

export interface ExportedConversation {
  readonly filename: string;
  readonly mediaType: string;
  readonly sizeBytes: number;
  readonly contentB64: string;
}
