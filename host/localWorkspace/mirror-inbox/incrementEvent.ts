// Checks a message change that came from the cloud, and converts it for storage.
import { isRecord, isWholeNumber, textOrEmpty, toText } from '#shared/simpleValues.ts';

const MAX_ID_LENGTH = 200;
const MAX_EVENT_TEXT_BYTES = 1024 * 1024;

export type NormalizedEvent =
  | { readonly kind: 'tombstone'; readonly syncSeq: number; readonly messageId: string }
  | {
      readonly kind: 'upsert';
      readonly syncSeq: number;
      readonly messageId: string;
      readonly role: string;
      readonly content: string;
      readonly createdAt: string;
      readonly requestId: string;
      readonly resultVersion: number | null;
      readonly contentDigest: string;
      readonly metadataJson: string;
      /** Null if the event has no list of citations. */
      readonly citationsJson: string | null;
    };

/** Returns null if the event is invalid or too long to be stored. */
export function normalizeIncrementEvent(raw: unknown): NormalizedEvent | null {
  if (!isRecord(raw)) return null;
  const messageId = toText(raw.message_id).trim();
  const syncSeq = sequenceOf(raw);
  if (!isBoundedId(messageId) || syncSeq === null) return null;
  if (raw.kind === 'tombstone') return { kind: 'tombstone', syncSeq, messageId };
  if (raw.kind !== 'upsert') return null;

  const content = textOrEmpty(raw.content);
  const metadata = isRecord(raw.metadata) ? raw.metadata : {};
  const metadataJson = JSON.stringify(metadata);
  const citationsJson = Array.isArray(raw.citations) ? JSON.stringify(raw.citations) : null;
  if (![content, metadataJson, citationsJson ?? ''].every(fitsLimit)) return null;
  return {
    kind: 'upsert',
    syncSeq,
    messageId,
    role: toText(raw.role),
    content,
    createdAt: toText(raw.created_at),
    requestId: textOrEmpty(metadata.request_id),
    resultVersion: toSafeNumber(metadata.result_version),
    contentDigest: textOrEmpty(metadata.content_digest),
    metadataJson,
    citationsJson,
  };
}

/** Returns the event's position in its conversation, or null. Works even if the rest of the event is invalid. */
export function sequenceOf(raw: unknown): number | null {
  const sequence = isRecord(raw) ? toSafeNumber(raw.sync_seq) : null;
  return isWholeNumber(sequence, 0) ? sequence : null;
}

/**
 * Converts the value like `Number`, so null becomes 0. Returns null if the value is missing or not numeric, or if the
 * number is too large to be read back from the database.
 */
export function toSafeNumber(value: unknown): number | null {
  const number = value === undefined ? Number.NaN : Number(value);
  return Math.abs(number) <= Number.MAX_SAFE_INTEGER ? number : null;
}

export function isBoundedId(id: unknown): id is string {
  return typeof id === 'string' && id.trim().length >= 1 && id.trim().length <= MAX_ID_LENGTH;
}

function fitsLimit(text: string): boolean {
  return Buffer.byteLength(text) <= MAX_EVENT_TEXT_BYTES;
}
