// Cards for what the agent needs from the user: his permission, or answers to its questions. They come from all
// conversations that the page follows.
import { type Signal, signal } from '@preact/signals';
import { createRef, type RefObject } from 'preact';
import type { UserQuestionAnswer } from '#shared/protocol/agentRequests.ts';
import {
  type DSH_APPROVAL_GRANTS,
  DSH_BRIDGE_LIMITS,
  type DshBridgeError,
  type DshBridgeErrorCode,
} from '#shared/protocol/bridgeTables.ts';
import { type DshProjectedEventDto, isTurnEnd } from '#shared/protocol/eventFields.ts';
import { desk } from '../activeWorkspace.ts';
import { runAfterComposition } from '../common/inputMethod.ts';
import { announce } from '../conversation/announcements.tsx';
import type { Conversation } from '../conversation/conversation.ts';
import { discardOrReturnCardText, saveCardText } from '../conversation/draft.ts';
import { questionBox } from '../conversation/questionField.ts';
import { askAgent } from '../host.ts';
import type { AgentNews } from '../pageEvents.ts';

export type Approval = DshProjectedEventDto<'approval.requested'>;

export interface AgentQuestion extends DshProjectedEventDto<'question.requested'> {
  readonly conversation: Conversation;
  /** What the user has chosen and written so far, by the id of each question on the card. */
  readonly answers: Signal<Readonly<Record<string, GivenAnswer>>>;
  readonly form: RefObject<HTMLFormElement | null>;
}

type GivenAnswer = Required<Omit<UserQuestionAnswer, 'id'>>;

type Card = Approval | AgentQuestion;

/** Errors that mean that the host no longer waits for an answer to the card. */
const CARD_GONE_CODES: readonly (DshBridgeErrorCode | undefined)[] = [
  'approval-settled',
  'approval-not-found',
  'question-settled',
  'question-not-found',
];

export const approvals = signal<readonly Approval[]>([]);
export const questions = signal<readonly AgentQuestion[]>([]);

export function isWaitingForUser(sessionId: string): boolean {
  return sessionsWaitingForUser().includes(sessionId);
}

export const sessionsWaitingForUser = (): readonly string[] => [
  ...new Set([...approvals.value, ...questions.value].map(({ sessionId }) => sessionId)),
];

/** Updates the cards. If the event stream is lost, its cards are removed: the host sends them again later. */
export function handleCardEvents({ conversation, news }: AgentNews): void {
  if (news.kind === 'events') for (const event of news.events) handleEvent(conversation, event);
  else removeCardsOf(conversation.id);
}

function handleEvent(conversation: Conversation, event: DshProjectedEventDto): void {
  if (event.type === 'approval.requested') {
    approvals.value = [...approvals.value, event];
    announceIfNotOpen(conversation);
    if (event.expiresAt !== undefined) setTimeout(() => removeCard(event), event.expiresAt - Date.now());
  } else if (event.type === 'question.requested') {
    questions.value = [
      ...questions.value,
      { ...event, conversation, answers: signal({}), form: createRef() },
    ];
    announceIfNotOpen(conversation);
  } else if (isTurnEnd(event)) removeCardsOf(event.sessionId);
}

/** Tells users of screen readers about a new card, unless its conversation is open: there, `CardAlert` does this. */
function announceIfNotOpen(conversation: Conversation): void {
  if (conversation !== desk.value.conversation) announce(conversation, '等您处理');
}

/** Removes a card. If it wasn't answered, its text moves to the question box, and so does the cursor. */
function removeCard(card: Card, isAnswered = false): void {
  const form = 'form' in card ? card.form.current : null;
  runAfterComposition(form, () => {
    const cursor = cursorIn(form);
    discardOrReturnCardText(card, isAnswered);
    approvals.value = approvals.value.filter((other) => other !== card);
    questions.value = questions.value.filter((other) => other !== card);
    if (cursor !== null && !isAnswered) queueMicrotask(() => focusQuestionBoxAt(cursor));
  });
}

/** Returns the cursor's position in the joined answers of the form, or null if the cursor isn't in the form. */
function cursorIn(form: HTMLFormElement | null): number | null {
  const fields = Array.from(form?.querySelectorAll('input') ?? []);
  const index = fields.indexOf(document.activeElement as HTMLInputElement);
  if (index < 0) return null;
  const { value, selectionStart } = fields[index];
  const earlierTexts = fields.slice(0, index).map((field) => field.value);
  return joinAnswers([...earlierTexts, value.slice(0, selectionStart!)]).length;
}

/** `cursor` is a position in the card's text, which is now at the beginning of the question box. */
function focusQuestionBoxAt(cursor: number): void {
  const { current: box } = questionBox;
  box?.focus();
  if (cursor > 0) box?.setSelectionRange(cursor, cursor);
}

function removeCardsOf(sessionId: string | null): void {
  for (const card of [...approvals.value, ...questions.value])
    if (card.sessionId === sessionId) removeCard(card);
}

export function sendDecision(
  card: Approval,
  decision: 'allow-once' | 'reject',
  grant?: (typeof DSH_APPROVAL_GRANTS)[number],
): Promise<void> {
  const { approvalId } = card;
  return removeWhenAnswered(card, askAgent('decideApproval', { approvalId, decision, grant }));
}

export function answerOf({ answers }: AgentQuestion, itemId: string): GivenAnswer {
  return answers.value[itemId] ?? { selected: [], custom: '' };
}

export function changeAnswer(card: AgentQuestion, itemId: string, changes: Partial<GivenAnswer>): void {
  card.answers.value = { ...card.answers.value, [itemId]: { ...answerOf(card, itemId), ...changes } };
  saveCardText(
    card,
    card.conversation,
    joinAnswers(card.questions.map(({ id }) => answerOf(card, id).custom)),
  );
}

const joinAnswers = (fields: readonly string[]): string => fields.filter(Boolean).join('\n');

export async function sendAnswers(card: AgentQuestion): Promise<void> {
  const { questionId, questions: items } = card;
  const answers = items.map(({ id }) => ({ id, ...answerOf(card, id) }));
  const longestLength = Math.max(...answers.map(({ custom }) => custom.length));
  const { maxQuestionAnswerTextLength: maxLength } = DSH_BRIDGE_LIMITS;
  if (longestLength > maxLength) throw new Error(`每个回答最多 ${maxLength} 字，这里有 ${longestLength} 字`);
  return removeWhenAnswered(card, askAgent('answerUserQuestion', { questionId, answers }));
}

/** Removes the card when the host has its answer, or when the host no longer waits for an answer. */
async function removeWhenAnswered(card: Card, request: Promise<unknown>): Promise<void> {
  try {
    await request;
    removeCard(card, true);
  } catch (error) {
    if (CARD_GONE_CODES.includes(((error as Error).cause as DshBridgeError | undefined)?.code))
      removeCard(card);
    throw error;
  }
}
