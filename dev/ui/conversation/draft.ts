// The question that is being written, with all that goes with it.
import { signal } from '@preact/signals';
import { createRef } from 'preact';
import { isBlank } from '../../../src/services/dsh/text.ts';
import { focusWhenDrawn } from '../frame/focus.ts';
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

export const draft = signal(EMPTY);
export const questionBox = createRef<HTMLTextAreaElement>();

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
