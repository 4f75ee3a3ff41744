/*
 * Runs the registry against a real file in a temporary folder and checks both the returned ids and
 * the text on disk. The tests share one registry and one path, and the file is deleted before each
 * test, so none sees ids from another. Contents written straight to the file show up in the next
 * call.
 */
import assert from 'node:assert/strict';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { documentFiles } from '../common/smallDocument.ts';
import { temporaryFolder } from '../common/testFolder.ts';
import {
  CLOUD_DELEGATE_CONVERSATION_MAX_ENTRIES,
  createCloudDelegateConversationRegistry,
} from './cloudDelegateConversationRegistry.ts';

const folder = temporaryFolder({ after });
const filePath = path.join(folder, 'conversations.json');
const registry = createCloudDelegateConversationRegistry({ filePath, ...documentFiles });
beforeEach(() => rmSync(filePath, { recursive: true, force: true }));

test('a new conversation is added at the end, and the oldest is removed if there are too many', () => {
  // The second `a` moves to the end instead of being stored twice: a, then a b, then b a.
  for (const id of ['a', 'b', 'a']) assert.equal(registry.record(id), true);
  assert.equal(readFileSync(filePath, 'utf8'), '{"version":1,"conversation_ids":["b","a"]}\n');
  // 129 characters is one more than the limit.
  for (const id of ['', 'x'.repeat(129), 5]) assert.equal(registry.record(id), false);
  assert.deepEqual(registry.list(), ['b', 'a']);

  // Fills the file to the limit directly, so that a single new id pushes out `c0`.
  const ids = Array.from({ length: CLOUD_DELEGATE_CONVERSATION_MAX_ENTRIES }, (_, index) => `c${index}`);
  writeFileSync(filePath, JSON.stringify({ version: 1, conversation_ids: ids }));
  registry.record('new');
  assert.deepEqual(registry.list(), [...ids.slice(1), 'new']);
});

test('an invalid file is replaced, but a file that cannot be read stays unchanged', () => {
  for (const content of ['{"version":2,"conversation_ids":["a"]}', '{"version":1,"conver', '[]']) {
    writeFileSync(filePath, content);
    assert.deepEqual(registry.list(), []);
    assert.equal(registry.record('new'), true);
    assert.deepEqual(registry.list(), ['new']);
  }

  const unreadableRegistry = createCloudDelegateConversationRegistry({
    ...documentFiles,
    filePath,
    // Must come after the spread, or the working function from `documentFiles` would replace it.
    readFileSync: () => {
      throw new Error('EBUSY');
    },
  });
  // Saving after a failed read would overwrite ids that are still in the file, so `record` has to
  // refuse.
  assert.deepEqual([unreadableRegistry.list(), unreadableRegistry.record('other')], [[], false]);
  assert.deepEqual(registry.list(), ['new']);
});
