// Converts what happens in an engine session into events for one subscriber, such as a page. The input comes from the
// engine's follow stream and from the host. Each input is processed completely before the call returns, and long lists
// of events are delivered in parts.
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { type DshProjectedEventDto, isTurnEnd } from '#shared/protocol/eventFields.ts';
import { isOneOf } from '#shared/protocol/index.ts';
import { isFilled, isRecord } from '#shared/simpleValues.ts';
import { realClock, type TimerHandle } from '../../common/clock.ts';
import {
  extractPresentedFiles,
  extractRefusedFiles,
  isModelOutput,
  type PresentedFile,
  parseSnapshotLiveBaseline,
  parseWireDurableEvent,
  parseWireSnapshot,
} from './adapter.ts';
import type { DelegationDelta } from './answerAndThinking.ts';
import { createGatewayRetryWatchdog } from './gatewayRetryWatchdog.ts';
import type * as hostInputs from './hostInputs.ts';
import { createLiveAttemptTracker } from './liveAttempt.ts';
import {
  DEFERRED_EVENT_TYPES,
  type DtoRejectionRecord,
  makeRejectionRecord,
  toProjectedEventDto,
} from './projectedEventDto.ts';
import type { ProjectedEvent, ProjectionBatch, ProjectionLogEntry } from './projectedEvents.ts';
import { createEventProjector } from './projection.ts';
import { newestRecords } from './turnId.ts';

export * from './projectedEventDto.ts';

export interface PipelineLogger {
  info(message: string): void;
  warn(message: string): void;
}

export interface PresentedDeliverables {
  readonly sessionId: string;
  readonly turnId: string;
  readonly turnNumber: number;
  readonly presentedEventSeq: number;
  readonly callId: string;
  readonly files: readonly PresentedFile[];
}

/** A list of presented files that was refused as a whole, for example because it is too long. */
export type RefusedDeliverables = Pick<PresentedDeliverables, 'turnId' | 'presentedEventSeq'> & {
  readonly files: readonly Pick<PresentedFile, 'path'>[];
};

export interface DeliveryInfo {
  /** True if the events happened before the follow stream was opened. False for live events. */
  readonly replayed: boolean;
  /** When the engine recorded these events, in milliseconds since the epoch. Missing if unknown. */
  readonly recordedAt?: number;
}

export interface SubscriptionPipelineOptions {
  readonly sessionId: string;
  readonly logger?: PipelineLogger;
  readonly onEvents: (events: readonly DshProjectedEventDto[], delivery: DeliveryInfo) => void;
  readonly onPresented?: (presented: PresentedDeliverables) => void;
  readonly onPresentedRefused?: (refused: RefusedDeliverables) => void;
  readonly onRunningTurnsChange?: (count: number) => void;
  /**
   * Called before the running turns are marked as failed because the model can't be reached. The engine may still be
   * working on these turns, so cancel them there.
   */
  readonly onGatewayGivenUp?: () => void;
  readonly maxSnapshotRecords?: number;
  readonly maxEventsPerDelivery?: number;
  readonly maxTextLength?: number;
  readonly gatewayRetryGraceMs?: number;
  readonly setTimer?: (delayMs: number, handler: () => void) => TimerHandle;
  readonly clearTimer?: (handle: TimerHandle) => void;
}

export interface SynthesizeTurnFailuresInput {
  readonly code: string;
  readonly message: string;
  /** Milliseconds since the epoch. If set, only turns that are known to have started earlier fail. */
  readonly startedBefore?: number;
}

/** The error of turns that fail because the model can't be reached. */
export const GATEWAY_RETRY_SYNTHESIS = Object.freeze({
  code: 'DSH_GATEWAY_UNAVAILABLE',
  message: '模型网关暂时不可达，本轮回答未完成',
});

/** These events show that the model answers again after a retry. */
const PROGRESS_EVENT_TYPES: readonly string[] = ['tool/call', 'tool/result', 'assistant/message'];

export type SubscriptionEventPipeline = ReturnType<typeof createSubscriptionEventPipeline>;

export function createSubscriptionEventPipeline(options: SubscriptionPipelineOptions) {
  const {
    sessionId,
    logger = { info() {}, warn() {} },
    onEvents,
    onPresented,
    onPresentedRefused,
    onRunningTurnsChange,
    onGatewayGivenUp,
    maxSnapshotRecords = DSH_BRIDGE_LIMITS.maxSnapshotRecords,
    maxEventsPerDelivery = DSH_BRIDGE_LIMITS.maxProjectedEventsPerDelivery,
    maxTextLength = DSH_BRIDGE_LIMITS.maxProjectedEventTextLength,
    gatewayRetryGraceMs = 90_000,
    setTimer = (delayMs, handler) => realClock.setTimeout(handler, delayMs),
    clearTimer = realClock.clearTimeout,
  } = options;
  const projectionLog = adaptLogger(logger);
  const projector = createEventProjector({ sessionId, logger: projectionLog });
  const liveAttempt = createLiveAttemptTracker();
  const watchdog = createGatewayRetryWatchdog({
    logger,
    graceMs: gatewayRetryGraceMs,
    setTimer,
    clearTimer,
    onExpired() {
      onGatewayGivenUp?.();
      synthesizeTurnFailures(GATEWAY_RETRY_SYNTHESIS);
    },
  });
  /** The turns that have started and not ended, oldest first, with their start times. */
  const runningTurns = new Map<string, number | undefined>();
  /**
   * The turn that was marked as failed here, while the engine may still be working on it. Files that the engine then
   * presents are still reported for this turn.
   */
  let givenUpTurn: ReturnType<typeof projector.currentRunningTurn> = null;
  const rejectionCounts = new Map<string, number>();
  let deferredCount = 0;
  let hasFollowedBefore = false;
  let disposed = false;

  function onSnapshot(raw: unknown, firstTurnNumber?: number): void {
    if (disposed) return;
    const snapshot = parseWireSnapshot(raw);
    if (snapshot === null) {
      logger.warn('subscription pipeline dropped malformed snapshot');
      return;
    }
    if (firstTurnNumber !== undefined) projector.numberTurnsFrom(firstTurnNumber);
    // When the stream is opened again, the running turn has already started here. `hasMore: false` prevents
    // `newestRecords` from adding another start for it.
    const snapshotToRead = hasFollowedBefore ? { ...snapshot, hasMore: false } : snapshot;
    const records = newestRecords(snapshotToRead, maxSnapshotRecords);
    if (records.length < snapshot.records.length)
      logger.warn(`subscription pipeline truncated snapshot records to ${records.length}`);
    projectionLog.summarizeIgnored(() => {
      for (const record of records) applyWireEvent(record, true);
    });
    const baseline = parseSnapshotLiveBaseline(raw);
    if (baseline !== null) applyLiveBaseline(baseline);
    hasFollowedBefore = true;
  }

  function applyWireEvent(raw: unknown, replayed: boolean): void {
    if (disposed) return;
    const event = parseWireDurableEvent(raw);
    if (event?.type === 'llm/retry') watchdog.handleRetry(event.data, runningTurns);
    if (event !== null && PROGRESS_EVENT_TYPES.includes(event.type)) watchdog.disarm();
    if (event?.type === 'tool/result' && liveAttempt.clear())
      logger.info('projection live attempt context released at tool/result (agent loop step boundary)');
    const batch = projector.applyDurableEvent(raw);
    const isRepeated = batch.duplicateSourceKey !== undefined;
    // A repeated turn end means that an old turn was read again. Its retries may have started the watchdog, which would
    // then mark the current turn as failed. So stop the watchdog.
    if (event?.type === 'turn/end' && isRepeated) watchdog.disarm();
    if ((event?.type === 'turn/start' || event?.type === 'turn/end') && !isRepeated) givenUpTurn = null;
    trackTurns(batch.events);
    deliver(batch.events, replayed, event?.time ?? undefined);
    if (event?.type === 'deliverables/presented' && !isRepeated) reportPresented(event.data, event.seq);
  }

  function reportPresented(data: unknown, presentedEventSeq: number): void {
    const presented = extractPresentedFiles(data);
    const turn = projector.currentRunningTurn() ?? givenUpTurn;
    if (presented === null) {
      if (turn) onPresentedRefused?.({ ...turn, presentedEventSeq, files: extractRefusedFiles(data) });
      return;
    }
    if (onPresented === undefined) return;
    if (turn === null)
      logger.warn('projection presented event without running turn; candidates not registered');
    else
      onPresented({
        sessionId,
        ...turn,
        presentedEventSeq,
        callId: presented.callId,
        files: presented.files,
      });
  }

  function applyLiveFrame(frame: unknown): void {
    if (disposed || !isRecord(frame)) return;
    disarmOnModelOutput(frame);
    const { attemptId } = frame;
    if (isFilled(attemptId) && liveAttempt.switchTo(attemptId))
      logger.info('projection live attempt switched; live delta suppressed until turn terminal');
    if (frame.type === 'chunk' && !liveAttempt.isSuppressed) feedLiveRaw(frame);
  }

  function applyLiveBaseline(entries: readonly unknown[]): void {
    liveAttempt.clear();
    entries.forEach(disarmOnModelOutput);
    if (hasFollowedBefore) deliver(projector.reconcileLiveBaseline(entries).events, false);
    else entries.forEach(feedLiveRaw);
  }

  /** While the model is writing, the turn must not be marked as failed, even if the text isn't shown. */
  function disarmOnModelOutput(frame: unknown): void {
    if (watchdog.isArmed && isModelOutput(frame)) watchdog.disarm();
  }

  /** Shows the text of a live frame, in the answer or in the thinking. */
  function feedLiveRaw(frame: unknown): void {
    const answer = projector.applyLiveDeltaFrame(frame);
    const thinking = projector.applyLiveReasoningFrame(frame);
    deliver([...answer.events, ...thinking.events], false);
  }

  function trackTurns(events: readonly ProjectedEvent[]): void {
    let hasChanged = false;
    for (const event of events) {
      if (event.type === 'turn.started') {
        runningTurns.set(event.turnId, event.startedAtMs);
        hasChanged = true;
        watchdog.handleTurnStart(event.turnId);
        liveAttempt.clear();
      } else if (isTurnEnd(event)) {
        hasChanged = runningTurns.delete(event.turnId) || hasChanged;
        watchdog.handleTurnEnd(event.turnId);
        liveAttempt.clear();
      }
    }
    if (hasChanged) onRunningTurnsChange?.(runningTurns.size);
  }

  function deliver(events: readonly ProjectedEvent[], replayed: boolean, recordedAt?: number): void {
    const pageEvents: DshProjectedEventDto[] = [];
    for (const event of events) {
      const pageEvent = toProjectedEventDto(event, maxTextLength, reportDtoRejection);
      if (pageEvent !== null) pageEvents.push(pageEvent);
      else if (isOneOf(event.type, DEFERRED_EVENT_TYPES)) {
        deferredCount += 1;
        logger.info(`projection deferred s3+ event ${event.type} (total ${deferredCount})`);
      } else reportDtoRejection(makeRejectionRecord(event.type, 'field-shape'));
    }
    // `onEvents` may dispose the pipeline, so check `disposed` before each call.
    for (let start = 0; start < pageEvents.length && !disposed; start += maxEventsPerDelivery)
      onEvents(pageEvents.slice(start, start + maxEventsPerDelivery), { replayed, recordedAt });
  }

  function reportDtoRejection({ type, codeShape, policyRevision }: DtoRejectionRecord): void {
    const key = `${type}:${codeShape}`;
    const count = (rejectionCounts.get(key) ?? 0) + 1;
    rejectionCounts.set(key, count);
    logger.warn(
      `projection.dto_rejected type=${type} code_shape=${codeShape} policy_revision=${policyRevision} count=${count}`,
    );
  }

  function synthesizeTurnFailures({ code, message, startedBefore }: SynthesizeTurnFailuresInput): number {
    let count = 0;
    givenUpTurn = projector.currentRunningTurn() ?? givenUpTurn;
    for (const [turnId, startedAtMs = Number.POSITIVE_INFINITY] of [...runningTurns]) {
      if (startedBefore !== undefined && startedAtMs >= startedBefore) continue;
      const { events } = projector.applySyntheticTurnFailure({ turnId, code, message });
      if (events.length > 0) count += 1;
      trackTurns(events);
      // With `startedBefore`, the turns belong to an earlier run of the engine. So their end is reported as past, too.
      deliver(events, startedBefore !== undefined, startedBefore);
    }
    if (count > 0) logger.info(`projection synthesized turn.failed for ${count} running turn(s) (${code})`);
    return count;
  }

  /**
   * Sends the events for something that the host itself adds, such as an approval request. Returns false if there are
   * no new events.
   */
  function applyHostInput(project: () => ProjectionBatch): boolean {
    const events = disposed ? [] : project().events;
    deliver(events, false);
    return events.length > 0;
  }

  return {
    handlers: {
      /** The second argument is the number of the first turn that starts in the records. See `firstTurnNumber`. */
      onSnapshot,
      onEvent: (event: unknown) => applyWireEvent(event, false),
      onAssistantStream: applyLiveFrame,
    },
    applyApprovalRequest: (input: hostInputs.ApprovalRequestInput) =>
      applyHostInput(() => projector.applyApprovalRequest(input)),
    applyUserQuestionRequest: (input: hostInputs.UserQuestionRequestInput) =>
      applyHostInput(() => projector.applyUserQuestionRequest(input)),
    applyCloudDelegateArtifact: (artifact: unknown) =>
      applyHostInput(() => projector.applyArtifactCreated(artifact)),
    applyCloudDelegateCitations: (input: hostInputs.CloudDelegateCitationsInput) =>
      applyHostInput(() => projector.applyCloudDelegateCitations(input)),
    applyCloudDelegateProgress: (input: hostInputs.CloudDelegateProgressInput) =>
      applyHostInput(() => projector.applyCloudDelegateProgress(input)),
    applyCloudDelegateDelta: (delta: DelegationDelta) =>
      applyHostInput(() => projector.applyDelegationDelta(delta)),
    synthesizeTurnFailures,
    get runningTurns(): number {
      return runningTurns.size;
    },
    dtoRejections: (): Readonly<Record<string, number>> => Object.freeze(Object.fromEntries(rejectionCounts)),
    dispose(): void {
      if (disposed) return;
      disposed = true;
      watchdog.disarm();
      runningTurns.clear();
      onRunningTurnsChange?.(0);
    },
  };
}

function adaptLogger(logger: PipelineLogger) {
  let ignoredCount: number | null = null;
  return {
    log({ level, code, message }: ProjectionLogEntry): void {
      if (ignoredCount !== null && code === 'known-event-unmapped') ignoredCount += 1;
      else logger[level](`projection ${code}: ${message}`);
    },
    /** Logs one line for all ignored events of a snapshot. A line for each event would fill the log. */
    summarizeIgnored(readSnapshot: () => void): void {
      ignoredCount = 0;
      try {
        readSnapshot();
      } finally {
        if (ignoredCount > 0)
          logger.info(`projection known-event-unmapped: skipped ${ignoredCount} known-but-unmapped events`);
        ignoredCount = null;
      }
    },
  };
}
