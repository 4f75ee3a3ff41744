// Reads tool calls and their results. The user sees only a short summary of a call's arguments: the query of a search,
// or the capability of a cloud task. For other tools, the summary is empty.
import {
  DSH_CLOUD_DELEGATE_TOOL_ID,
  DSH_TOOL_FAILURE_COPY,
  DSH_TRACE_MASKED,
  RETRIEVAL_TOOL_IDS,
  readCapabilityId,
  truncateTraceText,
} from '#shared/safeTraceProjection.ts';
import { maskMobileNumbers, pathOrUriStart, TOKEN_LIKE_RUN } from '#shared/sensitiveShapes.ts';
import { isFilled, isRecord, textOrEmpty } from '#shared/simpleValues.ts';
import { firstNonEmptyString, parseMaybeJson } from './wireRecords.ts';

export const TOOL_SUMMARY_MAX_CODEPOINTS = 80;
export const TOOL_SUMMARY_MASKED = DSH_TRACE_MASKED;
/** Error codes for which the user sees an explanation. If a result contains several, the first in this list is used. */
export const TOOL_RESULT_FAILURE_COPY_CODES: readonly string[] = Object.freeze(
  Object.keys(DSH_TOOL_FAILURE_COPY),
);

/** These functions mask sensitive text in a summary. They are applied in this order. */
const TOOL_SUMMARY_SENSITIVE_SHAPES: readonly ((text: string) => string)[] = [
  (text) => text.replace(TOKEN_LIKE_RUN, TOOL_SUMMARY_MASKED),
  (text) => maskMobileNumbers(text, () => TOOL_SUMMARY_MASKED),
  maskPathsAndUris,
];

export interface ToolCallInfo {
  readonly callId: string;
  readonly toolId: string;
  /** Paths, tokens and mobile phone numbers are masked. May be empty. */
  readonly summary: string;
}

export interface ToolResultInfo {
  readonly callId: string;
  readonly toolId: string | null;
  readonly isError: boolean;
  readonly errorCode: string | null;
}

export function extractToolCall(data: unknown, seq: number): ToolCallInfo | null {
  if (!isRecord(data)) return null;
  const toolId = toolIdOf(data);
  if (toolId === null) return null;
  return {
    callId: firstNonEmptyString([data.callId, data.id]) ?? callIdFromSeq(seq),
    toolId,
    summary: safeToolCallSummary(toolId, data.arguments),
  };
}

/** True if the call writes a whole file. The result of such a call contains no new information for the model. */
export function isFileWriting(toolId: string, data: unknown): boolean {
  const args = isRecord(data) ? parseMaybeJson(data.arguments) : null;
  return toolId === 'write' || (toolId === 'document_capability' && isRecord(args) && args.action !== 'read');
}

export function extractToolResult(data: unknown, seq: number): ToolResultInfo | null {
  if (!isRecord(data)) return null;
  const message = isRecord(data.message) ? data.message : {};
  const source = isRecord(message.source) ? message.source : {};
  const content: readonly unknown[] = Array.isArray(message.content) ? message.content : [];
  const resultPart = content.filter(isRecord).find((part) => part.type === 'tool-result') ?? {};
  const isError = isFailedResult(data, resultPart);
  return {
    callId:
      firstNonEmptyString([data.callId, data.id, source.callId, resultPart.toolCallId]) ?? callIdFromSeq(seq),
    toolId: toolIdOf(data),
    isError,
    errorCode: isError ? detectFailureCopyCode(errorTextCandidates(data, resultPart)) : null,
  };
}

function toolIdOf(data: Record<string, unknown>): string | null {
  return firstNonEmptyString([data.toolId, data.tool, data.name]);
}

function callIdFromSeq(seq: number): string {
  return `toolcall-${seq}`;
}

/** An error text always means failure. An error object means failure only if there is no `isError` flag. */
function isFailedResult(data: Record<string, unknown>, resultPart: Record<string, unknown>): boolean {
  const flag = data.isError ?? resultPart.isError;
  if (isFilled(data.error)) return true;
  return flag === true || (flag === undefined && isRecord(data.error));
}

function errorTextCandidates(data: Record<string, unknown>, resultPart: Record<string, unknown>): string[] {
  return [data.error, resultPart.error]
    .map((error) => (isRecord(error) ? error.code : error))
    .concat(resultPart.result)
    .filter((text) => typeof text === 'string');
}

function detectFailureCopyCode(texts: readonly string[]): string | null {
  return TOOL_RESULT_FAILURE_COPY_CODES.find((code) => texts.some((text) => text.includes(code))) ?? null;
}

export function safeToolCallSummary(toolId: string, callArguments: unknown): string {
  if (toolId === DSH_CLOUD_DELEGATE_TOOL_ID) return safeCloudDelegateSummary(callArguments);
  if (!RETRIEVAL_TOOL_IDS.includes(toolId)) return '';
  const parsed = parseMaybeJson(callArguments);
  const query = isRecord(parsed) ? textOrEmpty(parsed.query) : '';
  const summary = TOOL_SUMMARY_SENSITIVE_SHAPES.reduce((text, mask) => mask(text), query).trim();
  return truncateTraceText(summary, TOOL_SUMMARY_MAX_CODEPOINTS);
}

export function safeCloudDelegateSummary(callArguments: unknown): string {
  const parsed = parseMaybeJson(callArguments);
  return isRecord(parsed) ? readCapabilityId(parsed.capabilityId) : '';
}

/** Masks paths and URIs, each up to the next white space. */
function maskPathsAndUris(text: string): string {
  return text.replace(/\S+/g, (word) => {
    const start = pathOrUriStart(word);
    return start === -1 ? word : word.slice(0, start) + TOOL_SUMMARY_MASKED;
  });
}
