// Restores a document from a backup, either under its old name or as a copy beside the current file.
import { existsSync } from 'node:fs';
import path from 'node:path';
import { SESSION_ATTACHMENT_AREA, type WrittenFile } from '#shared/workspaceRecords.ts';
import { errorText } from '../../common/errorText.ts';
import { type PreparedFile, writeFileAtomically } from '../atomicWrite.ts';
import { decryptBuffer, readIfPresent } from '../local-agent-crypto.ts';
import { audited } from './auditLog.ts';
import {
  type BackupRequest,
  type BackupRow,
  removeBackups,
  requireBackup,
  tryRemoveBackup,
  withBackup,
} from './backups.ts';
import type { StoreContext } from './context.ts';
import { assertVersion, versionAt } from './diskIdentity.ts';
import { storeError } from './errors.ts';
import { filesAtPath, indexFile, type KnownFile, listKnownFiles } from './fileIndex.ts';
import type { FileLocation, FileRequest } from './fileLocation.ts';
import { indexOrDeleteNewFile } from './fileWrites.ts';
import { assertId, FILE_ID_PATTERN } from './inputChecks.ts';
import { resolve } from './paths.ts';
import { findFileRow, publicFileFromIndexed, requireWorkspace } from './records.ts';
import { writeUnderLock } from './runningWrite.ts';

const MAX_RESTORE_NAMES = 50;

export interface RestoreRequest extends BackupRequest, FileRequest {
  /** The version of the current file, as the user saw it. Required if the backup replaces this file. */
  readonly expectedVersion?: string;
  /**
   * With `auto_rename`, the document gets a new name if its old one is taken. With any other value, it replaces the
   * current file.
   */
  readonly conflict?: 'auto_rename' | (string & {});
}

type RestoreLocation = FileLocation & { readonly backup: BackupRow };

/** Restores a document and then deletes the backup. If the document replaces a file, that file is backed up first. */
export function restoreDocumentBackup(context: StoreContext, request: RestoreRequest): Promise<WrittenFile> {
  return audited(
    context,
    'document_restore_from_backup',
    () => request,
    () =>
      writeUnderLock(
        context,
        () => findRestoreLocation(context, request),
        (location, content) => restoreBackup(context, request, location, content),
        {
          restoredBackupId: request.backupId,
          prepare: async ({ backup, target }, running) => {
            const source = context.backupPath(backup.id);
            const decryptionKey = context.keys.data;
            const content = await running.copyContent(source, path.dirname(target), { decryptionKey });
            if (request.conflict !== 'auto_rename') await running.copyForBackup(target);
            return content;
          },
        },
      ),
  );
}

function findRestoreLocation(context: StoreContext, request: RestoreRequest): RestoreLocation {
  const workspace = requireWorkspace(context, request);
  const fileId = assertId(request.fileId, FILE_ID_PATTERN, 'file id');
  const backup = requireBackup(context, workspace, request.backupId);
  if (backup.file_id !== fileId) throw storeError('BACKUP_NOT_FOUND');
  // Since the backup, the file may have been moved, or an attachment may have become a file of the workspace. So the
  // current folder and area are used.
  const { relative_path_enc, area } = findFileRow(context, workspace.id, fileId) ?? backup;
  const folder = path.posix.dirname(context.database.unseal(relative_path_enc));
  const resolvedPath = resolve(workspace, path.posix.join(folder, context.database.unseal(backup.name_enc)));
  return { workspace, backup: { ...backup, area }, ...resolvedPath };
}

function restoreBackup(
  context: StoreContext,
  { conflict, expectedVersion }: RestoreRequest,
  { backup, ...recordedLocation }: RestoreLocation,
  preparedContent: PreparedFile | undefined,
): WrittenFile {
  const knownFiles = listKnownFiles(context, recordedLocation.workspace.id);
  const isRenamed = conflict === 'auto_rename' && isLocationTaken(recordedLocation, knownFiles);
  const wantedLocation = isRenamed ? findFreeLocation(recordedLocation, knownFiles) : recordedLocation;
  const { workspace } = wantedLocation;
  const occupant = filesAtPath(workspace, knownFiles, wantedLocation.relative).at(0);
  // On a disk that ignores letter case, the name of the existing file may be spelled differently. This spelling is
  // kept.
  const location = occupant ? { workspace, ...resolve(workspace, occupant.path) } : wantedLocation;
  const { target, relative } = location;
  const currentVersion = versionAt(target);
  if (currentVersion !== null && currentVersion !== expectedVersion) throw storeError('VERSION_CONFLICT');
  const content = preparedContent ?? readBackup(context, backup);
  const write = () =>
    writeFileAtomically(target, content, { lastCheck: () => assertVersion(target, currentVersion) });
  const replacedFile = occupant ?? { id: backup.file_id, area: backup.area };
  if (currentVersion === null) write();
  else withBackup(context, location, replacedFile, write);
  const area = (occupant ?? backup).area;
  const addToIndex = currentVersion === null ? indexOrDeleteNewFile : indexFile;
  const file = addToIndex(context, workspace, target, {
    area,
    hasReplacedFile: currentVersion !== null,
    // The folder of an attachment is named after its session.
    ...(area === SESSION_ATTACHMENT_AREA && { sessionId: path.posix.basename(path.posix.dirname(relative)) }),
    ...(!isRenamed && isFileIdFree(context, backup.file_id) && { preferredFileId: backup.file_id }),
  });
  tryRemoveBackup(context, backup.id);
  return publicFileFromIndexed(file);
}

function isLocationTaken({ target, relative }: FileLocation, knownFiles: readonly KnownFile[]): boolean {
  return existsSync(target) || knownFiles.some((file) => file.path === relative);
}

function findFreeLocation(
  { workspace, relative }: FileLocation,
  knownFiles: readonly KnownFile[],
): FileLocation {
  const { dir, name, ext } = path.posix.parse(relative);
  for (let number = 1; number <= MAX_RESTORE_NAMES; number += 1) {
    const freeName = `${name}(恢复${number === 1 ? '' : number})${ext}`;
    const location = { workspace, ...resolve(workspace, path.posix.join(dir, freeName)) };
    if (!isLocationTaken(location, knownFiles)) return location;
  }
  throw storeError('RESTORE_CONFLICT_UNRESOLVED');
}

/**
 * Whether no indexed file has this id. A file that was renamed after the backup keeps its id, so the restored file gets
 * a new id.
 */
function isFileIdFree({ database }: StoreContext, fileId: string): boolean {
  return database.get('SELECT 1 FROM linked_files WHERE id = ?', fileId) === undefined;
}

/**
 * Returns the decrypted content. If the backup's file is missing or damaged, the backup is deleted. After other read
 * errors the backup stays, because a later attempt may succeed.
 */
function readBackup(context: StoreContext, { id }: BackupRow): Buffer {
  const sealed = readIfPresent(context.backupPath(id));
  if (!sealed) {
    removeBackups(context, 'id = ?', id);
    throw storeError('BACKUP_NOT_FOUND');
  }
  try {
    return decryptBuffer(context.keys.data, sealed);
  } catch (error) {
    console.warn(`[local-workspace] backup decrypt failed: ${errorText(error)}`);
    removeBackups(context, 'id = ?', id);
    throw storeError('BACKUP_CORRUPT');
  }
}
