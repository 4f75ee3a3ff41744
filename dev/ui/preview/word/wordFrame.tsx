// The text of a Word file, in a frame of its own. It comes from others, so nothing runs in there and nothing is loaded.
import { useEffect, useRef, useState } from 'preact/hooks';

/**
 * The text isn't written in here but set into the body later: another srcdoc would load the frame
 * anew and lose the reader's place. The policy admits inline styles and blob: pictures and refuses
 * other loads.
 */
const FRAME = `<!doctype html><html lang="zh-CN"><meta charset="utf-8">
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
  // Until the load event the frame may still hold a blank document that is about to be replaced,
  // so text set sooner would be lost.
  const [isReady, setReady] = useState(false);
  useEffect(() => {
    if (isReady) showText(frame.current!.contentDocument!, html);
  }, [isReady, html]);
  const begin = () => {
    passEventsOn(frame.current!);
    // The keys that scroll are meant for the text.
    if (frame.current!.closest(':focus')) frame.current!.focus();
    setReady(true);
  };
  // allow-same-origin lets this page reach contentDocument; without allow-scripts beside it,
  // scripts in the text stay off.
  return <iframe ref={frame} title={name} sandbox="allow-same-origin" srcdoc={FRAME} onLoad={begin} />;
}

/** The reader's place stays: what was in view is looked for in the new text. */
function showText({ body, defaultView }: Document, html: string): void {
  // Measured before the body is replaced, since the old blocks have no place afterwards. At the
  // first call the body has no blocks, so nothing is scrolled.
  const seen = Array.from(body.children, (block, index) => ({ block, index, ...edges(block) })).filter(
    ({ top, bottom }) => bottom > 0 && top < defaultView!.innerHeight,
  );
  body.innerHTML = html;
  // Without an address a link keeps its words but leads nowhere.
  for (const link of body.querySelectorAll('a')) link.removeAttribute('href');
  const blocks = Array.from(body.children, (block, index) => ({ block, index }));
  for (const { block, index, top } of seen) {
    // Equal blocks are told apart by their distance in the order: for one seen at index 7, with
    // equals at 2 and 9, the one at 9 is taken.
    const [same] = blocks
      .filter((other) => other.block.isEqualNode(block))
      .sort((one, other) => Math.abs(one.index - index) - Math.abs(other.index - index));
    if (!same) continue;
    // If the block stood at 40 and is now at 240, the text scrolls down by 200. The first block
    // found again decides; the others are left.
    defaultView!.scrollBy(0, edges(same.block).top - top);
    break;
  }
}

function edges(block: Element): { readonly top: number; readonly bottom: number } {
  const { top, bottom } = block.getBoundingClientRect();
  return { top, bottom };
}

/** Keys, clicks and dropped files do here what they do around it. */
function passEventsOn(frame: HTMLIFrameElement): void {
  const passOn = (event: Event, copy: Event) => {
    // dispatchEvent gives false when a listener around the frame has cancelled the copy; then the
    // original loses its default effect too.
    if (!frame.dispatchEvent(copy)) event.preventDefault();
  };
  const { contentDocument: text } = frame;
  text!.addEventListener('pointerdown', () => {
    for (const menu of document.querySelectorAll<HTMLElement>(':popover-open')) menu.hidePopover();
  });
  // An event that is being dispatched can't be dispatched again, hence a copy. The original serves
  // as its options, so key, modifiers and bubbling carry over.
  text!.addEventListener('keydown', (event) => passOn(event, new KeyboardEvent(event.type, event)));
  for (const type of ['dragover', 'dragleave', 'drop'] as const)
    text!.addEventListener(type, (event) => passOn(event, new DragEvent(type, event)));
}
