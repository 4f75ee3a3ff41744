// The text of an open file. It goes back with the line ends that it came with, and only where it can be written as it
// was read.
import type { FileContent } from './caseFiles.ts';
import { hashOf } from './contentHash.ts';

export type OpenText = ReturnType<typeof openText>;

interface SavedText {
  /** Null where another program has changed the file since. */
  readonly text: string | null;
  readonly version: string;
  readonly hash: Promise<string>;
  readonly canChange: boolean;
  readonly hasWindowsLines: boolean;
}

/** What was written, and isn't in its file. */
export interface UnsavedText {
  readonly fileId: string;
  readonly name: string;
  /** Former versions haven't kept it. */
  readonly path?: string;
  readonly text: string;
  /** Of the file into which it was written. */
  readonly version: string;
  /** An earlier state of it, which was saved last, or was being saved: the file may hold that by now. */
  readonly onWay: string | null;
}

export function openText(
  { bytes, version }: FileContent,
  mayChange: boolean,
  unsaved: UnsavedText | null = null,
) {
  const { text, isUtf8 } = decode(bytes);
  // As editors give it back.
  const textInFile = text.replace(/\r\n?/g, '\n');
  // What was written may have reached the file in the last moment.
  const isKnown =
    !unsaved || unsaved.version === version || [unsaved.text, unsaved.onWay].includes(textInFile);
  const canChange = mayChange && isUtf8;
  let saved: SavedText = {
    text: isKnown ? textInFile : null,
    version: isKnown ? version : unsaved.version,
    hash: hashOf(bytes),
    canChange,
    hasWindowsLines: text.includes('\r\n'),
  };
  /** What the file holds once a save that is under way is done. */
  let textAfterSave = saved.text;
  let isSaving = false;
  /** What was saved, and others have written over. */
  let overwritten: string | null = null;
  return {
    /** As it was read, or has been written since. */
    current: unsaved?.text ?? textInFile,
    canChange,
    /** Could be changed if it were in the encoding in which the host writes. */
    isInOldEncoding: mayChange && !isUtf8,
    /** Also where the file is about to get another text. */
    isChanged(): boolean {
      return this.current !== saved.text || textAfterSave !== saved.text;
    },
    isBeingSaved(): boolean {
      return isSaving && this.current === textAfterSave;
    },
    /** What the file holds, so far as that is known here. */
    savedState: () => saved,
    /** Whether the file holds what was or is being saved, or stands here. Its new time and line ends are taken over. */
    adoptIfSame(file: SavedText): boolean {
      if (file.version === saved.version) return true;
      if (![textAfterSave, this.current].includes(file.text) || file.canChange !== canChange) return false;
      saved = file;
      textAfterSave = file.text;
      return true;
    },
    /** From then on what stands here is in no file. */
    markOverwritten(): void {
      overwritten = saved.text;
      saved = { ...saved, text: null };
    },
    /** False once somebody has written on. */
    isOverwritten(): boolean {
      return this.current === overwritten;
    },
    unsaved(): Omit<UnsavedText, 'fileId' | 'name' | 'path'> {
      return { text: this.current, version: saved.version, onWay: textAfterSave };
    },
    /** Gives what was saved before, and what is now. */
    async save(write: (content: string, expectedVersion: string) => Promise<string>) {
      const { current } = this;
      const content = saved.hasWindowsLines ? current.replaceAll('\n', '\r\n') : current;
      const before = saved.text ?? textInFile;
      textAfterSave = current;
      isSaving = true;
      try {
        const version = await write(content, saved.version);
        saved = { ...saved, text: current, version, hash: hashOf(new TextEncoder().encode(content)) };
        return { before, saved: current };
      } finally {
        isSaving = false;
        textAfterSave = saved.text;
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
