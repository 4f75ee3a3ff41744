// Where the loopback proxy finds the services behind the engine's tools, and the agent bridge what it has to tell
// them. Each service is published here once it has been assembled; until then its routes answer that it is
// unavailable.
import type {
  DshDelegationAttachmentRef,
  LegalRetrievalSupplement,
  SubAgentSummary,
} from '../../../src/services/dsh/protocol/agentRequests.ts';
import { createSlot } from '../../common/sharedSlot.ts';

/** A tool call as the proxy hands it over. */
export interface ToolEndpointRequest {
  /** Whether the bearer check passed; only the case search route lets a failed one through. */
  readonly authOk: boolean;
  readonly body: string;
  /** True once the caller has hung up. */
  isAbandoned?(): boolean;
}

/** The answer, written as it is: an HTTP status and a JSON text. */
export interface ToolEndpointOutcome {
  readonly status: number;
  readonly body: string;
}

/** A service of which the proxy calls one operation. */
export type ToolService<Operation extends string> = Readonly<
  Record<Operation, (request: ToolEndpointRequest) => Promise<ToolEndpointOutcome>>
>;

/** Counts and limits that a service keeps for the running turn of a session. */
interface PerTurnState {
  /** Texts that were left for the model after `endedAt` belong to the next turn and stay. */
  clearTurnTerminal(sessionId: string, endedAt?: number): unknown;
}

export interface TurnDelegationIntent {
  readonly sessionId: string;
  readonly capabilityId: string;
  readonly question: string;
  readonly selectionSnapshot?: string;
  readonly attachmentRefs?: readonly DshDelegationAttachmentRef[];
}

export interface DelegatedTaskOutcome {
  readonly answerText: string;
  /** The text may be no more than its beginning. */
  readonly isPreview?: boolean;
  readonly artifacts: readonly {
    readonly artifactId: string;
    readonly title: string;
    readonly artifactType: string;
  }[];
}

interface CloudDelegation extends PerTurnState {
  /** How many tasks of the session run, or whether that one does. */
  activeTaskCount(sessionId: string, taskId?: string): number;
  /** For which questions the user has something done, as `dsh.status` names them. */
  listRunningWork(): readonly string[];
  /** Null for a task that still runs, for one of another session, and some time after its end. */
  findTaskOutcome(sessionId: string, taskId: string): DelegatedTaskOutcome | null;
  /** Asks the cloud for it, as far as that file needs it. Null where there is no answer now. */
  readTaskOutcome(taskId: string, artifactId: string): Promise<DelegatedTaskOutcome | 'not-found' | null>;
  /** Follows what is left of the session's tasks, now that there is a page to tell. */
  followOpenTasks(sessionId: string): void;
  noteTurnDelegationIntent(intent: TurnDelegationIntent): void;
  clearTurnDelegationIntent(sessionId: string): void;
  noteTurnLocalToolIntent(intent: { readonly sessionId: string; readonly toolId: string }): void;
  /** Delegates what the user chose for the turn if the model didn't. */
  autoDelegateOnTurnTerminal(turn: {
    readonly sessionId: string;
    readonly turnKey: string;
    readonly terminal: 'completed' | 'failed';
    readonly endedAt?: number;
  }): void;
  /** For an answer that the user stopped then. */
  cancelSessionDelegations(sessionId: string, stoppedAt?: number): Promise<number>;
  /** Settles once the cloud has answered what it was asked about paid work, be it to begin or to cancel it. */
  waitForCloudAnswers(): Promise<void>;
  /** A sub-agent has failed: what the cloud told it won't be in the answer. */
  handleFailedSubAgent(subSessionId: string): void;
  clearSession(sessionId: string): unknown;
  disposeAll(): unknown;
}

interface LegalRetrieval extends PerTurnState {
  /** How often the running turn has searched. */
  turnCallCount(sessionId: string): number;
  supplementLegalRetrieval(request: {
    readonly sessionId: string;
    readonly turnRequestId: string;
    readonly queries: readonly string[];
  }): Promise<LegalRetrievalSupplement>;
}

interface SubAgents extends PerTurnState {
  runsOf(parentSessionId: string): readonly SubAgentSummary[];
  hasRunningFor(parentSessionId: string): boolean;
  parentOf(subSessionId: string): string | null;
  /** The number that the page gives to each; null for one that it doesn't show. */
  notePanelCitations(parentSessionId: string, citations: readonly unknown[]): readonly (number | null)[];
  recordSubCitations(subSessionId: string, callId: string, citations: readonly unknown[]): void;
  resetCitationWindow(parentSessionId: string, endedAt?: number): void;
  cancelByParentSession(parentSessionId: string): Promise<number>;
  clearSession(parentSessionId: string): Promise<number>;
}

const serviceSlots: { readonly name: string; get(): Partial<PerTurnState> | null; reset(): void }[] = [];

/** `More` is what the agent bridge calls on the service beside the operation of the proxy. */
function createServiceSlot<Operation extends string, More = unknown>(
  name: string,
  keeps: 'first' | 'last' = 'first',
) {
  type Service = ToolService<Operation> & More;
  const slot = createSlot<Service & Partial<PerTurnState>>(keeps);
  serviceSlots.push({ name, ...slot });
  return {
    /** Gives the service that is in force afterwards. */
    register(service: Service): Service {
      slot.register(service);
      return slot.get() ?? service;
    },
    get: slot.get,
  };
}

export const { register: registerSharedWorkspaceToolService, get: getSharedWorkspaceToolService } =
  createServiceSlot<'handleWorkspaceRead'>('workspace');
export const { register: registerSharedCloudAgentToolService, get: getSharedCloudAgentToolService } =
  createServiceSlot<'handleCloudDelegate', CloudDelegation>('cloud-delegate');
export const { register: registerSharedDocumentToolService, get: getSharedDocumentToolService } =
  createServiceSlot<'handleDocumentTool'>('document');
export const { register: registerSharedDocumentReadingService, get: getSharedDocumentReadingService } =
  createServiceSlot<'handleDocumentReading', { noteModelCall?(body: Buffer): void }>('document-reading');
export const { register: registerSharedCaseSearchService, get: getSharedCaseSearchService } =
  createServiceSlot<'handleCaseSearch'>('case-search');
export const { register: registerSharedLegalRetrievalService, get: getSharedLegalRetrievalService } =
  createServiceSlot<'handleLegalRetrieval', LegalRetrieval>('legal-retrieval');
export const { register: registerSharedWebSearchService, get: getSharedWebSearchService } = createServiceSlot<
  'handleWebSearch',
  PerTurnState
>('web-search');
export const { register: registerSharedKbSearchService, get: getSharedKbSearchService } = createServiceSlot<
  'handleKbSearch',
  PerTurnState
>('kb-search');
export const { register: registerSharedSkillToolService, get: getSharedSkillToolService } = createServiceSlot<
  'handleSkillLoad',
  PerTurnState
>('skill-load');
export const { register: registerSharedSpawnAgentToolService, get: getSharedSpawnAgentToolService } =
  createServiceSlot<'handleSpawnAgent', SubAgents>('spawn-agent', 'last');

/** The session that a sub-agent's session works for; any other session stands for itself. */
export function askingSessionOf(sessionId: string): string {
  return getSharedSpawnAgentToolService()?.parentOf(sessionId) ?? sessionId;
}

/** Whatever a tool's service counts for a turn ends with it: for each service, the function that tells it so. */
export const TURN_END_HANDLERS = serviceSlots.map(({ name, get }) => ({
  name,
  endTurn: (sessionId: string, endedAt?: number) => get()?.clearTurnTerminal?.(sessionId, endedAt),
}));

/** For tests, which must not meet each other's services. */
export function resetSharedToolServices(): void {
  for (const slot of serviceSlots) slot.reset();
}
