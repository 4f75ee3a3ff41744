// Works off the outbox for the signed-in user, the oldest row first. Whatever has to last stands in the store.
import { DEFAULT_BASE_URL } from '../../common/backendOrigins.ts';
import type { Clock } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import { createCloudCall, type FetchImpl, positiveSetting } from '../cloud-sync/cloud-call.ts';
import {
  type ClockOptions,
  clockOf,
  type FindWorkspace,
  LoopOwner,
  type Sweep,
  SyncLoop,
} from '../cloud-sync/sync-loop.ts';
import type { Delivery } from './delivery.ts';
import type { MirrorOutboxStore } from './outbox-store.ts';
import { deliverReceipt } from './receipt-delivery.ts';
import { deliverTurn } from './turn-delivery.ts';

const TICK_INTERVAL_MS = 15_000;
/**
 * The number of new rows to read at a time, not a cap on a sweep: with seven rows due, a sweep
 * reads five and then the other two.
 */
const BATCH_LIMIT = 5;
const REQUEST_TIMEOUT_MS = 60_000;
const AUTH_REPROBE_INTERVAL_MS = 300_000;

interface SweepWish {
  readonly limit?: number;
}

export interface OutboxSenderOptions extends ClockOptions {
  readonly store: MirrorOutboxStore;
  readonly fetchImpl?: FetchImpl;
  readonly baseUrl?: string;
  readonly log?: (message: string) => void;
  readonly trace?: (line: string) => void;
  readonly findWorkspace?: FindWorkspace;
  readonly tickIntervalMs?: number;
  readonly batchLimit?: number;
  readonly requestTimeoutMs?: number;
  readonly authReprobeIntervalMs?: number;
  readonly onConversationRecreated?: (notice: object) => void;
  readonly onConversationDeleted?: (notice: object) => void;
}

/**
 * The loop decides when to sweep, #sweep picks the rows, and #deliver hands each to the function
 * for its kind. These functions share the #delivery object, through which they reach the store,
 * the cloud and the listeners.
 */
export class MirrorOutboxSender extends LoopOwner<SweepWish> {
  readonly #store: MirrorOutboxStore;
  readonly #clock: Clock;
  readonly #batchLimit: number;
  protected readonly loop: SyncLoop<SweepWish>;
  readonly #delivery: Delivery;
  /** In this run. */
  #sentCount = 0;

  constructor(options: OutboxSenderOptions) {
    super();
    const { store, log = () => {}, findWorkspace = () => null } = options;
    const clock: Clock = clockOf(options);
    this.#store = store;
    this.#clock = clock;
    this.#batchLimit = positiveSetting(options.batchLimit, BATCH_LIMIT);
    // Created before #delivery, which holds a reference to it. The sweep callback needs #delivery,
    // so no sweep may begin until the constructor has finished.
    this.loop = new SyncLoop({
      name: 'mirror outbox',
      failureCode: 'OUTBOX_SWEEP_FAILED',
      intervalMs: positiveSetting(options.tickIntervalMs, TICK_INTERVAL_MS),
      authReprobeMs: positiveSetting(options.authReprobeIntervalMs, AUTH_REPROBE_INTERVAL_MS),
      clock,
      log,
      sweep: (sweep, wish) => this.#sweep(sweep, positiveSetting(wish?.limit, this.#batchLimit)),
    });
    const call = createCloudCall({
      baseUrl: options.baseUrl || DEFAULT_BASE_URL,
      timeoutMs: positiveSetting(options.requestTimeoutMs, REQUEST_TIMEOUT_MS),
      clock,
      fetchImpl: options.fetchImpl,
    });
    // An error thrown by a listener is logged and goes no further, so it can't break off the
    // delivery that is reporting to it.
    const notifying = (hook: ((notice: object) => void) | undefined, subject: string) => (notice: object) => {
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
      trace: options.trace ?? ((line) => console.error(line)),
      async post(sweep, path, body) {
        // Read for each request, since the sweep may have lost its token while an earlier request
        // was running. Null means that nothing was sent. Otherwise the result also names the token
        // that was used.
        const token = sweep.token();
        return token === null ? null : { token, ...(await call(token, path, { body })) };
      },
      notifyRecreated: notifying(options.onConversationRecreated, 'conversation-recreated'),
      notifyDeleted: notifying(options.onConversationDeleted, 'conversation-deleted'),
      countSent: () => {
        this.#sentCount += 1;
      },
      loop: this.loop,
      forbiddenRows: new Set(),
    };
  }

  /** Something new waits. */
  nudge(): void {
    this.loop.wake();
  }

  getStatus() {
    const { state, pauseReason, lastError, identity } = this.loop;
    // Without an identity there is no user whose rows could be counted, so the store isn't asked,
    // and counts and metrics stay empty.
    const owner = identity && { ownerScope: identity.ownerScope };
    return {
      state,
      pauseReason,
      lastError,
      sentCount: this.#sentCount,
      counts: owner && this.#store.getStatusCounts(owner),
      metrics: owner && this.#store.getObservabilityMetrics({ ...owner, now: this.#clock.now() }),
    };
  }

  async sweepOnce(wish: { readonly limit?: number } = {}) {
    const { count, skipped } = await this.loop.sweepOnce(wish);
    return skipped ? { processed: 0, skipped } : { processed: count };
  }

  /** Goes on until nothing is due, each row once: one that failed and is due again soon waits for the next sweep. */
  async #sweep(sweep: Sweep, limit: number): Promise<number> {
    // Its size is also the result of the sweep, so failed rows count as processed too.
    const seen = new Set<number>();
    /** Rows that were seen and are due all the same. They must not hide those behind them. */
    let held = 0;
    for (;;) {
      const { ownerScope } = sweep;
      // Asks for as many extra rows as were held last time. With a limit of 5, if rows 1 to 5 fail
      // and are due again, the second read finds just them, and the third asks for 10 and reaches
      // rows 6 to 10.
      const due = this.#store.listDueRows({ ownerScope, limit: limit + held, now: this.#clock.now() });
      const batch = due.filter(({ id }) => !seen.has(id));
      // A full read without new rows isn't the end, as others may wait behind them. A short read
      // shows that nothing is left.
      if (batch.length === 0 && due.length < limit + held) return seen.size;
      held = due.length - batch.length;
      for (const { id } of batch) {
        // The user may have changed, or the sender stopped, during the previous delivery. The
        // remaining rows stay pending for a later sweep.
        if (sweep.token() === null) return seen.size;
        seen.add(id);
        await this.#deliver(sweep, id);
      }
    }
  }

  /** Read anew, since an earlier row may have given it an address, and the user may have cancelled it. */
  async #deliver(sweep: Sweep, id: number): Promise<void> {
    const row = this.#store.getRow(id);
    // This also covers a row that has been deleted since the list was read.
    if (row?.sendStatus !== 'pending') return;
    // Set here and not at the start of the sweep, so a sweep that finds nothing to send doesn't
    // show as sending.
    this.loop.state = 'sending';
    if (row.kind === 'task_receipt') await deliverReceipt(this.#delivery, sweep, row);
    else await deliverTurn(this.#delivery, sweep, row);
  }
}
