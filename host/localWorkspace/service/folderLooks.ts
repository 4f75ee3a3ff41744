// Whether a folder is there, asked without holding up the host: a file server that has gone may take half a minute to
// be missed.
import { access } from 'node:fs/promises';
import path from 'node:path';

/**
 * Each look takes one of the few threads that serve the whole network. So all who ask for one folder share one, and the
 * folders of one disk, which may be a file server's, are looked at one after another.
 */
export function createFolderLooks(): (folder: string) => Promise<boolean> {
  const looks = new Map<string, Promise<boolean>>();
  const lastOnDisk = new Map<string, Promise<boolean>>();
  return (folder) => {
    const known = looks.get(folder);
    if (known) return known;
    const disk = diskOf(folder);
    const look = Promise.resolve(lastOnDisk.get(disk))
      .then(() => access(folder))
      .then(
        () => true,
        () => false,
      )
      .finally(() => {
        looks.delete(folder);
        if (lastOnDisk.get(disk) === look) lastOnDisk.delete(disk);
      });
    looks.set(folder, look);
    lastOnDisk.set(disk, look);
    return look;
  };
}

/** Only Windows tells it by the path; elsewhere disks appear two folders deep, such as in /Volumes. */
function diskOf(folder: string): string {
  return process.platform === 'win32' ? path.parse(folder).root : folder.split('/', 3).join('/');
}
