// Texts that are attached to a question while they are being written.
import type { Question } from '../conversation/question.ts';
import { openDocument } from './openDocument.ts';

/** The host reads the file, and whoever asks means what stands here. */
export async function saveAttached({ files }: Question): Promise<void> {
  const { value: document } = openDocument;
  const isAttached = files.some(({ id }) => id === document?.current().id);
  // Else the question would go with what others have written there.
  if (isAttached && !(await document!.saveInPlace())) throw new Error(document!.whereabouts());
}
