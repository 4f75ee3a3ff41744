// Encrypted copies of documents, made before the store replaces or deletes them. They lie in the application's own
// folder. The limits for their number and total size apply to all users together.
import { readdirSync, readFileSync, statSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import {
  type BackupCleanup,
  type BackupWithPath,
  type FileArea,
  type PublicBackup,
  SESSION_ATTACHMENT_AREA,
} from '#shared/workspaceRecords.ts';
import { errorText } from '../../common/errorText.ts';
import { removeFile } from '../../common/removal.ts';
import { writeFileAtomically } from '../atomicWrite.ts';
import { createLocalId, encryptBuffer } from '../local-agent-crypto.ts';
import type { ColumnValue } from '../sealedDatabase.ts';
import { audited } from './auditLog.ts';
import { type StoreContext, UNFINISHED_BACKUP_PREFIX } from './context.ts';
import { versionForStat } from './diskIdentity.ts';
import { isStoreError, storeError } from './errors.ts';
import type { FileLocation } from './fileLocation.ts';
import { assertId, BACKUP_ID_PATTERN, clampLimit, FILE_ID_PATTERN } from './inputChecks.ts';
import {
  type FileRow,
  requireWorkspace,
  requireWorkspaceRow,
  type WorkspaceRequest,
  type WorkspaceRow,
} from './records.ts';

export interface BackupRow {
  readonly id: string;
  readonly workspace_id: string;
  readonly file_id: string;
  readonly name_enc: Uint8Array;
  readonly relative_path_enc: Uint8Array;
  readonly version: string;
  readonly area: FileArea;
  readonly size: number;
  readonly created_at: string;
}

export interface BackupRequest extends WorkspaceRequest {
  readonly backupId: string;
}

/**
 * Backs up a file and then changes it. If the change fails, the backup is deleted again, because the file is unchanged.
 * After a version conflict the backup stays: another program has changed the file, and the backup may be the only copy
 * of the old content.
 */
export function withBackup(
  context: StoreContext,
  location: FileLocation,
  file: Pick<FileRow, 'id' | 'area'>,
  change: () => void,
): void {
  const backupId = createBackup(context, location, file);
  try {
    change();
  } catch (error) {
    if (!isStoreError(error, 'VERSION_CONFLICT')) tryRemoveBackup(context, backupId);
    throw error;
  }
}

/** Deletes a backup that is no longer needed. If that fails (full disk), only warns: the backup expires later. */
export function tryRemoveBackup(context: StoreContext, backupId: string): void {
  try {
    removeBackups(context, 'id = ?', backupId);
  } catch (error) {
    console.warn(`[local-workspace] backup remove failed: ${errorText(error)}`);
  }
}

/** Backs up the current content of the file and returns the new backup's id. */
function createBackup(
  context: StoreContext,
  { workspace, target, relative }: FileLocation,
  file: Pick<FileRow, 'id' | 'area'>,
): string {
  const stat = statSync(target, { bigint: true });
  const size = Number(stat.size);
  const version = versionForStat(stat);
  if (size > context.limits.maxBackupSingleBytes) {
    console.warn('[local-workspace] backup rejected: file exceeds single backup limit');
    throw storeError('BACKUP_FAILED');
  }
  const content = context.currentWrite?.preparedBackups.get(version) ?? readFileSync(target);
  makeRoom(context, size);
  const id = createLocalId('lfb');
  const { database, keys } = context;
  runBackupStep('backup write failed', () => {
    const sealed = content instanceof Uint8Array ? encryptBuffer(keys.data, content) : content;
    writeFileAtomically(context.backupPath(id), sealed, {
      temporaryName: `${UNFINISHED_BACKUP_PREFIX}${id}`,
    });
  });
  try {
    runBackupStep('backup metadata write failed', () =>
      database.run(
        `INSERT INTO document_backups (id, owner_scope_hash, workspace_id, file_id, name_enc, relative_path_enc,
           version, area, size, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        id,
        workspace.owner_scope_hash,
        workspace.id,
        file.id,
        database.seal(path.posix.basename(relative)),
        database.seal(relative),
        version,
        file.area || 'my_file',
        size,
        context.timestamp(),
      ),
    );
  } catch (error) {
    removeBackupFiles(context, [{ id }]);
    throw error;
  }
  return id;
}

function runBackupStep(warning: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.warn(`[local-workspace] ${warning}: ${errorText(error)}`);
    throw storeError('BACKUP_FAILED');
  }
}

/**
 * Deletes the backups for which there is no room beside the new one. Keeps backups of deleted files and of existing
 * files alternately, newest first, so that neither kind pushes out the other. But the last copy of each deleted file is
 * kept before earlier versions of deleted files. Backups that are being restored stay and don't count.
 */
function makeRoom(context: StoreContext, incomingBytes: number): void {
  const { maxBackupTotalBytes, maxBackupCount } = context.limits;
  if (incomingBytes > maxBackupTotalBytes || maxBackupCount < 1) throw storeError('BACKUP_FAILED');
  removeExpiredBackups(context);
  const backups = context.database.all<Pick<BackupRow, 'id' | 'size'>>(
    `SELECT id, size, file_id IN (SELECT id FROM linked_files) AS is_in_use,
       rowid IN (SELECT MAX(rowid) FROM document_backups WHERE area <> ? GROUP BY file_id) AS is_last
     FROM document_backups WHERE ${IS_UNUSED}
     ORDER BY ROW_NUMBER() OVER (
       PARTITION BY is_in_use ORDER BY is_last AND NOT is_in_use DESC, created_at DESC, id DESC
     ), is_in_use`,
    // Backups of attachments don't count as last copies: the page doesn't offer to restore deleted attachments.
    SESSION_ATTACHMENT_AREA,
    listRestoredBackupIds(context),
  );
  let bytesLeft = maxBackupTotalBytes - incomingBytes;
  let placesLeft = maxBackupCount - 1;
  const evictedIds: string[] = [];
  for (const { id, size } of backups) {
    if (size > bytesLeft || placesLeft < 1) evictedIds.push(id);
    else {
      bytesLeft -= size;
      placesLeft -= 1;
    }
  }
  removeBackups(context, 'id IN (SELECT value FROM json_each(?))', JSON.stringify(evictedIds));
}

function removeExpiredBackups(context: StoreContext): void {
  removeUnusedBackups(context, 'created_at < ?', context.timestamp(context.limits.backupRetentionMs));
}

/** The SQL condition for backups that aren't being restored. Its value comes from `listRestoredBackupIds`. */
const IS_UNUSED = 'id NOT IN (SELECT value FROM json_each(?))';

function listRestoredBackupIds({ runningWrites }: StoreContext): string {
  return JSON.stringify([...runningWrites].map(({ subject }) => subject.restoredBackupId ?? ''));
}

export function isRestoringInWorkspace(context: StoreContext, workspaceId: string): boolean {
  const sql = `SELECT 1 FROM document_backups WHERE workspace_id = ? AND NOT ${IS_UNUSED}`;
  return context.database.get(sql, workspaceId, listRestoredBackupIds(context)) !== undefined;
}

/**
 * Like `removeBackups`, but keeps backups that are being restored: if the restore fails, they may be the only copies.
 */
function removeUnusedBackups(context: StoreContext, condition: string, ...values: ColumnValue[]): number {
  const restoredIds = listRestoredBackupIds(context);
  return removeBackups(context, `(${condition}) AND ${IS_UNUSED}`, ...values, restoredIds);
}

/**
 * Deletes the backups that match the SQL condition and returns their number. Rows are deleted before files, so that no
 * row is left without its file.
 */
export function removeBackups(context: StoreContext, condition: string, ...values: ColumnValue[]): number {
  const removed = context.database.all<Pick<BackupRow, 'id'>>(
    `DELETE FROM document_backups WHERE ${condition} RETURNING id`,
    ...values,
  );
  removeBackupFiles(context, removed);
  return removed.length;
}

/**
 * Deletes the files of backups that have no row in the database. If that fails, only prints a warning:
 * removeStrayBackupFiles deletes these files later.
 */
export function removeBackupFiles(context: StoreContext, backups: readonly Pick<BackupRow, 'id'>[]): void {
  for (const { id } of backups) {
    try {
      removeFile(context.backupPath(id));
    } catch (error) {
      console.warn(`[local-workspace] backup file remove failed: ${errorText(error)}`);
    }
  }
}

/**
 * Deletes old backup files that have no row in the database. A crash or a failed deletion may have left them. Files
 * younger than the retention period stay if they are finished: if the database was lost, they may still be needed.
 */
export function removeStrayBackupFiles(context: StoreContext): void {
  const rows = context.database.all<Pick<BackupRow, 'id'>>('SELECT id FROM document_backups');
  const recordedPaths = new Set(rows.map(({ id }) => context.backupPath(id)));
  const cutoff = context.now() - context.limits.backupRetentionMs;
  try {
    for (const name of readdirSync(context.backupDir)) {
      const filePath = path.join(context.backupDir, name);
      const isOld = name.startsWith(UNFINISHED_BACKUP_PREFIX) || statSync(filePath).mtimeMs < cutoff;
      if (!recordedPaths.has(filePath) && isOld) unlinkSync(filePath);
    }
  } catch (error) {
    console.warn(`[local-workspace] stray backup remove failed: ${errorText(error)}`);
  }
}

interface BackupListRequest extends WorkspaceRequest {
  readonly fileId?: string;
  readonly limit?: number;
}

/** Like `listBackupsWithPaths`, without the paths. */
export const listDocumentBackups = (context: StoreContext, request: BackupListRequest): PublicBackup[] =>
  listBackupsWithPaths(context, request).map(({ relative_path: _, ...backup }) => backup);

/**
 * Returns the backups of one file or, without `fileId`, of the whole workspace. The newest comes first, even if the
 * clock was set back.
 */
export function listBackupsWithPaths(
  context: StoreContext,
  { fileId, limit, ...request }: BackupListRequest,
): BackupWithPath[] {
  const workspace = requireWorkspaceRow(context, request);
  removeExpiredBackups(context);
  const wantedFileId = fileId ? assertId(fileId, FILE_ID_PATTERN, 'file id') : null;
  return context.database
    .all<BackupRow>(
      `SELECT id, workspace_id, file_id, name_enc, relative_path_enc, version, size, area, created_at
       FROM document_backups
       WHERE owner_scope_hash = ? AND workspace_id = ? AND file_id = IFNULL(?, file_id)
       ORDER BY rowid DESC LIMIT ?`,
      workspace.owner_scope_hash,
      workspace.id,
      wantedFileId,
      clampLimit(limit, 100, 500),
    )
    .map(({ name_enc, relative_path_enc, ...backup }) => ({
      ...backup,
      name: context.database.unseal(name_enc),
      relative_path: context.database.unseal(relative_path_enc),
    }));
}

export function deleteDocumentBackup(context: StoreContext, request: BackupRequest): Promise<true> {
  return audited(
    context,
    'document_backup_delete',
    () => request,
    async () => {
      const backup = requireBackup(context, requireWorkspaceRow(context, request), request.backupId);
      removeUnusedBackups(context, 'id = ?', backup.id);
      return true;
    },
  );
}

export function requireBackup(
  { database }: StoreContext,
  workspace: WorkspaceRow,
  backupId: string,
): BackupRow {
  const row = database.get<BackupRow>(
    'SELECT * FROM document_backups WHERE id = ? AND owner_scope_hash = ? AND workspace_id = ?',
    assertId(backupId, BACKUP_ID_PATTERN, 'backup id'),
    workspace.owner_scope_hash,
    workspace.id,
  );
  if (!row) throw storeError('BACKUP_NOT_FOUND');
  return row;
}

/**
 * Deletes the workspace's backups that are older than `maxAgeMs`; 0 deletes all of them. Without a number, the normal
 * retention period applies.
 */
export function cleanupDocumentBackups(
  context: StoreContext,
  { maxAgeMs, ...request }: WorkspaceRequest & { readonly maxAgeMs?: number | null },
): BackupCleanup {
  return audited(
    context,
    'document_backup_cleanup',
    () => request,
    () => {
      const workspace = requireWorkspace(context, request);
      const hasMaxAge = typeof maxAgeMs === 'number' && !Number.isNaN(maxAgeMs);
      const age = hasMaxAge ? Math.max(0, maxAgeMs) : context.limits.backupRetentionMs;
      const removed = removeUnusedBackups(
        context,
        'owner_scope_hash = ? AND workspace_id = ? AND (created_at < ? OR ? = 0)',
        workspace.owner_scope_hash,
        workspace.id,
        context.timestamp(age),
        age,
      );
      return { success: true, code: 'OK', removed };
    },
  );
}
