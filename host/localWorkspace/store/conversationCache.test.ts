/*
 * Exercises the conversation cache through a store opened for each test, covering the binding
 * rule, the size limit, deletion and damaged entries. Two base entries that differ only in their
 * kind are spread into variants, so that each test changes just the field it is about. Results are
 * judged by reading back through the store, except that the last test also opens the database file
 * directly.
 */
import assert from 'node:assert/strict';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { openTestStore } from '../testStore.ts';

const owner = 'vokt-customer:7';
/**
 * Two features of this id matter below: it has letters, so its upper-case form is a different
 * string, and it starts with 0, so `replace('0', '1')` gives another well-formed id, `1d8f…`.
 */
const cloudWorkspaceId = '0d8f3a52-7a0f-4d6e-9a39-1f1a2b3c4d5e';
const filesEntry = {
  ownerScope: owner,
  conversationWorkspaceId: cloudWorkspaceId,
  cacheKind: 'files',
  cacheKey: 'k:1',
} as const;
const messagesEntry = { ...filesEntry, cacheKind: 'messages' } as const;

test('messages are cached only while a workspace of the owner is bound to the conversation workspace', (t) => {
  const { store, folder } = openTestStore(t);
  const workspaceId = store.createWorkspace({ ownerScope: owner, name: '', rootPath: folder }).id;
  const scope = { ownerScope: owner, workspaceId };
  const write = (entry: typeof filesEntry | typeof messagesEntry) =>
    store.writeConversationCache({ ...entry, payload: entry.cacheKind });
  const readBoth = () => [
    store.readConversationCache(filesEntry),
    store.readConversationCache(messagesEntry),
  ];
  // The `files` entry needs no binding. The `messages` write is refused by returning false, not by
  // throwing.
  assert.deepEqual([write(filesEntry), write(messagesEntry)], [true, false]);
  assert.deepEqual(readBoth(), ['files', null]);

  store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: cloudWorkspaceId });
  assert.equal(write(messagesEntry), true);
  // The upper-case id passes the format check, or this would throw. It is refused because the
  // binding is looked up by the exact string.
  assert.equal(
    write({
      ...messagesEntry,
      conversationWorkspaceId: cloudWorkspaceId.toUpperCase() as typeof cloudWorkspaceId,
    }),
    false,
  );
  // Binding again to the same id must not clear the cache.
  store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: cloudWorkspaceId });
  assert.deepEqual(readBoth(), ['files', 'messages']);

  // Unlinking removes both kinds, even `files`, which never needed the binding. The workspace is
  // bound again before reading because an unbound `messages` read returns null anyway and would
  // prove nothing.
  store.unlinkWorkspaceCloudBinding(scope);
  store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: cloudWorkspaceId });
  assert.deepEqual(readBoth(), [null, null]);
  write(messagesEntry);
  // Moving the binding to another id must drop the entries of the former one. Binding back makes
  // `messages` readable again, so null means deleted.
  store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: cloudWorkspaceId.replace('0', '1') });
  store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: cloudWorkspaceId });
  assert.deepEqual(readBoth(), [null, null]);
});

test('a new payload replaces the old one, unless it is too large', (t) => {
  const { store } = openTestStore(t);
  // JSON adds two quotes, so this payload takes exactly 5,242,880 bytes, the largest size allowed.
  // One more letter makes it fail.
  const largestPayload = 'a'.repeat(5 * 1024 * 1024 - 2);
  store.writeConversationCache({ ...filesEntry, payload: { a: '合同' } });
  store.writeConversationCache({ ...filesEntry, payload: largestPayload });
  // `undefined` has no JSON text and is refused with the same error. After both failures the
  // earlier payload must still be there.
  for (const payload of [`${largestPayload}a`, undefined]) {
    assert.throws(() => store.writeConversationCache({ ...filesEntry, payload }), {
      message: 'CONVERSATION_CACHE_TOO_LARGE',
    });
  }
  assert.equal(store.readConversationCache(filesEntry), largestPayload);
});

test('a delete removes the entries that match all given fields, but never those of another owner', (t) => {
  const { store } = openTestStore(t);
  const otherConversation = { ...filesEntry, conversationWorkspaceId: cloudWorkspaceId.replace('0', '1') };
  const entries = [
    filesEntry,
    { ...filesEntry, cacheKey: 'k:2' },
    otherConversation,
    { ...filesEntry, ownerScope: 'vokt-customer:8' },
  ];
  const { ownerScope, cacheKind, conversationWorkspaceId, cacheKey } = filesEntry;
  // The flags follow the order of `entries`. In the third case no conversation is given, so key
  // `k:1` goes from both conversations, while `k:2` and the other owner's entry stay.
  const cases = [
    [{ ownerScope, cacheKind, conversationWorkspaceId, cacheKey }, [false, true, true, true]],
    [{ ownerScope, cacheKind, conversationWorkspaceId }, [false, false, true, true]],
    [{ ownerScope, cacheKind, cacheKey }, [false, true, false, true]],
    [{ ownerScope, cacheKind }, [false, false, false, true]],
    [{ ownerScope, cacheKind: 'history' }, [true, true, true, true]],
  ] as const;
  for (const [request, kept] of cases) {
    // Every round writes all entries again, since the round before may have deleted some.
    for (const entry of entries) store.writeConversationCache({ ...entry, payload: 1 });
    assert.equal(store.deleteConversationCache(request), true);
    assert.deepEqual(
      entries.map((entry) => store.readConversationCache(entry) === 1),
      kept,
    );
  }
  // For a delete, an absent field widens the match, but null is not absent: it must throw instead
  // of deleting more than was asked.
  const malformed = [
    [{ cacheKind: 'other' }, 'CONVERSATION_CACHE_KIND_INVALID'],
    [{ conversationWorkspaceId: null }, 'conversation workspace id invalid'],
    [{ cacheKey: 'a/b' }, 'conversation cache key invalid'],
  ] as const;
  for (const [fields, message] of malformed) {
    const request = { ...filesEntry, ...fields } as unknown as typeof filesEntry;
    assert.throws(() => store.deleteConversationCache(request), { message });
    assert.throws(() => store.readConversationCache(request), { message });
  }
});

test('reading a damaged entry returns null and deletes it', (t) => {
  const { store, databasePath } = openTestStore(t);
  store.writeConversationCache({ ...filesEntry, payload: 1 });
  const database = new DatabaseSync(databasePath);
  // A single zero byte can't be unsealed, so the read takes its failure path.
  database.exec("UPDATE conversation_cache SET payload_enc = x'00'");
  assert.equal(store.readConversationCache(filesEntry), null);
  assert.equal(database.prepare('SELECT 1 FROM conversation_cache').get(), undefined);
  database.close();
});
