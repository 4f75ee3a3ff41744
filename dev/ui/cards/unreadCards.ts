// What has only just come under the mouse was read by nobody: a click there was meant for what lay there before.

const READ_AFTER_MS = 500;

/** Each card that comes to another place takes no clicks at first. Gives the function that ends this. */
export function watchCards(list: HTMLElement): () => void {
  let places: ReadonlyMap<Element, string> = new Map();
  const look = () => {
    const before = places;
    places = placesIn(list);
    for (const [card, place] of places)
      if (before.get(card) !== place) card.animate({ pointerEvents: ['none', 'none'] }, READ_AFTER_MS);
  };
  // Whoever scrolls the cards himself sees them come.
  list.addEventListener('scroll', () => {
    places = placesIn(list);
  });
  const comingAndGoing = new MutationObserver(look);
  comingAndGoing.observe(list, { childList: true });
  // The question box takes its room from below the cards, and the window from all.
  const sizes = new ResizeObserver(look);
  for (const part of [list, list.nextElementSibling!, list.parentElement!]) sizes.observe(part);
  return () => {
    comingAndGoing.disconnect();
    sizes.disconnect();
  };
}

/** As they are seen: where one goes from the end of a scrolled list, those above it come down. */
function placesIn(list: HTMLElement): ReadonlyMap<Element, string> {
  const placeOf = ({ x, y }: DOMRect) => `${x} ${y}`;
  return new Map(Array.from(list.children, (card) => [card, placeOf(card.getBoundingClientRect())]));
}
