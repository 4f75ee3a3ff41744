// Follows a task of the cloud agent until it ends, and reports its progress. If the event stream breaks off, the host
// asks for the task's status every few seconds.
import type { CloudDelegateTerminalStatus } from '#shared/delegationQuality.ts';
import { textOrEmpty } from '#shared/simpleValues.ts';
import { createAwakeClock } from '../../common/awakeClock.ts';
import type { Clock, TimerHandle } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import {
  type CitationRecord,
  type CloudAgentArtifactSummary,
  type CloudAgentSseEvent,
  type CloudAgentStreamHandle,
  type CloudAgentTaskStatus,
  isCloudAgentTerminalStatus,
  isGone,
  parseCloudAgentCitationRecords,
  textOrNull,
} from './client.ts';
import type { TaskAccess } from './taskAccess.ts';

/**
 * How often the host checks whether the stream has sent anything. If nothing came, the stream is opened again: after a
 * change of network, a dead stream may still look open.
 */
const SILENCE_LIMIT_MS = 60_000;
/** How long to wait for the rest of the text, if the task ended while the stream was interrupted. */
const REMAINING_TEXT_TIMEOUT_MS = 10_000;
const MAX_STAGE_TITLE_LENGTH = 40;
const UNTITLED_STAGE = '正在处理…';

export interface TaskEnd {
  readonly status: CloudDelegateTerminalStatus;
  /** The answer's text, as far as it was received. Empty if there is only a preview. */
  readonly answerText: string;
  readonly answerPreview: string | null;
  readonly errorMessage: string | null;
  readonly artifacts: CloudAgentArtifactSummary[];
  readonly citations: readonly CitationRecord[];
  readonly conversationId: string;
  readonly knownFrom: EndSource;
}

/**
 * How the host learned that the task has ended. With `events`, the result is complete. With `status`, the host may have
 * only the beginning of the result. With `deadline` and `not-found`, there is no result.
 */
type EndSource = 'events' | 'status' | 'deadline' | 'not-found';

export const textOf = ({ answerText, answerPreview, errorMessage }: TaskEnd): string =>
  answerText || (answerPreview ?? errorMessage ?? '');

export interface TaskHandlers {
  onText(sequence: number, text: string, textSoFar: string): void;
  onStage(stage: string, title: string): void;
  onArtifact(artifact: CloudAgentArtifactSummary): void;
  /** Called at most once. */
  onConversation(conversationId: string): void;
}

export interface FollowOptions {
  readonly access: Pick<TaskAccess, 'getTask' | 'streamTask'>;
  readonly taskId: string;
  /**
   * If true, the host gives up when the cloud doesn't know the task. Leave it out for a new task, which may not be
   * known on all servers yet.
   */
  readonly shouldStopIfNotFound?: boolean;
  readonly handlers: TaskHandlers;
  readonly clock: Clock;
  readonly deadlineMs: number;
  /**
   * Called after `deadlineMs`, and again after the same time if it returns false. By default, the host gives up at the
   * first deadline.
   */
  readonly shouldGiveUp?: () => Promise<boolean>;
  readonly pollIntervalMs: number;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

/** Waits until the task ends, or until the deadline. The time while the computer sleeps doesn't count. */
export function followTask(options: FollowOptions): Promise<TaskEnd> {
  const clock = createAwakeClock(options.clock);
  return new Promise((resolve) => new TaskFollower({ ...options, clock }, resolve).start());
}

class TaskFollower {
  readonly #options: FollowOptions;
  readonly #resolve: (end: TaskEnd) => void;
  readonly #timers: TimerHandle[] = [];
  readonly #reportedStages = new Set<string>();
  readonly #artifacts = new Map<string, CloudAgentArtifactSummary>();
  #stream: CloudAgentStreamHandle | null = null;
  #isSettled = false;
  #eventCount = 0;
  #lastSequence = 0;
  readonly #handledTexts = new Set<number>();
  #answerText = '';
  #answerPreview: string | null = null;
  #errorMessage: string | null = null;
  #citations: readonly CitationRecord[] = [];
  #conversationId = '';

  constructor(options: FollowOptions, resolve: (end: TaskEnd) => void) {
    this.#options = options;
    this.#resolve = resolve;
  }

  start(): void {
    this.#startDeadline();
    this.#follow();
  }

  #startDeadline(): void {
    const { deadlineMs, shouldGiveUp } = this.#options;
    this.#schedule(deadlineMs, async () => {
      if (!shouldGiveUp || (await shouldGiveUp())) this.#settle('cancelled', 'deadline');
      else if (!this.#isSettled) this.#startDeadline();
    });
  }

  #follow(): void {
    const { taskId, logger } = this.#options;
    let isBroken = false;
    this.#openStream(() => {
      isBroken = true;
      logger?.info(`cloud delegate sse ended before terminal; falling back to polling (task=${taskId})`);
      void this.#poll();
    });
    this.#runAfterSilence(() => {
      if (!isBroken) this.#follow();
    });
  }

  #runAfterSilence(callback: () => void): void {
    const eventCount = this.#eventCount;
    this.#schedule(SILENCE_LIMIT_MS, () => {
      if (this.#eventCount === eventCount) callback();
      else this.#runAfterSilence(callback);
    });
  }

  #schedule(delayMs: number, callback: () => void): void {
    this.#timers.push(
      this.#options.clock.setTimeout(() => {
        if (!this.#isSettled) callback();
      }, delayMs),
    );
  }

  /** Calls `onBroken` once if the stream ends before the task does. */
  #openStream(onBroken: () => void): void {
    const { access, taskId } = this.#options;
    this.#stream?.close();
    let isOver = false;
    const handleEnd = () => {
      if (isOver || this.#isSettled) return;
      isOver = true;
      onBroken();
    };
    const handlers = {
      onEvent: (event: CloudAgentSseEvent) => this.#handleEvent(event),
      onDone: handleEnd,
      onError: handleEnd,
    };
    access.streamTask(taskId, handlers, this.#lastSequence).then((stream) => {
      if (this.#isSettled) stream.close();
      else this.#stream = stream;
    }, handleEnd);
  }

  #handleEvent({ id, type, data }: CloudAgentSseEvent): void {
    if (this.#isSettled) return;
    this.#eventCount += 1;
    const sequence = sequenceOf(id);
    this.#lastSequence = Math.max(this.#lastSequence, sequence);
    if (type === 'accepted') this.#setConversation(data.conversation_id);
    else if (type === 'answer.delta')
      this.#handleText(sequence, textOrEmpty(data.delta), data.mode === 'replace');
    else if (type === 'progress')
      this.#handleStage(textOrEmpty(data.stage).trim(), textOrEmpty(data.title).trim());
    else if (type === 'artifact.proposed') {
      const artifactId = textOrEmpty(data.artifact_id);
      this.#addArtifact({
        artifactId,
        title: textOrNull(data.title) ?? artifactId,
        artifactType: textOrEmpty(data.artifact_type),
      });
    } else if (isCloudAgentTerminalStatus(type)) {
      this.#setConversation(data.conversation_id);
      this.#answerPreview = textOrNull(data.answer_preview) ?? this.#answerPreview;
      this.#errorMessage = textOrNull(data.message) ?? this.#errorMessage;
      this.#citations = parseCloudAgentCitationRecords(data.citations);
      this.#settle(type, 'events');
    }
  }

  #handleText(sequence: number, text: string, replaces: boolean): void {
    // The cloud may send an event twice, for example when the stream is opened again.
    if (this.#handledTexts.has(sequence)) return;
    if (sequence > 0) this.#handledTexts.add(sequence);
    if (replaces) this.#answerText = text;
    else if (text !== '') {
      this.#answerText += text;
      this.#options.handlers.onText(sequence, text, this.#answerText);
    }
  }

  #handleStage(stage: string, title: string): void {
    if (stage === '' || this.#reportedStages.has(stage)) return;
    this.#reportedStages.add(stage);
    const isShown = title !== '' && title.length <= MAX_STAGE_TITLE_LENGTH;
    this.#options.handlers.onStage(stage, isShown ? title : UNTITLED_STAGE);
  }

  #addArtifact(artifact: CloudAgentArtifactSummary): void {
    if (artifact.artifactId === '' || this.#artifacts.has(artifact.artifactId)) return;
    this.#artifacts.set(artifact.artifactId, artifact);
    this.#options.handlers.onArtifact(artifact);
  }

  #setConversation(value: unknown): void {
    const id = textOrEmpty(value).trim();
    if (id === '' || this.#conversationId !== '') return;
    this.#conversationId = id;
    this.#options.handlers.onConversation(id);
  }

  async #poll(): Promise<void> {
    const { access, taskId, shouldStopIfNotFound, pollIntervalMs } = this.#options;
    let isNotFound = false;
    const task = await access.getTask(taskId).catch((error) => {
      isNotFound = shouldStopIfNotFound === true && isGone(error);
      return null;
    });
    if (this.#isSettled) return;
    if (isNotFound) {
      this.#settle('failed', 'not-found');
      return;
    }
    if (!task?.isTerminal || !isCloudAgentTerminalStatus(task.status)) {
      this.#schedule(pollIntervalMs, () => void this.#poll());
      return;
    }
    // The status may contain only the beginning of the text. Open the stream once more to get the rest.
    const { status } = task;
    this.#stopTimers();
    const endWithStatus = () => {
      if (this.#isSettled) return;
      const wasCutOff = this.#answerText !== '';
      this.#applyResult(task);
      const preview = task.answerPreview ?? '';
      if (wasCutOff && preview.length > this.#answerText.length) this.#answerText = preview;
      this.#settle(wasCutOff && status === 'completed' ? 'partial' : status, 'status');
    };
    this.#schedule(REMAINING_TEXT_TIMEOUT_MS, endWithStatus);
    this.#openStream(endWithStatus);
  }

  #applyResult(task: CloudAgentTaskStatus): void {
    if (this.#answerText === '') this.#answerPreview = task.answerPreview ?? this.#answerPreview;
    this.#errorMessage ??= task.errorMessage;
    this.#setConversation(task.conversationId);
    if (this.#citations.length === 0) this.#citations = task.citations;
    for (const artifact of task.artifacts) this.#addArtifact(artifact);
  }

  #stopTimers(): void {
    for (const timer of this.#timers) this.#options.clock.clearTimeout(timer);
  }

  #settle(status: CloudDelegateTerminalStatus, knownFrom: EndSource): void {
    if (this.#isSettled) return;
    this.#isSettled = true;
    this.#stopTimers();
    this.#stream?.close();
    this.#resolve({
      status,
      answerText: this.#answerText,
      answerPreview: this.#answerPreview,
      errorMessage: this.#errorMessage,
      artifacts: [...this.#artifacts.values()],
      citations: this.#citations,
      conversationId: this.#conversationId,
      knownFrom,
    });
  }
}

/** An event's id ends with its number within the task. */
function sequenceOf(id: string | null): number {
  const number = Number.parseInt((id ?? '').slice((id ?? '').lastIndexOf(':') + 1), 10);
  return Number.isSafeInteger(number) ? Math.max(0, number) : 0;
}
