// Words are selected from and to the blank parts of a page as well, like those of any text. The browser by itself would
// take all up to the page's end there, since every piece of a line has a place of its own.

import { isWholeFileSelected } from './wholeFile.ts';

/** Pixels aside that count as much as one up or down: the end of a short line is nearer than the next paragraph. */
const VERTICAL_WEIGHT = 20;

/** To be called when the mouse is pressed. Until it is on a blank part, the browser does the work. */
export function startWordSelection(event: MouseEvent): void {
  if (event.button !== 0) return;
  const selection = getSelection()!;
  // Otherwise the browser would carry the pages in view, where somebody means to select a part.
  if (isWholeFileSelected(selection)) selection.removeAllRanges();
  const start = nearestCaret(event);
  if (start && !event.shiftKey) selection.collapse(start.offsetNode, start.offset);
  let isExtendedHere = start !== null;
  const listening = new AbortController();
  const extendSelection = (move: MouseEvent) => {
    const beside = nearestCaret(move);
    isExtendedHere ||= beside !== null;
    const end = beside ?? document.caretPositionFromPoint(move.clientX, move.clientY);
    if (isExtendedHere && end && selection.anchorNode) selection.extend(end.offsetNode, end.offset);
  };
  addEventListener('mousemove', extendSelection, listening);
  // Otherwise the browser takes up and carries what has just been selected.
  addEventListener('dragstart', (drag) => isExtendedHere && drag.preventDefault(), listening);
  addEventListener('mouseup', () => listening.abort(), listening);
}

/** In the nearest piece of text. Null where the mouse isn't on a blank part of a page with words. */
function nearestCaret({ target, clientX, clientY }: MouseEvent): CaretPosition | null {
  if (!(target instanceof Element && target.matches('.words'))) return null;
  let nearest: DOMRect | null = null;
  let shortest = Number.POSITIVE_INFINITY;
  for (const piece of target.querySelectorAll('span')) {
    const pieceBox = piece.getBoundingClientRect();
    const horizontalDistance = Math.max(pieceBox.left - clientX, clientX - pieceBox.right, 0);
    const verticalDistance = Math.max(pieceBox.top - clientY, clientY - pieceBox.bottom, 0);
    const distance = horizontalDistance + verticalDistance * VERTICAL_WEIGHT;
    if (distance >= shortest) continue;
    shortest = distance;
    nearest = pieceBox;
  }
  return (
    nearest &&
    document.caretPositionFromPoint(
      clampInside(clientX, nearest.left, nearest.right),
      clampInside(clientY, nearest.top, nearest.bottom),
    )
  );
}

/** Half a pixel from the edges, which belong to what stands beside. */
const clampInside = (value: number, from: number, to: number): number =>
  Math.min(Math.max(value, from + 0.5), to - 0.5);
