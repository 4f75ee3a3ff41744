// Texts that are attached to a question while they are being written.
import type { Question } from '../conversation/question.ts';
import { openDocument } from './openDocument.ts';
import { idOf } from './ownVersions.ts';

/** The host reads the file, and whoever asks means what stands here. What others have written there comes into view. */
export async function saveAttachedText({ files }: Question): Promise<void> {
  const { value: document } = openDocument;
  if (!document || !files.some((file) => idOf(file) === document.file().id)) return;
  await document.syncWithFile().catch((error) => {
    // Where nothing is unsaved, the host says what has become of the file.
    if (document.isChanged()) throw error;
  });
}
