// Emits events like Electron: a listener can prevent what is about to happen, by calling `preventDefault` on the event.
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

/** Emits the event and returns true if a listener has called `preventDefault`. */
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
