// Finds the folder with the page's files. It may be inside the application's archive, unpacked next to the archive, or
// in the development tree.
import path from 'node:path';
import { isFile } from '../staticPath.ts';

const ARCHIVE = 'app.asar';
const UNPACKED_ARCHIVE = 'app.asar.unpacked';

/**
 * Returns the first of the possible folders that contains an index page. If none does, returns the first possible
 * folder.
 */
export function resolveRendererDistDir(scriptDir: string, resourcesPath: string): string {
  const developmentDist = path.join(scriptDir, '..', '..', 'dist');
  const inResources = (...segments: string[]) =>
    resourcesPath ? path.join(resourcesPath, ...segments) : null;
  const candidates = [
    inResources(UNPACKED_ARCHIVE, 'dist'),
    unpackedPathOf(developmentDist),
    inResources(ARCHIVE, 'dist'),
    developmentDist,
    inResources('dist'),
  ].filter((candidate) => candidate !== null);
  return candidates.find((candidate) => isFile(path.join(candidate, 'index.html'))) ?? candidates[0];
}

/** Returns the path that a file of the archive has if it was unpacked. Null if `filePath` isn't inside the archive. */
function unpackedPathOf(filePath: string): string | null {
  const segments = filePath.split(path.sep);
  const archiveIndex = segments.lastIndexOf(ARCHIVE);
  if (archiveIndex < 0) return null;
  return segments.with(archiveIndex, UNPACKED_ARCHIVE).join(path.sep);
}
