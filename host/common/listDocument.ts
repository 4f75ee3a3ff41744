// A small document that holds one list, the oldest entry first. Beyond its limit the oldest go.
import { isRecord, parseJson } from '../../src/services/dsh/text.ts';
import type { DocumentFiles } from './smallDocument.ts';

const FILE_VERSION = 1;

interface ListDocumentOptions<Item> extends Omit<DocumentFiles, 'renameSync'> {
  readonly filePath: string;
  /** The name under which the list stands in the document. */
  readonly listKey: string;
  /** What isn't one is left out. */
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
  /** Fails where the disk does: a list that is there but can't be read now must not be written over. */
  function read(): Item[] {
    const document = existsSync(filePath) ? parseJson(readFileSync(filePath, 'utf8')) : null;
    if (!isRecord(document) || document.version !== FILE_VERSION) return [];
    const list = document[listKey];
    return Array.isArray(list) ? list.filter(isItem) : [];
  }

  return {
    /** Empty where it can't be read. */
    list(): Item[] {
      try {
        return read();
      } catch {
        return [];
      }
    },
    /** False, leaving everything as it was, where the disk fails. */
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
