// Whoever selects everything beside an open PDF file, by key or menu, means the whole file and nothing around it.
import { useEffect } from 'preact/hooks';
import { openDocument, stage } from '../../files/openDocument.ts';
import { attempt, notify } from '../../notices.ts';

/** What is copied later wins over a text that is still being read, also once its file is closed. */
let lastCopy: Event | null = null;
const noteCopy = (event: Event) => {
  lastCopy = event;
};
addEventListener('copy', noteCopy, true);
addEventListener('cut', noteCopy, true);

export function useWholeFile(readText: () => Promise<string>): void {
  useEffect(() => {
    let text: string | null = null;
    const select = async (event: Event) => {
      if (!isFileMeant(event)) return;
      event.preventDefault();
      getSelection()!.selectAllChildren(stage.current!);
      // Most files are read before the next key is pressed.
      text = await readText().catch(() => null);
    };
    const copy = (event: ClipboardEvent) => {
      if (!isWholeFile(getSelection()!)) return;
      event.preventDefault();
      event.stopPropagation();
      // Until the text is there, nothing is pasted: neither the few pages in view nor what was copied before.
      event.clipboardData!.setData('text/plain', text ?? '');
      const { name } = openDocument.value!.file();
      if (text === null) void attempt(() => copyWhenRead(name, readText(), event));
      else tellCopied(name, text);
    };
    const ended = new AbortController();
    document.addEventListener('selectstart', select, ended);
    // Where no page has words, the browser tells another part of the window.
    document.addEventListener('copy', copy, { signal: ended.signal, capture: true });
    return () => ended.abort();
  }, [readText]);
}

export const isWholeFile = ({ anchorNode, focusNode }: Selection): boolean =>
  anchorNode === stage.current && focusNode === anchorNode;

/** Not where somebody is in a question, an answer, the settings or another tab. */
function isFileMeant({ target }: Event): boolean {
  // Only where everything is selected, and not just a field's text, does the browser tell the body.
  if (target !== document.body || !stage.current!.checkVisibility({ visibilityProperty: true })) return false;
  const { activeElement, body } = document;
  const place = activeElement === body ? getSelection()!.anchorNode?.parentElement : activeElement;
  return !place?.closest('article, dialog');
}

async function copyWhenRead(name: string, reading: Promise<string>, copy: Event): Promise<void> {
  notify('正在复制全文…');
  const text = reading.then((read) => (copy === lastCopy ? read : Promise.reject()));
  try {
    // Asked for at once: the browser allows it only while the window has the focus.
    await navigator.clipboard.write([new ClipboardItem({ 'text/plain': text })]);
    tellCopied(name, await text);
  } catch {
    if (copy === lastCopy) throw new Error(`《${name}》没有复制成，请再试一次`);
  }
}

const tellCopied = (name: string, text: string) =>
  notify(text.trim() ? `已复制《${name}》全文` : `《${name}》里没有可以复制的文字`);
