/*
 * Checks the cloud client without a network: `createClient` gives it a fixed answer and records
 * what it sends. The first tests compare the requests, the errors and the values read from replies
 * with what is expected. The last two deal with events, first with the parser alone and then with
 * a whole stream through a replaced transport. Many inputs are slightly wrong on purpose, such as
 * 'true' as text or a fraction as a sequence number, to fix how strictly replies are read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type CloudAgentClientOptions,
  CloudAgentHttpClient,
  type CloudAgentSseEvent,
  createSseFrameParser,
  parseSseFrame,
} from './client.ts';

/**
 * Status 0 stands for a connection that fails. A text is sent as it is, an object as JSON.
 */
type Answer = readonly [status: number, body: string | object];

function createClient(answer: Answer, options: Partial<CloudAgentClientOptions> = {}) {
  const requests: { url: string; method: string; headers: object; body: unknown }[] = [];
  // The base URL ends with two slashes. The recorded addresses keep only what follows the host, so
  // a slash that wasn't removed would show up in the comparison.
  const client = new CloudAgentHttpClient({
    baseUrl: 'https://cloud.test//',
    async http(url, { method, headers, body }) {
      requests.push({
        url: url.replace('https://cloud.test', ''),
        method,
        headers,
        body: JSON.parse(String(body ?? null)),
      });
      const [status, text] = answer;
      // `fetch` also reports a failed connection as a `TypeError`.
      if (status === 0) throw new TypeError('fetch failed');
      return new Response(typeof text === 'string' ? text : JSON.stringify(text), { status });
    },
    ...options,
  });
  return { client, requests };
}

test('a request for a task contains the user’s selection, but no optional fields without a value', async () => {
  // The text 'true' doesn't count as a replay; only the boolean does.
  const { client, requests } = createClient([202, { data: { task_id: 't', idempotent_replay: 'true' } }]);
  const input = { requestId: 'r', capabilityId: 'legal.contract.review', question: '审核' };
  assert.deepEqual(await client.delegate('token', input), { taskId: 't', idempotentReplay: false });
  await client.delegate('token', {
    ...input,
    agentId: 'a',
    capabilityVersion: ' 1.0 ',
    skillIds: ['s'],
    resourceRefs: [{ attachmentId: 'local://a', filename: '合同.docx', sizeBytes: 0 }],
  });
  const sent = { request_id: 'r', capability_id: 'legal.contract.review', question: '审核' };
  // The lists of skills and knowledge bases are sent even when empty, while other fields without a
  // value are missing. The version loses its spaces, and a size of 0 is kept because it is a
  // value.
  assert.deepEqual(
    requests.map(({ body }) => body),
    [
      { ...sent, selection: { skill_ids: [], knowledge_base_ids: [] } },
      {
        ...sent,
        selection: { agent_id: 'a', capability_version: '1.0', skill_ids: ['s'], knowledge_base_ids: [] },
        resource_refs: [{ attachment_id: 'local://a', filename: '合同.docx', size_bytes: 0 }],
      },
    ],
  );
  assert.equal(requests[0].url, '/morvelin/api/cloud-agent/delegate');
  assert.deepEqual(requests[0].headers, { 'content-type': 'application/json', 'vokt-auth': 'bearer token' });
});

test('each kind of failure throws an error with its own kind and message', async () => {
  const conflict = { error_code: 'version_conflict' };
  // A row holds the answer, the method to call, and the kind and message of the expected error.
  // The two rows with `conflict` show that its code counts only at the top level of the body:
  // under `data` it gives an ordinary server error.
  const cases: [Answer, 'delegate' | 'getTask' | 'cancelTask', string, string][] = [
    [[403, ''], 'getTask', 'auth-required', 'vokt identity rejected by cloud agent'],
    [[404, ''], 'delegate', 'not-found', 'cloud agent delegate endpoint not found'],
    [[404, ''], 'cancelTask', 'not-found', 'cloud agent task not found'],
    [[409, conflict], 'delegate', 'version-conflict', '能力已更新，请重新确认'],
    [[409, { data: conflict }], 'delegate', 'server-error', 'cloud agent delegate failed with http 409'],
    [[500, ''], 'cancelTask', 'server-error', 'cloud agent cancel failed with http 500'],
    [[200, '<html>'], 'getTask', 'bad-response', 'cloud agent getTask response not JSON'],
    [
      [200, { data: [] }],
      'cancelTask',
      'bad-response',
      'cloud agent cancel response missing ApiResponse.data',
    ],
    [
      [200, { data: { status: 'x' } }],
      'getTask',
      'bad-response',
      'cloud agent getTask response missing task_id/status',
    ],
    [[0, ''], 'delegate', 'unreachable', 'cloud agent endpoint unreachable'],
  ];
  for (const [answer, operation, kind, message] of cases) {
    const { client } = createClient(answer);
    const input = { requestId: 'r', capabilityId: 'c', question: 'q' };
    const call = operation === 'delegate' ? client.delegate('t', input) : client[operation]('t', 'id');
    // The cloud may have done the work if the connection failed, if it answered 500, or if its
    // answer with status 200 can't be read. In the other rows the error must say that nothing was
    // done.
    const mayBeDone = [0, 500].includes(answer[0]) || answer[1] === '<html>';
    await assert.rejects(call, { name: 'CloudAgentError', kind, message, mayBeDone });
  }
  // For a cancellation, 409 is no error but means that the task had already ended. The body 'any'
  // isn't JSON, which shows that it isn't read.
  const { client, requests } = createClient([409, 'any']);
  assert.deepEqual(await client.cancelTask('t', 'a/b c'), { status: 'terminal', alreadyTerminal: true });
  // The slash in the id must be encoded, or it would split the id into two parts of the path.
  assert.equal(requests[0].url, '/morvelin/api/cloud-agent/tasks/a%2Fb%20c/cancel');
});

test('the status of a task is read with its citations and files, without invalid entries', async () => {
  const titled = (title: string) => ({ document_title: title });
  // There are 60 citations, 10 of them with a blank title. Since 40 are expected, the blank ones
  // must be removed before the list is cut; cutting first would leave only 30.
  const result = {
    answer_preview: '',
    conversation_id: 'c',
    citations: [
      ...Array.from({ length: 10 }, () => titled(' ')),
      ...Array.from({ length: 50 }, () => titled('民法典')),
    ],
    artifacts: [{ artifact_id: ' a ', title: '' }, { artifact_id: '' }, 'x'],
  };
  const data = {
    task_id: 't',
    status: 'running',
    is_terminal: 'true',
    progress: { last_event_sequence: 7.9 },
    result,
  };
  const { client } = createClient([200, { data }]);
  const { citations, artifacts, isTerminal, answerPreview, lastEventSequence } = await client.getTask(
    't',
    't',
  );
  // The text 'true' doesn't make the task terminal, the empty preview becomes null, and 7.9 is
  // rounded down to 7.
  assert.deepEqual([citations.length, isTerminal, answerPreview, lastEventSequence], [40, false, null, 7]);
  // The id is trimmed and also replaces the empty title. The entry with an empty id and the one
  // that isn't an object are dropped.
  assert.deepEqual(artifacts, [{ artifactId: 'a', title: 'a', artifactType: '' }]);
});

test('events are read correctly, however the stream is split into pieces', () => {
  // Mixes both kinds of line end and starts with a comment. The data of the first event is spread
  // over two lines, which are valid JSON only when joined.
  const text =
    ': hello\n\nid: t:1\r\nevent: progress\r\ndata: {"stage":\r\ndata: "a"}\r\n\r\ndata: {}\n\nevent: x\ndata: [1]\n\n';
  // Size 1 also separates each `\r` from its `\n`, and 1000 passes the whole text at once.
  for (const size of [1, 3, 7, 1000]) {
    const parser = createSseFrameParser();
    const frames: string[] = [];
    for (let start = 0; start < text.length; start += size)
      frames.push(...parser.push(text.slice(start, start + size)));
    // The comment gives no frame at all. The frame without an event name is read as null, and the
    // data `[1]` becomes an empty object because it isn't one.
    assert.deepEqual(frames.map(parseSseFrame), [
      { id: 't:1', type: 'progress', data: { stage: 'a' } },
      null,
      { id: null, type: 'x', data: {} },
    ]);
  }
});

test('a stream reports all its events, and finally whether it has ended normally or failed', async () => {
  // Each of the two Chinese characters takes three bytes in UTF-8. As the bytes are sent one by
  // one, the client must put the characters together across pieces.
  const bytes = Buffer.from('event: answer.delta\ndata: {"delta":"审核"}\n\n');
  // `closesAfter` is the number of reports after which the stream is closed. With 9 it stays open
  // to its end, because a run gives only four reports, the address included.
  const followStream = async (closesAfter: number, fails = false) => {
    const reported: (string | CloudAgentSseEvent)[] = [];
    const streamEnded = Promise.withResolvers<void>();
    const { client } = createClient([200, ''], {
      async sseTransport(url) {
        reported.push(url.replace('https://cloud.test/morvelin/api/cloud-agent/tasks', ''));
        async function* pieces() {
          for (const byte of bytes) yield new Uint8Array([byte]);
          yield 'event: later\n\n';
          // `setImmediate` runs after the pending promise steps, so the client has called its last
          // handler before the reports are compared. It must be set before the error is thrown, or
          // a failing stream would never end the wait.
          setImmediate(streamEnded.resolve);
          if (fails) throw new Error('reset');
        }
        return { status: 200, stream: pieces() };
      },
    });
    // The start number -3 must appear as 0 in the address.
    const handle = await client.streamTask(
      't',
      'id',
      {
        onEvent(event) {
          reported.push(event);
          if (reported.length > closesAfter) handle.close();
        },
        onDone: () => reported.push('done'),
        onError: ({ kind }) => reported.push(kind),
      },
      -3,
    );
    await streamEnded.promise;
    return reported;
  };
  const first = { id: null, type: 'answer.delta', data: { delta: '审核' } };
  const later = { id: null, type: 'later', data: {} };
  assert.deepEqual(await followStream(9), ['/id/events?after_sequence=0', first, later, 'done']);
  assert.deepEqual(await followStream(9, true), ['/id/events?after_sequence=0', first, later, 'unreachable']);
});
