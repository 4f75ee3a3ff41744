// Corrects the types of folder entries that Windows reports wrongly.
import { type Dirent, lstatSync } from 'node:fs';
import path from 'node:path';

export type FolderEntry = Pick<Dirent, 'name' | 'isFile' | 'isDirectory' | 'isSymbolicLink'>;

/**
 * Returns the entry with its real type. On Windows, a folder listing shows the files and folders of OneDrive and of
 * some file servers as links. Only lstat distinguishes them from real links.
 */
export function fixEntryType(folder: string, entry: FolderEntry): FolderEntry {
  if (!entry.isSymbolicLink()) return entry;
  try {
    return Object.assign(lstatSync(path.join(folder, entry.name)), { name: entry.name });
  } catch {
    return entry;
  }
}
