// Copies the host's plug-in packages into the engine's profile, and builds the patch rows that load them. A fingerprint
// file shows which version was copied. It is deleted first and written last, so an interrupted copy is repaired at the
// next start. The files are compared, too: the engine doesn't start if a plug-in has lost a file.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { isRecord } from '#shared/simpleValues.ts';
import { removeTree } from '../../common/removal.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { documentToolsLogger } from '../documentWorker/logger.ts';
import { type ToolFace, type ToolFaceKey, toolFace } from '../tools/toolFaces.ts';

/** The name of the file with the fingerprint of an installed package or preset. */
export const PROFILE_FINGERPRINT_FILE = '.morvelin-fingerprint';

/** The file functions for installing packages and presets. Tests replace some of them. */
export interface ProfileAssemblyFs {
  exists(file: string): boolean;
  /** Follows links. Returns null if the file or folder is missing or can't be read. */
  status(file: string): { isDirectory(): boolean } | null;
  list(directory: string): string[];
  read(file: string): Buffer;
  write(file: string, content: string | Uint8Array): void;
  /** Also creates missing parent folders. Does nothing if the folder exists. */
  makeDirectory(directory: string): void;
  /** Deletes a file, or a folder with everything in it. Does nothing if the path doesn't exist. */
  remove(file: string): void;
}

export const realProfileAssemblyFs: ProfileAssemblyFs = {
  exists: existsSync,
  status(file) {
    try {
      return statSync(file);
    } catch {
      return null;
    }
  },
  list: (directory) => readdirSync(directory),
  read: (file) => readFileSync(file),
  write: (file, content) => writeFileSync(file, content),
  makeDirectory: (directory) => void mkdirSync(directory, { recursive: true }),
  remove: (file) => removeTree(file),
};

export type ProfileLayerOutcome = 'installed' | 'up-to-date' | 'source-missing';
/** The lines for one package or preset in the profile patch, without a line break at the end. */
export type ProfilePatchRow = string;

export interface RemoveLayerDeps {
  readonly fs: ProfileAssemblyFs;
  readonly profileDir: string;
  readonly logger?: BoundedLogger;
}

export interface EnsureLayerDeps extends RemoveLayerDeps {
  /** Folder of the package to install. */
  readonly sourceDir: string;
}

export function ensureProfileLayer(face: ToolFace, deps: EnsureLayerDeps): ProfileLayerOutcome {
  const { fs, sourceDir } = deps;
  const logger = loggerForLayer(face, deps);
  const target = installedDir(face, deps);
  if (!fs.exists(sourceDir) || fs.status(path.join(sourceDir, 'package.json')) === null) {
    if (fs.exists(target)) logger?.warn(`${face.label} source missing; keeping installed copy`);
    return 'source-missing';
  }
  const source = readPackage(fs, sourceDir, face.packageName);
  if (source === null) return 'source-missing';
  const fingerprint = packageFingerprint(source);
  if (readFingerprintFile(fs, target) === fingerprint && hasSameFiles(fs, target, source.files)) {
    logger?.info(`${face.label} profile layer already up to date`);
    return 'up-to-date';
  }
  fs.remove(path.join(target, PROFILE_FINGERPRINT_FILE));
  try {
    fs.remove(target);
  } catch {
    // On Windows, files in use can't be deleted. The new files are then written over them.
  }
  for (const [relativePath, content] of source.files) {
    const file = path.join(target, relativePath);
    fs.makeDirectory(path.dirname(file));
    fs.write(file, content);
  }
  fs.write(path.join(target, PROFILE_FINGERPRINT_FILE), fingerprint);
  logger?.info(`${face.label} profile layer installed: ${target} (${source.files.size} files)`);
  return 'installed';
}

export function removeProfileLayer(face: ToolFace, deps: RemoveLayerDeps): 'removed' | 'absent' {
  const target = installedDir(face, deps);
  if (!deps.fs.exists(target)) return 'absent';
  deps.fs.remove(path.join(target, PROFILE_FINGERPRINT_FILE));
  deps.fs.remove(target);
  loggerForLayer(face, deps)?.info(`${face.label} profile layer removed: ${target}`);
  return 'removed';
}

export function profileLayerPatchRow({ tools, rowId, packageName }: ToolFace): ProfilePatchRow {
  const originNote =
    'the desktop host adds this row and copies the package into the node_modules of this profile;';
  const commentLines =
    tools.length === 1
      ? [`# ${tools[0]}: ${originNote}`]
      : [`# ${tools.join(', ') || "The permission broker's pre-execute guard"}:`, `# ${originNote}`];
  return [
    ...commentLines,
    '# not to be edited by hand.',
    '- insert:',
    `    - id: ${rowId}`,
    `      name: '${packageName}'`,
  ].join('\n');
}

/** Returns the functions that install and remove one tool package, and the package's names. */
export function profileLayer(key: ToolFaceKey) {
  const face = toolFace(key);
  return {
    packageName: face.packageName,
    rowId: face.rowId,
    fingerprintFile: PROFILE_FINGERPRINT_FILE,
    ensure: (deps: EnsureLayerDeps) => ensureProfileLayer(face, deps),
    remove: (deps: RemoveLayerDeps) => removeProfileLayer(face, deps),
    patchRow: () => profileLayerPatchRow(face),
    /** Returns null if the folder doesn't contain a valid copy of this package. */
    computeFingerprint(fs: ProfileAssemblyFs, sourceDir: string): string | null {
      const source = readPackage(fs, sourceDir, face.packageName);
      return source && packageFingerprint(source);
    },
  };
}

/**
 * Returns true if the folder contains all these files unchanged. A virus checker may have deleted some of them, or a
 * power cut may have emptied them. The fingerprint file isn't compared, because the host writes its own into the
 * folder.
 */
export function hasSameFiles(
  fs: ProfileAssemblyFs,
  directory: string,
  files: ReadonlyMap<string, Buffer>,
): boolean {
  try {
    return files
      .entries()
      .filter(([name]) => name !== PROFILE_FINGERPRINT_FILE)
      .every(([name, content]) => fs.read(path.join(directory, name)).equals(content));
  } catch {
    return false;
  }
}

function installedDir({ packageName }: ToolFace, { profileDir }: RemoveLayerDeps): string {
  return path.join(profileDir, 'node_modules', packageName);
}

/** Log lines about the document tools go through a stricter sanitizer. */
function loggerForLayer({ key }: ToolFace, { logger }: RemoveLayerDeps): BoundedLogger | undefined {
  return key === 'docTools' ? documentToolsLogger(logger, 'profile') : logger;
}

interface PackageContent {
  readonly version: string;
  /** The content of each file by its path in the package. Folders in the path are separated by "/" on all platforms. */
  readonly files: ReadonlyMap<string, Buffer>;
}

/**
 * Reads all files of a package. Returns null if the package has another name, no version, or a file that can't be read.
 */
function readPackage(fs: ProfileAssemblyFs, sourceDir: string, packageName: string): PackageContent | null {
  const version = readPackageVersion(fs, sourceDir, packageName);
  if (version === null) return null;
  const paths = listPackageFiles(fs, sourceDir);
  try {
    return {
      version,
      files: new Map([...paths].map(([relativePath, file]) => [relativePath, fs.read(file)])),
    };
  } catch {
    return null;
  }
}

function readPackageVersion(fs: ProfileAssemblyFs, sourceDir: string, packageName: string): string | null {
  try {
    const manifest: unknown = JSON.parse(readText(fs, path.join(sourceDir, 'package.json')));
    if (!isRecord(manifest) || manifest.name !== packageName) return null;
    return typeof manifest.version === 'string' && manifest.version !== '' ? manifest.version : null;
  } catch {
    return null;
  }
}

/** Returns the full path of each file in the folder, by the file's path in the package. */
function listPackageFiles(fs: ProfileAssemblyFs, directory: string, prefix = ''): Map<string, string> {
  const files = new Map<string, string>();
  for (const name of fs.list(directory)) {
    const relativePath = prefix === '' ? name : `${prefix}/${name}`;
    const file = path.join(directory, name);
    const status = isPackagePath(relativePath) ? fs.status(file) : null;
    if (status === null) continue;
    if (!status.isDirectory()) files.set(relativePath, file);
    else for (const entry of listPackageFiles(fs, file, relativePath)) files.set(...entry);
  }
  return files;
}

/** Returns true if the path stays inside the package's folder on all platforms. */
function isPackagePath(relativePath: string): boolean {
  return (
    relativePath !== '' &&
    !relativePath.includes('\\') &&
    !relativePath.startsWith('/') &&
    !relativePath.split('/').includes('..')
  );
}

function packageFingerprint({ version, files }: PackageContent): string {
  // `sort` without a comparison function gives the same order on every computer.
  const digestLines = [...files.keys()].sort().map((relativePath) => {
    const digest = createHash('sha256').update(files.get(relativePath)!).digest('hex');
    return `${relativePath}=${digest}`;
  });
  return [`version=${version}`, ...digestLines].join('\n');
}

/**
 * Returns the fingerprint of the installed version. Null if nothing is installed or the installation was interrupted.
 */
export function readFingerprintFile(fs: ProfileAssemblyFs, directory: string): string | null {
  try {
    return readText(fs, path.join(directory, PROFILE_FINGERPRINT_FILE));
  } catch {
    return null;
  }
}

export function readText(fs: ProfileAssemblyFs, file: string): string {
  return fs.read(file).toString('utf8');
}
