// A call of the engine may come before the news of the turn to which it belongs. Whoever serves one waits for these here.
import { createSlot } from './sharedSlot.ts';

interface TurnNews {
  /** Settles once it is known which turns run in the sessions, or can't be waited for any longer. */
  waitUntilArrived(sessionIds: () => readonly string[]): Promise<void>;
}

const turnNews = createSlot<TurnNews>('last');
export const registerSharedTurnNews = turnNews.register;

/** To be awaited before a call reads what belongs to a running turn. */
export async function waitForTurnNews(sessionIds: () => readonly string[]): Promise<void> {
  await turnNews.get()?.waitUntilArrived(sessionIds);
}
