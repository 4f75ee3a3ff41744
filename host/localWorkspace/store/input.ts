// Checks of what callers hand to the workspace store: ids, bytes and limits.
import { storeError } from './errors.ts';

export {
  LF_ID_PATTERN as FILE_ID_PATTERN,
  LWS_ID_PATTERN as WORKSPACE_ID_PATTERN,
} from '../../../src/services/dsh/workspaceResourceRef.ts';

export const BACKUP_ID_PATTERN = /^lfb_[a-f0-9]{32}$/;
export const CANDIDATE_ID_PATTERN = /^ac_[a-f0-9]{32}$/;
/** The chat sessions of the engine that can hold attachments. */
export const ATTACHMENT_SESSION_ID_PATTERN = /^dshs_[a-zA-Z0-9]{8,128}$/;
/** A UUID of version 1 to 5, compared as exact text. */
export const CONVERSATION_WORKSPACE_ID_PATTERN =
  /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

export function isMatch(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}

/** Gives the value back, or fails with "<label> invalid". */
export function assertId(value: unknown, pattern: RegExp, label: string): string {
  if (!isMatch(value, pattern)) throw new Error(`${label} invalid`);
  return value;
}

/** A caller's text as it is written. What is no text is refused: an absent one must not empty a document. */
export function textBuffer(value: unknown): Buffer {
  if (typeof value !== 'string') throw storeError('BINARY_CONTENT_INVALID');
  return Buffer.from(value);
}

/** The bytes that a caller handed over; only the viewed part of a larger block counts. */
export function binaryBuffer(value: unknown): Buffer {
  if (value instanceof ArrayBuffer) return Buffer.from(value);
  if (!ArrayBuffer.isView(value)) throw storeError('BINARY_CONTENT_INVALID');
  return Buffer.from(value.buffer, value.byteOffset, value.byteLength);
}

/** A caller's limit: 0 or what is no number gives the default; then whole and between 1 and the maximum. */
export function clampLimit(value: unknown, defaultValue: number, maximum = Number.POSITIVE_INFINITY): number {
  return Math.floor(Math.min(Math.max(Number(value) || defaultValue, 1), maximum));
}
