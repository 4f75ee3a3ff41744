// If the user selects everything while reading a PDF file, only this file is selected. Copying then copies the
// text of all its pages, even of those that aren't drawn.
import { useEffect } from 'preact/hooks';
import { attempt, notify } from '../../common/notices.ts';
import { contentBox, currentDocument } from '../../files/openDocument.ts';

/** The last copy event. If the user copies something else while a file's text is being read, that text is dropped. */
let lastCopyEvent: Event | null = null;
const rememberCopy = (event: Event) => {
  lastCopyEvent = event;
};
addEventListener('copy', rememberCopy, true);
addEventListener('cut', rememberCopy, true);

export function useWholeFileCopying(readText: () => Promise<string>): void {
  useEffect(() => {
    let text: string | null = null;
    const select = async (event: Event) => {
      if (!isSelectAllOfFile(event)) return;
      event.preventDefault();
      getSelection()!.selectAllChildren(contentBox.current!);
      // Start to read the text now, so that it is usually ready when the user copies it.
      text = await readText().catch(() => null);
    };
    const copy = (event: ClipboardEvent) => {
      if (!isWholeFileSelected(getSelection()!)) return;
      event.preventDefault();
      event.stopPropagation();
      // If the text isn't ready yet, empty the clipboard, so that the user doesn't paste something else by mistake.
      event.clipboardData!.setData('text/plain', text ?? '');
      const { name } = currentDocument.value!.file();
      if (text === null) void attempt(() => copyWhenRead(name, readText(), event));
      else notifyCopied(name, text);
    };
    const listening = new AbortController();
    document.addEventListener('selectstart', select, listening);
    // Listen to the whole document. If no page contains text, the event's target is somewhere else in the window.
    document.addEventListener('copy', copy, { signal: listening.signal, capture: true });
    return () => listening.abort();
  }, [readText]);
}

export const isWholeFileSelected = ({ anchorNode, focusNode }: Selection): boolean =>
  anchorNode === contentBox.current && focusNode === anchorNode;

/** True if the user wants to select the open file, and not a turn, the settings or a text field. */
function isSelectAllOfFile({ target }: Event): boolean {
  // The target is `body` only if everything is being selected, and not just the text of a field.
  if (target !== document.body || !contentBox.current!.checkVisibility({ visibilityProperty: true }))
    return false;
  const { activeElement, body } = document;
  const element = activeElement === body ? getSelection()!.anchorNode?.parentElement : activeElement;
  return !element?.closest('article, dialog');
}

async function copyWhenRead(name: string, reading: Promise<string>, copyEvent: Event): Promise<void> {
  notify('正在复制全文…');
  const text = reading.then((read) => (copyEvent === lastCopyEvent ? read : Promise.reject()));
  try {
    // Call this before the text is ready: the browser allows it only while the window has the focus.
    await navigator.clipboard.write([new ClipboardItem({ 'text/plain': text })]);
    notifyCopied(name, await text);
  } catch {
    if (copyEvent === lastCopyEvent) throw new Error(`《${name}》没有复制成，请再试一次`);
  }
}

const notifyCopied = (name: string, text: string) =>
  notify(text.trim() ? `已复制《${name}》全文` : `《${name}》里没有可以复制的文字`);
