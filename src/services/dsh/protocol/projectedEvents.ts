// Guards of what the page is shown of a session: projected events and the records nested in them. Each takes
// any value, answers true or false, and never throws or repairs.
import {
  filledText,
  hasShape,
  isBoolean,
  isText,
  optional,
  type RecordShape,
  type ShapeOf,
  tellingText,
  text,
  textLike,
  type ValueRule,
} from '../recordShape.ts';
import { isListOf, isRecord, isTextUpTo, isWholeNumber, ownValue } from '../text.ts';
import { DSH_APPROVAL_RISK_LEVELS, DSH_BRIDGE_LIMITS, isDtoId } from './bridgeTables.ts';
import type {
  CitationDto,
  DshProjectedEventDto,
  DshQuestionItemDto,
  DshQuestionOptionDto,
  ProjectedEventType,
  ShownEventFields,
} from './eventFields.ts';
import { type ArtifactRef, isOneOf, isSafeOpaqueUri } from './guards.ts';

export type ArtifactRefDto = ArtifactRef;

export type { CitationDto, DshQuestionItemDto, DshQuestionOptionDto };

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
const THINKING = {
  thinkingElapsedMs: isOptionalThinkingElapsedMs,
  thinkingText: isOptionalThinkingText,
};

/** The keys that each type adds to those of every event. */
const EVENT_SHAPES: { readonly [Type in ProjectedEventType]: ShapeOf<Required<ShownEventFields[Type]>> } = {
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
  'turn.completed': { turnId: isDtoId, ...THINKING, gateNotice: isOptionalGateNotice },
  'turn.failed': {
    turnId: isDtoId,
    code: textLike(FAILURE_CODE_PATTERN),
    message: eventTextOrNone,
    ...THINKING,
  },
  'turn.cancelled': { turnId: isDtoId, ...THINKING },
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

/** The complete key list of each projected event, in order. */
export const PROJECTED_EVENT_ALLOWED_KEYS = Object.freeze(
  Object.fromEntries(
    Object.entries(EVENT_SHAPES).map(([type, shape]) => [type, Object.keys({ ...EVERY_EVENT, ...shape })]),
  ),
) as unknown as Readonly<Record<ProjectedEventType, readonly string[]>>;

export function isDshProjectedEventDto(value: unknown): value is DshProjectedEventDto {
  const shape = isRecord(value) ? ownValue<RecordShape>(EVENT_SHAPES, value.type) : undefined;
  return shape !== undefined && hasShape(value, { ...EVERY_EVENT, ...shape });
}
