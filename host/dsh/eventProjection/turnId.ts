// Numbers and ids of turns. A turn's number counts the starts of the whole session, so that one turn keeps its
// id however much of the session is read again.
import { isId } from '../../../src/services/dsh/protocol/index.ts';
import { isWholeNumber } from '../../../src/services/dsh/text.ts';
import { type DshWireDurableEvent, type DshWireSnapshot, extractTurnNumber } from './adapter.ts';

export const MIN_TURN_NUMBER = 1;
/** Stands between session id and number. No session id may hold it, so an id splits in one way only. */
export const TURN_ID_PREFIX = ':turn:';

export function isValidTurnNumber(value: unknown): value is number {
  return isWholeNumber(value, MIN_TURN_NUMBER);
}

export function isValidSessionIdForTurnId(value: unknown): value is string {
  return isId(value) && !value.includes(TURN_ID_PREFIX);
}

export function buildTurnId(sessionId: unknown, turnNumber: unknown): string | null {
  return isValidSessionIdForTurnId(sessionId) && isValidTurnNumber(turnNumber)
    ? `${sessionId}${TURN_ID_PREFIX}${turnNumber}`
    : null;
}

/** The newest records of a snapshot. Where a turn still runs whose start is older, that start comes first. */
export function newestRecords(
  records: readonly DshWireDurableEvent[],
  maxRecords: number,
): readonly DshWireDurableEvent[] {
  const newest = records.slice(-maxRecords);
  const running = records.findLast(({ type }) => type === 'turn/start' || type === 'turn/end');
  return running?.type === 'turn/start' && !newest.includes(running) ? [running, ...newest] : newest;
}

/**
 * The number of the next turn that starts when only the `newestRecords` of a snapshot are read. Starts that
 * the snapshot itself leaves out are known only through the engine's own index.
 */
export function firstTurnNumber(
  snapshot: DshWireSnapshot,
  keptRecords: number = snapshot.records.length,
): number {
  const isStart = (event: DshWireDurableEvent) => event.type === 'turn/start';
  const kept = newestRecords(snapshot.records, keptRecords);
  const leftOut = snapshot.records.slice(0, Math.max(0, snapshot.records.indexOf(kept[0])));
  const counted = leftOut.filter(isStart).length + MIN_TURN_NUMBER;
  if (snapshot.hasMore !== true) return counted;
  const start = kept.find(isStart);
  const indexed = start
    ? extractTurnNumber(start.data)
    : kept.reduce((latest, event) => extractTurnNumber(event.data) ?? latest, 0) + 1;
  return Math.max(counted, indexed ?? 0);
}
