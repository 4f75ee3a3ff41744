// Stores the access settings of the accounts on this device in a file. A file that can't be read isn't overwritten but
// renamed. The renamed file then shows that settings were lost.
import { isRecord } from '#shared/simpleValues.ts';
import type { DocumentFiles } from '../../common/smallDocument.ts';

const FILE_VERSION = 1;

export interface AccessModeStore {
  /** Returns the stored entries, or null if the file is missing or damaged. */
  read(): unknown;
  write(entries: readonly object[]): boolean;
  /** True if the file was damaged. Its settings are lost, so nobody knows what the users had chosen. */
  hasLostSettings?(): boolean;
}

export function createAccessModeFileStore({
  filePath,
  existsSync,
  readFileSync,
  writeFileSync,
  renameSync = (from, to) => writeFileSync(to, readFileSync(from, 'utf8')),
}: Omit<DocumentFiles, 'renameSync'> &
  Partial<DocumentFiles> & { readonly filePath: string }): AccessModeStore {
  const damagedPath = `${filePath}.damaged`;
  let isDamaged = false;

  function readFile(): unknown[] | null {
    try {
      const document: unknown = JSON.parse(readFileSync(filePath, 'utf8'));
      return isRecord(document) && Array.isArray(document.entries) ? document.entries : null;
    } catch {
      return null;
    }
  }

  return {
    read() {
      const entries = readFile();
      isDamaged = entries === null && existsSync(filePath);
      return entries;
    },
    hasLostSettings: () => isDamaged || existsSync(damagedPath),
    write(entries) {
      try {
        if (isDamaged && existsSync(filePath)) renameSync(filePath, damagedPath);
        isDamaged = false;
        writeFileSync(filePath, `${JSON.stringify({ version: FILE_VERSION, entries })}\n`);
        return true;
      } catch {
        return false;
      }
    },
  };
}
