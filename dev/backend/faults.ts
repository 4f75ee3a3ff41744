// Lets tests choose which requests to the stand-in backend fail, and how.

/**
 * What happens to a request:
 * - a status: the service isn't called. The response has this status, and the given body or a refusal.
 * - `silence`: the service isn't called, and there is no response.
 * - `break-off`: the service is called, but its response breaks off in the middle. A stream ends after its first event.
 * - `answerAfter`: the service is called, but its response waits for the promise.
 * - `web-page`: the service isn't called. The response is a web page with status 200, as from a faulty gateway.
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
     * Sets a fault for the next `times` calls of a service. With `Infinity`, it stays until it is cleared. The service
     * is named by method and path, such as "GET /tasks/{task}". If a service has several faults, they take effect one
     * after the other.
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
