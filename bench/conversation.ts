// Measures the host's work for showing a conversation: opening a long one, streaming an answer, and restoring the
// thinking of old turns. The reference is usually parsing the same JSON.
import { sanitizeDshThinkingText } from '#shared/messageProjection.ts';
import { replayRestoredThinkingTurns } from '../host/dsh/eventProjection/restoreThinkingReplay.ts';
import { createTestBridge } from '../host/dsh/ipcBridge/testBridge.ts';
import { openSessionStream } from '../host/dsh/sidecarClient/sidecarStreams.ts';
import { type Comparison, compare, createTimeMeasurement, measureFastestRounds, report } from './compare.ts';

const OPENED_TURN_COUNT = 160;
const PIECE_COUNT = 5000;

await measureShowing(
  { work: `opening a conversation of ${OPENED_TURN_COUNT} turns`, reference: 'parsing it', limit: 12 },
  [snapshotOf(createRecordedTurns(OPENED_TURN_COUNT))],
);
await measureShowing(
  { work: `streaming an answer of ${PIECE_COUNT} pieces`, reference: 'parsing them', limit: 8 },
  createStreamedAnswer(),
);
await measureThinking();

/** Compares how long the host takes to show these engine messages with how long it takes to parse their JSON. */
async function measureShowing(comparison: Comparison, messages: readonly object[]): Promise<void> {
  // The texts are written once, before the clock starts, and both measurements work on the same
  // strings.
  const texts = messages.map((message) => JSON.stringify(message));
  const measureParsing = createTimeMeasurement(() => texts.map((text) => JSON.parse(text)));
  // `measureTimeToPage` keeps its own time, because setting up the bridge must not count. So it
  // isn't wrapped in a time measurement here.
  const [time, parsingTime] = await measureFastestRounds(() => measureTimeToPage(texts), measureParsing);
  report(comparison, time, parsingTime);
}

/**
 * Returns how many milliseconds the host needs to pass all messages on to the page. `receiveText` returns only after
 * the page has been informed.
 */
async function measureTimeToPage(texts: readonly string[]): Promise<number> {
  // The frames below need the stream's ID, which is known only once the host has sent its opening
  // message over the socket.
  const streamOpened = Promise.withResolvers<string>();
  let receiveText = (_text: string) => {};
  const socket = {
    send: (text: string) => streamOpened.resolve(JSON.parse(text).streamId),
    onText(listener: typeof receiveText) {
      receiveText = listener;
    },
    onClose() {},
    onError() {},
    close() {},
  };
  const link = { cookie: '', baseUrl: '', wsFactory: async () => socket, logger: { warn() {} } };
  const { subscribe, ends } = createTestBridge({
    client: { followSession: (sessionId, handlers) => openSessionStream(link, sessionId, handlers) },
  });
  await subscribe();
  const streamId = await streamOpened.promise;
  // The frames are put together as strings, so the messages needn't be serialized a second time.
  // This also happens before the clock starts.
  const frames = texts.map((text) => `{"streamId":"${streamId}","type":"item","value":${text}}`);
  // `receiveText` is read only now, when the socket has been given the host's listener. Read
  // earlier, it would still be the empty function.
  const time = await createTimeMeasurement(() => frames.forEach(receiveText))();
  // Both message lists finish with the end of a turn. Without this check, a bridge that drops
  // messages would look very fast.
  if (ends().length === 0) throw new Error('The page was not shown the end of a turn.');
  return time;
}

async function measureThinking(): Promise<void> {
  const turnCount = 450;
  const lines = createRecordedTurns(turnCount).map((event) => JSON.stringify(event));
  const records = lines.map((line) => JSON.parse(line));
  await compare(
    { work: `reading the thinking of ${turnCount} old turns`, reference: 'parsing them', limit: 4 },
    () => replayRestoredThinkingTurns({ sessionId: 'dshs_bench', records }),
    () => lines.map((line) => JSON.parse(line)),
  );
  // With linear growth, 64,000 letters take about 2 times as long as 32,000, with quadratic growth
  // about 4 times. The limit of 3 lies between the two.
  const letters = 'a'.repeat(64_000);
  await compare(
    { work: 'making a thought of 64,000 letters safe to show', reference: 'half of it', limit: 3 },
    () => sanitizeDshThinkingText(letters),
    () => sanitizeDshThinkingText(letters.slice(32_000)),
  );
}

function snapshotOf(events: readonly object[]): object {
  // For recorded turns, whose `seq` starts at 0, the cursor is the next free `seq`. Without events
  // it is 0.
  return { type: 'snapshot', cursor: events.length, records: events.map((event) => ({ event })) };
}

/**
 * The messages follow the order of a live turn: an empty snapshot, the start, the pieces, the
 * whole text again as one message, and the end. The pieces have no `seq`, so the events around
 * them are numbered 0, 1 and 2. That makes 5,004 messages.
 */
function createStreamedAnswer(): object[] {
  const time = 1_700_000_000_000;
  const texts = Array.from({ length: PIECE_COUNT }, (_, index) => `第${index}段，`);
  const createEvent = (seq: number, type: string, data: object) => ({
    type: 'event',
    event: { type, seq, time, data },
  });
  return [
    snapshotOf([]),
    createEvent(0, 'turn/start', { turn: 1 }),
    ...texts.map((text, index) => ({
      type: 'assistant-stream',
      frame: { type: 'chunk', time, chunk: { type: 'text-delta', text }, attemptId: 'a1', id: `f${index}` },
    })),
    createEvent(1, 'assistant/message', { content: [{ type: 'text', text: texts.join('') }] }),
    createEvent(2, 'turn/end', { reason: { kind: 'stop' } }),
  ];
}

/**
 * Creates the events that the engine saves for turns of six steps. In each step, the model thinks, answers and
 * searches.
 */
function createRecordedTurns(count: number): object[] {
  const events: object[] = [];
  const addEvent = (type: string, data: object) => {
    // `seq` is the event's index, and each event is 500 ms later than the one before. A turn has 3
    // events of its own and 7 in each of its 6 steps, which makes 45. So 160 turns give 7,200
    // events.
    const seq = events.length;
    events.push({ type, seq, time: 1_700_000_000_000 + seq * 500, data });
  };
  for (let turn = 1; turn <= count; turn += 1) {
    addEvent('turn/start', { turn });
    addEvent('user/message', { id: `message-${turn}`, source: { kind: 'user' } });
    for (let step = 1; step <= 6; step += 1) {
      const stepPosition = { turn, step };
      const callId = `call-${turn}-${step}`;
      addEvent('step/start', stepPosition);
      addEvent('request/header', { ...stepPosition, model: 'hollarvine-default' });
      const texts = ['先看', '违约', '责任', '条款。'];
      // `time0` equals the time of the attempt that is added next, because both are computed from
      // the same `events.length`.
      const stream = [
        { type: 'reasoning-chunks', time0: 1_700_000_000_000 + events.length * 500, texts },
        { type: 'text-chunks', texts },
        { type: 'chunk', chunk: { type: 'finish', reason: { kind: 'stop' } } },
      ];
      addEvent('assistant/attempt', { ...stepPosition, stream });
      addEvent('assistant/message', { ...stepPosition, content: [{ type: 'text', text: texts.join('') }] });
      addEvent('tool/call', { callId, toolId: 'legal_retrieval', arguments: { query: '违约金 过高 调整' } });
      addEvent('tool/result', { callId, isError: false });
      addEvent('step/end', stepPosition);
    }
    addEvent('turn/end', { reason: { kind: 'stop' } });
  }
  return events;
}
