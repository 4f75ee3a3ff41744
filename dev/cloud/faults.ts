// What goes wrong with the stand-in backend on request, service by service.

/**
 * - a status, with a refusal or the given body: nothing was done
 * - `silence`: nothing was done, and no answer comes
 * - `break-off`: it was done, but the answer ends in the middle; an event stream ends after its first event
 * - `answerAfter`: it was done, and the answer waits
 * - `web-page`: nothing was done, and a gateway that knows no better answers 200
 */
export type Fault =
  | { readonly status: number; readonly body?: unknown }
  | 'silence'
  | 'break-off'
  | 'web-page'
  | { readonly answerAfter: Promise<unknown> };

export function createFaults(serviceNames: readonly string[]) {
  const faults: { readonly service: string; readonly fault: Fault; timesLeft: number }[] = [];

  return {
    /**
     * For the next calls of the service, named as its subject names it, whatever ids their paths hold: once, `times`
     * times, or with `Infinity` until cleared. Several for one service take effect one after the other.
     */
    set(service: string, fault: Fault, times = 1): void {
      if (!serviceNames.includes(service)) throw new Error(`no such service: ${service}`);
      faults.push({ service, fault, timesLeft: times });
    },
    clear(service?: string): void {
      const others = service === undefined ? [] : faults.filter((one) => one.service !== service);
      faults.splice(0, faults.length, ...others);
    },
    take(service: string): Fault | null {
      const index = faults.findIndex((one) => one.service === service);
      if (index === -1) return null;
      const found = faults[index];
      found.timesLeft -= 1;
      if (found.timesLeft <= 0) faults.splice(index, 1);
      return found.fault;
    },
  };
}
