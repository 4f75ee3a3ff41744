/*
 * Exercises the store's conversation cache through its public methods, with a separate test store
 * for each test. Entries are addressed by owner, conversation workspace, kind and key, and the
 * shared `files` and `messages` constants differ in kind alone. The tests write entries, change
 * the binding or delete, then read back, where null means that nothing is cached. The last test
 * also opens the database file directly to damage a row.
 */
import assert from 'node:assert/strict';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { openTestStore } from '../testStore.ts';

const owner = 'vokt-customer:7';
const cloudId = '0d8f3a52-7a0f-4d6e-9a39-1f1a2b3c4d5e';
const files = {
  ownerScope: owner,
  conversationWorkspaceId: cloudId,
  cacheKind: 'files',
  cacheKey: 'k:1',
} as const;
const messages = { ...files, cacheKind: 'messages' } as const;

test('messages are kept only for a conversation workspace that the owner is bound to', (t) => {
  const { store, folder } = openTestStore(t);
  const workspaceId = store.createWorkspace({ ownerScope: owner, name: '', rootPath: folder }).id;
  const scope = { ownerScope: owner, workspaceId };
  // The payload is the entry's own kind, so a later read shows which of the two entries survived.
  const write = (entry: typeof files | typeof messages) =>
    store.writeConversationCache({ ...entry, payload: entry.cacheKind });
  const read = () => [store.readConversationCache(files), store.readConversationCache(messages)];
  assert.deepEqual([write(files), write(messages)], [true, false]);
  assert.deepEqual(read(), ['files', null]);

  store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: cloudId });
  assert.equal(write(messages), true);
  // The binding is compared with case: the same id in capitals doesn't count as bound, and the
  // write returns false instead of throwing.
  assert.equal(
    write({ ...messages, conversationWorkspaceId: cloudId.toUpperCase() as typeof cloudId }),
    false,
  );
  // Binding the same id again must not clear the cache.
  store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: cloudId });
  assert.deepEqual(read(), ['files', 'messages']);

  store.unlinkWorkspaceCloudBinding(scope);
  store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: cloudId });
  assert.deepEqual(read(), [null, null]);
  write(messages);
  // Replaces just the first zero, which gives a different id of the same form. Moving the binding
  // away drops the messages, so moving it back doesn't revive them.
  store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: cloudId.replace('0', '1') });
  store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: cloudId });
  assert.deepEqual(read(), [null, null]);
});

test('an entry is replaced by the next write and refused when it is too large', (t) => {
  const { store } = openTestStore(t);
  // As JSON, the string gains two quotes: 5,242,878 letters become 5,242,880 bytes, exactly 5 MiB.
  // One more letter is refused, and so is undefined, which has no JSON form.
  const largest = 'a'.repeat(5 * 1024 * 1024 - 2);
  store.writeConversationCache({ ...files, payload: { a: '合同' } });
  store.writeConversationCache({ ...files, payload: largest });
  for (const payload of [`${largest}a`, undefined]) {
    assert.throws(() => store.writeConversationCache({ ...files, payload }), {
      message: 'CONVERSATION_CACHE_TOO_LARGE',
    });
  }
  assert.equal(store.readConversationCache(files), largest);
});

test('a delete clears what its fields name, and nothing of another owner', (t) => {
  const { store } = openTestStore(t);
  const other = { ...files, conversationWorkspaceId: cloudId.replace('0', '1') };
  const entries = [files, { ...files, cacheKey: 'k:2' }, other, { ...files, ownerScope: 'vokt-customer:8' }];
  const { ownerScope, cacheKind, conversationWorkspaceId, cacheKey } = files;
  // Each list of flags follows the order of `entries`. A field left out widens the delete: without
  // the workspace id, `k:1` goes from both workspaces but `k:2` stays.
  const cases = [
    [{ ownerScope, cacheKind, conversationWorkspaceId, cacheKey }, [false, true, true, true]],
    [{ ownerScope, cacheKind, conversationWorkspaceId }, [false, false, true, true]],
    [{ ownerScope, cacheKind, cacheKey }, [false, true, false, true]],
    [{ ownerScope, cacheKind }, [false, false, false, true]],
    [{ ownerScope, cacheKind: 'history' }, [true, true, true, true]],
  ] as const;
  for (const [request, kept] of cases) {
    // Restores what the previous case deleted, so that the cases don't depend on each other.
    for (const entry of entries) store.writeConversationCache({ ...entry, payload: 1 });
    assert.equal(store.deleteConversationCache(request), true);
    assert.deepEqual(
      entries.map((entry) => store.readConversationCache(entry) === 1),
      kept,
    );
  }
  // A null id is refused, unlike an omitted one, which would match every workspace of the owner.
  const malformed = [
    [{ cacheKind: 'other' }, 'CONVERSATION_CACHE_KIND_INVALID'],
    [{ conversationWorkspaceId: null }, 'conversation workspace id invalid'],
    [{ cacheKey: 'a/b' }, 'conversation cache key invalid'],
  ] as const;
  for (const [fields, message] of malformed) {
    const request = { ...files, ...fields } as unknown as typeof files;
    assert.throws(() => store.deleteConversationCache(request), { message });
    assert.throws(() => store.readConversationCache(request), { message });
  }
});

test('a damaged entry reads as absent and is gone', (t) => {
  const { store, databasePath } = openTestStore(t);
  store.writeConversationCache({ ...files, payload: 1 });
  const database = new DatabaseSync(databasePath);
  database.exec("UPDATE conversation_cache SET payload_enc = x'00'");
  assert.equal(store.readConversationCache(files), null);
  // Looks at the table itself, because a null from the store doesn't show whether the row was
  // deleted.
  assert.equal(database.prepare('SELECT 1 FROM conversation_cache').get(), undefined);
  database.close();
});
