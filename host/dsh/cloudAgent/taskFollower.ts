// Waits for the end of one delegated task and passes on what happens until then: by its event stream while that holds,
// then by asking every few seconds.
import type { CloudDelegateTerminalStatus } from '../../../src/services/dsh/delegationQuality.ts';
import { textOrEmpty } from '../../../src/services/dsh/text.ts';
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

/** After a change of networks a stream may look open and be dead. */
const SILENCE_LIMIT_MS = 60_000;
/** How long a stream that is followed anew may take to tell the rest. */
const REST_TIMEOUT_MS = 10_000;
const MAX_STAGE_TITLE_LENGTH = 40;
const UNTITLED_STAGE = '正在处理…';

export interface TaskEnd {
  readonly status: CloudDelegateTerminalStatus;
  /** What was written live. */
  readonly answerText: string;
  readonly answerPreview: string | null;
  readonly errorMessage: string | null;
  readonly artifacts: CloudAgentArtifactSummary[];
  readonly citations: readonly CitationRecord[];
  readonly conversationId: string;
  readonly knownFrom: EndSource;
}

/** From its events all of the result is known, from its status perhaps only a part; otherwise there is none. */
type EndSource = 'events' | 'status' | 'deadline' | 'not-found';

/** The result's text as far as it is known. */
export const textOf = ({ answerText, answerPreview, errorMessage }: TaskEnd): string =>
  answerText || (answerPreview ?? errorMessage ?? '');

export interface TaskNews {
  /** `written` is the whole answer so far. */
  onText(sequence: number, text: string, written: string): void;
  onStage(stage: string, title: string): void;
  onArtifact(artifact: CloudAgentArtifactSummary): void;
  /** Once for the task. */
  onConversation(conversationId: string): void;
}

export interface TaskFollowing {
  readonly access: Pick<TaskAccess, 'getTask' | 'streamTask' | 'cancelTask'>;
  readonly taskId: string;
  /** The cloud may have forgotten it. One that was just accepted it may not know everywhere yet. */
  readonly isOld?: boolean;
  readonly news: TaskNews;
  readonly clock: Clock;
  readonly deadlineMs: number;
  readonly pollIntervalMs: number;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

/** Never fails: past the deadline the task is cancelled. While the computer sleeps, the cloud works on. */
export function followTask(following: TaskFollowing): Promise<TaskEnd> {
  const clock = createAwakeClock(following.clock);
  return new Promise((resolve) => new TaskFollower({ ...following, clock }, resolve).start());
}

class TaskFollower {
  readonly #following: TaskFollowing;
  readonly #resolve: (end: TaskEnd) => void;
  readonly #timers: TimerHandle[] = [];
  readonly #stages = new Set<string>();
  readonly #artifacts = new Map<string, CloudAgentArtifactSummary>();
  #stream: CloudAgentStreamHandle | null = null;
  #isSettled = false;
  #eventCount = 0;
  #lastSequence = 0;
  readonly #takenTexts = new Set<number>();
  #answerText = '';
  #answerPreview: string | null = null;
  #errorMessage: string | null = null;
  #citations: readonly CitationRecord[] = [];
  #conversationId = '';

  constructor(following: TaskFollowing, resolve: (end: TaskEnd) => void) {
    this.#following = following;
    this.#resolve = resolve;
  }

  start(): void {
    const { access, taskId, deadlineMs, logger } = this.#following;
    this.#after(deadlineMs, () => {
      logger?.warn(`cloud delegate deadline exceeded; cancelling (task=${taskId})`);
      access.cancelTask(taskId).catch(() => {});
      this.#settle('cancelled', 'deadline');
    });
    this.#follow();
  }

  #follow(): void {
    const { taskId, logger } = this.#following;
    let isBroken = false;
    this.#openStream(() => {
      isBroken = true;
      logger?.info(`cloud delegate sse ended before terminal; falling back to polling (task=${taskId})`);
      void this.#poll();
    });
    this.#afterSilence(() => {
      if (!isBroken) this.#follow();
    });
  }

  #afterSilence(callback: () => void): void {
    const eventCount = this.#eventCount;
    this.#after(SILENCE_LIMIT_MS, () => {
      if (this.#eventCount === eventCount) callback();
      else this.#afterSilence(callback);
    });
  }

  #after(delayMs: number, callback: () => void): void {
    this.#timers.push(
      this.#following.clock.setTimeout(() => {
        if (!this.#isSettled) callback();
      }, delayMs),
    );
  }

  /** `onBroken` is called once, when the stream is over and has told no end of the task. */
  #openStream(onBroken: () => void): void {
    const { access, taskId } = this.#following;
    this.#stream?.close();
    let isOver = false;
    const end = () => {
      if (isOver || this.#isSettled) return;
      isOver = true;
      onBroken();
    };
    const handlers = { onEvent: (event: CloudAgentSseEvent) => this.#take(event), onDone: end, onError: end };
    access.streamTask(taskId, handlers, this.#lastSequence).then((stream) => {
      if (this.#isSettled) stream.close();
      else this.#stream = stream;
    }, end);
  }

  #take({ id, type, data }: CloudAgentSseEvent): void {
    if (this.#isSettled) return;
    this.#eventCount += 1;
    const sequence = sequenceOf(id);
    this.#lastSequence = Math.max(this.#lastSequence, sequence);
    if (type === 'accepted') this.#noteConversation(data.conversation_id);
    else if (type === 'answer.delta')
      this.#takeText(sequence, textOrEmpty(data.delta), data.mode === 'replace');
    else if (type === 'progress')
      this.#takeStage(textOrEmpty(data.stage).trim(), textOrEmpty(data.title).trim());
    else if (type === 'artifact.proposed') {
      const artifactId = textOrEmpty(data.artifact_id);
      this.#takeArtifact({
        artifactId,
        title: textOrNull(data.title) ?? artifactId,
        artifactType: textOrEmpty(data.artifact_type),
      });
    } else if (isCloudAgentTerminalStatus(type)) {
      this.#noteConversation(data.conversation_id);
      this.#answerPreview = textOrNull(data.answer_preview) ?? this.#answerPreview;
      this.#errorMessage = textOrNull(data.message) ?? this.#errorMessage;
      this.#citations = parseCloudAgentCitationRecords(data.citations);
      this.#settle(type, 'events');
    }
  }

  #takeText(sequence: number, text: string, replaces: boolean): void {
    // Told twice, or again after a break.
    if (this.#takenTexts.has(sequence)) return;
    if (sequence > 0) this.#takenTexts.add(sequence);
    if (replaces) this.#answerText = text;
    else if (text !== '') {
      this.#answerText += text;
      this.#following.news.onText(sequence, text, this.#answerText);
    }
  }

  #takeStage(stage: string, title: string): void {
    if (stage === '' || this.#stages.has(stage)) return;
    this.#stages.add(stage);
    const isShown = title !== '' && title.length <= MAX_STAGE_TITLE_LENGTH;
    this.#following.news.onStage(stage, isShown ? title : UNTITLED_STAGE);
  }

  #takeArtifact(artifact: CloudAgentArtifactSummary): void {
    if (artifact.artifactId === '' || this.#artifacts.has(artifact.artifactId)) return;
    this.#artifacts.set(artifact.artifactId, artifact);
    this.#following.news.onArtifact(artifact);
  }

  #noteConversation(value: unknown): void {
    const id = textOrEmpty(value).trim();
    if (id === '' || this.#conversationId !== '') return;
    this.#conversationId = id;
    this.#following.news.onConversation(id);
  }

  async #poll(): Promise<void> {
    const { access, taskId, isOld, pollIntervalMs } = this.#following;
    let isForgotten = false;
    const task = await access.getTask(taskId).catch((error) => {
      isForgotten = isOld === true && isGone(error);
      return null;
    });
    if (this.#isSettled) return;
    if (isForgotten) {
      this.#settle('failed', 'not-found');
      return;
    }
    if (!task?.isTerminal || !isCloudAgentTerminalStatus(task.status)) {
      this.#after(pollIntervalMs, () => void this.#poll());
      return;
    }
    // The stream broke off, and the preview needn't be the whole of what was written since.
    const { status } = task;
    this.#stopTimers();
    const giveUp = () => {
      if (this.#isSettled) return;
      const wasCutOff = this.#answerText !== '';
      this.#takeResult(task);
      const preview = task.answerPreview ?? '';
      if (wasCutOff && preview.length > this.#answerText.length) this.#answerText = preview;
      this.#settle(wasCutOff && status === 'completed' ? 'partial' : status, 'status');
    };
    this.#after(REST_TIMEOUT_MS, giveUp);
    this.#openStream(giveUp);
  }

  #takeResult(task: CloudAgentTaskStatus): void {
    if (this.#answerText === '') this.#answerPreview = task.answerPreview ?? this.#answerPreview;
    this.#errorMessage ??= task.errorMessage;
    this.#noteConversation(task.conversationId);
    if (this.#citations.length === 0) this.#citations = task.citations;
    for (const artifact of task.artifacts) this.#takeArtifact(artifact);
  }

  #stopTimers(): void {
    for (const timer of this.#timers) this.#following.clock.clearTimeout(timer);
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
