// How the page's objects talk to the host: by requests, each with one response, and by events of the host.

export interface PageTransport {
  invoke(channel: string, ...payload: unknown[]): Promise<unknown>;
  addListener(channel: string, listener: PushListener): void;
  removeListener(channel: string, listener: PushListener): void;
}

export type PushListener = (event: unknown, payload: unknown) => void;

/** Creates a method that sends its argument on the channel. */
export function createMethodWithInput(
  transport: PageTransport,
  channel: string,
): (payload?: unknown) => Promise<unknown> {
  return (payload) => transport.invoke(channel, payload);
}

/** Creates a method that sends a request without a payload, even if the page passes arguments. */
export function createMethod(transport: PageTransport, channel: string): () => Promise<unknown> {
  return () => transport.invoke(channel);
}

/**
 * Creates a method that calls the page's callback for each event on the channel. The method returns a function that
 * removes the callback.
 */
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
