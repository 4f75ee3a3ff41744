/*
 * Registers prompts in fresh stores and checks which entry each lookup finds as turns start, end
 * and expire. An entry is either waiting or running, and this state decides whether lookups by
 * session see it, whether it can expire, and whether the end of a turn removes it. The tests
 * depend on the order of registration, because the newest entry wins a tie.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createResourceContextStore, RESOURCE_CONTEXT_DEFAULT_TTL_MS } from './contextStore.ts';
import { createTestFile, createTestPrompt } from './modelCalls/testPrompt.ts';

function createPrompt(
  sessionId: string,
  requestId: string,
  markerLines: readonly string[],
  isWaiting = false,
) {
  // The spread comes first, so that the arguments replace the test prompt's own session and marker
  // lines.
  return { ...createTestPrompt(requestId, createTestFile(1)), sessionId, markerLines, isWaiting };
}

test('if several prompts match a message, the one with the most files is found, then the newest', () => {
  const store = createResourceContextStore();
  store.register(createPrompt('s1', 'both', ['[a]', '[b]']));
  store.register(createPrompt('s1', 'older a', ['[a]']));
  store.register(createPrompt('s2', 'newer a', ['[a]']));
  store.register(createPrompt('s1', 'none', []));
  const findRequestId = (text?: string) => store.findActiveByMarkerLines(text)?.requestId;

  // The order of the markers in the message doesn't matter. The later entries with one marker
  // can't replace a match with two.
  assert.equal(findRequestId('请比较\n[b]\n[a]'), 'both');
  // Sessions don't matter here: `newer a` belongs to s2 and wins because an equal number of
  // markers replaces the earlier match.
  assert.equal(findRequestId('请看 [a]'), 'newer a');
  assert.equal(findRequestId('请看 [b]'), undefined);
  // The entry without markers must be skipped explicitly, since `every` is true for an empty list
  // and it would match any message.
  assert.equal(findRequestId(''), undefined);
  assert.equal(findRequestId(), undefined);
});

test('a prompt is stored only once, and the newest prompt of a session is found', () => {
  const store = createResourceContextStore();
  assert.equal(store.register(createPrompt('s1', 'r1', ['[a]'])), true);
  assert.equal(store.register(createPrompt('s1', 'r1', ['[b]'])), false);
  assert.deepEqual(store.findLatestBySession('s1')?.markerLines, ['[a]']);
  store.register(createPrompt('s1', 'r2', []));
  assert.equal(store.findActiveBySession('s1')?.requestId, 'r2');
  assert.equal(store.unregister('s1', 'r2'), true);
  assert.equal(store.unregister('s1', 'r2'), false);
  assert.equal(store.findActiveBySession('s1')?.requestId, 'r1');
  assert.equal(store.findActiveBySession(''), null);
  assert.equal(store.clearTurnTerminal('s2'), 0);
});

test('a waiting prompt keeps its files when the previous turn ends', () => {
  const store = createResourceContextStore();
  store.register(createPrompt('s1', 'running', ['[a]']));
  store.register(createPrompt('s1', 'queued', ['[b]'], true));
  assert.equal(store.findLatestBySession('s1')?.requestId, 'running');
  assert.equal(store.findActiveBySession('s1')?.requestId, 'running');

  assert.equal(store.clearTurnTerminal('s1'), 1);
  assert.equal(store.findActiveBySession('s1'), null);
  store.markStarted('s1', 'queued');
  assert.equal(store.findActiveBySession('s1')?.requestId, 'queued');
  assert.equal(store.clearTurnTerminal('s1'), 1);

  store.register(createPrompt('s1', 'deleted with its session', ['[b]'], true));
  // Unlike the end of a turn, deleting the session also removes waiting prompts.
  assert.equal(store.clearSession('s1'), 1);
});

test('the files of a running prompt expire, but not those of a waiting prompt', () => {
  let now = 0;
  const store = createResourceContextStore({ now: () => now });
  store.register(createPrompt('s1', 'running', ['[a]']));
  store.register(createPrompt('s1', 'queued', ['[b]'], true));
  // An entry expires exactly at the limit: the cutoff is now 0, and the prompt has been running
  // since 0.
  now = RESOURCE_CONTEXT_DEFAULT_TTL_MS;
  assert.equal(store.findActiveByMarkerLines('[a]')?.requestId, 'running');
  // These two lookups don't remove expired entries, so they must run before `findLatestBySession`,
  // which does.
  assert.equal(store.findActiveBySession('s1')?.requestId, 'running');
  assert.equal(store.findLatestBySession('s1'), null);
  assert.equal(store.findActiveByMarkerLines('[a]'), null);
  // The time limit starts here, so the time spent waiting doesn't count.
  store.markStarted('s1', 'queued');
  assert.equal(store.findLatestBySession('s1')?.requestId, 'queued');
});
