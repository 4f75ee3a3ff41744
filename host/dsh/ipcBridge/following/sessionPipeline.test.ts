/*
 * Checks that turns keep their right numbers when a page subscribes late or gets a cut-off
 * history. The first test drives a simulated session through prompts, starts and ends; the second
 * replaces `followSession` and hands over a fixed snapshot. Both then compare the turn ends that
 * reach the page.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isTurnEnd } from '#shared/protocol/eventFields.ts';
import { createTestBridge, SESSION } from '../testBridge.ts';

test('a long turn that ended while no page was open is matched to its own question, not to the next', async () => {
  const { session, prompt, subscribe, ends, clock } = createTestBridge();
  await prompt('r1');
  session.start();
  // Puts 1200 records between the start and the end of turn 1, so its number can't depend on a
  // start close to the newest records.
  for (let step = 1; step <= 1200; step += 1) session.record('step/end');
  session.end();
  await clock.advance(1);
  await prompt('r2');
  session.start();
  assert.deepEqual(ends(await subscribe()), ['1 completed']);
  session.end();
  assert.deepEqual(ends().at(-1), '2 completed');
  // If an earlier turn still counted as running, the error would be that the current answer isn't finished.
  const next = await prompt('r3', { modelAlias: 'hollarvine-default' });
  // If the prompt were accepted, the left side would be `false`, and the test would fail as well.
  assert.equal(!next.ok && next.error.message, '当前引擎不支持模型切换，请升级客户端');
});

test('restored thinking is shown in its own turn, even if the start of the first turn is missing', async () => {
  const think = (turn: number) => ({ turn, stream: [{ type: 'reasoning-chunks', texts: [`想${turn}`] }] });
  // Turn 7 has no `turn/start`, so its number appears only in its attempt's data. The records get
  // `seq` 50 to 54, and the last one matches the snapshot's `cursor`.
  const records = [
    { type: 'assistant/attempt', data: think(7) },
    { type: 'turn/end' },
    { type: 'turn/start', data: { turn: 8 } },
    { type: 'assistant/attempt', data: think(8) },
    { type: 'turn/end' },
  ].map((event, index) => ({ event: { seq: 50 + index, ...event } }));
  const { subscribe, sent } = createTestBridge({
    client: {
      async followSession(_sessionId, { onSnapshot }) {
        onSnapshot?.({ cursor: 54, hasMore: true, records });
        return { close() {} };
      },
    },
  });
  await subscribe();
  const ends = sent.flatMap(({ event }) => (event.kind === 'events' ? event.events.filter(isTurnEnd) : []));
  // Leaves out turn ends without thinking text.
  const restored = ends.filter(({ thinkingText }) => thinkingText);
  assert.deepEqual(
    restored.map(({ turnId, thinkingText }) => `${turnId} ${thinkingText}`),
    [`${SESSION}:turn:7 想7`, `${SESSION}:turn:8 想8`],
  );
});
