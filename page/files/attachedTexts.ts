import type { Question } from '../conversation/question.ts';
import { currentDocument } from './openDocument.ts';
import { idOf } from './userVersions.ts';

/**
 * Called before a question is sent. If the open text is attached to it, saves the text, because the host reads the file
 * from the disk. Also shows what other programs have changed in the file.
 */
export async function saveAttachedText({ files }: Question): Promise<void> {
  const { value: document } = currentDocument;
  if (!document || !files.some((file) => idOf(file) === document.file().id)) return;
  await document.syncWithFile().catch((error) => {
    // If nothing is unsaved, the question can be sent: the host checks the file itself.
    if (document.isChanged()) throw error;
  });
}
