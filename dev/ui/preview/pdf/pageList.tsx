// The pages of a PDF file one below the other, each as wide as there is room.
import { useLayoutEffect, useRef } from 'preact/hooks';
import { contentBox } from '../../files/openDocument.ts';
import type { PdfPage } from './pdfEngine.ts';
import { PageView } from './pdfPage.tsx';
import { useWholeFileCopying } from './wholeFile.ts';
import { startWordSelection } from './wordSelection.ts';

export interface ShownFile {
  readonly pages: readonly PdfPage[];
  readText(): Promise<string>;
}

interface PageListProps extends ShownFile {
  /** How far the reader has come, in widths of a page: height and width grow and shrink together. */
  readonly readingPosition: { current: number };
}

export function PageList({ pages, readText, readingPosition }: PageListProps) {
  const list = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { current: view } = list;
    const { current: scrollBox } = contentBox;
    if (!view || !scrollBox) return;
    // Half a pixel in each would become half a page after hundreds of them.
    const currentWidth = () => view.getBoundingClientRect().width;
    let width = 0;
    const rememberPosition = () => {
      // Without a width it is only put aside, and while that changes the browser scrolls by itself.
      if (width > 0 && currentWidth() === width) readingPosition.current = scrollBox.scrollTop / width;
    };
    const observer = new ResizeObserver(() => {
      width = currentWidth();
      scrollBox.scrollTop = readingPosition.current * width;
    });
    observer.observe(view);
    scrollBox.addEventListener('scroll', rememberPosition);
    return () => {
      observer.disconnect();
      scrollBox.removeEventListener('scroll', rememberPosition);
    };
  }, [readingPosition]);
  useWholeFileCopying(readText);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Words are selected with the mouse.
    <div class="pages" ref={list} onMouseDown={startWordSelection} onCopy={copyWords}>
      {pages.map((page, index) => (
        <PageView key={index} page={page} name={`第 ${index + 1} 页`} />
      ))}
    </div>
  );
}

/** Without the looks: the words lie unseen over their picture, and would be so wherever they are pasted. */
function copyWords(event: ClipboardEvent): void {
  const words = String(getSelection());
  // With nothing selected, what was copied before stays.
  if (!words) return;
  event.clipboardData?.setData('text/plain', words);
  event.preventDefault();
}
