// What has only just come under the mouse was read by nobody: a click there was meant for what lay there before.

const READ_AFTER_MS = 500;

/** Each card that comes to another place takes no clicks at first. Gives the function that ends this. */
export function watchCards(list: HTMLElement): () => void {
  const places = new WeakMap<Element, string>();
  const look = () => {
    for (const card of list.querySelectorAll<HTMLElement>(':scope > .card')) {
      // Whoever scrolls the cards himself changes neither.
      const place = `${card.offsetLeft} ${card.offsetTop}`;
      if (places.get(card) === place) continue;
      places.set(card, place);
      card.animate({ pointerEvents: ['none', 'none'] }, READ_AFTER_MS);
    }
  };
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
