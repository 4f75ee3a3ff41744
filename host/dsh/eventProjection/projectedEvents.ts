// The product events that a session's sources fold into, and what each input to the projector answers with.
import type { PageEventFields, ProjectedEventType } from '../../../src/services/dsh/protocol/eventFields.ts';
import type { MorvelinEventType, ResourceBinding } from '../../../src/services/dsh/protocol/index.ts';

/** Keys that other corners of the host add once the event is on its way to the page. */
export type KeysAddedLater = 'thinkingText' | 'gateNotice';

type PageFieldsByType = { [Type in ProjectedEventType]: Omit<PageEventFields[Type], KeysAddedLater> };

/** What each type carries besides `seq`, `type` and `sessionId`. What comes from outside isn't checked yet. */
export interface ProjectedEventFields
  extends Omit<PageFieldsByType, 'approval.requested' | 'question.requested'> {
  'approval.requested': Omit<PageFieldsByType['approval.requested'], 'risk'> & { readonly risk: string };
  'question.requested': Omit<PageFieldsByType['question.requested'], 'questions'> & {
    readonly questions: readonly unknown[];
  };
  'resource.bound': { readonly binding: ResourceBinding; readonly capabilityVersion: string };
  'resource.unbound': { readonly bindingId: string; readonly capabilityVersion: string };
}

/** One event of the given type, or of any type. */
export type ProjectedEvent<Type extends MorvelinEventType = MorvelinEventType> = {
  [Each in Type]: {
    readonly seq: number;
    readonly type: Each;
    readonly sessionId: string;
  } & ProjectedEventFields[Each];
}[Type];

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
