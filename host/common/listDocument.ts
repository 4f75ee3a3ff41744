// Stores a list in a small JSON file, the oldest entry first. If the list gets too long, the oldest entries are
// removed.
import { isRecord, parseJson } from '#shared/simpleValues.ts';
import type { DocumentFiles } from './smallDocument.ts';

const FILE_VERSION = 1;

interface ListDocumentOptions<Item> extends Omit<DocumentFiles, 'renameSync'> {
  readonly filePath: string;
  /** The name of the list in the JSON file. */
  readonly listKey: string;
  /** Stored entries that fail this check are ignored. */
  isItem(value: unknown): value is Item;
  readonly maxItems: number;
}

export function createListDocument<Item>({
  filePath,
  listKey,
  isItem,
  maxItems,
  existsSync,
  readFileSync,
  writeFileSync,
}: ListDocumentOptions<Item>) {
  /**
   * Throws if the file exists but can't be read. If this function returned an empty list, `change` would overwrite the
   * stored list.
   */
  function read(): Item[] {
    const document = existsSync(filePath) ? parseJson(readFileSync(filePath, 'utf8')) : null;
    if (!isRecord(document) || document.version !== FILE_VERSION) return [];
    const list = document[listKey];
    return Array.isArray(list) ? list.filter(isItem) : [];
  }

  return {
    /** Returns an empty list if the file can't be read. */
    list(): Item[] {
      try {
        return read();
      } catch {
        return [];
      }
    },
    /**
     * Saves the list that `changeItems` returns. If the file can't be read or written, returns false, and the stored
     * list stays as it was.
     */
    change(changeItems: (items: readonly Item[]) => readonly Item[]): boolean {
      try {
        const document = { version: FILE_VERSION, [listKey]: changeItems(read()).slice(-maxItems) };
        writeFileSync(filePath, `${JSON.stringify(document)}\n`);
        return true;
      } catch {
        return false;
      }
    },
  };
}
