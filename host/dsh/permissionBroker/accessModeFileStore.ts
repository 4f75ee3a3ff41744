// The file that keeps the access settings of the last accounts on this device. One that cannot be read is never
// written over: it stays under another name, as the sign that accounts may have had settings which nobody knows.
import { isRecord } from '../../../src/services/dsh/text.ts';
import type { DocumentFiles } from '../../common/smallDocument.ts';

const FILE_VERSION = 1;

export interface AccessModeStore {
  /** The stored entries, or null where there are none to be had. */
  read(): unknown;
  write(entries: readonly object[]): boolean;
  /** True when settings were stored but are lost to us, so that nobody can tell what the users had chosen. */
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
