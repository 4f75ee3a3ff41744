// Receives the approval requests and questions that the engine has for the user, from all its sessions in one stream.
// If the stream breaks, it is opened again: otherwise a turn could wait forever, because the user never sees its
// question.
import type { TimerHandle } from '../../../common/clock.ts';
import type { ApprovalChannel } from '../../permissionBroker/approvalChannel.ts';
import { ClosableStream } from '../../sidecarClient/closableStream.ts';
import type {
  ApprovalWaterfallFrame,
  SidecarEventsHandlers,
  SidecarStreamError,
} from '../../sidecarClient/sidecarStreams.ts';
import type { UserQuestionChannel } from '../../userQuestions/channel.ts';
import type { Bridge } from '../bridge.ts';
import { requireClient } from '../engineCalls.ts';
import { sanitizeCode } from '../results.ts';

const REOPEN_PAUSE_MS = 1_000;
/** How often a delayed request for permission checks whether there is room for its card. */
const ROOM_CHECK_INTERVAL_MS = 500;

export interface DecisionChannels {
  readonly approvals: ApprovalChannel;
  readonly questions: UserQuestionChannel;
}

export class DecisionStream {
  readonly #bridge: Bridge;
  readonly #getChannels: () => Promise<DecisionChannels | null>;
  /** The stream that is open or being opened, or null. */
  #stream: ClosableStream | null = null;
  #lastLossAt = Number.NEGATIVE_INFINITY;
  #reopenTimer: TimerHandle;

  /** If `getChannels` returns null, no stream is opened. */
  constructor(bridge: Bridge, getChannels: () => Promise<DecisionChannels | null>) {
    this.#bridge = bridge;
    this.#getChannels = getChannels;
  }

  close(): void {
    this.#bridge.clock.clearTimeout(this.#reopenTimer);
    this.#stream?.close();
    this.#stream = null;
  }

  /** Opens the stream. Does nothing if a stream is open or being opened, or if the engine isn't ready. */
  async open(): Promise<void> {
    const client = this.#stream === null ? requireClient(this.#bridge) : null;
    if (client === null) return;
    const stream = new ClosableStream();
    this.#stream = stream;
    const channels = await this.#getChannels();
    if (stream.isClosed) return;
    if (channels === null) {
      this.close();
      return;
    }
    try {
      stream.attach(await client.openEventsStream(this.#createHandlers(stream, channels)));
    } catch {
      if (stream.isClosed) return;
      this.close();
      this.#scheduleOpen();
    }
  }

  #createHandlers(stream: ClosableStream, channels: DecisionChannels): SidecarEventsHandlers {
    const { approvals, questions } = channels;
    const { logger, clock } = this.#bridge;
    const whileOpen =
      <Message>(handle: (message: Message) => void) =>
      (message: Message) => {
        if (!stream.isClosed) handle(message);
      };
    const timersByEvent = new Map<string, TimerHandle>();
    /**
     * If too many cards are open, the request waits for room. If it were rejected, the engine would tell the model that
     * the user has refused.
     */
    const handleApprovalRequest = whileOpen((frame: ApprovalWaterfallFrame) => {
      clock.clearTimeout(timersByEvent.get(frame.eventId));
      approvals.noteWaterfall(frame, () => {
        const timer = clock.setTimeout(() => handleApprovalRequest(frame), ROOM_CHECK_INTERVAL_MS);
        timersByEvent.set(frame.eventId, timer);
      });
    });
    const handleStreamEnd = whileOpen((error: SidecarStreamError | null) => {
      if (error !== null) logger.warn(`approval events stream error: ${sanitizeCode(error.code)}`);
      this.#handleLoss(channels);
    });
    return {
      onReady: whileOpen((clientId) => {
        approvals.noteReady(clientId);
        questions.noteReady(clientId);
      }),
      onApprovalWaterfall: handleApprovalRequest,
      onUserQuestionWaterfall: whileOpen(questions.noteWaterfall),
      onOtherWaterfall: whileOpen((event) =>
        logger.info(`approval stream ignored waterfall ${sanitizeCode(event)}`),
      ),
      onEventCancel: whileOpen((eventId) => {
        clock.clearTimeout(timersByEvent.get(eventId));
        approvals.noteCancel(eventId);
        questions.noteCancel(eventId);
      }),
      onStreamError: handleStreamEnd,
      onStreamEnd: () => handleStreamEnd(null),
    };
  }

  /**
   * Cancels the waiting requests and opens a new stream: at once, or after a pause if another stream has broken less
   * than a second ago.
   */
  #handleLoss({ approvals, questions }: DecisionChannels): void {
    this.close();
    approvals.failClosed('stream-down');
    questions.failClosed('stream-down');
    const now = this.#bridge.clock.now();
    const isFlapping = now - this.#lastLossAt < REOPEN_PAUSE_MS;
    this.#lastLossAt = now;
    if (isFlapping) this.#scheduleOpen();
    else void this.open();
  }

  #scheduleOpen(): void {
    this.#reopenTimer = this.#bridge.clock.setTimeout(() => void this.open(), REOPEN_PAUSE_MS);
  }
}
