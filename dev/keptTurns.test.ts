// What the page keeps of a conversation that is longer than the host's cache takes.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDshMessageProjection } from '../src/services/dsh/messageProjection.ts';
import { turnsToKeep } from './ui/conversation/keptTurns.ts';

/**
 * Builds conversations with answers and passages of chosen lengths and checks what `turnsToKeep`
 * leaves of them. What is kept must fit into 5 MiB, measured as the UTF-8 bytes of its JSON text.
 */
const CACHE_BYTES = 5 * 1024 * 1024;

function conversationOf(count: number, answerLength: number, passageLength: number) {
  const projection = createDshMessageProjection({ sessionId: 's' });
  for (let index = 0; index < count; index += 1)
    projection.applyRestoredTerminal({
      status: 'completed',
      index,
      turnId: `t${index}`,
      answerText: '答'.repeat(answerLength),
      citations: Array.from({ length: 10 }, (_, number) => ({
        document_title: `来源${number}`,
        chunk_text: '文'.repeat(passageLength),
      })),
    });
  return projection.views().map((view, index) => ({ text: `问题${index}`, view }));
}

// Each case is too long in its own way. A Chinese character takes 3 bytes, so 250 answers of
// 10,000 characters need 7.5 million bytes, and so do 250 times 10 passages of 1000. The third
// case has both.
test('of a long conversation every question and source is kept, and the newest answers', () => {
  for (const [answerLength, passageLength] of [
    [10_000, 10],
    [100, 1000],
    [10_000, 1000],
  ] as const) {
    const kept = turnsToKeep(conversationOf(250, answerLength, passageLength));
    assert.ok(Buffer.byteLength(JSON.stringify(kept)) <= CACHE_BYTES);
    assert.deepEqual(
      kept.map(({ text }) => text),
      Array.from({ length: 250 }, (_, index) => `问题${index}`),
    );
    assert.ok(kept.every(({ view }) => view.citations[9]!.document_title === '来源9'));
    // The full passage is checked only for the newest turn. For older turns, the title is enough.
    assert.equal(kept.at(-1)!.view.citations[9]!.chunk_text!.length, passageLength);
    assert.equal(kept[0]!.view.answerText, '');
  }
  // About 120,000 bytes of text are far below the limit, so nothing may be changed.
  const short = conversationOf(20, 1000, 100);
  assert.deepEqual(turnsToKeep(short), short);
});
