// The folder in which a workspace keeps the files attached to chats, one folder for each session. Removing is
// done by recorded paths and as far as possible: it never fails the operation that asked for it.
import { existsSync, rmdirSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import { errorText } from '../../common/errorText.ts';
import { fsyncDirectory } from '../atomic-write.ts';
import { isConfined } from './paths.ts';

export const SESSION_ATTACHMENT_DIR_NAME = 'hollarvine-session-attachments';

/** Removes an attachment, unless its path leads out of the workspace's folder by now. */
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

/** Removes the session's folder and then the one above it, each only when it is empty. */
export function pruneEmptyAttachmentDirs(sessionDir: string): void {
  const attachmentDir = path.dirname(sessionDir);
  if (path.basename(attachmentDir) !== SESSION_ATTACHMENT_DIR_NAME) return;
  try {
    if (existsSync(sessionDir)) rmdirSync(sessionDir);
    rmdirSync(attachmentDir);
  } catch {}
}
