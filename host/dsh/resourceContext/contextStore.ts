// Stores the text of a prompt's attached files, which the host inserts into the engine's model calls. When a turn ends,
// its files are removed. Prompts that are waiting in the queue keep their files.
import { idKey } from '../tools/idKey.ts';
import { SHARED_STORE_TTL_MS } from '../tools/markerTokenStore.ts';
import type { ResourceAuditItem, SensitiveModelContext } from './attachedFiles.ts';

export const RESOURCE_CONTEXT_DEFAULT_TTL_MS = 15 * 60 * 1000;

export interface ResourceContext {
  readonly sessionId: string;
  readonly requestId: string;
  /** The lines in the prompt's text that represent its files. */
  readonly markerLines: readonly string[];
  readonly modelContext: SensitiveModelContext;
  readonly auditMetadata: readonly ResourceAuditItem[];
}

export interface NewResourceContext extends ResourceContext {
  /** True if the prompt's turn hasn't started yet. Call `markStarted` when the turn starts. */
  readonly isWaiting?: boolean;
}

export interface ResourceContextStore {
  /** Returns false and changes nothing if the prompt already has an entry. */
  register(registration: NewResourceContext): boolean;
  /** Marks a waiting prompt as running. From then on, its entry can expire and is removed when the turn ends. */
  markStarted(sessionId: string, requestId: string): void;
  unregister(sessionId: string, requestId: string): boolean;
  /**
   * Returns the entry whose marker lines all occur in the user's message. If there are several, prefers the entry with
   * the most marker lines, then the newest.
   */
  findActiveByMarkerLines(lastUserContent: string | undefined): ResourceContext | null;
  /**
   * Removes expired entries, then returns the session's newest entry. Ignores entries of prompts whose turn hasn't
   * started.
   */
  findLatestBySession(sessionId: string): ResourceContext | null;
  /** Like `findLatestBySession`, but may return an expired entry. */
  findActiveBySession(sessionId: string | null | undefined): ResourceContext | null;
  /** Removes the session's entries, but not the entries of waiting prompts. Returns how many were removed. */
  clearTurnTerminal(sessionId: string): number;
  clearSession(sessionId: string): number;
  disposeAll(): number;
  size(): number;
}

interface Entry extends ResourceContext {
  /** When the prompt started running, or null while it is waiting. */
  runningSince: number | null;
}

export function createResourceContextStore(
  options: { readonly ttlMs?: number; readonly now?: () => number } = {},
): ResourceContextStore {
  const { ttlMs = RESOURCE_CONTEXT_DEFAULT_TTL_MS, now = Date.now } = options;
  /** Entries by session and request ID, the oldest first. */
  const entries = new Map<string, Entry>();

  function removeWhere(matches: (entry: Entry) => boolean): number {
    const before = entries.size;
    for (const [key, entry] of entries) if (matches(entry)) entries.delete(key);
    return before - entries.size;
  }

  function removeExpired(): void {
    const cutoff = now() - ttlMs;
    removeWhere(({ runningSince }) => runningSince !== null && runningSince <= cutoff);
  }

  const isOfSession = (sessionId: string) => (entry: Entry) => entry.sessionId === sessionId;
  const isRunningIn = (sessionId: string) => (entry: Entry) =>
    entry.sessionId === sessionId && entry.runningSince !== null;

  function findRunning(sessionId: string): ResourceContext | null {
    return viewOf([...entries.values()].findLast(isRunningIn(sessionId)));
  }

  return {
    register({ isWaiting = false, ...context }) {
      removeExpired();
      const key = idKey(context.sessionId, context.requestId);
      if (entries.has(key)) return false;
      entries.set(key, { ...context, runningSince: isWaiting ? null : now() });
      return true;
    },
    markStarted(sessionId, requestId) {
      const entry = entries.get(idKey(sessionId, requestId));
      if (entry) entry.runningSince ??= now();
    },
    unregister: (sessionId, requestId) => entries.delete(idKey(sessionId, requestId)),
    findActiveByMarkerLines(lastUserContent = '') {
      let bestEntry: Entry | undefined;
      for (const entry of entries.values()) {
        const markerCount = entry.markerLines.length;
        const isBetterMatch = markerCount > 0 && markerCount >= (bestEntry?.markerLines.length ?? 0);
        if (isBetterMatch && entry.markerLines.every((line) => lastUserContent.includes(line)))
          bestEntry = entry;
      }
      return viewOf(bestEntry);
    },
    findLatestBySession(sessionId) {
      removeExpired();
      return findRunning(sessionId);
    },
    findActiveBySession: (sessionId) => (sessionId ? findRunning(sessionId) : null),
    clearTurnTerminal: (sessionId) => removeWhere(isRunningIn(sessionId)),
    clearSession: (sessionId) => removeWhere(isOfSession(sessionId)),
    disposeAll: () => removeWhere(() => true),
    size: () => entries.size,
  };
}

function viewOf(entry: Entry | undefined): ResourceContext | null {
  if (!entry) return null;
  const { sessionId, requestId, markerLines, modelContext, auditMetadata } = entry;
  return { sessionId, requestId, markerLines, modelContext, auditMetadata };
}

const sharedStore = createResourceContextStore({ ttlMs: SHARED_STORE_TTL_MS });

export function getSharedDshResourceContextStore(): ResourceContextStore {
  return sharedStore;
}
