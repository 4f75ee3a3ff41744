// The text of an open file. It goes back with the line ends that it came with, and only where it can be written as it
// was read.
import type { FileContent, FileVersion } from './caseFiles.ts';
import { linesOnlyIn } from './lines.ts';

export type OpenText = ReturnType<typeof openText>;

/** What a file holds. */
interface TextAsRead {
  readonly read: string;
  readonly readVersion: string;
  readonly canChange: boolean;
  readonly hasWindowsLines: boolean;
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
  readonly overwritten?: readonly OverwrittenText[];
}

/** Another program has written over it. */
export interface OverwrittenText {
  readonly text: string;
  /** Those that were written here and stand nowhere else. */
  readonly lines: readonly string[];
}

/** Another program may have brought the lines back, or first have emptied the file that it was writing. */
export const stillMissingIn = (text: string, overwritten: readonly OverwrittenText[]) =>
  overwritten.filter(({ lines }) => linesOnlyIn(lines.join('\n'), [text]).size > 0);

export function openText(
  { bytes, version }: FileContent,
  mayChange: boolean,
  found: UnsavedText | null = null,
) {
  const { text, isUtf8 } = decode(bytes);
  // As editors give it back.
  const read = text.replace(/\r\n?/g, '\n');
  let savedText = read;
  let savedVersion = version;
  const left = found?.text ?? read;
  // What was being saved may have reached the file in the last moment.
  const isOutdated = left !== read && found?.onWay !== read && found?.version !== version;
  const outdated = isOutdated ? [{ text: left, lines: [...linesOnlyIn(left, [read])] }] : [];
  /** By the last save. */
  let replaced = { text: savedText, version: savedVersion };
  let onWay: string | undefined;
  return {
    /** Before anything was written here. */
    read,
    readVersion: version,
    /** As it was read, or has been written since. */
    current: isOutdated ? read : left,
    /** Settles with the word that an input method is putting together there. */
    wordComposed: null as Promise<void> | null,
    canChange: mayChange && isUtf8,
    hasWindowsLines: text.includes('\r\n'),
    /** Could be changed if it were in the encoding in which the host writes. */
    isInOldEncoding: mayChange && !isUtf8,
    /** Before it was opened. */
    overwritten: stillMissingIn(read, [...(found?.overwritten ?? []), ...outdated]),
    isChanged(): boolean {
      return this.current !== savedText;
    },
    /**
     * Whether the file still holds what was read or saved here. It may have got another time, or other line ends, which are
     * taken over.
     */
    isStillIn(file: TextAsRead): boolean {
      if (file.readVersion === savedVersion) return true;
      if (file.read !== savedText || file.canChange !== this.canChange) return false;
      savedVersion = file.readVersion;
      this.hasWindowsLines = file.hasWindowsLines;
      return true;
    },
    /** The states of it that are among the file's earlier versions, so far as they are known here. */
    statesIn: (versions: readonly FileVersion[]): string[] =>
      [replaced, { text: savedText, version: savedVersion }]
        .filter((state) => versions.some(({ version }) => version === state.version))
        .map((state) => state.text),
    unsaved(): Omit<UnsavedText, 'fileId' | 'name'> {
      return { text: this.isChanged() ? this.current : null, version: savedVersion, onWay };
    },
    async save(write: (content: string, expectedVersion: string) => Promise<string>): Promise<void> {
      const { current } = this;
      const content = this.hasWindowsLines ? current.replaceAll('\n', '\r\n') : current;
      onWay = current;
      try {
        const version = await write(content, savedVersion);
        replaced = { text: savedText, version: savedVersion };
        savedVersion = version;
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
