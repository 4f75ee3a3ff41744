// The tool with which the local agent hands a professional task to the cloud agent and waits for its result. Each task
// costs the user points, so nothing is asked for twice.

import {
  type CloudDelegateTerminalStatus,
  isTextualArtifactType,
  validateCloudDelegateTerminal,
} from '../../../src/services/dsh/delegationQuality.ts';
import { dshCapabilityNameOf } from '../../../src/services/dsh/routeDecision.ts';
import { hasWhiteSpace, isBlank, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { workflowRetryExhaustedNotices } from '../../../src/services/dsh/workflowRisk.ts';
import { type Clock, realClock } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { type FamilyEntry, MARKER_TOKENS, type MarkerTokenStore } from '../tools/markerTokenStore.ts';
import {
  joinCall,
  readToolCall,
  refuseCall,
  registerAnswer,
  storedAnswer,
  type ToolCall,
} from '../tools/toolCall.ts';
import {
  askingSessionOf,
  type ToolEndpointOutcome,
  type ToolEndpointRequest,
  type TurnDelegationIntent,
} from '../tools/toolServices.ts';
import {
  type CitationRecord,
  type CloudAgentArtifactSummary,
  CloudAgentError,
  type CloudAgentErrorKind,
  CloudAgentHttpClient,
} from './client.ts';
import { buildDelegation } from './delegationRequest.ts';
import { formatCloudDelegateInjection, removedSelectionNoticeFromPreview } from './resultFrame.ts';
import { followTask, type TaskEnd } from './taskFollower.ts';
import { createTaskOutcomes } from './taskOutcomes.ts';
import { type CloudDelegateTaskRegistry, createCloudDelegateTaskRegistry } from './taskRegistry.ts';

export const CLOUD_DELEGATE_TOOL_ID = 'cloud_delegate';
export const CLOUD_DELEGATE_DEADLINE_MS = 390_000;
export const CLOUD_DELEGATE_POLL_INTERVAL_MS = 3_000;
const CAPABILITY_ID_PATTERN = /^legal\.[a-z0-9]+(\.[a-z0-9-]+)+$/;
const MAX_REQUEST_ID_LENGTH = 200;
const MAX_INPUT_LENGTH = 200_000;

type OfTask<Fields> = { readonly sessionId: string; readonly taskId: string } & Readonly<Fields>;

export interface CloudArtifactNotice {
  readonly artifactId: string;
  readonly uri: string;
  readonly displayName: string;
  readonly mimeType: string | null;
  readonly version: null;
}

export interface CloudAgentToolServiceDeps {
  readonly baseUrl: string;
  readonly voktTokenProvider: () => string | null;
  /** The framed text of the files that are attached to the session's latest prompt. */
  readonly resolveAttachmentInjection?: (sessionId: string) => string | null;
  /** Text as it is written. Only while the turn that asked for the task runs, like `onCitations`. */
  readonly onLiveDelta?: (delta: OfTask<{ sequence: number; text: string; written: string }>) => void;
  readonly onProgress?: (progress: OfTask<{ capabilityId: string; stage: string; title: string }>) => void;
  readonly onArtifact?: (notice: OfTask<{ artifact: CloudArtifactNotice }>) => void;
  readonly onCitations?: (found: OfTask<{ citations: readonly CitationRecord[] }>) => void;
  readonly onDelegatedConversation?: (notice: OfTask<{ conversationId: string }>) => void;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
  readonly client?: Pick<CloudAgentHttpClient, 'delegate' | 'getTask' | 'cancelTask' | 'streamTask'>;
  readonly taskRegistry?: CloudDelegateTaskRegistry;
  readonly tokenStore?: MarkerTokenStore<FamilyEntry<'cloudDelegate'>>;
  readonly randomToken?: () => string;
  readonly clock?: Clock;
  readonly deadlineMs?: number;
  readonly pollIntervalMs?: number;
}

/** One request of a task, from the moment at which it passes the gate. */
interface Delegation {
  readonly call: ToolCall;
  readonly capabilityId: string;
  /** The user's own choice, delegated after the turn because the model did not. */
  readonly isFallback: boolean;
  isAccepted: boolean;
  isCancelled: boolean;
  isTurnOver: boolean;
}

const REFUSALS: Readonly<Record<CloudAgentErrorKind, readonly [status: number, code: string]>> = {
  'version-conflict': [409, 'CLOUD_DELEGATE_VERSION_CONFLICT'],
  unreachable: [503, 'CLOUD_DELEGATE_UNAVAILABLE'],
  'auth-required': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
  'not-found': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
  'server-error': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
  'bad-response': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
};

const answerOf = ({ taskId, terminalStatus, marker }: FamilyEntry<'cloudDelegate'>) => ({
  taskId,
  status: terminalStatus,
  marker,
});

export function createCloudAgentToolService(deps: CloudAgentToolServiceDeps) {
  const { logger, clock = realClock, randomToken = MARKER_TOKENS.cloudDelegate.createToken } = deps;
  const client = deps.client ?? new CloudAgentHttpClient({ baseUrl: deps.baseUrl, logger, clock });
  const tasks = deps.taskRegistry ?? createCloudDelegateTaskRegistry({ now: clock.now, logger });
  const store = deps.tokenStore ?? MARKER_TOKENS.cloudDelegate.getSharedStore();
  const outcomes = createTaskOutcomes(clock.now);
  const running = new Set<Delegation>();
  /** By session, for the running turn. */
  const intents = new Map<string, TurnDelegationIntent>();
  const localTools = new Map<string, string>();
  const attempted = new Set<string>();

  /** No step may wait before the client's request is out: what the turn was given is dropped right afterwards. */
  async function handleCloudDelegate({ authOk, body }: ToolEndpointRequest): Promise<ToolEndpointOutcome> {
    if (!authOk) return refuseCall(401, 'CLOUD_DELEGATE_UNAUTHENTICATED');
    const call = readToolCall(body, {
      toolId: CLOUD_DELEGATE_TOOL_ID,
      maxRequestIdLength: MAX_REQUEST_ID_LENGTH,
    });
    if (!call) return refuseCall(400, 'CLOUD_DELEGATE_BAD_REQUEST');
    const { sessionId, callId, requestId, input: given } = call;
    const capabilityId = textOrEmpty(given.capabilityId);
    if (!CAPABILITY_ID_PATTERN.test(capabilityId)) return refuseCall(400, 'CLOUD_DELEGATE_BAD_CAPABILITY');
    const input = textOrEmpty(given.input);
    if (isBlank(input) || input.length > MAX_INPUT_LENGTH) return refuseCall(400, 'CLOUD_DELEGATE_BAD_INPUT');
    // A sub-agent works within the turn that made it: what is said there holds for it too.
    const askingSessionId = askingSessionOf(sessionId);
    const localTool = localTools.get(askingSessionId);
    if (localTool !== undefined) {
      logger?.warn(`cloud delegate rejected: local tool active (${localTool})`);
      return refuseCall(409, 'CLOUD_DELEGATE_LOCAL_TOOL_ACTIVE');
    }
    const isFallback = given.autoFallback === true;
    if (!isFallback) attempted.add(askingSessionId);
    const known = storedAnswer(store, call, answerOf);
    if (known) return known;
    // The engine repeats a call under the same id of its own.
    return joinCall({ ...call, requestId: callId || requestId }, undefined, () =>
      delegate({
        call,
        capabilityId,
        isFallback,
        isAccepted: false,
        isCancelled: false,
        isTurnOver: isFallback,
      }),
    );
  }

  async function delegate(delegation: Delegation): Promise<ToolEndpointOutcome> {
    const { call, capabilityId } = delegation;
    const { sessionId, callId } = call;
    if (tasks.find(sessionId, callId) === null) {
      const isAsked = [...running].some((other) => isAskingFor(other, sessionId, capabilityId));
      const gate = tasks.delegationGate(sessionId, capabilityId);
      if (isAsked || !gate.allowed) {
        const reason = isAsked ? 'blocked-in-flight' : gate.reason;
        logger?.warn(`cloud delegate rejected by gate (${reason}): ${capabilityId}`);
        return refuseCall(409, 'CLOUD_DELEGATE_DUPLICATE');
      }
    }
    const token = deps.voktTokenProvider();
    if (!token) return refuseCall(503, 'CLOUD_DELEGATE_UNAVAILABLE');
    running.add(delegation);
    try {
      const taskId = await handOver(delegation, token);
      return typeof taskId === 'string' ? await relayResult(delegation, token, taskId) : taskId;
    } finally {
      running.delete(delegation);
    }
  }

  /** Answers the task's id, or why there is none. */
  async function handOver(delegation: Delegation, token: string): Promise<string | ToolEndpointOutcome> {
    const { call, capabilityId, isFallback } = delegation;
    const { sessionId, callId, requestId, input: given } = call;
    const request = buildDelegation({
      sessionId,
      callId,
      capabilityId,
      input: textOrEmpty(given.input),
      selectionSnapshot: given.selectionSnapshot,
      attachmentRefs: given.attachmentRefs,
      intentRefs: intents.get(askingSessionOf(sessionId))?.attachmentRefs ?? [],
      resolveAttachmentInjection: deps.resolveAttachmentInjection,
    });
    let accepted: Awaited<ReturnType<CloudAgentHttpClient['delegate']>>;
    try {
      accepted = await client.delegate(token, request);
    } catch (error) {
      const kind = error instanceof CloudAgentError ? error.kind : null;
      logger?.warn(
        kind === 'version-conflict'
          ? `cloud delegate version conflict: capability=${capabilityId}`
          : 'cloud delegate request failed',
      );
      return refuseCall(...(kind ? REFUSALS[kind] : ([500, 'CLOUD_DELEGATE_INTERNAL'] as const)));
    }
    const { taskId, idempotentReplay } = accepted;
    delegation.isAccepted = true;
    tasks.register({
      taskId,
      sessionId,
      callId,
      requestId,
      capabilityId,
      registeredAt: clock.now(),
      countTowardsGate: !isFallback && !delegation.isTurnOver,
    });
    logger?.info(
      `cloud delegate accepted: task=${taskId} capability=${capabilityId} replay=${idempotentReplay}`,
    );
    if (delegation.isCancelled) {
      tasks.markTerminal(taskId, 'cancelled');
      client.cancelTask(token, taskId).catch(() => {});
    }
    return taskId;
  }

  async function relayResult(
    delegation: Delegation,
    token: string,
    taskId: string,
  ): Promise<ToolEndpointOutcome> {
    const { call, capabilityId } = delegation;
    const { sessionId, requestId } = call;
    const end = await followTask({
      client,
      token,
      taskId,
      news: newsOf(delegation, taskId),
      clock,
      deadlineMs: deps.deadlineMs ?? CLOUD_DELEGATE_DEADLINE_MS,
      pollIntervalMs: deps.pollIntervalMs ?? CLOUD_DELEGATE_POLL_INTERVAL_MS,
      logger,
    });
    if (end.timedOut) {
      tasks.markTerminal(taskId, 'cancelled');
      return refuseCall(504, 'CLOUD_DELEGATE_TIMEOUT');
    }
    const answerText = end.answerText || (end.answerPreview ?? end.errorMessage ?? '');
    const { status, notices } = judge(delegation, taskId, end, answerText);
    const artifacts = withAnswerAsFile(delegation, taskId, end.artifacts, answerText, status);
    const { citations, conversationId } = end;
    outcomes.remember({
      sessionId: askingSessionOf(sessionId),
      taskId,
      capabilityId,
      terminalStatus: status,
      answerText,
      artifacts,
      citations,
      conversationId,
    });
    if (citations.length > 0 && !delegation.isTurnOver)
      tell(() => deps.onCitations?.({ sessionId, taskId, citations }));

    const injection = formatCloudDelegateInjection({
      capabilityId,
      taskId,
      status,
      notices,
      answerText,
      artifacts,
    });
    let marker: string;
    try {
      marker = MARKER_TOKENS.cloudDelegate.formatMarker(randomToken());
    } catch {
      return refuseCall(500, 'CLOUD_DELEGATE_INTERNAL');
    }
    const entry = {
      sessionId,
      requestId,
      marker,
      injection,
      taskId,
      capabilityId,
      terminalStatus: status,
      registeredAt: clock.now(),
    };
    return registerAnswer(store, entry, answerOf) ?? refuseCall(503, 'CLOUD_DELEGATE_UNAVAILABLE');
  }

  /** What the task's end is worth, which may be less than it says. */
  function judge(
    { call, capabilityId }: Delegation,
    taskId: string,
    end: TaskEnd,
    answerText: string,
  ): { readonly status: CloudDelegateTerminalStatus; readonly notices: readonly string[] } {
    const { status: terminalStatus, artifacts } = end;
    const verdict = validateCloudDelegateTerminal({ capabilityId, terminalStatus, answerText, artifacts });
    const { effectiveStatus: status, issues } = verdict;
    if (issues.length > 0) logger?.warn(`cloud delegate quality downgrade: ${issues.join(',')} → ${status}`);
    tasks.markTerminal(taskId, status);
    const { reason } = tasks.delegationGate(call.sessionId, capabilityId);
    const removed = removedSelectionNoticeFromPreview(end.answerPreview);
    const notices = [
      ...verdict.notices,
      ...workflowRetryExhaustedNotices({
        terminalStatus: status,
        retryExhausted: reason === 'blocked-retry-exhausted',
      }),
      ...(removed !== null && !answerText.includes(removed) ? [removed] : []),
    ];
    return { status, notices };
  }

  /** No answer of a turn relays what a fallback has written, so that becomes a file. */
  function withAnswerAsFile(
    { call, capabilityId, isFallback }: Delegation,
    taskId: string,
    artifacts: readonly CloudAgentArtifactSummary[],
    answerText: string,
    status: CloudDelegateTerminalStatus,
  ): readonly CloudAgentArtifactSummary[] {
    const isResult = !isBlank(answerText) && status !== 'failed' && status !== 'cancelled';
    if (!isFallback || !isResult || artifacts.some(({ artifactType }) => isTextualArtifactType(artifactType)))
      return artifacts;
    const title = dshCapabilityNameOf(capabilityId) || capabilityId;
    const answer = { artifactId: taskId, title, artifactType: 'markdown' };
    tellArtifact(call.sessionId, taskId, answer);
    return [...artifacts, answer];
  }

  function newsOf(delegation: Delegation, taskId: string) {
    const { call, capabilityId } = delegation;
    const { sessionId } = call;
    return {
      onText(sequence: number, text: string, written: string): void {
        if (!delegation.isTurnOver)
          tell(() => deps.onLiveDelta?.({ sessionId, taskId, sequence, text, written }));
      },
      onStage: (stage: string, title: string) =>
        tell(() => deps.onProgress?.({ sessionId, taskId, capabilityId, stage, title })),
      onArtifact: (artifact: CloudAgentArtifactSummary) => tellArtifact(sessionId, taskId, artifact),
      onConversation: (conversationId: string) =>
        tell(() => deps.onDelegatedConversation?.({ sessionId, taskId, conversationId })),
    };
  }

  /** A file is the user's, who sees what a sub-agent has made only where he has asked. */
  function tellArtifact(madeIn: string, taskId: string, artifact: CloudAgentArtifactSummary): void {
    const sessionId = askingSessionOf(madeIn);
    const { artifactId, title, artifactType } = artifact;
    const notice: CloudArtifactNotice = {
      artifactId,
      uri: `cloud-artifact://${taskId}/${artifactId}`,
      displayName: title,
      mimeType: artifactType || null,
      version: null,
    };
    tell(() => deps.onArtifact?.({ sessionId, taskId, artifact: notice }));
  }

  /** Whoever listens can't break the delegation. */
  function tell(notify: () => void): void {
    try {
      notify();
    } catch {}
  }

  function clearTurnTerminal(sessionId: string, endedAt?: number): void {
    tasks.clearTurnTerminal(sessionId);
    store.clearTurnTerminal(sessionId, endedAt);
    for (const delegation of running)
      if (delegation.call.sessionId === sessionId) delegation.isTurnOver = true;
    clearTurnChoices(sessionId);
  }

  function clearTurnChoices(sessionId: string): void {
    intents.delete(sessionId);
    localTools.delete(sessionId);
    attempted.delete(sessionId);
  }

  return {
    handleCloudDelegate,
    /** With those of its sub-agents, whose files are shown where the user has asked. */
    activeTaskCount: (sessionId: string): number =>
      [...running].filter(
        ({ call }) =>
          askingSessionOf(call.sessionId) === sessionId &&
          tasks.find(call.sessionId, call.callId)?.status === 'running',
      ).length,
    findTaskOutcome: outcomes.find,

    noteTurnDelegationIntent(intent: TurnDelegationIntent): void {
      if (textOrEmpty(intent.sessionId) !== '') intents.set(intent.sessionId, intent);
    },
    clearTurnDelegationIntent: (sessionId: string): void => void intents.delete(sessionId),
    noteTurnLocalToolIntent({
      sessionId,
      toolId,
    }: {
      readonly sessionId: string;
      readonly toolId: string;
    }): void {
      if (textOrEmpty(sessionId) !== '' && textOrEmpty(toolId) !== '')
        localTools.set(askingSessionOf(sessionId), toolId);
    },
    clearTurnLocalToolIntent: (sessionId: string): void => void localTools.delete(sessionId),

    /** Never fails, and doesn't wait for the task. */
    autoDelegateOnTurnTerminal({
      sessionId,
      turnKey,
      terminal,
    }: {
      readonly sessionId: string;
      readonly turnKey: string;
      readonly terminal: 'completed' | 'failed';
    }): void {
      const intent = intents.get(sessionId);
      intents.delete(sessionId);
      if (!intent || attempted.has(sessionId) || textOrEmpty(turnKey) === '' || hasWhiteSpace(turnKey))
        return;
      const { capabilityId, question, selectionSnapshot, attachmentRefs = [] } = intent;
      logger?.info(
        `cloud delegate auto fallback: terminal=${terminal} capability=${capabilityId} ` +
          `attachments=${attachmentRefs.length} (no tool call this turn)`,
      );
      const body = JSON.stringify({
        toolId: CLOUD_DELEGATE_TOOL_ID,
        requestId: `autoturn-${turnKey}`,
        sessionId,
        callId: `auto-${turnKey}`,
        capabilityId,
        input: question,
        ...(selectionSnapshot ? { selectionSnapshot } : {}),
        ...(attachmentRefs.length > 0 ? { attachmentRefs } : {}),
        autoFallback: true,
      });
      handleCloudDelegate({ authOk: true, body }).then(
        ({ status }) =>
          status !== 200 && logger?.warn(`cloud delegate auto fallback rejected: status=${status}`),
        () => {},
      );
    },

    /** Answers how many tasks the cloud has cancelled. */
    async cancelSessionDelegations(sessionId: string): Promise<number> {
      tasks.clearTurnTerminal(sessionId);
      // What the cloud hasn't accepted yet is cancelled once it has.
      for (const delegation of running)
        if (delegation.call.sessionId === sessionId && !delegation.isAccepted) delegation.isCancelled = true;
      const active = tasks.activeBySession(sessionId).map(({ taskId }) => taskId);
      for (const taskId of active) tasks.markTerminal(taskId, 'cancelled');
      const token = deps.voktTokenProvider();
      if (active.length === 0 || !token) return 0;
      let cancelled = 0;
      for (const taskId of active) {
        await client.cancelTask(token, taskId).then(
          () => {
            cancelled += 1;
          },
          () => {},
        );
      }
      logger?.info(
        `cloud delegate cancel cascade: session=${sessionId} requested=${active.length} ok=${cancelled}`,
      );
      return cancelled;
    },

    clearTurnTerminal,
    clearSession(sessionId: string): void {
      clearTurnTerminal(sessionId);
      tasks.clearSession(sessionId);
      store.clearSession(sessionId);
      outcomes.clearSession(sessionId);
    },
    disposeAll(): void {
      tasks.disposeAll();
      store.disposeAll();
      outcomes.clear();
      for (const { call } of running) clearTurnTerminal(call.sessionId);
      for (const choices of [intents, localTools, attempted]) choices.clear();
    },
  };
}

/** Whether the same is being asked for and the cloud hasn't answered yet; afterwards the gate knows of it. */
function isAskingFor(other: Delegation, sessionId: string, capabilityId: string): boolean {
  const isSame = other.call.sessionId === sessionId && other.capabilityId === capabilityId;
  return isSame && !other.isAccepted && !other.isFallback && !other.isTurnOver;
}
