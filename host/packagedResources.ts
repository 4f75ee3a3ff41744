// Finds the files that come with the installed application, such as Python, Node and the engine, and compares them with
// the manifest's checksums. In a development run, their paths are null.
import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from './common/errorText.ts';

export const PACKAGED_RESOURCE_LAYOUT = Object.freeze({
  dshRoot: 'dsh',
  pythonRoot: 'python',
  pythonBin: 'python/bin/python3',
  backendSrc: 'morvelin-backend/src',
  dshToolsRoot: 'dsh-tools',
  nodeBin: 'node/bin/node',
  notices: 'THIRD_PARTY_NOTICES.md',
  manifest: 'manifest.sha256',
});
const WINDOWS_LAYOUT = {
  ...PACKAGED_RESOURCE_LAYOUT,
  pythonBin: 'python/python.exe',
  nodeBin: 'node/bin/node.exe',
};

const DSH_RUNTIME_EXE_BASENAME = 'dsh-runtime';

/** The engine's file name if it is packaged as a single program. */
export function dshRuntimeExeFilename(platform: NodeJS.Platform = process.platform): string {
  return platform === 'win32' ? `${DSH_RUNTIME_EXE_BASENAME}.exe` : DSH_RUNTIME_EXE_BASENAME;
}

export interface PackagedResourcePaths {
  readonly resourcesPath: string | null;
  readonly dshRoot: string | null;
  readonly pythonBin: string | null;
  readonly backendSrc: string | null;
  readonly dshToolsRoot: string | null;
  readonly nodeBin: string | null;
  readonly noticesPath: string | null;
  readonly manifestPath: string | null;
}

export function resolvePackagedResourcePaths(
  resourcesPath: string | null,
  platform: NodeJS.Platform = process.platform,
): PackagedResourcePaths {
  const layout = platform === 'win32' ? WINDOWS_LAYOUT : PACKAGED_RESOURCE_LAYOUT;
  const locate = (relativePath: string) => (resourcesPath ? join(resourcesPath, relativePath) : null);
  return {
    resourcesPath: resourcesPath || null,
    dshRoot: locate(layout.dshRoot),
    pythonBin: locate(layout.pythonBin),
    backendSrc: locate(layout.backendSrc),
    dshToolsRoot: locate(layout.dshToolsRoot),
    nodeBin: locate(layout.nodeBin),
    noticesPath: locate(layout.notices),
    manifestPath: locate(layout.manifest),
  };
}

/** Returns the folders to put first in the search path (PATH), even if they don't exist. Null in a development run. */
export function packagedPathPrefix(paths: PackagedResourcePaths): string[] | null {
  const { resourcesPath } = paths;
  if (resourcesPath === null) return null;
  const directories =
    process.platform === 'win32' ? ['node/bin', 'python', 'python/Scripts'] : ['node/bin', 'python/bin'];
  return directories.map((directory) => join(resourcesPath, directory));
}

export interface ToolsSourceInput {
  /**
   * The value of the tool's environment variable. If it is set, it is the folder to use instead of the packaged one.
   */
  readonly envValue?: string | undefined;
  readonly paths: PackagedResourcePaths;
  readonly devAppRoot: string;
}

export function resolveToolsSourceDir(toolDirName: string, input: ToolsSourceInput): string {
  const toolsRoot = input.paths.dshToolsRoot ?? join(input.devAppRoot, 'dsh-tools');
  return input.envValue?.trim() || join(toolsRoot, toolDirName);
}

export interface PackagedWorkerPaths {
  readonly pythonBin: string;
  /** The folder from which Python loads the worker's modules. */
  readonly pythonPath: string;
  readonly dshRoot: string;
}

export function resolvePackagedWorkerLaunch(paths: PackagedResourcePaths): PackagedWorkerPaths | null {
  const { pythonBin, backendSrc, dshRoot } = paths;
  if (pythonBin === null || backendSrc === null || dshRoot === null) return null;
  return { pythonBin, pythonPath: backendSrc, dshRoot };
}

export interface ResourceManifestEntry {
  readonly sha256: string;
  readonly relativePath: string;
}

/** Throws at the first line that is neither an entry nor a comment nor empty. */
export function parseResourceManifest(content: string): ResourceManifestEntry[] {
  const entries: ResourceManifestEntry[] = [];
  for (const line of content.split('\n')) {
    const text = line.trim();
    if (text === '' || text.startsWith('#')) continue;
    const entry = /^([0-9a-f]{64})\s+\*?(.+)$/.exec(text);
    if (entry === null) throw new Error(`invalid manifest line: ${line.slice(0, 80)}`);
    entries.push({ sha256: entry[1], relativePath: entry[2] });
  }
  return entries;
}

export function readPackagedManifestFile(manifestPath: string): ResourceManifestEntry[] {
  return parseResourceManifest(readFileSync(manifestPath, 'utf8'));
}

export interface ResourceVerifyDeps {
  existsSync(path: string): boolean;
  readFile(path: string): Uint8Array;
}

export const realResourceVerifyDeps: ResourceVerifyDeps = {
  existsSync,
  readFile: (path) => readFileSync(path),
};

export interface ResourceVerifyResult {
  readonly ok: boolean;
  /** One line for each file that fails, in the manifest's order. In a development run, one line that says so. */
  readonly failures: readonly string[];
}

export function verifyPackagedResources(
  paths: PackagedResourcePaths,
  entries: readonly ResourceManifestEntry[],
  deps: ResourceVerifyDeps,
): ResourceVerifyResult {
  const { resourcesPath } = paths;
  if (resourcesPath === null) {
    return { ok: false, failures: ['resource verify requires packaged resourcesPath (dev form)'] };
  }
  const failures = entries
    .map((entry) => findFailure(resourcesPath, entry, deps))
    .filter((failure) => failure !== null);
  return { ok: failures.length === 0, failures };
}

function findFailure(
  resourcesPath: string,
  { sha256, relativePath }: ResourceManifestEntry,
  deps: ResourceVerifyDeps,
): string | null {
  const filePath = join(resourcesPath, relativePath);
  if (!deps.existsSync(filePath)) return `missing: ${relativePath}`;
  try {
    const digest = createHash('sha256').update(deps.readFile(filePath)).digest('hex');
    return digest === sha256 ? null : `hash-mismatch: ${relativePath}`;
  } catch (error) {
    return `unreadable: ${relativePath} (${errorText(error)})`;
  }
}
