/*
 * Runs `LocalDeviceAgent` against a real workspace store, a fake cloud and a test clock, and
 * checks what leaves the computer and what is written to it. `startAgent` connects the parts: its
 * `fetchImpl` records each request before answering it from `answers`, and `queueTask` places a
 * task that a later claim request hands out. Nothing moves by itself, so a test signs a user in,
 * queues a task and then advances the clock, after which it reads the recorded requests, the
 * claimed tasks and the store. Tests may change `answers` while the agent runs, because the reply
 * is looked up anew for each request.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { createTestClock } from '../../common/testClock.ts';
import { LocalDeviceAgent } from '../device-agent.ts';
import { openTestWorkspace } from '../testStore.ts';
import type { LocalDeviceAgentOptions } from './agent.ts';

/**
 * The second user. The scope differs from that of the workspace's owner, so signing in with it is
 * a change of user and not merely a new token.
 */
const BEN = { token: 'ben-1', ownerScope: 'vokt-customer:ben' };
/**
 * The fake cloud gives this id to the workspace at registration, and queued tasks carry the same
 * id. The two must agree for a task to belong to the test workspace.
 */
const CLOUD_WORKSPACE = '0f8fad5b-d9cb-469f-a165-70867728950e';

/**
 * An object is sent as the `data` of a successful JSON response, bytes are sent as they are, and
 * an `Error` makes the request itself fail. A `Response` is also an object, but it is passed on
 * unchanged.
 */
type Reply = object | Uint8Array | number | Error;
/**
 * A request as the fake cloud sees it. `token` is empty if the request had no token header, and
 * `body` is an empty object if nothing was sent.
 */
interface Request {
  readonly token: string;
  readonly path: string;
  readonly body: Record<string, unknown>;
}

/** The answer of a gateway that doesn't know the service: a web page with status 200. */
const respondWithWebPage = () =>
  new Response('<!doctype html><title>网关</title>', { headers: { 'content-type': 'text/html' } });

/** An error message with status 200. */
const respondWithJson = () => Response.json({ code: 401, msg: '登录已过期' });

/**
 * Starts an agent with a real workspace and a fake cloud. `answers` holds the cloud's responses by the end of the
 * request's path. A number stands for an error status.
 */
function startAgent(t: TestContext, options: Partial<LocalDeviceAgentOptions> = {}) {
  const opened = openTestWorkspace(t);
  const { store, baseDir, scope } = opened;
  // The agent registers shared workspaces only, so without this step most tests would see no
  // workspace in the cloud.
  store.setWorkspaceShared({ ...scope, shared: true });
  // Uses the scope that owns the test workspace. With another scope, the store would not find the
  // workspace for this user.
  const anna = { token: 'anna-1', ownerScope: scope.ownerScope };
  const clock = createTestClock();
  const requests: Request[] = [];
  const tasks: object[] = [];
  const claimedTasks: Record<string, unknown>[] = [];
  // The key is compared with the end of the path. The session id contains the number of requests
  // so far, including the current one, so a second registration gets a different id. A claim
  // removes at most one task from the queue and returns an empty list when none is waiting.
  const answers: Record<string, (request: Request) => Reply | Promise<Reply>> = {
    '/devices/register': () => ({ session_id: `s${requests.length}` }),
    '/local/register': () => ({ conversation_workspace_id: CLOUD_WORKSPACE }),
    '/claim': () => tasks.splice(0, 1),
  };
  const agent = new LocalDeviceAgent({
    store,
    fileRelease: { isReadable: () => true, mask: (text) => text.replaceAll('13800138000', '[手机号]') },
    stateDir: baseDir,
    baseUrl: 'https://cloud.test',
    hostname: 'PC',
    clock,
    // Stores a copy, so that later changes to the task object's own fields can't alter what the
    // test compares.
    onTaskClaimedExecute: (task) => void claimedTasks.push({ ...task }),
    async fetchImpl(url, { headers, body }) {
      // A missing header becomes an empty token, which the redirect test relies on. The cloud's
      // address is cut off, while requests to other servers keep their full address in `path`.
      const request = {
        token: (headers['vokt-Auth'] ?? '').replace('bearer ', ''),
        path: url.replace('https://cloud.test', ''),
        body: JSON.parse(String(body ?? '{}')),
      };
      // Recorded before the reply is chosen, so requests that are refused or fail are counted too.
      requests.push(request);
      // The query is ignored here. If several keys fit, the one that was added first wins.
      const key = Object.keys(answers).find((end) => request.path.split('?')[0].endsWith(end));
      // A path without an entry gets a successful response with empty data. So a test has to
      // define answers only for the services it is about.
      const reply = await (key ? answers[key](request) : {});
      if (reply instanceof Error) throw reply;
      // This check must come before the JSON response below. Otherwise a prepared `Response`, with
      // its own status and headers, would be serialised as ordinary data.
      if (reply instanceof Response) return reply;
      if (typeof reply === 'number')
        return new Response('{"success":false,"msg":"refused"}', { status: reply });
      // Bytes are sent without the `success` and `data` envelope, as the content of a downloaded
      // file.
      return new Response(
        reply instanceof Uint8Array ? Buffer.from(reply) : JSON.stringify({ success: true, data: reply }),
      );
    },
    ...options,
  });
  // Also runs if an assertion fails, so that an agent doesn't outlive its test.
  t.after(() => agent.stop());
  return {
    ...opened,
    anna,
    clock,
    agent,
    answers,
    requests,
    claimedTasks,
    // Unlike the lookup in `answers`, this compares the whole path including the query. Requests
    // for `/messages` are therefore found only if the query is given as well.
    requestsTo: (end: string) => requests.filter((request) => request.path.endsWith(end)),
    // The task waits until the agent's next claim. Tests advance the clock by 4 seconds for this.
    // Fields in `task` replace the defaults as a whole, so a given `instruction` loses the default
    // `type`.
    queueTask: (task: object = {}) =>
      tasks.push({
        task_id: 'task-1',
        claim_token: 'claim',
        conversation_id: 'c1',
        conversation_workspace_id: CLOUD_WORKSPACE,
        local_workspace_id: scope.workspaceId,
        instruction: { type: 'chat', text: '整理一份证据要点' },
        ...task,
      }),
  };
}

// Follows one device session from the time before sign-in, through heartbeats and an expired
// session, until the agent is stopped.
test('the PC is registered as a device in the cloud while a user is signed in', async (t) => {
  let answerCount = 0;
  const { agent, anna, clock, requestsTo, requests, store, scope, baseDir, answers } = startAgent(t, {
    onCloudAnswer() {
      answerCount += 1;
    },
  });
  // A whole minute without a signed-in user must not cause a single request.
  await clock.advance(60_000);
  assert.equal(requests.length, 0);
  const id = agent.ensureDeviceId();
  assert.match(id, /^desktop_[0-9a-f]{16}$/);
  // Compares the exact text, including the indentation and the final line break.
  assert.equal(readFileSync(path.join(baseDir, 'device.json'), 'utf8'), `{\n  "device_id": "${id}"\n}\n`);

  agent.setIdentity(anna);
  // No time has to pass: signing in starts the registration at once instead of waiting for an
  // interval.
  await clock.advance(0);
  assert.deepEqual(requestsTo('/devices/register')[0].body, {
    client_type: 'desktop',
    device_id: id,
    device_name: 'PC',
  });
  const [workspace] = store.listWorkspaces(scope);
  // The id that the cloud returned is kept in the local store, which links the two workspaces.
  assert.equal(workspace!.conversation_workspace_id, CLOUD_WORKSPACE);
  assert.deepEqual(requestsTo('/heartbeat')[0].body.local_workspace_ids, [scope.workspaceId]);

  // The next heartbeat, at most 30 seconds later, must read the sharing state again. An empty list
  // tells the cloud that this device offers no workspace any more.
  store.setWorkspaceShared({ ...scope, shared: false });
  await clock.advance(30_000);
  assert.deepEqual(requestsTo('/heartbeat').at(-1)!.body.local_workspace_ids, []);

  // The callback runs once for each answered request. This is compared before the first refusal is
  // set up, so it covers successful answers only.
  assert.equal(answerCount, requests.length);
  // A refused heartbeat ends the device session, but the user stays signed in. That is why the
  // agent can register again without a new call of `setIdentity`.
  answers['/heartbeat'] = () => 401;
  await clock.advance(30_000);
  const { registered, last_error } = agent.getStatus();
  assert.deepEqual([registered, last_error], [false, 'DEVICE_SESSION_EXPIRED']);
  delete answers['/heartbeat'];
  await clock.advance(30_000);
  // Two registrations in total: the first at sign-in and the second after the session had expired.
  assert.deepEqual([agent.getStatus().registered, requestsTo('/devices/register').length], [true, 2]);

  agent.stop();
  // `stop` returns before the cloud has been told. Without waiting for this promise, the revoke
  // request might not be the last one recorded yet.
  await agent.pendingRevoke;
  assert.equal(requests.at(-1)!.path, '/devices/revoke');
  const requestCount = requests.length;
  // After the stop, neither heartbeats nor claims may continue.
  await clock.advance(60_000);
  assert.equal(requests.length, requestCount);
});

test('an invalid device id is replaced, and an id from the cloud is saved', async (t) => {
  const { agent, anna, clock, baseDir, answers } = startAgent(t);
  // The part after `desktop_` has 3 characters here, while an id made by the agent has 16
  // hexadecimal digits.
  writeFileSync(path.join(baseDir, 'device.json'), '{"device_id":"desktop_abc"}');
  assert.notEqual(agent.ensureDeviceId(), 'desktop_abc');
  // This id doesn't have the agent's own format either. It is saved nevertheless, because it comes
  // from the cloud.
  answers['/devices/register'] = () => ({ device_id: 'desktop_from_cloud', session_id: 's' });
  agent.setIdentity(anna);
  await clock.advance(0);
  assert.match(readFileSync(path.join(baseDir, 'device.json'), 'utf8'), /desktop_from_cloud/);
});

test('a workspace on a file server that is down is reported as missing, without an attempt to read it', async (t) => {
  const { agent, anna, clock, store, requestsTo } = startAgent(t, { isFolderThere: async () => false });
  // Without a replacement function, the mock still calls the real method and just counts the
  // calls.
  const listEntriesCalls = t.mock.method(store, 'listEntries');
  agent.setIdentity(anna);
  await clock.advance(0);
  assert.equal(requestsTo('/local/register')[0].body.status, 'missing_root');
  assert.equal(listEntriesCalls.mock.callCount(), 0);
});

test('a workspace that was deleted in the cloud stays on this PC and is no longer shared', async (t) => {
  const { agent, anna, clock, store, scope, answers } = startAgent(t);
  // Status 410 means that the cloud's workspace is gone for good. The agent then ends the sharing
  // and forgets the cloud id, but the workspace stays in the local list.
  answers['/local/register'] = () => 410;
  agent.setIdentity(anna);
  await clock.advance(0);
  const [workspace] = store.listWorkspaces(scope);
  assert.deepEqual([workspace!.shared, workspace!.conversation_workspace_id], [false, undefined]);

  const unlink = () => agent.unlinkCloudWorkspace({ conversationWorkspaceId: ' w ' });
  assert.deepEqual(await unlink(), { ok: true });
  // An unlink is meant to end with no link. A 404 says that this is already so, and therefore
  // counts as success, whereas a 409 is returned as a conflict.
  answers['/unlink-device'] = () => 404;
  assert.deepEqual(await unlink(), { ok: true, alreadyGone: true });
  answers['/unlink-device'] = () => 409;
  assert.deepEqual(await unlink(), { ok: false, reason: 'conflict' });
  agent.clearIdentity();
  // Without a signed-in user there is no token for the request, so the call rejects instead of
  // returning a result with `ok: false`.
  await assert.rejects(unlink(), { statusCode: 401 });
});

test('a workspace is not registered if its sharing ends while another one is being registered', async (t) => {
  const { agent, anna, clock, store, scope, folder, answers, requestsTo } = startAgent(t);
  const rootPath = path.join(folder, 'second');
  mkdirSync(rootPath);
  const { ownerScope } = scope;
  const { id: workspaceId } = store.createWorkspace({ ownerScope, name: '', rootPath });
  store.setWorkspaceShared({ ownerScope, workspaceId, shared: true });
  // While the first workspace is being registered, the sharing of the other one ends. The order
  // doesn't matter, because the handler spares whichever workspace is in the request. An agent
  // that read the sharing state only once, before the first request, would register both.
  answers['/local/register'] = ({ body }) => {
    for (const { id } of store.listWorkspaces(scope))
      if (id !== body.local_workspace_id)
        store.setWorkspaceShared({ ownerScope, workspaceId: id, shared: false });
    return {};
  };
  agent.setIdentity(anna);
  await clock.advance(0);
  // A set, because the same workspace may be registered more than once. What counts is that the
  // other id never appears.
  const registeredIds = new Set(requestsTo('/local/register').map(({ body }) => body.local_workspace_id));
  assert.equal(registeredIds.size, 1);
});

// Sharing ends at three different moments: while the page works on a task, before a task is
// claimed, and just before the host turns to the cloud for an answer. Each time the task must fail
// with the same message.
test('once a workspace is no longer shared, its tasks send no content of its files to the cloud', async (t) => {
  const { agent, anna, clock, queueTask, claimedTasks, requests, store, scope, answers } = startAgent(t);
  await store.createDocument({ ...scope, relativePath: '借条.txt', content: '张三欠款' });
  const setShared = (shared: boolean) => store.setWorkspaceShared({ ...scope, shared });
  agent.setIdentity(anna);
  await clock.advance(0);
  queueTask({ instruction: { text: '总结借条.txt' } });
  await clock.advance(4_000);
  // The page has the task already and is about to return an answer that quotes the file. The
  // answer must be dropped when it arrives.
  setShared(false);
  agent.resolveTaskExecuteResult({ task_id: 'task-1', status: 'local-done', assistant_message: '张三欠款' });
  await clock.advance(0);
  queueTask({ instruction: { text: '总结借条.txt' } });
  await clock.advance(400_000);
  // Still 1, from the first task. The second one was queued while the workspace wasn't shared and
  // never reached the page.
  assert.equal(claimedTasks.length, 1);
  setShared(true);
  queueTask({ instruction: { text: '总结借条.txt' } });
  await clock.advance(4_000);
  // If the page can't run the task, the host asks the cloud. Here, the sharing ends just before that.
  answers['/events'] = ({ body }) => {
    // The progress message with one of these words is sent shortly before the host's question to
    // the cloud. Ending the sharing inside this reply shows that the state is checked again after
    // the message.
    if (/就绪|云端/.test(String(body.message))) setShared(false);
    return {};
  };
  agent.resolveTaskExecuteResult({ task_id: 'task-1' });
  await clock.advance(0);
  // The instruction itself contains the file name, so the name alone proves nothing. With a
  // quotation mark directly before it, the pattern finds a value that starts with the name, such
  // as an entry in a list of files.
  assert.doesNotMatch(JSON.stringify(requests), /张三|"借条/);
  const failures = requests.filter(({ body }) => body.status === 'failed');
  assert.deepEqual(
    failures.map(({ body }) => body.error_message),
    Array(3).fill('这个工作空间已停止与云端同步'),
  );
});

test('the page runs a task, and its answer is sent to the cloud', async (t) => {
  const { agent, anna, clock, queueTask, claimedTasks, requestsTo } = startAgent(t);
  const artifacts = [{ artifact_id: 'a', name: '要点.docx' }, { artifact_id: 'b' }];
  // Pairs of a receipt from the page and the fields expected in the report. With a message id, the
  // id is trimmed and the text is left out of the report. Without one, the text is sent, and the
  // artifact that has no name is dropped.
  const receipts: [object, object][] = [
    [{ assistant_message: '完成', assistant_message_id: ' m1 ' }, { assistant_message_id: 'm1' }],
    [
      { assistant_message: '完成', artifacts },
      { assistant_message: '完成', result_artifacts: [artifacts[0]] },
    ],
  ];
  agent.setIdentity(anna);
  for (const [receipt, expected] of receipts) {
    queueTask();
    await clock.advance(4_000);
    assert.deepEqual(claimedTasks.at(-1)!.instruction, { type: 'chat', text: '整理一份证据要点' });
    assert.equal(
      agent.resolveTaskExecuteResult({ task_id: 'task-1', status: 'local-done', ...receipt }),
      true,
    );
    await clock.advance(0);
    assert.deepEqual(requestsTo('/complete').at(-1)!.body, {
      device_id: agent.ensureDeviceId(),
      claim_token: 'claim',
      result_artifacts: [],
      preview_refs: [],
      ...expected,
    });
  }
  // The task is already finished, so a second receipt for it is refused and not reported again.
  assert.equal(agent.resolveTaskExecuteResult({ task_id: 'task-1', status: 'local-done' }), false);
});

test('if the computer sleeps during a task, the cloud does not run the task a second time', async (t) => {
  const { agent, anna, clock, queueTask, requestsTo } = startAgent(t);
  agent.setIdentity(anna);
  queueTask();
  await clock.advance(4_000);
  // Eight hours go by at once. A time limit that simply compared clock times would now be
  // exceeded, and the agent would give the task to the cloud although the page is still working on
  // it.
  clock.oversleep(8 * 3_600_000);
  await clock.advance(60_000);
  const receipt = { task_id: 'task-1', status: 'local-done', assistant_message: '完成' };
  assert.equal(agent.resolveTaskExecuteResult(receipt), true);
  await clock.advance(0);
  // Exactly one report, with the page's answer. A second entry would mean that the task had been
  // completed twice.
  assert.deepEqual(
    requestsTo('/complete').map(({ body }) => body.assistant_message),
    ['完成'],
  );
});

test('a failure is not reported if the page corrects it within 30 seconds', async (t) => {
  const { agent, anna, clock, queueTask, requestsTo } = startAgent(t);
  const failed = { task_id: 'task-1', status: 'local-failed', error_code: 'Turn-Failed', error_message: '' };
  // Runs one task, passes the receipts in order and then waits for the 30 seconds in which a
  // failure can still be corrected. Only after this time does a failure appear among the events.
  const run = async (...receipts: object[]) => {
    queueTask();
    await clock.advance(4_000);
    for (const receipt of receipts) {
      agent.resolveTaskExecuteResult(receipt);
      await clock.advance(0);
    }
    await clock.advance(30_000);
  };
  agent.setIdentity(anna);
  // The success arrives within the waiting time, so it replaces the failure: one completion and no
  // failure event.
  await run(failed, { ...failed, status: 'local-done', assistant_message: '其实完成了' });
  assert.equal(requestsTo('/complete').length, 1);
  // Events also carry progress messages, so those with the status `failed` are picked out.
  const failures = () =>
    requestsTo('/events').flatMap(({ body }) =>
      body.status === 'failed' ? [[body.error_code, body.error_message]] : [],
    );
  assert.deepEqual(failures(), []);
  await run(failed);
  // The code `9x` isn't accepted and is replaced by the general one. The second receipt has an
  // unknown status, so it neither corrects the failure nor adds another.
  await run({ ...failed, error_code: '9x' }, { task_id: 'task-1', status: 'unknown' });
  // A success without an answer, message id or artifact has nothing to show the user, so it is
  // reported as a failure.
  await run({ task_id: 'task-1', status: 'local-done' });
  assert.deepEqual(failures(), [
    ['turn_failed', '本地会话执行失败'],
    ['failed_local_execution', '本地会话执行失败'],
    ['failed_local_execution', '本地会话执行完成但未产出回答'],
  ]);
});

test('a report that fails is sent five times, and never with the token of another user', async (t) => {
  const deadLetters: { ownerScope: string; attempts: number }[] = [];
  const delivered: string[] = [];
  const { agent, anna, clock, queueTask, requestsTo, answers } = startAgent(t, {
    onReportDeadLetter: (report) => void deadLetters.push(report),
    onReportDelivered: (taskId) => void delivered.push(taskId),
  });
  const finish = async () => {
    queueTask();
    await clock.advance(4_000);
    agent.resolveTaskExecuteResult({ task_id: 'task-1', status: 'local-done', assistant_message: '完成' });
    await clock.advance(0);
  };
  answers['/complete'] = () => 500;
  agent.setIdentity(anna);
  await finish();
  await clock.advance(60_000);
  // The first attempt and four repetitions, all within a minute. The callback accordingly counts
  // from 1 to 4.
  assert.equal(requestsTo('/complete').length, 5);
  assert.deepEqual(
    deadLetters.map(({ ownerScope, attempts }) => [ownerScope, attempts]),
    [1, 2, 3, 4].map((attempts) => [anna.ownerScope, attempts]),
  );
  // With 409 the report counts as delivered and isn't repeated. The list below holds one entry, so
  // the report that failed five times before was not announced as delivered.
  answers['/complete'] = () => 409;
  await finish();
  assert.deepEqual(delivered, ['task-1']);

  answers['/complete'] = () => 500;
  await finish();
  assert.equal(agent.getStatus().pending_reports, 1);
  // The report still waiting belongs to the first user. When another user signs in it must be
  // discarded, because the only token at hand is then the wrong one.
  agent.setIdentity(BEN);
  await clock.advance(8_000);
  assert.equal(agent.getStatus().pending_reports, 0);
  assert.ok(requestsTo('/complete').every(({ token }) => token === anna.token));
});

test("a user who signs in during another user's task gets no data of that task and doesn't wait for it", async (t) => {
  const { agent, anna, clock, queueTask, requests, store, scope } = startAgent(t);
  agent.setIdentity(anna);
  await clock.advance(0);
  queueTask({ instruction: { type: 'generate_document', text: '生成一份证据清单' } });
  await clock.advance(4_000);
  const before = requests.length;
  agent.setIdentity(BEN);
  // The receipt belongs to a task of the previous user, so it is refused and its text never
  // reaches a request.
  assert.equal(
    agent.resolveTaskExecuteResult({ task_id: 'task-1', status: 'local-done', assistant_message: 'x' }),
    false,
  );
  await clock.advance(0);
  const laterRequests = requests.slice(before);
  // The exact list matters: no event and no completion for the old task, and the claim follows at
  // once although that task never ended.
  assert.deepEqual(
    laterRequests.map(({ path: service }) => service),
    ['/devices/register', '/devices/heartbeat', '/local-workspace-tasks/claim'],
  );
  assert.ok(laterRequests.every(({ token }) => token === BEN.token));
  assert.deepEqual(store.listFiles({ ...scope, area: 'output_file' }), []);
});

test('files from the cloud are not saved if another user has signed in meanwhile', async (t) => {
  const document = { title: '证据清单', markdown: '# 清单' };
  const repliesByPath: Record<string, object> = {
    '/download': Buffer.from('金额 100 元'),
    '/messages': {
      answer: '已整理。',
      assistant_message_id: 'm1',
      metadata: { document_artifacts: [document] },
    },
    '/export/word': Buffer.from('word file'),
  };
  // Each round starts a new agent and changes the user during a different reply: the download of a
  // file, the cloud's answer, or the export as a Word file.
  for (const switchesUserAt of Object.keys(repliesByPath)) {
    const { agent, anna, clock, queueTask, store, scope, answers, requests } = startAgent(t, {
      // Makes the page unable to take the task, so that the host asks the cloud and gets as far as
      // `/messages` and `/export/word`.
      onTaskClaimedExecute: () => {
        throw new Error('no window');
      },
    });
    for (const [service, reply] of Object.entries(repliesByPath))
      answers[service] = () => {
        // The user changes before the reply is returned. The content was requested for the first
        // user but arrives when the second one is signed in.
        if (service === switchesUserAt) agent.setIdentity(BEN);
        return reply;
      };
    agent.setIdentity(anna);
    const isDownload = switchesUserAt === '/download';
    queueTask({
      instruction: { type: 'generate_document', text: '生成一份证据清单' },
      ...(isDownload && {
        server_file_refs: [{ workspace_file_id: `wf_${'a'.repeat(32)}`, file_name: '合同.txt' }],
      }),
    });
    await clock.advance(4_000);
    // Makes sure that the step in question was reached. Otherwise an empty workspace would prove
    // nothing.
    assert.equal(
      requests.some((request) => request.path.includes(switchesUserAt)),
      true,
      switchesUserAt,
    );
    // Reads the folder again, so that a file written to disk but not entered in the index would be
    // found too.
    store.scanWorkspace(scope);
    assert.equal(store.countWorkspaceFiles(scope), 0, switchesUserAt);
  }
});

test('a new token does not interrupt a running task, and an error for the old token does not end the session', async (t) => {
  const { agent, anna, clock, queueTask, answers, requestsTo } = startAgent(t);
  // Lets the test decide when the heartbeat with the old token is answered, which has to be after
  // the new token was set.
  const lateReply = Promise.withResolvers<Reply>();
  agent.setIdentity(anna);
  await clock.advance(0);
  queueTask();
  await clock.advance(4_000);
  answers['/heartbeat'] = ({ token }) => (token === anna.token ? lateReply.promise : {});
  // Together with the 4 seconds above this makes 30, when the next heartbeat is due.
  await clock.advance(26_000);
  // Same scope, new token: this is still the same user, so the running task goes on.
  agent.setIdentity({ ...anna, token: 'anna-2' });
  await clock.advance(0);
  // The refusal concerns a token that is no longer in use. It must not end the session that now
  // uses the new one.
  lateReply.resolve(401);
  await clock.advance(0);
  assert.equal(agent.getStatus().registered, true);
  assert.equal(
    agent.resolveTaskExecuteResult({ task_id: 'task-1', status: 'local-done', assistant_message: '完成' }),
    true,
  );
  await clock.advance(0);
  assert.equal(requestsTo('/complete')[0].token, 'anna-2');
});

test('files from the web are copied into the workspace only once, and never replace another file', async (t) => {
  const { agent, anna, clock, queueTask, claimedTasks, store, scope, answers, requestsTo, addFile, root } =
    startAgent(t);
  const files: Record<string, Uint8Array> = { a: Buffer.from('金额 100 元'), b: Buffer.from('新文件') };
  const createReference = (id: string, name: string) => ({
    workspace_file_id: `wf_${id.repeat(32)}`,
    file_name: name,
  });
  // The character after `wf_` selects the reply. For `c` it is an error message with status 200,
  // which must not be saved as the file's content, and an id without content gets a 404.
  answers['/download'] = ({ path: service }) => {
    const id = /wf_(.)/.exec(service)![1];
    return id === 'c' ? Buffer.from('{"success":false,"msg":"已过期"}') : (files[id] ?? 404);
  };
  const runTask = async (...server_file_refs: object[]) => {
    queueTask({ server_file_refs });
    await clock.advance(4_000);
    agent.resolveTaskExecuteResult({ task_id: 'task-1', status: 'local-done', assistant_message: '完成' });
    await clock.advance(0);
    return claimedTasks.at(-1)!.required_file_refs as { local_file_id: string; file_name?: string }[];
  };
  const readText = (fileId: string) => store.readDocumentById({ ...scope, fileId }).content;
  agent.setIdentity(anna);
  // The folders in the name are dropped, so the file ends up inside the workspace under its plain
  // name.
  const [first] = await runTask(createReference('a', '../../合同.txt'));
  assert.equal(readText(first!.local_file_id), '金额 100 元');
  const { version } = store.listFiles(scope)[0];
  // Of these four, `a` is already there and `b` is new, so two references remain. The other two
  // can't be fetched and are named in a progress message, while the task continues without them.
  const secondResult = await runTask(
    createReference('a', '合同.txt'),
    createReference('c', '合同.txt'),
    createReference('b', '说明.txt'),
    createReference('X', 'x.txt'),
  );
  assert.equal(secondResult.length, 2);
  assert.equal(
    store.listFiles(scope).find(({ name }) => name === '合同.txt')!.version,
    version,
    'a file that is already there is not copied again',
  );
  assert.match(
    requestsTo('/events')
      .map(({ body }) => body.message)
      .join('\n'),
    /文件未能同步到本机：合同\.txt、x\.txt，将跳过该文件继续执行/,
  );
  const { '/download': usualDownload } = answers;
  // A web page with status 200 instead of the file must leave the existing copy as it is.
  answers['/download'] = respondWithWebPage;
  await runTask(createReference('a', '合同.txt'));
  assert.equal(readText(first!.local_file_id), '金额 100 元');
  answers['/download'] = usualDownload!;

  addFile('李四案/照片.png', '李四的照片');
  store.scanWorkspace(scope);
  // Three different files with one name. A number is added to the second and third, starting with
  // 2.
  for (const id of ['1', '2', '3']) files[id] = Buffer.from(`照片 ${id}`);
  const copyPhotos = () => runTask(...['1', '2', '3'].map((id) => createReference(id, '照片.png')));
  const names = ['照片.png', '照片 (2).png', '照片 (3).png'];
  // The first call copies the photos and the second one has to find the same three files again.
  // Equal ids show that it made no further copies.
  assert.deepEqual(
    await copyPhotos(),
    await copyPhotos(),
    'photos that are already there are not copied again',
  );
  assert.deepEqual(
    names.map((name) => readFileSync(path.join(root, name), 'utf8')),
    ['照片 1', '照片 2', '照片 3'],
  );
  assert.equal(readFileSync(path.join(root, '李四案/照片.png'), 'utf8'), '李四的照片');
  // The index doesn't contain this change yet.
  writeFileSync(path.join(root, '照片.png'), '改过 1');
  const [changedCopy] = await runTask(createReference('1', '照片.png'));
  assert.equal(
    store.listFiles(scope).find(({ id }) => id === changedCopy!.local_file_id)!.name,
    '照片 (4).png',
  );
  assert.equal(
    changedCopy!.file_name,
    '照片.png',
    'the task also gets the name that the file has on the web',
  );
});

test('JSON from the cloud is copied into the workspace only if a JSON file was requested', async (t) => {
  const { agent, anna, clock, queueTask, claimedTasks, answers, store, scope } = startAgent(t);
  answers['/download'] = respondWithJson;
  agent.setIdentity(anna);
  const names = ['合同.docx', '数据.json'];
  // Both files get the same JSON error message with status 200. It is refused for the Word file,
  // but for a file named `.json` it can't be told apart from real content and is kept.
  queueTask({
    server_file_refs: names.map((file_name, index) => ({
      workspace_file_id: `wf_${`${index}`.repeat(32)}`,
      file_name,
    })),
  });
  await clock.advance(4_000);
  assert.equal((claimedTasks[0]!.required_file_refs as object[]).length, 1);
  assert.deepEqual(
    store.listFiles(scope).map(({ name }) => name),
    ['数据.json'],
  );
});

test('whether a Word file or PDF has arrived is decided by its content, because servers may state a wrong type', async (t) => {
  const { agent, anna, clock, queueTask, answers, store, scope } = startAgent(t);
  agent.setIdentity(anna);
  // In the first case a byte order mark and a line break precede the page, and it must be
  // recognised all the same. The last case begins with `<` but is plain text, so this character
  // alone isn't enough to refuse a file.
  for (const [name, content, type, isCopied] of [
    ['登录.docx', '\ufeff\r\n<!DOCTYPE html><title>登录</title>', 'application/octet-stream', false],
    ['过期.pdf', '{"code":401,"msg":"登录已过期"}', '', false],
    ['合同.docx', 'PK\x03\x04合同', 'text/html', true],
    ['判决.pdf', '%PDF-1.7', 'application/json', true],
    ['笔录.txt', '<问>何时付款？', 'text/plain', true],
  ] as const) {
    answers['/download'] = () => new Response(content, { headers: { 'content-type': type } });
    queueTask({ server_file_refs: [{ workspace_file_id: `wf_${'a'.repeat(32)}`, file_name: name }] });
    await clock.advance(4_000);
    assert.equal(
      store.listFiles(scope).some((file) => file.name === name),
      isCopied,
      name,
    );
  }
});

test('a redirect to another server is followed once, without the token', async (t) => {
  const logged: string[] = [];
  const { agent, anna, clock, queueTask, claimedTasks, store, scope, answers, requests } = startAgent(t, {
    log: (line) => void logged.push(line),
  });
  // A header value can't hold Chinese characters directly. The address is therefore written as its
  // UTF-8 bytes, one Latin-1 character for each byte, and the agent has to decode it again.
  const redirectTo = (location: string) => () =>
    new Response(null, { status: 302, headers: { location: Buffer.from(location).toString('latin1') } });
  // The first key is 合同 in percent-encoded form, as it appears in the address of the redirected
  // request.
  Object.assign(answers, {
    '/%E5%90%88%E5%90%8C': () => Buffer.from('金额 100 元'),
    '/next': redirectTo('https://files.test/合同'),
    '/login': respondWithWebPage,
  });
  agent.setIdentity(anna);
  // In order: a plain redirect, one to `http` that must be requested with `https`, one that leads
  // to a second redirect, one to a login page on the cloud's own server, and one without a target.
  // Only the first two deliver a file. The login page is refused even though an HTML file was
  // requested.
  for (const [name, answer, isCopied] of [
    ['甲.txt', redirectTo('https://files.test/合同?key=secret'), true],
    ['乙.txt', redirectTo('http://files.test:80/合同?key=secret'), true],
    ['丁.txt', redirectTo('https://files.test/next?key=secret'), false],
    ['页面.html', redirectTo('/login?key=secret'), false],
    ['无处.txt', redirectTo(''), false],
  ] as const) {
    answers['/download'] = answer;
    const before = requests.length;
    queueTask({ server_file_refs: [{ workspace_file_id: `wf_${'a'.repeat(32)}`, file_name: name }] });
    await clock.advance(4_000);
    const [file] = claimedTasks.at(-1)!.required_file_refs as { local_file_id: string }[];
    assert.equal(file !== undefined, isCopied, name);
    // The query of the redirect's target marks the requests that followed it.
    const redirectedRequests = requests.slice(before).filter(({ path: place }) => place.includes('secret'));
    assert.equal(redirectedRequests.length, name === '无处.txt' ? 0 : 1, name);
    const downloads = requests.slice(before).filter(({ path: place }) => place.endsWith('/download'));
    assert.equal(downloads.length, 1, name);
    for (const { token, path: place } of redirectedRequests) {
      // The token is left out even for the login page, which is on the same server as the
      // download.
      assert.equal(token, '');
      assert.match(place, /^(https:|\/login)/);
    }
    if (file)
      assert.equal(store.readDocumentById({ ...scope, fileId: file.local_file_id }).content, '金额 100 元');
  }
  assert.match(logged.join(), /download failed: 302.*download failed: 200/);
  // The addresses may contain keys, so the log must name the status but not the query.
  assert.doesNotMatch(logged.join(), /secret/);
});

test('two tasks that copy files with the same name at the same time each get their own file', async (t) => {
  const { agent, anna, clock, queueTask, claimedTasks, store, scope, answers } = startAgent(t);
  agent.setIdentity(anna);
  await clock.advance(0);
  const bothRequested = Promise.withResolvers<void>();
  // The first download stays open until the second one has been requested, so both tasks choose a
  // file name while neither file exists yet. This also needs the second task to be claimed while
  // the first is still running.
  answers['/download'] = async ({ path: service }) => {
    if (service.includes('wf_b')) bothRequested.resolve();
    await bothRequested.promise;
    return Buffer.from(service.includes('wf_a') ? '甲的合同' : '乙的合同');
  };
  for (const id of ['a', 'b']) {
    const file = { workspace_file_id: `wf_${id.repeat(32)}`, file_name: '买卖合同.txt' };
    queueTask({ task_id: id, server_file_refs: [file] });
    await clock.advance(4_000);
  }
  // Which of the two files gets the plain name isn't checked. What matters is that each task
  // refers to its own content.
  const readTexts = claimedTasks.map(({ task_id, required_file_refs }) => {
    const [file] = required_file_refs as [{ local_file_id: string }];
    return [task_id, store.readDocumentById({ ...scope, fileId: file.local_file_id }).content];
  });
  assert.deepEqual(Object.fromEntries(readTexts), { a: '甲的合同', b: '乙的合同' });
});

test('if a document cannot be saved, the cloud gets the reason but not the path', async (t) => {
  const { agent, anna, clock, queueTask, store, root, requestsTo } = startAgent(t, {
    onTaskClaimedExecute: () => {
      throw new Error('no window');
    },
  });
  // The page can't run the task and the fake cloud gives no answer, so the host writes the
  // document itself and meets this error. Its message contains the full path, which includes the
  // name of a client's folder.
  t.mock.method(store, 'createDocument', async () => {
    throw new Error(`EPERM: operation not permitted, open '${root}/张三案/清单.md'`);
  });
  agent.setIdentity(anna);
  queueTask({ instruction: { type: 'generate_document', text: '生成一份证据清单' } });
  await clock.advance(4_000);
  // The reason is kept up to the word `open`, and the quoted path after it is cut off.
  const { error_code, error_message } = requestsTo('/events').at(-1)!.body;
  assert.deepEqual(
    [error_code, error_message],
    ['failed_local_write', '本机文件写入失败：EPERM: operation not permitted, open'],
  );
});

test('if the page cannot run a task, the cloud answers, and its documents are saved on this PC', async (t) => {
  const notices: object[] = [];
  const { agent, anna, clock, queueTask, store, scope, addFile, answers, requestsTo } = startAgent(t, {
    onTaskClaimedExecute: () => {
      throw new Error('no window');
    },
    onArtifactsWritten: (notice) => void notices.push(notice),
  });
  addFile('合同.txt', '违约金为每日千分之一');
  store.scanWorkspace(scope);
  // Seven documents with the same title, of which five are saved. The space in the title becomes
  // an underscore in the file name.
  answers['/messages'] = () => ({
    answer: '已整理。',
    assistant_message_id: 'm1',
    metadata: {
      document_artifacts: Array.from({ length: 7 }, () => ({ title: '证据 清单', markdown: '# 清单' })),
    },
  });
  answers['/export/word'] = () => Buffer.from('word file');
  agent.setIdentity(anna);
  queueTask({
    instruction: { text: '根据合同.txt整理证据' },
    conversation_selection: { agent_id: 'x', model_code: '' },
  });
  await clock.advance(4_000);
  const [messageRequest] = requestsTo('/messages?conversation_workspace_id=' + CLOUD_WORKSPACE);
  // The files are separated from the other fields, so that both can be compared exactly. The empty
  // `model_code` must be missing from the question, while `agent_id` is passed on.
  const { local_workspace_context: context, ...question } = messageRequest!.body as {
    local_workspace_context: { files: unknown[] };
  };
  assert.deepEqual(question, {
    content: '根据合同.txt整理证据',
    request_id: 'pc-task-task-1',
    answer_mode: 'strict',
    agent_id: 'x',
  });
  // The text has 10 Chinese characters of 3 bytes each in UTF-8, hence the size of 30.
  assert.deepEqual(context.files, [
    { name: '合同.txt', size: 30, area: 'my_file', excerpt: '违约金为每日千分之一' },
  ]);
  const { assistant_message_id, result_artifacts } = requestsTo('/complete')[0].body as {
    assistant_message_id: string;
    result_artifacts: { name: string }[];
  };
  assert.equal(assistant_message_id, 'm1');
  // The time in the names varies, so it is replaced by a fixed word. Files that would have the
  // same name are numbered from 2 to 5.
  assert.deepEqual(
    result_artifacts.map(({ name }) => name.replace(/\d{4}-.*?T[\d-]{8}/, 'TIME')),
    ['证据_清单-TIME.docx', ...[2, 3, 4, 5].map((count) => `证据_清单-TIME-${count}.docx`)],
  );
  assert.equal(store.listFiles({ ...scope, area: 'output_file' }).length, 5);
  // One notice for the whole task, not one for each of the five files.
  assert.equal(notices.length, 1);

  // A refused export and two error replies with status 200. In each case the document isn't lost
  // but saved as Markdown.
  for (const refusal of [() => 503, respondWithWebPage, respondWithJson]) {
    answers['/export/word'] = refusal;
    queueTask({ instruction: { text: '再整理一次' } });
    await clock.advance(4_000);
    assert.match(
      JSON.stringify(requestsTo('/complete').at(-1)!.body.result_artifacts),
      /证据_清单-[^"]*\.md/,
    );
  }
});

test('a file that an instruction names is found among hundreds of newer files, and its text is sent', async (t) => {
  const { agent, anna, clock, queueTask, addFile, root, store, scope, answers, requestsTo } = startAgent(t, {
    onTaskClaimedExecute: undefined,
  });
  const addFiles = (from: number, to: number) => {
    for (let index = from; index < to; index += 1) addFile(`${index}.txt`);
    store.scanWorkspace(scope);
  };
  // The name of the other file, 合同.txt, is also the end of this one. An instruction that names the
  // long file must not bring in the text of the short one.
  addFile('2024.12.01租赁合同.txt', '租金每月五千元');
  addFile('合同.txt', '与此无关');
  store.scanWorkspace(scope);
  addFiles(0, 150);
  answers['/messages'] = () => ({ answer: '已总结。', assistant_message_id: 'm1' });
  agent.setIdentity(anna);
  const sendInstruction = async (text: string, moreFields: object = {}) => {
    queueTask({ instruction: { text }, ...moreFields });
    await clock.advance(4_000);
    return String(requestsTo('/complete').at(-1)!.body.assistant_message ?? '');
  };
  // The last of the 100 files that the list contains. It tests the limit of the list, while the
  // contract is older than 150 other files and lies beyond it.
  const lastListedName = store.listFiles({ ...scope, limit: 100 }).at(-1)!.name;
  await sendInstruction(`总结2024.12.01租赁合同.txt和${lastListedName}`);
  const [messageRequest] = requestsTo(`/messages?conversation_workspace_id=${CLOUD_WORKSPACE}`);
  const { files } = messageRequest!.body.local_workspace_context as {
    files: { name: string; excerpt?: string }[];
  };
  // The list stays at 100 entries although both named files must be in it, one of them from
  // outside the usual 100.
  assert.equal(files.length, 100);
  assert.deepEqual(
    files.flatMap(({ name, excerpt }) => (excerpt ? [[name, excerpt]] : [])),
    [
      [lastListedName, lastListedName],
      ['2024.12.01租赁合同.txt', '租金每月五千元'],
    ],
  );
  // A file from the web has the same name as a local file with other content. The instruction then
  // means the file that came with the task, and the local one stays unchanged on disk.
  answers['/download'] = () => Buffer.from('新的合同');
  const webFile = { workspace_file_id: `wf_${'a'.repeat(32)}`, file_name: '合同.txt' };
  await sendInstruction('总结合同.txt', { server_file_refs: [webFile] });
  const excerpts = JSON.stringify(
    requestsTo(`/messages?conversation_workspace_id=${CLOUD_WORKSPACE}`).at(-1)!.body,
  );
  assert.match(excerpts, /新的合同/);
  assert.doesNotMatch(excerpts, /与此无关/);
  assert.equal(readFileSync(path.join(root, '合同.txt'), 'utf8'), '与此无关');
  assert.match(await sendInstruction('总结判决书.pdf'), /未在当前工作区找到：判决书\.pdf/);
  // Now there are more than 500 files. The host can no longer be sure that the file is missing, so
  // it lets the cloud answer instead.
  addFiles(150, 500);
  assert.equal(
    await sendInstruction('总结判决书.pdf'),
    '已总结。',
    'a file is not reported as missing if the list of files is incomplete',
  );
});

test('if files of two clients have the same name, only the file that the instruction means is sent', async (t) => {
  const { agent, anna, clock, queueTask, addFile, root, store, scope, answers, requestsTo } = startAgent(t, {
    onTaskClaimedExecute: undefined,
  });
  for (const [folder, text] of [
    ['张三案', '张三欠五万元'],
    ['李四案', '李四欠九万元'],
  ] as const) {
    mkdirSync(path.join(root, folder));
    addFile(`${folder}/借条.txt`, text);
  }
  store.scanWorkspace(scope);
  answers['/messages'] = () => ({ answer: '已总结。', assistant_message_id: 'm1' });
  agent.setIdentity(anna);
  // The folder's name in the instruction decides between the two files. The text of the other
  // client must not be sent along.
  queueTask({ instruction: { text: '总结李四案的借条.txt' } });
  await clock.advance(4_000);
  const messageRequests = requestsTo(`/messages?conversation_workspace_id=${CLOUD_WORKSPACE}`);
  assert.match(JSON.stringify(messageRequests), /李四案／借条\.txt.*李四欠九万元/);
  assert.doesNotMatch(JSON.stringify(messageRequests), /张三欠/);

  // Without a folder the name fits both files. The host asks back instead of guessing, and the
  // number of questions to the cloud stays at 1.
  queueTask({ instruction: { text: '总结借条.txt' } });
  await clock.advance(4_000);
  const answer = String(requestsTo('/complete').at(-1)!.body.assistant_message);
  assert.match(answer, /^未能执行指令：\n有几个同名的文件，请写明是哪一个：\S*张三案／借条\.txt/);
  assert.equal(requestsTo(`/messages?conversation_workspace_id=${CLOUD_WORKSPACE}`).length, 1);
});

test('files that the assistant may not read are not sent to the cloud, and phone numbers are masked', async (t) => {
  // Read by `isReadable` at each call, so the test can change the permission while the agent is
  // running.
  let isReadable = true;
  const { agent, anna, clock, queueTask, addFile, folder, store, scope, answers, requests } = startAgent(t, {
    onTaskClaimedExecute: undefined,
    fileRelease: { isReadable: () => isReadable, mask: (text) => text.replaceAll('13800138000', '[手机号]') },
  });
  const rootPath = path.join(folder, '保密案');
  mkdirSync(rootPath);
  store.createWorkspace({ ownerScope: scope.ownerScope, name: '保密案', rootPath });
  // The phone number is in both the name and the text, because names are sent to the cloud as well
  // and have to be masked too.
  addFile('张三13800138000.txt', '张三电话 13800138000，欠款五万元');
  store.scanWorkspace(scope);
  const [file] = store.listFiles(scope);
  addFile('离婚协议.txt', '');
  store.scanWorkspace(scope);
  agent.setIdentity(anna);
  await clock.advance(0);
  // Attaches the file to the task by its id, so it is a candidate even if the question doesn't
  // name it. Returns just the requests made for this task.
  const requestBodiesFor = async (text: string) => {
    const before = requests.length;
    queueTask({
      instruction: { text },
      required_file_refs: [{ local_file_id: file!.id, purpose: 'read_context' }],
    });
    await clock.advance(4_000);
    return JSON.stringify(requests.slice(before).map(({ body }) => body));
  };
  // With the status 503 the host writes the answer itself. That answer is also sent to the cloud,
  // so the same rules must hold for it.
  for (const isCloudAnswering of [true, false]) {
    answers['/messages'] = () => (isCloudAnswering ? { answer: '好。', assistant_message_id: 'm1' } : 503);
    for (const question of ['总结材料', '当前工作区有哪些文件', '总结判决书.pdf', '生成一份清单']) {
      isReadable = true;
      assert.doesNotMatch(await requestBodiesFor(question), /13800138000|保密案/);
      // Without permission, the names of files must be missing too, not only their text. The name
      // of the user's other workspace may not appear in either case.
      isReadable = false;
      assert.doesNotMatch(await requestBodiesFor(question), /13800138000|保密案|张三|五万元|离婚协议/);
    }
  }
  isReadable = true;
  // The counterpart to the checks above: with permission the text does arrive, masked. Otherwise
  // those checks would also pass if nothing were ever sent.
  assert.match(await requestBodiesFor('总结材料'), /张三电话 \[手机号\]，欠款五万元/);
  isReadable = false;
  answers['/messages'] = () => ({ answer: '好。', assistant_message_id: 'm1' });
  assert.match(await requestBodiesFor('总结材料'), /没有勾选“可读文件”/);
});

// The default is to release nothing. A host that forgets the option must not send texts by
// accident.
test('without the option `fileRelease`, no text of a file is sent to the cloud', async (t) => {
  const { agent, anna, clock, queueTask, addFile, store, scope, requests } = startAgent(t, {
    onTaskClaimedExecute: undefined,
    fileRelease: undefined,
  });
  addFile('合同.txt', '欠款五万元');
  store.scanWorkspace(scope);
  agent.setIdentity(anna);
  queueTask({ instruction: { text: '总结合同.txt' } });
  await clock.advance(4_000);
  const sentText = JSON.stringify(requests.map(({ body }) => body));
  assert.match(sentText, /没有勾选“可读文件”/);
  assert.doesNotMatch(sentText, /五万元/);
});

test('if neither the page nor the cloud can run a task, the host writes a simple answer or document', async (t) => {
  const { agent, anna, clock, queueTask, addFile, store, scope, answers, requestsTo } = startAgent(t, {
    onTaskClaimedExecute: undefined,
  });
  addFile('合同.txt', '违约金');
  store.scanWorkspace(scope);
  // Together with the missing page handler, this leaves the host's own simple answers as the last
  // resort.
  answers['/messages'] = () => 503;
  agent.setIdentity(anna);
  // Covers reading a file, a file that doesn't exist, a list of files and a new document. The size
  // of 9 B comes from three Chinese characters of 3 bytes each.
  const cases: [string, RegExp][] = [
    [
      '阅读合同.txt',
      /^未能执行指令：阅读合同\.txt\n\n读取的本机材料：合同\.txt\n\n【合同\.txt】内容摘录：\n违约金\n\n提示：/,
    ],
    ['阅读判决书.pdf', /^未能执行指令：\n未在当前工作区找到：判决书\.pdf；可用文件：合同\.txt$/],
    [
      '当前工作区有哪些文件',
      /工作区文件共 1 个。\n\n我的文件：\n1\. 合同\.txt（9 B）\n\n你的工作空间：\n1\. .*（当前）$/,
    ],
    [
      '根据合同.txt生成一份清单',
      /^已在本机生成文档并保存到当前工作空间。\n产物：AI产物-.*\.md\n已读取本机材料：合同\.txt\n完整文件/,
    ],
  ];
  for (const [text, expected] of cases) {
    queueTask({ instruction: { text } });
    await clock.advance(4_000);
    assert.match(String(requestsTo('/complete').at(-1)!.body.assistant_message), expected);
  }
  // The last case has saved a document, and its header records the time and the instruction that
  // led to it.
  const [createdFile] = store.listFiles({ ...scope, area: 'output_file' });
  assert.match(
    store.readDocumentById({ ...scope, fileId: createdFile!.id }).content,
    /^# AI产物-.*\n\n- 生成时间：.*\n- 触发指令：根据合同/,
  );
});
