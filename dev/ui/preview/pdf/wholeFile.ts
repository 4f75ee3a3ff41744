// Whoever selects everything beside an open PDF file, by key or menu, means the whole file and nothing around it.
import { useEffect } from 'preact/hooks';
import { contentBox, openDocument } from '../../files/openDocument.ts';
import { attempt, notify } from '../../notices.ts';

/** What is copied later wins over a text that is still being read, also once its file is closed. */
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
      if (!isFileMeant(event)) return;
      event.preventDefault();
      getSelection()!.selectAllChildren(contentBox.current!);
      // Most files are read before the next key is pressed.
      text = await readText().catch(() => null);
    };
    const copy = (event: ClipboardEvent) => {
      if (!isWholeFileSelected(getSelection()!)) return;
      event.preventDefault();
      event.stopPropagation();
      // Until the text is there, nothing is pasted: neither the few pages in view nor what was copied before.
      event.clipboardData!.setData('text/plain', text ?? '');
      const { name } = openDocument.value!.file();
      if (text === null) void attempt(() => copyWhenRead(name, readText(), event));
      else notifyCopied(name, text);
    };
    const listening = new AbortController();
    document.addEventListener('selectstart', select, listening);
    // Where no page has words, the browser tells another part of the window.
    document.addEventListener('copy', copy, { signal: listening.signal, capture: true });
    return () => listening.abort();
  }, [readText]);
}

export const isWholeFileSelected = ({ anchorNode, focusNode }: Selection): boolean =>
  anchorNode === contentBox.current && focusNode === anchorNode;

/** Not where somebody is in a question, an answer, the settings or another tab. */
function isFileMeant({ target }: Event): boolean {
  // Only where everything is selected, and not just a field's text, does the browser tell the body.
  if (target !== document.body || !contentBox.current!.checkVisibility({ visibilityProperty: true }))
    return false;
  const { activeElement, body } = document;
  const element = activeElement === body ? getSelection()!.anchorNode?.parentElement : activeElement;
  return !element?.closest('article, dialog');
}

async function copyWhenRead(name: string, reading: Promise<string>, copy: Event): Promise<void> {
  notify('正在复制全文…');
  const text = reading.then((read) => (copy === lastCopyEvent ? read : Promise.reject()));
  try {
    // Asked for at once: the browser allows it only while the window has the focus.
    await navigator.clipboard.write([new ClipboardItem({ 'text/plain': text })]);
    notifyCopied(name, await text);
  } catch {
    if (copy === lastCopyEvent) throw new Error(`《${name}》没有复制成，请再试一次`);
  }
}

const notifyCopied = (name: string, text: string) =>
  notify(text.trim() ? `已复制《${name}》全文` : `《${name}》里没有可以复制的文字`);
