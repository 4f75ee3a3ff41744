// Guards of what the page is shown of a session: projected events and the records nested in them. Each takes
// any value, answers true or false, and never throws or repairs.
import {
  filledText,
  hasShape,
  isBoolean,
  isText,
  optional,
  type RecordShape,
  tellingText,
  text,
  textLike,
  type ValueRule,
} from '../recordShape.ts';
import { isListOf, isRecord, isTextUpTo, isWholeNumber, ownValue } from '../text.ts';
import {
  DSH_APPROVAL_RISK_LEVELS,
  DSH_BRIDGE_LIMITS,
  type DshProjectedEventDto,
  isDtoId,
  type PROJECTED_EVENT_ALLOWED_KEYS,
  type ProjectedEventType,
} from './bridgeTables.ts';
import { type ArtifactRef, isOneOf, isSafeOpaqueUri } from './guards.ts';

export type ArtifactRefDto = ArtifactRef;

export interface CitationDto {
  readonly document_title: string;
  readonly chunk_text?: string | null;
  readonly doc_id?: string | null;
  readonly category?: string | null;
  readonly publish_date?: string | null;
  readonly effective_status?: string | null;
  readonly source_url?: string | null;
  readonly score?: number | null;
  readonly metadata?: Readonly<Record<string, unknown>>;
}

export interface DshQuestionOptionDto {
  readonly label: string;
  readonly description?: string;
}

export interface DshQuestionItemDto {
  readonly id: string;
  readonly question: string;
  readonly header?: string;
  readonly detail?: string;
  readonly options?: readonly DshQuestionOptionDto[];
  readonly multiSelect?: true;
}

export const MAX_CITATIONS_PER_EVENT = 50;
const MAX_CITATION_TITLE_LENGTH = 500;
const MAX_OPAQUE_URI_LENGTH = 512;

/** Form of the codes with which turns and tool calls fail. */
export const FAILURE_CODE_PATTERN = /^[A-Za-z0-9._-]{1,64}$/;
const PROGRESS_CAPABILITY_ID_PATTERN = /^[a-z0-9][a-z0-9.-]{0,63}$/;

/** A bounded URI that tells nothing about a place on this machine. */
export function isOpaqueUri(value: unknown): value is string {
  return isTextUpTo(value, MAX_OPAQUE_URI_LENGTH) && isSafeOpaqueUri(value);
}

const ARTIFACT_REF: RecordShape = {
  artifactId: isDtoId,
  uri: isOpaqueUri,
  displayName: optional(isText),
  mimeType: optional(isText),
  version: optional(isText),
};

export function isArtifactRefDto(value: unknown): value is ArtifactRefDto {
  return hasShape(value, ARTIFACT_REF);
}

const isOptionalTextOrNull = optional((value) => value === null || isText(value));

const CITATION: RecordShape = {
  document_title: tellingText(MAX_CITATION_TITLE_LENGTH),
  chunk_text: isOptionalTextOrNull,
  doc_id: isOptionalTextOrNull,
  category: isOptionalTextOrNull,
  publish_date: isOptionalTextOrNull,
  effective_status: isOptionalTextOrNull,
  source_url: isOptionalTextOrNull,
  score: optional((value) => value === null || typeof value === 'number'),
  metadata: optional(isRecord),
};

export function isCitationDto(value: unknown): value is CitationDto {
  return hasShape(value, CITATION);
}

const QUESTION_OPTION: RecordShape = {
  label: tellingText(DSH_BRIDGE_LIMITS.maxQuestionLabelLength),
  description: optional(text(DSH_BRIDGE_LIMITS.maxQuestionDescriptionLength)),
};

function isQuestionOption(value: unknown): value is DshQuestionOptionDto {
  return hasShape(value, QUESTION_OPTION);
}

const QUESTION_ITEM: RecordShape = {
  id: isDtoId,
  question: tellingText(DSH_BRIDGE_LIMITS.maxQuestionTextLength),
  header: optional(filledText(DSH_BRIDGE_LIMITS.maxQuestionLabelLength)),
  detail: optional(filledText(DSH_BRIDGE_LIMITS.maxQuestionDescriptionLength)),
  options: optional((value) =>
    isListOf(value, isQuestionOption, 1, DSH_BRIDGE_LIMITS.maxQuestionOptionsPerItem),
  ),
  multiSelect: optional((value) => value === true),
};

function isQuestionItem(value: unknown): value is DshQuestionItemDto {
  return hasShape(value, QUESTION_ITEM);
}

/** The questions of one card, whose ids tell their answers apart. */
export function isDshQuestionItemDtoList(value: unknown): value is readonly DshQuestionItemDto[] {
  return (
    isListOf(value, isQuestionItem, 1, DSH_BRIDGE_LIMITS.maxQuestionItemsPerRequest) &&
    new Set(value.map((item) => item.id)).size === value.length
  );
}

const isCount: ValueRule = (value) => isWholeNumber(value, 0);
const eventText = filledText(DSH_BRIDGE_LIMITS.maxProjectedEventTextLength);
const eventTextOrNone = text(DSH_BRIDGE_LIMITS.maxProjectedEventTextLength);
const approvalText = filledText(DSH_BRIDGE_LIMITS.maxApprovalSummaryLength);

export const isOptionalStartedAtMs = optional(isCount);
export const isOptionalThinkingElapsedMs = optional(isCount);
export const isOptionalThinkingText = optional(eventText);
export const isOptionalGateNotice = optional(eventText);

const EVERY_EVENT = { seq: isCount, type: isText, sessionId: isDtoId } satisfies RecordShape;
const TURN_TEXT = { turnId: isDtoId, text: eventText };
const TURN_END = {
  turnId: isDtoId,
  thinkingElapsedMs: isOptionalThinkingElapsedMs,
  thinkingText: isOptionalThinkingText,
};

/** The keys that each type adds to those of every event, complete against the table of allowed keys. */
const EVENT_SHAPES: {
  readonly [Type in ProjectedEventType]: Readonly<
    Record<Exclude<(typeof PROJECTED_EVENT_ALLOWED_KEYS)[Type][number], keyof typeof EVERY_EVENT>, ValueRule>
  >;
} = {
  'session.created': {},
  'turn.started': { turnId: isDtoId, startedAtMs: isOptionalStartedAtMs },
  'answer.delta': TURN_TEXT,
  'answer.replace': TURN_TEXT,
  'thinking.delta': TURN_TEXT,
  'thinking.replace': TURN_TEXT,
  'tool.proposed': { callId: isDtoId, toolId: isDtoId, summary: eventTextOrNone },
  'tool.started': { callId: isDtoId, toolId: isDtoId },
  'tool.completed': {
    callId: isDtoId,
    toolId: isDtoId,
    isError: isBoolean,
    errorCode: optional(textLike(FAILURE_CODE_PATTERN)),
  },
  'turn.completed': { ...TURN_END, gateNotice: isOptionalGateNotice },
  'turn.failed': { ...TURN_END, code: textLike(FAILURE_CODE_PATTERN), message: eventTextOrNone },
  'turn.cancelled': TURN_END,
  'artifact.created': { artifact: isArtifactRefDto },
  'approval.requested': {
    approvalId: isDtoId,
    risk: (value) => isOneOf(value, DSH_APPROVAL_RISK_LEVELS),
    summary: approvalText,
    expiresAt: optional((value) => isWholeNumber(value)),
    operation: optional(approvalText),
    target: optional(approvalText),
    rememberable: optional(isBoolean),
  },
  'citations.attached': {
    taskId: isDtoId,
    citations: (value) => isListOf(value, isCitationDto, 0, MAX_CITATIONS_PER_EVENT),
  },
  'cloud.progress': {
    taskId: isDtoId,
    stage: isDtoId,
    title: eventText,
    capabilityId: optional(textLike(PROGRESS_CAPABILITY_ID_PATTERN)),
  },
  'question.requested': { questionId: isDtoId, questions: isDshQuestionItemDtoList },
};

export function isDshProjectedEventDto(value: unknown): value is DshProjectedEventDto {
  const shape = isRecord(value) ? ownValue<RecordShape>(EVENT_SHAPES, value.type) : undefined;
  return shape !== undefined && hasShape(value, { ...EVERY_EVENT, ...shape });
}
