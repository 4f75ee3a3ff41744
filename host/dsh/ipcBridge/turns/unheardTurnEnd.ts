// Asks the engine's record when a session's last turn ended, where no page follows the session and would tell.
import { withTimeLimit } from '../../../common/clock.ts';
import { parseWireSnapshot } from '../../eventProjection/adapter.ts';
import { type Bridge, subscriptionsOf, turnsOf } from '../bridge.ts';
import { requireClient } from '../engineCalls.ts';

const TOLD_WITHIN_MS = 5_000;

/** Null when there can be none, and when the engine doesn't tell. */
export async function unheardTurnEnd(bridge: Bridge, sessionId: string): Promise<number | null> {
  // The prompt of a turn whose end nobody has heard still counts, beside the one that runs.
  const mayBeOne = turnsOf(bridge, sessionId).promptsAtEngine > 1;
  const isHeard = subscriptionsOf(bridge, sessionId).some(({ isUpToDate }) => isUpToDate);
  const client = requireClient(bridge);
  if (!mayBeOne || isHeard || client === null) return null;
  const { promise: told, resolve } = Promise.withResolvers<unknown>();
  const stream = client.followSession(sessionId, { onSnapshot: resolve, onStreamEnd: () => resolve(null) });
  const timeout = () => new Error('the engine took too long');
  const snapshot = await withTimeLimit(
    stream.then(() => told),
    TOLD_WITHIN_MS,
    timeout,
    bridge.clock,
  ).catch(() => null);
  stream.then((handle) => handle.close()).catch(() => {});
  return parseWireSnapshot(snapshot)?.records.findLast(({ type }) => type === 'turn/end')?.time ?? null;
}
