// What a draft holds, and how several become one: questions that come back meet in their box what was written since.
import type { PromptChoices } from './prompt.ts';
import type { AttachedFile } from './question.ts';

export interface Draft {
  readonly text: string;
  readonly files: readonly AttachedFile[];
  /** Names of those that went with it the last time and aren't there any more. */
  readonly goneFiles?: readonly string[];
  /** Made in the question box's menu, for this question only. */
  readonly choices?: PromptChoices;
  /** Of the instruction from the web that it repeats. */
  readonly taskId?: string;
  /** Of the conversation into which files were dropped. A new one isn't found again by anything else. */
  readonly sessionId?: string;
  /** Another one each time it is sent: somebody may write the same words anew. */
  readonly sentAs?: string;
  /** Why it came back instead of being answered, in words for the user. */
  readonly refusal?: string;
}

export const EMPTY_DRAFT: Draft = { text: '', files: [], choices: {} };

/** Of the questions that came back: which they were of all that were sent, and their texts. */
const returnedTextBySendOrder = new Map<number, string>();

/** For what was written after all questions that may come back. */
export const AFTER_ALL_QUESTIONS = Number.POSITIVE_INFINITY;

/** Behind those that were sent before it and stand there already, and before all else. */
export function insertInOrder(asked: Draft, sendOrder: number, inBox: Draft): Draft {
  const { text } = inBox;
  const earlier = [...returnedTextBySendOrder].filter(([other]) => other < sendOrder);
  const end = Math.max(0, ...earlier.map(([, written]) => endOfQuestionIn(text, written)));
  if (asked.text) returnedTextBySendOrder.set(sendOrder, asked.text);
  if (end === 0) return joinDrafts(asked, inBox);
  const first = { ...EMPTY_DRAFT, text: text.slice(0, end) };
  return joinDrafts(joinDrafts(first, asked), { ...inBox, text: text.slice(end).trimStart() });
}

/** 0 where it doesn't stand there by itself: its words may well be part of another question. */
function endOfQuestionIn(text: string, question: string): number {
  const start = `\n\n${text}\n\n`.indexOf(`\n\n${question}\n\n`);
  return start < 0 ? 0 : start + question.length;
}

/** Nothing that was written is lost where two drafts meet. */
export function joinDrafts(first: Draft, second: Draft): Draft {
  if (second === EMPTY_DRAFT) return first;
  const others = second.files.filter(({ id }) => !first.files.some((file) => file.id === id));
  return {
    text: [first.text, second.text].filter(Boolean).join('\n\n'),
    files: [...first.files, ...others],
    choices: { ...first.choices, ...second.choices },
    sessionId: first.sessionId ?? second.sessionId,
    sentAs: first.sentAs ?? second.sentAs,
    refusal: first.refusal ?? second.refusal,
  };
}

/** It was being sent when the page or the host ended, and the host never had it. */
export const hasQuestion = (inBox: Draft, { text, sentAs }: Draft): boolean =>
  inBox.sentAs === sentAs && endOfQuestionIn(inBox.text, text) > 0;
