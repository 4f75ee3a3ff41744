// The host's plug-in packages in the engine's profile: each is copied there as a whole, kept current by a
// fingerprint of its files, and named in the engine's profile patch by a row of its own. The fingerprint file is
// deleted first and written last, so a copy that was cut short never counts as current. One that lost a file later
// doesn't either: the engine starts with all of its plug-ins or not at all.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { isRecord } from '../../../src/services/dsh/text.ts';
import { removeTree } from '../../common/removal.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { documentToolsLogger } from '../documentWorker/logger.ts';
import { type ToolFace, type ToolFaceKey, toolFace } from '../tools/toolFaces.ts';

/** Beside what the host copies or generates for the engine: the fingerprint of what it was made from. */
export const PROFILE_FINGERPRINT_FILE = '.morvelin-fingerprint';

/** The file work of profile layers and presets. */
export interface ProfileAssemblyFs {
  exists(file: string): boolean;
  /** Null where the entry can't be examined; links are followed. */
  status(file: string): { isDirectory(): boolean } | null;
  list(directory: string): string[];
  read(file: string): Buffer;
  write(file: string, content: string | Uint8Array): void;
  /** Creates missing parents too; an existing directory is no error. */
  makeDirectory(directory: string): void;
  /** Removes the entry with all below it; a missing one is no error. */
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
/** The lines that a layer or preset contributes to the profile patch document, without a final line feed. */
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
    // Windows holds on to files in use; the new ones are written over what is left.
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

/** The layer of one package, under the names by which its own module exports it. */
export function profileLayer(key: ToolFaceKey) {
  const face = toolFace(key);
  return {
    packageName: face.packageName,
    rowId: face.rowId,
    fingerprintFile: PROFILE_FINGERPRINT_FILE,
    ensure: (deps: EnsureLayerDeps) => ensureProfileLayer(face, deps),
    remove: (deps: RemoveLayerDeps) => removeProfileLayer(face, deps),
    patchRow: () => profileLayerPatchRow(face),
    /** Null where the folder holds no usable package of this name. */
    computeFingerprint(fs: ProfileAssemblyFs, sourceDir: string): string | null {
      const source = readPackage(fs, sourceDir, face.packageName);
      return source && packageFingerprint(source);
    },
  };
}

/**
 * Virus checkers take files away, and a power cut empties what was just written. A fingerprint among the files gave way
 * to the folder's own.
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

/** What concerns the document tools is logged through their own, stricter sanitizer. */
function loggerForLayer({ key }: ToolFace, { logger }: RemoveLayerDeps): BoundedLogger | undefined {
  return key === 'docTools' ? documentToolsLogger(logger, 'profile') : logger;
}

interface PackageContent {
  readonly version: string;
  /** Contents by path below the package's folder, with "/" between its parts on every platform. */
  readonly files: ReadonlyMap<string, Buffer>;
}

/** Reads the package whole. Null where it has another name, no version, or a file that can't be read. */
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

/** Every file below the folder, by its path relative to the package. */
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

/** Whether the path names a place below the package's folder on every platform. */
function isPackagePath(relativePath: string): boolean {
  return (
    relativePath !== '' &&
    !relativePath.includes('\\') &&
    !relativePath.startsWith('/') &&
    !relativePath.split('/').includes('..')
  );
}

function packageFingerprint({ version, files }: PackageContent): string {
  // The default order compares UTF-16 code units, so it is the same on every machine.
  const lines = [...files.keys()].sort().map((relativePath) => {
    const digest = createHash('sha256').update(files.get(relativePath)!).digest('hex');
    return `${relativePath}=${digest}`;
  });
  return [`version=${version}`, ...lines].join('\n');
}

/** What the folder was last made from; null where a write was cut short, or there was none. */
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
