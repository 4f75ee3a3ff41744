import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import {
  callBackend,
  fetchBackendBytes,
  openBackendStream,
  tokenHeader,
} from '../../host/common/backendClient.ts';
import { temporaryFolder } from '../../host/common/testFolder.ts';
import { ACCOUNTS, tokenOf } from './accounts.ts';
import { type BackendOptions, startBackend } from './backend.ts';
import { bytes, eventStream, refusal, type Subject } from './service.ts';

const [lin, zhou] = ACCOUNTS;
const TASK = 'GET /tasks/{task}';

const tasks: Subject = {
  token: 'bearer',
  services: {
    [TASK]: ({ places, query }) => ({ task: places.task, after: query.get('after') }),
    'POST /tasks': ({ state, body }) =>
      state.document('tasks', (): unknown[] => []).push(body.title) === 1
        ? 'first'
        : refusal(409, 'too_many'),
    'PUT /tasks/{task}/file': async ({ state, places, form }) => {
      const file = (await form()).get('file') as File;
      state.files.set(places.task, await file.bytes());
    },
    'GET /tasks/{task}/file': ({ state, places }) => bytes(state.files.get(places.task)!),
    'GET /tasks/{task}/events': () =>
      eventStream([1, 2].map((id) => ({ id: `${id}`, event: 'step', data: {} }))),
  },
};

async function start(t: TestContext, options: BackendOptions) {
  const backend = await startBackend(options);
  t.after(() => backend.close());
  const callAs = (account = lin) => ({ headers: tokenHeader.bearer(tokenOf(account)) });
  return { backend, callAs, url: (path: string) => backend.origin + path };
}

test('a service is found by its places, and takes the token in its own form only', async (t) => {
  const { backend, callAs, url } = await start(t, { subjects: [tasks] });
  const { text } = await callBackend({ url: url('/tasks/a%2Fb?after=3'), ...callAs() });
  assert.deepEqual(JSON.parse(text!).data, { task: 'a/b', after: '3' });
  const bare = await callBackend({ url: url('/tasks/a'), headers: tokenHeader.bare(tokenOf(lin)) });
  const unknown = await callBackend({ url: url('/nothing'), ...callAs() });
  assert.deepEqual([bare.status, unknown.status], [401, 404]);
  assert.deepEqual(
    backend.calls.map(({ service, userId }) => [service, userId]),
    [
      [TASK, lin.userId],
      [TASK, null],
      [null, null],
    ],
  );
});

test('each user’s state is his own and outlasts a restart', async (t) => {
  const options = { subjects: [tasks], stateFolder: temporaryFolder(t) };
  const form = new FormData();
  form.set('file', new Blob(['text']));
  const before = await start(t, options);
  const post = { url: before.url('/tasks'), json: { title: '审核' } };
  for (const account of [lin, zhou])
    assert.equal((await callBackend({ ...post, ...before.callAs(account) })).status, 200);
  await callBackend({
    url: before.url('/tasks/%2E%2E%2F/file'),
    method: 'PUT',
    form,
    ...before.callAs(),
  });

  const { url, callAs } = await start(t, options);
  const again = await callBackend({ ...post, url: url('/tasks'), ...callAs() });
  assert.deepEqual([again.status, JSON.parse(again.text!).error_code], [409, 'too_many']);
  const file = await fetchBackendBytes({ url: url('/tasks/%2E%2E%2F/file'), maxBytes: 10, ...callAs() });
  assert.equal(String(file.bytes), 'text');
});

test('what goes wrong on request is kept among the calls, and ends when it should', async (t) => {
  const { backend, callAs, url } = await start(t, { subjects: [tasks] });
  const ask = async (path = '/tasks/any', timeoutMs = 60_000) => {
    const { status, text, failure } = await callBackend({ url: url(path), ...callAs(), timeoutMs });
    return failure ?? `${status} ${text?.slice(0, 9)}`;
  };
  const { promise, resolve } = Promise.withResolvers<void>();
  backend.faults.set(TASK, { status: 409, body: { ack: 1 } }, 2);
  backend.faults.set(TASK, 'break-off');
  backend.faults.set(TASK, 'web-page');
  backend.faults.set(TASK, 'silence');
  backend.faults.set(TASK, { answerAfter: promise });
  for (const expected of ['409 {"ack":1}', '409 {"ack":1}', 'unreachable', '200 <!doctype'])
    assert.equal(await ask(), expected);
  assert.equal(await ask('/tasks/any', 300), 'timeout');
  const both = [ask(), ask('/tasks/other')];
  await Promise.race(both);
  resolve();
  assert.deepEqual(await Promise.all(both), ['200 {"success', '200 {"success']);
  assert.equal(backend.calls.length, 7);

  backend.faults.set(TASK, { status: 503 }, Infinity);
  assert.match(`${await ask()} ${await ask()}`, /^503.*503/);
  backend.faults.clear();
  assert.match(await ask(), /^200/);

  backend.faults.set('GET /tasks/{task}/events', 'break-off');
  const { pieces } = await openBackendStream({ url: url('/tasks/any/events'), ...callAs() });
  let text = '';
  await assert.rejects(async () => {
    for await (const piece of pieces!) text += piece;
  });
  assert.equal(text, 'id: 1\nevent: step\ndata: {}\n\n');
});

/** What the cloud agent tells of a task that is bought, looked at and followed to its end. */
async function tellTask(t: TestContext, { restarts }: { restarts: boolean }): Promise<string> {
  const options = { stateFolder: temporaryFolder(t) };
  let run = await start(t, options);
  const ask = async (path: string, json?: object) => {
    const url = run.url(`/morvelin/api/cloud-agent/${path}`);
    const { text } = await callBackend({ url, json, ...run.callAs() });
    if (restarts) {
      await run.backend.close();
      run = await start(t, options);
    }
    return text!;
  };
  const request = { request_id: 'r', capability_id: 'legal.contract.review', question: '审核' };
  const { task_id } = JSON.parse(await ask('delegate', request)).data;
  for (let looks = 0; looks < 3; looks += 1) await ask(`tasks/${task_id}`);
  assert.equal(JSON.parse(await ask('delegate', request)).data.task_id, task_id);
  return (await ask(`tasks/${task_id}/events`)).replace(/[\da-f-]{36}/g, 'id');
}

test('work of the cloud agent goes on in the next run, and nothing of it is told twice', async (t) => {
  const told = await tellTask(t, { restarts: true });
  assert.match(told, /event: completed/);
  assert.equal(told, await tellTask(t, { restarts: false }));
});
