// Electron's events carry an object through which a listener can hold back what is about to happen.
import type { EventEmitter } from 'node:events';

interface CancellableEvent {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

function cancellable<Details extends object>(details: Details): Details & CancellableEvent {
  let prevented = false;
  return Object.defineProperty(
    Object.assign(details, {
      preventDefault: () => {
        prevented = true;
      },
    }),
    'defaultPrevented',
    { get: () => prevented },
  ) as Details & CancellableEvent;
}

/** Emits the event and answers whether a listener has held it back. */
export function heldBack(
  source: EventEmitter,
  name: string,
  details: object = {},
  ...args: unknown[]
): boolean {
  const event = cancellable(details);
  source.emit(name, event, ...args);
  return event.defaultPrevented;
}
