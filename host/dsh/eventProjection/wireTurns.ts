// Reads the data of a turn's stored events: the start and end of the turn, the user's prompt, the assistant's text, and
// the files that are presented to the user.
import { isId } from '#shared/protocol/index.ts';
import { isFilled, isRecord, isWholeNumber } from '#shared/simpleValues.ts';
import { joinTexts, parseMaybeJson } from './wireRecords.ts';

export const MAX_PRESENTED_FILES_PER_EVENT = 32;

export interface StopReason {
  readonly kind: string;
  readonly errorCode?: string;
  readonly errorMessage?: string;
}

export interface PresentedFile {
  readonly path: string;
  readonly description: string | null;
}

export interface PresentedFiles {
  /** The engine's own number for the turn. The host's number may differ. */
  readonly turn: number;
  readonly callId: string;
  readonly files: readonly PresentedFile[];
}

export function extractTurnNumber(data: unknown): number | null {
  return isRecord(data) && isWholeNumber(data.turn, 1) ? data.turn : null;
}

export function extractStopReason(data: unknown): StopReason | null {
  const reason = isRecord(data) ? parseMaybeJson(data.reason) : null;
  if (!isRecord(reason) || !isFilled(reason.kind)) return null;
  const { code, message } = isRecord(reason.error) ? reason.error : {};
  return {
    kind: reason.kind,
    ...(isFilled(code) ? { errorCode: code } : {}),
    ...(typeof message === 'string' ? { errorMessage: message } : {}),
  };
}

export function extractAssistantFinalText(data: unknown): string | null {
  if (!isRecord(data)) return null;
  const nested = isRecord(data.message) ? joinTextParts(data.message.content) : null;
  return nested ?? joinTextParts(data.content);
}

export function joinTextParts(content: unknown): string | null {
  if (!Array.isArray(content)) return null;
  return joinTexts(content.map((part) => (isRecord(part) && part.type === 'text' ? part.text : null)));
}

/** Returns null for messages that the user didn't write. */
export function extractUserPrompt(data: unknown): { readonly messageId: string } | null {
  if (!isRecord(data) || !isRecord(data.source) || data.source.kind !== 'user') return null;
  return isFilled(data.id) ? { messageId: data.id } : null;
}

/** Returns null if there are no files or too many, or if any entry is invalid. */
export function extractPresentedFiles(data: unknown): PresentedFiles | null {
  if (!isRecord(data) || !isWholeNumber(data.turn, 1) || !isId(data.callId)) return null;
  if (!Array.isArray(data.files) || data.files.length > MAX_PRESENTED_FILES_PER_EVENT) return null;
  const files = data.files.map(readPresentedFile);
  if (files.length === 0 || files.includes(null)) return null;
  return { turn: data.turn, callId: data.callId, files: files as PresentedFile[] };
}

/**
 * Returns the files in a list that `extractPresentedFiles` has refused. The user doesn't get them, but can be told
 * their names.
 */
export function extractRefusedFiles(data: unknown): readonly Pick<PresentedFile, 'path'>[] {
  const files = isRecord(data) && Array.isArray(data.files) ? data.files : [];
  return files.flatMap((entry) => (isRecord(entry) && isFilled(entry.path) ? { path: entry.path } : []));
}

function readPresentedFile(entry: unknown): PresentedFile | null {
  if (!isRecord(entry)) return null;
  const { path, description } = entry;
  if (!isFilled(path) || path.includes('\0')) return null;
  if (description !== undefined && typeof description !== 'string') return null;
  return { path, description: description ?? null };
}
