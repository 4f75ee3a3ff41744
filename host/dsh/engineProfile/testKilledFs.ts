// For tests: the real disk under a process that gets killed.
import path from 'node:path';
import {
  realProfileAssemblyFs as disk,
  PROFILE_FINGERPRINT_FILE,
  type ProfileAssemblyFs,
} from './profileLayer.ts';

class Killed extends Error {}

/** Makes so many changes, leaves the next one half done, and makes no more. */
export function killedAfter(changes: number): ProfileAssemblyFs {
  let left = changes;
  const change = (act: () => void, halfAct = () => {}) => {
    left -= 1;
    if (left >= 0) return act();
    if (left === -1) halfAct();
    throw new Killed();
  };
  return {
    ...disk,
    makeDirectory: (directory) => change(() => disk.makeDirectory(directory)),
    remove: (file) =>
      change(
        () => disk.remove(file),
        () => removeHalf(file),
      ),
    write: (file, content) =>
      change(
        () => disk.write(file, content),
        () => disk.write(file, content.slice(0, content.length / 2)),
      ),
  };
}

/** The order in which a folder is emptied is the platform's; at worst the fingerprint goes last. */
function removeHalf(file: string): void {
  if (!disk.status(file)?.isDirectory()) return;
  for (const name of disk.list(file)) {
    if (name !== PROFILE_FINGERPRINT_FILE) disk.remove(path.join(file, name));
  }
}

export function diesIn(work: () => void): boolean {
  try {
    work();
    return false;
  } catch (error) {
    if (error instanceof Killed) return true;
    throw error;
  }
}
