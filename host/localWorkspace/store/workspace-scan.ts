// Brings the index up to date with a workspace's folder, whatever other programs did there.
import { lstatSync, readdirSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import {
  SESSION_ATTACHMENT_AREA,
  type WorkspaceScanSummary,
} from '../../../src/services/dsh/workspaceRecords.ts';
import { isTemporaryFileName } from '../atomic-write.ts';
import type { GatheredChanges } from '../gathered-changes.ts';
import { SESSION_ATTACHMENT_DIR_NAME } from './attachment-files.ts';
import { audited } from './audit-log.ts';
import type { StoreContext } from './context.ts';
import { comparableName, isCreatedAfter, versionAt } from './disk-identity.ts';
import { isStoreError } from './errors.ts';
import type { HashedContent } from './file-content.ts';
import { filesAtPath, iterateKnownFiles, type KnownFile, readForIndex, recordFile } from './file-index.ts';
import { isDocumentName } from './file-kinds.ts';
import { type FolderEntry, fixEntryType } from './folder-entries.ts';
import { IndexFollower } from './index-follower.ts';
import { clampLimit } from './input.ts';
import { isCaseEntry, isConfined, isInHiddenFolder } from './paths.ts';
import {
  type DecodedWorkspace,
  removeIndexedFile,
  requireWorkspace,
  type WorkspaceRequest,
} from './records.ts';
import { type AsyncTask, runInSlices, runWithoutPauses, type Steps } from './slices.ts';

const DEFAULT_SCAN_LIMIT = 1000;
/** Each commit writes most of the word index anew, wherever in it the words of these files stand. */
const FILES_PER_COMMIT = 4000;
/** Another computer may be saving into a shared folder right now. */
const LEFTOVER_AGE_MS = 24 * 60 * 60 * 1000;

interface ScanRequest extends WorkspaceRequest {
  readonly limit?: number;
}

/** A file that can't be indexed doesn't end the scan: its error is thrown once all else is done. */
export function scanWorkspace(context: StoreContext, request: ScanRequest): WorkspaceScanSummary {
  return audited(
    context,
    'workspace_scan',
    () => request,
    () => runWithoutPauses(scanSteps(context, request)),
  );
}

/**
 * Scans in slices, between which the host does other work. If `check` throws, the scan ends and keeps what it has
 * indexed. If `interruption` rejects, the scan ends as soon as it waits for a file to be fetched.
 */
export function scanWorkspaceInSlices(
  context: StoreContext,
  request: ScanRequest,
  check: () => void,
  interruption?: Promise<never>,
): Promise<WorkspaceScanSummary> {
  return audited(
    context,
    'workspace_scan',
    () => request,
    async () => runInSlices(scanSteps(context, request), check, interruption),
  );
}

function* scanSteps(context: StoreContext, request: ScanRequest): Steps<WorkspaceScanSummary> {
  const { gathered } = context.database;
  const { lastLossError: previousLossError } = gathered;
  const workspace = requireWorkspace(context, request);
  const follower = new IndexFollower(context, request, workspace.root);
  try {
    const summary = yield* scanFolder(
      { context, workspace, follower, unfetchedSizes: new Map() },
      request.limit,
    );
    yield* saveChanges(gathered, follower);
    if (gathered.lastLossError !== previousLossError) throw gathered.lastLossError;
    return summary;
  } finally {
    follower.end();
    gathered.emptyLog();
  }
}

interface ScanContext {
  readonly context: StoreContext;
  readonly workspace: DecodedWorkspace;
  readonly follower: IndexFollower;
  /** Files that have to be fetched, with their sizes. They come last, since each may take long. */
  readonly unfetchedSizes: Map<string, number>;
}

function* scanFolder(scan: ScanContext, limit: number | undefined): Steps<WorkspaceScanSummary> {
  const { context, workspace, follower } = scan;
  const known: KnownFile[] = [];
  for (const file of iterateKnownFiles(context, workspace.id)) {
    known.push(file);
    yield* follower.pause();
  }
  const failures: unknown[] = [];
  const fileLimit = clampLimit(limit, DEFAULT_SCAN_LIMIT);
  const firstPaths = yield* findFiles(scan, known, fileLimit, failures);
  // Attachments are only forgotten with their sessions.
  const isMissing = (file: KnownFile) => file.area !== SESSION_ATTACHMENT_AREA && !firstPaths.has(file.path);
  // It may just have been moved into a folder that had been read already.
  const paths = known.some(isMissing) ? yield* findFiles(scan, known, fileLimit, failures) : firstPaths;
  const hasSeenAll = () => paths.size < fileLimit && failures.length === 0;

  const findRowsAt = createRowFinder(workspace, known, paths);
  const keptRows = new Set<KnownFile>();
  const takeMovedRow = createMovedRowFinder(scan, known, keptRows);
  let parsed = 0;
  for (const relativePath of orderUnfetchedLast(paths, scan.unfetchedSizes)) {
    yield* follower.pause();
    const atPath = findRowsAt(relativePath);
    for (const file of atPath) keptRows.add(file);
    if (!(yield* indexFile(scan, relativePath, atPath, takeMovedRow, failures))) continue;
    parsed += 1;
    if (parsed % FILES_PER_COMMIT === 0) yield* saveChanges(context.database.gathered, follower);
  }
  yield* removeVanishedFiles(
    scan,
    known.filter((file) => isMissing(file) && !keptRows.has(file)),
    (file) => hasSeenAll() || !isCaseEntry(file.path) || isGone(path.join(workspace.root, file.path)),
  );
  if (failures.length > 0) throw failures[0];
  return { success: true, scanned: paths.size, parsed, unchanged: paths.size - parsed };
}

/** Of those that are away, the smallest first: on some disks they are here all the same. */
function* orderUnfetchedLast(
  paths: Iterable<string>,
  unfetchedSizes: ReadonlyMap<string, number>,
): Generator<string> {
  yield* paths;
  for (const [relativePath] of [...unfetchedSizes].sort(([, one], [, another]) => one - another))
    yield relativePath;
}

function* saveChanges(gathered: GatheredChanges, follower: IndexFollower): Steps<void> {
  gathered.save();
  yield* follower.pause();
  gathered.emptyLog();
}

/** The paths of the files that can be indexed. What cut-off saves have left beside them goes. */
function* findFiles(
  { context, workspace, follower }: ScanContext,
  known: readonly KnownFile[],
  limit: number,
  failures: unknown[],
): Steps<ReadonlySet<string>> {
  const knownPaths = new Set(known.map((file) => file.path));
  // A scan that stops at its limit still looks for leftovers wherever something may have been saved.
  const folders = new Set(known.map((file) => path.posix.dirname(file.path)));
  const paths = new Set<string>();
  for (const relativePath of listEntriesBelow(workspace.root, '.', folders, failures)) {
    yield* follower.pause();
    if (relativePath === null) continue;
    // The attachment folder also holds what was left behind by an import that was cut off.
    const isAttached = relativePath.startsWith(`${SESSION_ATTACHMENT_DIR_NAME}/`);
    if (isAttached && !knownPaths.has(relativePath)) continue;
    paths.add(relativePath);
    if (paths.size === limit) break;
  }
  for (const folder of folders) {
    yield* follower.pause();
    removeLeftovers(context, workspace.root, folder);
  }
  return paths;
}

/**
 * The files that can be indexed, each folder's where it is met, and null for every other entry: there may be many. Links
 * are not followed.
 */
function* listEntriesBelow(
  root: string,
  folder: string,
  folders: Set<string>,
  failures: unknown[],
): Generator<string | null> {
  folders.add(folder);
  const target = path.join(root, folder);
  let entries: FolderEntry[] = [];
  try {
    entries = readdirSync(target, { withFileTypes: true });
  } catch (error) {
    // It may have been removed since its own entry was read.
    if (!isGone(target)) failures.push(error);
  }
  for (const listed of entries) {
    yield null;
    const entry = fixEntryType(target, listed);
    const relativePath = path.posix.join(folder, entry.name);
    if (!isCaseEntry(relativePath)) continue;
    // On Linux old archives leave names in other encodings: as text they lead nowhere.
    if (entry.name.includes('\uFFFD') && isGone(path.join(target, entry.name))) continue;
    if (entry.isDirectory()) {
      // Another workspace may lie within this one: its chats' attachments are no business of this one.
      if (folder !== '.' && entry.name === SESSION_ATTACHMENT_DIR_NAME) continue;
      yield* listEntriesBelow(root, relativePath, folders, failures);
    } else if (entry.isFile() && isDocumentName(entry.name)) yield relativePath;
  }
}

/** Gives the rows that a path has so far. A row whose own path is there belongs to that file alone. */
function createRowFinder(
  workspace: DecodedWorkspace,
  known: readonly KnownFile[],
  paths: ReadonlySet<string>,
): (relativePath: string) => readonly KnownFile[] {
  const rowsByComparableName = Map.groupBy(known, (file) => comparableName(file.path));
  return (relativePath) => {
    const rows = rowsByComparableName.get(comparableName(relativePath)) ?? [];
    const usableRows = rows.filter((file) => file.path === relativePath || !paths.has(file.path));
    return filesAtPath(workspace, usableRows, relativePath);
  };
}

type TakeMovedRow = (relativePath: string, content: HashedContent) => KnownFile | undefined;

/**
 * Gives the row of the file that another program has moved to the path; it is kept then. The version alone doesn't tell:
 * Linux gives the number of a deleted file to the next one, and two copies of a template share the rest.
 */
function createMovedRowFinder(
  { workspace, follower }: ScanContext,
  known: readonly KnownFile[],
  keptRows: Set<KnownFile>,
): TakeMovedRow {
  const rowsByVersion = Map.groupBy(known, (file) => file.version);
  return (relativePath, content) => {
    if (isInHiddenFolder(relativePath)) return undefined;
    const rows = rowsByVersion.get(content.version) ?? [];
    const index = rows.findIndex(
      (file) =>
        file.content_hash === content.hash &&
        !isCreatedAfter(workspace.root, content, file.updated_at) &&
        file.area !== SESSION_ATTACHMENT_AREA &&
        !follower.isChanged(file) &&
        isGone(path.join(workspace.root, file.path)),
    );
    // Another name of the same file needs a row of its own.
    const [moved] = index < 0 ? [] : rows.splice(index, 1);
    if (moved) keptRows.add(moved);
    return moved;
  };
}

/** Removes what saves that were cut off by a kill have left: it holds the text of documents. */
function removeLeftovers(context: StoreContext, root: string, folder: string): void {
  try {
    for (const name of readdirSync(path.join(root, folder)).filter(isTemporaryFileName)) {
      const target = path.join(root, folder, name);
      const stat = lstatSync(target);
      const isOld = stat.mtimeMs <= context.now() - LEFTOVER_AGE_MS;
      if (stat.isFile() && isOld && isConfined(root, target)) unlinkSync(target);
    }
  } catch {}
}

/** True for a file that is new or has changed. */
function* indexFile(
  scan: ScanContext,
  relativePath: string,
  atPath: readonly KnownFile[],
  takeMovedRow: TakeMovedRow,
  failures: unknown[],
): Steps<boolean> {
  const { context, workspace, follower } = scan;
  const isChangedByOthers = () =>
    follower.isChangedPath(relativePath) || atPath.some((file) => follower.isChanged(file));
  if (isChangedByOthers()) return false;
  const content = yield* readChangedFile(scan, relativePath, atPath, failures);
  if (content === null || isChangedByOthers()) return false;
  const existing = atPath[0] ?? takeMovedRow(relativePath, content);
  const record = { workspaceId: workspace.id, relativePath, content, existing, atPath };
  return !context.database.gathered.add(() => recordFile(context, record)).unchanged;
}

/** Null for a file that is recorded as it is, or can't be read. */
function* readChangedFile(
  { context, workspace, follower, unfetchedSizes }: ScanContext,
  relativePath: string,
  atPath: readonly KnownFile[],
  failures: unknown[],
): Steps<HashedContent | null> {
  const reading = readUnlessRecorded(context, workspace, relativePath, atPath);
  let task: AsyncTask | undefined;
  for (let hasWaited = false; ; hasWaited = yield* follower.pause(task)) {
    // What the file throws costs only itself; what the pause throws ends the scan.
    try {
      const step = reading.next(hasWaited);
      if (step.done) return step.value;
      task = step.value;
      if (!task || unfetchedSizes.has(relativePath)) continue;
      unfetchedSizes.set(relativePath, lstatSync(path.join(workspace.root, relativePath)).size);
      return null;
    } catch (error) {
      // Somebody is writing it: a later scan reads what it becomes.
      if (!isStoreError(error, 'VERSION_CONFLICT')) failures.push(error);
      return null;
    }
  }
}

function* readUnlessRecorded(
  context: StoreContext,
  workspace: DecodedWorkspace,
  relativePath: string,
  atPath: readonly KnownFile[],
): Steps<HashedContent | null> {
  const isRecorded = atPath.length === 1 && atPath[0].path === relativePath;
  if (isRecorded && versionAt(path.join(workspace.root, relativePath)) === atPath[0].version) return null;
  return yield* readForIndex(context, workspace, relativePath);
}

function* removeVanishedFiles(
  { context, follower }: ScanContext,
  files: readonly KnownFile[],
  hasVanished: (file: KnownFile) => boolean,
): Steps<void> {
  const vanished: KnownFile[] = [];
  for (const file of files) {
    yield* follower.pause();
    if (hasVanished(file)) vanished.push(file);
  }
  // Where the whole folder went away meanwhile, every file seems to be gone.
  follower.assertSameFolder();
  for (const file of vanished) {
    if (!follower.isChanged(file)) context.database.gathered.add(() => removeIndexedFile(context, file.id));
    yield* follower.pause();
  }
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
