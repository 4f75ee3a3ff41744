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

const isTurnBorder = ({ type }: DshWireDurableEvent) => type === 'turn/start' || type === 'turn/end';

/**
 * The newest records of a snapshot, from the start on of the turn in which they begin: without it, nobody would hear how
 * the turn has ended.
 */
export function newestRecords(snapshot: DshWireSnapshot, maxRecords: number): readonly DshWireDurableEvent[] {
  const records = addMissingStart(snapshot);
  const firstIndex = Math.max(0, records.length - maxRecords);
  const borderIndex = records.findLastIndex((event, index) => index < firstIndex && isTurnBorder(event));
  return records.slice(records[borderIndex]?.type === 'turn/start' ? borderIndex : firstIndex);
}

/**
 * An engine may tell no more than the end of a turn that is long. Its start is made up then, as of the time of the oldest
 * record; whose it is, only the records up to the turn's own end tell.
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
 * The number of the next turn that starts when only the `newestRecords` of a snapshot are read. Starts that
 * the snapshot itself leaves out are known only through the engine's own index.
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
