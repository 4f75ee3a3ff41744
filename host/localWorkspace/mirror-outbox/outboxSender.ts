// Sends the outbox of the signed-in user to the cloud, the oldest row first.
import { setImmediate as waitForEventLoop } from 'node:timers/promises';
import type { OutboxStatus } from '#shared/workspaceCopies.ts';
import type { WorkspacePushPayload } from '#shared/workspaceRequests.ts';
import { DEFAULT_BASE_URL } from '../../common/backendOrigins.ts';
import type { Clock } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import { createCloudCall, type FetchImpl, readPositiveSetting } from '../cloudSync/cloudCall.ts';
import {
  type ClockOptions,
  createClock,
  type FindWorkspace,
  type SweepContext,
  SyncLoop,
  SyncLoopRunner,
} from '../cloudSync/syncLoop.ts';
import type { DeliveryContext } from './delivery.ts';
import type { MirrorOutboxStore } from './outboxStore.ts';
import { deliverReceipt } from './receiptDelivery.ts';
import { deliverTurn } from './turnDelivery.ts';

const TICK_INTERVAL_MS = 15_000;
const REQUEST_TIMEOUT_MS = 60_000;
const AUTH_REPROBE_INTERVAL_MS = 300_000;

export interface OutboxSenderOptions extends ClockOptions {
  readonly store: MirrorOutboxStore;
  readonly fetchImpl?: FetchImpl;
  readonly baseUrl?: string;
  readonly log?: (message: string) => void;
  /** Logs that a row is given up after too many failed tries. By default, prints an error. */
  readonly trace?: (line: string) => void;
  readonly findWorkspace?: FindWorkspace;
  readonly tickIntervalMs?: number;
  readonly requestTimeoutMs?: number;
  readonly authReprobeIntervalMs?: number;
  readonly onConversationRecreated?: (notice: WorkspacePushPayload<'onMirrorConversationRecreated'>) => void;
  readonly onConversationDeleted?: (notice: WorkspacePushPayload<'onMirrorConversationDeleted'>) => void;
}

export class MirrorOutboxSender extends SyncLoopRunner<never> {
  readonly #store: MirrorOutboxStore;
  readonly #clock: Clock;
  protected readonly loop: SyncLoop;
  readonly #delivery: DeliveryContext;
  /** Counted since the start of the application. */
  #sentCount = 0;
  #lastCloudAnswerAtMs = 0;

  constructor(options: OutboxSenderOptions) {
    super();
    const { store, log = () => {}, findWorkspace = () => null } = options;
    const clock: Clock = createClock(options);
    this.#store = store;
    this.#clock = clock;
    this.loop = new SyncLoop({
      name: 'mirror outbox',
      failureCode: 'OUTBOX_SWEEP_FAILED',
      intervalMs: readPositiveSetting(options.tickIntervalMs, TICK_INTERVAL_MS),
      authReprobeMs: readPositiveSetting(options.authReprobeIntervalMs, AUTH_REPROBE_INTERVAL_MS),
      clock,
      log,
      sweep: (sweep) => this.#sweep(sweep),
    });
    const call = createCloudCall({
      baseUrl: options.baseUrl || DEFAULT_BASE_URL,
      timeoutMs: readPositiveSetting(options.requestTimeoutMs, REQUEST_TIMEOUT_MS),
      clock,
      fetchImpl: options.fetchImpl,
    });
    const createNotifier =
      <News>(hook: ((notice: News) => void) | undefined, subject: string) =>
      (notice: News) => {
        try {
          hook?.(notice);
        } catch (error) {
          log(`mirror outbox ${subject} notify failed: ${errorText(error)}`);
        }
      };
    this.#delivery = {
      store,
      findWorkspace,
      now: clock.now,
      log,
      logExhausted: options.trace ?? ((line) => console.error(line)),
      post: async (sweep, path, body) => {
        const token = sweep.token();
        if (token === null) return null;
        const reply = await call(token, path, { body });
        // A 401 doesn't count as an answer: while the token is refused, no row can be sent.
        if (reply.status !== 0 && reply.status !== 401) this.noteCloudAnswer();
        return { token, ...reply };
      },
      notifyRecreated: createNotifier(options.onConversationRecreated, 'conversation-recreated'),
      notifyDeleted: createNotifier(options.onConversationDeleted, 'conversation-deleted'),
      increaseSentCount: () => {
        this.#sentCount += 1;
      },
      lastCloudAnswerAtMs: () => this.#lastCloudAnswerAtMs,
      loop: this.loop,
      forbiddenRowIds: new Set(),
      unstoredConversationsByRow: new Map(),
      newConversationsByAddress: new Map(),
    };
  }

  /** Sends new rows now instead of at the next interval. */
  nudge(): void {
    this.loop.wake();
  }

  /**
   * Call this when the cloud has answered a request. The network then works, so a row that still can't be sent is
   * itself the problem.
   */
  noteCloudAnswer(): void {
    this.#lastCloudAnswerAtMs = this.#clock.now();
  }

  getStatus(): OutboxStatus {
    const { state, pauseReason, lastError, identity } = this.loop;
    const ownerRequest = identity && { ownerScope: identity.ownerScope };
    return {
      state,
      pauseReason,
      lastError,
      sentCount: this.#sentCount,
      counts: ownerRequest && this.#store.getStatusCounts(ownerRequest),
      metrics:
        ownerRequest && this.#store.getObservabilityMetrics({ ...ownerRequest, now: this.#clock.now() }),
    };
  }

  async sweepOnce() {
    const { count, skipped } = await this.loop.sweepOnce();
    return skipped ? { processed: 0, skipped } : { processed: count };
  }

  /** Sends rows until no more are due. Tries each row only once: a failed row waits for the next sweep. */
  async #sweep(sweep: SweepContext): Promise<number> {
    const { ownerScope } = sweep;
    const triedRowIds = new Set<number>();
    for (;;) {
      const countBefore = triedRowIds.size;
      for (const id of this.#store.listDueRowIds({ ownerScope, now: this.#clock.now() })) {
        // Some rows are skipped without a request. Thousands of them would block the application without this pause.
        await waitForEventLoop();
        if (sweep.token() === null) return triedRowIds.size;
        // Read the row only now: an earlier row may have changed its conversation, or the user may have cancelled it.
        const row = triedRowIds.has(id) ? null : this.#store.openRowIfSendable(id);
        if (row === null) continue;
        triedRowIds.add(id);
        this.loop.state = 'sending';
        if (row.kind === 'task_receipt') await deliverReceipt(this.#delivery, sweep, row);
        else await deliverTurn(this.#delivery, sweep, row);
      }
      if (triedRowIds.size === countBefore) return triedRowIds.size;
    }
  }
}
