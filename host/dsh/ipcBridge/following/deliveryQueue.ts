// Sends events to one subscription in the right order: each delivery waits for the earlier ones. If there is nothing to
// wait for, a delivery is made at once, so that a streamed answer isn't delayed.

export interface DeliveryQueue {
  /** Calls `deliver` after all earlier deliveries and, if `prerequisite` is given, after that promise has settled. */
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
