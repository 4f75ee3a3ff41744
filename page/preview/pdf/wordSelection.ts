// Lets the user begin and end a selection on a blank part of a PDF page. Without this, the browser would select
// everything up to the end of the page, because each piece of text is positioned separately.

import { isWholeFileSelected } from './wholeFile.ts';

/** A vertical distance counts this many times as much as a horizontal one: text on the same line is preferred. */
const VERTICAL_WEIGHT = 20;

/** Call this when the mouse button is pressed. The browser does the selecting until the mouse is on a blank part. */
export function startTextSelection(event: MouseEvent): void {
  if (event.button !== 0) return;
  const selection = getSelection()!;
  // If everything is selected, the browser would drag the pages instead of starting a new selection.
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
  // Don't let the browser drag the text that has just been selected.
  addEventListener('dragstart', (drag) => isExtendedHere && drag.preventDefault(), listening);
  addEventListener('mouseup', () => listening.abort(), listening);
}

/** Returns the position in the nearest piece of text. Null if the mouse isn't on a blank part of a page with text. */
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

/** Keeps half a pixel away from the edges, because a point on an edge may belong to the next piece of text. */
const clampInside = (value: number, from: number, to: number): number =>
  Math.min(Math.max(value, from + 0.5), to - 0.5);
