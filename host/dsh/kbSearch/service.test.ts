/*
 * Runs the knowledge base search against a test cloud, and then checks the table of chosen
 * knowledge bases by itself. The first test goes through the checks in the order in which they
 * refuse a call, changes the session's choice between calls, and compares what is sent, stored and
 * shown. Both tests write to one table that lives as long as the module, so what a session may
 * search depends on the calls before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getSharedKbSearchTokenStore } from '../outsideNames.ts';
import { callerOf, createTestCloud, refusalOf, SESSION } from '../tools/testRetrieval.ts';
import { mountedKnowledgeBasesFor, registerMountedKnowledgeBases } from './mountedRegistry.ts';
import { createKbSearchService } from './service.ts';

test('only the knowledge bases that the user chose are searched', async () => {
  const { deps, state, requests, asked, notices } = createTestCloud();
  const search = callerOf('kb_search', createKbSearchService(deps).handleKbSearch);
  const ask = async (knowledgeBaseId: unknown, more: object = {}) =>
    refusalOf(await search({ query: '验收', knowledgeBaseId, ...more }));

  assert.equal(await ask('kb-1'), '403 KB_SEARCH_DENIED');
  registerMountedKnowledgeBases(SESSION, [' kb-2 ', 'kb-1']);
  // The id with spaces was dropped when the choice was stored, not trimmed. The id in a request is
  // trimmed, as the call with ' kb-1 ' below shows.
  assert.equal(await ask('kb-2'), '403 KB_SEARCH_NOT_MOUNTED');
  // The query is invalid here, too, so this also shows that the id is checked first. The last id
  // has 129 characters.
  for (const id of ['../kb', '', 5, `k${'b'.repeat(128)}`])
    assert.equal(await ask(id, { query: '' }), '400 KB_SEARCH_BAD_KB_ID');
  assert.equal(await ask('kb-1', { query: '' }), '400 KB_SEARCH_BAD_QUERY');

  state.reply = { body: { context_text: '三日内验收', citations: [{ document_title: '采购制度' }] } };
  assert.equal(await ask(' kb-1 ', { requestId: 'r' }), '200 ok');
  const sentFields = { knowledge_base_id: 'kb-1', query: '验收' };
  assert.deepEqual(requests[0].body, {
    request_id: 'r',
    session_id: SESSION,
    runtime: 'dsh_agent',
    ...sentFields,
  });
  assert.deepEqual(asked[0].arguments, sentFields);
  assert.match(
    getSharedKbSearchTokenStore().find(SESSION, 'r')?.injection ?? '',
    /\n<<<morvelin-kb-search kb=kb-1 hits=1 top_k=5>>>\n三日内验收\n/,
  );
  // This is the number of the citation, made of the prefix `kb` and its position, and not the id
  // of the knowledge base.
  assert.equal(notices[0].citations[0].citation_id, 'kb-1');

  state.reply = { status: 404, body: { error: { code: 'dsh_kb_unavailable' } } };
  assert.equal(await ask('kb-1'), '404 KB_SEARCH_KB_UNAVAILABLE');
  // An empty choice is still a choice, so the code is NOT_MOUNTED and not DENIED as at the start.
  registerMountedKnowledgeBases(SESSION, []);
  assert.equal(await ask('kb-1'), '403 KB_SEARCH_NOT_MOUNTED');
});

test('the chosen knowledge bases are stored for the latest 64 sessions, and at most 10 for each', () => {
  assert.equal(registerMountedKnowledgeBases('', ['a']).ok, false);
  registerMountedKnowledgeBases(
    's0',
    [...Array(12)].map((_, index) => `kb-${index}`),
  );
  assert.equal(mountedKnowledgeBasesFor('s0')?.size, 10);
  for (let index = 1; index < 64; index += 1) registerMountedKnowledgeBases(`s${index}`, []);
  // Storing a choice again makes s0 the latest session, so s64 pushes out s1 instead.
  registerMountedKnowledgeBases('s0', ['again']);
  registerMountedKnowledgeBases('s64', []);
  assert.deepEqual(
    [
      mountedKnowledgeBasesFor('s0')?.size,
      mountedKnowledgeBasesFor('s1'),
      mountedKnowledgeBasesFor('s2')?.size,
    ],
    [1, null, 0],
  );
});
