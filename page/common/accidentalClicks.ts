// Prevents accidental clicks on cards. If a card has just appeared under the mouse, the user probably wanted to click
// on what was there before.

const IGNORE_CLICKS_MS = 500;

/** Makes new and moved cards ignore clicks for a moment. Call the returned function to stop this. */
export function ignoreClicksOnMovedCards(list: HTMLElement): () => void {
  let positions: ReadonlyMap<Element, string> = new Map();
  const checkPositions = () => {
    const previousPositions = positions;
    positions = positionsIn(list);
    for (const [card, position] of positions)
      if (previousPositions.get(card) !== position)
        card.animate({ pointerEvents: ['none', 'none'] }, IGNORE_CLICKS_MS);
  };
  // If the user scrolls the list, he sees the cards move, so they accept clicks at once.
  list.addEventListener('scroll', () => {
    positions = positionsIn(list);
  });
  const cardObserver = new MutationObserver(checkPositions);
  cardObserver.observe(list, { childList: true });
  // Cards also move when the question box below the list or the window changes its size.
  const sizeObserver = new ResizeObserver(checkPositions);
  for (const part of [list, list.nextElementSibling!, list.parentElement!]) sizeObserver.observe(part);
  return () => {
    cardObserver.disconnect();
    sizeObserver.disconnect();
  };
}

/** Returns where each card is in the window, as a string that can be compared. */
function positionsIn(list: HTMLElement): ReadonlyMap<Element, string> {
  const positionOf = ({ x, y }: DOMRect) => `${x} ${y}`;
  return new Map(Array.from(list.children, (card) => [card, positionOf(card.getBoundingClientRect())]));
}
