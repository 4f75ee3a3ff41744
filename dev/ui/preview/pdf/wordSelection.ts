// Words are selected from and to the blank parts of a page as well, like those of any text. The browser by itself would
// take all up to the page's end there, since every piece of a line has a place of its own.

import { isWholeFile } from './wholeFile.ts';

/** Pixels aside that count as much as one up or down: the end of a short line is nearer than the next paragraph. */
const ASIDE = 20;

/** To be called when the mouse is pressed. Until it is on a blank part, the browser does the work. */
export function selectWords(event: MouseEvent): void {
  if (event.button !== 0) return;
  const selection = getSelection()!;
  // Otherwise the browser would carry the pages in view, where somebody means to select a part.
  if (isWholeFile(selection)) selection.removeAllRanges();
  const start = caretBeside(event);
  if (start && !event.shiftKey) selection.collapse(start.offsetNode, start.offset);
  let isOwn = start !== null;
  const ended = new AbortController();
  const follow = (move: MouseEvent) => {
    const beside = caretBeside(move);
    isOwn ||= beside !== null;
    const end = beside ?? document.caretPositionFromPoint(move.clientX, move.clientY);
    if (isOwn && end && selection.anchorNode) selection.extend(end.offsetNode, end.offset);
  };
  addEventListener('mousemove', follow, ended);
  // Otherwise the browser takes up and carries what has just been selected.
  addEventListener('dragstart', (drag) => isOwn && drag.preventDefault(), ended);
  addEventListener('mouseup', () => ended.abort(), ended);
}

/** In the nearest piece of text. Null where the mouse isn't on a blank part of a page with words. */
function caretBeside({ target, clientX, clientY }: MouseEvent): CaretPosition | null {
  if (!(target instanceof Element && target.matches('.words'))) return null;
  let nearest: DOMRect | null = null;
  let shortest = Number.POSITIVE_INFINITY;
  for (const piece of target.querySelectorAll('span')) {
    const place = piece.getBoundingClientRect();
    const aside = Math.max(place.left - clientX, clientX - place.right, 0);
    const away = Math.max(place.top - clientY, clientY - place.bottom, 0);
    const distance = aside + away * ASIDE;
    if (distance >= shortest) continue;
    shortest = distance;
    nearest = place;
  }
  return (
    nearest &&
    document.caretPositionFromPoint(
      within(clientX, nearest.left, nearest.right),
      within(clientY, nearest.top, nearest.bottom),
    )
  );
}

/** Half a pixel from the edges, which belong to what stands beside. */
const within = (value: number, from: number, to: number): number =>
  Math.min(Math.max(value, from + 0.5), to - 0.5);
