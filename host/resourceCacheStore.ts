// A cache on the disk for data that the page has loaded from the cloud. The data is encrypted, the index isn't. Each
// user has his own folder, index and size limit. Lost entries are simply loaded again, so nothing here is flushed to
// the disk or repaired.
import { mkdirSync, readFileSync, unlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { cutText, isBlank, isRecord } from '#shared/simpleValues.ts';
import type { ResourceCacheHit } from '#shared/workspaceRequests.ts';
import { removeTree } from './common/removal.ts';
import { readJsonDocument, renameFile } from './common/smallDocument.ts';
import {
  decryptBuffer,
  encryptBuffer,
  hashIdentity,
  type KeyProtector,
  openDataKey,
} from './localWorkspace/local-agent-crypto.ts';

const MIB = 1024 * 1024;
const DEFAULT_TTL_MS = 24 * 60 * 60 * 1000;
const INDEX_VERSION = 1;
const MAX_PREFIX_LENGTH = 180;
const CACHE_KEY_PATTERN = /^[a-zA-Z0-9:_-]{1,200}$/;

export interface ResourceCacheOptions {
  readonly baseDir: string;
  readonly keyProtector: KeyProtector | null;
  readonly maxEntryBytes?: number;
  /** The limit for all entries of one user together. */
  readonly maxTotalBytes?: number;
  /** Milliseconds since the epoch. */
  readonly now?: () => number;
}

interface ResourceCacheEntry {
  /** Only for people who read the index. The code derives the file name from the key each time. */
  readonly file: string;
  /** The number of bytes before encryption. */
  readonly size: number;
  readonly savedAt: string;
  readonly lastAccess: number;
  readonly mime?: string;
  readonly version?: string;
}

interface OwnerRequest {
  readonly ownerScope: string;
}

interface EntryRequest extends OwnerRequest {
  readonly key: string;
}

/** One user's part of the cache. The page chooses the keys, so a key must never be used as a file name. */
interface OwnerCache {
  readonly folder: string;
  readonly entries: Map<string, ResourceCacheEntry>;
}

export class ResourceCacheStore {
  readonly #options: Required<ResourceCacheOptions>;
  readonly #ownerCaches = new Map<string, OwnerCache>();
  #dataKey: Buffer | null = null;

  constructor(options: ResourceCacheOptions) {
    this.#options = { maxEntryBytes: 100 * MIB, maxTotalBytes: 1024 * MIB, now: Date.now, ...options };
  }

  initialize(): void {
    this.#dataKey = openDataKey(this.#options.baseDir, this.#options.keyProtector);
  }

  read({ ownerScope, key, ttlMs }: EntryRequest & { readonly ttlMs?: number }): ResourceCacheHit | null {
    assertCacheKey(key);
    const dataKey = this.#requireDataKey();
    const cache = this.#ownerCacheOf(ownerScope);
    const entry = cache.entries.get(key);
    if (!entry) return null;
    const now = this.#options.now();
    const maxAge = ttlMs !== undefined && ttlMs > 0 ? ttlMs : DEFAULT_TTL_MS;
    const isFresh = now - Date.parse(entry.savedAt) <= maxAge;
    const bytes = isFresh ? readEntry(dataKey, entryPath(cache, key)) : null;
    if (bytes === null) dropEntry(cache, key);
    else cache.entries.set(key, { ...entry, lastAccess: now });
    try {
      saveIndex(cache);
    } catch {
      // If the index can't be written, for example on a full disk, the page still gets its entry. The next change
      // writes the index again.
    }
    if (bytes === null) return null;
    const { size, savedAt, mime, version } = entry;
    return { bytes, size, savedAt, mime, version };
  }

  /**
   * Saves an entry and returns its size. An entry that is too large isn't saved. The returned size is then 0, and an
   * older entry with the same key stays.
   */
  write({
    ownerScope,
    key,
    bytes,
    mime = '',
    version = '',
  }: EntryRequest & { readonly bytes: Uint8Array; readonly mime?: string; readonly version?: string }): {
    readonly size: number;
  } {
    assertCacheKey(key);
    const dataKey = this.#requireDataKey();
    const cache = this.#ownerCacheOf(ownerScope);
    const size = bytes.length;
    if (size > this.#options.maxEntryBytes) return { size: 0 };
    const excessBytes = totalBytes(cache) + size - this.#options.maxTotalBytes;
    for (const evictedKey of planEviction(cache, key, excessBytes)) dropEntry(cache, evictedKey);

    mkdirSync(cache.folder, { recursive: true, mode: 0o700 });
    writeFileSync(entryPath(cache, key), encryptBuffer(dataKey, bytes), { mode: 0o600 });
    const now = this.#options.now();
    cache.entries.set(key, {
      file: entryFileName(key),
      size,
      savedAt: new Date(now).toISOString(),
      lastAccess: now,
      mime: cutText(mime, 120) || undefined,
      version: cutText(version.trim(), 64) || undefined,
    });
    saveIndex(cache);
    return { size };
  }

  remove({ ownerScope, key }: EntryRequest): void {
    assertCacheKey(key);
    const cache = this.#ownerCacheOf(ownerScope);
    if (!cache.entries.has(key)) return;
    dropEntry(cache, key);
    saveIndex(cache);
  }

  /** Removes all entries whose keys begin with the prefix, and returns their number. */
  removePrefix({ ownerScope, prefix }: OwnerRequest & { readonly prefix: string }): number {
    const cache = this.#ownerCacheOf(ownerScope);
    if (prefix === '' || prefix.length > MAX_PREFIX_LENGTH) throw new Error('resource cache prefix invalid');
    const keys = [...cache.entries.keys()].filter((key) => key.startsWith(prefix));
    for (const key of keys) dropEntry(cache, key);
    if (keys.length > 0) saveIndex(cache);
    return keys.length;
  }

  clearScope({ ownerScope }: OwnerRequest): void {
    const folder = this.#ownerFolder(ownerScope);
    this.#ownerCaches.delete(folder);
    removeTree(folder);
  }

  stats({ ownerScope }: OwnerRequest): { readonly entryCount: number; readonly totalBytes: number } {
    const cache = this.#ownerCacheOf(ownerScope);
    return { entryCount: cache.entries.size, totalBytes: totalBytes(cache) };
  }

  #requireDataKey(): Buffer {
    if (!this.#dataKey) throw new Error('resource cache not initialized');
    return this.#dataKey;
  }

  #ownerFolder(ownerScope: string): string {
    if (isBlank(ownerScope)) throw new Error('resource cache owner scope required');
    return path.join(this.#options.baseDir, hashIdentity(ownerScope));
  }

  #ownerCacheOf(ownerScope: string): OwnerCache {
    const folder = this.#ownerFolder(ownerScope);
    let cache = this.#ownerCaches.get(folder);
    if (!cache) {
      cache = { folder, entries: readIndex(folder) };
      this.#ownerCaches.set(folder, cache);
    }
    return cache;
  }
}

export function isValidResourceCacheKey(key: unknown): key is string {
  return typeof key === 'string' && CACHE_KEY_PATTERN.test(key);
}

function assertCacheKey(key: string): void {
  if (!isValidResourceCacheKey(key)) throw new Error('resource cache key invalid');
}

function entryFileName(key: string): string {
  return `${hashIdentity(key)}.enc`;
}

function entryPath({ folder }: OwnerCache, key: string): string {
  return path.join(folder, entryFileName(key));
}

/** Returns null if the file is missing, damaged or encrypted with another key. */
function readEntry(dataKey: Buffer, filePath: string): Buffer | null {
  try {
    return decryptBuffer(dataKey, readFileSync(filePath));
  } catch {
    return null;
  }
}

function dropEntry(cache: OwnerCache, key: string): void {
  cache.entries.delete(key);
  try {
    unlinkSync(entryPath(cache, key));
  } catch {}
}

function totalBytes({ entries }: OwnerCache): number {
  return entries.values().reduce((total, { size }) => total + size, 0);
}

/**
 * Returns the keys of the entries to remove, least recently used first, until enough space is free. The entry that is
 * being written is never removed.
 */
function planEviction({ entries }: OwnerCache, writtenKey: string, excessBytes: number): string[] {
  if (excessBytes <= 0) return [];
  const candidates = [...entries]
    .filter(([key]) => key !== writtenKey)
    .sort(([, one], [, other]) => one.lastAccess - other.lastAccess);
  let freedBytes = 0;
  const lastEvictedIndex = candidates.findIndex(([, { size }]) => {
    freedBytes += size;
    return freedBytes >= excessBytes;
  });
  return candidates.slice(0, lastEvictedIndex === -1 ? undefined : lastEvictedIndex + 1).map(([key]) => key);
}

function indexPath(folder: string): string {
  return path.join(folder, 'index.json');
}

/** Returns no entries if the index is missing, damaged or of another version. */
function readIndex(folder: string): OwnerCache['entries'] {
  const index = readJsonDocument(indexPath(folder));
  const isReadable = isRecord(index) && index['version'] === INDEX_VERSION && isRecord(index['entries']);
  const entries = isReadable ? Object.entries(index['entries'] as object) : [];
  return new Map(entries.filter((entry): entry is [string, ResourceCacheEntry] => isEntry(entry[1])));
}

function isEntry(value: unknown): value is ResourceCacheEntry {
  return isRecord(value) && Number.isFinite(value['size']) && Number.isFinite(value['lastAccess']);
}

function saveIndex({ folder, entries }: OwnerCache): void {
  const index = { version: INDEX_VERSION, entries: Object.fromEntries(entries) };
  const temporaryPath = `${indexPath(folder)}.tmp`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(temporaryPath, JSON.stringify(index), { mode: 0o600 });
  renameFile(temporaryPath, indexPath(folder));
}
