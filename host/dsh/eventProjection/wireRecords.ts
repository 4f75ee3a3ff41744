// Reads the engine's durable events (the stored events of a session) and the snapshot that begins a follow stream.
import { isFilled, isRecord, isWholeNumber, parseJson } from '#shared/simpleValues.ts';

export interface DshWireDurableEvent {
  readonly type: string;
  /** Number of the event in its session. */
  readonly seq: number;
  /** Milliseconds since the epoch. */
  readonly time: number | null;
  readonly data: unknown;
}

export interface DshWireSnapshot {
  readonly cursor: number;
  /** True when the session has records older than the snapshot's. */
  readonly hasMore?: boolean;
  readonly records: readonly DshWireDurableEvent[];
}

export function parseWireDurableEvent(raw: unknown): DshWireDurableEvent | null {
  if (!isRecord(raw) || !isFilled(raw.type) || !isWholeNumber(raw.seq, 0)) return null;
  return { type: raw.type, seq: raw.seq, time: isWholeNumber(raw.time) ? raw.time : null, data: raw.data };
}

export function parseWireSnapshot(raw: unknown): DshWireSnapshot | null {
  if (!isRecord(raw) || !isWholeNumber(raw.cursor, 0)) return null;
  const { cursor, hasMore, records = [] } = raw;
  if (hasMore !== undefined && typeof hasMore !== 'boolean') return null;
  if (!Array.isArray(records)) return null;
  return {
    cursor,
    ...(hasMore === undefined ? {} : { hasMore }),
    records: records
      .map((record) => (isRecord(record) ? parseWireDurableEvent(record.event) : null))
      .filter((event) => event !== null),
  };
}

/**
 * Returns what the running model call had written when the snapshot was taken, as a list of live frames. Null if it had
 * written nothing.
 */
export function parseSnapshotLiveBaseline(raw: unknown): readonly unknown[] | null {
  const live = isRecord(raw) ? raw.assistantStream : null;
  const attempt = isRecord(live) ? live.activeAttempt : null;
  const entries = isRecord(attempt) ? attempt.stream : null;
  return Array.isArray(entries) && entries.length > 0 ? entries : null;
}

/** Reads a field that the engine sends either as an object or as JSON text. Returns null for anything else. */
export function parseMaybeJson(value: unknown): unknown {
  if (typeof value === 'object') return value;
  return isFilled(value) ? (parseJson(value) ?? null) : null;
}

/** Joins the strings in a list and ignores its other values. Returns null if there is no text. */
export function joinTexts(value: unknown): string | null {
  if (!Array.isArray(value)) return null;
  return value.filter((text) => typeof text === 'string').join('') || null;
}

export function firstNonEmptyString(candidates: readonly unknown[]): string | null {
  return candidates.find(isFilled) ?? null;
}

export function asSafeEpochMs(value: unknown): number | null {
  return isWholeNumber(value, 0) ? value : null;
}
