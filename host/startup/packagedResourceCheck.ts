// An installed application brings its own runtimes. They go ahead of whatever the machine has, and every key file
// must be the one that was packed.
import path from 'node:path';
import {
  type PackagedResourcePaths,
  packagedPathPrefix,
  readPackagedManifestFile,
  realResourceVerifyDeps,
  verifyPackagedResources,
} from '../packagedResources.ts';
import { StartupError } from './failureReport.ts';

/** The search path with the packaged runtimes ahead of it, those left out that it already names. */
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

/** Throws when the manifest is damaged or a file differs from it. */
export function checkPackagedResources(resources: PackagedResourcePaths): void {
  const manifest = readPackagedManifestFile(resources.manifestPath as string);
  const { ok, failures } = verifyPackagedResources(resources, manifest, realResourceVerifyDeps);
  if (!ok) {
    const lines = failures.join('\n');
    throw new StartupError(`安装包关键资源完整性校验失败（共 ${failures.length} 项）：\n${lines}`);
  }
  console.log('[packaged-resources] integrity check passed');
}
