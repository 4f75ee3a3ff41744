/*
 * Checks how the token stores add, find, expire and clear entries, and which tokens a marker
 * accepts. Most tests create their own store with a clock that they control, so ages are exact to
 * the millisecond. The shared store uses the real clock and keeps its entries after its test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createCloudDelegateTokenStore,
  createDocumentReadingTokenStore,
  createWorkspaceReadTokenStore,
  formatKbSearchMarker,
  getSharedWorkspaceReadTokenStore,
} from '../outsideNames.ts';
import { MARKER_TOKENS, TOKEN_DEFAULT_TTL_MS, tokenOf } from './markerTokenStore.ts';

/** Creates an entry that has the fields of the three marker families in these tests. */
function entryOf(family: keyof typeof MARKER_TOKENS, requestId: string, registeredAt = 0, sessionId = 's1') {
  const { createToken, formatMarker } = MARKER_TOKENS[family];
  // Each call creates a new random token, so two entries with the same ids still have different
  // markers.
  return {
    sessionId,
    requestId,
    marker: formatMarker(createToken()),
    injection: `text of ${requestId}`,
    registeredAt,
    displayName: '合同.docx',
    contentVersion: `sha256:${'0'.repeat(64)}`,
    byteLength: 1,
    truncated: false,
    grantedVia: 'approval',
    parser: 'docx',
    extractedChars: 1,
    taskId: 't1',
    capabilityId: 'legal.review',
    terminalStatus: 'completed',
  };
}

test('a stored text is found by its call and by its token until its session is cleared', () => {
  const store = createWorkspaceReadTokenStore({ now: () => 0 });
  const entry = entryOf('workspaceRead', 'r1');
  assert.equal(store.register(entry), true);
  // The second entry for a call is refused, and the first stays: `find` below returns the very
  // same object.
  assert.equal(store.register({ ...entryOf('workspaceRead', 'r1'), injection: 'other' }), false);
  // The key has both ids, so `r1` in another session is another call.
  assert.equal(store.register(entryOf('workspaceRead', 'r1', 0, 's2')), true);
  assert.equal(store.find('s1', 'r1'), entry);
  assert.equal(store.lookup(tokenOf(entry.marker)), entry);

  assert.equal(store.clearTurnTerminal('s1'), 1);
  assert.equal(store.lookup(tokenOf(entry.marker)), null);
  assert.equal(store.find('s1', 'r1'), null);
  assert.equal(store.size(), 1);
  assert.equal(store.disposeAll(), 1);
});

test('the end of a turn doesn’t remove texts that were registered later', () => {
  const store = createWorkspaceReadTokenStore({ now: () => 0 });
  for (const time of [10, 20, 21]) store.register(entryOf('workspaceRead', `at ${time}`, time));
  // The end time is inclusive: the entries at 10 and 20 go, the one at 21 stays.
  assert.equal(store.clearTurnTerminal('s1', 20), 2);
  assert.notEqual(store.find('s1', 'at 21'), null);
  assert.equal(store.clearSession('s1'), 1);
});

test('each session has its own limit for the number of stored texts', () => {
  for (const [family, store, cap] of [
    ['workspaceRead', createWorkspaceReadTokenStore({ now: () => 0 }), 64],
    ['cloudDelegate', createCloudDelegateTokenStore({ now: () => 0 }), 32],
  ] as const) {
    for (let call = 1; call <= cap; call += 1) {
      assert.equal(store.register(entryOf(family, `r${call}`)), true);
    }
    assert.equal(store.register(entryOf(family, 'one more')), false);
    assert.equal(store.register(entryOf(family, 'one more', 0, 's2')), true);
  }
});

test('an expired text is removed by the next registration, and in some stores also by reading', () => {
  // The first registration has the cutoff 0, so an entry from time 1 stays. One millisecond later
  // the cutoff is 1 and the entry has expired, but `find` in this store still returns it.
  let now = TOKEN_DEFAULT_TTL_MS;
  const store = createWorkspaceReadTokenStore({ now: () => now });
  store.register(entryOf('workspaceRead', 'younger', 1));
  now += 1;
  assert.notEqual(store.find('s1', 'younger'), null);
  store.register(entryOf('workspaceRead', 'next', now));
  assert.equal(store.find('s1', 'younger'), null);

  const readingStore = createDocumentReadingTokenStore({ now: () => now });
  const reading = entryOf('documentReading', 'r1', now);
  readingStore.register(reading);
  // At an age of 899,999 ms the text is still there. At exactly 900,000 ms, `lookup` itself
  // removes it.
  now += TOKEN_DEFAULT_TTL_MS - 1;
  assert.equal(readingStore.lookup(tokenOf(reading.marker)), reading);
  now += 1;
  assert.equal(readingStore.lookup(tokenOf(reading.marker)), null);
});

test('the shared store still has a text after a weekend', () => {
  const store = getSharedWorkspaceReadTokenStore();
  store.register(entryOf('workspaceRead', 'r1', Date.now() - 64 * 60 * 60 * 1000));
  // This registration removes expired entries. The first text is 64 hours old, within the shared
  // limit of 72 hours but far beyond the default 15 minutes.
  store.register(entryOf('workspaceRead', 'r2', Date.now()));
  assert.notEqual(store.find('s1', 'r1'), null);
});

test('a malformed token, or a token of another family, can’t be used in a marker', () => {
  const hex = '0123456789abcdef01234567';
  assert.equal(formatKbSearchMarker(`kbtk_${hex}`), `[morvelin-kb-search kbtk_${hex}]`);
  // Wrong in turn: capital letters, 25 digits, 23 digits and another family's prefix.
  for (const token of [`kbtk_${hex.toUpperCase()}`, `kbtk_${hex}8`, `kbtk_${hex.slice(1)}`, `wst_${hex}`]) {
    // The error tells only the token's length, such as 30 for the one with 25 digits, and not the
    // token.
    const message = `kb search marker token malformed: ${token.length} chars`;
    assert.throws(() => formatKbSearchMarker(token), { message });
    assert.doesNotMatch(`[morvelin-kb-search ${token}]`, MARKER_TOKENS.kbSearch.markerPattern);
  }
  assert.equal(tokenOf('[a b c]'), '');
  assert.equal(tokenOf('a b'), 'b');
});
