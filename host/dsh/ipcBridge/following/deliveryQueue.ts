// Keeps the order of what goes to one subscription: each delivery waits for those before it. While none waits, a
// delivery is made at once, so that a streamed answer is never held up.

export interface DeliveryQueue {
  /** `after` is what this delivery has to wait for by itself. */
  push(deliver: () => void, after?: Promise<unknown>): void;
}

export function createDeliveryQueue(onFailure: (error: unknown) => void): DeliveryQueue {
  let last: Promise<void> | null = null;

  function run(deliver: () => void): void {
    try {
      deliver();
    } catch (error) {
      onFailure(error);
    }
  }

  return {
    push(deliver, after) {
      if (last === null && after === undefined) {
        run(deliver);
        return;
      }
      const own = Promise.allSettled([last, after]).then(() => {
        run(deliver);
        if (last === own) last = null;
      });
      last = own;
    },
  };
}
