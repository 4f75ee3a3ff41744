// Texts that are attached to a question while they are being written.
import type { Question } from '../conversation/question.ts';
import { wordsForWorkspaceFailure } from '../failures.ts';
import { openDocument } from './openDocument.ts';

/** The host reads the file, and whoever asks means what stands here. What others have written there is shown first. */
export async function saveAttached({ files }: Question): Promise<void> {
  const { value: document } = openDocument;
  const attached = files.find(({ id }) => id === document?.current().id);
  if (!document || !attached) return;
  await document.saveAndCompare();
  if (document.current().id !== attached.id)
    throw new Error(document.whereabouts() || wordsForWorkspaceFailure('FILE_NOT_FOUND'));
}
