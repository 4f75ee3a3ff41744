// Checks what a call to one of the reading tools asks for, before any file is read.
import { isRecord, parseJson, textOrEmpty } from '#shared/simpleValues.ts';
import { LF_ID_PATTERN } from '#shared/workspaceResourceRef.ts';
import { DOCUMENT_REFUSAL_STATUSES } from '../documentWorker/documentTool.ts';
import { TURN_RESOURCE_PATTERN } from '../documentWorker/turnResource.ts';
import { refuseCall, type ToolCall, toolCallOf } from '../tools/toolCall.ts';
import type { DocumentReadingToolId } from '../tools/toolFaces.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import { isReadingTool, READING_TOOLS } from './readingTools.ts';

/**
 * The limit is passed to `toolCallOf`, which checks the request id itself; the other limits are
 * applied in this file.
 */
const MAX_REQUEST_ID_LENGTH = 128;
/** How many files a call may name. Applies to all tools that read files. */
const MAX_RETROSPECTIVE_MATERIALS = 8;
const FOCUS_MAX_CHARS = 500;
const MAX_OPTION_LENGTH = 50;

/**
 * The four `BAD_` entries come after the spread, so their 400 holds even if the shared table has
 * the same key. The keys are also the only reasons that `refuse` accepts.
 */
const STATUS_BY_REASON = {
  ...DOCUMENT_REFUSAL_STATUSES,
  BAD_RESOURCE: 400,
  BAD_FOCUS: 400,
  BAD_IDENTITY: 400,
  BAD_OUTPUT_STYLE: 400,
} as const;

/**
 * Builds the refusal from a reason: `refuse('BAD_FOCUS')` gives status 400 and the code
 * DOCUMENT_READING_BAD_FOCUS. A caller may pass another status or add a message for the reader.
 */
export function refuse(
  reason: keyof typeof STATUS_BY_REASON,
  {
    message,
    status = STATUS_BY_REASON[reason],
  }: { readonly message?: string; readonly status?: number } = {},
): ToolEndpointOutcome {
  return refuseCall(status, `DOCUMENT_READING_${reason}`, message);
}

/** A call to one of the tools in `READING_TOOLS`. */
export interface MaterialCall extends ToolCall {
  readonly toolId: DocumentReadingToolId;
}

/**
 * Returns the call, or a refusal as an outcome, so callers must tell the two apart. The lengths
 * are checked before the tool id: an identity of 51 characters gives BAD_IDENTITY even if the tool
 * is unknown.
 */
export function readMaterialCall(body: string): MaterialCall | ToolEndpointOutcome {
  const input = parseJson(body);
  if (!isRecord(input)) return refuse('BAD_REQUEST');
  const isTooLong = (key: string) => textOrEmpty(input[key]).length > MAX_OPTION_LENGTH;
  if (isTooLong('identity')) return refuse('BAD_IDENTITY');
  if (['monitoringType', 'predictionType', 'predictor'].some(isTooLong)) return refuse('BAD_REQUEST');
  const call = toolCallOf(input, { maxRequestIdLength: MAX_REQUEST_ID_LENGTH });
  return call !== null && isMaterialCall(call) ? call : refuse('BAD_REQUEST');
}

function isMaterialCall(call: ToolCall): call is MaterialCall {
  return isReadingTool(call.toolId);
}

/**
 * A checked call that reads files. `resources` names them: r1 is the first attached file, other files have their ids.
 */
export interface ReadingRequest {
  readonly call: MaterialCall;
  readonly resources: readonly string[];
  /** The arguments of the call, for the permission check. */
  readonly details: Readonly<Record<string, unknown>>;
}

export function readReadingRequest(call: MaterialCall): ReadingRequest | ToolEndpointOutcome {
  const { input, toolId } = call;
  // Without either field this becomes `[undefined]`, which fails `isResource`. An empty
  // `resources` list passes `every` and is refused by the length check below.
  const requestedResources: readonly unknown[] = Array.isArray(input.resources)
    ? input.resources
    : [input.resource];
  if (!requestedResources.every(isResource)) return refuse('BAD_RESOURCE');
  // Repeats are removed before counting, so `['r2', 'r2']` is one file and is reported below as a
  // single `resource`. The order of the first mentions is kept.
  const resources = [...new Set(requestedResources)];
  if (resources.length === 0 || resources.length > MAX_RETROSPECTIVE_MATERIALS) return refuse('BAD_RESOURCE');
  if (textOrEmpty(input.focus).length > FOCUS_MAX_CHARS) return refuse('BAD_FOCUS');
  const outputStyle = textOrEmpty(input.outputStyle);
  // An empty or missing style is accepted; a given one must be in the tool's own list, so 'formal'
  // passes for document_writing but not for document_reading.
  if (outputStyle !== '' && !READING_TOOLS[toolId].outputStyles.includes(outputStyle))
    return refuse('BAD_OUTPUT_STYLE');
  if (toolId === 'element_indictment' && textOrEmpty(input.templateId) === '')
    return refuse('BAD_REQUEST', { message: '缺少 templateId（请先执行 query 选择模板）' });

  // Empty texts are dropped, so the permission check gets only the options that the call really
  // set.
  const texts = ['identity', 'monitoringType', 'predictionType', 'predictor', 'focus', 'outputStyle']
    .map((key) => [key, textOrEmpty(input[key])] as const)
    .filter(([, value]) => value !== '');
  const files = resources.length > 1 ? { resources } : { resource: resources[0] };
  return { call, resources, details: { ...files, ...Object.fromEntries(texts) } };
}

function isResource(value: unknown): value is string {
  return typeof value === 'string' && (TURN_RESOURCE_PATTERN.test(value) || LF_ID_PATTERN.test(value));
}
