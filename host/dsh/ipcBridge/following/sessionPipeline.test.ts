import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestBridge } from '../testBridge.ts';

test('a long answer that ended unheard is that of its own question, and the next question has the next', async () => {
  const { session, prompt, subscribe, ends, clock } = createTestBridge();
  await prompt('r1');
  session.start();
  for (let step = 1; step <= 1200; step += 1) session.record('step/end');
  session.end();
  await clock.advance(1);
  await prompt('r2');
  session.start();
  assert.deepEqual(ends(await subscribe()), ['1 completed']);
  session.end();
  assert.deepEqual(ends().at(-1), '2 completed');
  // Whatever were still open would have it refused as too early.
  const next = await prompt('r3', { modelAlias: 'hollarvine-default' });
  assert.equal(!next.ok && next.error.message, '当前引擎不支持模型切换，请升级客户端');
});
