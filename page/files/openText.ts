// The content of an open text file. If the file has Windows line breaks, the text is saved with them. Files that aren't
// in UTF-8 can't be changed.
import type { FileContent } from './caseFiles.ts';
import { hashOf } from './contentHash.ts';

export type OpenText = ReturnType<typeof openText>;

interface SavedText {
  /** Null if another program has changed the file, so that its text isn't known here. */
  readonly text: string | null;
  readonly version: string;
  readonly hash: Promise<string>;
  readonly canChange: boolean;
  readonly hasWindowsLines: boolean;
}

/** Text that the user has written and that isn't saved in its file yet. */
export interface UnsavedText {
  readonly fileId: string;
  readonly name: string;
  /** Missing if the text was stored by an earlier version of the application. */
  readonly path?: string;
  readonly text: string;
  /** The version of the file that the user has edited. */
  readonly version: string;
  /** The text that was saved last, or that was just being saved. The file may contain this text by now. */
  readonly onWay: string | null;
}

export function openText(
  { bytes, version }: FileContent,
  mayChange: boolean,
  unsaved: UnsavedText | null = null,
) {
  const { text, isUtf8 } = decode(bytes);
  // Text fields return all line breaks as \n.
  const textInFile = text.replace(/\r\n?/g, '\n');
  // The file may already contain the unsaved text, if it was saved just before the page closed.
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
  /** What the file will contain when the running save has finished. */
  let textAfterSave = saved.text;
  let isSaving = false;
  /** Text that the user had saved and that another program has overwritten. */
  let overwritten: string | null = null;
  return {
    /** The text on the page, with the user's changes. */
    current: unsaved?.text ?? textInFile,
    canChange,
    /** True if the file can't be changed only because it isn't in UTF-8. */
    isInOldEncoding: mayChange && !isUtf8,
    /** True if there are unsaved changes, or if a save is still running. */
    isChanged(): boolean {
      return this.current !== saved.text || textAfterSave !== saved.text;
    },
    isBeingSaved(): boolean {
      return isSaving && this.current === textAfterSave;
    },
    /** What the file contains, as far as this is known here. */
    savedState: () => saved,
    /**
     * Returns true if the file's new version has the text that was saved last or that is shown on the page. In this
     * case, the page needn't change, and only the version is updated.
     */
    adoptIfSame(file: SavedText): boolean {
      if (file.version === saved.version) return true;
      if (![textAfterSave, this.current].includes(file.text) || file.canChange !== canChange) return false;
      saved = file;
      textAfterSave = file.text;
      return true;
    },
    /** Called when another program has overwritten the saved text. The text on the page now counts as unsaved. */
    markOverwritten(): void {
      overwritten = saved.text;
      saved = { ...saved, text: null };
    },
    /** True if another program has overwritten the text and the user hasn't changed it since. */
    isOverwritten(): boolean {
      return this.current === overwritten;
    },
    unsaved(): Omit<UnsavedText, 'fileId' | 'name' | 'path'> {
      return { text: this.current, version: saved.version, onWay: textAfterSave };
    },
    /** The text on the page, with the line breaks of the file. */
    contentForFile(): string {
      return saved.hasWindowsLines ? this.current.replaceAll('\n', '\r\n') : this.current;
    },
    /** Saves the text. Returns the text that was saved before, and the new one. */
    async save(write: (content: string, expectedVersion: string) => Promise<string>) {
      const { current } = this;
      const content = this.contentForFile();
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

/** Older files may be in UTF-16 or in the Chinese encoding GB 18030. The host can't write these encodings. */
function decode(bytes: Uint8Array<ArrayBuffer>): { text: string; isUtf8: boolean } {
  try {
    return { text: new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes), isUtf8: true };
  } catch {
    const encoding = bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf-16le' : 'gb18030';
    return { text: new TextDecoder(encoding).decode(bytes), isUtf8: false };
  }
}
