// Shows the pages of a PDF file one below the other, as wide as the tab.
import { useLayoutEffect, useRef } from 'preact/hooks';
import { contentBox } from '../../files/openDocument.ts';
import type { PdfPage } from './pdfEngine.ts';
import { PageView } from './pdfPage.tsx';
import { useWholeFileCopying } from './wholeFile.ts';
import { startTextSelection } from './wordSelection.ts';

export interface ShownFile {
  readonly pages: readonly PdfPage[];
  readText(): Promise<string>;
}

interface PageListProps extends ShownFile {
  /** How far the user has scrolled, measured in page widths, so that resizing the pages doesn't change the value. */
  readonly readingPosition: { current: number };
}

export function PageList({ pages, readText, readingPosition }: PageListProps) {
  const list = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { current: view } = list;
    const { current: scrollBox } = contentBox;
    if (!view || !scrollBox) return;
    // Don't round the width: after hundreds of pages, the scroll position would be wrong by half a page.
    const currentWidth = () => view.getBoundingClientRect().width;
    let width = 0;
    const rememberPosition = () => {
      // Ignore scroll events while the list is hidden or its width is changing: the browser causes them, not the user.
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
    <div class="pages" ref={list} onMouseDown={startTextSelection} onCopy={copyWords}>
      {pages.map((page, index) => (
        <PageView key={index} page={page} name={`第 ${index + 1} 页`} />
      ))}
    </div>
  );
}

/** Copies the text without its styles: with them, the pasted text would be invisible, as it is over the picture. */
function copyWords(event: ClipboardEvent): void {
  const words = String(getSelection());
  if (!words) return;
  event.clipboardData?.setData('text/plain', words);
  event.preventDefault();
}
