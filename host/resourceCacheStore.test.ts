/*
 * Tests the cache with real files in a temporary folder and a clock that moves only when a test
 * changes it. A second store on the same folder stands for a restart: it shares the files with the
 * first one, but not the index in memory. Several tests change the files directly between two
 * calls to imitate damage or loss.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryFolder } from './common/testFolder.ts';
import { hashIdentity } from './localWorkspace/local-agent-crypto.ts';
import { testKeyProtector } from './localWorkspace/testStore.ts';
import { type ResourceCacheOptions, ResourceCacheStore } from './resourceCacheStore.ts';

const HOUR_MS = 3_600_000;
const ownerScope = 'vokt-customer:7';

function openCache(t: TestContext, options: Partial<ResourceCacheOptions> = {}) {
  const baseDir = path.join(temporaryFolder(t), 'resource-cache');
  const clock = { now: Date.parse('2026-03-01T08:00:00.000Z') };
  // Each call creates a store that has read no index yet. `initialize` must come first, because
  // reading and writing need the data key.
  const open = () => {
    const cache = new ResourceCacheStore({
      baseDir,
      keyProtector: testKeyProtector,
      // Reads the clock at each call, so a test can change `clock.now` after the store was
      // created.
      now: () => clock.now,
      ...options,
    });
    cache.initialize();
    return cache;
  };
  const cache = open();
  const ownerDir = path.join(baseDir, hashIdentity(ownerScope));
  return {
    cache,
    clock,
    ownerDir,
    reopen: open,
    write: (key: string, text: string) => cache.write({ ownerScope, key, bytes: Buffer.from(text) }),
    // A miss gives undefined here, although the store itself returns null.
    read: (key: string, ttlMs?: number) => cache.read({ ownerScope, key, ttlMs })?.bytes.toString(),
  };
}

test('an entry can be read after a restart, and its file is encrypted and not named after its key', (t) => {
  const { cache, reopen, ownerDir } = openCache(t);
  const bytes = Buffer.from('起诉状');
  // `__proto__` is a valid key that would get lost if entries were assigned to a plain object. The
  // text has three characters of three bytes each, hence size 9. The long `mime` is cut to 120
  // characters, and the blank `version` becomes undefined.
  const entry = { ownerScope, key: '__proto__', bytes, mime: 'm'.repeat(200), version: ' ' };
  assert.deepEqual(cache.write(entry), { size: 9 });

  const hit = reopen().read({ ownerScope, key: '__proto__' });
  assert.deepEqual(hit, {
    bytes,
    size: 9,
    savedAt: '2026-03-01T08:00:00.000Z',
    mime: 'm'.repeat(120),
    version: undefined,
  });
  assert.equal(reopen().read({ ownerScope: 'vokt-customer:8', key: '__proto__' }), null);

  const entryFile = `${hashIdentity('__proto__')}.enc`;
  // Exactly two files also means that the index's temporary file was renamed and not left behind.
  assert.deepEqual(readdirSync(ownerDir).sort(), [entryFile, 'index.json'].sort());
  assert.equal(readFileSync(path.join(ownerDir, entryFile)).includes(bytes), false);
  // The empty name stands for the owner's folder itself. The mask keeps only the permission bits.
  const modes = ['', entryFile, 'index.json'].map((name) => statSync(path.join(ownerDir, name)).mode & 0o777);
  assert.deepEqual(modes, [0o700, 0o600, 0o600]);
});

test('entries that are too old, damaged or deleted are not returned, and disappear from the cache', (t) => {
  const { cache, clock, ownerDir, read, write } = openCache(t);
  const entryFile = (key: string) => path.join(ownerDir, `${hashIdentity(key)}.enc`);
  for (const key of ['old', 'damaged', 'gone']) write(key, key);

  clock.now += 24 * HOUR_MS;
  // A limit of 0 means the default of 24 hours, and the age is exactly that.
  assert.equal(read('old', 0), 'old', 'an entry of exactly the maximum age is still valid');
  writeFileSync(entryFile('damaged'), 'QKR1');
  rmSync(entryFile('gone'));
  assert.deepEqual([read('damaged'), read('gone')], [undefined, undefined]);
  // One millisecond later, the entry is past the default limit but within 25 hours. The successful
  // reads didn't make it younger, since they change only `lastAccess`. A negative limit means the
  // default again, so the last read removes the entry.
  clock.now += 1;
  assert.equal(read('old', 25 * HOUR_MS), 'old');
  assert.equal(read('old', -1), undefined);
  assert.deepEqual(cache.stats({ ownerScope }), { entryCount: 0, totalBytes: 0 });
});

test('entries can be read even if the index cannot be written', (t) => {
  const { ownerDir, read, write } = openCache(t);
  write('a', 'one');
  // A folder in the place of the temporary file makes each saving of the index fail. `read`
  // ignores that failure, but `write` passes it on.
  mkdirSync(path.join(ownerDir, 'index.json.tmp'));
  assert.equal(read('a'), 'one');
  // The entry is dropped from memory even though the index on the disk can't be updated.
  rmSync(path.join(ownerDir, `${hashIdentity('a')}.enc`));
  assert.equal(read('a'), undefined);
  assert.throws(() => write('b', 'two'));
});

test('a full cache removes the least recently used entries, but never the one that is being written', (t) => {
  const { cache, clock, read, write } = openCache(t, { maxTotalBytes: 30, maxEntryBytes: 20 });
  for (const key of ['a', 'b', 'c']) {
    write(key, key.repeat(10));
    // Gives each entry a different access time, so the order of removal is certain.
    clock.now += 1;
  }
  // Makes `b` the least recently used entry. The cache is full with 30 bytes, so writing one byte
  // for `d` needs one byte freed, and removing `b` is enough.
  read('a');
  assert.deepEqual(write('d', 'd'), { size: 1 });
  assert.deepEqual([read('a'), read('b')], ['a'.repeat(10), undefined]);
  // 21 bytes are over the limit of 20 for one entry. This is checked before anything is removed.
  assert.deepEqual(write('a', 'a'.repeat(21)), { size: 0 });
  assert.equal(read('a'), 'a'.repeat(10), 'an entry that is too large does not replace the old one');
  // The entries hold 21 bytes, including the old `a`, so 21 + 15 - 30 = 6 bytes must be freed. `a`
  // itself is exempt, and removing `c` frees 10, so `d` stays. That leaves 15 + 1 = 16 bytes.
  write('a', 'x'.repeat(15));
  assert.deepEqual([read('c'), read('d')], [undefined, 'd']);
  assert.deepEqual(cache.stats({ ownerScope }), { entryCount: 2, totalBytes: 16 });
});

test('the cache ignores file names in the index, damaged entries and an index of another version', (t) => {
  const { cache, ownerDir, reopen, write } = openCache(t);
  write('a', 'one');
  const indexFile = path.join(ownerDir, 'index.json');
  const index = JSON.parse(readFileSync(indexFile, 'utf8'));
  // The path must have no effect, because the store derives the file name from the key. The null
  // entry is left out when the index is read.
  index.entries.a.file = '../../key.enc';
  index.entries.b = null;
  writeFileSync(indexFile, JSON.stringify(index));
  // The first store still has its index in memory, so only a new one sees the changed file.
  const reopened = reopen();
  assert.equal(reopened.read({ ownerScope, key: 'a' })?.bytes.toString(), 'one');
  assert.deepEqual(reopened.stats({ ownerScope }), { entryCount: 1, totalBytes: 3 });

  writeFileSync(indexFile, '{"version":2,"entries":{}}');
  assert.deepEqual(reopen().stats({ ownerScope }), { entryCount: 0, totalBytes: 0 });
  cache.clearScope({ ownerScope });
  assert.equal(statSync(ownerDir, { throwIfNoEntry: false }), undefined);
  // This store had `a` in memory, so clearing must forget that too and not only delete the folder.
  assert.equal(cache.stats({ ownerScope }).entryCount, 0);
});

test('removePrefix removes all entries of a resource and no others', (t) => {
  const { cache, write, read } = openCache(t);
  for (const key of ['file:1:raw', 'file:1:text', 'file:2:raw']) write(key, key);
  const removePrefix = (prefix: string) => cache.removePrefix({ ownerScope, prefix });
  // The calls run from left to right: the first removes both entries, and the second finds none.
  assert.deepEqual([removePrefix('file:1:'), removePrefix('file:1:')], [2, 0]);
  assert.equal(read('file:2:raw'), 'file:2:raw');
});

test('invalid keys and owners are refused, and the cache cannot be used without encryption', (t) => {
  const { cache, read, write } = openCache(t);
  // 200 characters is the longest valid key, and the list below tries 201. The key with a line
  // break at its end checks that the pattern covers the whole string.
  write('k'.repeat(200), 'longest');
  for (const key of ['', 'k'.repeat(201), 'a/b', 'a.b', 'a b', 'a\n']) {
    assert.throws(() => read(key), { message: 'resource cache key invalid' });
  }
  // The empty prefix would match every key, and 181 characters is one more than allowed.
  for (const prefix of ['', 'p'.repeat(181)]) {
    assert.throws(() => cache.removePrefix({ ownerScope, prefix }), {
      message: 'resource cache prefix invalid',
    });
  }
  assert.throws(() => cache.stats({ ownerScope: ' ' }), { message: 'resource cache owner scope required' });

  const unavailableProtector = { ...testKeyProtector, isEncryptionAvailable: () => false };
  const cacheWithoutKey = new ResourceCacheStore({ baseDir: '/nowhere', keyProtector: unavailableProtector });
  assert.throws(() => cacheWithoutKey.initialize(), { message: 'secure storage unavailable' });
  // The failed `initialize` left no data key, so `read` stops before it looks for the owner's
  // folder.
  assert.throws(() => cacheWithoutKey.read({ ownerScope, key: 'a' }), {
    message: 'resource cache not initialized',
  });
});
