// Converts an event into the form that the page accepts: with the fields that the page knows, and with texts and lists
// cut to their limits. Some invalid events are dropped, but the end of a turn is repaired instead.
import { maxCloudStageTitleLength } from '#shared/cloudTaskStages.ts';
import { DSH_APPROVAL_RISK_LEVELS, DSH_BRIDGE_LIMITS, isDtoId } from '#shared/protocol/bridgeTables.ts';
import {
  type DshProjectedEventDto,
  isTurnEnd,
  type PageEventFields,
  type ProjectedEventType,
} from '#shared/protocol/eventFields.ts';
import {
  type ArtifactRef,
  ERROR_CODES,
  isNonEmptyString,
  isOneOf,
  type MorvelinEventType,
} from '#shared/protocol/index.ts';
import {
  type CitationDto,
  type DshQuestionItemDto,
  type DshQuestionOptionDto,
  FAILURE_CODE_PATTERN,
  MAX_CITATIONS_PER_EVENT,
} from '#shared/protocol/projectedEvents.ts';
import {
  cutText,
  isBlank,
  isFilled,
  isRecord,
  isWholeNumber,
  ownValue,
  textOrEmpty,
} from '#shared/simpleValues.ts';
import { pickCitationFields, trimTitle } from './citations.ts';
import type { KeysAddedLater, ProjectedEvent } from './projectedEvents.ts';

export const TURN_FAILED_DTO_CODE_PATTERN = FAILURE_CODE_PATTERN;
export const DTO_REJECTION_POLICY_REVISION = 'S6-01C-r1';
/** Events that aren't sent to the page, because it doesn't use them. */
export const DEFERRED_EVENT_TYPES = Object.freeze(['resource.bound', 'resource.unbound'] as const);

const INVALID_END_MESSAGE = '本轮回答的终态事件未通过下发校验，已按失败收口';
const MAX_PROGRESS_STAGE_LENGTH = 64;
const MAX_PROGRESS_CAPABILITY_ID_LENGTH = 64;

/**
 * Holds the event's type and the kind of problem, but not the rejected value.
 */
export interface DtoRejectionRecord {
  readonly type: MorvelinEventType;
  readonly codeShape:
    | 'terminal-guard'
    | 'empty'
    | 'upstream-transparent'
    | 'over-length'
    | 'invalid-charset'
    | 'field-shape';
  readonly policyRevision: typeof DTO_REJECTION_POLICY_REVISION;
}

interface ConversionContext {
  readonly maxTextLength: number;
  /**
   * Called when a turn's end is replaced or its failure code is exchanged. An event that is
   * dropped because of a null isn't reported.
   */
  readonly onDtoRejection?: (record: DtoRejectionRecord) => void;
}

/**
 * How a field of the result is made: `same` copies the event's field, a function computes it. If the value is
 * undefined, the field is left out. If the value is null, the whole event is dropped.
 */
type KeyRule<Type extends ProjectedEventType> =
  'same' | ((event: ProjectedEvent<Type>, conversion: ConversionContext) => unknown);

/**
 * The mapped type demands an entry for each event type and a rule for each of its page fields,
 * apart from those added later. A new page field therefore doesn't compile until it has a rule
 * here, and a field without a rule isn't copied.
 */
const KEY_RULES_BY_TYPE: {
  readonly [Type in ProjectedEventType]: {
    readonly [Key in Exclude<keyof PageEventFields[Type], KeysAddedLater>]-?: KeyRule<Type>;
  };
} = {
  'session.created': {},
  'turn.started': { turnId: 'same', startedAtMs: (event) => wholeNumberOrUndefined(event.startedAtMs) },
  'answer.delta': { turnId: 'same', text: cutEventText },
  'answer.replace': { turnId: 'same', text: cutEventText },
  'thinking.delta': { turnId: 'same', text: cutEventText },
  'thinking.replace': { turnId: 'same', text: cutEventText },
  'tool.proposed': {
    callId: 'same',
    toolId: 'same',
    summary: (event, { maxTextLength }) => cutText(event.summary, maxTextLength),
  },
  'tool.started': { callId: 'same', toolId: 'same' },
  'tool.completed': {
    callId: 'same',
    toolId: 'same',
    isError: 'same',
    // An invalid error code costs only this field: with `A B`, the completed tool call is still
    // sent, without `errorCode`.
    errorCode: ({ errorCode }) => (isFailureCode(errorCode) ? errorCode : undefined),
  },
  'turn.completed': { turnId: 'same', thinkingElapsedMs: validThinkingTime },
  'turn.failed': {
    turnId: 'same',
    // An invalid code is exchanged instead of giving null, because a null would drop the event and
    // the page wouldn't learn that the turn has ended.
    code: (event, { onDtoRejection }) => toDtoFailureCode(event.code, onDtoRejection),
    message: (event, { maxTextLength }) => cutText(event.message, maxTextLength),
    thinkingElapsedMs: validThinkingTime,
  },
  'turn.cancelled': { turnId: 'same', thinkingElapsedMs: validThinkingTime },
  'artifact.created': { artifact: ({ artifact }) => toArtifact(artifact) },
  'approval.requested': {
    approvalId: 'same',
    // The projected event carries the risk as a plain string, so it is checked here. An unknown
    // level such as `extreme` gives null and drops the whole request.
    risk: ({ risk }) => (isOneOf(risk, DSH_APPROVAL_RISK_LEVELS) ? risk : null),
    summary: ({ summary }) => cutText(summary, DSH_BRIDGE_LIMITS.maxApprovalSummaryLength),
    expiresAt: ({ expiresAt }) => (isWholeNumber(expiresAt) ? expiresAt : undefined),
    operation: ({ operation }) => cutApprovalText(operation),
    target: ({ target }) => cutApprovalText(target),
    // False must reach the page, which works because the loop leaves out undefined, not falsy
    // values.
    rememberable: ({ rememberable }) => (typeof rememberable === 'boolean' ? rememberable : undefined),
  },
  'citations.attached': { taskId: 'same', citations: ({ citations }) => toCitations(citations) },
  'cloud.progress': {
    taskId: 'same',
    stage: ({ stage }) => cutText(stage, MAX_PROGRESS_STAGE_LENGTH),
    // The limit depends on the stage and is looked up with the stage as it was before its own cut.
    title: ({ title, stage }) => cutText(title, maxCloudStageTitleLength(stage)),
    capabilityId: ({ capabilityId }) => cutFilledText(capabilityId, MAX_PROGRESS_CAPABILITY_ID_LENGTH),
  },
  'question.requested': { questionId: 'same', questions: ({ questions }) => toQuestions(questions) },
};

/**
 * Builds a new object from the rules of the event's type instead of changing the event, so fields
 * without a rule stay behind. Null means that nothing is to be sent.
 */
export function toProjectedEventDto(
  event: ProjectedEvent,
  maxTextLength: number,
  onDtoRejection?: (record: DtoRejectionRecord) => void,
): DshProjectedEventDto | null {
  // This must come before the rules, because they copy `turnId` unchecked. The replacement is a
  // `turn.failed` even for a turn that was completed.
  if (isTurnEnd(event) && !isDtoId(event.turnId)) {
    onDtoRejection?.(makeRejectionRecord(event.type, 'terminal-guard'));
    return terminalFallbackDto(event);
  }
  // These rules fit the event's type, but TypeScript can't know that. So they are typed with `never`.
  const rules = ownValue<Readonly<Record<string, KeyRule<never>>>>(KEY_RULES_BY_TYPE, event.type);
  // Deferred types such as `resource.unbound` have no rules. An inherited name such as
  // `constructor` isn't found either, so it also ends here.
  if (rules === undefined) return null;
  const dto: Record<string, unknown> = { seq: event.seq, type: event.type, sessionId: event.sessionId };
  for (const [key, rule] of Object.entries(rules)) {
    const value =
      rule === 'same'
        ? (event as unknown as Record<string, unknown>)[key]
        : rule(event as never, { maxTextLength, onDtoRejection });
    if (value === null) return null;
    if (value !== undefined) dto[key] = value;
  }
  return dto as unknown as DshProjectedEventDto;
}

/** Returns a `turn.failed` event to send in place of a turn's end, if the page would refuse the turn's id. */
export function terminalFallbackDto({
  seq,
  sessionId,
}: Pick<ProjectedEvent, 'seq' | 'sessionId'>): DshProjectedEventDto {
  // The id is built from `seq`, for example `guarded:42`, so replacements with different numbers
  // get different ids.
  return {
    seq,
    type: 'turn.failed',
    sessionId,
    turnId: `guarded:${seq}`,
    code: ERROR_CODES.MODEL_UPSTREAM_ERROR,
    message: INVALID_END_MESSAGE,
  };
}

export function makeRejectionRecord(
  type: MorvelinEventType,
  codeShape: DtoRejectionRecord['codeShape'],
): DtoRejectionRecord {
  return { type, codeShape, policyRevision: DTO_REJECTION_POLICY_REVISION };
}

export function isFailureCode(code: unknown): code is string {
  return typeof code === 'string' && TURN_FAILED_DTO_CODE_PATTERN.test(code);
}

function toDtoFailureCode(code: string, onDtoRejection: ConversionContext['onDtoRejection']): string {
  if (isFailureCode(code)) return code;
  onDtoRejection?.(makeRejectionRecord('turn.failed', classifyFailureCodeShape(code)));
  return ERROR_CODES.MODEL_UPSTREAM_ERROR;
}

/**
 * Expects a code that has already failed the pattern. The order decides if several reasons apply:
 * a blank code is `empty` although its spaces are invalid characters too, and a long code with a
 * colon is `upstream-transparent`.
 */
function classifyFailureCodeShape(code: string): DtoRejectionRecord['codeShape'] {
  if (isBlank(code)) return 'empty';
  if (code.includes(':')) return 'upstream-transparent';
  return code.length > 64 ? 'over-length' : 'invalid-charset';
}

function wholeNumberOrUndefined(value: unknown): number | undefined {
  // The 0 is the lower limit: a start time of -5 gives undefined and is left out of the event.
  return isWholeNumber(value, 0) ? value : undefined;
}

function validThinkingTime(event: { readonly thinkingElapsedMs?: number }): number | undefined {
  return wholeNumberOrUndefined(event.thinkingElapsedMs);
}

function cutEventText(event: { readonly text: string }, { maxTextLength }: ConversionContext): string {
  return cutText(event.text, maxTextLength);
}

function cutApprovalText(value: unknown): string | undefined {
  return isNonEmptyString(value) ? cutText(value, DSH_BRIDGE_LIMITS.maxApprovalSummaryLength) : undefined;
}

function cutFilledText(value: unknown, maxLength: number): string | undefined {
  return isFilled(value) ? cutText(value, maxLength) : undefined;
}

/**
 * Makes a shallow copy without the undefined members; null, false and empty strings stay. Callers
 * can so list optional members without a condition for each.
 */
export function removeUndefined<Value extends object>(record: Value): Value {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Value;
}

function toArtifact({ artifactId, uri, displayName, mimeType, version }: ArtifactRef): ArtifactRef {
  // Naming the members leaves others behind, such as `size`. An empty `displayName` stays as it
  // is, since `&&` returns it before the cut.
  return removeUndefined({
    artifactId,
    uri,
    displayName: displayName && cutText(displayName, DSH_BRIDGE_LIMITS.maxArtifactDisplayNameLength),
    mimeType,
    version,
  });
}

function toCitations(citations: unknown): Partial<CitationDto>[] {
  // A value that isn't an array gives an empty list, not null, so the event is still sent.
  if (!Array.isArray(citations)) return [];
  // The list is cut first, so entries beyond the limit aren't processed.
  return citations.slice(0, MAX_CITATIONS_PER_EVENT).map((entry) => {
    const members = pickCitationFields(entry);
    return { ...members, document_title: trimTitle(members.document_title) };
  });
}

function toQuestions(questions: unknown): DshQuestionItemDto[] | null {
  // Invalid questions are removed before the list is cut, so they don't take the places of valid
  // ones.
  const items = (Array.isArray(questions) ? questions : [])
    .map(toQuestionItem)
    .filter((item) => item.id !== '' && !isBlank(item.question))
    .slice(0, DSH_BRIDGE_LIMITS.maxQuestionItemsPerRequest);
  // Without a usable question there is nothing to answer. The null makes `toProjectedEventDto`
  // drop the event.
  return items.length === 0 ? null : items;
}

function toQuestionItem(element: unknown): DshQuestionItemDto {
  // An element that isn't an object is read as an empty one. Its id becomes an empty string, and
  // `toQuestions` filters it out.
  const { id, question, header, detail, options, multiSelect } = isRecord(element) ? element : {};
  // `multiSelect` is kept only if it is exactly true, so false and a missing value look the same
  // to the page.
  return removeUndefined({
    id: textOrEmpty(id),
    question: cutFilledText(question, DSH_BRIDGE_LIMITS.maxQuestionTextLength) ?? '',
    header: cutFilledText(header, DSH_BRIDGE_LIMITS.maxQuestionLabelLength),
    detail: cutFilledText(detail, DSH_BRIDGE_LIMITS.maxQuestionDescriptionLength),
    options: Array.isArray(options) ? toQuestionOptions(options) : undefined,
    multiSelect: multiSelect === true ? true : undefined,
  });
}

function toQuestionOptions(options: readonly unknown[]): DshQuestionOptionDto[] {
  // The filters come before the cut. With one blank label, one `是` and nine `否`, the blank one
  // goes and the first eight of the other ten remain.
  return options
    .filter(isRecord)
    .filter((option) => isNonEmptyString(option.label))
    .slice(0, DSH_BRIDGE_LIMITS.maxQuestionOptionsPerItem)
    .map(({ label, description }) =>
      removeUndefined({
        label: cutText(label as string, DSH_BRIDGE_LIMITS.maxQuestionLabelLength),
        description: cutFilledText(description, DSH_BRIDGE_LIMITS.maxQuestionDescriptionLength),
      }),
    );
}
