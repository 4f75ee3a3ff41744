// Updates a workspace's index after other programs have changed files in its folder.
import { lstatSync, readdirSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import { SESSION_ATTACHMENT_AREA, type WorkspaceScanSummary } from '#shared/workspaceRecords.ts';
import { isTemporaryFileName } from '../atomicWrite.ts';
import type { GatheredChanges } from '../gatheredChanges.ts';
import { SESSION_ATTACHMENT_DIR_NAME } from './attachmentFiles.ts';
import { audited } from './auditLog.ts';
import type { StoreContext } from './context.ts';
import { comparableName, isCreatedAfter, versionAt } from './diskIdentity.ts';
import { isStoreError } from './errors.ts';
import type { HashedContent } from './fileContent.ts';
import { filesAtPath, iterateKnownFiles, type KnownFile, readForIndex, recordFile } from './fileIndex.ts';
import { isDocumentName } from './fileKinds.ts';
import { type FolderEntry, fixEntryType } from './folderEntries.ts';
import { IndexFollower } from './indexFollower.ts';
import { clampLimit } from './inputChecks.ts';
import { type AsyncTask, runInSlices, runWithoutPauses, type Steps } from './longWork.ts';
import { belongsToCaseFiles, isConfined, isInHiddenFolder } from './paths.ts';
import {
  type DecodedWorkspace,
  removeIndexedFile,
  requireWorkspace,
  type WorkspaceRequest,
} from './records.ts';

const DEFAULT_SCAN_LIMIT = 1000;
/**
 * How many files are indexed before the index is saved. Saving more often would be slow, because most of the word index
 * is written again each time.
 */
const FILES_PER_COMMIT = 4000;
/** How old a temporary file must be before it is deleted. Another computer may still be writing a newer one. */
const LEFTOVER_AGE_MS = 24 * 60 * 60 * 1000;

interface ScanRequest extends WorkspaceRequest {
  readonly limit?: number;
}

/** Scans without pauses. If a file can't be indexed, the scan continues and throws the file's error at the end. */
export function scanWorkspace(context: StoreContext, request: ScanRequest): WorkspaceScanSummary {
  return audited(
    context,
    'workspace_scan',
    () => request,
    () => runWithoutPauses(scanSteps(context, request)),
  );
}

/**
 * Scans in short slices, between which the host does other work. If `check` throws, the scan ends, but the files
 * indexed so far stay in the index. If `interruption` rejects, the scan ends as soon as it has to wait for a download.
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
    gathered.checkpoint();
  }
}

interface ScanContext {
  readonly context: StoreContext;
  readonly workspace: DecodedWorkspace;
  readonly follower: IndexFollower;
  /**
   * By path: the size of each file that a sync client may have to download first. These files are indexed last, because
   * each may take long.
   */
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
  const firstPaths = yield* findIndexablePaths(scan, known, fileLimit, failures);
  // Missing chat attachments stay in the index: they are removed together with their session.
  const isMissing = (file: KnownFile) => file.area !== SESSION_ATTACHMENT_AREA && !firstPaths.has(file.path);
  // A missing file may have been moved into a folder that this scan had already read. So all folders are read again.
  const paths = known.some(isMissing)
    ? yield* findIndexablePaths(scan, known, fileLimit, failures)
    : firstPaths;
  const hasSeenAll = () => paths.size < fileLimit && failures.length === 0;

  const findRowsAt = createRowFinder(workspace, known, paths);
  /** Where the scan has found the files of these rows. Each row is used for one file only. */
  const newPathByRow = new Map<KnownFile, string>();
  const rowsByVersion = Map.groupBy(known, (file) => file.version);
  const takeMovedRow = createMovedRowFinder(scan, rowsByVersion, newPathByRow);
  let parsed = 0;
  const renamedFiles = yield* findRenamedFiles(scan, rowsByVersion, paths);
  const orderedPaths = yield* sortNewFilesByChange(scan, known, paths);
  for (const relativePath of repeatUnfetchedPaths(orderedPaths, scan.unfetchedSizes)) {
    yield* follower.pause();
    const atPath = findRowsAt(relativePath).filter(
      (file) =>
        (newPathByRow.get(file) ?? relativePath) === relativePath &&
        !(renamedFiles.has(file) && hasLeft(workspace, file, rowsByVersion)),
    );
    for (const file of atPath) newPathByRow.set(file, relativePath);
    if (!(yield* indexFileIfChanged(scan, relativePath, atPath, takeMovedRow, failures))) continue;
    parsed += 1;
    if (parsed % FILES_PER_COMMIT === 0) yield* saveChanges(context.database.gathered, follower);
  }
  // The row of a renamed file is unused if the file at the new path turned out to be another one.
  yield* removeVanishedFiles(
    scan,
    known.filter((file) => (isMissing(file) || renamedFiles.has(file)) && !newPathByRow.has(file)),
    (file) => hasSeenAll() || !belongsToCaseFiles(file.path) || isGone(path.join(workspace.root, file.path)),
  );
  if (failures.length > 0) throw failures[0];
  return { success: true, scanned: paths.size, parsed, unchanged: paths.size - parsed };
}

/**
 * Returns the known files that have another path now. Another known file may have got the old name: if 草稿.md was
 * renamed and 草稿 (2).md is now called 草稿.md, both must keep their ids.
 */
function* findRenamedFiles(
  { workspace, follower }: ScanContext,
  rowsByVersion: RowsByVersion,
  paths: ReadonlySet<string>,
): Steps<ReadonlySet<KnownFile>> {
  const renamedFiles = new Set<KnownFile>();
  for (const relativePath of paths) {
    yield* follower.pause();
    if (isInHiddenFolder(relativePath)) continue;
    for (const file of rowsByVersion.get(readVersion(workspace, relativePath) ?? '') ?? [])
      if (file.path !== relativePath && hasLeft(workspace, file, rowsByVersion)) renamedFiles.add(file);
  }
  return renamedFiles;
}

/** Returns null if there is no file at the path, and undefined if this can't be checked, for example without permission. */
function readVersion({ root }: DecodedWorkspace, relativePath: string): string | null | undefined {
  try {
    return versionAt(path.join(root, relativePath));
  } catch {
    return undefined;
  }
}

/**
 * Puts new files last, the file that was changed first before the others. Lists of files are sorted by the time at which
 * a file was indexed, so the newest files of a new folder come first there.
 */
function* sortNewFilesByChange(
  { workspace, follower }: ScanContext,
  known: readonly KnownFile[],
  paths: ReadonlySet<string>,
): Steps<readonly string[]> {
  const knownPaths = new Set(known.map((file) => file.path));
  const pathsOfKnownFiles: string[] = [];
  const newFiles: { readonly relativePath: string; readonly changedAt: number }[] = [];
  for (const relativePath of paths) {
    yield* follower.pause();
    if (knownPaths.has(relativePath)) pathsOfKnownFiles.push(relativePath);
    else newFiles.push({ relativePath, changedAt: changeTimeOf(path.join(workspace.root, relativePath)) });
  }
  newFiles.sort((one, other) => one.changedAt - other.changedAt);
  return [...pathsOfKnownFiles, ...newFiles.map(({ relativePath }) => relativePath)];
}

/** Returns 0 if the time can't be read. */
function changeTimeOf(target: string): number {
  try {
    return lstatSync(target).mtimeMs;
  } catch {
    return 0;
  }
}

/**
 * Yields all paths, and then again those in `unfetchedSizes`, the smallest files first. The scan adds files to this map
 * in the first round, instead of waiting for their download. On some disks, small files only look as if they had to be
 * downloaded, and can be read at once.
 */
function* repeatUnfetchedPaths(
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
  gathered.checkpoint();
}

/**
 * Returns the paths of the files that can be indexed. Deletes old temporary files that interrupted saves have left
 * behind.
 */
function* findIndexablePaths(
  { context, workspace, follower }: ScanContext,
  known: readonly KnownFile[],
  limit: number,
  failures: unknown[],
): Steps<ReadonlySet<string>> {
  const knownPaths = new Set(known.map((file) => file.path));
  // Old temporary files are deleted in these folders. Known folders are included because the search may stop at its
  // limit before it reaches them.
  const foldersToClean = new Set(known.map((file) => path.posix.dirname(file.path)));
  const paths = new Set<string>();
  for (const relativePath of iterateFilesBelow(workspace.root, '.', foldersToClean, failures)) {
    yield* follower.pause();
    if (relativePath === null) continue;
    // Skips unknown files in the attachment folder: an interrupted import may have left them behind.
    const isAttached = relativePath.startsWith(`${SESSION_ATTACHMENT_DIR_NAME}/`);
    if (isAttached && !knownPaths.has(relativePath)) continue;
    paths.add(relativePath);
    if (paths.size === limit) break;
  }
  for (const folder of foldersToClean) {
    yield* follower.pause();
    removeLeftovers(context, workspace.root, folder);
  }
  return paths;
}

/**
 * Yields the files in this folder and its subfolders that can be indexed. Yields null before each entry, so that the
 * scan can pause in large folders. Doesn't follow links.
 */
function* iterateFilesBelow(
  root: string,
  folder: string,
  foldersToClean: Set<string>,
  failures: unknown[],
): Generator<string | null> {
  foldersToClean.add(folder);
  const target = path.join(root, folder);
  let entries: FolderEntry[] = [];
  try {
    entries = readdirSync(target, { withFileTypes: true });
  } catch (error) {
    // Not an error if the folder has been deleted since the scan found it.
    if (!isGone(target)) failures.push(error);
  }
  for (const listed of entries) {
    yield null;
    const entry = fixEntryType(target, listed);
    const relativePath = path.posix.join(folder, entry.name);
    if (!belongsToCaseFiles(relativePath)) continue;
    // On Linux, file names from old archives may not be valid UTF-8. As a string, such a name is different, and no file
    // has the changed name.
    if (entry.name.includes('\uFFFD') && isGone(path.join(target, entry.name))) continue;
    if (entry.isDirectory()) {
      // A subfolder may belong to another workspace. Skip the attachments of that workspace's chats.
      if (folder !== '.' && entry.name === SESSION_ATTACHMENT_DIR_NAME) continue;
      yield* iterateFilesBelow(root, relativePath, foldersToClean, failures);
    } else if (entry.isFile() && isDocumentName(entry.name)) yield relativePath;
  }
}

/**
 * Returns a function that finds the index rows of a path. A row with another spelling, such as "A.txt" for "a.txt", is
 * included only if no file has that spelling.
 */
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

type RowsByVersion = ReadonlyMap<string, readonly KnownFile[]>;
type TakeMovedRow = (relativePath: string, content: HashedContent) => KnownFile | undefined;

/**
 * Returns a function that finds the row of a file which another program has moved to the given path. An equal version
 * doesn't prove that the file is the same: on Linux, a new file may get the inode number of a deleted file, and copies
 * of a template may also have the same size and time.
 */
function createMovedRowFinder(
  { workspace, follower }: ScanContext,
  rowsByVersion: RowsByVersion,
  newPathByRow: Map<KnownFile, string>,
): TakeMovedRow {
  return (relativePath, content) => {
    if (isInHiddenFolder(relativePath)) return undefined;
    // Each row is used once: if the same file has two new names, the second name needs its own row.
    const moved = rowsByVersion
      .get(content.version)
      ?.find(
        (file) =>
          !newPathByRow.has(file) &&
          file.content_hash === content.hash &&
          !isCreatedAfter(workspace.root, content, file.updated_at) &&
          !follower.isChanged(file) &&
          hasLeft(workspace, file, rowsByVersion),
      );
    if (moved) newPathByRow.set(moved, relativePath);
    return moved;
  };
}

/**
 * Whether the file is no longer at its recorded path. False if a new file is there: some programs save by renaming the
 * old file to a backup, and the saved document must keep its id. Also false for chat attachments, which never move.
 */
function hasLeft(workspace: DecodedWorkspace, file: KnownFile, rowsByVersion: RowsByVersion): boolean {
  if (file.area === SESSION_ATTACHMENT_AREA) return false;
  const version = readVersion(workspace, file.path);
  return (
    version === null || (version !== undefined && version !== file.version && rowsByVersion.has(version))
  );
}

/**
 * Deletes old temporary files, which remain if the application is killed while saving. They contain text of documents.
 */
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

/** Updates the file's record. Returns true if the file is new, was moved or has new content. */
function* indexFileIfChanged(
  scan: ScanContext,
  relativePath: string,
  atPath: readonly KnownFile[],
  takeMovedRow: TakeMovedRow,
  failures: unknown[],
): Steps<boolean> {
  const { context, workspace, follower } = scan;
  const isRecordChanged = () =>
    follower.isChangedPath(relativePath) || atPath.some((file) => follower.isChanged(file));
  if (isRecordChanged()) return false;
  const content = yield* readChangedFile(scan, relativePath, atPath, failures);
  if (content === null || isRecordChanged()) return false;
  const existing = atPath[0] ?? takeMovedRow(relativePath, content);
  const record = { workspaceId: workspace.id, relativePath, content, existing, atPath };
  return !context.database.gathered.add(() => recordFile(context, record)).unchanged;
}

/**
 * Reads the file if it has changed. Returns null if it hasn't changed or can't be read. A file that may have to be
 * downloaded is read only in the second call.
 */
function* readChangedFile(
  { context, workspace, follower, unfetchedSizes }: ScanContext,
  relativePath: string,
  atPath: readonly KnownFile[],
  failures: unknown[],
): Steps<HashedContent | null> {
  const reading = readUnlessRecorded(context, workspace, relativePath, atPath);
  let task: AsyncTask | undefined;
  for (let hasWaited = false; ; hasWaited = yield* follower.pause(task)) {
    // If reading the file throws, only this file is skipped. If `pause` throws above, the scan ends.
    try {
      const step = reading.next(hasWaited);
      if (step.done) return step.value;
      task = step.value;
      if (!task || unfetchedSizes.has(relativePath)) continue;
      unfetchedSizes.set(relativePath, lstatSync(path.join(workspace.root, relativePath)).size);
      return null;
    } catch (error) {
      // A version conflict isn't a failure: the file has changed while it was read. A later scan reads it again.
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
  // If the whole folder has disappeared meanwhile, all files seem to be deleted. Their records must stay.
  follower.assertSameFolder();
  for (const file of vanished) {
    if (!follower.isChanged(file)) context.database.gathered.add(() => removeIndexedFile(context, file.id));
    yield* follower.pause();
  }
}

/** Whether the file or folder no longer exists. False if this can't be checked, for example without permission. */
function isGone(target: string): boolean {
  try {
    lstatSync(target);
    return false;
  } catch (error) {
    return ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');
  }
}
