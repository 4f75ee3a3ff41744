// Shows the user a card for each tool call that needs his permission. Sends his decision to the engine, or to the
// host's tool that has asked. If he doesn't answer in time, the call is rejected.
import { randomBytes } from 'node:crypto';
import type { ApprovalDecision } from '#shared/protocol/agentRequests.ts';
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { ApprovalWaterfallFrame } from '../sidecarClient/sidecarStreams.ts';
import {
  type ApprovalRisk,
  deriveApprovalOperation,
  deriveApprovalRisk,
  deriveApprovalSummary,
  deriveApprovalTarget,
} from './approvalCard.ts';
import { type GrantCapabilitySource, hasEgressContentClass } from './approvalGrants.ts';
import {
  type AnswerOutcome,
  buildEngineRequestId,
  DecisionDesk,
  type DeskClock,
  type DeskRequest,
  type EngineAnswer,
  realDeskClock,
} from './decisionDesk.ts';
import { isLocalWriteCapability, type PermissionBroker } from './permissionBroker.ts';
import type { ClientToolRequest } from './toolDecision.ts';

export const APPROVAL_TTL_MS = DSH_BRIDGE_LIMITS.approvalTtlMs;

export type ApprovalOutcome = 'allowed-once' | 'rejected';

export interface ApprovalCard {
  readonly sessionId: string;
  readonly approvalId: string;
  readonly risk: ApprovalRisk;
  readonly summary: string;
  readonly operation: string;
  readonly target: string;
  /** Milliseconds since the epoch. */
  readonly expiresAt: number;
  /** Whether the user can allow later calls, too. */
  readonly rememberable: boolean;
}

export interface LocalApprovalAsk {
  readonly sessionId: string;
  readonly toolId: string;
  /** The card's summary. */
  readonly reason?: string;
  readonly action?: string;
  readonly target?: string;
  readonly dataEgress?: GrantCapabilitySource['dataEgress'];
  /** True if the user must be asked about every such call. The card then doesn't offer to allow later calls. */
  readonly isAskedEachTime?: boolean;
  /** Called if the user refuses, even if he answers too late. Not called if he doesn't answer. */
  onRefused?(): void;
  /** Called if the user isn't asked, because too many cards are already waiting for him. */
  onNotAsked?(): void;
}

export interface ApprovalChannelDeps {
  readonly broker: PermissionBroker;
  readonly sendResult: (result: EngineAnswer<ApprovalOutcome>) => Promise<unknown>;
  readonly onApprovalRequested: (card: ApprovalCard) => void;
  /** Returns the session that a sub-agent works for: the sub-agent's cards are shown there. */
  readonly askingSessionOf?: (sessionId: string) => string;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
  readonly clock?: DeskClock;
  readonly ttlMs?: number;
  readonly maxPending?: number;
  /** How many settled requests are remembered. */
  readonly terminalRetention?: number;
  /** Creates the ids for requests of the host's own tools. */
  readonly localRandom?: () => string;
}

interface ApprovalRequest extends DeskRequest<ApprovalOutcome> {
  readonly card: ApprovalCard;
  readonly capability: GrantCapabilitySource;
}

export type ApprovalChannel = ReturnType<typeof createApprovalChannel>;

export function buildApprovalId(clientId: string, eventId: string): string {
  return buildEngineRequestId('apr_', clientId, eventId);
}

export function createApprovalChannel(deps: ApprovalChannelDeps) {
  const {
    broker,
    sendResult,
    onApprovalRequested,
    askingSessionOf = (sessionId) => sessionId,
    logger,
    clock = realDeskClock,
    ttlMs = APPROVAL_TTL_MS,
    maxPending = DSH_BRIDGE_LIMITS.maxPendingApprovals,
    terminalRetention,
    localRandom = () => `apr_${randomBytes(16).toString('hex')}`,
  } = deps;
  const desk = new DecisionDesk<ApprovalRequest, ApprovalOutcome>({
    name: 'approval',
    buildRequestId: buildApprovalId,
    send: sendResult,
    onExpired: handleExpired,
    clock,
    retention: terminalRetention,
    logger,
  });

  function handleExpired({ id, eventId }: ApprovalRequest): void {
    if (eventId !== null) desk.replyToEngine(eventId, 'rejected');
    logger?.info(`approval ${id} ttl expired; ${eventId === null ? 'local ask ' : ''}answered rejected`);
  }

  /** If too many cards are open, calls `onNoRoom`. By default, the request is then rejected. */
  function noteWaterfall(frame: ApprovalWaterfallFrame, onNoRoom = () => rejectForLackOfRoom(frame)): void {
    const { eventId, agentId, request } = frame;
    const { toolName: toolId, callId, reason } = request;
    const id = desk.assignId(eventId, agentId, toolId, callId, reason);
    if (id === null) return;
    const decision = broker.decide(frameToClientToolRequest(frame));
    if (decision.kind === 'deny') {
      desk.replyToEngine(eventId, 'rejected');
      logger?.warn(`approval waterfall denied by broker (${decision.reason}); answered rejected`);
    } else if (decision.kind === 'allow') {
      desk.replyToEngine(eventId, 'allowed-once');
      logger?.info(`approval auto-allowed via ${decision.via}`);
    } else if (desk.find(id)) {
      // The engine has repeated the request, and its card is already shown.
    } else if (desk.pending.filter((other) => other.eventId !== null).length >= maxPending) {
      onNoRoom();
    } else if (!desk.isSettledForGood(id)) {
      requestApproval(id, eventId, { sessionId: agentId, toolId, reason });
    }
  }

  function rejectForLackOfRoom({ eventId }: ApprovalWaterfallFrame): void {
    desk.replyToEngine(eventId, 'rejected');
    logger?.warn('approval pending cap reached; new ask answered rejected');
  }

  function requestApproval(
    id: string,
    eventId: string | null,
    { sessionId: askedBy, toolId, reason, action, target, dataEgress, isAskedEachTime }: LocalApprovalAsk,
    reportToTool?: ApprovalRequest['reportToTool'],
  ): void {
    const sessionId = askingSessionOf(askedBy);
    const askedAt = clock.now();
    const expiresAt = askedAt + ttlMs;
    // A call that sends file content away reads a file, even if the tool can also write files.
    const isReading = hasEgressContentClass({ dataEgress });
    const { card } = desk.addOrResume({
      id,
      eventId,
      sessionId,
      askedBy,
      askedAt,
      expiresAt,
      reportToTool,
      capability: { sessionId, toolId, ...(action && { action }), ...(dataEgress && { dataEgress }) },
      card: {
        sessionId,
        approvalId: id,
        risk: deriveApprovalRisk(toolId),
        summary: deriveApprovalSummary(reason, dataEgress?.contentClass === 'full-content'),
        operation: deriveApprovalOperation(toolId, action, isReading),
        target: deriveApprovalTarget(toolId, target),
        expiresAt,
        rememberable: !isAskedEachTime && (isReading || !isLocalWriteCapability(toolId, action)),
      },
    });
    onApprovalRequested(card);
  }

  /** Describes the request for the log. */
  function loggedKindOf(approvalId: string): string {
    const request = desk.find(approvalId);
    if (request) return request.eventId === null ? 'local' : 'waterfall';
    return desk.isSettled(approvalId) ? 'terminal' : 'unknown';
  }

  function recordGrant(grant: 'session' | 'workspace', { capability }: ApprovalRequest): void {
    const { grants } = broker;
    const isRecorded =
      grant === 'session' ? grants.recordSessionGrant(capability) : grants.recordWorkspaceGrant(capability);
    if (!isRecorded) logger?.warn(`approval grant ${grant} not recorded (store/context unavailable)`);
  }

  return {
    ...desk.sharedMethods,
    noteWaterfall,
    /** Calls `project` for each waiting card of the session, so that a page that has just opened can show it. */
    reprojectPending: (sessionId: string, project: (card: Omit<ApprovalCard, 'sessionId'>) => void): number =>
      desk.reproject(sessionId, ({ card: { sessionId: _, ...card } }) => project(card)),

    async decide({ approvalId, decision, grant }: ApprovalDecision): Promise<AnswerOutcome> {
      const request = desk.find(approvalId);
      const kind = loggedKindOf(approvalId);
      const isAllowed = decision === 'allow-once';
      const outcome = await desk.answer(approvalId, isAllowed ? 'allowed-once' : 'rejected', (answered) => {
        if (isAllowed && grant) recordGrant(grant, answered);
      });
      logger?.info(
        [
          `approval decided: id=${approvalId.slice(0, 12)}… decision=${decision}`,
          grant && `grant=${grant}`,
          `kind=${kind}`,
          request && `tool=${request.capability.toolId}`,
          request && `age=${Math.max(0, Math.round((clock.now() - request.askedAt) / 1000))}s`,
          `result=${outcome.status}`,
        ]
          .filter(Boolean)
          .join(' '),
      );
      return outcome;
    },

    /** Asks the user about a call of one of the host's own tools. If he doesn't answer, the result is `rejected`. */
    async askLocal(ask: LocalApprovalAsk): Promise<ApprovalOutcome> {
      if (!ask.sessionId || !ask.toolId) return 'rejected';
      if (desk.pending.length >= maxPending) {
        logger?.warn('approval local ask cap reached; answered rejected');
        ask.onNotAsked?.();
        return 'rejected';
      }
      const id = localRandom();
      if (desk.isKnown(id)) return 'rejected';
      logger?.info(`approval local ask pending: ${id}`);
      return new Promise((resolve) => {
        requestApproval(id, null, ask, (answer) => {
          if (answer === 'rejected') ask.onRefused?.();
          resolve(answer ?? 'rejected');
        });
      });
    },
  };
}

function frameToClientToolRequest({ agentId, request }: ApprovalWaterfallFrame): ClientToolRequest {
  return {
    requestId: 'apr_pending',
    sessionId: agentId,
    turnId: '',
    callId: request.callId ?? '',
    runtimeOwner: 'dsh_pc',
    toolId: request.toolName,
    resourceRefs: [],
    arguments: {},
    capabilityVersion: 'dsh-approval/v0',
    reason: request.reason ?? '',
  };
}
