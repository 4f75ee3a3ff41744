// The text of an open file. It goes back with the line ends that it came with, and only where it can be written as it
// was read.
import type { FileContent } from './caseFiles.ts';

export type OpenText = ReturnType<typeof openText>;

interface SavedText {
  readonly text: string;
  readonly version: string;
  readonly canChange: boolean;
}

/** What was written, and isn't in its file. */
export interface UnsavedText {
  readonly fileId: string;
  readonly name: string;
  /** Null where all of it is saved. */
  readonly text: string | null;
  /** Of the file into which it was written. */
  readonly version: string;
  /** An earlier state of it, which was being saved: the file may hold that by now. */
  readonly onWay?: string;
  /** What was written before, and stands nowhere else since another program has written over it. */
  readonly overwritten?: string;
}

export function openText(
  { bytes, version }: FileContent,
  mayChange: boolean,
  found: UnsavedText | null = null,
) {
  const { text, isUtf8 } = decode(bytes);
  const hasWindowsLines = text.includes('\r\n');
  // As editors give it back.
  let savedText = text.replace(/\r\n?/g, '\n');
  // It may have reached the file in the last moment.
  const unsaved = (found?.text ?? savedText) === savedText ? null : found;
  let savedVersion = unsaved && unsaved.onWay !== savedText ? unsaved.version : version;
  let onWay: string | undefined;
  const canChange = mayChange && isUtf8;
  return {
    /** As it was read, or has been written since. */
    current: unsaved?.text ?? savedText,
    canChange,
    /** Could be changed if it were in the encoding in which the host writes. */
    isInOldEncoding: mayChange && !isUtf8,
    /** Somebody else has changed the file since the text was written. */
    isOutdated: savedVersion !== version,
    isChanged(): boolean {
      return this.current !== savedText;
    },
    /** What the file holds, so far as that is known here. */
    saved: (): SavedText => ({ text: savedText, version: savedVersion, canChange }),
    /** Whether the file still holds what was read or saved here. It may have got another time, which is taken over. */
    isStillIn(file: SavedText): boolean {
      if (file.version === savedVersion) return true;
      // What an outdated text was written into isn't known any more.
      if (this.isOutdated || file.text !== savedText || file.canChange !== canChange) return false;
      savedVersion = file.version;
      return true;
    },
    unsaved(): Omit<UnsavedText, 'fileId' | 'name'> {
      return { text: this.isChanged() ? this.current : null, version: savedVersion, onWay };
    },
    async save(write: (content: string, expectedVersion: string) => Promise<string>): Promise<void> {
      const { current } = this;
      const content = hasWindowsLines ? current.replaceAll('\n', '\r\n') : current;
      onWay = current;
      try {
        savedVersion = await write(content, savedVersion);
        savedText = current;
      } finally {
        onWay = undefined;
      }
    },
  };
}

/** Older documents are in other encodings, in which the host doesn't write: two bytes a sign with a mark, or Chinese. */
function decode(bytes: Uint8Array<ArrayBuffer>): { text: string; isUtf8: boolean } {
  try {
    return { text: new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes), isUtf8: true };
  } catch {
    const encoding = bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf-16le' : 'gb18030';
    return { text: new TextDecoder(encoding).decode(bytes), isUtf8: false };
  }
}
