// Stores the texts that tools produce for the model. The engine gets only a short marker for each text. When the engine
// calls the model, the host replaces the marker by the text. Each family of markers has its own store.
import { randomBytes } from 'node:crypto';
import { MARKER_FAMILIES, type MarkerFamily, type MarkerFamilyName } from '#shared/markerFamilies.ts';
import { idKey } from './idKey.ts';

export const TOKEN_DEFAULT_TTL_MS = 15 * 60 * 1000;
/**
 * How long the shared stores keep a text if the end of its turn doesn't remove it. A turn may last long: it may wait
 * for the user, or the computer may sleep over a weekend.
 */
export const SHARED_STORE_TTL_MS = 3 * 24 * 60 * 60 * 1000;

export interface MarkerTokenEntry {
  readonly sessionId: string;
  /** The request id of the tool call. If a call with this id is repeated, it gets the same marker. */
  readonly requestId: string;
  readonly marker: string;
  /** The framed text that the model reads in place of the marker. */
  readonly injection: string;
  readonly registeredAt: number;
  /** True if the user has refused the file after its text was stored. The model then doesn't get the text. */
  isWithheld?(): boolean;
}

/**
 * The fields that the entries of each family have in addition to `MarkerTokenEntry`. `grantedVia` says how the call was
 * allowed.
 */
interface DetailsByFamily {
  workspaceRead: {
    readonly displayName: string;
    readonly contentVersion: string;
    readonly byteLength: number;
    readonly truncated: boolean;
    readonly grantedVia: string;
  };
  cloudDelegate: {
    readonly taskId: string;
    readonly capabilityId: string;
    readonly terminalStatus: string;
  };
  documentTool: { readonly action: string; readonly displayName: string; readonly grantedVia: string };
  documentReading: {
    readonly displayName: string;
    readonly parser: string;
    readonly extractedChars: number;
    readonly truncated: boolean;
    readonly grantedVia: string;
  };
  legalRetrieval: { readonly citationCount: number; readonly grantedVia: string };
  webSearch: { readonly sourceCount: number; readonly grantedVia: string };
  kbSearch: { readonly citationCount: number; readonly knowledgeBaseId: string; readonly grantedVia: string };
  skillLoad: { readonly executionHint: string; readonly grantedVia: string };
}

export type FamilyEntry<F extends MarkerFamilyName> = MarkerTokenEntry & DetailsByFamily[F];

export interface MarkerTokenStore<Entry extends MarkerTokenEntry = MarkerTokenEntry> {
  /** Returns false and stores nothing if the call already has an entry, or if the session has too many entries. */
  register(entry: Entry): boolean;
  find(sessionId: string, requestId: string): Entry | null;
  lookup(token: string): Entry | null;
  /** Removes the session's entries that were registered before the turn ended at `endedAt`. Returns their number. */
  clearTurnTerminal(sessionId: string, endedAt?: number): number;
  clearSession(sessionId: string): number;
  disposeAll(): number;
  size(): number;
}

export interface MarkerTokenStoreOptions {
  readonly ttlMs?: number;
  readonly now?: () => number;
}

function createMarkerTokenStore<Entry extends MarkerTokenEntry>(
  family: MarkerFamily,
  options: MarkerTokenStoreOptions = {},
): MarkerTokenStore<Entry> {
  const { ttlMs = TOKEN_DEFAULT_TTL_MS, now = Date.now } = options;
  const entryByCall = new Map<string, Entry>();
  const entryByToken = new Map<string, Entry>();

  function removeWhere(matches: (entry: Entry) => boolean): number {
    const removed = [...entryByCall.values()].filter(matches);
    for (const entry of removed) {
      entryByCall.delete(idKey(entry.sessionId, entry.requestId));
      entryByToken.delete(tokenOf(entry.marker));
    }
    return removed.length;
  }

  function removeExpired(): void {
    const cutoff = now() - ttlMs;
    removeWhere((entry) => entry.registeredAt <= cutoff);
  }

  function isFull(sessionId: string): boolean {
    let count = 0;
    for (const entry of entryByCall.values()) if (entry.sessionId === sessionId) count += 1;
    return count >= family.maxTokensPerSession;
  }

  function clear(sessionId: string, endedAt = Number.POSITIVE_INFINITY): number {
    return removeWhere((entry) => entry.sessionId === sessionId && entry.registeredAt <= endedAt);
  }

  return {
    register(entry) {
      removeExpired();
      const key = idKey(entry.sessionId, entry.requestId);
      if (entryByCall.has(key) || isFull(entry.sessionId)) return false;
      entryByCall.set(key, entry);
      entryByToken.set(tokenOf(entry.marker), entry);
      return true;
    },
    find(sessionId, requestId) {
      if (family.removesExpiredOnRead) removeExpired();
      return entryByCall.get(idKey(sessionId, requestId)) ?? null;
    },
    lookup(token) {
      if (family.removesExpiredOnRead) removeExpired();
      return entryByToken.get(token) ?? null;
    },
    clearTurnTerminal: clear,
    clearSession: (sessionId) => clear(sessionId),
    disposeAll: () => removeWhere(() => true),
    size: () => entryByCall.size,
  };
}

/**
 * Returns the token of a marker such as `[tag token]`. The brackets may be missing. Returns an empty string if there
 * aren't exactly two words.
 */
export function tokenOf(marker: string): string {
  const inner = marker.startsWith('[') && marker.endsWith(']') ? marker.slice(1, -1) : marker;
  const words = inner.split(' ');
  return words.length === 2 ? (words[1] as string) : '';
}

function createFamily<F extends MarkerFamilyName>(name: F) {
  const family: MarkerFamily = MARKER_FAMILIES[name];
  const token = `${family.tokenPrefix}_[0-9a-f]{24}`;
  const tokenPattern = new RegExp(`^${token}$`);
  const createStore = (options?: MarkerTokenStoreOptions) =>
    createMarkerTokenStore<FamilyEntry<F>>(family, options);
  const sharedStore = createStore({ ttlMs: SHARED_STORE_TTL_MS });
  return {
    tag: family.tag,
    stalePlaceholder: family.stalePlaceholder,
    insertion: family.insertion,
    tokenPattern,
    /** Captures the token. Use `search` instead of `test`: with the flag `g`, `test` continues after its last match. */
    markerPattern: new RegExp(`\\[${family.tag} (${token})\\]`, 'g'),
    createToken: () => `${family.tokenPrefix}_${randomBytes(12).toString('hex')}`,
    formatMarker(token: string): string {
      if (tokenPattern.test(token)) return `[${family.tag} ${token}]`;
      throw new Error(`${family.errorLabel} marker token malformed: ${token.length} chars`);
    },
    createStore,
    getSharedStore: () => sharedStore,
  };
}

/** The families of markers. In a model call, their markers are replaced in this order. */
export const MARKER_TOKENS = {
  workspaceRead: createFamily('workspaceRead'),
  cloudDelegate: createFamily('cloudDelegate'),
  documentTool: createFamily('documentTool'),
  documentReading: createFamily('documentReading'),
  legalRetrieval: createFamily('legalRetrieval'),
  webSearch: createFamily('webSearch'),
  kbSearch: createFamily('kbSearch'),
  skillLoad: createFamily('skillLoad'),
} satisfies Record<MarkerFamilyName, unknown>;
