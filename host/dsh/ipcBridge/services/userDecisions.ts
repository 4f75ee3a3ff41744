// Decides which tool calls of the agent may run, and asks the user if necessary. The services for this are created
// once, when the engine starts for the first time.
import type { AgentInput, AgentResult } from '#shared/protocol/agentRequests.ts';
import { stackOrMessage } from '../../../common/errorText.ts';
import {
  createDefaultApprovalGrantStore,
  createDefaultApprovalWorkspaceContext,
} from '../../../localWorkspace/access.ts';
import type { SubscriptionEventPipeline } from '../../eventProjection/subscriptionPipeline.ts';
import { type ApprovalChannel, createApprovalChannel } from '../../permissionBroker/approvalChannel.ts';
import { deskClockOf } from '../../permissionBroker/decisionDesk.ts';
import {
  type ApprovalGrants,
  admitMainOwnedToolDecision,
  createApprovalGrants,
  createPermissionBroker,
  registerSharedPreExecuteDecisionSource,
} from '../../permissionBroker/index.ts';
import {
  createSessionTierApplier,
  type SessionTierApplier,
} from '../../permissionBroker/sessionTierApplier.ts';
import { SidecarRpcError } from '../../sidecarProtocol.ts';
import { askingSessionOf, getSharedCloudAgentToolService } from '../../tools/toolServices.ts';
import { createUserQuestionChannel } from '../../userQuestions/channel.ts';
import { type Bridge, tierOf, workspaceOf } from '../bridge.ts';
import type { EngineClient } from '../deps.ts';
import { requireClient } from '../engineCalls.ts';
import { DecisionStream } from '../following/decisionStream.ts';
import { runtimeUnavailable } from '../results.ts';
import {
  buildDecisionResult,
  buildUserAnswerResult,
  fromPageItemId,
  showApproval,
  showQuestion,
  toPageCard,
} from './decisionCards.ts';
import { makeCloudAgent, makeToolServices } from './toolAssembly.ts';
import { createBridgeHooks, createToolAssembly } from './toolHooks.ts';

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

/** The services are added one by one. If one of them can't be created, the earlier ones are still used. */
interface AssembledServices {
  grants?: ApprovalGrants;
  approvals?: ApprovalChannel;
  tierApplier?: SessionTierApplier;
}

export function createUserDecisions(bridge: Bridge): UserDecisions {
  const { logger, clock } = bridge;
  const questions = createUserQuestionChannel({
    sendAnswer: async (answer) =>
      getClientOrThrow(bridge, 'question answer transport unavailable').postUserQuestionAnswer(answer),
    onQuestionRequested: (card) => showQuestion(bridge, toPageCard(card)),
    askingSessionOf,
    logger,
    clock,
  });
  const assembledServices: AssembledServices = {};
  let assembly: Promise<ApprovalChannel | null> | null = null;
  let hasAssemblyFailed = false;

  /** Creates the services at the first call. If that fails, later calls don't try again. */
  function loadApprovalChannel(): Promise<ApprovalChannel | null> {
    assembly ??= assembleServices(bridge, assembledServices).catch((error) => {
      logger.error(`approval service assembly failed: ${stackOrMessage(error)}`);
      hasAssemblyFailed = true;
      return null;
    });
    return assembly;
  }

  const decisionStream = new DecisionStream(bridge, async () => {
    const approvals = await loadApprovalChannel();
    return approvals && { approvals, questions };
  });

  function loadCloudAgentService(): void {
    if (getSharedCloudAgentToolService() === null) makeCloudAgent(createBridgeHooks(bridge));
  }

  return {
    ensureEventsStream: () => void decisionStream.open(),
    teardownEventsStream() {
      decisionStream.close();
      assembledServices.tierApplier?.forgetAll();
      questions.failClosed('generation-reset');
      void loadApprovalChannel().then((approvals) => approvals?.failClosed('generation-reset'));
    },
    ensureCloudAgentService: () => void loadApprovalChannel().then(loadCloudAgentService),
    loadCloudAgentService,
    tierApplier: () => assembledServices.tierApplier ?? (hasAssemblyFailed ? null : undefined),
    hasPending: (sessionId) =>
      questions.hasPending(sessionId) || assembledServices.approvals?.hasPending(sessionId) === true,
    showPending(sessionId, pipeline) {
      assembledServices.approvals?.reprojectPending(sessionId, pipeline.applyApprovalRequest);
      questions.reprojectPending(sessionId, (card) => pipeline.applyUserQuestionRequest(toPageCard(card)));
    },
    endTurn(sessionId, endedAt) {
      assembledServices.approvals?.endTurn(sessionId, endedAt);
      questions.endTurn(sessionId, endedAt);
    },
    revokeGrants: (sessionId) => void assembledServices.grants?.clearSession(sessionId),
    async decideApproval({ approvalId, decision, grant }) {
      const approvals = await loadApprovalChannel();
      if (approvals === null) return runtimeUnavailable();
      return buildDecisionResult(bridge, await approvals.decide({ approvalId, decision, grant }));
    },
    async answerUserQuestion({ questionId, answers }) {
      const answersForEngine = answers.map((answer) => ({ ...answer, id: fromPageItemId(answer.id) }));
      return buildUserAnswerResult(bridge, await questions.answer({ questionId, answers: answersForEngine }));
    },
  };
}

async function assembleServices(
  bridge: Bridge,
  assembledServices: AssembledServices,
): Promise<ApprovalChannel> {
  const { deps, logger, clock, accessMode } = bridge;
  const {
    getApprovalGrantStore = createDefaultApprovalGrantStore,
    getApprovalWorkspaceContext = createDefaultApprovalWorkspaceContext,
  } = deps;
  // Neither call may take long: the engine is already starting. If it is launched before
  // `registerSharedPreExecuteDecisionSource` is called, it won't ask the host before each tool call.
  const [store, context] = await Promise.all([getApprovalGrantStore(), getApprovalWorkspaceContext()]);
  const grants = createApprovalGrants({
    ...(store && { workspaceStore: store }),
    ...(context && {
      workspaceContext: {
        ownerScope: () => context.ownerScope(),
        activeWorkspaceId: (sessionId) => workspaceOf(bridge, sessionId, context),
      },
    }),
    askingSessionOf,
  });
  assembledServices.grants = grants;
  const broker = createPermissionBroker({
    grants,
    accessMode: { current: accessMode.current, currentFor: (sessionId) => tierOf(bridge, sessionId) },
  });
  const approvals = createApprovalChannel({
    broker,
    sendResult: async (result) =>
      getClientOrThrow(bridge, 'approval result transport unavailable').postEventResult(result),
    onApprovalRequested: (card) => showApproval(bridge, card),
    askingSessionOf,
    logger,
    clock: deps.approvalClock ?? deskClockOf(clock),
  });
  assembledServices.approvals = approvals;
  const tierApplier = createSessionTierApplier({
    client: {
      commandsExecute: async (...command) =>
        getClientOrThrow(bridge, 'permission command transport unavailable').commandsExecute(...command),
    },
    fsToolsAssembled: deps.dshFsToolsAssembled,
    tierSource: {
      currentTier: accessMode.current,
      hasActiveTurn: (sessionId) => accessMode.hasActiveTurnSnapshot(askingSessionOf(sessionId)),
    },
    logger,
  });
  assembledServices.tierApplier = tierApplier;
  deps.getManager()?.setOnSessionCreatedHook((sessionId) => void tierApplier.ensureApplied(sessionId));
  registerSharedPreExecuteDecisionSource({
    decide: (request) =>
      tierApplier.nativeSandboxPassThrough(request.sessionId, request.toolId)
        ? { kind: 'allow', via: 'native-sandbox-mode', capabilityKey: `tool:${request.toolId}` }
        : admitMainOwnedToolDecision(request, broker.decide),
  });
  const ensureSessionTier = tierApplier.ensureApplied;
  makeToolServices(createToolAssembly(bridge, context, { broker, channel: approvals, ensureSessionTier }));
  return approvals;
}

/** Call this for each request instead of keeping the client: each start of the engine creates a new one. */
function getClientOrThrow(bridge: Bridge, failureMessage: string): EngineClient {
  const client = requireClient(bridge);
  if (client === null) throw new SidecarRpcError('transport-unreachable', failureMessage);
  return client;
}
