// Updates the cache of cloud conversations: downloads new changes, and reports them to the UI.
import { isRecord, textOrEmpty, toText } from '#shared/simpleValues.ts';
import type { InboxStatus, InboxTarget } from '#shared/workspaceCopies.ts';
import type { WorkspacePushPayload } from '#shared/workspaceRequests.ts';
import { DEFAULT_BASE_URL } from '../../common/backendOrigins.ts';
import type { Clock } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import {
  type CloudCall,
  type CloudReply,
  createCloudCall,
  type FetchImpl,
  readPositiveSetting,
} from '../cloudSync/cloudCall.ts';
import {
  type ClockOptions,
  createClock,
  type FindWorkspace,
  type SweepContext,
  SyncLoop,
  SyncLoopRunner,
} from '../cloudSync/syncLoop.ts';
import type { MirrorInboxStore } from './inboxStore.ts';
import { normalizeIncrementEvent, sequenceOf } from './incrementEvent.ts';
import { INBOX_RETRY_DELAYS_MS } from './targets.ts';

/**
 * Five minutes between regular sweeps.
 */
export const DEFAULT_PULL_INTERVAL_MS = 300_000;
/**
 * The default page size. With 50 pages for each sweep, one sweep downloads at most 5,000 changes
 * of a conversation by default; the rest follows in the next sweep, from the saved cursor.
 */
export const INBOX_PULL_LIMIT = 100;
/** At most this many pages of changes are downloaded for each conversation in one sweep. */
export const INBOX_MAX_PAGES_PER_SWEEP = 50;
/**
 * A larger `limit` is reduced to this: 500 becomes 200.
 */
const MAX_PULL_LIMIT = 200;
const REQUEST_TIMEOUT_MS = 30_000;
/**
 * Lets `#isPostponed` tell a real wait from a retry time that became meaningless when the clock
 * changed.
 */
const LONGEST_RETRY_DELAY_MS = Math.max(...INBOX_RETRY_DELAYS_MS);
/** The largest response that is accepted. It can contain up to 200 long messages with their citations. */
const MAX_PAGE_BYTES = 384 * 1024 * 1024;

/**
 * The store must be initialized before the first sweep or status query. The puller does not close
 * it.
 */
export interface InboxPullerOptions extends ClockOptions {
  readonly store: MirrorInboxStore;
  readonly fetchImpl?: FetchImpl;
  readonly baseUrl?: string;
  readonly log?: (message: string) => void;
  /**
   * Without this function, the `shared` flag of the target alone decides whether a conversation is
   * downloaded.
   */
  readonly findWorkspace?: FindWorkspace;
  readonly pullIntervalMs?: number;
  readonly requestTimeoutMs?: number;
  readonly limit?: number;
  readonly maxPagesPerSweep?: number;
  /**
   * The hooks run inside the sweep, after the store has been changed, except `noteDeletionMark`,
   * which runs before. An error they throw is logged and does not end the sweep.
   */
  readonly onEventsAbsorbed?: (notice: WorkspacePushPayload<'onMirrorInboxUpdated'>) => void;
  readonly onConversationDeleted?: (notice: WorkspacePushPayload<'onMirrorInboxDeleted'>) => void;
  readonly noteDeletionMark?: (mark: {
    readonly ownerScope: string;
    readonly dshcConversationId: string;
    readonly serverConversationId: string;
  }) => void;
}

/**
 * The id changes only the order of the conversations, not which ones are downloaded. `maxPages`
 * takes precedence over the `maxPagesPerSweep` of the constructor.
 */
interface PullSweepOptions {
  readonly prioritizeConversationId?: string;
  readonly maxPages?: number;
}

/**
 * One response after `readPage`. The events stay unknown here, because the store checks them when
 * it saves them.
 */
interface IncrementPage {
  readonly events: readonly unknown[];
  readonly serverSyncSeq: unknown;
  readonly hasMore: boolean;
  readonly mustRebuild: boolean;
}

/**
 * The loop decides when to run and holds the identity; this class does the work of one sweep.
 * `#sweep` goes through the tracked conversations one by one, and `#pullConversation` requests
 * pages from the stored cursor until no more follow, a failure occurs or the page limit is
 * reached. The cursor moves only when a page is saved, so a sweep can be broken off between two
 * pages and continued later. Failures are written to the conversation's target, so they delay that
 * conversation and not the others. A refused token is the exception: it pauses the whole loop.
 */
export class MirrorInboxPuller extends SyncLoopRunner<PullSweepOptions> {
  readonly #options: InboxPullerOptions;
  readonly #store: MirrorInboxStore;
  readonly #clock: Clock;
  readonly #limit: number;
  protected readonly loop: SyncLoop<PullSweepOptions>;
  readonly #call: CloudCall;
  readonly #log: (message: string) => void;
  /**
   * Counts for the life of this puller, across all users who sign in, and is not stored.
   */
  #pulledCount = 0;

  constructor(options: InboxPullerOptions) {
    super();
    this.#options = options;
    this.#store = options.store;
    this.#log = options.log ?? (() => {});
    // The cap applies after the default: no setting gives 100, 150 stays 150, and 1,000 becomes
    // 200.
    this.#limit = Math.min(readPositiveSetting(options.limit, INBOX_PULL_LIMIT), MAX_PULL_LIMIT);
    this.#clock = createClock(options);
    this.#call = createCloudCall({
      baseUrl: options.baseUrl || DEFAULT_BASE_URL,
      timeoutMs: readPositiveSetting(options.requestTimeoutMs, REQUEST_TIMEOUT_MS),
      clock: this.#clock,
      fetchImpl: options.fetchImpl,
      maxBytes: MAX_PAGE_BYTES,
    });
    this.loop = new SyncLoop({
      name: 'mirror inbox',
      failureCode: 'INBOX_SWEEP_FAILED',
      intervalMs: readPositiveSetting(options.pullIntervalMs, DEFAULT_PULL_INTERVAL_MS),
      clock: this.#clock,
      log: this.#log,
      // A sweep can start without options, for example through `wake()`; the empty object then
      // means no preferred conversation and the default page limit.
      sweep: (sweep, sweepOptions) => this.#sweep(sweep, sweepOptions ?? {}),
    });
  }

  wake(): void {
    this.loop.wake();
  }

  /** Downloads new changes now, beginning with this conversation. Does nothing if a download is already running. */
  wakeConversation(serverConversationId: string): void {
    const id = textOrEmpty(serverConversationId).trim();
    if (id !== '') this.loop.wake({ prioritizeConversationId: id });
  }

  /**
   * Stopped conversations are included, so their last error stays visible although sweeps leave
   * them out. Without a signed-in user there is no scope to read, and the list is empty.
   */
  getStatus(): InboxStatus {
    const { state, pauseReason, lastError, identity } = this.loop;
    const targets = identity
      ? this.#store.listTargets({ ownerScope: identity.ownerScope, includeStopped: true })
      : [];
    return { state, pauseReason, lastError, pulledCount: this.#pulledCount, targets };
  }

  /**
   * Runs one sweep and waits for its end. If the loop skips it, the result carries `skipped` and a
   * count of 0.
   */
  async sweepOnce(sweepOptions: PullSweepOptions = {}) {
    const { count, skipped } = await this.loop.sweepOnce(sweepOptions);
    return skipped ? { pulled: 0, skipped } : { pulled: count };
  }

  async #sweep(
    sweep: SweepContext,
    { prioritizeConversationId, maxPages }: PullSweepOptions,
  ): Promise<number> {
    // The value of this sweep is used first, then the one from the constructor, then 50.
    const pageCap = readPositiveSetting(
      maxPages ?? this.#options.maxPagesPerSweep,
      INBOX_MAX_PAGES_PER_SWEEP,
    );
    const isPrioritized = ({ serverConversationId }: InboxTarget) =>
      serverConversationId === prioritizeConversationId;
    const targets = this.#store.listTargets({ ownerScope: sweep.ownerScope });
    // The preferred conversation moves to the front, and the others keep their order. If the id is
    // missing or not tracked, the order does not change.
    const orderedTargets = [
      ...targets.filter(isPrioritized),
      ...targets.filter((target) => !isPrioritized(target)),
    ];
    let pulled = 0;
    for (const target of orderedTargets) {
      // Read anew before each conversation: once a token has been refused, the remaining
      // conversations must not send it again.
      if (sweep.token() === null) break;
      // This also holds for the preferred conversation, so `wakeConversation` does not shorten a
      // wait after a failure.
      if (this.#isSharingOff(sweep, target) || this.#isPostponed(target)) continue;
      pulled += await this.#pullConversation(sweep, target.serverConversationId, pageCap);
    }
    return pulled;
  }

  /**
   * Returns true if the conversation has to wait after a failure. Ignores a retry time further away than the longest
   * delay: the clock must have been set back.
   */
  #isPostponed({ nextRetryAtMs }: InboxTarget): boolean {
    // With a longest delay of 30 seconds, a remaining wait of 12 seconds postpones the
    // conversation, while one of 24 hours is ignored. A retry time of 0 gives a negative wait and
    // never postpones.
    const waitMs = nextRetryAtMs - this.#clock.now();
    return waitMs > 0 && waitMs <= LONGEST_RETRY_DELAY_MS;
  }

  /**
   * The flag of the target is checked first, then the current workspace record, which can have
   * changed since the conversation was tracked.
   */
  #isSharingOff({ ownerScope }: SweepContext, { shared, localWorkspaceId }: InboxTarget): boolean {
    if (!shared) return true;
    try {
      // Only an explicit `false` turns the download off. A workspace that is not found gives
      // undefined, and the download goes on.
      return this.#options.findWorkspace?.({ ownerScope, workspaceId: localWorkspaceId })?.shared === false;
    } catch {
      // A failed lookup says nothing about sharing, so it must not stop the updates.
      return false;
    }
  }

  /** Downloads and saves the conversation's new changes. Returns the number of changes. */
  async #pullConversation(
    sweep: SweepContext,
    serverConversationId: string,
    pageCap: number,
  ): Promise<number> {
    const key = { ownerScope: sweep.ownerScope, serverConversationId };
    let pulled = 0;
    for (let page = 0; page < pageCap; page += 1) {
      // Read again for each page: the page before has moved the cursor, and the conversation can
      // have been untracked or stopped meanwhile.
      const target = this.#store.getTarget(key);
      const token = sweep.token();
      if (!target || target.stopped || token === null) break;
      const reply = await this.#call(token, this.#incrementsPath(target));
      // Ignore the response if the user has signed out, or another user has signed in, during the request.
      if (this.loop.identity?.ownerScope !== sweep.ownerScope) break;
      // Pages saved before the failure stay, and the next try continues after them.
      if (!reply.ok) {
        this.#handleFailure(sweep, target, token, reply);
        break;
      }
      const changes = readPage(reply);
      // If the UI has cleared the cache during the request, earlier messages are missing now: request them again.
      if (this.#store.getTarget(key)?.lastSyncSeq !== target.lastSyncSeq) continue;
      // The events of this response are dropped. The reset sets the cursor to 0, so the next round
      // requests everything from the start. That round counts toward `pageCap`, so a server that
      // suggests a resync every time cannot keep the loop running forever.
      if (changes.mustRebuild) {
        this.#log(
          `mirror inbox resync suggested (cursor reset, full rebuild): conversation_id=${serverConversationId}`,
        );
        this.#store.resetConversation(key);
        continue;
      }
      // A last page without new events is normal and goes on to `#absorb`, where it can clear an
      // earlier failure. Only a promise of more makes it suspicious.
      if (changes.hasMore && !hasNewEvents(changes, target)) {
        // The response promises more, but contains nothing new. An immediate retry would get the same response.
        this.#postpone(key, 'PAGE_REPEATED');
        break;
      }
      // Saving comes before counting and reporting, so a listener that reads the store on the
      // notice finds the messages.
      if (!this.#absorb(key, target, changes)) break;
      // Counts the events received, including those that `#absorb` left out as invalid.
      const { length } = changes.events;
      pulled += length;
      this.#pulledCount += length;
      if (length > 0 || changes.hasMore) this.#notifyAbsorbed(sweep, target, changes);
      if (!changes.hasMore) break;
    }
    return pulled;
  }

  /**
   * The id is encoded so that a slash in it cannot change the path. The cloud returns what comes
   * after the cursor: with 2,500 stored, the next page begins at 2,501.
   */
  #incrementsPath({ serverConversationId, lastSyncSeq }: InboxTarget): string {
    const conversation = encodeURIComponent(serverConversationId);
    return `/bank/agents/conversations/${conversation}/messages/increments?after_sync_seq=${lastSyncSeq}&limit=${this.#limit}`;
  }

  /** Saves the changes. Returns false if that fails: they will be requested again later. */
  #absorb(
    key: { readonly ownerScope: string; readonly serverConversationId: string },
    target: InboxTarget,
    { events, serverSyncSeq, hasMore }: IncrementPage,
  ): boolean {
    // The store rejects all changes of a page if one is invalid. After three failed pulls, leave the invalid ones out:
    // otherwise the conversation would never get past this page.
    const shouldSkipInvalid = target.attempts >= INBOX_RETRY_DELAYS_MS.length;
    // Uses the same check that turns events into stored ones, and it runs only after three
    // failures. Until then, one invalid event fails the whole page.
    const eventsToStore = shouldSkipInvalid
      ? events.filter((event) => normalizeIncrementEvent(event) !== null)
      : events;
    try {
      if (eventsToStore.length === events.length) {
        this.#store.absorbBatch({ ...key, events, serverSyncSeq, hasMore });
      } else {
        // Includes the numbers of the events left out, so the cursor passes them. Example: the
        // cursor is 0 and the page holds 1 and an invalid 2. Only 1 is saved, but the result is 2;
        // with 1, the next page would begin with the invalid event again.
        const lastSequence = Math.max(target.lastSyncSeq, ...events.map((event) => sequenceOf(event) ?? 0));
        // `hasMore` is left out, so the store takes the given position as the cursor. While more
        // pages follow, that must be the end of this page: the server's own position could lie
        // beyond messages not yet downloaded.
        this.#store.absorbBatch({
          ...key,
          events: eventsToStore,
          serverSyncSeq: hasMore ? lastSequence : (serverSyncSeq ?? lastSequence),
        });
        // The page counts as saved, but the code stays in the target, so the status shows that
        // something was left out.
        this.#store.noteError({ ...key, code: 'EVENTS_SKIPPED', now: this.#clock.now() });
      }
      return true;
    } catch (error) {
      // This raises `attempts`, which is what finally leads to leaving out the invalid events.
      this.#postpone(key, 'ABSORB_FAILED');
      const id = key.serverConversationId;
      this.#log(
        `mirror inbox absorb failed (batch will be re-pulled): conversation_id=${id} ${errorText(error)}`,
      );
      return false;
    }
  }

  /**
   * Sorts failures by how far they reach. A 401 concerns the token and pauses everything; a 404
   * ends this conversation; anything else postpones it, for example 503 with the code PULL_503. A
   * response with status 200 whose body reports a failure gets PULL_200 in the same way.
   */
  #handleFailure(
    sweep: SweepContext,
    target: InboxTarget,
    token: string,
    { status, payload }: CloudReply,
  ): void {
    const { serverConversationId } = target;
    const key = { ownerScope: sweep.ownerScope, serverConversationId };
    if (status === 401) {
      // The loop receives the token that was used, since a newer one can have been set during the
      // request. The pause is logged only if the loop reports that it took place.
      const reason = `increments ${status}`;
      if (this.loop.pauseForRefusedToken(token, reason))
        this.#log(`mirror inbox paused: ${reason} (auth invalid)`);
    } else if (status === 404 && toText(payload?.error_code).trim() === 'conversation_deleted') {
      this.#handleDeleted(sweep, target);
    } else if (status === 404) {
      // Without the explicit deletion code, the cached messages are kept and no hook is called;
      // only the downloads end.
      this.#store.stopTarget({ ...key, code: 'CONVERSATION_GONE', now: this.#clock.now() });
      this.#log(`mirror inbox target stopped (conversation gone): conversation_id=${serverConversationId}`);
    } else this.#postpone(key, `PULL_${status}`);
  }

  /**
   * Each call counts as one failure. The first three wait 5, 15 and 30 seconds; after that no
   * retry time is set, and the next sweep tries again.
   */
  #postpone(key: { readonly ownerScope: string; readonly serverConversationId: string }, code: string): void {
    const now = this.#clock.now();
    this.#store.scheduleRetry({ ...key, now });
    this.#store.noteError({ ...key, code, now });
  }

  /**
   * The order matters: the mark is noted first, then the cache is emptied and the target stopped,
   * and listeners are told last, when the store already shows the deletion. An error in the first
   * hook does not keep the messages in the cache.
   */
  #handleDeleted({ ownerScope }: SweepContext, target: InboxTarget): void {
    const { serverConversationId, dshcConversationId, localWorkspaceId, serverWorkspaceId } = target;
    const key = { ownerScope, serverConversationId };
    this.#callHook(
      () => this.#options.noteDeletionMark?.({ ownerScope, dshcConversationId, serverConversationId }),
      'deletion-mark note',
    );
    this.#store.resetConversation(key);
    // A reset alone would only set the cursor to 0, and the next sweep would request the deleted
    // conversation again.
    this.#store.stopTarget({ ...key, code: 'CONVERSATION_DELETED', now: this.#clock.now() });
    this.#log(
      `mirror inbox conversation deleted (M6; cache+cursor cleared): conversation_id=${serverConversationId}`,
    );
    const notice = {
      ownerScope,
      dshcConversationId,
      localWorkspaceId,
      serverWorkspaceId,
      serverConversationId,
    };
    this.#callHook(() => this.#options.onConversationDeleted?.(notice), 'conversation-deleted notify');
  }

  /**
   * Sends one notice for each saved page, not for each sweep, so the UI can show a long download
   * as it progresses. `absorbed` is the number of events in the page.
   */
  #notifyAbsorbed(
    { ownerScope }: SweepContext,
    target: InboxTarget,
    { events, hasMore }: IncrementPage,
  ): void {
    const { serverConversationId, dshcConversationId, serverWorkspaceId, localWorkspaceId } = target;
    const notice = {
      ownerScope,
      serverConversationId,
      dshcConversationId,
      serverWorkspaceId,
      localWorkspaceId,
      absorbed: events.length,
      hasMore,
    };
    this.#callHook(() => this.#options.onEventsAbsorbed?.(notice), 'absorbed notify');
  }

  /**
   * Keeps an error in a listener out of the sweep; otherwise it would end the downloads of the
   * remaining conversations too.
   */
  #callHook(hook: () => void, subject: string): void {
    try {
      hook();
    } catch (error) {
      this.#log(`mirror inbox ${subject} failed: ${errorText(error)}`);
    }
  }
}

/**
 * An event without a readable sequence number counts as 0 and is thus never new. With the cursor
 * at 3, a page of 1 to 3 gives false, and one that also holds 4 gives true.
 */
function hasNewEvents({ events }: IncrementPage, { lastSyncSeq }: InboxTarget): boolean {
  return events.some((event) => (sequenceOf(event) ?? 0) > lastSyncSeq);
}

/**
 * Accepts the page inside `data` or directly in the payload. Anything of an unexpected shape
 * becomes an empty last page, and only a literal `true` sets the two flags, so a malformed
 * response cannot cause a rebuild or another request.
 */
function readPage({ payload }: CloudReply): IncrementPage {
  const envelope = payload ?? {};
  const data = envelope.data ?? envelope;
  const page = isRecord(data) ? data : {};
  return {
    events: Array.isArray(page.events) ? page.events : [],
    serverSyncSeq: page.server_sync_seq ?? null,
    hasMore: page.has_more === true,
    mustRebuild: page.resync_suggested === true,
  };
}
