// The question that is being written, with all that goes with it. Each conversation has its own, which outlasts the
// window.
import { effect, signal } from '@preact/signals';
import { createRef } from 'preact';
import { isBlank } from '../../../src/services/dsh/text.ts';
import { focusWhenDrawn } from '../frame/focus.ts';
import { notifyFailure } from '../notices.ts';
import type { AttachedFile, Conversation } from './conversation.ts';
import type { PromptChoices } from './prompt.ts';

export interface Draft {
  readonly text: string;
  readonly files: readonly AttachedFile[];
  /** Made in the question box's menu, for this question only. */
  readonly choices?: PromptChoices;
  /** Of the instruction from the web that it repeats. */
  readonly taskId?: string;
}

const EMPTY: Draft = { text: '', files: [], choices: {} };
const KEPT_AFTER_MS = 1000;

export const draft = signal(EMPTY);
export const questionBox = createRef<HTMLTextAreaElement>();

/** Whose draft it is. */
let owner: Conversation | null = null;
let timer = 0;
/** What the cache holds of it, and under which conversation. A new one gets its id with the first question. */
let kept = EMPTY;
let keptUnder: string | null = null;

effect(() => {
  clearTimeout(timer);
  if (draft.value !== kept) timer = setTimeout(keep, KEPT_AFTER_MS);
});

function keep(): void {
  clearTimeout(timer);
  if (!owner || draft.value === kept) return;
  const { id, conversations } = owner;
  if (id !== keptUnder) conversations.keepDraft(keptUnder, null).catch(notifyFailure);
  kept = draft.value;
  keptUnder = id;
  conversations.keepDraft(id, kept === EMPTY ? null : kept).catch(notifyFailure);
}

/** Puts away that of the conversation before, and takes out this one's. */
export async function openDraft(conversation: Conversation): Promise<void> {
  keep();
  owner = conversation;
  keptUnder = conversation.id;
  kept = EMPTY;
  draft.value = EMPTY;
  const known = await conversation.conversations.readDraft(conversation.id);
  // Whoever has begun to write meanwhile goes on with that.
  if (!known || owner !== conversation || draft.value !== EMPTY) return;
  kept = known;
  draft.value = known;
}

export function changeDraft(changes: Partial<Draft>): void {
  draft.value = { ...draft.value, ...changes };
}

/** In place of the same file attached before, which may have been another version. */
export function attachFile(file: AttachedFile): void {
  const others = draft.value.files.filter(({ id }) => id !== file.id);
  changeDraft({ files: [...others, attachedFile(file)] });
  focusWhenDrawn(questionBox);
}

/** What was refused is there again, to be sent once more. */
export async function sendDraft(conversation: Conversation): Promise<void> {
  const asked = draft.value;
  if (isBlank(asked.text)) return;
  draft.value = EMPTY;
  try {
    await conversation.ask(asked);
  } catch (error) {
    // The user may be in another conversation by now.
    if (owner !== conversation) {
      await conversation.conversations.keepDraft(conversation.id, asked);
      throw error;
    }
    const { text, files } = draft.value;
    const isUntouched = text === '' && files.length === 0;
    draft.value = isUntouched ? asked : { ...draft.value, text: text || asked.text };
    throw error;
  }
}

/** What is kept of a file with its question. */
export function attachedFile(file: AttachedFile): AttachedFile {
  const { id, workspace_id, name, area, content_hash, truncationLimit } = file;
  return { id, workspace_id, name, area, content_hash, truncationLimit };
}
