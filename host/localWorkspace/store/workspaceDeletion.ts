// Deletes a workspace with its index, backups and chat attachments. The user's own files stay in the folder.
import path from 'node:path';
import { SESSION_ATTACHMENT_AREA } from '#shared/workspaceRecords.ts';
import { removeTree } from '../../common/removal.ts';
import {
  pruneEmptyAttachmentDirs,
  removeAttachmentFile,
  SESSION_ATTACHMENT_DIR_NAME,
} from './attachmentFiles.ts';
import { isRestoringInWorkspace, removeBackupFiles } from './backups.ts';
import type { StoreContext } from './context.ts';
import { deleteBoundConversationCache } from './conversationCache.ts';
import { isOfSameBirth, stableIdentityPart } from './diskIdentity.ts';
import { storeError } from './errors.ts';
import {
  type DecodedWorkspace,
  requireWorkspace,
  requireWorkspaceRow,
  type WorkspaceRequest,
  type WorkspaceRow,
} from './records.ts';

/** Deletes the database rows before the files. If the database fails, no file is lost. */
export function deleteWorkspace(context: StoreContext, request: WorkspaceRequest): void {
  const { database } = context;
  if (requireWorkspaceRow(context, request).is_default) throw storeError('DEFAULT_WORKSPACE_UNDELETABLE');
  const workspace = requireWorkspace(context, request);
  // The restored file would be lost together with its backup.
  if (isRestoringInWorkspace(context, workspace.id)) throw new Error('BACKUP_IN_USE');
  const attachments = database.all<{ relative_path_enc: Uint8Array }>(
    'SELECT relative_path_enc FROM linked_files WHERE workspace_id = ? AND area = ?',
    workspace.id,
    SESSION_ATTACHMENT_AREA,
  );
  const backups = database.transaction(() => {
    removeWorkspaceIndex(context, workspace.id);
    deleteBoundConversationCache(context, workspace);
    database.run('DELETE FROM linked_workspaces WHERE id = ?', workspace.id);
    return database.all<{ id: string }>(
      'DELETE FROM document_backups WHERE workspace_id = ? RETURNING id',
      workspace.id,
    );
  });
  removeBackupFiles(context, backups);
  ignoreErrors(() => removeAttachments(context, workspace, attachments));
}

export function removeWorkspaceIndex({ database }: StoreContext, workspaceId: string): void {
  database.run(
    'DELETE FROM linked_index_tokens WHERE file_id IN (SELECT id FROM linked_files WHERE workspace_id = ?)',
    workspaceId,
  );
  database.run('DELETE FROM linked_files WHERE workspace_id = ?', workspaceId);
}

/**
 * Deletes the chat attachments in the workspace's folder. If another workspace uses the same folder, its attachments
 * stay.
 */
function removeAttachments(
  { database }: StoreContext,
  { root, root_identity, root_birth: birth }: DecodedWorkspace,
  attachments: readonly { readonly relative_path_enc: Uint8Array }[],
): void {
  const rowsWithSameNumber = database.all<WorkspaceRow>(
    "SELECT * FROM linked_workspaces WHERE root_identity LIKE '%' || ?",
    stableIdentityPart(root_identity),
  );
  if (!rowsWithSameNumber.some((row) => isOfSameBirth({ birth }, row))) {
    removeTree(path.join(root, SESSION_ATTACHMENT_DIR_NAME));
    return;
  }
  for (const { relative_path_enc } of attachments) {
    ignoreErrors(() => {
      const relativePath = database.unseal(relative_path_enc);
      removeAttachmentFile(root, relativePath);
      pruneEmptyAttachmentDirs(path.join(root, path.dirname(relativePath)));
    });
  }
}

/**
 * Runs `removal` and ignores its errors. The workspace's records are already deleted, so an attachment that can't be
 * removed must not make the whole deletion fail.
 */
function ignoreErrors(removal: () => void): void {
  try {
    removal();
  } catch {}
}
