// The installed application brings its own Python and Node. This file puts them first in the search path (PATH), and
// checks whether installed files have changed.
import path from 'node:path';
import {
  type PackagedResourcePaths,
  packagedPathPrefix,
  readPackagedManifestFile,
  realResourceVerifyDeps,
  verifyPackagedResources,
} from '../packagedResources.ts';
import { StartupError } from './failureReport.ts';

/**
 * Puts the folders of the packaged Python and Node in front of the search path. Doesn't add folders that the path
 * already contains.
 */
export function extendSearchPath(
  searchPath: string,
  resources: PackagedResourcePaths,
  platform: NodeJS.Platform,
): string {
  const delimiter = platform === 'win32' ? path.win32.delimiter : path.posix.delimiter;
  const currentFolders = searchPath.split(delimiter);
  const missingFolders = (packagedPathPrefix(resources) ?? []).filter(
    (directory) => !currentFolders.includes(directory),
  );
  return missingFolders.map((directory) => directory + delimiter).join('') + searchPath;
}

/** Throws if the manifest can't be read, or if a file in it is missing or has changed. */
export function checkPackagedResources(resources: PackagedResourcePaths): void {
  const manifest = readPackagedManifestFile(resources.manifestPath as string);
  const { ok, failures } = verifyPackagedResources(resources, manifest, realResourceVerifyDeps);
  if (!ok) {
    const lines = failures.join('\n');
    throw new StartupError(`安装包关键资源完整性校验失败（共 ${failures.length} 项）：\n${lines}`);
  }
  console.log('[packaged-resources] integrity check passed');
}
