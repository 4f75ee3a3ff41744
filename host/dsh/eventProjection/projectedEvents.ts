// The product events that a session's sources fold into, and what each input to the projector answers with.
import type {
  ArtifactRef,
  MorvelinEventType,
  ResourceBinding,
} from '../../../src/services/dsh/protocol/index.ts';
import type { CitationDto } from '../../../src/services/dsh/protocol/projectedEvents.ts';

interface TurnText {
  readonly turnId: string;
  readonly text: string;
}

interface TurnEnd {
  readonly turnId: string;
  /** From the first reasoning to the turn's end. */
  readonly thinkingElapsedMs?: number;
}

/** What each type carries besides `seq`, `type` and `sessionId`. */
export interface ProjectedEventFields {
  'session.created': Readonly<Record<never, never>>;
  'resource.bound': { readonly binding: ResourceBinding; readonly capabilityVersion: string };
  'resource.unbound': { readonly bindingId: string; readonly capabilityVersion: string };
  'turn.started': { readonly turnId: string; readonly startedAtMs?: number };
  'answer.delta': TurnText;
  'answer.replace': TurnText;
  'thinking.delta': TurnText;
  'thinking.replace': TurnText;
  'tool.proposed': { readonly callId: string; readonly toolId: string; readonly summary: string };
  'tool.started': { readonly callId: string; readonly toolId: string };
  'tool.completed': {
    readonly callId: string;
    readonly toolId: string;
    readonly isError: boolean;
    readonly errorCode?: string;
  };
  'approval.requested': {
    readonly approvalId: string;
    readonly risk: string;
    readonly summary: string;
    readonly expiresAt?: number;
    readonly operation?: string;
    readonly target?: string;
    readonly rememberable?: boolean;
  };
  'question.requested': { readonly questionId: string; readonly questions: readonly unknown[] };
  'artifact.created': { readonly artifact: ArtifactRef };
  'citations.attached': { readonly taskId: string; readonly citations: readonly CitationDto[] };
  'cloud.progress': {
    readonly taskId: string;
    readonly stage: string;
    readonly title: string;
    readonly capabilityId?: string;
  };
  'turn.completed': TurnEnd;
  'turn.failed': TurnEnd & { readonly code: string; readonly message: string };
  'turn.cancelled': TurnEnd;
}

/** One event of the given type, or of any type. */
export type ProjectedEvent<Type extends MorvelinEventType = MorvelinEventType> = {
  [Each in Type]: {
    readonly seq: number;
    readonly type: Each;
    readonly sessionId: string;
  } & ProjectedEventFields[Each];
}[Type];

export function isTurnEnd(
  event: ProjectedEvent,
): event is ProjectedEvent<'turn.completed' | 'turn.failed' | 'turn.cancelled'> {
  return event.type === 'turn.completed' || event.type === 'turn.failed' || event.type === 'turn.cancelled';
}

export type SkippedReason =
  | 'unparsable-durable-event'
  | 'unparsable-snapshot'
  | 'empty-live-delta'
  | 'no-running-turn'
  | 'final-text-already-projected'
  | 'empty-live-reasoning'
  | 'invalid-request-id'
  | 'duplicate-request-id'
  | 'invalid-binding'
  | 'invalid-capability-version'
  | 'invalid-binding-id'
  | 'invalid-approval-request'
  | 'invalid-question-request'
  | 'invalid-artifact-ref'
  | 'invalid-citations-task-id'
  | 'empty-citations'
  | 'invalid-progress-shape'
  | 'invalid-synthetic-turn-failure'
  | 'synthetic-turn-failure-unknown-turn'
  | 'synthetic-turn-failure-turn-terminal';

export interface ProjectionBatch {
  readonly events: readonly ProjectedEvent[];
  readonly skippedReason?: SkippedReason;
  /** The source was processed before; `firstSeq` is -1 where it produced nothing then. */
  readonly duplicateSourceKey?: { readonly sourceKey: string; readonly firstSeq: number };
}

export interface ProjectionLogEntry {
  readonly level: 'info' | 'warn';
  readonly code: string;
  readonly message: string;
  readonly sourceSeq?: number;
  readonly sourceType?: string;
  readonly sourceKey?: string;
}
