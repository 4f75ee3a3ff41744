// What it costs to read a long conversation again, against parsing its records, and to make a text safe to show
// that never breaks, against half of it.
import { replayRestoredThinkingTurns } from '../host/dsh/eventProjection/restoreThinkingReplay.ts';
import { sanitizeDshThinkingText } from '../src/services/dsh/messageProjection.ts';
import { compare } from './compare.ts';

const lines = recordedEvents(20_000).map((event) => JSON.stringify(event));
/**
 * The records are parsed once, before the measurement, so the replay isn't charged for parsing.
 * The reference parses the same lines again in every round.
 */
const records = lines.map((line) => JSON.parse(line));
await compare(
  'thinking of 20,000 events, replayed against parsing their JSON',
  4,
  () => replayRestoredThinkingTurns({ sessionId: 'dshs_bench', records }),
  () => lines.map((line) => JSON.parse(line)),
);

const letters = 'a'.repeat(64_000);
// The second text has 32,000 letters. Work that grows in step with the length gives a ratio of
// about 2, and work that grows with its square gives about 4. The limit of 3 lies between them.
await compare(
  'thinking of 64,000 letters without a break, made safe against half of them',
  3,
  () => sanitizeDshThinkingText(letters),
  () => sanitizeDshThinkingText(letters.slice(32_000)),
);

/** Turns of six steps that think, answer and search. */
function recordedEvents(count: number): object[] {
  const events: object[] = [];
  const add = (type: string, data: object) => {
    // The number of an event is its index in the list, and each event is 500 ms later than the one
    // before.
    const seq = events.length;
    events.push({ type, seq, time: 1_700_000_000_000 + seq * 500, data });
  };
  // A turn adds 45 events: two at its start, seven for each of six steps, and one at its end. For
  // 20,000 events the loop runs 445 times and creates 20,025. The final slice drops 25, so the
  // last turn breaks off in its third step.
  for (let turn = 1; events.length < count; turn += 1) {
    add('turn/start', { turn });
    add('user/message', { id: `message-${turn}`, source: { kind: 'user' } });
    for (let step = 1; step <= 6; step += 1) {
      const place = { turn, step };
      const callId = `call-${turn}-${step}`;
      add('step/start', place);
      add('request/header', { ...place, model: 'hollarvine-default' });
      const texts = ['先看', '违约', '责任', '条款。'];
      // The stream is built before its event is added, so events.length is already the number of
      // that event and time0 equals its time.
      const stream = [
        { type: 'reasoning-chunks', time0: 1_700_000_000_000 + events.length * 500, texts },
        { type: 'text-chunks', texts },
        { type: 'chunk', chunk: { type: 'finish', reason: { kind: 'stop' } } },
      ];
      add('assistant/attempt', { ...place, stream });
      add('assistant/message', { ...place, content: [{ type: 'text', text: texts.join('') }] });
      add('tool/call', { callId, toolId: 'legal_retrieval', arguments: { query: '违约金 过高 调整' } });
      add('tool/result', { callId, isError: false });
      add('step/end', place);
    }
    add('turn/end', { reason: { kind: 'stop' } });
  }
  return events.slice(0, count);
}
