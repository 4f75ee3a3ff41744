/*
 * Drives a bridge with a scripted session, engine and clock, and checks what pages show at the end
 * of each turn and which data outlives it. The tests queue prompts, let turns start and end with
 * or without an open page, and then compare the ends that pages received. Many cases depend on
 * timing: an end that the host missed is replayed later, when the next turn may already have data
 * of its own. The store of read texts and the tool services are shared by all tests here, so what
 * a test leaves in them can reach the next one.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { CITATION_GATE_RETRIEVAL_FAILED_NOTICE } from '#shared/citationGate/copy.ts';
import { createDshMessageProjection } from '#shared/messageProjection.ts';
import { getSharedWorkspaceReadTokenStore } from '../../outsideNames.ts';
import { noteInjectionTerminal } from '../../resourceContext/index.ts';
import { registerSharedLegalRetrievalService, resetSharedToolServices } from '../../tools/toolServices.ts';
import { turnsOf } from '../bridge.ts';
import { maskingSettingsOf } from '../services/documentReading.ts';
import { registerTestCloudAgent, registerTestSubAgents } from '../services/testServices.ts';
import { createTestBridge, SESSION } from '../testBridge.ts';
import { noteGateCitationsWithSpawnBridge } from './toolCitations.ts';

// Tests register their own cloud agent, sub-agents or search service, which would otherwise stay
// in place for later tests.
afterEach(resetSharedToolServices);

// Turn 1 has one denied and one unredacted text, so the denied one decides the code. The late page
// must show the stored result, because the counts are used up when the turn is settled.
test('an answer is shown as failed if texts were withheld from the model, also on pages that open later', async () => {
  const { session, prompt, subscribe, ends } = createTestBridge();
  const first = await subscribe();
  await prompt('r1');
  session.start();
  noteInjectionTerminal(SESSION, 'denied');
  session.answer('答');
  noteInjectionTerminal(SESSION, 'redaction_failed');
  session.end();
  // This arrives between two turns and is counted for turn 2. That turn is cancelled, so it isn't
  // shown as failed, but settling it still uses up the count. Otherwise turn 3 would fail.
  noteInjectionTerminal(SESSION, 'denied');
  await prompt('r2');
  session.start();
  session.end('cancelled');
  await prompt('r3');
  session.start();
  session.end();
  const expected = ['1 failed needs-authorization', '2 cancelled', '3 completed'];
  assert.deepEqual(ends(first), expected);
  assert.deepEqual(ends(await subscribe()), expected);
});

// No page is open until the end, so the page learns about both turns from the replay alone.
test('if texts were withheld before the engine restarted, the next answer isn’t shown as failed', async () => {
  const { session, prompt, subscribe, engine, ends, clock } = createTestBridge();
  await prompt('r1');
  session.start();
  noteInjectionTerminal(SESSION, 'denied');
  engine('starting');
  session.end('interrupted');
  engine('ready');
  await clock.advance(1);
  await prompt('r2');
  session.start();
  session.end();
  assert.deepEqual(ends(await subscribe()), ['1 cancelled', '2 completed']);
});

// The end of turn 1 comes while no page is open and just before a restart. The failure must stay
// with turn 1 and not move to turn 2, whether or not a page saw the turn begin.
test('if the model didn’t get all texts, its answer is shown as failed, even after a restart of the engine', async () => {
  for (const wasSeenToBegin of [false, true]) {
    const { session, prompt, subscribe, unsubscribe, engine, ends, clock } = createTestBridge();
    const view = wasSeenToBegin ? await subscribe() : null;
    await prompt('r1');
    session.start();
    noteInjectionTerminal(SESSION, 'denied');
    if (view) await unsubscribe(view);
    session.end();
    engine('starting');
    engine('ready');
    await clock.advance(1);
    await prompt('r2');
    session.start();
    session.end();
    assert.deepEqual(ends(await subscribe()), ['1 failed needs-authorization', '2 completed']);
  }
});

/**
 * The code under test uses this same store, so the tests can see directly which texts a turn's end
 * has deleted.
 */
const tokens = getSharedWorkspaceReadTokenStore();

/** Stores a text for the model, as a tool does after it has read a file. */
function registerText(requestId: string, registeredAt: number): void {
  // The time of registration matters: if another prompt is waiting when a turn is settled, the
  // turn's end time separates its texts from those of the next turn.
  const marker = `[morvelin-workspace-read ${requestId}]`;
  const entry = { sessionId: SESSION, requestId, marker, injection: '', registeredAt };
  tokens.register(entry as Parameters<typeof tokens.register>[0]);
}

// An end must be settled exactly once. The test replays the end of an older turn, then an end that
// was missed, and then the same end again.
test('if the host missed the end of a turn, its texts are deleted and its cloud task starts when the end is replayed', async () => {
  const { session, prompt, subscribe, unsubscribe, clock } = createTestBridge();
  const delegated: string[] = [];
  registerTestCloudAgent({
    autoDelegateOnTurnTerminal: ({ turnKey, terminal }) => void delegated.push(`${turnKey} ${terminal}`),
  });
  // This turn ends before any prompt or page exists. Its replay must neither start a cloud task
  // nor touch the data of the turn that runs later.
  session.start();
  session.end();
  await clock.advance(1);
  const view = await subscribe();
  await prompt('r1');
  session.start();
  registerText('t1', clock.now());
  // Opening a second page replays the end of turn 1 while turn 2 is running. The text t1 belongs
  // to turn 2 and must survive.
  await unsubscribe(await subscribe());
  await unsubscribe(view);
  assert.notEqual(tokens.find(SESSION, 't1'), null);
  assert.deepEqual(delegated, []);

  // No page is open now, so this end is handled only when the next page replays it.
  session.end();
  const last = await subscribe();
  assert.equal(tokens.find(SESSION, 't1'), null);
  assert.deepEqual(delegated, [`${SESSION}:turn:2 completed`]);
  // This text is stored after turn 2 was settled. The next page replays that end once more, and a
  // second settling would delete the text.
  registerText('t2', clock.now());
  await subscribe();
  await unsubscribe(last);
  assert.notEqual(tokens.find(SESSION, 't2'), null);
  // The text t2 is still stored on purpose, and the store outlives this test.
  tokens.disposeAll();
});

// The list of delegated turns isn't emptied between the rounds. Exactly one entry after the crash
// therefore also proves that the stopped turn wasn't delegated late.
test('a turn is delegated to the cloud if the engine crashes, but not if it is stopped on purpose', async () => {
  const { session, prompt, subscribe, engine } = createTestBridge();
  const delegated: string[] = [];
  registerTestCloudAgent({ autoDelegateOnTurnTerminal: ({ terminal }) => void delegated.push(terminal) });
  for (const state of ['stopped', 'crashed'] as const) {
    engine('ready');
    await subscribe();
    await prompt(state);
    session.start();
    engine(state);
    assert.deepEqual(delegated, state === 'crashed' ? ['failed'] : []);
  }
});

/**
 * Closes the page and drops the host's own stream twice. After the second loss, the host waits before it opens a new
 * stream, so it misses events.
 */
async function loseAllStreams({ unsubscribe, session }: ReturnType<typeof createTestBridge>, view: string) {
  await unsubscribe(view);
  session.dropStreams();
  session.dropStreams();
}

/** Starts a turn that reads a text, queues a second question, and closes all streams. */
async function startTurnAndLoseStreams(testBridge: ReturnType<typeof createTestBridge>) {
  const { session, prompt, subscribe, clock } = testBridge;
  const view = await subscribe();
  await prompt('r1');
  session.start();
  registerText('t1', clock.now());
  // With a second prompt waiting, the first turn is settled with its recorded end time, not by
  // clearing everything that is stored.
  await prompt('r2');
  await loseAllStreams(testBridge, view);
}

// The replay reports the end of turn 1 while turn 2 already has a text. Only the times can tell
// the two texts apart.
test('texts for the running turn are kept if the end of the previous turn is reported late', async () => {
  const testBridge = createTestBridge();
  const { session, subscribe, clock } = testBridge;
  await startTurnAndLoseStreams(testBridge);
  session.end();
  session.start();
  // If turn 1 ended at time T, t1 was stored no later than T and t2 is stored at T + 1. Clearing
  // up to T removes only t1.
  await clock.advance(1);
  registerText('t2', clock.now());
  await subscribe();
  assert.deepEqual([tokens.find(SESSION, 't1'), tokens.find(SESSION, 't2')?.requestId], [null, 't2']);
  // No other prompt is waiting now, so this end clears all that is left, whatever its time.
  session.end();
  assert.equal(tokens.find(SESSION, 't2'), null);
});

// The clock goes back one hour, so the end is recorded before the time at which t1 was stored.
// Since no prompt is waiting, settling ignores the end time. Otherwise t1 would look newer than
// the end and be kept.
test('the texts for a turn are deleted at its end, even if the clock was set back', async () => {
  const { session, prompt, subscribe, clock } = createTestBridge();
  await subscribe();
  await prompt('r1');
  session.start();
  registerText('t1', clock.now());
  clock.jump(-3_600_000);
  session.end();
  assert.equal(tokens.find(SESSION, 't1'), null);
});

test('while a question is queued, the host keeps trying to open its lost stream again', async () => {
  const testBridge = createTestBridge();
  const { session, prompt, clock, bridge } = testBridge;
  await startTurnAndLoseStreams(testBridge);
  // Each round lets the host open its stream again and then takes it away, so that one failed
  // attempt isn't enough to make it give up.
  for (let loss = 0; loss < 2; loss += 1) {
    await clock.advance(1000);
    session.dropStreams();
  }
  session.end();
  // The end came while no stream was open, so t1 is still there. The stream that opens after the
  // next wait replays the end.
  assert.notEqual(tokens.find(SESSION, 't1'), null);
  await clock.advance(1000);
  assert.equal(tokens.find(SESSION, 't1'), null);
  // Once the stream is open again, no timer may remain.
  assert.deepEqual(clock.pending(), []);

  await prompt('r3');
  // The second loss makes the host wait again. Disposing the bridge must cancel that timer as
  // well.
  session.dropStreams();
  session.dropStreams();
  bridge.dispose();
  assert.deepEqual(clock.pending(), []);
});

// The word to mask comes with the second prompt, while turn 1 is still running. Settling turn 1
// late must not remove it.
test('words to mask apply to their own turn, even if the end of the previous turn is reported late', async () => {
  const testBridge = createTestBridge();
  const { bridge, session, prompt, subscribe } = testBridge;
  const readWordsToMask = () => maskingSettingsOf(bridge, SESSION)?.extraTerms;
  const masking = (...extraTerms: string[]) => ({
    localToolIntent: { toolId: 'file_desensitization', desensitization: { extraTerms } },
  });
  const view = await subscribe();
  await prompt('r1');
  session.start();
  await prompt('r2', masking('张三'));
  await loseAllStreams(testBridge, view);
  // The host sees neither this end nor the following start as they happen. The page that opens
  // below replays both.
  session.end();
  session.start();
  assert.deepEqual(readWordsToMask(), ['张三']);
  await subscribe();
  assert.deepEqual(readWordsToMask(), ['张三']);
  session.end();
  assert.equal(readWordsToMask(), undefined);
});

// All three prompts are queued before the first turn starts, so each turn must pick up the choice
// of its own prompt. Turn 1 asked for a copy and got none, turn 2 got one, and turn 3 didn't ask.
test('if the user asked for a masked copy and none was made, the end of that turn says so', async () => {
  const { bridge, session, prompt, subscribe, ends } = createTestBridge();
  const view = await subscribe();
  const masking = { localToolIntent: { toolId: 'file_desensitization' } };
  for (const [requestId, choice] of Object.entries({ r1: masking, r2: masking, r3: {} }))
    await prompt(requestId, choice);
  session.start();
  session.end();
  session.start();
  // The mark counts for the running turn, so it must be set between the start and the end of turn
  // 2.
  turnsOf(bridge, SESSION).markMaskedCopyMade();
  session.end();
  session.start();
  session.end();
  const expected = ['1 completed 这次没有生成脱敏副本', '2 completed', '3 completed'];
  assert.deepEqual(ends(view), expected);
  assert.deepEqual(ends(await subscribe()), expected);
});

// From the first start to the final check, the test awaits nothing. The result of the citation
// check therefore can't arrive in between, and the later turns must be noticed while it is still
// open.
test('if a stream is lost while citations are being checked, the host still notices the next turns', async () => {
  const { bridge, session, prompt, subscribe } = createTestBridge({
    deps: { env: { MORVELIN_DSH_CITATION_GATE: '1' } },
  });
  await subscribe();
  for (const requestId of ['r1', 'r2', 'r3']) await prompt(requestId, { selectedRuntime: 'dsh_agent' });
  session.start();
  session.answer('依据《民法典》第五条。');
  session.end();
  session.start();
  for (let loss = 0; loss < 2; loss += 1) session.dropStreams();
  session.end();
  session.start();
  // Each start takes the next waiting prompt. A missed end or start would leave an earlier request
  // here.
  assert.equal(turnsOf(bridge, SESSION).runningRequestId, 'r3');
});

test('the citation gate checks a turn only once, and every page waits for the result', async () => {
  const judged = createTestBridge({
    deps: { env: { MORVELIN_DSH_CITATION_GATE: '1' } },
  });
  const { session, prompt, subscribe, ends, clock, log } = judged;
  const repairs: (readonly string[])[] = [];
  registerSharedLegalRetrievalService({
    handleLegalRetrieval: async () => ({ status: 200, body: '' }),
    turnCallCount: () => 0,
    clearTurnTerminal: () => 0,
    supplementLegalRetrieval({ queries }) {
      repairs.push(queries);
      // This search never finishes, so the check of turn 1 can end only through its time limit.
      return new Promise(() => {});
    },
  });
  const runtime = { selectedRuntime: 'dsh_agent' };
  const first = await subscribe();
  const second = await subscribe();
  await prompt('r1', runtime);
  // This prompt selects another runtime, so turn 2 isn't checked and completes although no source
  // supports its citation.
  await prompt('r2', { selectedRuntime: 'auto' });
  session.start();
  session.answer('依据《民法典》第五百八十五条，违约金可以调整。');
  session.end();
  session.start();
  session.answer('依据《民法典》第五条。');
  session.end();
  // Turn 2 needs no check, but its end must wait behind turn 1, because a page receives its events
  // in order.
  assert.deepEqual(ends(), []);
  await clock.advance(15_000);
  const expected = ['1 failed citation-gate-partial', '2 completed'];
  assert.deepEqual(ends(first), expected);
  assert.deepEqual(ends(second), expected);
  assert.deepEqual(ends(await subscribe()), expected);
  // Three pages have seen this end, but there was only one search. The article number is turned
  // into digits: 500 + 80 + 5 = 585.
  assert.deepEqual(repairs, [['《民法典》 第585条']]);
  const audit = log.find((line) => line.includes('turn audit'));
  assert.match(audit ?? '', /"article_no":585/);
  // The log may hold the article's number, but not the title of the law that the answer cites.
  assert.doesNotMatch(audit ?? '', /民法典/);
});

// Answer 1 arrives in pieces that split the article number. Answer 2 cites nothing and would fail
// if text from turn 1 were left over. Answer 3 replaces a draft whose citation must no longer
// count.
test('the citation gate checks the text that the answer has at the end of its own turn', async () => {
  const { session, prompt, subscribe, ends, clock } = createTestBridge({
    deps: { env: { MORVELIN_DSH_CITATION_GATE: '1' } },
  });
  await subscribe();
  const streamText = (text: string) =>
    session.streams[0].handlers.onAssistantStream({ type: 'chunk', chunk: { type: 'text-delta', text } });
  const draft = '依据《民法典》第五条。';
  const answers = [
    () => ['依据《民法典》第五百', '八十五条，可以调整。'].forEach(streamText),
    () => streamText('好的。'),
    () => [draft, '好的。'].forEach(session.answer),
  ];
  for (const [index, answer] of answers.entries()) {
    await prompt(`r${index}`, { selectedRuntime: 'dsh_agent' });
    session.start();
    answer();
    session.end();
    // No time passes, but waiting here lets the check finish before the next prompt.
    await clock.advance(0);
  }
  assert.deepEqual(ends(), ['1 failed citation-gate-partial', '2 completed', '3 completed']);
});

// With the second setting, an answer whose citation can't be confirmed stays completed and gets a
// notice, instead of being shown as failed.
test('the citation gate accepts only sources that were found in the answer’s own turn', async () => {
  const { bridge, session, prompt, subscribe, ends, clock } = createTestBridge({
    deps: { env: { MORVELIN_DSH_CITATION_GATE: '1', MORVELIN_DSH_CITATION_GATE_DEGRADE: 'true' } },
  });
  registerTestSubAgents({ parentOf: (sessionId) => (sessionId === 'child' ? SESSION : null) });
  await subscribe();
  // Returns a function, so that the search is reported only when its row runs, inside that row's
  // turn.
  const reportSearch = (errorCode?: string) => () => {
    session.record('tool/call', { callId: 'c', toolId: 'legal_retrieval' });
    session.record('tool/result', { callId: 'c', isError: errorCode !== undefined, error: errorCode });
  };
  const citation = {
    citation_id: 'lc-1',
    document_title: '《中华人民共和国民法典》第五百八十五条',
    chunk_text: '约定的违约金过分高于造成的损失的，可以予以适当减少。',
  };
  const notice = '有 1 处法条引用未能在本轮检索结果中核验，回答仅供参考，可重新生成获取更完整检索';
  const reportCitation = (sessionId: string, callId: string) => () =>
    noteGateCitationsWithSpawnBridge(bridge, sessionId, callId, [citation]);
  // Each row holds the work done during a turn and the notice expected at its end. A sub-agent's
  // sources count for the parent's turn. The repair in row 4 follows two turns that passed, so it
  // also shows that nothing is carried over from them.
  const turns: [() => void, string][] = [
    [() => {}, notice],
    [reportSearch(), ''],
    [reportCitation('child', 'c'), ''],
    // These sources belong to an earlier answer. The search for them may end long after that answer.
    [reportCitation(SESSION, `${SESSION}:turn:1-cr-1`), notice],
    [reportSearch('LEGAL_RETRIEVAL_TURN_LIMIT'), notice],
    [reportSearch('LEGAL_RETRIEVAL_BACKEND'), CITATION_GATE_RETRIEVAL_FAILED_NOTICE],
  ];
  for (const [work] of turns) {
    await prompt(`r${Math.random()}`, { selectedRuntime: 'dsh_agent' });
    session.start();
    work();
    session.answer('依据《民法典》第五百八十五条，违约金可以调整。');
    session.end();
    await clock.advance(0);
  }
  // Turns are numbered from 1. Trimming removes the space that an empty notice leaves behind.
  assert.deepEqual(
    ends(),
    turns.map(([, shown], index) => `${index + 1} completed ${shown}`.trim()),
  );
});

// Each source's title is its call id, so the expected strings show both the order of the sources
// and the turn they belong to.
test('sources that arrive while no page is open are sent to the next page in the right order', async () => {
  const { bridge, session, prompt, subscribe, unsubscribe, sent, clock, engine } = createTestBridge();
  const reportCitation = (callId: string) =>
    noteGateCitationsWithSpawnBridge(bridge, SESSION, callId, [{ document_title: callId }]);
  /** Returns the titles of the sources that a page shows, one string for each turn. */
  const readSourcesOn = async (view: string) => {
    await clock.advance(1);
    // A new projection is built from everything sent to this page, so sources that another page
    // received can't hide a gap.
    const page = createDshMessageProjection({ sessionId: SESSION });
    for (const { subscriptionId, event } of sent)
      if (subscriptionId === view && event.kind === 'events') page.applyAll(event.events);
    return page.views().map(({ citations }) => citations.map((source) => source.document_title).join(' '));
  };
  const first = await subscribe();
  await prompt('r1');
  session.start();
  reportCitation('a');
  await unsubscribe(first);
  reportCitation('b');
  // This page gets a and b when it opens, and c arrives live. The order must be the same as if it
  // had been open all along.
  const second = await subscribe();
  reportCitation('c');
  assert.deepEqual(await readSourcesOn(second), ['a b c']);
  await prompt('r2');
  await prompt('r3');
  await unsubscribe(second);
  // Turns 1 and 2 end while no page is open, so their sources must wait for the third page. The
  // source d belongs to turn 2, and e to turn 3.
  for (const source of ['d', 'e']) {
    session.end();
    session.start();
    await clock.advance(1);
    reportCitation(source);
    await clock.advance(1);
  }
  const third = await subscribe();
  // This id names turn 2, so the source joins that ended turn, although turn 3 is running. The
  // next source, f, goes to turn 3.
  reportCitation(`${SESSION}:turn:2-cr-1`);
  reportCitation('f');
  const fourth = await subscribe();
  const expected = ['a b c', `d ${SESSION}:turn:2-cr-1`, 'e f'];
  assert.deepEqual([await readSourcesOn(third), await readSourcesOn(fourth)], [expected, expected]);

  for (const view of [third, fourth]) await unsubscribe(view);
  // Turn 3 is cut off by the restart. Its sources must stay with it and not appear in turn 4.
  engine('starting');
  session.end('interrupted');
  engine('ready');
  await prompt('r4');
  await clock.advance(1);
  session.start();
  reportCitation('g');
  const last = await subscribe();
  assert.deepEqual((await readSourcesOn(last)).slice(2), ['e f', 'g']);
  await prompt('r5');
  session.end();
  session.start();
  // Ids are compared only within the running turn, so the new turn can use g again without a
  // number being added.
  reportCitation('g');
  assert.deepEqual(
    (await readSourcesOn(last)).slice(3),
    ['g', 'g'],
    'a source is shown even if a call in another turn had the same id',
  );
});
