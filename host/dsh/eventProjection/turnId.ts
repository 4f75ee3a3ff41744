// Numbers and ids of turns. Turns are counted from the beginning of the session, so a turn keeps its id even if only
// the newest part of the session is read.
import { isId } from '#shared/protocol/index.ts';
import { isWholeNumber } from '#shared/simpleValues.ts';
import { type DshWireDurableEvent, type DshWireSnapshot, extractTurnNumber } from './adapter.ts';

export const MIN_TURN_NUMBER = 1;
/** Separates the session's id from the turn's number in a turn's id. Session ids with this text are refused. */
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

const isTurnBorder = ({ type }: DshWireDurableEvent) => type === 'turn/start' || type === 'turn/end';

/**
 * Returns the newest `maxRecords` records. If they begin in the middle of a turn, that turn's earlier records are
 * included: without the turn's start, its end would be ignored.
 */
export function newestRecords(snapshot: DshWireSnapshot, maxRecords: number): readonly DshWireDurableEvent[] {
  const records = addMissingStart(snapshot);
  const firstIndex = Math.max(0, records.length - maxRecords);
  const borderIndex = records.findLastIndex((event, index) => index < firstIndex && isTurnBorder(event));
  return records.slice(records[borderIndex]?.type === 'turn/start' ? borderIndex : firstIndex);
}

/**
 * If the snapshot begins in the middle of a turn, adds the missing start, with the time of the oldest record. The
 * turn's number is read from the records up to the turn's end, because later records belong to other turns.
 */
function addMissingStart({ hasMore, records }: DshWireSnapshot): readonly DshWireDurableEvent[] {
  const borderIndex = records.findIndex(isTurnBorder);
  if (hasMore !== true || records[borderIndex]?.type === 'turn/start') return records;
  const ownRecords = borderIndex === -1 ? records : records.slice(0, borderIndex + 1);
  const numberedRecord = ownRecords.find(({ data }) => extractTurnNumber(data) !== null);
  if (numberedRecord === undefined) return records;
  const [{ seq, time }] = records;
  return [{ type: 'turn/start', seq: seq - 1, time, data: numberedRecord.data }, ...records];
}

/**
 * Returns the number of the first turn that starts in the newest `keptRecords` records, or after them. If the snapshot
 * lacks the beginning of the session, turns can't be counted, so the engine's own turn numbers are used.
 */
export function firstTurnNumber(
  snapshot: DshWireSnapshot,
  keptRecords: number = snapshot.records.length,
): number {
  const isStart = (event: DshWireDurableEvent) => event.type === 'turn/start';
  const readRecords = newestRecords(snapshot, keptRecords);
  const skippedRecords = snapshot.records.slice(0, Math.max(0, snapshot.records.indexOf(readRecords[0])));
  const countedNumber = skippedRecords.filter(isStart).length + MIN_TURN_NUMBER;
  if (snapshot.hasMore !== true) return countedNumber;
  const start = readRecords.find(isStart);
  const engineNumber = start
    ? extractTurnNumber(start.data)
    : readRecords.reduce((latest, event) => extractTurnNumber(event.data) ?? latest, 0) + 1;
  return Math.max(countedNumber, engineNumber ?? 0);
}
