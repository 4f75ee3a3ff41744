// Tests how the page stores a long conversation in the host's cache, and how it exports a conversation as documents.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDshMessageProjection } from '#shared/messageProjection.ts';
import { PROTOCOL_VERSION, type TurnTerminalStatus } from '#shared/protocol/vocabulary.ts';
import { checkPayload } from '../../host/dsh/ipcBridge/requests/payloadCheck.ts';
import { splitIntoDocuments } from './exportedMessages.ts';
import { turnsToKeep } from './turnsToKeep.ts';

/**
 * `turnsToKeep` counts characters instead: 1,700,000 of them with 3 bytes each are 5,100,000
 * bytes, just below these 5,242,880.
 */
const CACHE_BYTES = 5 * 1024 * 1024;

/**
 * Builds the turns with the real projection, so that their views have the same shape as in the
 * page. The repeated characters take 3 bytes each in UTF-8, the most that `turnsToKeep` reckons
 * with.
 */
function createTurns(count: number, answerLength: number, passageLength: number) {
  const projection = createDshMessageProjection({ sessionId: 's' });
  for (let index = 0; index < count; index += 1)
    projection.applyRestoredTerminal({
      status: 'completed',
      index,
      turnId: `t${index}`,
      answerText: '答'.repeat(answerLength),
      citations: Array.from({ length: 10 }, (_, number) => ({
        document_title: `来源${number}`,
        category: '网页',
        chunk_text: '文'.repeat(passageLength),
      })),
    });
  return projection.views().map((view, index) => ({ text: `问题${index}`, files: [], view }));
}

test('a long conversation is stored with all questions and sources, but only with the newest answers and quotations', () => {
  // In the first case the answers are too long (250 × 10,000 characters), in the second the
  // quotations (250 × 10 × 1000), in the third both. The first keeps more answers than the third,
  // because its short quotations leave most of the reserved length to older answers.
  for (const [answerLength, passageLength, keptAnswerCount] of [
    [10_000, 10, 120],
    [100, 1000, 250],
    [10_000, 1000, 100],
  ] as const) {
    const kept = turnsToKeep(createTurns(250, answerLength, passageLength));
    assert.ok(Buffer.byteLength(JSON.stringify(kept)) <= CACHE_BYTES);
    assert.deepEqual(
      kept.map(({ text }) => text),
      Array.from({ length: 250 }, (_, index) => `问题${index}`),
    );
    assert.ok(kept.every(({ view }) => view.citations[9].document_title === '来源9'));
    assert.equal(kept.at(-1)!.view.citations[9].chunk_text!.length, passageLength);
    // The count is a lower limit: a few more answers may fit.
    assert.ok(kept.slice(-keptAnswerCount).every(({ view }) => view.answerText.length === answerLength));
    // The oldest answer is the first to go, unless all 250 fit.
    assert.equal(kept[0].view.answerText.length, keptAnswerCount === 250 ? answerLength : 0);
  }
  const short = createTurns(20, 1000, 100);
  // About 20 × (1000 + 10 × 100) = 40,000 characters are far below the limit, so nothing may be
  // shortened.
  assert.deepEqual(turnsToKeep(short), short);
});

test('answers are stored without their steps, and get no warning about missing evidence when they are opened again', () => {
  const projection = createDshMessageProjection({ sessionId: 's' });
  let seq = 0;
  // All turns share one rising `seq`, as events of a single session.
  const applyEvent = (type: string, fields: object) =>
    projection.apply({ seq: ++seq, type, sessionId: 's', ...fields });
  const answerText = '共有 3 个文件。'.repeat(500);
  for (let number = 1; number <= 20; number += 1) {
    const turnId = `s:turn:${number}`;
    applyEvent('turn.started', { turnId });
    for (let step = 0; step < 300; step += 1) {
      const call = { callId: `${number}-${step}`, toolId: 'workspace_read' };
      applyEvent('tool.proposed', { ...call, summary: '查'.repeat(80) });
      // Only the eighth of 300 calls succeeds. If just the first or the last call of a tool were
      // kept, the successful one would be lost.
      applyEvent('tool.completed', { ...call, isError: step !== 7 });
    }
    applyEvent('answer.delta', { turnId, text: answerText });
    applyEvent('turn.completed', { turnId });
  }
  const kept = turnsToKeep(projection.views().map((view) => ({ view })));
  const reopened = createDshMessageProjection({ sessionId: 's' });
  // Restores the turns from nothing but what was kept, so the missing notice must follow from the
  // stored data.
  for (const [index, { view }] of kept.entries()) reopened.applyRestoredTerminal({ ...view, index });
  for (const view of reopened.views())
    assert.deepEqual([view.answerText, view.noEvidenceNotice], [answerText, null]);
});

test('a conversation that is too long for one document is exported as several, with all texts and sources', () => {
  const sources = Array.from({ length: 10 }, (_, index) => `\n\n[${index + 1}] 来源${index}（网页）`).join(
    '',
  );
  // The second case has many short texts, the third a few long ones with 2,000,000 characters of
  // answers. So both the number of messages and their length must lead to a split.
  for (const [count, answerLength, documentCount] of [
    [2, 10, 1],
    [1500, 10, 2],
    [8, 250_000, 2],
  ] as const) {
    const turns = createTurns(count, answerLength, 1);
    const documents = splitIntoDocuments(turns);
    assert.equal(documents.length, documentCount);
    for (const messages of documents) {
      const commonFields = {
        protocolVersion: PROTOCOL_VERSION,
        requestId: 'r',
        title: '对话',
        format: 'word',
      };
      // Each document has to pass the host's own check as a separate request, with its size
      // measured in bytes.
      const checked = checkPayload(
        'dsh.exportConversation',
        { ...commonFields, messages },
        Buffer.byteLength,
      );
      assert.ok(checked.ok, JSON.stringify(checked));
      // No document may begin with an answer whose question is in the previous one.
      assert.equal(messages[0].role, 'user');
    }
    // Joining everything without separators makes the test independent of where the splits are,
    // but lost, repeated or reordered text is still found.
    const exported = documents.flat().map(({ content }) => content);
    const expected = turns.map(({ text, view }) => `${text}${view.answerText}\n\n来源：${sources}`);
    assert.equal(exported.join(''), expected.join(''));
  }
});

test('if an answer is incomplete or has unverified citations, the exported text says so before the sources', () => {
  const citations = [{ document_title: '民法典', category: '网页' }];
  const exportAnswer = (status: TurnTerminalStatus, answerText = '可以解除[1]', citationGateNotice = '') => {
    const projection = createDshMessageProjection({ sessionId: 's' });
    const turn = { status, answerText, citations, citationGateNotice };
    projection.applyRestoredTerminal({ ...turn, index: 0, turnId: 't' });
    // The question is empty, so the first message is the answer. If there is nothing to export,
    // the result is `undefined`.
    return splitIntoDocuments([{ text: '', files: [], view: projection.views()[0] }])[0]?.[0]?.content;
  };
  const sources = '\n\n来源：\n\n[1] 民法典（网页）';
  assert.equal(exportAnswer('completed'), `可以解除[1]${sources}`);
  assert.equal(
    exportAnswer('completed', '可以解除[1]', '有 1 处引用未核验'),
    `可以解除[1]\n\n（有 1 处引用未核验）${sources}`,
  );
  for (const status of ['failed', 'cancelled'] as const)
    assert.equal(exportAnswer(status), `可以解除[1]\n\n（这个回答不完整）${sources}`);
  // Without any answer text, a failed turn isn't exported at all, although it has a source.
  assert.equal(exportAnswer('failed', ''), undefined);
});

test('turns that couldn’t be stored can still be read, and the page tries again to store them unless they are too long', async (t) => {
  // Only `setTimeout` is simulated. `setImmediate` stays real, because `waitAndCountCalls` needs
  // it.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // `write` reads this variable at each call, so a later assignment changes the reason for all
  // following refusals.
  let refusal = 'database or disk is full';
  const write = t.mock.fn(async () => {
    throw new Error(refusal);
  });
  Object.assign(globalThis, { window: { hollarvineDesktop: { conversationCache: { write } } } });
  // The path is in a variable, so that TypeScript doesn't check the page's module with Node's types.
  const modulePath: string = './conversations.ts';
  // A static import would load the module before the fake `window` exists.
  const { createConversations } = await import(modulePath);
  const conversations = createConversations('lws_1');
  // Lets three rounds of 2 seconds pass. After each, `setImmediate` gives the rejected promise
  // time to set the next timer, which the next tick can then trigger.
  const waitAndCountCalls = async () => {
    for (let tries = 0; tries < 3; tries += 1) {
      t.mock.timers.tick(2000);
      await new Promise(setImmediate);
    }
    return write.mock.callCount();
  };
  const turns = createTurns(1, 1, 1);
  await assert.rejects(conversations.keepTurns('dshs_1', turns));
  // The fake cache can't read, so the turns must come from the page's memory.
  assert.deepEqual(await conversations.readTurns('dshs_1'), turns);
  // The first attempt and one more in each of the three rounds.
  assert.equal(await waitAndCountCalls(), 4);
  refusal = 'CONVERSATION_CACHE_TOO_LARGE';
  // The retry that was already planned meets the new refusal. After that, the two remaining rounds
  // bring no further call.
  assert.equal(await waitAndCountCalls(), 5);
});
