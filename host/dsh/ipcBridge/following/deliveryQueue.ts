// Keeps the order of what goes to one subscription: each delivery waits for those before it. While none waits, a
// delivery is made at once, so that a streamed answer is never held up.

export interface DeliveryQueue {
  /** `after` is what this delivery has to wait for by itself. */
  push(deliver: () => void, prerequisite?: Promise<unknown>): void;
}

export function createDeliveryQueue(onFailure: (error: unknown) => void): DeliveryQueue {
  let lastDelivery: Promise<void> | null = null;

  function runSafely(deliver: () => void): void {
    try {
      deliver();
    } catch (error) {
      onFailure(error);
    }
  }

  return {
    push(deliver, prerequisite) {
      if (lastDelivery === null && prerequisite === undefined) {
        runSafely(deliver);
        return;
      }
      const thisDelivery = Promise.allSettled([lastDelivery, prerequisite]).then(() => {
        runSafely(deliver);
        if (lastDelivery === thisDelivery) lastDelivery = null;
      });
      lastDelivery = thisDelivery;
    },
  };
}
