// Shows a card on the session's pages if the agent needs the user's permission or an answer. Also creates the responses
// to the page that sends the user's decision.
import type { DshBridgeResult } from '#shared/protocol/bridgeTables.ts';
import type { ApprovalCard } from '../../permissionBroker/approvalChannel.ts';
import type { AnswerOutcome } from '../../permissionBroker/decisionDesk.ts';
import type { QuestionCard } from '../../userQuestions/channel.ts';
import { type Bridge, subscriptionsOf } from '../bridge.ts';
import type { PendingUserActionKind } from '../deps.ts';
import type { Subscription } from '../following/subscription.ts';
import { err, ok, sanitizeCode } from '../results.ts';

export function showApproval(bridge: Bridge, { sessionId, ...card }: ApprovalCard): void {
  showCard(bridge, 'approval', sessionId, ({ pipeline }) => pipeline.applyApprovalRequest(card));
}

export function showQuestion(bridge: Bridge, { sessionId, ...card }: QuestionCard): void {
  showCard(bridge, 'question', sessionId, ({ pipeline }) => pipeline.applyUserQuestionRequest(card));
}

const WHITE_SPACE =
  '\t\n\v\f\r \u00a0\u1680\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200a\u2028\u2029\u202f\u205f\u3000\ufeff';
/** The first character code of Unicode's private use area. Normal texts don't contain these characters. */
const FIRST_PLACEHOLDER_CODE = 0xe000;

/**
 * Replaces each white-space character in the questions' ids by a single placeholder character. The page ignores cards
 * whose ids contain white space or are too long.
 */
export function toPageCard<Card extends Pick<QuestionCard, 'questions'>>(card: Card): Card {
  const toPageItemId = (id: string) =>
    id.replace(/\s/g, (character) =>
      String.fromCharCode(FIRST_PLACEHOLDER_CODE + WHITE_SPACE.indexOf(character)),
    );
  return { ...card, questions: card.questions.map((item) => ({ ...item, id: toPageItemId(item.id) })) };
}

export function fromPageItemId(id: string): string {
  return id.replace(
    /[\ue000-\ue018]/g,
    (placeholder) => WHITE_SPACE[placeholder.charCodeAt(0) - FIRST_PLACEHOLDER_CODE] as string,
  );
}

/** Logged if no page follows the session. A page that opens later still shows the card. */
const UNSEEN_CARD_WARNINGS: Readonly<Record<PendingUserActionKind, string>> = {
  approval: 'approval requested without active subscription; ttl will reject',
  question: 'question requested without active subscription; pending until answered or cancelled',
};

function showCard(
  bridge: Bridge,
  kind: PendingUserActionKind,
  sessionId: string,
  show: (subscription: Subscription) => boolean,
): void {
  const { logger, deps } = bridge;
  const subscriptions = subscriptionsOf(bridge, sessionId);
  if (subscriptions.length === 0) {
    logger.warn(UNSEEN_CARD_WARNINGS[kind]);
    return;
  }
  const deliveredCount = subscriptions.filter(show).length;
  logger.info(
    `${kind} requested projected: subscriptions=${subscriptions.length} delivered=${deliveredCount}`,
  );
  try {
    deps.onPendingUserAction?.(kind);
  } catch {
    // The card is shown even if this notification fails.
  }
}

/** The responses to the page that sent the user's decision, by what happened to the decision. */
const DECISION_RESULTS = {
  answered: ok(null),
  duplicate: ok(null),
  settled: err('approval-settled', 'approval already settled', false),
  'not-found': err('approval-not-found', 'approval not found', false),
  'send-failed': err('sidecar-rpc-failed', 'approval result delivery failed', true),
} satisfies Record<AnswerOutcome['status'], DshBridgeResult>;

const USER_ANSWER_RESULTS = {
  answered: ok(null),
  settled: err('question-settled', 'question already settled', false),
  'not-found': err('question-not-found', 'question not found', false),
  'invalid-answers': err('invalid-request', 'answers do not match the pending questions', false),
  'send-failed': err('sidecar-rpc-failed', 'question answer delivery failed', true),
} satisfies Record<string, DshBridgeResult>;

interface Outcome<Status> {
  readonly status: Status;
  readonly errorCode?: string;
}

export function buildDecisionResult(
  { logger }: Bridge,
  { status, errorCode }: AnswerOutcome,
): DshBridgeResult<null> {
  if (status === 'send-failed')
    logger.warn(`decideApproval result delivery failed (${sanitizeCode(errorCode)})`);
  return DECISION_RESULTS[status];
}

export function buildUserAnswerResult(
  { logger }: Bridge,
  { status, errorCode }: Outcome<keyof typeof USER_ANSWER_RESULTS>,
): DshBridgeResult<null> {
  if (status === 'send-failed')
    logger.warn(`answerUserQuestion result delivery failed (${sanitizeCode(errorCode)})`);
  return USER_ANSWER_RESULTS[status];
}
