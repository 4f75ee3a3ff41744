// Reads the output of an attempt, which is one call of the model. The output arrives in live frames, and the engine
// also stores all of it in one event. Several pieces of text may be packed into one entry.
import { isRecord, isWholeNumber, textOrEmpty } from '#shared/simpleValues.ts';
import { asSafeEpochMs, firstNonEmptyString, joinTexts, parseMaybeJson } from './wireRecords.ts';

export const PACKED_RUN_TYPES = Object.freeze([
  'text-chunks',
  'reasoning-chunks',
  'tool-call-chunks',
] as const);

export type AttemptStreamRecord =
  | {
      readonly kind: 'bare-chunk';
      readonly time: number | null;
      readonly chunk: Readonly<Record<string, unknown>>;
    }
  | {
      readonly kind: 'packed-run';
      readonly type: (typeof PACKED_RUN_TYPES)[number];
      readonly record: Readonly<Record<string, unknown>>;
    };

export interface ReasoningTimeSpan {
  readonly firstMs: number;
  readonly lastMs: number;
}

export interface AttemptFailure {
  readonly code: string;
  readonly message: string;
}

/** True if frames of this type can have answer text in their own fields, not only in `chunk`. */
export function isTextCarryingFrameType(type: unknown): boolean {
  return type === 'assistant-stream' || type === 'text-chunks';
}

export function parseLiveDeltaText(frame: unknown): string | null {
  if (!isRecord(frame)) return null;
  const carriesText = isTextCarryingFrameType(frame.type);
  const packed = carriesText ? joinTexts(frame.texts) : null;
  if (packed !== null) return packed;
  const candidates = carriesText ? [frame.delta, frame.text] : [];
  const { chunk } = frame;
  if (isRecord(chunk)) {
    if (chunk.type === undefined) candidates.push(chunk.delta);
    if (chunk.type === undefined || chunk.type === 'text-delta' || chunk.type === 'text-chunks')
      candidates.push(chunk.text, joinTexts(chunk.texts));
  }
  return firstNonEmptyString(candidates);
}

export function parseLiveReasoningText(frame: unknown): string | null {
  if (!isRecord(frame)) return null;
  const packed = frame.type === 'reasoning-chunks' ? joinTexts(frame.texts) : null;
  const { chunk } = frame;
  if (packed !== null || !isRecord(chunk)) return packed;
  if (chunk.type === 'reasoning-delta') return firstNonEmptyString([chunk.text]);
  return chunk.type === 'reasoning-chunks' ? joinTexts(chunk.texts) : null;
}

/** True if the frame contains a piece of an answer, of reasoning or of a tool call. */
export function isModelOutput(frame: unknown): boolean {
  const { type, chunk } = isRecord(frame) ? frame : {};
  const kind = textOrEmpty(isRecord(chunk) ? chunk.type : type);
  return (
    kind.startsWith('tool-call') || (parseLiveDeltaText(frame) ?? parseLiveReasoningText(frame)) !== null
  );
}

export function parseLiveFrameId(frame: unknown): string | null {
  return isRecord(frame) ? firstNonEmptyString([frame.id ?? frame.frameId]) : null;
}

export function parseLiveReasoningFrameTime(frame: unknown): number | null {
  return isRecord(frame) ? (asSafeEpochMs(frame.time0) ?? asSafeEpochMs(frame.time)) : null;
}

/** Returns the data with `stream` parsed from JSON, for callers that read the stream several times. */
export function withParsedStream(data: unknown): unknown {
  return isRecord(data) && typeof data.stream === 'string'
    ? { ...data, stream: parseMaybeJson(data.stream) }
    : data;
}

export function parseAttemptStreamRecords(data: unknown): AttemptStreamRecord[] {
  const entries = isRecord(data) ? parseMaybeJson(data.stream) : null;
  return Array.isArray(entries) ? entries.map(parseStreamEntry).filter((record) => record !== null) : [];
}

function parseStreamEntry(entry: unknown): AttemptStreamRecord | null {
  if (!isRecord(entry)) return null;
  const { type, time, chunk } = entry;
  if (type === 'chunk' && isRecord(chunk))
    return { kind: 'bare-chunk', time: isWholeNumber(time) ? time : null, chunk };
  const packedType = PACKED_RUN_TYPES.find((packed) => packed === type);
  return packedType === undefined ? null : { kind: 'packed-run', type: packedType, record: entry };
}

/** Returns the pieces of reasoning in their order. Pieces without text are included, because their times are needed. */
function reasoningPieces(data: unknown): { readonly text: unknown; readonly time: number | null }[] {
  return parseAttemptStreamRecords(data).flatMap((record) => {
    if (record.kind === 'packed-run')
      return record.type === 'reasoning-chunks'
        ? { text: joinTexts(record.record.texts), time: asSafeEpochMs(record.record.time0) }
        : [];
    return record.chunk.type === 'reasoning-delta' ? { text: record.chunk.text, time: record.time } : [];
  });
}

export function extractAttemptReasoningText(data: unknown): string | null {
  return joinTexts(reasoningPieces(data).map((piece) => piece.text));
}

/** Returns the earliest and the latest time of the attempt's reasoning, or null if no piece of it has a time. */
export function extractAttemptReasoningTimeSpan(data: unknown): ReasoningTimeSpan | null {
  const times = reasoningPieces(data)
    .map((piece) => piece.time)
    .filter((time) => time !== null);
  if (times.length === 0) return null;
  return {
    firstMs: times.reduce((first, time) => Math.min(first, time)),
    lastMs: times.reduce((last, time) => Math.max(last, time)),
  };
}

export function extractAttemptFailure(data: unknown): AttemptFailure | null {
  for (const record of parseAttemptStreamRecords(data)) {
    if (record.kind !== 'bare-chunk' || record.chunk.type !== 'finish') continue;
    const { reason } = record.chunk;
    if (!isRecord(reason) || reason.kind !== 'error' || !isRecord(reason.failure)) continue;
    const { code, message } = reason.failure;
    return { code: textOrEmpty(code), message: textOrEmpty(message) };
  }
  return null;
}
