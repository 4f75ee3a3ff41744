// Whether a folder is there, asked without holding up the host: a file server that has gone may take half a minute to be
// missed.
import { access } from 'node:fs/promises';

/** Each look takes one of the few threads that serve the whole network, so all who ask for one folder share one. */
export function createFolderLooks(): (folder: string) => Promise<boolean> {
  const looks = new Map<string, Promise<boolean>>();
  return (folder) => {
    const known = looks.get(folder);
    if (known) return known;
    const look = access(folder)
      .then(
        () => true,
        () => false,
      )
      .finally(() => looks.delete(folder));
    looks.set(folder, look);
    return look;
  };
}
