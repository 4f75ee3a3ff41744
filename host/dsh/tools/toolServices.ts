// Makes the services of the engine's tools available to the HTTP routes and to the rest of the host. Until a service is
// registered, its route answers that the service is unavailable.
import type {
  DshDelegationAttachmentRef,
  LegalRetrievalSupplement,
  SubAgentSummary,
} from '#shared/protocol/agentRequests.ts';
import { createSlot } from '../../common/sharedSlot.ts';

/** A tool call, as the HTTP route passes it to the service. */
export interface ToolEndpointRequest {
  /** True if the caller sent the right token. Only the case search route passes on calls with a wrong token. */
  readonly authOk: boolean;
  readonly body: string;
  /** True once the caller has hung up. */
  isAbandoned?(): boolean;
}

/** The HTTP response to a tool call. `body` is normally JSON. */
export interface ToolEndpointOutcome {
  readonly status: number;
  readonly body: string;
}

/** A service with the method that its HTTP route calls. */
export type ToolService<Operation extends string> = Readonly<
  Record<Operation, (request: ToolEndpointRequest) => Promise<ToolEndpointOutcome>>
>;

/** Implemented by services that store something for the running turn, for example how often a tool was called. */
interface PerTurnState {
  /**
   * Deletes the data of the turn that ended at `endedAt`. Data that was stored after this time belongs to the next turn
   * and stays.
   */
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
  /** True if `answerText` may be only the beginning of the answer. */
  readonly isPreview?: boolean;
  readonly artifacts: readonly {
    readonly artifactId: string;
    readonly title: string;
    readonly artifactType: string;
  }[];
}

interface CloudDelegation extends PerTurnState {
  /** Counts the running tasks of the session. With `taskId`, counts only that task. */
  activeTaskCount(sessionId: string, taskId?: string): number;
  /**
   * Lists the user's unfinished work in the cloud: the id of each question, or of the session if the question is
   * unknown.
   */
  listRunningWork(): readonly string[];
  /**
   * Returns the result of a finished task. Null if the host doesn't have the result, or if the task belongs to another
   * session.
   */
  findTaskOutcome(sessionId: string, taskId: string): DelegatedTaskOutcome | null;
  /**
   * Fetches the result of a task from the cloud. `answerText` is filled only if the wanted artifact is a text. Returns
   * null if the result isn't available now, and `not-found` if the cloud doesn't have the task.
   */
  readTaskOutcome(taskId: string, artifactId: string): Promise<DelegatedTaskOutcome | 'not-found' | null>;
  /**
   * Call this when a page has opened the session. Resumes the session's unfinished tasks and tells the page which tasks
   * are running.
   */
  followOpenTasks(sessionId: string): void;
  noteTurnDelegationIntent(intent: TurnDelegationIntent): void;
  clearTurnDelegationIntent(sessionId: string): void;
  noteTurnLocalToolIntent(intent: { readonly sessionId: string; readonly toolId: string }): void;
  /** At the end of a turn, starts the cloud task that the user chose if the model didn't start it. */
  autoDelegateOnTurnTerminal(turn: {
    readonly sessionId: string;
    readonly turnKey: string;
    readonly terminal: 'completed' | 'failed';
    readonly endedAt?: number;
  }): void;
  /** Cancels the tasks of the answer that the user stopped at `stoppedAt`. Returns how many were cancelled. */
  cancelSessionDelegations(sessionId: string, stoppedAt?: number): Promise<number>;
  /**
   * Waits until the cloud has answered the requests to start or to cancel tasks. The host must not end earlier, because
   * the user pays for each task.
   */
  waitForCloudResponses(): Promise<void>;
  /**
   * Call this when a sub-agent has failed or was cancelled. The answer won't contain the cloud results that the
   * sub-agent has received, so the user must get them in another way.
   */
  handleFailedSubAgent(subSessionId: string): void;
  clearSession(sessionId: string): unknown;
  disposeAll(): unknown;
}

interface LegalRetrieval extends PerTurnState {
  /** How often the tool has searched in the running turn. */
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
  /**
   * Call this when the page is about to show citations. Returns the number of each citation on the page. Null for a
   * citation that the page doesn't show.
   */
  notePanelCitations(parentSessionId: string, citations: readonly unknown[]): readonly (number | null)[];
  recordSubCitations(subSessionId: string, callId: string, citations: readonly unknown[]): void;
  /** Forgets which citations the page has shown in the turn that ended at `endedAt`. */
  resetCitationWindow(parentSessionId: string, endedAt?: number): void;
  cancelByParentSession(parentSessionId: string): Promise<number>;
  clearSession(parentSessionId: string): Promise<number>;
}

const serviceSlots: { readonly name: string; get(): Partial<PerTurnState> | null; reset(): void }[] = [];

/** `More` has the methods that other parts of the host call. `Operation` is the method for the HTTP route. */
function createServiceSlot<Operation extends string, More = unknown>(
  name: string,
  keeps: 'first' | 'last' = 'first',
) {
  type Service = ToolService<Operation> & More;
  const slot = createSlot<Service & Partial<PerTurnState>>(keeps);
  serviceSlots.push({ name, ...slot });
  return {
    /** Returns the registered service. If `keeps` is `first`, this may be a service that was registered earlier. */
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

/** Returns the session that a sub-agent's session works for. Returns any other session unchanged. */
export function askingSessionOf(sessionId: string): string {
  return getSharedSpawnAgentToolService()?.parentOf(sessionId) ?? sessionId;
}

/**
 * For each service, the function to call when a turn has ended. The service then deletes what it has stored for the
 * turn.
 */
export const TURN_END_HANDLERS = serviceSlots.map(({ name, get }) => ({
  name,
  endTurn: (sessionId: string, endedAt?: number) => get()?.clearTurnTerminal?.(sessionId, endedAt),
}));

/** For tests: removes all services, so that the next test doesn't find them. */
export function resetSharedToolServices(): void {
  for (const slot of serviceSlots) slot.reset();
}
