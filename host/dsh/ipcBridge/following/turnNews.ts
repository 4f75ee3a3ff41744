// Where the stream of a session was lost, the engine may be at the next turn before the host has heard of it. What it
// asks for then would get the files and settings of the turn before.
import { askingSessionOf } from '../../tools/toolServices.ts';
import { type Bridge, streamsOf } from '../bridge.ts';
import { waitFor } from '../engineCalls.ts';

const TURN_NEWS_LIMIT_MS = 3_000;
const POLL_MS = 50;

/** Waits while one of the sessions has streams and none of them is up to date. Asks for the sessions only if need be. */
export async function waitUntilTurnsKnown(
  bridge: Bridge,
  sessionIds: () => readonly string[],
): Promise<void> {
  const streams = [...bridge.subscriptions.values(), ...bridge.queueListeners.values()];
  if (streams.every(({ isUpToDate }) => isUpToDate)) return;
  const askingSessionIds = sessionIds().map(askingSessionOf);
  const areTurnsKnown = () => !askingSessionIds.some((sessionId) => isBehind(bridge, sessionId)) || null;
  await waitFor(bridge, areTurnsKnown, TURN_NEWS_LIMIT_MS, POLL_MS);
}

function isBehind(bridge: Bridge, sessionId: string): boolean {
  const streams = streamsOf(bridge, sessionId);
  return streams.length > 0 && !streams.some(({ isUpToDate }) => isUpToDate);
}
