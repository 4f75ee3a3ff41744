// Checks paths inside a workspace. No path that a caller sends may lead out of the workspace's folder, neither by ".."
// nor through a link.
import { existsSync, lstatSync, realpathSync, type Stats } from 'node:fs';
import path from 'node:path';
import { toText } from '#shared/simpleValues.ts';
import { storeError } from './errors.ts';
import { numberedNames, toValidFileName } from './fileNames.ts';

export interface PathOptions {
  /** Whether "" and "." are allowed. They stand for the workspace's folder itself. */
  readonly allowRoot?: boolean;
  readonly mustExist?: boolean;
}

/** The workspace's folder, to which paths are relative. All links in `root` must be resolved. */
export interface WorkspaceRoot {
  readonly root: string;
}

export interface ResolvedPath {
  readonly target: string;
  /** Relative to the workspace's folder, with "/" as separator. */
  readonly relative: string;
}

const DRIVE_PATTERN = /^[A-Za-z]:[\\/]/;

/**
 * Returns the path with the platform's separators. Throws if it is absolute or has empty parts, "." or "..": such paths
 * aren't corrected.
 */
export function safeRelativePath(
  value: unknown,
  { allowRoot = false }: Pick<PathOptions, 'allowRoot'> = {},
): string {
  const text = toText(value);
  if (allowRoot && (text === '' || text === '.')) return '';
  const segments = text.split(/[\\/]/);
  if (
    text.includes('\0') ||
    path.isAbsolute(text) ||
    DRIVE_PATTERN.test(text) ||
    text.startsWith('file:') ||
    segments.some((segment) => segment === '' || segment === '.' || segment === '..')
  ) {
    throw storeError('PATH_OUTSIDE_WORKSPACE');
  }
  return segments.join(path.sep);
}

/**
 * Folders of operating systems and file servers, mostly for deleted files. If the workspace is a whole disk or a shared
 * folder, these folders may also contain other people's files.
 */
const SYSTEM_FOLDER_PATTERN =
  /^(?:\$recycle\.bin|system volume information|\.trashes|\.trash-\d+|[#@.]recycle)$/i;

/**
 * Whether the file or folder belongs to the user's case files. False for the system folders above, and for names that
 * `resolve` can't handle.
 */
export function belongsToCaseFiles(relativePath: string): boolean {
  const [topFolder] = relativePath.split('/', 1);
  return isSafePath(relativePath) && !SYSTEM_FOLDER_PATTERN.test(topFolder);
}

/** Whether one of the folders in the path is hidden, such as ".trash". Sync clients may move deleted files there. */
export function isInHiddenFolder(relativePath: string): boolean {
  return /(?:^|\/)\.[^/]*\//.test(relativePath);
}

/**
 * False for paths that `resolve` below refuses, and for names with a backslash: `resolve` would take it for a separator
 * and find another file.
 */
function isSafePath(relativePath: string): boolean {
  try {
    const relative = safeRelativePath(relativePath);
    return !leadsOutside(relative) && toPosixPath(relative) === relativePath;
  } catch {
    return false;
  }
}

/**
 * Returns the absolute path of a file in the workspace. Throws if the path contains a link. A link whose target is
 * missing counts as a missing file.
 */
export function resolve(
  { root }: WorkspaceRoot,
  relativePath: unknown,
  { allowRoot = false, mustExist = false }: PathOptions = {},
): ResolvedPath {
  const relative = safeRelativePath(relativePath, { allowRoot });
  if (leadsOutside(relative)) throw storeError('PATH_OUTSIDE_WORKSPACE');
  const target = path.join(root, relative);
  const exists = existsWithoutLinks(root, relative);
  if (mustExist && !exists) throw storeError('FILE_NOT_FOUND');
  const name = path.basename(target);
  if (!exists && toValidFileName(name) !== name) throw storeError('FILE_NAME_INVALID');
  const realPath = realpathSync(exists ? target : path.dirname(target));
  if (leadsOutside(path.relative(root, realPath))) throw storeError('PATH_OUTSIDE_WORKSPACE');
  return { target, relative: toPosixPath(relative) };
}

function existsWithoutLinks(root: string, relative: string): boolean {
  let currentPath = root;
  for (const segment of relative === '' ? [] : relative.split(path.sep)) {
    currentPath = path.join(currentPath, segment);
    const entry = entryAt(currentPath);
    if (!entry) return false;
    if (entry.isSymbolicLink()) {
      if (existsSync(currentPath)) throw storeError('SYMLINK_BLOCKED');
      return false;
    }
    // A file can't contain other files. Checking the rest of the path would make lstat throw.
    if (!entry.isDirectory()) return currentPath === path.join(root, relative);
  }
  return true;
}

function entryAt(target: string): Stats | undefined {
  try {
    return lstatSync(target, { throwIfNoEntry: false });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENAMETOOLONG') throw storeError('FILE_NAME_INVALID');
    throw error;
  }
}

/** Returns the path relative to the workspace's folder, with "/" as separator. Throws if it isn't below the folder. */
export function toRelative({ root }: WorkspaceRoot, target: string): string {
  const relative = path.relative(root, target);
  if (relative === '' || leadsOutside(relative)) throw storeError('PATH_OUTSIDE_WORKSPACE');
  return toPosixPath(relative);
}

/**
 * Whether the target lies below the root, even after resolving the links in the path of its folder. Check this before
 * deleting a file by a recorded path. Throws if one of the folders is missing.
 */
export function isConfined(root: string, target: string): boolean {
  if (!isBelow(root, target)) return false;
  return !leadsOutside(path.relative(realpathSync(root), realpathSync(path.dirname(target))));
}

/** Whether the target lies below the root. Compares only the two strings, without resolving links. */
export function isBelow(root: string, target: string): boolean {
  const relative = path.relative(root, target);
  return relative !== '' && !leadsOutside(relative);
}

/** For a name that is taken, returns the first free name with a number: "name (2).ext". */
export function availableImportName(workspace: WorkspaceRoot, relativeName: string): string {
  for (const candidate of numberedNames(toPosixPath(relativeName)))
    if (!existsSync(resolve(workspace, candidate).target)) return candidate;
  throw storeError('FILE_NAME_CONFLICT');
}

/**
 * Whether the path leads out of the folder. Also returns true for names that merely begin with two dots, such as
 * "..notes.txt".
 */
function leadsOutside(relative: string): boolean {
  return relative.startsWith('..') || path.isAbsolute(relative);
}

export function toPosixPath(relative: string): string {
  return relative.replaceAll(path.sep, '/');
}
