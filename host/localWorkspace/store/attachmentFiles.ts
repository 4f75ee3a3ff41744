// Deletes files that were attached to chats. Each workspace has one folder for them, with a subfolder for each session.
// These functions don't throw if something can't be deleted.
import { existsSync, rmdirSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import { errorText } from '../../common/errorText.ts';
import { fsyncDirectory } from '../atomicWrite.ts';
import { isConfined } from './paths.ts';

export const SESSION_ATTACHMENT_DIR_NAME = 'hollarvine-session-attachments';

/** Deletes an attachment, unless its path now leads out of the workspace's folder, for example through a link. */
export function removeAttachmentFile(root: string, relativePath: string): void {
  const target = path.join(root, relativePath);
  try {
    if (!existsSync(target) || !isConfined(root, target)) return;
    unlinkSync(target);
    fsyncDirectory(path.dirname(target));
  } catch (error) {
    console.warn(`[local-workspace] session attachment file remove failed: ${errorText(error)}`);
  }
}

/**
 * Deletes the session's attachment folder if it is empty, and then the workspace's attachment folder if that is empty
 * too.
 */
export function pruneEmptyAttachmentDirs(sessionDir: string): void {
  const attachmentDir = path.dirname(sessionDir);
  if (path.basename(attachmentDir) !== SESSION_ATTACHMENT_DIR_NAME) return;
  try {
    if (existsSync(sessionDir)) rmdirSync(sessionDir);
    rmdirSync(attachmentDir);
  } catch {}
}
