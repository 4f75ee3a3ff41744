// Checks what a call to the document tool asks for, before any work is done.
import { isBlank, textOrEmpty } from '#shared/simpleValues.ts';
import { DOCUMENT_REFUSAL_STATUSES } from '../documentWorker/documentTool.ts';
import { TURN_RESOURCE_PATTERN } from '../documentWorker/turnResource.ts';
import { refuseCall, replaceMarkersInCall, type ToolCall } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import { type GenerateFormat, isGenerateFormat } from './outputs.ts';

/**
 * Counted in UTF-16 units after markers are replaced, so inserted text counts towards the limit.
 */
const GENERATE_CONTENT_MAX_CHARS = 60_000;
const GENERATE_FILENAME_MAX_CHARS = 80;

const STATUS_BY_REASON = {
  ...DOCUMENT_REFUSAL_STATUSES,
  BAD_RESOURCE_ID: 400,
  WRITE_FAILED: 500,
  INTERNAL: 500,
} as const;

/**
 * The reason sets both the code and the default status: BAD_RESOURCE_ID gives
 * `DOCUMENT_TOOL_BAD_RESOURCE_ID` with 400, unless the caller passes another status.
 */
export function refuse(
  reason: keyof typeof STATUS_BY_REASON,
  {
    message,
    status = STATUS_BY_REASON[reason],
  }: { readonly message?: string; readonly status?: number } = {},
): ToolEndpointOutcome {
  return refuseCall(status, `DOCUMENT_TOOL_${reason}`, message);
}

/**
 * The type is derived from this list, so the runtime check and the type can't drift apart.
 */
const ACTIONS = ['read', 'convert_to_pdf', 'generate'] as const;
export type DocumentAction = (typeof ACTIONS)[number];

export interface DocumentRequest {
  /**
   * The call as received; only the fields below come from the input with its markers replaced.
   */
  readonly call: ToolCall;
  readonly action: DocumentAction;
  /** The attached file to work on. Empty if the model sends the text itself. */
  readonly resourceId: string;
  readonly content: string;
  readonly format: GenerateFormat;
  readonly fileName: string;
}

export function readDocumentRequest(call: ToolCall): DocumentRequest | ToolEndpointOutcome {
  const { input } = replaceMarkersInCall(call);
  const action = ACTIONS.find((known) => known === input.action);
  if (!action) return refuse('BAD_REQUEST');
  const resourceId = textOrEmpty(input.resourceId);
  const common = { call, action, resourceId, content: '', format: 'docx', fileName: '' } as const;
  // Only `generate` without an id may skip the pattern check. An id that is given must match it
  // for each action.
  const isResourceOptional = action === 'generate' && resourceId === '';
  if (!isResourceOptional && !TURN_RESOURCE_PATTERN.test(resourceId)) return refuse('BAD_RESOURCE_ID');
  if (action !== 'generate') return common;

  const content = textOrEmpty(input.content);
  const hasContent = !isBlank(content);
  // Exactly one source is allowed. With both, `true === true` refuses; with neither, `false ===
  // false` refuses too. Blank content counts as none.
  if (hasContent === (resourceId !== '') || content.length > GENERATE_CONTENT_MAX_CHARS)
    return refuse('BAD_REQUEST');
  const format = textOrEmpty(input.format) || 'docx';
  if (!isGenerateFormat(format)) return refuse('UNSUPPORTED');
  const fileName = textOrEmpty(input.fileName);
  if (fileName.length > GENERATE_FILENAME_MAX_CHARS) return refuse('BAD_REQUEST');
  return { ...common, content, format, fileName };
}
