// Type guards for the events that the page gets, and for the records inside these events. They can be called with any
// value.
import {
  filledTextUpTo,
  hasShape,
  isBoolean,
  isText,
  nonBlankTextUpTo,
  optional,
  type RecordShape,
  type ShapeOf,
  textMatching,
  textUpTo,
  type ValueRule,
} from '../recordShape.ts';
import { isListOf, isRecord, isTextUpTo, isWholeNumber, ownValue } from '../simpleValues.ts';
import { DSH_APPROVAL_RISK_LEVELS, DSH_BRIDGE_LIMITS, isDtoId } from './bridgeTables.ts';
import type {
  CitationDto,
  DshProjectedEventDto,
  DshQuestionItemDto,
  DshQuestionOptionDto,
  PageEventFields,
  ProjectedEventType,
} from './eventFields.ts';
import { type ArtifactRef, isOneOf, isSafeOpaqueUri } from './guards.ts';

export type ArtifactRefDto = ArtifactRef;

export type { CitationDto, DshQuestionItemDto, DshQuestionOptionDto };

export const MAX_CITATIONS_PER_EVENT = 50;
const MAX_CITATION_TITLE_LENGTH = 500;
const MAX_OPAQUE_URI_LENGTH = 512;

/** What the error codes of failed turns and tool calls look like. */
export const FAILURE_CODE_PATTERN = /^[A-Za-z0-9._-]{1,64}$/;
/**
 * The first character must be a lowercase letter or a digit and up to 63 more may follow, so
 * "a.b-1" passes, but "-a", "A" and "a_b" fail. The pattern has no `g` flag: with one, `test`
 * would remember its last position and the same id could pass once and fail the next time.
 */
const PROGRESS_CAPABILITY_ID_PATTERN = /^[a-z0-9][a-z0-9.-]{0,63}$/;

/** True for a URI that isn't too long and doesn't reveal a path on this computer. */
export function isOpaqueUri(value: unknown): value is string {
  // The length is checked first, so `isSafeOpaqueUri` gets a string of at most 512 characters. A
  // value that isn't text fails here too, which is why a missing `uri` fails in
  // `ARTIFACT_REF_SHAPE`.
  return isTextUpTo(value, MAX_OPAQUE_URI_LENGTH) && isSafeOpaqueUri(value);
}

/**
 * The fields in `optional` may be missing, but null fails, because `isText` accepts nothing but
 * strings.
 */
const ARTIFACT_REF_SHAPE: RecordShape = {
  artifactId: isDtoId,
  uri: isOpaqueUri,
  displayName: optional(isText),
  mimeType: optional(isText),
  version: optional(isText),
};

export function isArtifactRefDto(value: unknown): value is ArtifactRefDto {
  return hasShape(value, ARTIFACT_REF_SHAPE);
}

/**
 * Accepts undefined, null and any string, even an empty one. Citations may thus carry null for an
 * unknown field, which artifact references may not.
 */
const isOptionalTextOrNull = optional((value) => value === null || isText(value));

/**
 * The title is the one required field, so `{ document_title: 'A' }` is already a citation.
 * `hasShape` refuses unknown keys, so a new citation field must be added here before senders use
 * it. For `metadata` the rule looks at the outer value, not at its entries.
 */
const CITATION_SHAPE: RecordShape = {
  document_title: nonBlankTextUpTo(MAX_CITATION_TITLE_LENGTH),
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
  return hasShape(value, CITATION_SHAPE);
}

/**
 * An empty description passes, because `textUpTo` has no lower limit. An empty or blank label
 * fails, since the label is what identifies an option to the user.
 */
const QUESTION_OPTION_SHAPE: RecordShape = {
  label: nonBlankTextUpTo(DSH_BRIDGE_LIMITS.maxQuestionLabelLength),
  description: optional(textUpTo(DSH_BRIDGE_LIMITS.maxQuestionDescriptionLength)),
};

function isQuestionOption(value: unknown): value is DshQuestionOptionDto {
  return hasShape(value, QUESTION_OPTION_SHAPE);
}

/**
 * Optional fields must be left out when there is nothing to say: an empty `header`, an empty
 * `options` list and `multiSelect: false` all fail. With `filledTextUpTo`, a header of one space
 * still passes, while `question` must contain more than blanks.
 */
const QUESTION_ITEM_SHAPE: RecordShape = {
  id: isDtoId,
  question: nonBlankTextUpTo(DSH_BRIDGE_LIMITS.maxQuestionTextLength),
  header: optional(filledTextUpTo(DSH_BRIDGE_LIMITS.maxQuestionLabelLength)),
  detail: optional(filledTextUpTo(DSH_BRIDGE_LIMITS.maxQuestionDescriptionLength)),
  options: optional((value) =>
    isListOf(value, isQuestionOption, 1, DSH_BRIDGE_LIMITS.maxQuestionOptionsPerItem),
  ),
  multiSelect: optional((value) => value === true),
};

function isQuestionItem(value: unknown): value is DshQuestionItemDto {
  return hasShape(value, QUESTION_ITEM_SHAPE);
}

/** True for a valid list of questions. Their ids must differ, because the user's answers refer to them. */
export function isDshQuestionItemDtoList(value: unknown): value is readonly DshQuestionItemDto[] {
  // The list check must come first, because `map` and `item.id` need a real list of valid items.
  // For the ids a, b, a the set has 2 entries but the list has 3, so the result is false.
  return (
    isListOf(value, isQuestionItem, 1, DSH_BRIDGE_LIMITS.maxQuestionItemsPerRequest) &&
    new Set(value.map((item) => item.id)).size === value.length
  );
}

/**
 * The minimum of 0 applies to `seq` as well. An event numbered -1 therefore fails here, although
 * `applySessionEvent`, which sets no minimum, accepts it.
 */
const isCount: ValueRule = (value) => isWholeNumber(value, 0);
/**
 * Refuses an empty string, so an answer or thinking event without text isn't valid. Tool summaries
 * and failure messages use `isEventTextOrEmpty` instead, because these may be empty.
 */
const isEventText = filledTextUpTo(DSH_BRIDGE_LIMITS.maxProjectedEventTextLength);
const isEventTextOrEmpty = textUpTo(DSH_BRIDGE_LIMITS.maxProjectedEventTextLength);
const isApprovalText = filledTextUpTo(DSH_BRIDGE_LIMITS.maxApprovalSummaryLength);

export const isOptionalStartedAtMs = optional(isCount);
export const isOptionalThinkingElapsedMs = optional(isCount);
export const isOptionalThinkingText = optional(isEventText);
export const isOptionalGateNotice = optional(isEventText);

/**
 * `type` needs no more than a text check, because `isDshProjectedEventDto` has by then used it to
 * find the shape. `satisfies` checks the rules but keeps the exact keys in the type.
 */
const COMMON_EVENT_SHAPE = { seq: isCount, type: isText, sessionId: isDtoId } satisfies RecordShape;
const TURN_TEXT_SHAPE = { turnId: isDtoId, text: isEventText };
/**
 * Spread into the shapes of the three events that end a turn, so a new thinking field added here
 * is allowed in all three.
 */
const THINKING_SHAPE = {
  thinkingElapsedMs: isOptionalThinkingElapsedMs,
  thinkingText: isOptionalThinkingText,
};

/** The fields of each event type, in addition to those of `COMMON_EVENT_SHAPE`. */
const EVENT_SHAPES: { readonly [Type in ProjectedEventType]: ShapeOf<Required<PageEventFields[Type]>> } = {
  'session.created': {},
  'turn.started': { turnId: isDtoId, startedAtMs: isOptionalStartedAtMs },
  'answer.delta': TURN_TEXT_SHAPE,
  'answer.replace': TURN_TEXT_SHAPE,
  'thinking.delta': TURN_TEXT_SHAPE,
  'thinking.replace': TURN_TEXT_SHAPE,
  'tool.proposed': { callId: isDtoId, toolId: isDtoId, summary: isEventTextOrEmpty },
  'tool.started': { callId: isDtoId, toolId: isDtoId },
  'tool.completed': {
    callId: isDtoId,
    toolId: isDtoId,
    isError: isBoolean,
    errorCode: optional(textMatching(FAILURE_CODE_PATTERN)),
  },
  'turn.completed': { turnId: isDtoId, ...THINKING_SHAPE, gateNotice: isOptionalGateNotice },
  'turn.failed': {
    turnId: isDtoId,
    code: textMatching(FAILURE_CODE_PATTERN),
    message: isEventTextOrEmpty,
    ...THINKING_SHAPE,
  },
  'turn.cancelled': { turnId: isDtoId, ...THINKING_SHAPE },
  'artifact.created': { artifact: isArtifactRefDto },
  'approval.requested': {
    approvalId: isDtoId,
    // The rule isn't wrapped in `optional`, so a missing `risk` is looked up as undefined in the
    // list of levels.
    risk: (value) => isOneOf(value, DSH_APPROVAL_RISK_LEVELS),
    summary: isApprovalText,
    expiresAt: optional((value) => isWholeNumber(value)),
    operation: optional(isApprovalText),
    target: optional(isApprovalText),
    rememberable: optional(isBoolean),
  },
  'citations.attached': {
    taskId: isDtoId,
    // An empty list is valid here, unlike for questions and their options. 50 citations pass and
    // 51 fail, and a single invalid citation makes the whole event invalid.
    citations: (value) => isListOf(value, isCitationDto, 0, MAX_CITATIONS_PER_EVENT),
  },
  'cloud.progress': {
    taskId: isDtoId,
    stage: isDtoId,
    title: isEventText,
    capabilityId: optional(textMatching(PROGRESS_CAPABILITY_ID_PATTERN)),
  },
  'question.requested': { questionId: isDtoId, questions: isDshQuestionItemDtoList },
};

/** All keys that each event type may have. Those of `COMMON_EVENT_SHAPE` come first. */
export const PROJECTED_EVENT_ALLOWED_KEYS = Object.freeze(
  Object.fromEntries(
    Object.entries(EVENT_SHAPES).map(([type, shape]) => [
      type,
      Object.keys({ ...COMMON_EVENT_SHAPE, ...shape }),
    ]),
  ),
) as unknown as Readonly<Record<ProjectedEventType, readonly string[]>>;

/**
 * Picks the shape by `type`, then checks the common and the specific fields in one pass. They must
 * be merged first: checked separately, each shape would refuse the keys of the other.
 */
export function isDshProjectedEventDto(value: unknown): value is DshProjectedEventDto {
  // A value that isn't a record or has an unknown type leaves `shape` undefined. The test for
  // undefined below matters, because spreading undefined adds no rules and an unknown type with
  // just the common fields would pass.
  const shape = isRecord(value) ? ownValue<RecordShape>(EVENT_SHAPES, value.type) : undefined;
  return shape !== undefined && hasShape(value, { ...COMMON_EVENT_SHAPE, ...shape });
}
