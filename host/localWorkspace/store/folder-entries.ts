// What a folder's list says of its entries, made good where it is wrong.
import { type Dirent, lstatSync } from 'node:fs';
import path from 'node:path';

export type FolderEntry = Pick<Dirent, 'name' | 'isFile' | 'isDirectory' | 'isSymbolicLink'>;

/**
 * The entry as what it is. On Windows, folders list as links whatever OneDrive or a file server keeps in a form of its
 * own; only the entry itself tells the two apart.
 */
export function fixEntryType(folder: string, entry: FolderEntry): FolderEntry {
  if (!entry.isSymbolicLink()) return entry;
  try {
    return Object.assign(lstatSync(path.join(folder, entry.name)), { name: entry.name });
  } catch {
    return entry;
  }
}
