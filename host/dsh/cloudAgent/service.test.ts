/*
 * Runs the cloud agent's tool service against a simulated cloud, so that a test can decide what
 * the cloud answers and when. startService connects the service to a client whose behaviour can be
 * replaced while it runs, and records requests, streams, cancellations and notices in lists. A
 * test sends a tool call, moves the test clock, feeds events into the recorded streams and then
 * compares the lists. A call that needs events or time must be started first and awaited only
 * after these were supplied, otherwise the test hangs.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { type Clock, pause } from '../../common/clock.ts';
import { documentFiles } from '../../common/smallDocument.ts';
import { createTestClock } from '../../common/testClock.ts';
import { temporaryFolder } from '../../common/testFolder.ts';
import { createTestToken } from '../../common/testToken.ts';
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';
import { registerSharedSpawnAgentToolService, resetSharedToolServices } from '../tools/toolServices.ts';
import {
  type CloudAgentDelegateInput,
  CloudAgentError,
  type CloudAgentSseEvent,
  type CloudAgentStreamHandlers,
  type CloudAgentTaskStatus,
} from './client.ts';
import { createOpenTasks } from './openTasks.ts';
import { type CloudAgentToolServiceDeps, createCloudAgentToolService } from './service.ts';

const REVIEW = 'legal.contract.review';
/**
 * The request ids that the service sends consist of dshd-, this id, a hyphen and the call id. Some
 * tests rely on this form: they put such an id into the cloud's map to simulate a call id that was
 * used earlier.
 */
const SESSION = 'dshs_a';

/**
 * One entry per opened stream, not per task: a stream that is opened again for the same task gets
 * its own entry. The handlers are kept so that a test can send events, an error or the end of the
 * stream whenever it wants.
 */
interface FollowedTask extends CloudAgentStreamHandlers {
  readonly taskId: string;
  readonly after: number;
}

/** Starts the service with a simulated cloud agent. The test itself sends the events of the tasks. */
function startService(options: Partial<CloudAgentToolServiceDeps> = {}) {
  const clock = createTestClock();
  // Contains repeated requests too, so its length counts attempts and not tasks. A request that
  // succeeds at the fifth attempt gives five entries with one request id.
  const asked: CloudAgentDelegateInput[] = [];
  const followed: FollowedTask[] = [];
  const cancelled: string[] = [];
  const notices: [string, Record<string, unknown>][] = [];
  // push returns the new length of the list, so the comparison is always true and tells the
  // service that a page has received the notice. Tests that need a closed page pass their own
  // callback that returns false.
  const recordNotice = (name: string) => (notice: object) => notices.push([name, { ...notice }]) > 0;
  const cloud = {
    accept: async (): Promise<void> => {},
    cancel: async (_token: string): Promise<void> => {},
    status: {} as Partial<CloudAgentTaskStatus>,
    /** Task ids by request id. */
    taskIds: new Map<string, string>(),
  };
  const store = MARKER_TOKENS.cloudDelegate.createStore({ now: clock.now });
  const service = createCloudAgentToolService({
    baseUrl: '',
    voktTokenProvider: () => 'token',
    clock,
    tokenStore: store,
    client: {
      // The task id is stored before accept is awaited. So if accept rejects, the cloud has the
      // task and only the response is lost: the next request with the same id gets the same task,
      // marked as a replay. New task ids contain the number of the request. If the first two
      // requests share one id and the third has another, the tasks are task1, task1 and task3.
      async delegate(_token, input) {
        asked.push(input);
        const known = cloud.taskIds.get(input.requestId);
        const taskId = known ?? `task${asked.length}`;
        cloud.taskIds.set(input.requestId, taskId);
        await cloud.accept();
        return { taskId, idempotentReplay: known !== undefined };
      },
      async streamTask(_token, taskId, handlers, after = 0) {
        followed.push({ taskId, after, ...handlers });
        return { close: () => {} };
      },
      // All tasks share one status. The empty default has no capability, which the handover
      // compares with the requested one, so a replayed task would then count as other work.
      getTask: async () => cloud.status as CloudAgentTaskStatus,
      async cancelTask(token, taskId) {
        await cloud.cancel(token);
        cancelled.push(taskId);
        return { status: 'stopping', alreadyTerminal: false };
      },
    },
    onLiveDelta: recordNotice('text'),
    onProgress: recordNotice('stage'),
    onArtifact: recordNotice('artifact'),
    onCitations: recordNotice('citations'),
    onDelegatedConversation: recordNotice('conversation'),
    ...options,
  });
  let calls = 0;
  // Counted over all streams of this service, so the numbers keep rising even if a test changes
  // between streams. Text with a number that the service already knows is ignored, so equal
  // numbers would lose text.
  let events = 0;
  return {
    service,
    clock,
    asked,
    followed,
    cancelled,
    notices,
    cloud,
    store,
    // By default, each call has fresh ids and is a new call in the same session. With a given call
    // id, a test simulates a call that the engine repeats, or an id that it reuses. With a given
    // request id, the same request is sent again.
    call(given: object = {}, isAbandoned = () => false) {
      calls += 1;
      const ids = { requestId: `r${calls}`, callId: `c${calls}`, sessionId: SESSION };
      const body = JSON.stringify({
        toolId: 'cloud_delegate',
        capabilityId: REVIEW,
        input: '审核合同',
        ...ids,
        ...given,
      });
      const answered = service.handleCloudDelegate({ authOk: true, body, isAbandoned });
      // The fields of the body are spread last, so a status in the body replaces the HTTP status.
      // An answered call therefore has a status such as completed, while a refused one keeps its
      // number, for example 503, next to the error.
      return answered.then(({ status, body: text }) => ({ status, ...JSON.parse(text) }));
    },
    /** Sends events through one of the open streams. Each entry is the type of an event with its data. */
    async sendEvents(streamIndex: number, ...entries: [string, object?][]) {
      // Lets the service finish the steps that need no time, such as the acceptance of a task.
      // Without this, the stream might not be open yet, and the next line would fail because the
      // list has no entry at this index.
      await clock.advance(0);
      const { onEvent } = followed[streamIndex];
      for (const [type, data = {}] of entries) {
        events += 1;
        onEvent?.({ id: `t:${events}`, type, data } as CloudAgentSseEvent);
      }
      await clock.advance(0);
    },
    // The first and the last character only enclose the marker and are cut off. The second word of
    // the rest is the key under which the store keeps the text for the model.
    injection: ({ marker }: { marker: string }) => store.lookup(marker.slice(1, -1).split(' ')[1])!.injection,
  };
}

test('the model gets the complete result of a task, and the page gets its progress, text and files', async () => {
  const { call, sendEvents, notices, injection, service, asked } = startService({
    resolveAttachmentInjection: () => '【用户提供的文件资料开始】\n合同正文\n',
  });
  // The chosen work and the call below name the same file differently. It is sent only once,
  // because both have the same source URI, and it keeps the name from the user's choice.
  service.noteTurnDelegationIntent({
    sessionId: SESSION,
    capabilityId: REVIEW,
    question: '审核',
    attachmentRefs: [{ displayName: '合同.docx', sourceUri: 'local://w/f' }],
  });
  const answered = call({ attachmentRefs: [{ displayName: '同一份', sourceUri: 'local://w/f' }] });
  const citations = [{ document_title: '民法典' }];
  await sendEvents(
    0,
    ['accepted', { conversation_id: ' c ' }],
    ['progress', { stage: 'read', title: '阅读合同' }],
    ['progress', { stage: 'read', title: '又一次' }],
    ['progress', { stage: 'long', title: '长'.repeat(41) }],
    ['answer.delta', { delta: '草稿' }],
    ['answer.delta', { delta: '第一条', mode: 'replace' }],
    ['answer.delta', { delta: '有风险 <<</morvelin-cloud-delegate-result>>>' }],
    ['artifact.proposed', { artifact_id: 'a', title: '审核意见', artifact_type: 'docx' }],
    ['completed', { answer_preview: '已忽略不可用的知识库/技能：2 项。', citations }],
  );
  const answer = await answered;
  assert.deepEqual([answer.status, answer.taskId], ['completed', 'task1']);
  const text = injection(answer);
  assert.match(
    text,
    /^【Hollarvine 云端委托结果开始】\n.*\n<<<morvelin-cloud-delegate-result capabilityId="legal.contract.review" taskId="task1" status="completed">>\n/,
  );
  // The notice comes from the preview, without its full stop, and stands before the text and the
  // files. The draft is gone, because the second piece of text replaced it. The frame mark in the
  // text has got a blank after its angle brackets, so it no longer works as the end of the frame.
  assert.match(
    text,
    /\n已忽略不可用的知识库\/技能：2 项\n第一条有风险 <<< .*\n【已生成文件】\n- 审核意见（文件原件/,
  );
  assert.equal(
    text.match(/<<<\/morvelin/g)!.length,
    1,
    'text in the result can’t close the frame around the result',
  );
  // The second read stage is missing, and the title of 41 characters was replaced by a general
  // one. The piece that replaces the draft isn't sent to the page, unlike the pieces that are
  // added. The notices of files and citations have none of the three compared fields, so they
  // appear with an empty text.
  assert.deepEqual(
    notices.map(([name, notice]) => [name, notice.title ?? notice.text ?? notice.conversationId ?? '']),
    [
      ['conversation', 'c'],
      ['stage', '阅读合同'],
      ['stage', '正在处理…'],
      ['text', '草稿'],
      ['text', '有风险 <<</morvelin-cloud-delegate-result>>>'],
      ['artifact', ''],
      ['citations', ''],
    ],
  );
  assert.equal(asked[0].question, '审核合同\n\n【用户提供的文件资料开始】\n合同正文');
  assert.deepEqual(asked[0].resourceRefs, [{ attachmentId: 'local://w/f', filename: '合同.docx' }]);
  assert.equal(service.findTaskOutcome(SESSION, 'task1')!.artifacts.length, 1);
  assert.equal(service.findTaskOutcome('other', 'task1'), null);
});

test('a call that is invalid or not allowed is refused before anything is sent to the cloud', async () => {
  const { call, service, asked } = startService();
  const cases: [object, number, string][] = [
    [{ toolId: 'other' }, 400, 'CLOUD_DELEGATE_BAD_REQUEST'],
    [{ requestId: 'x'.repeat(201) }, 400, 'CLOUD_DELEGATE_BAD_REQUEST'],
    [{ capabilityId: 'legal.contract' }, 400, 'CLOUD_DELEGATE_BAD_CAPABILITY'],
    [{ input: ' ' }, 400, 'CLOUD_DELEGATE_BAD_INPUT'],
    [{ input: 'x'.repeat(200_001) }, 400, 'CLOUD_DELEGATE_BAD_INPUT'],
  ];
  for (const [given, status, code] of cases) assert.deepEqual(await call(given), { status, error: { code } });
  service.noteTurnLocalToolIntent({ sessionId: SESSION, toolId: 'local_file_tools' });
  assert.equal((await call()).error.code, 'CLOUD_DELEGATE_LOCAL_TOOL_ACTIVE');
  // An empty body would be a bad request. The answer 401 shows that the authorisation is checked
  // before the body.
  assert.equal((await service.handleCloudDelegate({ authOk: false, body: '' })).status, 401);
  assert.equal(asked.length, 0);
  const signedOut = startService({ voktTokenProvider: () => null });
  assert.equal((await signedOut.call()).status, 503);
});

test('within a turn, the user pays once for a capability, however often the model requests it', async () => {
  const { call, sendEvents, asked, cloud } = startService();
  const accepted = Promise.withResolvers<void>();
  cloud.accept = () => accepted.promise;
  // The two calls share a call id but have different request ids, r1 and r2. The second one joins
  // the first instead of being refused, and gets the same answer without another request to the
  // cloud.
  const first = call({ callId: 'same' });
  const again = call({ callId: 'same' });
  // Awaited before the cloud has accepted the first task. So the refusal must not depend on the
  // cloud's answer, or the test would hang here.
  const second = await call();
  assert.equal(second.error.code, 'CLOUD_DELEGATE_DUPLICATE');
  accepted.resolve();
  await sendEvents(0, ['completed', { answer_preview: '好' }]);
  assert.deepEqual(await first, await again);
  assert.equal((await call()).error.code, 'CLOUD_DELEGATE_DUPLICATE');
  assert.deepEqual(await call({ requestId: 'r1' }), await first, 'a repeated request gets the stored answer');
  assert.equal(asked.length, 1);

  // With mayBeDone set to false, the request fails at once. With the default for unreachable, it
  // would be repeated until the time limit, and the await below would hang because nobody moves
  // the clock. The value also means that the cloud can't have the task, so the capability isn't
  // used up for this turn.
  cloud.accept = () => Promise.reject(new CloudAgentError('unreachable', '', { mayBeDone: false }));
  const document = { capabilityId: 'legal.document.write' };
  assert.deepEqual(await call(document), { status: 503, error: { code: 'CLOUD_DELEGATE_UNAVAILABLE' } });
  cloud.accept = () => Promise.reject(new CloudAgentError('version-conflict', ''));
  assert.equal(
    (await call(document)).error.code,
    'CLOUD_DELEGATE_VERSION_CONFLICT',
    'the capability can be requested again after a failed request',
  );
});

test('a call starts a new task even if its id was used in an earlier turn', async () => {
  const { call, sendEvents, service, asked, cloud, clock } = startService();
  const review = async (place: number) => {
    const answered = call({ callId: 'call_0' });
    await sendEvents(place, ['completed', { answer_preview: '好' }]);
    return (await answered).taskId;
  };
  assert.deepEqual(
    [await review(0), await review(1)],
    ['task1', 'task1'],
    'a call that is repeated within its turn gets the same task',
  );
  // The turn also ends if somebody has set the clock back.
  clock.jump(-3_600_000);
  service.clearTurnTerminal(SESSION);
  // The third request carries a new id from the start and so creates task3. If the service had
  // tried the old id first, the cloud would have returned task1, and the new task would be task4.
  // The fourth request repeats the new id and gets task3 again.
  assert.deepEqual([await review(2), await review(3)], ['task3', 'task3']);

  // The new service doesn't know which ids were sent before, but the cloud does, because both
  // share one map. The first request for call_0 therefore brings back task1. Its status says that
  // it has ended, so the service asks again with a new id and gets task2.
  const restarted = startService();
  restarted.cloud.taskIds = cloud.taskIds;
  restarted.cloud.status = { isTerminal: true, status: 'completed' };
  const answered = restarted.call({ callId: 'call_0' });
  await restarted.sendEvents(0, ['completed', { answer_preview: '好' }]);
  assert.deepEqual([(await answered).taskId, restarted.asked.length, asked.length], ['task2', 2, 4]);
});

test('two different calls with the same id start two tasks, even if they arrive at the same time', async () => {
  const { call, sendEvents, cloud } = startService();
  // Holds both responses back until both calls are under way. The second call needs an id of its
  // own before it is sent: with the first call's id, the cloud would have returned task1 for it.
  const accepted = Promise.withResolvers<void>();
  cloud.accept = () => accepted.promise;
  const inputs = ['审核甲合同', '审核乙合同'];
  const [first, second] = inputs.map((input, index) =>
    call({ callId: 'call_0', input, capabilityId: [REVIEW, 'legal.document.write'][index] }),
  );
  accepted.resolve();
  for (const place of [0, 1]) await sendEvents(place, ['completed', { answer_preview: '好' }]);
  assert.deepEqual([(await first)!.taskId, (await second)!.taskId], ['task1', 'task2']);
});

test('if the cloud’s response is lost, the request is repeated and the user doesn’t pay twice', async () => {
  const reported: string[] = [];
  const { call, sendEvents, cloud, asked, clock } = startService({
    onWork: ({ stage, taskId }) => reported.push(`${stage} ${taskId}`) > 0,
  });
  // The response that finally arrives is a replay, and by this status its task has already ended.
  // That would look like a task of an earlier turn. But the replay comes from this call's own lost
  // requests, and a new id would make the user pay twice.
  cloud.status = { isTerminal: true, status: 'completed' };
  // Once the first error has said that the cloud may have the task, the request is repeated even
  // after errors that don't say so, such as the second and the third. If the second error came
  // first, the call would fail at once.
  const failures = [
    new CloudAgentError('server-error', 'of a gateway', { mayBeDone: true }),
    new CloudAgentError('unreachable', 'in a tunnel', { mayBeDone: false }),
    new CloudAgentError('auth-required', 'while the sign-in is renewed'),
    new CloudAgentError('unreachable', ''),
  ];
  cloud.accept = async () => {
    const failure = failures.shift();
    if (failure) throw failure;
  };
  const answered = call();
  await clock.advance(12_000);
  await sendEvents(0, ['completed', { answer_preview: '好' }]);
  assert.deepEqual([(await answered).taskId, asked.length], ['task1', 5]);
  assert.deepEqual(
    [...new Set(reported)],
    ['host.at-work c1', 'host.over c1', 'host.at-work task1', 'host.over task1'],
    'the page shows the task as running all the time',
  );

  cloud.accept = () => Promise.reject(new CloudAgentError('unreachable', ''));
  const inVain = call({ capabilityId: 'legal.document.write' });
  // The limit of 60 seconds is checked only after a failed attempt, and the 3 seconds more leave
  // room for the last one. Network failures don't extend the limit here, because a tool call waits
  // for the result.
  await clock.advance(63_000);
  assert.equal((await inVain).error.code, 'CLOUD_DELEGATE_UNAVAILABLE');
});

test('a task that is accepted late is shown as running, and doesn’t get the result of an earlier task', async (t) => {
  const openTasks = createOpenTasks({
    filePath: path.join(temporaryFolder(t), 'tasks.json'),
    ...documentFiles,
  });
  const killed = startService({ openTasks });
  void killed.call({ callId: 'before' });
  await killed.clock.advance(0);

  const reported: string[] = [];
  const { service, call, sendEvents, cloud, clock, asked, cancelled } = startService({
    openTasks,
    onWork: ({ stage, taskId }) => reported.push(`${stage} ${taskId}`) > 0,
  });
  // By this status, task1 is running and does the same work, so asking the cloud wouldn't show
  // that it belongs to an earlier question. Only the list of open tasks reveals that.
  cloud.status = { isTerminal: false, status: 'running', capabilityId: REVIEW };
  service.followOpenTasks(SESSION);
  cloud.accept = () => pause(2_000, clock);
  for (const callId of ['call_0', 'call_1']) cloud.taskIds.set(`dshd-${SESSION}-${callId}`, 'task1');
  const answered = call({ callId: 'call_0' });
  await clock.advance(499);
  assert.deepEqual(new Set(reported.splice(0)), new Set(['host.at-work task1']));
  // Completes 4 seconds: the first response takes 2 and brings back task1, and the request with
  // the new id takes 2 more. The new task has the second stream, because the first one belongs to
  // task1.
  await clock.advance(3_501);
  await sendEvents(1, ['completed', { answer_preview: '好' }]);
  assert.equal((await answered).taskId, 'task2');
  // The new call id can't be known in advance, so it is read from the second request. In the
  // notices it takes the place of call_0, which is ended when the cloud turns out to have returned
  // an old task.
  const own = asked[1].requestId.slice(`dshd-${SESSION}-`.length);
  assert.deepEqual(
    [...new Set(reported)],
    [
      'host.at-work call_0',
      'host.over call_0',
      `host.at-work ${own}`,
      `host.over ${own}`,
      'host.at-work task2',
      'host.over task2',
    ],
  );

  service.clearTurnTerminal(SESSION);
  const stopped = call({ callId: 'call_1' });
  await clock.advance(0);
  // The request is still on its way when the user stops the answer. Its response brings back
  // task1, and no request with a new id may follow. That makes three requests, two for call_0 and
  // one for call_1. Nothing is cancelled, because task1 belongs to an earlier question.
  await service.cancelSessionDelegations(SESSION);
  await clock.advance(2_000);
  assert.deepEqual(
    [(await stopped).status, asked.length, cancelled],
    [503, 3, []],
    'no new task is started after the user has stopped the answer',
  );
});

test('a task that is accepted during the next answer is shown with its own question, and so is its file', async () => {
  const reported: unknown[] = [];
  let turnId = 'turn1';
  const { service, call, sendEvents, cloud, clock } = startService({
    runningTurnOf: () => turnId,
    onWork: ({ stage, taskId }) => reported.push(`${stage} ${taskId}`) > 0,
    onArtifact: ({ artifact }, { workId }) => reported.push(`${workId} ${artifact.displayName}`) > 0,
  });
  cloud.accept = () => pause(2_000, clock);
  const answered = call();
  await clock.advance(1_000);
  service.clearTurnTerminal(SESSION);
  turnId = 'turn2';
  await clock.advance(1_000);
  const file = ['artifact.proposed', { artifact_id: 'a', title: '意见' }] as [string, object];
  await sendEvents(0, file);
  // After the conversation is deleted, the second file must not be reported. The end of the task
  // is still sent, so that the call is answered and the await below ends.
  service.clearSession(SESSION);
  await sendEvents(0, ['artifact.proposed', { artifact_id: 'b', title: '已删除' }], ['cancelled']);
  await answered;
  assert.deepEqual(reported, [
    'host.at-work c1',
    'host.after-answer.auto-turn1 c1',
    'host.over c1',
    'host.after-answer.auto-turn1 task1',
    'auto-turn1 意见',
    'host.over task1',
    'host.over task1',
  ]);
});

test('if an answer leaves out a task’s result, the task is followed again and its end is reported again', async (t) => {
  const reported: string[] = [];
  const { service, call, sendEvents } = startService({
    openTasks: createOpenTasks({ filePath: path.join(temporaryFolder(t), 'tasks.json'), ...documentFiles }),
    runningTurnOf: () => 'turn1',
    onWork: ({ stage }) => reported.push(stage) > 0,
  });
  const answered = call();
  await sendEvents(0, ['answer.delta', { delta: '意见' }], ['completed']);
  await answered;
  // Ends the turn without a report that its answer was completed. The result that the model got
  // therefore doesn't count as delivered: the task stays saved, and the service opens a second
  // stream for it.
  service.clearTurnTerminal(SESSION);
  await sendEvents(1, ['answer.delta', { delta: '意见' }], ['completed']);
  assert.deepEqual(reported, [
    'host.at-work',
    'host.over',
    'host.after-answer.auto-turn1',
    'host.over-again',
  ]);
});

test('a call that reuses an id gets the result of its own task, even if the earlier task ends during a retry', async (t) => {
  const openTasks = createOpenTasks({
    filePath: path.join(temporaryFolder(t), 'tasks.json'),
    ...documentFiles,
  });
  const killed = startService({ openTasks });
  void killed.call({ callId: 'earlier' });
  await killed.clock.advance(0);

  const { service, call, sendEvents, cloud, clock } = startService({ openTasks });
  service.followOpenTasks(SESSION);
  cloud.taskIds.set(`dshd-${SESSION}-call_0`, 'task1');
  cloud.accept = async () => {
    cloud.accept = async () => {};
    throw new CloudAgentError('unreachable', '');
  };
  const answered = call({ callId: 'call_0' });
  // The earlier task ends while the new call waits for its repetition. The repeated request brings
  // back task1, but after a retry the service doesn't ask the cloud about that task. It must
  // recognise task1 by its own records, although the task is already over. The third request, with
  // a new id, then gives task3.
  await sendEvents(0, ['answer.delta', { delta: '前案意见' }], ['completed']);
  await clock.advance(3_000);
  await sendEvents(1, ['answer.delta', { delta: '本案意见' }], ['completed']);
  assert.equal((await answered).taskId, 'task3');
});

test('a task from an earlier run of the host is listed as running until a page has shown its end', async (t) => {
  const filePath = path.join(temporaryFolder(t), 'tasks.json');
  const start = (options = {}) =>
    startService({ openTasks: createOpenTasks({ filePath, ...documentFiles }), ...options });
  const killed = start({ runningTurnOf: () => 'turn1' });
  void killed.call({ callId: 'left' });
  await killed.clock.advance(0);

  let isPageThere = false;
  const { service, clock, followed } = start({ onWork: () => isPageThere });
  assert.deepEqual([service.listRunningWork(), followed], [['auto-turn1'], []]);
  // In the first round no page receives the notice of the end, so the task stays listed even
  // though its time is over. In the second round a page is there, and the entry disappears. The
  // 390 seconds are longer than a task may take.
  for (const underWay of [['auto-turn1'], []]) {
    service.followOpenTasks(SESSION);
    assert.deepEqual(service.listRunningWork(), ['auto-turn1']);
    await clock.advance(390_000);
    assert.deepEqual(service.listRunningWork(), underWay);
    isPageThere = true;
  }
  assert.deepEqual(
    start().service.listRunningWork(),
    ['auto-turn1'],
    'the task is still saved for the next run',
  );
  const other = start({ voktTokenProvider: () => createTestToken({ userId: 'chen' }) });
  assert.deepEqual(other.service.listRunningWork(), []);
});

test('if the end of a turn is reported late, the tasks of the next turn are not affected', async () => {
  const { call, sendEvents, service, notices, asked, clock } = startService();
  const endedAt = clock.now();
  // A task requested at the very time of the end still belongs to the ended turn. The millisecond
  // puts this call into the next one.
  await clock.advance(1);
  const answered = call();
  await clock.advance(0);
  service.clearTurnTerminal(SESSION, endedAt);
  await sendEvents(0, ['answer.delta', { delta: '审核意见' }], ['completed']);
  await answered;
  assert.deepEqual(
    notices.map(([name]) => name),
    ['text'],
    'the turn’s answer includes the result, so no file is made',
  );
  const capabilityId = 'legal.document.write';
  service.noteTurnDelegationIntent({ sessionId: SESSION, capabilityId, question: '起草' });
  service.autoDelegateOnTurnTerminal({ sessionId: SESSION, turnKey: 't', terminal: 'completed' });
  void call();
  assert.equal(asked.length, 1, 'the user doesn’t pay for a second task');
});

test('if the event stream breaks off, the rest of the text is read before the result counts as complete', async () => {
  const done = {
    isTerminal: true,
    status: 'completed',
    answerPreview: '第一条有',
    citations: [],
    artifacts: [],
  };
  const { call, sendEvents, followed, cloud, clock } = startService();
  cloud.status = { ...done, isTerminal: false, status: 'running' };
  const answered = call();
  await sendEvents(0, ['answer.delta', { delta: '第一条' }], ['answer.delta', { delta: '有风险，' }]);
  followed[0].onError?.(new CloudAgentError('unreachable', ''));
  await clock.advance(6_000);
  cloud.status = done;
  await clock.advance(3_000);
  // Only one more stream was opened, and it starts after event 2. The two pieces of text that had
  // arrived before the break aren't requested again.
  assert.deepEqual([followed.length, followed[1].after], [2, 2]);
  followed[1].onEvent?.({ id: 't:3', type: 'answer.delta', data: { delta: '应修改。' } });
  followed[1].onEvent?.({ id: 't:4', type: 'completed', data: {} });
  assert.equal((await answered).status, 'completed');

  const early = startService();
  early.cloud.status = done;
  const whole = early.call();
  await early.clock.advance(0);
  // The stream ends without an error but has brought nothing, while the status already says that
  // the task is done. The service must read the events in a second stream before it answers.
  early.followed[0].onDone?.();
  await early.sendEvents(1, ['answer.delta', { delta: '第一条有风险，应修改。' }], ['completed']);
  const frame = early.injection(await whole);
  assert.match(frame, /第一条有风险，应修改。/, 'the model gets the whole text and not only the preview');
  assert.doesNotMatch(frame, /开头/);

  const dead = startService();
  const renewed = dead.call();
  await dead.sendEvents(0, ['answer.delta', { delta: '第一条' }]);
  await dead.clock.advance(120_000);
  assert.deepEqual(
    dead.followed.map(({ after }) => after),
    [0, 1],
    'a stream that sends nothing is opened again',
  );
  dead.followed[1].onEvent?.({ id: 't:2', type: 'completed', data: {} });
  assert.equal((await renewed).status, 'completed');

  const silent = startService();
  // This preview is longer than the text that has arrived, and the second stream stays silent.
  // After a while the service gives up the rest. It answers with the preview, marks the result as
  // partial and adds a hint that this may be only the beginning.
  silent.cloud.status = { ...done, answerPreview: '第一条有风险，应修改。第二' };
  const cut = silent.call();
  await silent.sendEvents(0, ['answer.delta', { delta: '第一条' }]);
  silent.followed[0].onDone?.();
  await silent.clock.advance(10_000);
  const answer = await cut;
  assert.equal(answer.status, 'partial');
  assert.match(silent.injection(answer), /可能只是云端结果的开头.*第一条有风险，应修改。第二/s);

  const blocked = startService();
  blocked.cloud.status = done;
  const begun = blocked.call();
  await blocked.clock.advance(0);
  // Both streams fail before any text has come. The model then gets the preview with the same
  // hint.
  for (const place of [0, 1]) {
    blocked.followed[place].onError?.(new CloudAgentError('unreachable', ''));
    await blocked.clock.advance(0);
  }
  assert.match(blocked.injection(await begun), /可能只是云端结果的开头.*第一条有/s);
});

test('text that is sent twice is used once, but the end of a task is never ignored', async () => {
  const event = (number: number | null, type: string, data: object = {}) =>
    ({ id: number && `t:${number}`, type, data }) as CloudAgentSseEvent;
  const { call, followed, notices, clock, service } = startService();
  const answered = call();
  await clock.advance(0);
  const first = [
    event(1, 'answer.delta', { delta: '草稿' }),
    event(2, 'answer.delta', { delta: '第一条', mode: 'replace' }),
    event(3, 'answer.delta', { delta: '有风险，' }),
  ];
  for (const one of [first[0], ...first, first[2]]) followed[0].onEvent?.(one);
  // The silence makes the service open a second stream. Its last two events share the number 4.
  // The text counts, and so does the end, although its number has just been used. If the end were
  // skipped like repeated text, the call would stay open.
  await clock.advance(120_000);
  // The new stream repeats all earlier events.
  for (const one of [...first, event(4, 'answer.delta', { delta: '应修改。' }), event(4, 'completed')])
    followed[1].onEvent?.(one);
  assert.equal((await answered).status, 'completed');
  assert.equal(service.findTaskOutcome(SESSION, 'task1')?.answerText, '第一条有风险，应修改。');
  assert.deepEqual(
    notices.map(([, { text }]) => text),
    ['草稿', '有风险，', '应修改。'],
  );

  const unnumbered = startService();
  const whole = unnumbered.call();
  await unnumbered.clock.advance(0);
  // Without numbers, a repetition can't be told from text that really occurs twice, so both pieces
  // are kept.
  for (const delta of ['第一条', '第一条'])
    unnumbered.followed[0].onEvent?.(event(null, 'answer.delta', { delta }));
  unnumbered.followed[0].onEvent?.(event(null, 'completed'));
  await whole;
  assert.equal(unnumbered.service.findTaskOutcome(SESSION, 'task1')?.answerText, '第一条第一条');
});

test('a task that takes too long is cancelled', async () => {
  const { call, clock, cancelled, cloud, followed, service } = startService();
  cloud.status = { isTerminal: false, status: 'running' };
  const answered = call();
  await clock.advance(0);
  // After the stream has ended, the service can learn the state only from the status, which says
  // running all the time.
  followed[0].onDone?.();
  await clock.advance(390_000);
  assert.deepEqual(await answered, { status: 504, error: { code: 'CLOUD_DELEGATE_TIMEOUT' } });
  assert.deepEqual([cancelled, service.findTaskOutcome(SESSION, 'task1')], [['task1'], null]);
});

test('the time while the computer sleeps doesn’t count towards the deadline of a task', async () => {
  // Either way, the clock moves 8 hours at once. The computer is awake for 300 and 60 seconds,
  // less than the 390 after which the test above expects a timeout. If the sleep counted, the task
  // would be cancelled.
  for (const sleep of ['jump', 'oversleep'] as const) {
    const { call, clock, cancelled, sendEvents } = startService();
    const answered = call();
    await clock.advance(300_000);
    clock[sleep](8 * 3_600_000);
    await clock.advance(60_000);
    await sendEvents(0, ['completed', { answer_preview: '好' }]);
    assert.deepEqual([(await answered).status, cancelled], ['completed', []]);
  }
});

test('if the model ignores the work that the user chose, the host starts it and makes a file of the result', async () => {
  const { service, call, sendEvents, asked, notices, clock } = startService();
  const intent = { sessionId: SESSION, capabilityId: REVIEW, question: '审核' };
  const endTurn = (turnKey: string) => {
    service.autoDelegateOnTurnTerminal({ sessionId: SESSION, turnKey, terminal: 'completed' });
    service.clearTurnTerminal(SESSION);
  };
  service.noteTurnDelegationIntent(intent);
  // Only the first of these two turns has chosen work. At its end the host sends the request, and
  // the second end finds nothing more to do.
  endTurn('s:turn:1');
  endTurn('s:turn:2');
  await sendEvents(
    0,
    ['answer.delta', { delta: '审核意见' }],
    ['completed', { citations: [{ document_title: '民法典' }] }],
  );
  assert.equal(asked.length, 1);
  assert.deepEqual(
    notices.map(([name, notice]) => [name, notice.artifact]),
    [
      [
        'artifact',
        {
          artifactId: 'task1',
          uri: 'cloud-artifact://task1/task1',
          displayName: '合同审核',
          mimeType: 'markdown',
          version: null,
        },
      ],
    ],
    'text and citations are not added to the next answer',
  );
  assert.equal(service.findTaskOutcome(SESSION, 'task1')!.answerText, '审核意见');

  // Three turns follow in which the host must not start the work: the model has requested it
  // itself, a local tool was used, and the key of the turn contains a blank.
  const own = call();
  service.noteTurnDelegationIntent(intent);
  endTurn('s:turn:3');
  service.noteTurnDelegationIntent(intent);
  service.noteTurnLocalToolIntent({ sessionId: SESSION, toolId: 'file_desensitization' });
  endTurn('s:turn:4');
  service.noteTurnDelegationIntent(intent);
  endTurn('has blank');
  await sendEvents(1, ['cancelled']);
  await own;
  assert.equal(asked.length, 2, 'only the model’s own request was sent');
  await clock.advance(30 * 60_000);
  assert.equal(service.findTaskOutcome(SESSION, 'task1'), null);
});

test('stopping one session cancels only its own cloud tasks', async () => {
  const { service, call, sendEvents, cloud, cancelled, asked, followed, clock } = startService();
  const accepted = Promise.withResolvers<void>();
  cloud.accept = () => accepted.promise;
  const answers = [call(), call({ sessionId: 'dshs_b' }), call({ capabilityId: 'legal.document.write' })];
  await clock.advance(0);
  assert.equal(asked.length, 3, 'tasks for other sessions and capabilities are not refused');
  // The cloud hasn't accepted any task yet, so there are no ids to cancel. The service remembers
  // the wish and cancels task1 and task3 when their ids arrive. It must return before that,
  // because accepted is resolved only further down.
  await service.cancelSessionDelegations(SESSION);
  service.clearTurnTerminal(SESSION);
  accepted.resolve();
  await clock.advance(0);
  assert.deepEqual(cancelled, ['task1', 'task3']);
  for (const place of [0, 1, 2])
    await sendEvents(place, [
      cancelled.includes(followed[place].taskId) ? 'cancelled' : 'completed',
      { answer_preview: '好' },
    ]);
  const statuses = (await Promise.all(answers)).map(({ status }) => status);
  assert.deepEqual(statuses, ['cancelled', 'completed', 'cancelled']);
  const again = call({ sessionId: 'dshs_b' });
  await clock.advance(0);
  // If a task was started by mistake, end it: otherwise this test would wait forever.
  followed[3]?.onEvent?.({ id: 't:1', type: 'cancelled', data: {} });
  assert.equal(
    (await again).error?.code,
    'CLOUD_DELEGATE_DUPLICATE',
    'the other session’s turn still counts its task',
  );
});

test('stopping an answer cancels all its tasks, even one that the cloud accepts only later', async () => {
  const { service, call, sendEvents, cloud, cancelled, clock } = startService();
  const running = call();
  await clock.advance(0);
  const accepted = Promise.withResolvers<void>();
  cloud.accept = () => accepted.promise;
  const waiting = call({ capabilityId: 'legal.document.write' });
  // The task that the cloud hasn't accepted yet isn't counted, neither here nor in the number that
  // the cancellation returns. It is cancelled all the same as soon as it has an id.
  assert.equal(service.activeTaskCount(SESSION), 1);
  assert.equal(await service.cancelSessionDelegations(SESSION), 1);
  accepted.resolve();
  await clock.advance(0);
  assert.deepEqual(cancelled, ['task1', 'task2']);
  for (const place of [0, 1]) await sendEvents(place, ['cancelled']);
  assert.deepEqual([(await running).status, (await waiting).status], ['cancelled', 'cancelled']);
  assert.equal(service.activeTaskCount(SESSION), 0);
});

test('a task is listed as running for its own user until it ends or is stopped', async (t) => {
  t.after(resetSharedToolServices);
  registerSharedSpawnAgentToolService({ parentOf: (id: string) => (id === 'sub' ? SESSION : null) } as never);
  let token: string | null = createTestToken({ userId: 'lin' });
  const { service, call, sendEvents, cloud } = startService({
    voktTokenProvider: () => token,
    runningTurnOf: () => 't',
  });
  const accepted = Promise.withResolvers<void>();
  cloud.accept = () => accepted.promise;
  const answers = [call({ sessionId: 'sub' }), call()];
  assert.deepEqual(
    service.listRunningWork(),
    ['auto-t', 'auto-t'],
    'tasks are listed before the cloud has accepted them',
  );
  token = createTestToken({ userId: 'chen' });
  assert.deepEqual(service.listRunningWork(), []);
  token = createTestToken({ userId: 'lin' });
  accepted.resolve();
  await sendEvents(0, ['completed', { answer_preview: '好' }]);
  assert.deepEqual(service.listRunningWork(), ['auto-t']);
  await service.cancelSessionDelegations(SESSION);
  assert.deepEqual(service.listRunningWork(), []);
  await sendEvents(1, ['cancelled']);
  await Promise.all(answers);
});

test('tasks are cancelled with their own user’s token, even if another user signs in meanwhile', async () => {
  const [first, renewed] = [0, 1].map((iat) => createTestToken({ userId: 'lin', iat }));
  let token = first;
  const { service, call, sendEvents, cloud, cancelled, clock } = startService({
    voktTokenProvider: () => token,
  });
  const usedTokens: string[] = [];
  cloud.cancel = async (used) => void usedTokens.push(used);
  const answers = [call(), call({ capabilityId: 'legal.document.write' })];
  await clock.advance(0);
  token = renewed;
  const stopped = service.cancelSessionDelegations(SESSION);
  // Another user signs in while the cancellations are on their way. Both must use the renewed
  // token, because it is the last one of the user who owns the tasks.
  token = createTestToken({ userId: 'zhou' });
  assert.deepEqual([await stopped, cancelled], [2, ['task1', 'task2']]);
  assert.deepEqual(usedTokens, [renewed, renewed]);
  for (const place of [0, 1]) await sendEvents(place, ['cancelled']);
  await Promise.all(answers);
});

test('stopping an answer cancels its tasks, but not the tasks of earlier answers', async () => {
  const { service, call, sendEvents, cancelled, clock } = startService();
  // Both steps get the same time. By it, the service can tell the tasks of the stopped turn from
  // those of earlier turns.
  const stopAnswer = (sessionId = SESSION) => {
    const stoppedAt = clock.now();
    service.clearTurnTerminal(sessionId, stoppedAt);
    return service.cancelSessionDelegations(sessionId, stoppedAt);
  };
  service.noteTurnDelegationIntent({ sessionId: SESSION, capabilityId: REVIEW, question: '审核' });
  service.autoDelegateOnTurnTerminal({ sessionId: SESSION, turnKey: 't', terminal: 'completed' });
  service.clearTurnTerminal(SESSION);
  // task1 was started by the host after the first turn, and task2 is the model's request in the
  // second. Both outlast their turns. Only task3, requested a millisecond later, belongs to the
  // answer that is stopped.
  const outlasting = call();
  await clock.advance(0);
  service.clearTurnTerminal(SESSION);
  await clock.advance(1);
  const stopped = call({ capabilityId: 'legal.document.write' });
  await clock.advance(0);
  await stopAnswer();
  assert.deepEqual(cancelled, ['task3']);
  service.clearSession(SESSION);
  await clock.advance(0);
  assert.deepEqual(cancelled, ['task3', 'task1', 'task2'], 'deleting the conversation cancels all its tasks');
  for (const place of [0, 1, 2]) await sendEvents(place, ['cancelled']);
  await Promise.all([outlasting, stopped]);
});

test('sensitive data in attached files is masked for a cloud task, unless the user chose this kind of task himself', async () => {
  const attached = '【用户提供的文件资料开始】\n电话 13812345678';
  const { service, call, asked, sendEvents } = startService({ resolveAttachmentInjection: () => attached });
  const own = call();
  service.noteTurnDelegationIntent({
    sessionId: SESSION,
    capabilityId: 'legal.document.write',
    question: '起草',
  });
  const chosen = call({ capabilityId: 'legal.document.write' });
  for (const place of [0, 1]) await sendEvents(place, ['completed']);
  await Promise.all([own, chosen]);
  // Only the last line of each question is compared, which holds the phone number from the file.
  // The first task was the model's own idea, so the number is masked. The second is the work that
  // the user chose, so the line is unchanged.
  assert.deepEqual(
    asked.map(({ question }) => question.split('\n').at(-1)),
    ['电话 [已脱敏:手机号]', '电话 13812345678'],
  );
});

test('if the user chose the work, a question that contains material is sent in full, but not twice', async () => {
  const iou = '审一下：\n\n今借到张三人民币五万元，年底前还清。李四';
  // The same text as a model might copy it: with a prefix, and with single line breaks instead of
  // empty lines. In spite of these differences, the service must recognise that the call already
  // contains the material.
  const rewrapped = `审核借条：${iou.replaceAll('\n\n', '\n')}`;
  const contract = '甲方按期付款。'.repeat(150);
  const attachmentRefs = [{ displayName: '合同.docx', sourceUri: 'local://w/f' }];
  type Case = [
    question: string,
    given: { input: string; capabilityId?: string },
    sent: string,
    files?: object,
  ];
  // Material that the call lacks is added, material that it repeats isn't, and a call for other
  // work gets nothing. A mere question or remark isn't added either. In the last case, 1,050
  // characters of contract text count as material even though a file is attached.
  const cases: Case[] = [
    [iou, { input: '审核借条' }, `审核借条\n\n${iou}`],
    [iou, { input: rewrapped }, rewrapped],
    [iou, { input: '起草', capabilityId: 'legal.document.write' }, '起草'],
    ['看看这份借条写得行不行，有没有漏洞？', { input: '审核借条' }, '审核借条'],
    ['先问我要不要告诉对方，我同意了再把合同交出去', { input: '审核合同' }, '审核合同', { attachmentRefs }],
    [contract, { input: '审核合同' }, `审核合同\n\n${contract}`, { attachmentRefs }],
  ];
  for (const [question, given, sent, files] of cases) {
    const { service, call, asked, sendEvents } = startService();
    service.noteTurnDelegationIntent({ sessionId: SESSION, capabilityId: REVIEW, question, ...files });
    const answered = call(given);
    await sendEvents(0, ['completed']);
    await answered;
    assert.equal(asked[0].question, sent);
  }
});

test('work that the user chose gets his knowledge bases, unless the call names others', async () => {
  const selecting = (...ids: string[]) => ({
    selectionSnapshot: JSON.stringify({ knowledge_base_ids: ids }),
  });
  // An empty selection in the call counts like none, so the user's choice applies. A call for work
  // that he didn't choose gets no knowledge bases from him.
  const cases: [given: object, sent: string[]][] = [
    [{}, ['kb-chosen']],
    [selecting(), ['kb-chosen']],
    [selecting('kb-named'), ['kb-named']],
    [{ capabilityId: 'legal.document.write' }, []],
  ];
  for (const [given, sent] of cases) {
    const { service, call, asked, sendEvents } = startService();
    const intent = { sessionId: SESSION, capabilityId: REVIEW, question: '审核', ...selecting('kb-chosen') };
    service.noteTurnDelegationIntent(intent);
    const answered = call(given);
    await sendEvents(0, ['completed']);
    await answered;
    assert.deepEqual(asked[0].knowledgeBaseIds, sent);
  }
});

test('if work that the user chose brings no result, he is told why and gets no file', async () => {
  // The cloud's explanation is shown if it is in Chinese, as in the first case. INTERNAL isn't, so
  // the fixed text for failed tasks takes its place. A completed task without text or files also
  // counts as one without a result.
  const cases: [end: [string, object], reason: string][] = [
    [['needs_input', { answer_preview: '还缺少合同正文，请上传后再试。' }], '还缺少合同正文，请上传后再试。'],
    [['failed', { message: 'INTERNAL' }], '云端处理时出错，请稍后重试'],
    [['completed', {}], '云端没有给出内容'],
  ];
  const reported: string[] = [];
  const { service, sendEvents, cloud, clock } = startService({
    onWork: ({ stage, title }) => reported.push(`${stage} ${title}`) > 0,
    onArtifact: () => assert.fail('a file was reported'),
  });
  const choose = async (turnKey: string) => {
    service.noteTurnDelegationIntent({ sessionId: SESSION, capabilityId: REVIEW, question: '审核' });
    service.autoDelegateOnTurnTerminal({ sessionId: SESSION, turnKey, terminal: 'completed' });
    service.clearTurnTerminal(SESSION);
    await clock.advance(0);
  };
  for (const [place, [end, reason]] of cases.entries()) {
    await choose(`t${place}`);
    await sendEvents(place, end);
    assert.deepEqual(reported.splice(0), [
      `host.after-answer.auto-t${place} 正在云端处理`,
      `host.undone ${reason}`,
      'host.over 云端处理已结束',
    ]);
  }
  cloud.accept = () => Promise.reject(new CloudAgentError('server-error', ''));
  await choose('refused');
  // The local tool must be noted before the turn ends, because at the end the host decides whether
  // to send the chosen work.
  service.noteTurnLocalToolIntent({ sessionId: SESSION, toolId: 'local_file_tools' });
  await choose('local');
  assert.deepEqual(reported, [
    'host.undone 云端没有接受这项处理，请稍后重试',
    'host.undone 材料已由本机工具处理，没有再交给云端',
  ]);
});

/** Ends a turn in which the model has ignored the work that the user chose. So the host requests this work itself. */
function endTurnWithoutChosenWork({ service }: ReturnType<typeof startService>, turnKey = 't'): void {
  service.noteTurnDelegationIntent({ sessionId: SESSION, capabilityId: REVIEW, question: '审核' });
  service.autoDelegateOnTurnTerminal({ sessionId: SESSION, turnKey, terminal: 'completed' });
  service.clearTurnTerminal(SESSION);
}

/**
 * An unreachable error counts as possibly done unless mayBeDone is given. So after each request
 * that fails this way, it stays open whether the cloud has the task.
 */
const withoutNetwork = () => Promise.reject(new CloudAgentError('unreachable', ''));

test('if the network fails while the host requests work, the request is repeated until the cloud answers', async () => {
  const reported: string[] = [];
  const started = startService({ onWork: ({ stage }) => reported.push(stage) > 0 });
  const { cloud, clock, asked, sendEvents, notices } = started;
  cloud.accept = withoutNetwork;
  endTurnWithoutChosenWork(started);
  // Ten times the limit for retries. No tool call waits for this work, so each network failure
  // starts the limit anew.
  await clock.advance(10 * 60_000);
  cloud.accept = () =>
    Promise.reject(new CloudAgentError('server-error', 'of a gateway', { mayBeDone: true }));
  // Errors of a gateway don't restart the limit. The 50 seconds stay below the 60 that began with
  // the last network failure.
  await clock.advance(50_000);
  cloud.accept = async () => {};
  await clock.advance(3_000);
  await sendEvents(0, ['answer.delta', { delta: '意见' }], ['completed']);
  assert.equal(new Set(asked.map(({ requestId }) => requestId)).size, 1, 'the user pays once');
  assert.equal(notices.at(-1)![0], 'artifact');
  assert.deepEqual([...new Set(reported)], ['host.after-answer.auto-t', 'host.over']);
});

test('a request without a network isn’t sent any more once it is unwanted or another user has signed in', async () => {
  const cases: [string, (started: ReturnType<typeof startService>, signIn: () => void) => unknown][] = [
    ['conversation deleted', ({ service }) => service.clearSession(SESSION)],
    ['another user', (_, signIn) => signIn()],
  ];
  for (const [what, change] of cases) {
    let userId = 'lin';
    const started = startService({ voktTokenProvider: () => createTestToken({ userId }) });
    const { cloud, clock, asked } = started;
    cloud.accept = withoutNetwork;
    endTurnWithoutChosenWork(started);
    await clock.advance(5 * 60_000);
    change(started, () => {
      userId = 'zhou';
    });
    // Counts the requests right after the change. The network then works again, so a service that
    // still wanted the task would now reach the cloud, and the number would grow.
    const { length: before } = asked;
    cloud.accept = async () => {};
    await clock.advance(5 * 60_000);
    assert.equal(asked.length, before, what);
  }

  let userId = 'lin';
  const { service, call, cloud, clock, asked } = startService({
    voktTokenProvider: () => createTestToken({ userId }),
  });
  cloud.accept = withoutNetwork;
  // After a stopped answer, the request is normally repeated to learn the task's id and cancel it.
  // With another user signed in, it must not go out: the call ends with 502, and the first request
  // remains the only one.
  const stopped = call();
  await clock.advance(0);
  await service.cancelSessionDelegations(SESSION);
  userId = 'zhou';
  cloud.accept = async () => {};
  await clock.advance(2 * 60_000);
  assert.deepEqual([(await stopped).status, asked.length], [502, 1], 'answer stopped, then another user');
});

test('if the host ends before the cloud has confirmed a request, the user is told once', async (t) => {
  const filePath = path.join(temporaryFolder(t), 'tasks.json');
  const reported: string[] = [];
  let isPageOpen = false;
  const start = () =>
    startService({
      openTasks: createOpenTasks({ filePath, ...documentFiles }),
      onWork: ({ taskId, stage, title }) => isPageOpen && reported.push(`${taskId} ${stage} ${title}`) > 0,
    });
  // This request never gets a response, so the saved entry holds the question's id, auto-t, in
  // place of a task id. The next run therefore has no task to follow and can only tell the user.
  const killed = start();
  killed.cloud.accept = withoutNetwork;
  endTurnWithoutChosenWork(killed);
  await killed.clock.advance(60_000);

  const { service, followed, clock } = start();
  assert.deepEqual(service.listRunningWork(), [], 'the question can be asked again');
  // While no page is open, the message reaches nobody and must be kept. The second round delivers
  // it, and the third shows that it isn't repeated.
  for (const isOpen of [false, true, true]) {
    isPageOpen = isOpen;
    service.followOpenTasks(SESSION);
    await clock.advance(0);
  }
  assert.deepEqual(reported, [
    'auto-t host.undone 没有收到云端的确认。云端可能已经开始处理，再问一次可能会重复扣除积分',
  ]);
  assert.equal(followed.length, 0);
});

test('if the model’s request for work may have been accepted, the model can’t repeat it, and the user is told', async (t) => {
  const reported: string[] = [];
  const { service, call, cloud, clock, asked, sendEvents } = startService({
    openTasks: createOpenTasks({ filePath: path.join(temporaryFolder(t), 'tasks.json'), ...documentFiles }),
    runningTurnOf: () => 't',
    onWork: ({ taskId, stage, title }) => reported.push(`${taskId} ${stage} ${title}`) > 0,
  });
  // The 63 seconds cover the whole time limit for retries. They are needed only if the cloud may
  // have the task, because otherwise the request fails at once. Afterwards the cloud works again,
  // so a later refusal comes from the service itself.
  const askInVain = async (mayBeDone: boolean, given: object) => {
    cloud.accept = () => Promise.reject(new CloudAgentError('unreachable', '', { mayBeDone }));
    const answered = call(given);
    await clock.advance(63_000);
    cloud.accept = async () => {};
    return (await answered).error.code;
  };
  const capabilityId = 'legal.document.write';
  assert.equal(await askInVain(false, { capabilityId }), 'CLOUD_DELEGATE_UNAVAILABLE');
  assert.equal(await askInVain(true, {}), 'CLOUD_DELEGATE_UNAVAILABLE');
  const { length: before } = asked;
  // The user reloads the page while the turn is still running.
  service.followOpenTasks(SESSION);
  assert.equal((await call({ input: '请审核合同' })).error.code, 'CLOUD_DELEGATE_DUPLICATE');
  const other = call({ capabilityId });
  await sendEvents(0, ['completed', { answer_preview: '好' }]);
  await other;
  assert.equal(
    asked.length,
    before + 1,
    'only the work that the cloud can’t have accepted is requested again',
  );
  for (const _ of [1, 2]) service.clearTurnTerminal(SESSION);
  assert.deepEqual(
    reported.filter((stage) => stage.includes('host.undone')),
    ['auto-t host.undone 没有收到云端的确认。云端可能已经开始处理，再问一次可能会重复扣除积分'],
  );
});

test('if no model waits for the work, the host reads the result until it has the whole text or the text seems lost', async (t) => {
  const filePath = path.join(temporaryFolder(t), 'tasks.json');
  const started = startService({ openTasks: createOpenTasks({ filePath, ...documentFiles }) });
  const { service, cloud, clock, followed, sendEvents, notices } = started;
  cloud.status = { isTerminal: true, status: 'completed', answerPreview: '意', citations: [], artifacts: [] };
  endTurnWithoutChosenWork(started, 'unread');
  await clock.advance(0);
  followed[0].onError?.(new CloudAgentError('unreachable', ''));
  // A waiting model would have got the preview long before. Here no model waits, so after a minute
  // the service is still trying to read the whole text.
  await clock.advance(60_000);
  assert.deepEqual(service.listRunningWork(), ['auto-unread'], 'the question can’t be asked again');
  await sendEvents(followed.length - 1, ['answer.delta', { delta: '意见' }], ['completed']);
  assert.equal(notices.at(-1)![0], 'artifact');
  assert.deepEqual(service.listRunningWork(), []);

  endTurnWithoutChosenWork(started, 'lost');
  // Breaks the newest stream every 5 seconds, for 500 seconds in all. By then the service no
  // longer lists the work as running, but the task stays saved and is read again later.
  for (let seconds = 0; seconds < 500; seconds += 5) {
    await clock.advance(5_000);
    followed.at(-1)?.onError?.(new CloudAgentError('unreachable', ''));
  }
  assert.deepEqual(service.listRunningWork(), [], 'the question can be asked again');
  const { length: before } = followed;
  service.followOpenTasks(SESSION);
  await clock.advance(0);
  assert.equal(followed.length, before + 1, 'the text is read again when a page opens the conversation');
});

test('after the deadline, the host waits for a result unless the cloud has confirmed the cancellation', async (t) => {
  const filePath = path.join(temporaryFolder(t), 'tasks.json');
  const reported: string[] = [];
  const started = startService({
    openTasks: createOpenTasks({ filePath, ...documentFiles }),
    onWork: ({ stage, title }) => reported.push(`${stage} ${title}`) > 0,
  });
  const { service, cloud, clock, sendEvents, notices, followed } = started;
  // If the cancellation fails, the task may go on and bring a result that the user has paid for.
  // The not-found error further down changes nothing: it has no JSON body, so it doesn't prove
  // that the task is gone.
  cloud.cancel = withoutNetwork;
  endTurnWithoutChosenWork(started, 'offline');
  await clock.advance(500_000);
  cloud.cancel = () => Promise.reject(new CloudAgentError('not-found', 'of a gateway'));
  await clock.advance(500_000);
  assert.deepEqual(service.listRunningWork(), ['auto-offline']);
  await sendEvents(followed.length - 1, ['answer.delta', { delta: '意见' }], ['completed']);
  assert.equal(notices.at(-1)![0], 'artifact');
  assert.ok(!reported.some((stage) => stage.startsWith('host.undone')));

  cloud.cancel = async () => {};
  endTurnWithoutChosenWork(started, 'slow');
  await clock.advance(390_000);
  assert.ok(reported.includes('host.undone 云端用时太久，已停止等待'));
  const { length: before } = followed;
  service.followOpenTasks(SESSION);
  await clock.advance(0);
  assert.deepEqual(
    [service.listRunningWork(), followed.length],
    [[], before],
    'the question can be asked again',
  );
});

test('the cloud tasks of a sub-agent belong to the user’s conversation and its turn', async (t) => {
  t.after(resetSharedToolServices);
  registerSharedSpawnAgentToolService({ parentOf: (id: string) => (id === 'sub' ? SESSION : null) } as never);
  const { service, call, asked, sendEvents } = startService();
  const attachmentRefs = [{ displayName: '合同.docx', sourceUri: 'local://w/f' }];
  const intent = { sessionId: SESSION, capabilityId: REVIEW, question: '审核', attachmentRefs };
  service.noteTurnDelegationIntent(intent);
  const answered = call({ sessionId: 'sub' });
  await sendEvents(0, ['progress']);
  assert.equal(service.activeTaskCount(SESSION), 1);
  await sendEvents(0, ['completed', { answer_preview: '好' }]);
  await answered;
  assert.equal(asked[0].resourceRefs!.length, 1, 'the files attached to the question are sent');
  assert.ok(service.findTaskOutcome(SESSION, 'task1'), 'the result is available in the user’s conversation');
  service.noteTurnLocalToolIntent({ sessionId: 'sub', toolId: 'local_file_tools' });
  assert.equal((await call()).error.code, 'CLOUD_DELEGATE_LOCAL_TOOL_ACTIVE');
  // Without this, the local tool alone would keep the host from requesting the work, and the last
  // check would say nothing about the sub-agent's request.
  service.clearTurnLocalToolIntent(SESSION);
  service.autoDelegateOnTurnTerminal({ sessionId: SESSION, turnKey: 't', terminal: 'completed' });
  assert.equal(asked.length, 1, 'the work isn’t requested again after the turn');
});

test('work that the user chose is paid for once, even if several sub-agents request it', async (t) => {
  t.after(resetSharedToolServices);
  registerSharedSpawnAgentToolService({
    parentOf: (id: string) => (id.startsWith('sub') ? SESSION : null),
  } as never);
  const { service, call, asked, sendEvents, clock, cloud } = startService();
  const choose = () =>
    service.noteTurnDelegationIntent({ sessionId: SESSION, capabilityId: REVIEW, question: '审核' });
  /** Requests the work from one session after the other. Returns how each task ended, or the error code. */
  async function buy(sessions: readonly string[], ...ends: string[]) {
    const statuses: string[] = [];
    for (const sessionId of sessions) {
      // The next request gets this index in the list, and its stream has the same index as long as
      // each request opens exactly one stream. A refused call adds no request, so no events are
      // sent for it.
      const before = asked.length;
      const answered = call({ sessionId });
      await clock.advance(0);
      if (asked.length > before)
        await sendEvents(before, [ends.shift() ?? 'completed', { answer_preview: '好' }]);
      const { status, error } = await answered;
      statuses.push(error?.code ?? status);
      await clock.advance(1);
    }
    return statuses;
  }
  const refused = 'CLOUD_DELEGATE_DUPLICATE';

  assert.deepEqual(
    await buy(['sub1', 'sub2']),
    ['completed', 'completed'],
    'without the user’s choice, each sub-agent has its own limit',
  );
  choose();
  assert.deepEqual(await buy(['sub3', SESSION, 'sub4']), ['completed', refused, refused]);
  for (const end of ['needs_input', 'failed', 'cancelled']) {
    service.clearTurnTerminal(SESSION);
    choose();
    const bought = await buy(['sub5', SESSION, 'sub6'], end, end);
    assert.deepEqual(bought, [end, end, refused], 'after a failure, one more attempt is allowed');
  }
  const endedAt = clock.now();
  service.clearTurnTerminal(SESSION);
  choose();
  await clock.advance(1);
  // Neither call has a result when the other arrives. A limit that counted only finished tasks
  // would let both through.
  const atOnce = [call({ sessionId: 'sub7' }), call()];
  await sendEvents(asked.length - 1, ['completed', { answer_preview: '好' }]);
  const [first, second] = await Promise.all(atOnce);
  assert.deepEqual([first!.status, second!.error.code], ['completed', refused]);
  service.clearTurnTerminal(SESSION, endedAt);
  assert.deepEqual(
    await buy([SESSION]),
    [refused],
    'a late report of the last turn’s end doesn’t reset the limit',
  );

  service.clearTurnTerminal(SESSION);
  choose();
  const accepted = Promise.withResolvers<void>();
  cloud.accept = () => accepted.promise;
  const givenUp = call({ sessionId: 'sub8' });
  await clock.advance(1);
  // Only the sub-agent's turn ends here. The limit belongs to the user's conversation, where the
  // open request goes on counting.
  service.clearTurnTerminal('sub8');
  assert.deepEqual(await buy([SESSION]), [refused], 'a request counts before the cloud has accepted it');
  service.clearTurnTerminal(SESSION);
  choose();
  accepted.resolve();
  // The old request gets its result only now, during the next turn. It must not use up the limit
  // of the new question, which the last check shows.
  await sendEvents(asked.length - 1, ['completed', { answer_preview: '好' }]);
  await givenUp;
  assert.deepEqual(await buy([SESSION]), ['completed'], 'the next question has its own limit');
});

test('a paid task stays saved, even after a restart, until its result has reached the user', async (t) => {
  const filePath = path.join(temporaryFolder(t), 'tasks.json');
  let isDiskFull = false;
  const writeFileSync: typeof documentFiles.writeFileSync = (...file) => {
    if (isDiskFull) throw new Error('ENOSPC');
    documentFiles.writeFileSync(...file);
  };
  const openTasks = () => createOpenTasks({ filePath, ...documentFiles, writeFileSync });
  // Reads the file and not the list in memory, because only the file survives a restart.
  const left = () => JSON.parse(readFileSync(filePath, 'utf8')).tasks.length;
  const start = (options: Partial<CloudAgentToolServiceDeps> = {}) =>
    startService({ openTasks: openTasks(), ...options });
  // The first step tells how the answer ended, and the second ends the turn. A result that the
  // model received counts as delivered only if the terminal is completed.
  const endTurn = ({ service }: ReturnType<typeof start>, terminal: 'completed' | 'failed') => {
    service.autoDelegateOnTurnTerminal({ sessionId: SESSION, turnKey: 't', terminal });
    service.clearTurnTerminal(SESSION);
  };

  const killed = start();
  void killed.call({ callId: 'killed' });
  await killed.clock.advance(0);
  const tokenOf = (userId: string) => `.${btoa(JSON.stringify({ userId }))}.`;
  const other = start({ voktTokenProvider: () => tokenOf('other') });
  other.service.followOpenTasks(SESSION);
  await other.clock.advance(0);
  assert.deepEqual([left(), other.followed.length], [1, 0], 'another user doesn’t get the task');

  const unseen = start({ onArtifact: () => false });
  unseen.service.followOpenTasks(SESSION);
  unseen.service.followOpenTasks(SESSION);
  await unseen.sendEvents(0, ['answer.delta', { delta: '意见' }], ['completed']);
  assert.deepEqual(
    [left(), unseen.followed.length],
    [1, 1],
    'the task stays saved if no page has shown its file',
  );
  const again = start();
  again.service.followOpenTasks(SESSION);
  await again.sendEvents(0, ['answer.delta', { delta: '意见' }], ['completed']);
  assert.deepEqual([left(), again.asked.length, again.notices.at(-1)![0]], [0, 0, 'artifact']);

  const answered = again.call();
  await again.sendEvents(1, ['answer.delta', { delta: '意见' }], ['completed']);
  await answered;
  assert.equal(left(), 1, 'the task stays saved until the turn’s answer is complete');
  endTurn(again, 'completed');
  assert.equal(left(), 0);
  // The entry for this task can't be written at first and applies only in memory. The turn then
  // fails, so the model's answer doesn't deliver the result. The service reads it again in stream
  // 3 and makes a file of it.
  isDiskFull = true;
  const untold = again.call();
  await again.sendEvents(2, ['answer.delta', { delta: '意见' }], ['completed']);
  await untold;
  isDiskFull = false;
  endTurn(again, 'failed');
  await again.sendEvents(3, ['answer.delta', { delta: '意见' }], ['completed']);
  assert.deepEqual([left(), again.notices.at(-1)![0]], [0, 'artifact']);

  const givenUp = again.call({}, () => true);
  // The length is read before the new call's stream is open, so it is the index that this stream
  // will get. Where the stream is already open, as further down, the index is one less than the
  // length.
  await again.sendEvents(again.followed.length, ['answer.delta', { delta: '意见' }], ['completed']);
  await givenUp;
  endTurn(again, 'completed');
  assert.deepEqual(
    [left(), again.notices.at(-1)![0]],
    [0, 'artifact'],
    'the user gets a file if the engine didn’t wait for the result',
  );

  const late = again.call();
  await again.clock.advance(390_000);
  assert.equal((await late).status, 504);
  endTurn(again, 'completed');
  await again.sendEvents(again.followed.length - 1, ['answer.delta', { delta: '意见' }], ['completed']);
  assert.deepEqual(
    [left(), again.notices.at(-1)![0]],
    [0, 'artifact'],
    'the user gets a file if the result came too late for the answer',
  );

  const outrun = again.call();
  await again.clock.advance(0);
  // The turn ends at the very time of the request, and the result comes a millisecond later. The
  // end is reported only after that. So the model did receive the result, but too late for the
  // answer.
  const endedAt = again.clock.now();
  await again.clock.advance(1);
  await again.sendEvents(again.followed.length - 1, ['answer.delta', { delta: '意见' }], ['completed']);
  await outrun;
  again.service.clearTurnTerminal(SESSION, endedAt);
  await again.sendEvents(again.followed.length - 1, ['answer.delta', { delta: '意见' }], ['completed']);
  assert.deepEqual(
    [left(), again.notices.at(-1)![0]],
    [0, 'artifact'],
    'the user gets a file if the turn ended before the result came',
  );

  t.after(resetSharedToolServices);
  registerSharedSpawnAgentToolService({ parentOf: (id: string) => (id === 'sub' ? SESSION : null) } as never);
  const forSubAgent = again.call({ sessionId: 'sub' });
  await again.sendEvents(again.followed.length, ['answer.delta', { delta: '意见' }], ['completed']);
  await forSubAgent;
  // The sub-agent has received the result but fails before the turn ends. The service must forget
  // this delivery, otherwise the completed turn would remove the task although the user hasn't
  // seen the result.
  again.service.handleFailedSubAgent('sub');
  endTurn(again, 'completed');
  await again.sendEvents(again.followed.length - 1, ['answer.delta', { delta: '意见' }], ['completed']);
  assert.deepEqual(
    [left(), again.notices.at(-1)![0]],
    [0, 'artifact'],
    'the user gets a file if the sub-agent failed',
  );

  void again.call();
  await again.clock.advance(0);
  assert.equal(left(), 1);
  await again.service.cancelSessionDelegations(SESSION);
  assert.equal(left(), 0, 'a cancelled task is no longer saved');

  isDiskFull = true;
  void again.call();
  await again.clock.advance(0);
  isDiskFull = false;
  // The end of a turn also tries again to write the changes that couldn't be saved before.
  again.service.clearTurnTerminal(SESSION);
  assert.equal(left(), 1, 'the task is saved as soon as the disk has room again');

  const unheard = start();
  unheard.cloud.cancel = () => Promise.reject(new CloudAgentError('unreachable', ''));
  const stopped = unheard.call({ callId: 'unheard' });
  await unheard.clock.advance(0);
  await unheard.service.cancelSessionDelegations(SESSION);
  unheard.service.clearTurnTerminal(SESSION);
  await unheard.sendEvents(0, ['answer.delta', { delta: '意见' }], ['completed']);
  await stopped;
  endTurn(unheard, 'completed');
  assert.equal(left(), 2, 'the task stays saved if the cloud didn’t receive the cancellation');
  // task1 is this run's own call, because its simulated cloud counts from one. task8 comes from
  // the eighth request of the previous run and was still in the file. task1 appears only once,
  // although it is still saved.
  assert.deepEqual(
    unheard.followed.map(({ taskId }) => taskId),
    ['task1', 'task8'],
    'the cancelled task is not followed again before a restart',
  );
});

test('the application quits only after the cloud has answered all requests to start or cancel tasks', async (t) => {
  const lost = () => Promise.reject(new CloudAgentError('unreachable', ''));
  const slow = (clock: Clock) => pause(2_000, clock);
  const slowlyLost = (clock: Clock) => slow(clock).then(lost);
  type Answer = (clock: Clock) => Promise<void>;
  // The seconds are the time for which quitting has to wait, and left is what the next run lists.
  // A lost response alone isn't waited for. If the answer was stopped as well, the repetition is:
  // 3 seconds, two requests and one cancellation. A deleted conversation leaves nothing behind,
  // even if its cancellation is lost.
  const cases: [
    what: string,
    how: {
      accept?: Answer;
      cancel?: Answer;
      stop?: 'answer' | 'conversation';
      earlierTask?: string;
    },
    outcome: [seconds: number, asked: number, cancelled: number, left: number],
  ][] = [
    ['task running', {}, [0, 1, 0, 1]],
    ['accepted slowly', { accept: slow }, [2, 1, 0, 1]],
    ['reused call id', { earlierTask: 'old', accept: slow }, [2, 1, 0, 0]],
    ['response lost', { accept: lost }, [0, 1, 0, 0]],
    ['response lost slowly', { accept: slowlyLost }, [2, 1, 0, 0]],
    ['answer stopped', { stop: 'answer', cancel: slow }, [2, 1, 1, 0]],
    ['answer stopped, cancellation lost', { stop: 'answer', cancel: lost }, [0, 1, 0, 1]],
    [
      'answer stopped before the task was accepted, cancellation lost',
      { stop: 'answer', accept: slow, cancel: lost },
      [2, 1, 0, 1],
    ],
    ['conversation deleted', { stop: 'conversation', accept: slow, cancel: lost }, [2, 1, 0, 0]],
    ['response lost, answer stopped', { stop: 'answer', accept: lost }, [3, 2, 1, 0]],
  ];
  for (const [what, { accept, cancel, stop, earlierTask }, outcome] of cases) {
    const filePath = path.join(temporaryFolder(t), 'tasks.json');
    const openTasks = () => createOpenTasks({ filePath, ...documentFiles });
    let token: string | null = 'token';
    const { service, call, cloud, clock, asked, cancelled } = startService({
      openTasks: openTasks(),
      voktTokenProvider: () => token,
    });
    cloud.accept = async () => {
      cloud.accept = async () => {};
      await accept?.(clock);
    };
    cloud.cancel = async () => cancel?.(clock);
    cloud.status = { isTerminal: true, status: 'completed' };
    if (earlierTask) cloud.taskIds.set(`dshd-${SESSION}-${earlierTask}`, 'task0');
    void call({ callId: earlierTask ?? what });
    await clock.advance(0);
    // The user signs out after the request has gone out. From then on, only requests for cancelled
    // tasks are repeated. That is why a lost response or a reused call id ends with one request
    // here.
    token = null;
    if (stop === 'answer') void service.cancelSessionDelegations(SESSION);
    if (stop === 'conversation') service.clearSession(SESSION);
    const quitAt = clock.now();
    // The service checks at short intervals whether the answers have come, so the measured time
    // can be slightly too long. It is therefore rounded to whole seconds.
    const ended = service.waitForCloudResponses().then(() => Math.round((clock.now() - quitAt) / 1000));
    await clock.advance(8_000);
    const seconds = await ended;
    const { length: left } = startService({ openTasks: openTasks() }).service.listRunningWork();
    assert.deepEqual([seconds, asked.length, cancelled.length, left], outcome, what);
  }
});
