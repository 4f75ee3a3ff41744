// Whether a folder is there, asked without holding up the host: a file server that has gone may take half a minute to
// be missed.
import { access } from 'node:fs/promises';
import path from 'node:path';

/**
 * Each look takes one of the few threads that serve the whole network. So all who ask for one folder share one, and the
 * folders of one disk, which may be a file server's, are looked at one after another.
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

/** Only Windows tells it by the path; elsewhere disks appear two folders deep, such as in /Volumes. */
function diskOf(folder: string): string {
  return process.platform === 'win32' ? path.parse(folder).root : folder.split('/', 3).join('/');
}
