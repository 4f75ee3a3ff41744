// Asks the host for decisions, such as whether a tool may run. Sends each request to all open event streams, and to
// each new stream until the request is answered or withdrawn. An answer counts only if it contains the id of an open
// stream.
import { randomUUID } from 'node:crypto';

type Send = (value: unknown) => void;

export function createDecisionRequests() {
  const listeners = new Map<string, Send>();
  const openRequests = new Map<
    string,
    { readonly message: unknown; readonly settle: (value: unknown) => void }
  >();
  const broadcast = (value: unknown) => {
    for (const send of listeners.values()) send(value);
  };
  return {
    connect(send: Send): () => void {
      const clientId = randomUUID();
      send({ type: 'ready', clientId });
      listeners.set(clientId, send);
      for (const { message } of openRequests.values()) send(message);
      return () => listeners.delete(clientId);
    },

    ask(event: string, agentId: string, request: unknown, signal: AbortSignal): Promise<unknown> {
      const eventId = randomUUID();
      const message = { type: 'waterfall', event, eventId, agentId, request };
      return new Promise((resolve, reject) => {
        const withdraw = () => {
          openRequests.delete(eventId);
          broadcast({ type: 'cancel', eventId });
          reject(signal.reason);
        };
        signal.throwIfAborted();
        signal.addEventListener('abort', withdraw, { once: true });
        openRequests.set(eventId, {
          message,
          settle(value) {
            signal.removeEventListener('abort', withdraw);
            openRequests.delete(eventId);
            resolve(value);
          },
        });
        broadcast(message);
      });
    },

    /** Returns false if the stream isn't open, or if no request with this id is waiting for an answer. */
    answer(clientId: unknown, eventId: unknown, value: unknown): boolean {
      const request = listeners.has(String(clientId)) ? openRequests.get(String(eventId)) : undefined;
      request?.settle(value);
      return request !== undefined;
    },
  };
}

export type DecisionRequests = ReturnType<typeof createDecisionRequests>;
