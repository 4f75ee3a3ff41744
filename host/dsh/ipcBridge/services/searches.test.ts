/*
 * Runs the knowledge base search, the legal retrieval and the sub-agent service together on one
 * test bridge, with a fake engine and a fake `fetch`. Sources reach the conversation in two ways:
 * sub-agents record them while their session is followed, and the searches take them from the
 * backend's answer. The test then compares the `citations.attached` events sent to the page with
 * the numbered text stored for the model. The services and marker stores are shared by the
 * process, so the calls must follow the registration.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { eventsOfType } from '#shared/protocol/eventFields.ts';
import { registerMountedKnowledgeBases } from '../../kbSearch/mountedRegistry.ts';
import type { SidecarFollowHandlers } from '../../sidecarClient/sidecarStreams.ts';
import { MARKER_TOKENS } from '../../tools/markerTokenStore.ts';
import { registerRuntimeSession } from '../../tools/runtimeSessionRegistry.ts';
import {
  getSharedKbSearchService,
  getSharedLegalRetrievalService,
  getSharedSpawnAgentToolService,
  resetSharedToolServices,
} from '../../tools/toolServices.ts';
import { createTestBridge, SESSION } from '../testBridge.ts';
import { makeKbSearchService, makeLegalRetrievalService } from './searches.ts';
import { makeSpawnAgentService } from './spawnAgent.ts';
import type { ToolAssembly } from './toolAssembly.ts';
import { createToolAssembly } from './toolHooks.ts';

test('all sources are shown and numbered for the model, even if several tool calls have the same id', async (t) => {
  t.after(resetSharedToolServices);
  // Each sub-agent takes the next id, and its source gets that id as title. The expected list thus
  // shows which sub-agent a source came from.
  const subSessions = ['sub1', 'sub2', 'sub3'];
  const { bridge, session, prompt, subscribe, sent, clock } = createTestBridge({
    deps: {
      cloudAgentConfig: {
        baseUrl: 'https://backend.example',
        datacenterBaseUrl: '',
        voktTokenProvider: () => 'token',
      },
    },
    client: {
      sessionCreate: async () => ({ sessionId: subSessions.shift() }),
      async followSession(sessionId: string, handlers: SidecarFollowHandlers) {
        if (sessionId === SESSION) return session.follow(handlers) as never;
        // The sub-agent finds a source and ends its turn.
        getSharedSpawnAgentToolService()?.recordSubCitations(sessionId, 'c', [{ document_title: sessionId }]);
        const events = [
          { type: 'assistant/message', data: { content: [{ type: 'text', text: '结论' }] } },
          { type: 'turn/end', data: { reason: { kind: 'stop' } } },
        ];
        const records = events.map((event, seq) => ({ event: { ...event, seq, time: 0 } }));
        // Both events arrive at once in the snapshot, so the sub-agent is finished as soon as it
        // is followed. Its source has to be recorded before that.
        handlers.onSnapshot?.({ type: 'snapshot', cursor: 2, records });
        return { close() {} } as never;
      },
    } as object,
  });
  const decisions = {
    broker: { decide: () => ({ kind: 'allow', via: 'workspace-grant' }) },
    ensureSessionTier: async () => {},
  } as unknown as Pick<ToolAssembly, 'broker' | 'channel' | 'ensureSessionTier'>;
  const assembly = createToolAssembly(bridge, null, decisions);
  for (const make of [makeKbSearchService, makeLegalRetrievalService, makeSpawnAgentService]) make(assembly);
  t.mock.method(globalThis, 'fetch', async (url: string) => {
    // The last part of the address becomes the title, which shows which endpoint was called. Both
    // answers number their source `[1]`, so the numbers clash unless the host assigns new ones.
    const title = url.split('/').at(-1);
    return Response.json({ context_text: `[1] ${title}`, citations: [{ document_title: title }] });
  });
  registerMountedKnowledgeBases(SESSION, ['kb1']);
  registerRuntimeSession(SESSION, 'dsh_agent');

  await subscribe();
  await prompt('r1');
  session.start();
  // Gives every call the id `call_0`, which is the case under test.
  const createCall = (given: object) => ({
    authOk: true,
    body: JSON.stringify({ sessionId: SESSION, requestId: 'call_0', ...given }),
  });
  // Waits for each call before the next, so that the order of the sources is fixed.
  for (const task of ['甲', '乙', '丙'])
    await getSharedSpawnAgentToolService()?.handleSpawnAgent(createCall({ task }));
  const search = { query: '违约金', knowledgeBaseId: 'kb1' };
  await getSharedKbSearchService()?.handleKbSearch(createCall({ toolId: 'kb_search', ...search }));
  await getSharedLegalRetrievalService()?.handleLegalRetrieval(
    createCall({ toolId: 'legal_retrieval', ...search }),
  );
  await clock.advance(1000);
  const shown = sent
    .flatMap(({ event }) => (event.kind === 'events' ? eventsOfType(event.events, 'citations.attached') : []))
    .map(({ taskId, citations }) => [taskId, ...citations.map((citation) => citation.document_title)]);
  // Repeated ids get a counter: the second is `call_0:2`. Sub-agent calls have the prefix
  // `normalized:` and are counted apart from the searches, so the knowledge base search still gets
  // the plain `call_0`.
  assert.deepEqual(shown, [
    ['normalized:call_0', 'sub1'],
    ['normalized:call_0:2', 'sub2'],
    ['normalized:call_0:3', 'sub3'],
    ['call_0', 'kb-search'],
    ['call_0:2', 'legal-retrieval'],
  ]);
  // Each search tool has its own store, so both texts can be found under `call_0`. The three
  // sub-agent sources take the numbers 1 to 3, which leaves 4 and 5 for the searches.
  const numberedLines = [MARKER_TOKENS.kbSearch, MARKER_TOKENS.legalRetrieval].map(
    ({ getSharedStore }) => /^\[.*/m.exec(getSharedStore().find(SESSION, 'call_0')?.injection ?? '')?.[0],
  );
  assert.deepEqual(numberedLines, ['[4] kb-search', '[5] legal-retrieval']);
});
