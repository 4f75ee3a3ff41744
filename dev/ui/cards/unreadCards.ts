// What has only just come under the mouse was read by nobody: a click there was meant for what lay there before.

const IGNORE_CLICKS_MS = 500;

/** Each card that comes to another place takes no clicks at first. Gives the function that ends this. */
export function ignoreClicksOnMovedCards(list: HTMLElement): () => void {
  let positions: ReadonlyMap<Element, string> = new Map();
  const checkPositions = () => {
    const previousPositions = positions;
    positions = positionsIn(list);
    for (const [card, position] of positions)
      if (previousPositions.get(card) !== position)
        card.animate({ pointerEvents: ['none', 'none'] }, IGNORE_CLICKS_MS);
  };
  // Whoever scrolls the cards himself sees them come.
  list.addEventListener('scroll', () => {
    positions = positionsIn(list);
  });
  const cardObserver = new MutationObserver(checkPositions);
  cardObserver.observe(list, { childList: true });
  // The question box takes its room from below the cards, and the window from all.
  const sizeObserver = new ResizeObserver(checkPositions);
  for (const part of [list, list.nextElementSibling!, list.parentElement!]) sizeObserver.observe(part);
  return () => {
    cardObserver.disconnect();
    sizeObserver.disconnect();
  };
}

/** As they are seen: where one goes from the end of a scrolled list, those above it come down. */
function positionsIn(list: HTMLElement): ReadonlyMap<Element, string> {
  const positionOf = ({ x, y }: DOMRect) => `${x} ${y}`;
  return new Map(Array.from(list.children, (card) => [card, positionOf(card.getBoundingClientRect())]));
}
