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
  readonly waiting?: boolean;
}

export interface ResourceContextStore {
  /** False, changing nothing, when the prompt has an entry already. */
  register(registration: ResourceContextRegistration): boolean;
  /** Tells that a waiting prompt is now the one that runs. */
  begin(sessionId: string, requestId: string): void;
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
  runsSince: number | null;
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

  function sweep(): void {
    const cutoff = now() - ttlMs;
    removeWhere(({ runsSince }) => runsSince !== null && runsSince <= cutoff);
  }

  const ofSession = (sessionId: string) => (entry: Entry) => entry.sessionId === sessionId;
  const runningIn = (sessionId: string) => (entry: Entry) =>
    entry.sessionId === sessionId && entry.runsSince !== null;

  function findRunning(sessionId: string): ResourceContext | null {
    return viewOf([...entries.values()].findLast(runningIn(sessionId)));
  }

  return {
    register({ waiting = false, ...context }) {
      sweep();
      const key = idKey(context.sessionId, context.requestId);
      if (entries.has(key)) return false;
      entries.set(key, { ...context, runsSince: waiting ? null : now() });
      return true;
    },
    begin(sessionId, requestId) {
      const entry = entries.get(idKey(sessionId, requestId));
      if (entry) entry.runsSince ??= now();
    },
    unregister: (sessionId, requestId) => entries.delete(idKey(sessionId, requestId)),
    findActiveByMarkerLines(lastUserContent = '') {
      let best: Entry | undefined;
      for (const entry of entries.values()) {
        const covered = entry.markerLines.length;
        const wins = covered > 0 && covered >= (best?.markerLines.length ?? 0);
        if (wins && entry.markerLines.every((line) => lastUserContent.includes(line))) best = entry;
      }
      return viewOf(best);
    },
    findLatestBySession(sessionId) {
      sweep();
      return findRunning(sessionId);
    },
    findActiveBySession: (sessionId) => (sessionId ? findRunning(sessionId) : null),
    clearTurnTerminal: (sessionId) => removeWhere(runningIn(sessionId)),
    clearSession: (sessionId) => removeWhere(ofSession(sessionId)),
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
