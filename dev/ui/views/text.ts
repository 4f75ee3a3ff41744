// A text file in an editor. It goes back with the line ends that it came with, and only where it can be written as it
// was read.
import type { FileContent } from '../caseFiles.ts';
import { h } from '../dom.ts';

export type OpenText = ReturnType<typeof openText>;

export function openText(name: string, { bytes, version }: FileContent, mayChange: boolean) {
  const { text, isUtf8 } = decode(bytes);
  const hasWindowsLines = text.includes('\r\n');
  const canChange = mayChange && isUtf8;
  const element = h('textarea', { ariaLabel: name, value: text, readOnly: !canChange, spellcheck: false });
  let savedText = element.value;
  let savedVersion = version;
  return {
    element,
    canChange,
    isChanged: () => element.value !== savedText,
    async save(write: (content: string, expectedVersion: string) => Promise<string>): Promise<void> {
      const { value } = element;
      savedVersion = await write(hasWindowsLines ? value.replaceAll('\n', '\r\n') : value, savedVersion);
      savedText = value;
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
