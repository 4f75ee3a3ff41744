// What the agent waits for from the user, in every conversation that is followed. The host tells of each once; it is over
// when it is answered, when its time is up, and when its turn ends.
import { type Signal, signal } from '@preact/signals';
import { createRef, type RefObject } from 'preact';
import type { UserQuestionAnswer } from '../../../src/services/dsh/protocol/agentRequests.ts';
import {
  type DSH_APPROVAL_GRANTS,
  DSH_BRIDGE_LIMITS,
  type DshBridgeError,
  type DshBridgeErrorCode,
} from '../../../src/services/dsh/protocol/bridgeTables.ts';
import { type DshProjectedEventDto, isTurnEnd } from '../../../src/services/dsh/protocol/eventFields.ts';
import { tellOfAnswer } from '../conversation/answerNews.tsx';
import type { Conversation } from '../conversation/conversation.ts';
import { endCard, noteOnCard } from '../conversation/draft.ts';
import { questionBox } from '../conversation/questionField.ts';
import { desk } from '../desk.ts';
import { afterWord } from '../frame/word.ts';
import { askAgent } from '../host.ts';
import type { AgentNews } from '../occasions.ts';

export type Approval = DshProjectedEventDto<'approval.requested'>;

export interface AgentQuestion extends DshProjectedEventDto<'question.requested'> {
  readonly conversation: Conversation;
  /** By the question's id, as far as the user has got. */
  readonly answers: Signal<Readonly<Record<string, GivenAnswer>>>;
  readonly form: RefObject<HTMLFormElement | null>;
}

type GivenAnswer = Required<Omit<UserQuestionAnswer, 'id'>>;

type Card = Approval | AgentQuestion;

/** The host knows nothing more of such a card. */
const OVER: readonly (DshBridgeErrorCode | undefined)[] = [
  'approval-settled',
  'approval-not-found',
  'question-settled',
  'question-not-found',
];

export const approvals = signal<readonly Approval[]>([]);
export const questions = signal<readonly AgentQuestion[]>([]);

export function waitsForUser(sessionId: string): boolean {
  return waitingSessions().includes(sessionId);
}

/** Each once, in which something waits. */
export const waitingSessions = (): readonly string[] => [
  ...new Set([...approvals.value, ...questions.value].map(({ sessionId }) => sessionId)),
];

/** Whoever follows the session again is told again of what is still open. */
export function noteAgentNews({ conversation, news }: AgentNews): void {
  if (news.kind === 'events') for (const event of news.events) noteEvent(conversation, event);
  else removeAll(conversation.id);
}

function noteEvent(conversation: Conversation, event: DshProjectedEventDto): void {
  if (event.type === 'approval.requested') {
    approvals.value = [...approvals.value, event];
    tellElsewhere(conversation);
    if (event.expiresAt !== undefined) setTimeout(() => remove(event), event.expiresAt - Date.now());
  } else if (event.type === 'question.requested') {
    questions.value = [
      ...questions.value,
      { ...event, conversation, answers: signal({}), form: createRef() },
    ];
    tellElsewhere(conversation);
  } else if (isTurnEnd(event)) removeAll(event.sessionId);
}

/** A card that is shown speaks for itself. */
function tellElsewhere(conversation: Conversation): void {
  if (conversation !== desk.value.conversation) tellOfAnswer(conversation, '等您处理');
}

/** Whoever is writing there goes on in the question box, where his text is then. */
function remove(card: Card, isAnswered = false): void {
  const form = 'form' in card ? card.form.current : null;
  afterWord(form, () => {
    const cursor = cursorIn(form);
    endCard(card, isAnswered);
    approvals.value = approvals.value.filter((other) => other !== card);
    questions.value = questions.value.filter((other) => other !== card);
    if (cursor !== null && !isAnswered) queueMicrotask(() => writeOn(cursor));
  });
}

/** In all that is written there; null where nobody writes. */
function cursorIn(form: HTMLFormElement | null): number | null {
  const fields = Array.from(form?.querySelectorAll('input') ?? []);
  const index = fields.indexOf(document.activeElement as HTMLInputElement);
  if (index < 0) return null;
  const { value, selectionStart } = fields[index];
  const before = fields.slice(0, index).map((field) => field.value);
  return writtenIn([...before, value.slice(0, selectionStart!)]).length;
}

/** The text of a card stands first. */
function writeOn(cursor: number): void {
  const { current: box } = questionBox;
  box?.focus();
  if (cursor > 0) box?.setSelectionRange(cursor, cursor);
}

function removeAll(sessionId: string | null): void {
  for (const card of [...approvals.value, ...questions.value]) if (card.sessionId === sessionId) remove(card);
}

export function decide(
  card: Approval,
  decision: 'allow-once' | 'reject',
  grant?: (typeof DSH_APPROVAL_GRANTS)[number],
): Promise<void> {
  const { approvalId } = card;
  return settle(card, askAgent('decideApproval', { approvalId, decision, grant }));
}

export function answerOf({ answers }: AgentQuestion, itemId: string): GivenAnswer {
  return answers.value[itemId] ?? { selected: [], custom: '' };
}

export function changeAnswer(card: AgentQuestion, itemId: string, changes: Partial<GivenAnswer>): void {
  card.answers.value = { ...card.answers.value, [itemId]: { ...answerOf(card, itemId), ...changes } };
  noteOnCard(card, card.conversation, writtenIn(card.questions.map(({ id }) => answerOf(card, id).custom)));
}

const writtenIn = (fields: readonly string[]): string => fields.filter(Boolean).join('\n');

export async function sendAnswers(card: AgentQuestion): Promise<void> {
  const { questionId, questions: items } = card;
  const answers = items.map(({ id }) => ({ id, ...answerOf(card, id) }));
  const longest = Math.max(...answers.map(({ custom }) => custom.length));
  const { maxQuestionAnswerTextLength: most } = DSH_BRIDGE_LIMITS;
  if (longest > most) throw new Error(`每个回答最多 ${most} 字，这里有 ${longest} 字`);
  return settle(card, askAgent('answerUserQuestion', { questionId, answers }));
}

/** A card stays while its answer hasn't arrived. */
async function settle(card: Card, answer: Promise<unknown>): Promise<void> {
  try {
    await answer;
    remove(card, true);
  } catch (error) {
    if (OVER.includes(((error as Error).cause as DshBridgeError | undefined)?.code)) remove(card);
    throw error;
  }
}
