// What a draft contains, and how drafts are joined. If a question comes back to the question box, it is joined with
// what the user has written since.
import type { PromptChoices } from './prompt.ts';
import type { AttachedFile } from './question.ts';

export interface Draft {
  readonly text: string;
  readonly files: readonly AttachedFile[];
  /** Names of files that were attached to the question before and no longer exist. */
  readonly goneFiles?: readonly string[];
  /** What the user has chosen for this question in the menu of the question box. */
  readonly choices?: PromptChoices;
  /** Set if the question comes from the web: the id of the instruction that the user wrote there. */
  readonly taskId?: string;
  /** The session to which dropped files belong. Needed for a new conversation, which isn't in the list yet. */
  readonly sessionId?: string;
  /**
   * An id that distinguishes sent questions with the same text. A question keeps this id if it is asked again with the
   * button below its answer.
   */
  readonly sentAs?: string;
  /** Why the question came back without an answer, in words for the user. */
  readonly refusal?: string;
}

export const EMPTY_DRAFT: Draft = { text: '', files: [], choices: {} };

/** The texts of questions that came back. The key says in which order the questions were sent. */
const returnedTextBySendOrder = new Map<number, string>();

/** The `sendOrder` of a text that was written after all questions that may come back. */
export const AFTER_ALL_QUESTIONS = Number.POSITIVE_INFINITY;

/** Inserts a returned question: after returned questions that were sent earlier, and before everything else. */
export function insertInOrder(asked: Draft, sendOrder: number, boxDraft: Draft): Draft {
  const { text } = boxDraft;
  const earlierTexts = [...returnedTextBySendOrder].filter(([other]) => other < sendOrder);
  const end = Math.max(0, ...earlierTexts.map(([, written]) => endOfQuestionIn(text, written)));
  if (asked.text) returnedTextBySendOrder.set(sendOrder, asked.text);
  if (end === 0) return joinDrafts(asked, boxDraft);
  const first = { ...EMPTY_DRAFT, text: text.slice(0, end) };
  return joinDrafts(joinDrafts(first, asked), { ...boxDraft, text: text.slice(end).trimStart() });
}

/** Returns where the question ends in the text, or 0 if it isn't a separate paragraph there. */
function endOfQuestionIn(text: string, question: string): number {
  const start = `\n\n${text}\n\n`.indexOf(`\n\n${question}\n\n`);
  return start < 0 ? 0 : start + question.length;
}

/** Joins two drafts without losing text or files. */
export function joinDrafts(first: Draft, second: Draft): Draft {
  if (second === EMPTY_DRAFT) return first;
  const otherFiles = second.files.filter(({ id }) => !first.files.some((file) => file.id === id));
  return {
    text: [first.text, second.text].filter(Boolean).join('\n\n'),
    files: [...first.files, ...otherFiles],
    choices: { ...first.choices, ...second.choices },
    sessionId: first.sessionId ?? second.sessionId,
    sentAs: first.sentAs ?? second.sentAs,
    refusal: first.refusal ?? second.refusal,
  };
}

/** True if the question is in the question box again because it wasn't sent before the page or the host ended. */
export const hasQuestion = (boxDraft: Draft, { text, sentAs }: Draft): boolean =>
  boxDraft.sentAs === sentAs && endOfQuestionIn(boxDraft.text, text) > 0;
