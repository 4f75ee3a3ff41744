// How the page's objects reach the host: one request with one answer, or a listener on a channel that the host
// pushes to.

export interface PageTransport {
  invoke(channel: string, ...payload: unknown[]): Promise<unknown>;
  addListener(channel: string, listener: PushListener): void;
  removeListener(channel: string, listener: PushListener): void;
}

export type PushListener = (event: unknown, payload: unknown) => void;

/** A method that sends its one argument on the channel. */
export function createMethodWithInput(
  transport: PageTransport,
  channel: string,
): (payload?: unknown) => Promise<unknown> {
  return (payload) => transport.invoke(channel, payload);
}

/** A method that sends nothing, whatever the page passes. */
export function createMethod(transport: PageTransport, channel: string): () => Promise<unknown> {
  return () => transport.invoke(channel);
}

/** A method that hands each pushed payload to the page's callback and gives the function that ends it. */
export function createPushHook<Payload = unknown>(
  transport: PageTransport,
  channel: string,
): (callback: (payload: Payload) => void) => () => void {
  return (callback) => {
    const listener: PushListener = (_event, payload) => callback(payload as Payload);
    transport.addListener(channel, listener);
    return () => transport.removeListener(channel, listener);
  };
}
