// One page of a PDF file: a picture, and over it the invisible text, so that the user can select words.
import { type RenderTask, TextLayer } from 'pdfjs-dist';
import { useEffect, useRef, useState } from 'preact/hooks';
import { joinPieces, type PdfPage, readPieces } from './pdfEngine.ts';

/** Pages are drawn if they are this near to the visible area, in percent of its height. */
const NEAR_MARGIN = '100%';
/** How long to wait before a resized page is drawn again. Until then, the old picture is stretched. */
const REDRAW_DELAY_MS = 150;
/** At most this many pixels for one page, at four bytes each. Long pages, such as printed chats, are less sharp. */
const MAX_PIXELS = 2 ** 25;

interface PageProps {
  readonly page: PdfPage;
}

export function PageView({ page, name }: PageProps & { readonly name: string }) {
  const pageBox = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  /** True while the page has its invisible text. Selected text stays, even if the user scrolls far away. */
  const [hasWords, setHasWords] = useState(false);
  useEffect(() => {
    const { current } = pageBox;
    if (!current) return;
    const observer = new IntersectionObserver(
      (entries) => {
        const { isIntersecting } = entries.at(-1)!;
        setNear(isIntersecting);
        setHasWords(isIntersecting || getSelection()!.containsNode(current, true));
      },
      { scrollMargin: NEAR_MARGIN },
    );
    observer.observe(current);
    return () => observer.disconnect();
  }, []);
  // The size in the unit that pdf.js uses to position the text.
  const { width, height } = page.getViewport({ scale: 1 / page.userUnit });
  return (
    // biome-ignore lint/a11y/useSemanticElements: It isn't a group of fields.
    <div
      class="page"
      role="group"
      aria-label={name}
      ref={pageBox}
      style={{ '--width': width, '--height': height }}
    >
      {isNear && <Picture page={page} />}
      {hasWords && <Words page={page} />}
    </div>
  );
}

function Picture({ page }: PageProps) {
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const { current } = frame;
    if (!current) return;
    let task: RenderTask | undefined;
    let timer = 0;
    const draw = ({ inlineSize: width, blockSize: height }: ResizeObserverSize) => {
      task?.cancel();
      if (width * height === 0) return;
      const sharpness = Math.min(1, Math.sqrt(MAX_PIXELS / (width * height)));
      const canvas = document.createElement('canvas');
      canvas.width = width * sharpness;
      canvas.height = height * sharpness;
      const viewport = page.getViewport({ scale: canvas.width / page.getViewport({ scale: 1 }).width });
      task = page.render({ canvas, viewport });
      task.promise
        .then(() => current.replaceChildren(canvas))
        .catch(() => {})
        .finally(() => page.cleanup());
    };
    // The observer measures in screen pixels: the page is also drawn again if the window moves to a sharper screen.
    const observer = new ResizeObserver((entries) => {
      clearTimeout(timer);
      timer = setTimeout(
        draw,
        current.firstChild ? REDRAW_DELAY_MS : 0,
        entries.at(-1)!.devicePixelContentBoxSize[0],
      );
    });
    observer.observe(current, { box: 'device-pixel-content-box' });
    return () => {
      observer.disconnect();
      clearTimeout(timer);
      task?.cancel();
    };
  }, [page]);
  return <div class="picture" ref={frame} />;
}

function Words({ page }: PageProps) {
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => {
    let isUnmounted = false;
    const drawWords = async () => {
      const pieces = await readPieces(page);
      if (isUnmounted) return;
      // Screen readers get the text as one paragraph. Otherwise they would read each piece separately.
      const spokenText = document.createElement('p');
      spokenText.className = 'unseen';
      spokenText.textContent = joinPieces(pieces);
      const container = document.createElement('div');
      container.className = 'words';
      container.ariaHidden = 'true';
      const viewport = page.getViewport({ scale: 1 });
      await new TextLayer({ textContentSource: pieces, container, viewport }).render();
      if (!isUnmounted) frame.current?.replaceChildren(spokenText, container);
    };
    drawWords().catch(() => {});
    return () => {
      isUnmounted = true;
    };
  }, [page]);
  return <div ref={frame} />;
}
