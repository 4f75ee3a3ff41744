/*
 * Runs the engine against small HTTP servers that imitate a chat completions service, and checks
 * what the user gets to see and what the servers receive. A request goes from the engine to a
 * gateway server, through the handler from createPassedOnModel and on to the imitated service; the
 * answer returns the same way and becomes session events. The tests wait for such events before
 * they look at the recorded requests, because both lists fill up while the engine runs. The test
 * about stopped turns brings its own servers, which judge the whole conversation and are swapped
 * between turns.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import type { IncomingHttpHeaders } from 'node:http';
import path from 'node:path';
import { json } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import type { ChatMessage } from '../engine/model.ts';
import {
  createStreamListener,
  type EngineEvent,
  engineHome,
  sendPrompt,
  startEngine,
  startHttpServer,
} from '../engine/testEngine.ts';
import { createModelGateway } from './modelGateway.ts';
import { createPassedOnModel, takeRealModel } from './realModel.ts';

/**
 * Also put into error texts by the imitated server, so that a test can see it replaced by ***.
 */
const KEY = 'sk-0123456789';

interface Answer {
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body: string;
}

interface Call {
  readonly headers: IncomingHttpHeaders;
  readonly body: Readonly<Record<string, unknown>> & { readonly messages: readonly ChatMessage[] };
}

/**
 * Builds one event of the stream. The fields in `more` go beside `delta`, which is where
 * finish_reason belongs.
 */
const chunk = (delta: object, more: object = {}) =>
  `data: ${JSON.stringify({ choices: [{ index: 0, delta, ...more }] })}\n\n`;
const endChunk = chunk({}, { finish_reason: 'stop' });
const createRefusal = (status: number, message: string, headers = {}): Answer => ({
  status,
  headers: { 'content-type': 'application/json', ...headers },
  body: JSON.stringify({ error: { message } }),
});

/** Starts an engine whose model is a server with these answers, one for each request. */
async function startEngineWithModel(t: TestContext, answers: readonly Answer[], patch?: string) {
  t.mock.method(console, 'error', () => {});
  const calls: Call[] = [];
  const server = await startHttpServer(t, async (request, response) => {
    const body = (await json(request)) as Call['body'];
    // push returns the new length, so the first request gets answers[0]. Answers are matched by
    // order of arrival alone, and the list must cover every request that the engine makes,
    // including retries and session titles.
    const { status = 200, headers, body: text } = answers[calls.push({ headers: request.headers, body }) - 1];
    // The answer's own headers come last, so that a refusal can replace the event stream type with
    // JSON.
    response.writeHead(status, { 'content-type': 'text/event-stream', ...headers });
    // Sends the response in two halves, because a network may also cut lines and characters in two.
    const bytes = Buffer.from(text);
    // For an odd length, subarray rounds the half down in both calls, so no byte is lost or sent
    // twice. The pause before the second half keeps the two from being sent as one.
    response.write(bytes.subarray(0, bytes.length / 2));
    setTimeout(() => response.end(bytes.subarray(bytes.length / 2)), 20);
  });
  const settings = { MODEL_URL: `${server}/v1/`, MODEL_NAME: 'some-model', MODEL_KEY: KEY };
  const handleModelCall = createPassedOnModel(takeRealModel(settings)!);
  // takeRealModel has to remove what it reads, so the key is gone from the settings object
  // afterwards.
  assert.deepEqual(settings, {});
  const gateway = await startHttpServer(t, (request, response) => void handleModelCall(request, response));
  const home = engineHome(t, gateway, patch);
  const { client, token } = await startEngine(t, home);
  await client.exchangeToken(token);
  const { sessionId } = await client.sessionCreate();
  const { handlers, events, until } = createStreamListener();
  await client.followSession(sessionId, handlers);
  /** Waits until `count` events of this type have arrived, and returns the data of the last one. */
  const waitForEvent = async (type: string, count = 1): Promise<EngineEvent['data']> => {
    // Reads the events anew at each check, since they keep arriving.
    const matchingEvents = () => events().filter((event) => event.type === type);
    await until(() => matchingEvents().length >= count);
    // If more than `count` events have arrived by now, this is still the one at that position, not
    // the newest.
    return matchingEvents()[count - 1].data;
  };
  // Counts the turns started by `ask`, so that each call waits for its own turn/end. Turns from
  // startTurn aren't counted; an `ask` after one would read the end of that earlier turn.
  let questionCount = 0;
  return {
    home,
    calls,
    events,
    waitForEvent,
    cancel: () => client.sessionCancel(sessionId),
    startTurn: () => sendPrompt(client, sessionId, '问'),
    /** Asks a question, and returns the reason why its turn ended. */
    async ask(): Promise<unknown> {
      await sendPrompt(client, sessionId, '问');
      questionCount += 1;
      return (await waitForEvent('turn/end', questionCount)).reason;
    },
  };
}

const completed = { kind: 'completed' };
const failed = (code: string, message: string) => ({ kind: 'error', error: { code, message } });

test('unusual but valid answers from a model server are understood; requests contain the key and the model’s name', async (t) => {
  // Covers a comment line, empty choices, a null content, thoughts under `reasoning`, content as a
  // list of parts, and a finish_reason of null that must not end the answer. The last event lacks
  // the closing blank line, and no [DONE] follows.
  const unusualLines = [
    ': waiting\n\n',
    'data: {"choices":[],"usage":null}\n\n',
    chunk({ role: 'assistant', content: null, reasoning: '想' }),
    chunk({ content: [{ type: 'thinking', thinking: [] }] }),
    chunk({ content: [{ type: 'text', text: '可以。' }] }, { finish_reason: null }),
    chunk({}, { finish_reason: 'length' }),
    'data: {"choices":[],"usage":{"total_tokens":3}}',
  ];
  // Makes the engine request a session title through the same gateway, which uses up the second
  // answer. It names the model `light`, but the server must receive the name from MODEL_NAME.
  const titles = [{ id: 'session-title-llm', config: { provider: 'gateway', model: 'light' } }];
  const { ask, calls, waitForEvent } = await startEngineWithModel(
    t,
    [
      { body: unusualLines.join('').replaceAll('\n', '\r\n') },
      { body: chunk({ content: '题目' }) + endChunk },
    ],
    JSON.stringify(titles),
  );
  assert.deepEqual(await ask(), completed);
  const { stream } = await waitForEvent('assistant/attempt');
  // The empty list of thoughts leaves no delta behind, and the finish reason `length` becomes a
  // note at the end of the text.
  assert.deepEqual(
    (stream as { chunk: object }[]).map((entry) => entry.chunk),
    [
      { type: 'reasoning-delta', text: '想' },
      { type: 'text-delta', text: '可以。' },
      { type: 'text-delta', text: '\n\n（模型写到了篇幅上限，后面的没有写出来。）' },
    ],
  );
  // Waiting for the title also makes sure that the second request is recorded before the loop
  // checks every call.
  assert.deepEqual(await waitForEvent('session/title'), { title: '题目' });
  for (const { headers, body } of calls) {
    assert.equal(headers.authorization, `Bearer ${KEY}`);
    assert.equal(body.model, 'some-model');
    assert.equal('max_tokens' in body, false);
  }
});

test('tool calls are understood if they come in pieces, without ids or interleaved, and get unique ids', async (t) => {
  const present = (path: string) => ({ name: 'present', arguments: JSON.stringify({ files: [{ path }] }) });
  // The second piece has an empty id and name, which must not overwrite those of the first. The
  // index joins them, and '{"fi' plus 'les":[…]}' gives valid JSON.
  const callInPieces = [
    chunk({ tool_calls: [{ index: 0, id: 'call_0', function: { name: 'present', arguments: '{"fi' } }] }),
    chunk({ tool_calls: [{ index: 0, id: '', function: { name: '', arguments: 'les":[{"path":"一"}]}' } }] }),
  ];
  // These calls have no index. The first repeats the id call_0 from the answer before, the third
  // has a dot in its name, and the fourth has arguments that break off.
  const whole = [
    { id: 'call_0', function: present('二') },
    { id: 'call_1', function: present('三') },
    { id: 'call_2', function: { name: 'multi_tool.all', arguments: '{}' } },
    { id: 'call_3', function: { name: 'present', arguments: '{"files":' } },
  ];
  // With neither id nor index, two entries in one delta must still count as two calls.
  const withoutIds = [{ function: present('四') }, { function: present('五') }];
  // Here the id alone tells which call a piece continues, because the pieces of both calls
  // alternate.
  const interleavedCalls = [
    { id: 'call_5', function: { name: 'present', arguments: '{"files":' } },
    { id: 'call_6', function: { name: 'present', arguments: '{"files":' } },
    { id: 'call_5', function: { arguments: '[{"path":"六"}]}' } },
    { id: 'call_6', function: { arguments: '[{"path":"七"}]}' } },
  ];
  // A single question uses all five answers: each answer with tool calls leads to another request
  // with their results, until the last one is plain text.
  const { home, ask, calls, events } = await startEngineWithModel(t, [
    { body: callInPieces.join('') + endChunk },
    { body: chunk({ tool_calls: whole }) + endChunk },
    { body: chunk({ tool_calls: withoutIds }) + endChunk },
    { body: interleavedCalls.map((piece) => chunk({ tool_calls: [piece] })).join('') + endChunk },
    { body: chunk({ content: '好' }) + endChunk },
  ]);
  const names = [...'一二三四五六七'];
  for (const name of names) writeFileSync(path.join(home, name), '');
  assert.deepEqual(await ask(), completed);
  // The paths must appear in the order 一 to 七, which shows that each valid call ran once and that
  // none were merged or mixed up.
  const files = events().flatMap(({ type, data }) => (type === 'deliverables/presented' ? data.files : []));
  assert.deepEqual(
    files,
    names.map((path) => ({ path })),
  );

  // The third request contains the first two answers with their tool results. The slice drops the
  // two messages that come before the first answer.
  const messages = calls[2].body.messages.slice(2);
  assert.deepEqual(
    messages.map(({ role, content }) => [role, content]),
    [
      ['assistant', null],
      ['tool', '文件已交付。'],
      ['assistant', null],
      ['tool', '文件已交付。'],
      ['tool', '文件已交付。'],
      ['tool', 'unknown tool multi_tool.all'],
      ['tool', 'the arguments are no JSON object'],
    ],
  );
  const sentCalls = messages.flatMap((message) => message.tool_calls ?? []);
  const ids = sentCalls.map(({ id }) => id);
  // The first answer has one call and the second has four. They need five different ids although
  // the server used call_0 twice; otherwise a result couldn't be matched to its call.
  assert.equal(new Set(ids).size, 5);
  assert.deepEqual(
    messages.flatMap((message) => message.tool_call_id ?? []),
    ids,
  );
  // What goes back to the server is cleaned up: the dot in the name becomes an underscore, and the
  // broken arguments become an empty object. The tool result above still quotes the name with its
  // dot.
  assert.deepEqual(
    sentCalls.slice(-2).map((call) => call.function),
    [
      { name: 'multi_tool_all', arguments: '{}' },
      { name: 'present', arguments: '{}' },
    ],
  );
});

test('if the server refuses a call, the user reads the reason, without the key', async (t) => {
  // Comes in the middle of a stream that began with status 200, so the status can't reveal this
  // failure.
  const noCredit = `data: {"error":{"message":"${KEY} has no credit"}}\n\n`;
  const page = { headers: { 'content-type': 'text/html' }, body: '<p>Welcome</p>' };
  // The code is what the engine gets, while the message shows the server's own status: a 401
  // arrives as http_403, and a web page with status 200 as http_502. `times` is the number of
  // requests until the engine gives up: three for the web page and the broken stream, one for the
  // others, including a 429 that demands a day's wait. Without a JSON error, the message falls
  // back to the status text, such as Not Found.
  const cases: [Answer, code: string, message: string, times: number][] = [
    [createRefusal(401, `Wrong: ${KEY}`), 'http_403', '模型没有回答（401，请检查 MODEL_KEY）：Wrong: ***', 1],
    [
      { ...page, status: 404 },
      'http_404',
      '模型没有回答（404，请检查 MODEL_URL 和 MODEL_NAME）：Not Found',
      1,
    ],
    [
      { status: 307, headers: { location: '/elsewhere' }, body: '' },
      'http_307',
      '模型没有回答（307，请检查 MODEL_URL）：Temporary Redirect',
      1,
    ],
    [page, 'http_502', '模型没有回答（200，请检查 MODEL_URL）：OK', 3],
    [{ body: chunk({ content: '可' }) + noCredit }, 'stream_error', '模型没有答完：*** has no credit', 3],
    [
      createRefusal(429, 'Come tomorrow', { 'retry-after': '86400' }),
      'http_429',
      '模型没有回答（429）：Come tomorrow',
      1,
    ],
  ];
  for (const [answer, code, message, times] of cases) {
    // Each case gets a new engine and as many equal answers as requests are expected, so the count
    // below shows whether it retried too often or too rarely.
    const { ask, calls } = await startEngineWithModel(t, Array(times).fill(answer));
    assert.deepEqual(await ask(), failed(code, message));
    assert.equal(calls.length, times);
  }
});

test('tools are left out only if the server says that it doesn’t support them', async (t) => {
  // The first question uses two answers: the refusal, then the reply to the same request without
  // tools. The second question gets a 400 that mentions tools for another reason, so it must fail
  // without a further attempt.
  const { ask, calls } = await startEngineWithModel(t, [
    createRefusal(400, 'some-model does not support tools'),
    { body: chunk({ content: '好' }) + endChunk },
    createRefusal(400, "messages with role 'tool' must follow 'tool_calls'"),
  ]);
  assert.deepEqual(await ask(), completed);
  assert.notDeepEqual(await ask(), completed);
  // The last `true` shows that tools are offered again with the next question, even after a
  // request without them.
  assert.deepEqual(
    calls.map(({ body }) => 'tools' in body),
    [true, false, true],
  );
});

test('a busy server is asked again only after the delay that it demands, and the user can stop the wait', async (t) => {
  // Retry-After may be a number of seconds or a date, and both forms must work.
  for (const retryAfter of ['30', new Date(Date.now() + 45_000).toUTCString()]) {
    const busy = createRefusal(429, 'slow down', { 'retry-after': retryAfter });
    const { startTurn, cancel, waitForEvent, calls } = await startEngineWithModel(t, [busy]);
    await startTurn();
    const { delayMs } = await waitForEvent('llm/retry');
    // The range fits both forms: 30 seconds gives about 30000 ms, and the date gives somewhat less
    // than 45000 ms, because toUTCString drops the milliseconds and starting the engine takes
    // time.
    assert.ok(Number(delayMs) > 10_000 && Number(delayMs) <= 45_000, String(delayMs));
    await cancel();
    assert.deepEqual((await waitForEvent('turn/end')).reason, { kind: 'cancelled' });
    // The server was asked once, so cancelling ended the wait instead of bringing the next attempt
    // forward.
    assert.equal(calls.length, 1);
  }
});

type SentMessage = ChatMessage & { readonly reasoning_content?: string };

/** Returns a strict server's error if the messages are in the wrong order, otherwise null. */
function roleOrderErrorIn(messages: readonly SentMessage[]): string | null {
  // Lists which roles may follow a message without tool calls. One with tool calls must be
  // followed by a tool result.
  const allowedNextRoles = {
    system: ['user'],
    user: ['assistant'],
    assistant: ['user'],
    tool: ['assistant', 'tool'],
  };
  for (const [index, { role, tool_calls }] of messages.entries()) {
    const next = messages[index + 1]?.role;
    // The last message has no successor and passes. If a stopped turn left a question without an
    // answer, the next question would give "user after user".
    if (next && !(tool_calls ? ['tool'] : allowedNextRoles[role]).includes(next))
      return `${next} after ${role}`;
  }
  return null;
}

test('after a stopped turn, strict model servers still accept the conversation; each model gets back only its own thoughts', async (t) => {
  t.mock.method(console, 'error', () => {});
  // The latest request to either server from startServer. The test uses it to see when a question
  // has arrived and what was sent back.
  let lastMessages: readonly SentMessage[] = [];
  const sentToOthers: unknown[] = [];
  /**
   * Starts a server that refuses messages in the wrong order, and messages with missing or unwanted thoughts. It never
   * answers the question 停. For other questions, it first calls a tool. For 问我, it also calls the tool that asks the
   * user.
   */
  const startServer = (wantsThoughts: boolean) =>
    startHttpServer(t, async (request, response) => {
      const { messages } = (await json(request)) as { readonly messages: readonly SentMessage[] };
      lastMessages = messages;
      if (!wantsThoughts) sentToOthers.push(messages);
      const { role, content } = messages.at(-1)!;
      const answers = messages.filter((one) => one.role === 'assistant');
      // With wantsThoughts, each earlier answer needs a thought that isn't empty, even if another
      // model wrote it; without it, a single thought is enough for a refusal.
      const isWrong = answers.some((one) => !!one.reasoning_content !== wantsThoughts);
      const refusal = roleOrderErrorIn(messages) ?? (isWrong ? 'reasoning_content: see the manual' : null);
      if (refusal) {
        response.writeHead(400, { 'content-type': 'application/json' });
        response.end(JSON.stringify({ error: { message: refusal } }));
        return;
      }
      // The headers go out at once, so that for 停 the engine has a response that has begun but
      // brings nothing until the user cancels.
      response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders();
      if (content === '停') return;
      const present = { id: 'a', function: { name: 'present', arguments: '{"files":[]}' } };
      const askUser = { id: 'b', function: { name: 'ask_user_question', arguments: '{"questions":[]}' } };
      const calls = content === '问我' ? [present, askUser] : [present];
      // The number is the count of messages in the request, so each thought shows which request it
      // answers. The first character shows which server wrote it.
      response.write(chunk({ reasoning_content: `${wantsThoughts ? '想' : '思'}${messages.length}` }));
      // A question gets tool calls, and a tool result gets the final answer, so a normal turn
      // takes two requests.
      response.end(chunk(role === 'user' ? { tool_calls: calls } : { content: '好' }) + endChunk);
    });
  const createModel = async (wantsThoughts: boolean) =>
    createPassedOnModel(takeRealModel({ MODEL_URL: await startServer(wantsThoughts) })!);

  const scriptedModel = createModelGateway();
  const thinkingModel = await createModel(true);
  let model = scriptedModel.handle;
  // Looks up `model` for each request, so an assignment between turns changes the model while the
  // engine keeps running.
  const home = engineHome(t, await startHttpServer(t, (request, response) => void model(request, response)));
  let sessionId: string | undefined;
  const openSession = async () => {
    const engine = await startEngine(t, home);
    await engine.client.exchangeToken(engine.token);
    // The first time, sessionId is undefined and a new session is created. Later the same id goes
    // in again, so that a restarted engine continues the conversation.
    ({ sessionId } = await engine.client.sessionCreate({ sessionId }));
    const listener = createStreamListener();
    await engine.client.followSession(sessionId, listener.handlers);
    const id = sessionId;
    let turns = 0;
    const startTurn = (text: string) => sendPrompt(engine.client, id, text);
    const waitForEnd = async () => {
      turns += 1;
      await listener.until(listener.hasEndedTurns(turns));
      return listener.events().findLast(({ type }) => type === 'turn/end')?.data.reason;
    };
    return {
      stop: engine.stop,
      async ask(text: string) {
        await startTurn(text);
        return waitForEnd();
      },
      async askAndStop(text: string, isUnderWay: () => boolean) {
        await startTurn(text);
        // Cancels only after the turn has reached the wanted state; otherwise it could end before
        // the server has seen the question.
        while (!isUnderWay()) await new Promise((resolve) => setTimeout(resolve, 10));
        await engine.client.sessionCancel(id);
        return waitForEnd();
      },
      countResults: () => listener.events().filter(({ type }) => type === 'tool/result').length,
    };
  };

  const first = await openSession();
  assert.deepEqual(await first.ask('调用 present {"files":[]}'), completed);
  model = thinkingModel;
  assert.deepEqual(await first.ask('一'), completed);
  const cancelled = { kind: 'cancelled' };
  assert.deepEqual(await first.askAndStop('停', () => lastMessages.at(-1)?.content === '停'), cancelled);
  // Earlier turns have left results too. Without this count, the condition would hold at once and
  // the turn would be stopped too early.
  const resultsBefore = first.countResults();
  assert.deepEqual(await first.askAndStop('问我', () => first.countResults() > resultsBefore), cancelled);
  await first.stop();

  // The new engine has the same home and session id, so the conversation has to survive the
  // restart.
  const second = await openSession();
  assert.deepEqual(await second.ask('二'), completed);
  const thoughts = lastMessages.flatMap(({ role, reasoning_content }) =>
    role === 'assistant' ? [reasoning_content] : [],
  );
  // An answer without a thought from this model gets … instead. 一 is the 6th message, after the
  // system prompt, the first question, its call, the result and the answer, hence 想6; its tool
  // result is the 8th. The stopped 停 is the 10th and gets … as its answer, so 问我 is the 12th. Its
  // call, one result and another … follow, which makes 二 the 16th.
  assert.deepEqual(thoughts, ['…', '…', '想6', '想8', '…', '想12', '…', '想16']);
  model = await createModel(false);
  assert.deepEqual(await second.ask('三'), completed);
  // Searches the whole messages, so a thought that was moved into the content would be found as
  // well.
  assert.doesNotMatch(JSON.stringify(sentToOthers), /想\d/);
  // Both other models have now added turns. The thinking server must still accept the conversation
  // when it returns for 五.
  model = scriptedModel.handle;
  assert.deepEqual(await second.ask('四'), completed);
  model = thinkingModel;
  assert.deepEqual(await second.ask('五'), completed);
});

test('thoughts in tags at the beginning are separated from the answer, even if a tag comes in pieces', async (t) => {
  const note = '（模型写到了篇幅上限，后面的没有写出来。）';
  // An opening tag counts only at the beginning, where white space may precede it; after other
  // text it stays part of the answer. A piece such as <thi is ambiguous and must come out as text
  // if it becomes <this> or the stream ends. Likewise, an unfinished </th at the end belongs to
  // the thought. The second case sends each character as its own piece, and </b> must not end the
  // thought.
  const cases: [pieces: string[], thought: string, text: string, reason?: string][] = [
    [['<think>\n先查。</think>\n\n可以。'], '先查。', '可以。'],
    [[...'\n <think>a < b</b></think>\n\n可以。'], 'a < b</b>', '可以。'],
    [['<think>', '\n\n', '</think>', '\n\n', '可以。'], '', '可以。'],
    [['　　标签 <think>', '是思考</think>。'], '', '　　标签 <think>是思考</think>。'],
    [['<thi', 's>'], '', '<this>'],
    [['<thi'], '', '<thi'],
    [['<think>先查。</th'], '先查。</th', ''],
    [['<think>先查'], '先查', note, 'length'],
  ];
  const bodies = cases.map(([pieces, , , reason = 'stop']) => ({
    body: pieces.map((content) => chunk({ content })).join('') + chunk({}, { finish_reason: reason }),
  }));
  const { ask, waitForEvent } = await startEngineWithModel(t, bodies);
  for (const [index, [pieces, thought, text]] of cases.entries()) {
    await ask();
    // Each question makes one attempt, so the attempt at index + 1 belongs to this case.
    const { stream } = await waitForEvent('assistant/attempt', index + 1);
    const textsByType = { 'reasoning-delta': '', 'text-delta': '' };
    // Joins the deltas of each type, because how the text is divided among them doesn't matter
    // here.
    for (const { chunk: one } of stream as { chunk: { type: keyof typeof textsByType; text: string } }[])
      textsByType[one.type] += one.text;
    assert.deepEqual(textsByType, { 'reasoning-delta': thought, 'text-delta': text }, pieces.join('|'));
  }
});
