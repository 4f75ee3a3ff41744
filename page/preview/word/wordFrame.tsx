// Shows the text of a Word file in an `iframe`. The file may come from a stranger, so the frame can't run scripts or
// load anything from the network.
import { useEffect, useRef, useState } from 'preact/hooks';

const FRAME_HTML = `<!doctype html><html lang="zh-CN"><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src blob:">
<style>
  :root { color-scheme: light dark; scrollbar-width: thin; }
  body {
    margin: 20px 24px; font: 15px/1.9 "Noto Serif CJK SC", "Source Han Serif SC", "Songti SC", SimSun, serif;
    overflow-wrap: break-word; text-spacing-trim: space-all; white-space: pre-wrap; tab-size: 4em;
  }
  u { white-space: break-spaces; }
  h1, h2, h3, h4, h5, h6 { line-height: 1.5; }
  h1 { font-size: 1.4em; }
  h2 { font-size: 1.2em; }
  h3, h4, h5, h6 { font-size: 1em; }
  p { margin: 0.4em 0; }
  sup, sub { line-height: 0; }
  table { border-collapse: collapse; margin: 1em 0; font-size: 0.9em; }
  td, th { min-width: 3em; padding: 2px 6px; border: 1px solid; text-align: start; }
  td p, th p { margin: 0; }
  img { max-width: 100%; background: light-dark(transparent, white); vertical-align: middle; }
  ol { margin-top: 2em; padding: 1em 0 0 2em; border-top: 1px solid; font-size: 0.9em; }
</style>`;

interface FrameProps {
  readonly name: string;
  readonly html: string;
}

export function WordFrame({ name, html }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [isReady, setReady] = useState(false);
  useEffect(() => {
    if (isReady) showText(frame.current!.contentDocument!, html);
  }, [isReady, html]);
  const handleLoad = () => {
    forwardEvents(frame.current!);
    // If the element around the frame has the focus, move it into the frame, so that the keys scroll the text.
    if (frame.current!.closest(':focus')) frame.current!.focus();
    setReady(true);
  };
  return (
    <iframe ref={frame} title={name} sandbox="allow-same-origin" srcdoc={FRAME_HTML} onLoad={handleLoad} />
  );
}

/** Replaces the text but keeps the reading position: finds a block that was visible before, and scrolls to it. */
function showText({ body, defaultView }: Document, html: string): void {
  const visibleBlocks = Array.from(body.children, (block, index) => ({
    block,
    index,
    ...verticalEdgesOf(block),
  })).filter(({ top, bottom }) => bottom > 0 && top < defaultView!.innerHeight);
  body.innerHTML = html;
  for (const link of body.querySelectorAll('a')) link.removeAttribute('href');
  const blocks = Array.from(body.children, (block, index) => ({ block, index }));
  for (const { block, index, top } of visibleBlocks) {
    const [sameBlock] = blocks
      .filter((other) => other.block.isEqualNode(block))
      .sort((one, other) => Math.abs(one.index - index) - Math.abs(other.index - index));
    if (!sameBlock) continue;
    defaultView!.scrollBy(0, verticalEdgesOf(sameBlock.block).top - top);
    break;
  }
}

function verticalEdgesOf(block: Element): { readonly top: number; readonly bottom: number } {
  const { top, bottom } = block.getBoundingClientRect();
  return { top, bottom };
}

/** Passes keys and dropped files from the frame to the page. A click in the frame closes open menus. */
function forwardEvents(frame: HTMLIFrameElement): void {
  const forward = (event: Event, copy: Event) => {
    if (!frame.dispatchEvent(copy)) event.preventDefault();
  };
  const { contentDocument: frameDocument } = frame;
  frameDocument!.addEventListener('pointerdown', () => {
    for (const menu of document.querySelectorAll<HTMLElement>(':popover-open')) menu.hidePopover();
  });
  frameDocument!.addEventListener('keydown', (event) => forward(event, new KeyboardEvent(event.type, event)));
  for (const type of ['dragover', 'dragleave', 'drop'] as const)
    frameDocument!.addEventListener(type, (event) => forward(event, new DragEvent(type, event)));
}
