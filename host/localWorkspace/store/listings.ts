// Lists the files in a workspace's folder and the files in its index.
import { lstatSync, opendirSync } from 'node:fs';
import path from 'node:path';
import type {
  FileCapability,
  PublicFile,
  UserFileArea,
  WorkspaceTreeEntry,
  WorkspaceTreeLevel,
} from '#shared/workspaceRecords.ts';
import { SESSION_ATTACHMENT_DIR_NAME } from './attachmentFiles.ts';
import { audited } from './auditLog.ts';
import type { StoreContext } from './context.ts';
import { versionForStat } from './diskIdentity.ts';
import { storeError } from './errors.ts';
import { capabilityForName, isDocumentName } from './fileKinds.ts';
import { type FileLocation, type FileRequest, locatePath } from './fileLocation.ts';
import { type FolderEntry, fixEntryType } from './folderEntries.ts';
import { clampLimit } from './inputChecks.ts';
import { belongsToCaseFiles } from './paths.ts';
import {
  assertUserFileArea,
  type FileRow,
  findFileRow,
  findWorkspaceRow,
  publicFile,
  requireWorkspaceRow,
  type WorkspaceRequest,
} from './records.ts';

/** One call returns at most this many files or folder entries. */
export const MAX_LISTED_FILES = 500;
const MAX_TREE_ENTRIES = 500;
/** Sorting more entries would take too long. In a larger folder, any of the entries may be missing in the list. */
const MAX_SORTED_ENTRIES = 10_000;
const TREE_HIDDEN_DIRECTORIES = [SESSION_ATTACHMENT_DIR_NAME, 'cloud-artifacts'];
const NAME_COLLATOR = new Intl.Collator('zh-Hans-CN');

export interface WorkspaceEntry {
  readonly name: string;
  readonly relative_path: string;
  readonly kind: 'directory' | 'file' | 'blocked_link';
  /** A link has neither size nor version. */
  readonly size?: number;
  readonly version?: string;
  readonly capability?: FileCapability;
}

/** Returns the first entries of a folder, in the order of the file system. */
export function listEntries(
  context: StoreContext,
  { relativeDir = '', limit, ...request }: WorkspaceRequest & { relativeDir?: string; limit?: number },
): WorkspaceEntry[] {
  const folder = locateFolder(context, request, relativeDir);
  const maxEntries = clampLimit(limit, 100, MAX_LISTED_FILES);
  return readEntries(folder.target)
    .take(maxEntries)
    .map((entry): WorkspaceEntry => {
      const nameAndPath = { name: entry.name, relative_path: path.posix.join(folder.relative, entry.name) };
      if (entry.isSymbolicLink()) return { ...nameAndPath, kind: 'blocked_link' };
      const stat = lstatSync(path.join(folder.target, entry.name), { bigint: true });
      return {
        ...nameAndPath,
        kind: entry.isDirectory() ? 'directory' : 'file',
        size: Number(stat.size),
        version: versionForStat(stat),
        ...(entry.isFile() && { capability: capabilityForName(entry.name) }),
      };
    })
    .toArray();
}

/**
 * Returns the entries of one folder as the user sees them: first the folders, then the files, both sorted by name. If
 * there are too many, the last ones are missing.
 */
export function listWorkspaceTreeLevel(
  context: StoreContext,
  { relativePath = '', ...request }: WorkspaceRequest & { relativePath?: string },
): WorkspaceTreeLevel {
  return audited(
    context,
    'workspace_scan',
    () => request,
    () => {
      const folder = locateFolder(context, request, relativePath);
      const shownEntries = readEntries(folder.target)
        .filter(
          (entry) => isShownInTree(entry) && belongsToCaseFiles(path.posix.join(folder.relative, entry.name)),
        )
        .take(MAX_SORTED_ENTRIES)
        .toArray()
        .sort(
          (a, b) =>
            Number(b.isDirectory()) - Number(a.isDirectory()) || NAME_COLLATOR.compare(a.name, b.name),
        );
      const entries = shownEntries.slice(0, MAX_TREE_ENTRIES).map((entry) => ({
        name: entry.name,
        path: path.posix.join(folder.relative, entry.name),
        is_directory: entry.isDirectory(),
        ...sizeAndTime(path.join(folder.target, entry.name)),
      }));
      return {
        success: true,
        code: 'OK',
        workspace_id: folder.workspace.id,
        relative_path: folder.relative,
        entries,
        truncated: shownEntries.length > MAX_TREE_ENTRIES,
      };
    },
  );
}

function isShownInTree(entry: FolderEntry): boolean {
  if (entry.name.startsWith('.')) return false;
  if (entry.isDirectory()) return !TREE_HIDDEN_DIRECTORIES.includes(entry.name);
  return entry.isFile() && isDocumentName(entry.name);
}

function sizeAndTime(target: string): Pick<WorkspaceTreeEntry, 'size' | 'mtime_ms'> {
  try {
    const { size, mtimeMs } = lstatSync(target);
    return { size, mtime_ms: Math.round(mtimeMs) };
  } catch {
    return { size: 0, mtime_ms: 0 };
  }
}

function locateFolder(context: StoreContext, request: WorkspaceRequest, relativePath: string): FileLocation {
  const folder = locatePath(context, { ...request, relativePath }, { allowRoot: true, mustExist: true });
  if (!lstatSync(folder.target).isDirectory()) throw storeError('NOT_A_DIRECTORY');
  return folder;
}

/** Reads the entries one by one: callers stop early, and the folder may be large. */
function* readEntries(folder: string): Generator<FolderEntry, void> {
  const directory = opendirSync(folder);
  try {
    for (let entry = directory.readSync(); entry; entry = directory.readSync())
      yield fixEntryType(folder, entry);
  } finally {
    directory.closeSync();
  }
}

/** Returns the indexed files of one area, last changed first. Works even if the workspace's folder is missing. */
export function listFiles(
  context: StoreContext,
  {
    area = 'my_file',
    limit,
    ...request
  }: WorkspaceRequest & { readonly area?: UserFileArea; readonly limit?: number },
): PublicFile[] {
  return audited(
    context,
    'document_list',
    () => request,
    () => {
      const { id } = requireWorkspaceRow(context, request);
      const rows = context.database.all<FileRow>(
        'SELECT * FROM linked_files WHERE workspace_id = ? AND area = ? ORDER BY updated_at DESC, rowid DESC LIMIT ?',
        id,
        assertUserFileArea(area),
        clampLimit(limit, 100, MAX_LISTED_FILES),
      );
      return rows.map((row) => publicFile(context, row));
    },
  );
}

/**
 * Returns for each file id when the file was last changed, as file managers show it. `updated_at` is something else: when
 * the host noticed the change, which is the same day for all files of a new folder.
 */
export function listChangeTimes(
  context: StoreContext,
  { fileIds, ...request }: WorkspaceRequest & { readonly fileIds: readonly string[] },
): ReadonlyMap<string, string> {
  const rows = context.database.all<Pick<FileRow, 'id' | 'mtime_ns'>>(
    'SELECT id, mtime_ns FROM linked_files WHERE workspace_id = ? AND id IN (SELECT value FROM json_each(?))',
    requireWorkspaceRow(context, request).id,
    JSON.stringify(fileIds),
  );
  return new Map(rows.map(({ id, mtime_ns }) => [id, new Date(Number(mtime_ns) / 1e6).toISOString()]));
}

/** Returns the record of an indexed file, or null. Doesn't check whether the file still exists on the disk. */
export function findFileRowById(context: StoreContext, request: FileRequest): PublicFile | null {
  const workspace = findWorkspaceRow(context, request);
  const row = findFileRow(context, workspace?.id ?? '', request.fileId);
  return row ? publicFile(context, row) : null;
}
