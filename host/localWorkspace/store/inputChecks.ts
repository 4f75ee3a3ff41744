// Checks the values that callers pass to the workspace store: ids, bytes and limits.
import { storeError } from './errors.ts';

export {
  LF_ID_PATTERN as FILE_ID_PATTERN,
  LWS_ID_PATTERN as WORKSPACE_ID_PATTERN,
} from '#shared/workspaceResourceRef.ts';

export const BACKUP_ID_PATTERN = /^lfb_[a-f0-9]{32}$/;
export const CANDIDATE_ID_PATTERN = /^ac_[a-f0-9]{32}$/;
/** Ids of the chat sessions that can have attachments. */
export const ATTACHMENT_SESSION_ID_PATTERN = /^dshs_[a-zA-Z0-9]{8,128}$/;
/** A UUID of version 1 to 5. Two ids that differ only in letter case are different ids. */
export const CONVERSATION_WORKSPACE_ID_PATTERN =
  /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

export function isMatch(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}

/** Returns the value if it matches the pattern. Otherwise throws "<label> invalid". */
export function assertId(value: unknown, pattern: RegExp, label: string): string {
  if (!isMatch(value, pattern)) throw new Error(`${label} invalid`);
  return value;
}

/** Converts a text to the bytes to write. Throws if it isn't a string: a missing text must not empty a document. */
export function textBuffer(value: unknown): Buffer {
  if (typeof value !== 'string') throw storeError('BINARY_CONTENT_INVALID');
  return Buffer.from(value);
}

/** Returns the caller's bytes as a Buffer. If they are a view of a larger ArrayBuffer, returns only the viewed part. */
export function binaryBuffer(value: unknown): Buffer {
  if (value instanceof ArrayBuffer) return Buffer.from(value);
  if (!ArrayBuffer.isView(value)) throw storeError('BINARY_CONTENT_INVALID');
  return Buffer.from(value.buffer, value.byteOffset, value.byteLength);
}

/** Returns the limit as a whole number from 1 to `maximum`. Uses the default if the limit is 0 or not a number. */
export function clampLimit(value: unknown, defaultValue: number, maximum = Number.POSITIVE_INFINITY): number {
  return Math.floor(Math.min(Math.max(Number(value) || defaultValue, 1), maximum));
}
