// Content tools answer the engine with a short marker and keep the text they produced here, in host memory; the
// text takes the marker's place when the engine next calls the model. One store for each family of markers, all
// of one design.
import { randomBytes } from 'node:crypto';
import {
  MARKER_FAMILIES,
  type MarkerFamily,
  type MarkerFamilyName,
} from '../../../src/services/dsh/markerFamilies.ts';
import { idKey } from './idKey.ts';

export const TOKEN_DEFAULT_TTL_MS = 15 * 60 * 1000;
/**
 * Life of what the process-wide stores hold, for texts of which no end of a turn disposes. A turn may wait long for the
 * user, and sleep through a weekend with the computer.
 */
export const SHARED_STORE_TTL_MS = 3 * 24 * 60 * 60 * 1000;

export interface MarkerTokenEntry {
  readonly sessionId: string;
  /** Request id of the tool call; a repeated call is answered with the stored marker. */
  readonly requestId: string;
  readonly marker: string;
  /** The framed text that the model reads in place of the marker. */
  readonly injection: string;
  readonly registeredAt: number;
  /** Whether the user has refused the file since. */
  isWithheld?(): boolean;
}

/** What the entries of each family hold besides. `grantedVia` tells how the call was allowed. */
interface EntryDetails {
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

export type FamilyEntry<F extends MarkerFamilyName> = MarkerTokenEntry & EntryDetails[F];

export interface MarkerTokenStore<Entry extends MarkerTokenEntry = MarkerTokenEntry> {
  /** False, changing nothing, when the call has an entry already or the session holds as many as it may. */
  register(entry: Entry): boolean;
  find(sessionId: string, requestId: string): Entry | null;
  lookup(token: string): Entry | null;
  /** Removes what was registered up to `endedAt`, the moment at which the turn's end arrived. */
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
  const byCall = new Map<string, Entry>();
  const byToken = new Map<string, Entry>();

  function removeWhere(matches: (entry: Entry) => boolean): number {
    const removed = [...byCall.values()].filter(matches);
    for (const entry of removed) {
      byCall.delete(idKey(entry.sessionId, entry.requestId));
      byToken.delete(tokenOf(entry.marker));
    }
    return removed.length;
  }

  function sweep(): void {
    const cutoff = now() - ttlMs;
    removeWhere((entry) => entry.registeredAt <= cutoff);
  }

  function isFull(sessionId: string): boolean {
    let held = 0;
    for (const entry of byCall.values()) if (entry.sessionId === sessionId) held += 1;
    return held >= family.cap;
  }

  function clear(sessionId: string, endedAt = Number.POSITIVE_INFINITY): number {
    return removeWhere((entry) => entry.sessionId === sessionId && entry.registeredAt <= endedAt);
  }

  return {
    register(entry) {
      sweep();
      const key = idKey(entry.sessionId, entry.requestId);
      if (byCall.has(key) || isFull(entry.sessionId)) return false;
      byCall.set(key, entry);
      byToken.set(tokenOf(entry.marker), entry);
      return true;
    },
    find(sessionId, requestId) {
      if (family.sweptOnRead) sweep();
      return byCall.get(idKey(sessionId, requestId)) ?? null;
    },
    lookup(token) {
      if (family.sweptOnRead) sweep();
      return byToken.get(token) ?? null;
    },
    clearTurnTerminal: clear,
    clearSession: (sessionId) => clear(sessionId),
    disposeAll: () => removeWhere(() => true),
    size: () => byCall.size,
  };
}

/** The second of the two words between a marker's brackets; the empty text for anything else. */
export function tokenOf(marker: string): string {
  const inner = marker.startsWith('[') && marker.endsWith(']') ? marker.slice(1, -1) : marker;
  const words = inner.split(' ');
  return words.length === 2 ? (words[1] as string) : '';
}

function describeFamily<F extends MarkerFamilyName>(name: F) {
  const family: MarkerFamily = MARKER_FAMILIES[name];
  const token = `${family.prefix}_[0-9a-f]{24}`;
  const tokenPattern = new RegExp(`^${token}$`);
  const createStore = (options?: MarkerTokenStoreOptions) =>
    createMarkerTokenStore<FamilyEntry<F>>(family, options);
  const sharedStore = createStore({ ttlMs: SHARED_STORE_TTL_MS });
  return {
    tag: family.tag,
    stalePlaceholder: family.stalePlaceholder,
    insertion: family.insertion,
    tokenPattern,
    /** Captures the token. Look for it with `search`: `test` would go on where it stopped the last time. */
    markerPattern: new RegExp(`\\[${family.tag} (${token})\\]`, 'g'),
    createToken: () => `${family.prefix}_${randomBytes(12).toString('hex')}`,
    formatMarker(token: string): string {
      if (tokenPattern.test(token)) return `[${family.tag} ${token}]`;
      throw new Error(`${family.words} marker token malformed: ${token.length} chars`);
    },
    createStore,
    getSharedStore: () => sharedStore,
  };
}

/** In the order in which a model call is searched for them. */
export const MARKER_TOKENS = {
  workspaceRead: describeFamily('workspaceRead'),
  cloudDelegate: describeFamily('cloudDelegate'),
  documentTool: describeFamily('documentTool'),
  documentReading: describeFamily('documentReading'),
  legalRetrieval: describeFamily('legalRetrieval'),
  webSearch: describeFamily('webSearch'),
  kbSearch: describeFamily('kbSearch'),
  skillLoad: describeFamily('skillLoad'),
} satisfies Record<MarkerFamilyName, unknown>;
