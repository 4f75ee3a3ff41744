// Manages the subscriptions of pages to sessions. Each subscription sends the events of one session to one page. When a
// subscription ends, for whatever reason, `onDispose` is called once.
import { randomBytes } from 'node:crypto';
import {
  DSH_BRIDGE_EVENT_CHANNEL,
  type DshBridgeEventEnvelope,
  type DshBridgeStreamEvent,
} from '#shared/protocol/bridgeTables.ts';
import type { SidecarStreamHandle } from './sidecarClient/sidecarStreams.ts';

/** How many other ids are tried if a new id is already in use. */
const MAX_ID_REDRAWS = 8;
/**
 * A page's subscriptions end when the page is destroyed or loads a document. Navigation within the document doesn't end
 * them.
 */
const PAGE_END_EVENTS = ['destroyed', 'did-navigate'] as const;

/** The methods of a window's page that the registry uses. */
export interface SubscriptionTarget {
  isDestroyed(): boolean;
  send(channel: string, envelope: DshBridgeEventEnvelope): void;
  on(event: (typeof PAGE_END_EVENTS)[number], listener: () => void): unknown;
  removeListener(event: (typeof PAGE_END_EVENTS)[number], listener: () => void): unknown;
}

export interface SubscriptionRegistryDeps {
  readonly makeSubscriptionId?: () => string;
  readonly eventChannel?: string;
  readonly onDispose?: (subscriptionId: string) => void;
}

export interface SubscriptionEntry {
  readonly subscriptionId: string;
  readonly sessionId: string;
  readonly target: SubscriptionTarget;
  handle: SidecarStreamHandle | null;
  /** True as soon as the subscription begins to end. Further events, and further calls to end it, are then ignored. */
  closed: boolean;
}

export type SubscriptionRegistry = ReturnType<typeof createSubscriptionRegistry>;

export function defaultMakeSubscriptionId(): string {
  return randomBytes(16).toString('base64url');
}

export function createSubscriptionRegistry({
  makeSubscriptionId = defaultMakeSubscriptionId,
  eventChannel = DSH_BRIDGE_EVENT_CHANNEL,
  onDispose,
}: SubscriptionRegistryDeps = {}) {
  const entries = new Map<string, SubscriptionEntry>();
  const pageListeners = new Map<SubscriptionTarget, () => void>();

  function create({ target, sessionId }: Pick<SubscriptionEntry, 'target' | 'sessionId'>) {
    const subscriptionId = generateUniqueId();
    watchPageEnd(target);
    entries.set(subscriptionId, { subscriptionId, sessionId, target, handle: null, closed: false });
    return { subscriptionId };
  }

  function generateUniqueId(): string {
    let id = makeSubscriptionId();
    for (let redraws = 0; entries.has(id); redraws += 1) {
      if (redraws === MAX_ID_REDRAWS) throw new Error('subscription id collision');
      id = makeSubscriptionId();
    }
    return id;
  }

  function watchPageEnd(target: SubscriptionTarget): void {
    if (pageListeners.has(target)) return;
    const endAll = () => disposeAllForTarget(target);
    pageListeners.set(target, endAll);
    for (const ending of PAGE_END_EVENTS) attempt(() => target.on(ending, endAll));
  }

  function unwatchPageEnd(target: SubscriptionTarget): void {
    const endAll = pageListeners.get(target);
    if (endAll === undefined) return;
    pageListeners.delete(target);
    for (const ending of PAGE_END_EVENTS) attempt(() => target.removeListener(ending, endAll));
  }

  function liveEntry(subscriptionId: string): SubscriptionEntry | null {
    const entry = entries.get(subscriptionId);
    return entry === undefined || entry.closed ? null : entry;
  }

  function attachHandle(subscriptionId: string, handle: SidecarStreamHandle): void {
    const entry = liveEntry(subscriptionId);
    if (entry === null) attempt(() => handle.close());
    else entry.handle = handle;
  }

  function deliver(subscriptionId: string, event: DshBridgeStreamEvent): void {
    const entry = liveEntry(subscriptionId);
    if (entry !== null && !sendEvent(entry, event)) dispose(subscriptionId);
  }

  /** Returns false if the event couldn't be sent to the page. */
  function sendEvent({ subscriptionId, target }: SubscriptionEntry, event: DshBridgeStreamEvent): boolean {
    return !target.isDestroyed() && attempt(() => target.send(eventChannel, { subscriptionId, event }));
  }

  function dispose(subscriptionId: string, finalEvent?: DshBridgeStreamEvent): void {
    const entry = liveEntry(subscriptionId);
    if (entry === null) return;
    entry.closed = true;
    if (finalEvent !== undefined) sendEvent(entry, finalEvent);
    const { handle, target } = entry;
    entry.handle = null;
    attempt(() => handle?.close());
    entries.delete(subscriptionId);
    attempt(() => onDispose?.(subscriptionId));
    if (!entries.values().some((other) => other.target === target)) unwatchPageEnd(target);
  }

  /** Ends all matching subscriptions. Loops over a copy, because ending one can end or create others. */
  function disposeWhere(matches: (entry: SubscriptionEntry) => boolean, finalEvent?: DshBridgeStreamEvent) {
    for (const entry of [...entries.values()]) if (matches(entry)) dispose(entry.subscriptionId, finalEvent);
  }

  function disposeAllForTarget(target: SubscriptionTarget, finalEvent?: DshBridgeStreamEvent): void {
    disposeWhere((entry) => entry.target === target, finalEvent);
  }

  return {
    create,
    attachHandle,
    deliver,
    dispose,
    disposeAllForTarget,
    disposeAll: (finalEvent?: DshBridgeStreamEvent) => disposeWhere(() => true, finalEvent),
    has: (subscriptionId: string): boolean => entries.has(subscriptionId),
    get size(): number {
      return entries.size;
    },
  };
}

/** Returns false if the step throws. The error is dropped, so that the caller can finish its work. */
function attempt(step: () => void): boolean {
  try {
    step();
    return true;
  } catch {
    return false;
  }
}
