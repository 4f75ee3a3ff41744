// Shows the engine's questions to the user and sends his answers back. If a question can't be shown, the engine gets an
// empty answer at once, so that it doesn't wait.
import type { UserQuestionAnswer } from '#shared/protocol/agentRequests.ts';
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import type { DshQuestionItemDto } from '#shared/protocol/projectedEvents.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import {
  type AnswerOutcome,
  buildEngineRequestId,
  DecisionDesk,
  type DeskClock,
  type DeskRequest,
  type EngineAnswer,
  realDeskClock,
} from '../permissionBroker/decisionDesk.ts';
import type { UserQuestionWaterfallFrame } from '../sidecarClient/sidecarStreams.ts';
import { replaceMarkersInCall } from '../tools/toolCall.ts';
import { normalizeQuestionItems, restoreModelLabels, validateQuestionAnswers } from './questionItems.ts';

export { normalizeQuestionItems, validateQuestionAnswers } from './questionItems.ts';

export interface QuestionCard {
  readonly sessionId: string;
  readonly questionId: string;
  readonly questions: readonly DshQuestionItemDto[];
}

export interface QuestionAnswers {
  readonly answers: readonly UserQuestionAnswer[];
}

export interface AnsweredCard extends QuestionAnswers {
  readonly questionId: string;
}

export type QuestionAnswerOutcome = Omit<AnswerOutcome, 'status'> & {
  readonly status: Exclude<AnswerOutcome['status'], 'duplicate'> | 'invalid-answers';
};

export interface UserQuestionChannelDeps {
  readonly sendAnswer: (answer: EngineAnswer<QuestionAnswers>) => Promise<unknown>;
  readonly onQuestionRequested: (card: QuestionCard) => void;
  /** Returns the session that a sub-agent works for. Questions of sub-agents aren't shown to the user. */
  readonly askingSessionOf?: (sessionId: string) => string;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
  readonly clock?: Pick<DeskClock, 'now'>;
  readonly maxPending?: number;
  /** How many settled requests are remembered. */
  readonly terminalRetention?: number;
}

interface QuestionRequest extends DeskRequest<QuestionAnswers> {
  /** The questions as the model wrote them. They may contain markers instead of file names. */
  readonly originalQuestions: readonly unknown[];
  readonly questions: readonly DshQuestionItemDto[];
}

export type UserQuestionChannel = ReturnType<typeof createUserQuestionChannel>;

const NO_ANSWERS: QuestionAnswers = { answers: [] };

export function buildQuestionId(clientId: string, eventId: string): string {
  return buildEngineRequestId('qst_', clientId, eventId);
}

export function createUserQuestionChannel(deps: UserQuestionChannelDeps) {
  const {
    sendAnswer,
    onQuestionRequested,
    askingSessionOf = (sessionId) => sessionId,
    logger,
    clock = realDeskClock,
    maxPending = DSH_BRIDGE_LIMITS.maxPendingQuestions,
    terminalRetention,
  } = deps;
  const desk = new DecisionDesk<QuestionRequest, QuestionAnswers>({
    name: 'question',
    buildRequestId: buildQuestionId,
    send: sendAnswer,
    clock: { ...realDeskClock, now: clock.now },
    retention: terminalRetention,
    logger,
  });

  function noteWaterfall({ eventId, agentId: sessionId, request }: UserQuestionWaterfallFrame): void {
    const id = desk.assignId(eventId, sessionId, request.questions);
    if (id === null || desk.find(id)) return;
    const questions = normalizeQuestionItems(replaceMarkersInCall({ input: request }).input.questions);
    if (questions === null) {
      desk.replyToEngine(eventId, NO_ANSWERS);
      logger?.warn('question waterfall dropped: malformed questions payload; answered empty');
    } else if (desk.isSettledForGood(id)) {
      // The engine has repeated a question that has already ended: ignore it.
    } else if (askingSessionOf(sessionId) !== sessionId) {
      desk.replyToEngine(eventId, NO_ANSWERS);
    } else if (desk.pending.length >= maxPending) {
      desk.replyToEngine(eventId, NO_ANSWERS);
      logger?.warn('question pending cap reached; new ask answered empty');
    } else {
      const originalQuestions = request.questions;
      desk.addOrResume({
        id,
        eventId,
        sessionId,
        askedBy: sessionId,
        askedAt: clock.now(),
        originalQuestions,
        questions,
      });
      onQuestionRequested({ sessionId, questionId: id, questions });
    }
  }

  return {
    ...desk.sharedMethods,
    noteWaterfall,
    /** Calls `project` for each waiting card of the session, so that a page that has just opened can show it. */
    reprojectPending: (sessionId: string, project: (card: Omit<QuestionCard, 'sessionId'>) => void): number =>
      desk.reproject(sessionId, ({ id: questionId, questions }) => project({ questionId, questions })),

    async answer({ questionId, answers }: AnsweredCard): Promise<QuestionAnswerOutcome> {
      const question = desk.findUnanswered(questionId);
      if (question && !validateQuestionAnswers(question.questions, answers))
        return { status: desk.isSettled(questionId) ? 'settled' : 'invalid-answers' };
      const modelAnswers = question ? restoreModelLabels(question.originalQuestions, answers) : answers;
      const { status, ...reason } = await desk.answer(questionId, { answers: modelAnswers });
      return { status: status === 'duplicate' ? 'settled' : status, ...reason };
    },
  };
}
