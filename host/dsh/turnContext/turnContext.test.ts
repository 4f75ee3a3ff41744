/*
 * Checks the store of turn settings through its public functions, with the real snapshot storage
 * behind it. A test registers prompts that differ from one valid `input` in a few fields, then
 * reads them back by request id or as the latest of the session. Each test creates its own
 * registry, so no snapshots pass from one test to the next.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDshTurnContextRegistry, type DshTurnContextInput } from './turnContext.ts';
import { MAX_TURN_SNAPSHOTS } from './turnSnapshots.ts';

const input: DshTurnContextInput = {
  sessionId: 's1',
  requestId: 'r1',
  selectedRuntime: 'dsh_agent',
  answerMode: 'rigorous',
  mountedKnowledgeBaseIds: [],
  permissionMode: 'view-only',
  aiRead: true,
  workspaceId: 'w1',
};

test('invalid optional settings of a prompt get safe values, but with an invalid id, runtime or permission mode nothing is stored', () => {
  const warnings: unknown[] = [];
  const registry = createDshTurnContextRegistry({
    now: () => 7,
    logger: { warn: (message) => warnings.push(message) },
  });
  // Twelve ids: `kb 1` is invalid because of the space, and `kb0` to `kb10` are valid. Invalid ids
  // must be dropped before the list is cut, so `kb0` to `kb9` stay. In the other order, `kb 1`
  // would take a place and `kb9` would be lost.
  const knowledgeBaseIds = ['kb 1', ...Array.from({ length: 11 }, (_, index) => `kb${index}`)];
  const snapshot = registry.register({
    ...input,
    answerMode: 'strict',
    mountedKnowledgeBaseIds: knowledgeBaseIds,
    aiRead: 'yes',
    workspaceId: '',
  });
  assert.deepEqual(snapshot, {
    ...input,
    answerMode: null,
    mountedKnowledgeBaseIds: knowledgeBaseIds.slice(1, 11),
    aiRead: false,
    workspaceId: null,
    registeredAt: 7,
  });
  assert.equal(registry.lookup('s1', 'r1'), snapshot);

  const refused: [Partial<DshTurnContextInput>, string][] = [
    [{ requestId: 'r'.repeat(129) }, 'invalid session/request id'],
    [{ sessionId: 's 1' }, 'invalid session/request id'],
    [{ selectedRuntime: 'other' }, 'invalid selected runtime'],
    [{ permissionMode: 'full-access' }, 'invalid permission mode'],
  ];
  for (const [change] of refused) assert.equal(registry.register({ ...input, ...change }), null);
  assert.deepEqual(
    warnings,
    refused.map(([, reason]) => `turn context register rejected (${reason})`),
  );
  assert.equal(registry.size, 1);
});

test('the latest turn of a session is found without its request id until it is cleared', () => {
  const registry = createDshTurnContextRegistry();
  for (const requestId of ['r1', 'r2']) registry.register({ ...input, requestId });
  registry.register({ ...input, sessionId: 's2' });
  assert.equal(registry.lookupLatest('s1')?.requestId, 'r2');
  assert.deepEqual(
    [registry.clearTurnTerminal('s1', 'r2'), registry.clearTurnTerminal('s1', 'r2')],
    [true, false],
  );
  // `r1` is still stored but doesn't become the latest turn again.
  assert.equal(registry.lookupLatest('s1'), null);
  assert.equal(registry.lookup('s1', 'r1')?.requestId, 'r1');
  // The elements run from left to right: the first call removes `r1`, the second finds nothing,
  // and the turn of `s2` remains.
  assert.deepEqual([registry.clearSession('s1'), registry.clearSession('s1'), registry.size], [1, 0, 1]);
});

test('if there are too many turns, the oldest is removed, even if its settings were replaced later', () => {
  const registry = createDshTurnContextRegistry();
  registry.register(input);
  registry.register({ ...input, requestId: 'r2' });
  registry.register({ ...input, answerMode: 'flexible' });
  assert.equal(registry.lookupLatest('s1')?.answerMode, 'flexible');
  // Adds 511 turns to the two of `s1`. That makes 513, one too many, so exactly one turn is
  // removed.
  for (let turn = 2; turn <= MAX_TURN_SNAPSHOTS; turn += 1)
    registry.register({ ...input, sessionId: `other${turn}` });
  assert.equal(registry.size, MAX_TURN_SNAPSHOTS);
  assert.equal(registry.lookup('s1', 'r1'), null);
  assert.equal(registry.lookupLatest('s1'), null);
  assert.notEqual(registry.lookup('s1', 'r2'), null);
});
