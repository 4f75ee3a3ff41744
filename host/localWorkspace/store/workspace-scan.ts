// Brings the index up to date with a workspace's folder, whatever other programs did there.
import { lstatSync, readdirSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import { isTemporaryName } from '../atomic-write.ts';
import { SESSION_ATTACHMENT_DIR_NAME } from './attachment-files.ts';
import { audited } from './audit-log.ts';
import type { StoreContext } from './context.ts';
import { foldedName, versionForStat } from './disk-identity.ts';
import type { FileContent } from './file-content.ts';
import { filesAtPath, type KnownFile, listKnownFiles, readForIndex, recordFile } from './file-index.ts';
import { isDocumentName } from './file-kinds.ts';
import { exactEntry, type FolderEntry } from './folder-entries.ts';
import { clampLimit } from './input.ts';
import { isConfined, isNameable } from './paths.ts';
import {
  type DecodedWorkspace,
  removeIndexedFile,
  requireWorkspace,
  SESSION_ATTACHMENT_AREA,
  type WorkspaceRequest,
} from './records.ts';

const DEFAULT_SCAN_LIMIT = 1000;
const FILES_PER_COMMIT = 500;
/** Within one tick of the disk's clock a file can change and keep its version. */
const CLOCK_TICK_MS = 50;
/** Another computer may be saving into a shared folder right now. */
const LEFTOVER_AGE_MS = 24 * 60 * 60 * 1000;

export interface WorkspaceScanSummary {
  readonly success: true;
  readonly scanned: number;
  /** Files that are new or have changed. */
  readonly parsed: number;
  readonly unchanged: number;
}

/** A file that can't be indexed doesn't end the scan: its error is thrown once all else is done. */
export function scanWorkspace(
  context: StoreContext,
  { limit, ...request }: WorkspaceRequest & { readonly limit?: number },
): WorkspaceScanSummary {
  return audited(
    context,
    'workspace_scan',
    () => request,
    () => {
      const workspace = requireWorkspace(context, request);
      const known = listKnownFiles(context, workspace.id);
      const knownPaths = new Set(known.map((file) => file.path));
      // A scan that stops at its limit still looks for leftovers wherever something may have been saved.
      const folders = new Set(known.map((file) => path.posix.dirname(file.path)));
      const failures: unknown[] = [];
      const fileLimit = clampLimit(limit, DEFAULT_SCAN_LIMIT);
      const paths = new Set<string>();
      for (const relativePath of filesBelow(workspace.root, '.', folders, failures)) {
        // The attachment folder also holds what was left behind by an import that was cut off.
        const isAttached = relativePath.startsWith(`${SESSION_ATTACHMENT_DIR_NAME}/`);
        if (isAttached && !knownPaths.has(relativePath)) continue;
        paths.add(relativePath);
        if (paths.size === fileLimit) break;
      }
      removeLeftovers(context, workspace.root, folders);
      const found = findRows(workspace, known, paths);
      const sawAll = found.size < fileLimit && failures.length === 0;
      const parsed = indexFound(context, workspace, found, failures);
      const kept = new Set([...found.values()].flat());
      forget(context, known, (file) => {
        // Attachments are only forgotten with their sessions.
        if (file.area === SESSION_ATTACHMENT_AREA || kept.has(file)) return false;
        return sawAll || !isNameable(file.path) || isGone(path.join(workspace.root, file.path));
      });
      if (failures.length > 0) throw failures[0];
      return { success: true, scanned: found.size, parsed, unchanged: found.size - parsed };
    },
  );
}

/** The files that can be indexed, each folder's where it is met; links are not followed. */
function* filesBelow(
  root: string,
  folder: string,
  folders: Set<string>,
  failures: unknown[],
): Generator<string> {
  folders.add(folder);
  const target = path.join(root, folder);
  let entries: FolderEntry[] = [];
  try {
    entries = readdirSync(target, { withFileTypes: true });
  } catch (error) {
    failures.push(error);
  }
  for (const listed of entries) {
    const entry = exactEntry(target, listed);
    const relativePath = path.posix.join(folder, entry.name);
    if (!isNameable(relativePath)) continue;
    // On Linux old archives leave names in other encodings: as text they lead nowhere.
    if (entry.name.includes('\uFFFD') && isGone(path.join(target, entry.name))) continue;
    if (entry.isDirectory()) {
      // Another workspace may lie within this one: its chats' attachments are no business of this one.
      if (folder !== '.' && entry.name === SESSION_ATTACHMENT_DIR_NAME) continue;
      yield* filesBelow(root, relativePath, folders, failures);
    } else if (entry.isFile() && isDocumentName(entry.name)) yield relativePath;
  }
}

/** The rows that each path has so far. A row whose own path is there belongs to that file alone. */
function findRows(
  workspace: DecodedWorkspace,
  known: readonly KnownFile[],
  paths: ReadonlySet<string>,
): ReadonlyMap<string, readonly KnownFile[]> {
  const alike = Map.groupBy(known, (file) => foldedName(file.path));
  const rowsAt = (relativePath: string) => {
    const rows = alike.get(foldedName(relativePath)) ?? [];
    const free = rows.filter((file) => file.path === relativePath || !paths.has(file.path));
    return filesAtPath(workspace, free, relativePath);
  };
  return new Map([...paths].map((relativePath) => [relativePath, rowsAt(relativePath)]));
}

/** Removes what saves that were cut off by a kill have left: it holds the text of documents. */
function removeLeftovers(context: StoreContext, root: string, folders: ReadonlySet<string>): void {
  for (const folder of folders) {
    try {
      for (const name of readdirSync(path.join(root, folder)).filter(isTemporaryName)) {
        const target = path.join(root, folder, name);
        const stat = lstatSync(target);
        const isOld = stat.mtimeMs <= context.now() - LEFTOVER_AGE_MS;
        if (stat.isFile() && isOld && isConfined(root, target)) unlinkSync(target);
      }
    } catch {}
  }
}

/** Gives the number of files that are new or have changed. */
function indexFound(
  context: StoreContext,
  workspace: DecodedWorkspace,
  found: ReadonlyMap<string, readonly KnownFile[]>,
  failures: unknown[],
): number {
  const files = [...found];
  let parsed = 0;
  for (let start = 0; start < files.length; start += FILES_PER_COMMIT) {
    context.database.transaction(() => {
      for (const [relativePath, atPath] of files.slice(start, start + FILES_PER_COMMIT)) {
        const readAt = context.now();
        let content: FileContent;
        try {
          const isRecorded = atPath.length === 1 && atPath[0].path === relativePath;
          if (isRecorded && isAsHashed(context, workspace, atPath[0])) continue;
          content = readForIndex(context, workspace, relativePath);
        } catch (error) {
          failures.push(error);
          continue;
        }
        const record = { workspaceId: workspace.id, relativePath, content, existing: atPath[0], atPath };
        if (!recordFile(context, record).unchanged) parsed += 1;
        else if (isSettled(content.mtimeNs, readAt)) context.settledVersions.add(content.version);
      }
    });
  }
  return parsed;
}

/** True when the file need not be read again: it has the version that was hashed, long enough after its change. */
function isAsHashed(context: StoreContext, { root }: DecodedWorkspace, file: KnownFile): boolean {
  const stat = lstatSync(path.join(root, file.path), { bigint: true });
  return (
    versionForStat(stat) === file.version &&
    (isSettled(stat.mtimeNs, Date.parse(file.updated_at)) || context.settledVersions.has(file.version))
  );
}

function isSettled(mtimeNs: bigint, hashedAt: number): boolean {
  return mtimeNs / 1_000_000n + BigInt(CLOCK_TICK_MS) <= hashedAt;
}

function forget(
  context: StoreContext,
  files: readonly KnownFile[],
  hasVanished: (file: KnownFile) => boolean,
): void {
  const vanished = files.filter(hasVanished);
  context.database.transaction(() => {
    for (const { id } of vanished) removeIndexedFile(context, id);
  });
}

/** An entry that merely can't be reached is not gone. */
function isGone(target: string): boolean {
  try {
    lstatSync(target);
    return false;
  } catch (error) {
    return ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');
  }
}
