// Finds the folder with the page's files. Where it lies depends on how the application was packed: files may stay
// inside the archive, be unpacked beside it, or lie in the development tree.
import path from 'node:path';
import { isFile } from '../staticPath.ts';

const ARCHIVE = 'app.asar';
const UNPACKED_ARCHIVE = 'app.asar.unpacked';

/** The first of the usual places that holds an index page, else the first of them. */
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

/** Where a path inside the archive lies when the packaging left it outside; null for any other path. */
function unpackedPathOf(filePath: string): string | null {
  const segments = filePath.split(path.sep);
  const archiveIndex = segments.lastIndexOf(ARCHIVE);
  if (archiveIndex < 0) return null;
  return segments.with(archiveIndex, UNPACKED_ARCHIVE).join(path.sep);
}
