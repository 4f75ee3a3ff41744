// For tests: file functions that behave as if the process were killed in the middle of its work.
import path from 'node:path';
import {
  realProfileAssemblyFs as disk,
  PROFILE_FINGERPRINT_FILE,
  type ProfileAssemblyFs,
} from './profileLayer.ts';

class Killed extends Error {}

/**
 * Returns file functions that make the given number of changes on the disk. The next change is only half made and
 * throws, and all later changes throw without doing anything.
 */
export function createFsKilledAfter(changes: number): ProfileAssemblyFs {
  let changesLeft = changes;
  const runChange = (makeChange: () => void, makeHalfChange = () => {}) => {
    changesLeft -= 1;
    if (changesLeft >= 0) return makeChange();
    if (changesLeft === -1) makeHalfChange();
    throw new Killed();
  };
  return {
    ...disk,
    makeDirectory: (directory) => runChange(() => disk.makeDirectory(directory)),
    remove: (file) =>
      runChange(
        () => disk.remove(file),
        () => removeAllButFingerprint(file),
      ),
    write: (file, content) =>
      runChange(
        () => disk.write(file, content),
        () => disk.write(file, content.slice(0, content.length / 2)),
      ),
  };
}

/**
 * Deletes everything in the folder except the fingerprint file. This is the worst case: the remaining fingerprint could
 * make the folder look complete.
 */
function removeAllButFingerprint(file: string): void {
  if (!disk.status(file)?.isDirectory()) return;
  for (const name of disk.list(file)) {
    if (name !== PROFILE_FINGERPRINT_FILE) disk.remove(path.join(file, name));
  }
}

export function isKilledDuring(work: () => void): boolean {
  try {
    work();
    return false;
  } catch (error) {
    if (error instanceof Killed) return true;
    throw error;
  }
}
