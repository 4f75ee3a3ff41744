// The engine may ask the host about a turn before the host knows that the turn has started. Code that answers the
// engine first waits for that news here.
import { createSlot } from './sharedSlot.ts';

interface TurnNews {
  /** Resolves when the host knows which turns are running in the sessions, or after a timeout. */
  waitUntilArrived(sessionIds: () => readonly string[]): Promise<void>;
}

const turnNews = createSlot<TurnNews>('last');
export const registerSharedTurnNews = turnNews.register;

/** Wait for this before using data of a running turn to answer the engine. */
export async function waitUntilHostKnowsTurns(sessionIds: () => readonly string[]): Promise<void> {
  await turnNews.get()?.waitUntilArrived(sessionIds);
}
