// Paths inside a workspace: nothing that a caller names may lead out of the workspace's folder, neither by its
// form nor through a link.
import { existsSync, lstatSync, realpathSync, type Stats } from 'node:fs';
import path from 'node:path';
import { toText } from '../../../src/services/dsh/text.ts';
import { storeError } from './errors.ts';
import { numberedNames, toValidFileName } from './file-names.ts';

export interface PathOptions {
  /** Whether the empty text and "." may stand for the workspace's folder itself. */
  readonly allowRoot?: boolean;
  readonly mustExist?: boolean;
}

/** What a path is resolved against: the real path of the workspace's folder. */
export interface WorkspaceRoot {
  readonly root: string;
}

export interface ResolvedPath {
  readonly target: string;
  /** Relative to the workspace's folder, with "/" as separator. */
  readonly relative: string;
}

const DRIVE_PATTERN = /^[A-Za-z]:[\\/]/;

/** The path with the platform's separators. Doubtful forms are refused, never repaired. */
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

/** In these systems and file servers keep what was deleted from a whole disk or a shared folder, whosever it was. */
const SYSTEM_FOLDER_PATTERN =
  /^(?:\$recycle\.bin|system volume information|\.trashes|\.trash-\d+|[#@.]recycle)$/i;

/** Whether an entry of the workspace's folder is one of the case. */
export function isCaseEntry(relativePath: string): boolean {
  const [topFolder] = relativePath.split('/', 1);
  return isSafePath(relativePath) && !SYSTEM_FOLDER_PATTERN.test(topFolder);
}

/** Sync clients put what was deleted into such folders, and users don't see them. */
export function isInHiddenFolder(relativePath: string): boolean {
  return /(?:^|\/)\.[^/]*\//.test(relativePath);
}

/** The paths of some entries are refused, and a backslash in a name reads as a folder, so another file would answer. */
function isSafePath(relativePath: string): boolean {
  try {
    const relative = safeRelativePath(relativePath);
    return !leadsOutside(relative) && withSlashes(relative) === relativePath;
  } catch {
    return false;
  }
}

/** The absolute form of a workspace path. A link that leads nowhere counts as absent. */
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
  return { target, relative: withSlashes(relative) };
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
    // Nothing lies below a file: asking for it would be an error of the file system.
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

/** The "/"-separated form of an absolute path below the workspace's folder. */
export function toRelative({ root }: WorkspaceRoot, target: string): string {
  const relative = path.relative(root, target);
  if (relative === '' || leadsOutside(relative)) throw storeError('PATH_OUTSIDE_WORKSPACE');
  return withSlashes(relative);
}

/**
 * True when the entry lies below the root and its folder, all links followed, lies in the root too. To be asked
 * before anything is deleted by a recorded path. Fails when one of the folders is gone.
 */
export function isConfined(root: string, target: string): boolean {
  if (!isBelow(root, target)) return false;
  return !leadsOutside(path.relative(realpathSync(root), realpathSync(path.dirname(target))));
}

/** Told by the form of the two paths alone. */
export function isBelow(root: string, target: string): boolean {
  const relative = path.relative(root, target);
  return relative !== '' && !leadsOutside(relative);
}

/** For a taken name the first free one with a number. */
export function availableImportName(workspace: WorkspaceRoot, relativeName: string): string {
  for (const candidate of numberedNames(withSlashes(relativeName)))
    if (!existsSync(resolve(workspace, candidate).target)) return candidate;
  throw storeError('FILE_NAME_CONFLICT');
}

/** Also true for a name in the root that merely begins with two dots. */
function leadsOutside(relative: string): boolean {
  return relative.startsWith('..') || path.isAbsolute(relative);
}

export function withSlashes(relative: string): string {
  return relative.replaceAll(path.sep, '/');
}
