// Where the text of a prompt's attached files lives between the prompt and the engine's model calls. An entry
// belongs to its prompt: while that prompt waits behind another turn, the end of that turn leaves it alone.
import { idKey } from '../tools/idKey.ts';
import { SHARED_STORE_TTL_MS } from '../tools/markerTokenStore.ts';
import type { ResourceAuditItem, SensitiveModelContext } from './attachedFiles.ts';

export const RESOURCE_CONTEXT_DEFAULT_TTL_MS = 15 * 60 * 1000;

export interface ResourceContext {
  readonly sessionId: string;
  readonly requestId: string;
  /** The lines that stand in the prompt's text for its files. */
  readonly markerLines: readonly string[];
  readonly modelContext: SensitiveModelContext;
  readonly auditMetadata: readonly ResourceAuditItem[];
}

export interface ResourceContextRegistration extends ResourceContext {
  /** Set for a prompt that the engine queues; `begin` takes the mark away. */
  readonly isWaiting?: boolean;
}

export interface ResourceContextStore {
  /** False, changing nothing, when the prompt has an entry already. */
  register(registration: ResourceContextRegistration): boolean;
  /** Tells that a waiting prompt is now the one that runs. */
  markStarted(sessionId: string, requestId: string): void;
  unregister(sessionId: string, requestId: string): boolean;
  /** The entry that accounts for most of the marker lines in a user's message, the newest among equals. */
  findActiveByMarkerLines(lastUserContent: string | undefined): ResourceContext | null;
  findLatestBySession(sessionId: string): ResourceContext | null;
  findActiveBySession(sessionId: string | null | undefined): ResourceContext | null;
  /** Leaves the prompts that still wait. */
  clearTurnTerminal(sessionId: string): number;
  clearSession(sessionId: string): number;
  disposeAll(): number;
  size(): number;
}

interface Entry extends ResourceContext {
  /** Registration, or the moment at which a waiting prompt began; null while it waits. */
  runningSince: number | null;
}

export function createResourceContextStore(
  options: { readonly ttlMs?: number; readonly now?: () => number } = {},
): ResourceContextStore {
  const { ttlMs = RESOURCE_CONTEXT_DEFAULT_TTL_MS, now = Date.now } = options;
  /** In the order of registration, so the last match is the newest. */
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
