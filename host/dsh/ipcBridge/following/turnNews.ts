// While a session's stream is being opened, the engine may start a turn that the host doesn't know about yet. The
// engine's requests wait here until the host knows the turn. Without this, they would get the files and settings of the
// previous turn.
import { askingSessionOf } from '../../tools/toolServices.ts';
import { type Bridge, streamsOf } from '../bridge.ts';
import { waitFor } from '../engineCalls.ts';

const TURN_NEWS_LIMIT_MS = 3_000;
const POLL_MS = 50;

/**
 * Waits until the host knows which turn is running in each of the sessions, but at most `TURN_NEWS_LIMIT_MS`. Doesn't
 * wait for a session that has no stream. `sessionIds` is called only if a stream isn't up to date.
 */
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
