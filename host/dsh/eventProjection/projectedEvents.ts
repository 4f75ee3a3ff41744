// Types of the events that the projector creates, and of the result that it returns for each input.
import type { PageEventFields, ProjectedEventType } from '#shared/protocol/eventFields.ts';
import type { MorvelinEventType, ResourceBinding } from '#shared/protocol/index.ts';

/** Fields that other parts of the host add before the event is sent to the page. */
export type KeysAddedLater = 'thinkingText' | 'gateNotice';

type PageFieldsByType = { [Type in ProjectedEventType]: Omit<PageEventFields[Type], KeysAddedLater> };

/**
 * The fields of each event type, in addition to `seq`, `type` and `sessionId`. `risk` and `questions` aren't checked
 * yet.
 */
export interface ProjectedEventFields
  extends Omit<PageFieldsByType, 'approval.requested' | 'question.requested'> {
  'approval.requested': Omit<PageFieldsByType['approval.requested'], 'risk'> & { readonly risk: string };
  'question.requested': Omit<PageFieldsByType['question.requested'], 'questions'> & {
    readonly questions: readonly unknown[];
  };
  'resource.bound': { readonly binding: ResourceBinding; readonly capabilityVersion: string };
  'resource.unbound': { readonly bindingId: string; readonly capabilityVersion: string };
}

/** An event of the given type. Without `Type`, an event of any type. */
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
  /**
   * Present if the same input was processed before. `firstSeq` is the number of the first event that the input produced
   * then, or -1 if it produced no event.
   */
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
