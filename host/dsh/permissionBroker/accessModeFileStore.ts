// The file that keeps the access settings of the last accounts on this device.
import { isRecord } from '../../../src/services/dsh/text.ts';
import type { DocumentFiles } from '../../common/smallDocument.ts';

const FILE_VERSION = 1;

export interface AccessModeStore {
  /** The stored entries, or null where there are none to be had. */
  read(): unknown;
  write(entries: readonly object[]): boolean;
  /** True when settings were stored but are lost to us, so that nobody can tell what the user had chosen. */
  isUnreadable?(): boolean;
}

export function createAccessModeFileStore({
  filePath,
  existsSync,
  readFileSync,
  writeFileSync,
}: DocumentFiles & { readonly filePath: string }): AccessModeStore {
  function read(): unknown[] | null {
    try {
      const document: unknown = JSON.parse(readFileSync(filePath, 'utf8'));
      return isRecord(document) && Array.isArray(document.entries) ? document.entries : null;
    } catch {
      return null;
    }
  }

  return {
    read,
    isUnreadable: () => existsSync(filePath) && read() === null,
    write(entries) {
      try {
        writeFileSync(filePath, `${JSON.stringify({ version: FILE_VERSION, entries })}\n`);
        return true;
      } catch {
        return false;
      }
    },
  };
}
