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
import { bytesReply, errorReply, eventStream, type ServiceGroup } from './service.ts';

const [lin, zhou] = ACCOUNTS;
const TASK_SERVICE = 'GET /tasks/{task}';

const tasks: ServiceGroup = {
  token: 'bearer',
  services: {
    [TASK_SERVICE]: ({ pathParams, query }) => ({ task: pathParams.task, after: query.get('after') }),
    'POST /tasks': ({ state, body }) =>
      state.document('tasks', (): unknown[] => []).push(body.title) === 1
        ? 'first'
        : errorReply(409, 'too_many'),
    'PUT /tasks/{task}/file': async ({ state, pathParams, form }) => {
      // form() parses the body anew from the received bytes, so only a service that needs a form
      // pays for it.
      const file = (await form()).get('file') as File;
      state.files.set(pathParams.task, await file.bytes());
    },
    'GET /tasks/{task}/file': ({ state, pathParams }) => bytesReply(state.files.get(pathParams.task)!),
    'GET /tasks/{task}/events': () =>
      eventStream([1, 2].map((id) => ({ id: `${id}`, event: 'step', data: {} }))),
  },
};

async function startTestBackend(t: TestContext, options: BackendOptions) {
  const backend = await startBackend(options);
  t.after(() => backend.close());
  const authOptions = (account = lin) => ({ headers: tokenHeader.bearer(tokenOf(account)) });
  return { backend, authOptions, url: (path: string) => backend.origin + path };
}

test('a service gets the values from the request’s path, and a token in the wrong form is refused', async (t) => {
  const { backend, authOptions, url } = await startTestBackend(t, { serviceGroups: [tasks] });
  // The URL keeps %2F encoded, so a%2Fb counts as one path segment and fits {task}. It is decoded
  // only afterwards, which gives a/b.
  const { text } = await callBackend({ url: url('/tasks/a%2Fb?after=3'), ...authOptions() });
  assert.deepEqual(JSON.parse(text!).data, { task: 'a/b', after: '3' });
  // The service group expects the prefix "bearer ". Without it the token is read as empty, no
  // account is found, and the reply is 401.
  const bare = await callBackend({ url: url('/tasks/a'), headers: tokenHeader.bare(tokenOf(lin)) });
  const unknown = await callBackend({ url: url('/nothing'), ...authOptions() });
  assert.deepEqual([bare.status, unknown.status], [401, 404]);
  // Refused requests are recorded too. The third has no user despite its valid token, because the
  // account is looked up only if a service fits.
  assert.deepEqual(
    backend.calls.map(({ service, userId }) => [service, userId]),
    [
      [TASK_SERVICE, lin.userId],
      [TASK_SERVICE, null],
      [null, null],
    ],
  );
});

test('each user has his own data, which survives a restart', async (t) => {
  const options = { serviceGroups: [tasks], stateFolder: temporaryFolder(t) };
  const form = new FormData();
  form.set('file', new Blob(['text']));
  const firstRun = await startTestBackend(t, options);
  const post = { url: firstRun.url('/tasks'), json: { title: '审核' } };
  // Both get 200 because each starts with an empty list. With a shared list, the second post would
  // be answered with 409.
  for (const account of [lin, zhou])
    assert.equal((await callBackend({ ...post, ...firstRun.authOptions(account) })).status, 200);
  // The task's name decodes to "../". This checks that a file can be saved and found again under a
  // name that looks like a path.
  await callBackend({
    url: firstRun.url('/tasks/%2E%2E%2F/file'),
    method: 'PUT',
    form,
    ...firstRun.authOptions(),
  });

  // The first backend is still running, but each has its own port. The second can know the earlier
  // data only from the folder.
  const { url, authOptions } = await startTestBackend(t, options);
  // push returns the new length. It was 1 before the restart and is 2 now, so 409 proves that the
  // first title was loaded.
  const replyAfterRestart = await callBackend({ ...post, url: url('/tasks'), ...authOptions() });
  assert.deepEqual(
    [replyAfterRestart.status, JSON.parse(replyAfterRestart.text!).error_code],
    [409, 'too_many'],
  );
  const file = await fetchBackendBytes({ url: url('/tasks/%2E%2E%2F/file'), maxBytes: 10, ...authOptions() });
  assert.equal(String(file.bytes), 'text');
});

test('requests fail in the way that a test has chosen, and are still recorded', async (t) => {
  const { backend, authOptions, url } = await startTestBackend(t, { serviceGroups: [tasks] });
  const callAndSummarize = async (path = '/tasks/any', timeoutMs = 60_000) => {
    const { status, text, failure } = await callBackend({ url: url(path), ...authOptions(), timeoutMs });
    // Nine characters are enough to tell the replies apart, such as {"ack":1} or <!doctype.
    return failure ?? `${status} ${text?.slice(0, 9)}`;
  };
  const { promise, resolve } = Promise.withResolvers<void>();
  // The faults are used up in the order in which they are set, one per request. This one serves
  // two requests, the others one each.
  backend.faults.set(TASK_SERVICE, { status: 409, body: { ack: 1 } }, 2);
  backend.faults.set(TASK_SERVICE, 'break-off');
  backend.faults.set(TASK_SERVICE, 'web-page');
  backend.faults.set(TASK_SERVICE, 'silence');
  backend.faults.set(TASK_SERVICE, { answerAfter: promise });
  for (const expected of ['409 {"ack":1}', '409 {"ack":1}', 'unreachable', '200 <!doctype'])
    assert.equal(await callAndSummarize(), expected);
  // The backend never answers this request, so a short timeout replaces the usual minute.
  assert.equal(await callAndSummarize('/tasks/any', 300), 'timeout');
  const both = [callAndSummarize(), callAndSummarize('/tasks/other')];
  // Only one of the two requests takes the last fault and waits for the promise. The other one
  // finishes first, which shows that a held answer doesn't block the rest. Only then is the held
  // one released.
  await Promise.race(both);
  resolve();
  assert.deepEqual(await Promise.all(both), ['200 {"success', '200 {"success']);
  // Four requests in the loop, one that timed out and two at once make seven. Requests are
  // recorded before their fault is applied.
  assert.equal(backend.calls.length, 7);

  backend.faults.set(TASK_SERVICE, { status: 503 }, Infinity);
  assert.match(`${await callAndSummarize()} ${await callAndSummarize()}`, /^503.*503/);
  backend.faults.clear();
  assert.match(await callAndSummarize(), /^200/);

  // For a stream, this fault sends the first piece and then cuts the connection. Reading therefore
  // fails, but the first event has already been collected in text.
  backend.faults.set('GET /tasks/{task}/events', 'break-off');
  const { pieces } = await openBackendStream({ url: url('/tasks/any/events'), ...authOptions() });
  let text = '';
  await assert.rejects(async () => {
    for await (const piece of pieces!) text += piece;
  });
  assert.equal(text, 'id: 1\nevent: step\ndata: {}\n\n');
});

/** Runs a cloud task to its end, and returns its events. Can restart the backend after every request. */
async function runCloudTask(t: TestContext, { shouldRestart }: { shouldRestart: boolean }): Promise<string> {
  const options = { stateFolder: temporaryFolder(t) };
  let run = await startTestBackend(t, options);
  const ask = async (path: string, json?: object) => {
    const url = run.url(`/morvelin/api/cloud-agent/${path}`);
    const { text } = await callBackend({ url, json, ...run.authOptions() });
    if (shouldRestart) {
      await run.backend.close();
      // The new backend has another port, so run is replaced. ask reads it anew on every call.
      run = await startTestBackend(t, options);
    }
    return text!;
  };
  const request = { request_id: 'r', capability_id: 'legal.contract.review', question: '审核' };
  const { task_id } = JSON.parse(await ask('delegate', request)).data;
  for (let polls = 0; polls < 3; polls += 1) await ask(`tasks/${task_id}`);
  // Sending the same request_id again must return the existing task instead of starting a second
  // one, even after restarts.
  assert.equal(JSON.parse(await ask('delegate', request)).data.task_id, task_id);
  // The ids differ from run to run. Replacing them makes the events of two runs comparable.
  return (await ask(`tasks/${task_id}/events`)).replace(/[\da-f-]{36}/g, 'id');
}

test('a task of the cloud agent continues after a restart, and no event is sent twice', async (t) => {
  const events = await runCloudTask(t, { shouldRestart: true });
  assert.match(events, /event: completed/);
  // The run without restarts is the reference. An event that was lost, repeated or moved by a
  // restart would make the texts differ.
  assert.equal(events, await runCloudTask(t, { shouldRestart: false }));
});
