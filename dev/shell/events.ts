// Electron's events carry an object through which a listener can hold back what is about to happen.
import type { EventEmitter } from 'node:events';

interface CancellableEvent {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

function createCancellableEvent<Details extends object>(details: Details): Details & CancellableEvent {
  let isPrevented = false;
  return Object.defineProperty(
    Object.assign(details, {
      preventDefault: () => {
        isPrevented = true;
      },
    }),
    'defaultPrevented',
    { get: () => isPrevented },
  ) as Details & CancellableEvent;
}

/** Emits the event and answers whether a listener has held it back. */
export function heldBack(
  source: EventEmitter,
  name: string,
  details: object = {},
  ...args: unknown[]
): boolean {
  const event = createCancellableEvent(details);
  source.emit(name, event, ...args);
  return event.defaultPrevented;
}
