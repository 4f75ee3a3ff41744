// Checks whether a folder exists, without blocking the host. If a file server is down, this may take half a minute.
import { access } from 'node:fs/promises';
import path from 'node:path';

/**
 * Returns a function that checks whether a folder exists. Each check occupies one of the few threads that Node has for
 * files. So calls for the same folder share a check, and folders on the same disk are checked one after another.
 */
export function createFolderCheck(): (folder: string) => Promise<boolean> {
  const runningChecks = new Map<string, Promise<boolean>>();
  const lastCheckByDisk = new Map<string, Promise<boolean>>();
  return (folder) => {
    const runningCheck = runningChecks.get(folder);
    if (runningCheck) return runningCheck;
    const disk = diskOf(folder);
    const check = Promise.resolve(lastCheckByDisk.get(disk))
      .then(() => access(folder))
      .then(
        () => true,
        () => false,
      )
      .finally(() => {
        runningChecks.delete(folder);
        if (lastCheckByDisk.get(disk) === check) lastCheckByDisk.delete(disk);
      });
    runningChecks.set(folder, check);
    lastCheckByDisk.set(disk, check);
    return check;
  };
}

/** Returns the path of the disk: the drive on Windows, elsewhere the first two folders, such as /Volumes/USB. */
function diskOf(folder: string): string {
  return process.platform === 'win32' ? path.parse(folder).root : folder.split('/', 3).join('/');
}
