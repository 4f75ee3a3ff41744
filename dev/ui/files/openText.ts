// The text of an open file. It goes back with the line ends that it came with, and only where it can be written as it
// was read.
import type { FileContent } from './caseFiles.ts';

export type OpenText = ReturnType<typeof openText>;

export function openText({ bytes, version }: FileContent, mayChange: boolean) {
  const { text, isUtf8 } = decode(bytes);
  const hasWindowsLines = text.includes('\r\n');
  // As editors give it back.
  let savedText = text.replace(/\r\n?/g, '\n');
  let savedVersion = version;
  return {
    /** As it was read, or has been written since. */
    current: savedText,
    canChange: mayChange && isUtf8,
    isChanged(): boolean {
      return this.current !== savedText;
    },
    async save(write: (content: string, expectedVersion: string) => Promise<string>): Promise<void> {
      const { current } = this;
      const content = hasWindowsLines ? current.replaceAll('\n', '\r\n') : current;
      savedVersion = await write(content, savedVersion);
      savedText = current;
    },
  };
}

/** Older Chinese documents are in another encoding, in which the host doesn't write. */
function decode(bytes: Uint8Array<ArrayBuffer>): { text: string; isUtf8: boolean } {
  try {
    return { text: new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes), isUtf8: true };
  } catch {
    return { text: new TextDecoder('gb18030').decode(bytes), isUtf8: false };
  }
}
