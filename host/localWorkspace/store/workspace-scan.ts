// Brings the index up to date with a workspace's folder, whatever other programs did there.
import { lstatSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { SESSION_ATTACHMENT_DIR_NAME } from './attachment-files.ts';
import { audited } from './audit-log.ts';
import type { StoreContext } from './context.ts';
import { versionForStat } from './disk-identity.ts';
import type { FileContent } from './file-content.ts';
import { type KnownFile, listKnownFiles, readForIndex, recordFile } from './file-index.ts';
import { isDocumentName } from './file-kinds.ts';
import { exactEntry, type FolderEntry } from './folder-entries.ts';
import { clampLimit } from './input.ts';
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
      const known = Map.groupBy(listKnownFiles(context, workspace.id), (file) => file.path);
      const failures: unknown[] = [];
      const fileLimit = clampLimit(limit, DEFAULT_SCAN_LIMIT);
      const found = new Set<string>();
      for (const relativePath of filesBelow(workspace.root, '', failures)) {
        // The attachment folder also holds what was left behind by an import that was cut off.
        if (relativePath.startsWith(`${SESSION_ATTACHMENT_DIR_NAME}/`) && !known.has(relativePath)) continue;
        found.add(relativePath);
        if (found.size === fileLimit) break;
      }
      const sawAll = found.size < fileLimit && failures.length === 0;
      const parsed = indexFound(context, workspace, [...found], known, failures);
      forget(context, [...known.values()].flat(), ({ area, path: relativePath }) => {
        // Attachments are only forgotten with their sessions.
        if (area === SESSION_ATTACHMENT_AREA || found.has(relativePath)) return false;
        return sawAll || isGone(path.join(workspace.root, relativePath));
      });
      if (failures.length > 0) throw failures[0];
      return { success: true, scanned: found.size, parsed, unchanged: found.size - parsed };
    },
  );
}

/** The files that can be indexed, each folder's where it is met; links are not followed. */
function* filesBelow(root: string, folder: string, failures: unknown[]): Generator<string> {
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
    if (entry.isDirectory()) {
      // Another workspace may lie within this one: its chats' attachments are no business of this one.
      if (folder !== '' && entry.name === SESSION_ATTACHMENT_DIR_NAME) continue;
      yield* filesBelow(root, relativePath, failures);
    } else if (entry.isFile() && isDocumentName(entry.name)) yield relativePath;
  }
}

/** Gives the number of files that are new or have changed. */
function indexFound(
  context: StoreContext,
  workspace: DecodedWorkspace,
  found: readonly string[],
  known: ReadonlyMap<string, readonly KnownFile[]>,
  failures: unknown[],
): number {
  let parsed = 0;
  for (let start = 0; start < found.length; start += FILES_PER_COMMIT) {
    context.database.transaction(() => {
      for (const relativePath of found.slice(start, start + FILES_PER_COMMIT)) {
        const atPath = known.get(relativePath) ?? [];
        const readAt = context.now();
        let content: FileContent;
        try {
          if (atPath.length === 1 && isAsHashed(context, workspace, atPath[0])) continue;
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
