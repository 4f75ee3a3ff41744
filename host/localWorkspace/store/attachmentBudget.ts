// Limits the total size of the attachments of all chat sessions. Above the limit, whole sessions lose their
// attachments, beginning with the session whose attachments were changed longest ago.
import { realpathSync } from 'node:fs';
import path from 'node:path';
import {
  pruneEmptyAttachmentDirs,
  removeAttachmentFile,
  SESSION_ATTACHMENT_DIR_NAME,
} from './attachmentFiles.ts';
import { appendAuditEvent } from './auditLog.ts';
import type { StoreContext } from './context.ts';
import { storeError } from './errors.ts';
import { type FileRow, removeIndexedFile, type WorkspaceRow } from './records.ts';

/** Throws if the attachment wouldn't fit even after deleting the attachments of all other sessions. */
export function assertRoomForAttachment(
  context: StoreContext,
  sessionId: string,
  incomingBytes: number,
): void {
  const ownUsage = measureSessions(context).find(({ session_id }) => session_id === sessionId);
  if ((ownUsage?.bytes ?? 0) + incomingBytes > context.limits.maxSessionAttachmentTotalBytes) {
    throw storeError('FILE_TOO_LARGE');
  }
}

/**
 * Deletes the attachments of whole sessions until the total size is within the limit. Returns the number of deleted
 * files.
 */
export function enforceSessionAttachmentBudget(
  context: StoreContext,
  { excludeSession, pendingBytes = 0 }: { excludeSession?: string; pendingBytes?: number } = {},
): number {
  if (!context.isOpen) return 0;
  const startedAt = context.now();
  const sessions = measureSessions(context);
  let totalBytes = sessions.reduce((sum, { bytes }) => sum + bytes, pendingBytes);
  let fileCount = 0;
  let evictedSessions = 0;
  for (const { session_id, bytes } of sessions) {
    if (totalBytes <= context.limits.maxSessionAttachmentTotalBytes) break;
    if (session_id === excludeSession) continue;
    fileCount += removeAttachmentsOf(context, session_id);
    evictedSessions += 1;
    totalBytes -= bytes;
  }
  if (fileCount > 0) {
    appendAuditEvent(context, 'session_attachment_lru_evict', {}, 'success', null, startedAt);
    console.warn(
      `[local-workspace] session attachment budget exceeded: evicted ${fileCount} file(s) from ${evictedSessions} session(s)`,
    );
  }
  return fileCount;
}

/**
 * Returns the size of each session's attachments. The session whose attachments were changed longest ago comes first.
 */
function measureSessions({ database }: StoreContext): { session_id: string; bytes: number }[] {
  return database.all(
    `SELECT session_id, SUM(size) AS bytes FROM linked_files
     WHERE area = 'session_attachment' AND session_id IS NOT NULL
     GROUP BY session_id ORDER BY MAX(updated_at), session_id`,
  );
}

/**
 * Deletes a session's attachments and returns their number. With `ownerHash`, deletes only this user's attachments. If
 * a workspace's folder can't be reached, the files stay on the disk, but their index records are removed.
 */
export function removeAttachmentsOf(context: StoreContext, sessionId: string, ownerHash?: string): number {
  const attachments = context.database.all<
    Pick<FileRow, 'id' | 'relative_path_enc'> & { root_enc: WorkspaceRow['root_enc'] | null }
  >(
    `SELECT file.id, relative_path_enc, root_enc
     FROM linked_files AS file LEFT JOIN linked_workspaces AS workspace ON workspace.id = workspace_id
     WHERE area = 'session_attachment' AND session_id = ?1 AND (?2 IS NULL OR owner_scope_hash = ?2)`,
    sessionId,
    ownerHash ?? null,
  );
  const roots = new Set<string>();
  for (const { relative_path_enc, root_enc } of attachments) {
    try {
      if (!root_enc) continue;
      const root = realpathSync(context.database.unseal(root_enc));
      roots.add(root);
      removeAttachmentFile(root, context.database.unseal(relative_path_enc));
    } catch {}
  }
  context.database.transaction(() => {
    for (const { id } of attachments) removeIndexedFile(context, id);
  });
  for (const root of roots) {
    pruneEmptyAttachmentDirs(path.join(root, SESSION_ATTACHMENT_DIR_NAME, sessionId));
  }
  return attachments.length;
}
