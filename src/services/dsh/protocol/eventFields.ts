// The events that the host sends to the page while the agent works, with the fields of each type. Host and page share
// these types.
import type { DSH_APPROVAL_RISK_LEVELS } from './bridgeTables.ts';
import type { ArtifactRef } from './guards.ts';
import type { MORVELIN_EVENT_TYPES } from './vocabulary.ts';

/** The types of events that the page gets: all except those about resource bindings. */
export type ProjectedEventType = Exclude<
  (typeof MORVELIN_EVENT_TYPES)[number],
  'resource.bound' | 'resource.unbound'
>;

interface WithTurnId {
  readonly turnId: string;
}

interface TurnTextFields extends WithTurnId {
  readonly text: string;
}

interface TurnEndFields extends WithTurnId {
  /** The time from the first thinking to the end of the turn. */
  readonly thinkingElapsedMs?: number;
  readonly thinkingText?: string;
}

interface ToolCallFields {
  readonly callId: string;
  readonly toolId: string;
}

/** The fields of each event type, in addition to `seq`, `type` and `sessionId`. */
export interface PageEventFields {
  'session.created': Readonly<Record<never, never>>;
  'turn.started': WithTurnId & { readonly startedAtMs?: number };
  'answer.delta': TurnTextFields;
  'answer.replace': TurnTextFields;
  'thinking.delta': TurnTextFields;
  'thinking.replace': TurnTextFields;
  'tool.proposed': ToolCallFields & { readonly summary: string };
  'tool.started': ToolCallFields;
  'tool.completed': ToolCallFields & { readonly isError: boolean; readonly errorCode?: string };
  'turn.completed': TurnEndFields & { readonly gateNotice?: string };
  'turn.failed': TurnEndFields & { readonly code: string; readonly message: string };
  'turn.cancelled': TurnEndFields;
  'artifact.created': { readonly artifact: ArtifactRef };
  'approval.requested': {
    readonly approvalId: string;
    readonly risk: (typeof DSH_APPROVAL_RISK_LEVELS)[number];
    /** Why permission is needed, in words for the user. */
    readonly summary: string;
    readonly expiresAt?: number;
    readonly operation?: string;
    readonly target?: string;
    readonly rememberable?: boolean;
  };
  'citations.attached': { readonly taskId: string; readonly citations: readonly CitationDto[] };
  'cloud.progress': {
    readonly taskId: string;
    readonly stage: string;
    readonly title: string;
    readonly capabilityId?: string;
  };
  'question.requested': { readonly questionId: string; readonly questions: readonly DshQuestionItemDto[] };
}

/** An event that the page gets. Without `Type`, an event of any type. */
export type DshProjectedEventDto<Type extends ProjectedEventType = ProjectedEventType> = {
  [Each in Type]: {
    readonly seq: number;
    readonly type: Each;
    readonly sessionId: string;
  } & PageEventFields[Each];
}[Type];

export type TurnEndType = 'turn.completed' | 'turn.failed' | 'turn.cancelled';

export function isTurnEnd<Event extends { readonly type: string }>(
  event: Event,
): event is Extract<Event, { readonly type: TurnEndType }> {
  return /^turn\.(?:completed|failed|cancelled)$/.test(event.type);
}

/** Returns the events of the given types. The result's type includes the fields that only these events have. */
export function eventsOfType<Type extends ProjectedEventType>(
  events: readonly DshProjectedEventDto[],
  ...types: readonly Type[]
): DshProjectedEventDto<Type>[] {
  return events.filter(({ type }) =>
    types.includes(type as Type),
  ) as unknown[] as DshProjectedEventDto<Type>[];
}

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
