/*
 * Runs the real sender and store against a fake cloud and a fake clock, and checks which requests
 * go out and what status the rows end with. A test enqueues turns, changes the answers of the
 * cloud or the workspace, and then calls sweepOnce or moves the clock. The fake fetch records a
 * request before it is answered, so the recorded requests include failed ones. Each setup has a
 * fresh database, so rows are numbered from 1 in the order in which they were added.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import type { PublicWorkspace } from '#shared/workspaceRecords.ts';
import { createTestClock } from '../../common/testClock.ts';
import { temporaryFolder } from '../../common/testFolder.ts';
import { assertLinear } from '../../common/testSpeed.ts';
import { MirrorOutboxSender, MirrorOutboxStore } from '../mirror-outbox.ts';
import { testKeyProtector } from '../testStore.ts';
import { createTurnEntry } from './testTurn.ts';

/**
 * The scope identifies the user and the token the sign-in: a test that renews the token keeps the
 * scope, and the waiting turns still belong to the user.
 */
const ANNA = { token: 'anna-1', ownerScope: 'vokt-customer:anna' };
const BEN = { token: 'ben-1', ownerScope: 'vokt-customer:ben' };
/**
 * The fake cloud tells requests apart by this path: it creates a conversation, and any other path
 * gets the answer for a recorded turn.
 */
const CREATE = '/bank/agents/00000000-0000-0000-0000-000000000001/conversations';

interface Request {
  readonly token: string;
  readonly path: string;
  readonly body: Record<string, unknown>;
}

type Reply = readonly [status: number, body?: object | string];

/**
 * Creates a sender with a real store and a fake cloud. The cloud creates conversations "c1", "c2" … and accepts every
 * turn, unless `cloud.reply` says otherwise.
 */
function startSender(
  t: TestContext,
  options: { readonly shared?: boolean; readonly boundWorkspaceId?: string } = {},
) {
  // The store stamps rewritten rows with the real time, while the sender looks for due rows by
  // this clock. If the two started far apart, such rows could seem due much too late.
  const clock = createTestClock(Date.now());
  const baseDir = temporaryFolder(t);
  const store = new MirrorOutboxStore({ baseDir, keyProtector: testKeyProtector });
  store.initialize();
  t.after(() => store.close());
  const requests: Request[] = [];
  const notices: Record<string, unknown>[] = [];
  const traces: string[] = [];
  // Both fields are read anew at each use, so a test can change them at any time, even while a
  // request is running.
  const cloud = {
    workspace: {
      shared: options.shared ?? true,
      conversation_workspace_id: options.boundWorkspaceId,
    } as PublicWorkspace | null,
    /** Returns the response to a request, or undefined for the default response. */
    reply: (_request: Request): Reply | Promise<Reply> | undefined => undefined,
  };
  // Counts just the conversations created by the default answer. A failed creation uses up no
  // number, so the next one still gets "c1".
  let conversations = 0;
  const replyAsUsual = ({ path }: Request): Reply => {
    if (path !== CREATE) return [200, { data: { ack: 'accepted', assistant_message_id: 'm' } }];
    conversations += 1;
    return [200, { data: { conversation_id: `c${conversations}` } }];
  };
  const sender = new MirrorOutboxSender({
    store,
    baseUrl: 'https://cloud.test/',
    findWorkspace: () => cloud.workspace,
    now: clock.now,
    setTimerImpl: clock.setTimeout,
    clearTimerImpl: clock.clearTimeout,
    trace: (line) => traces.push(line),
    // The added field tells the two kinds of notices apart, since both go into one list in the
    // order in which they arrive.
    onConversationRecreated: (notice) => notices.push({ recreated: true, ...notice }),
    onConversationDeleted: (notice) => notices.push({ deleted: true, ...notice }),
    async fetchImpl(url, { headers, body }) {
      const request = {
        token: (headers['vokt-Auth'] ?? '').replace('bearer ', ''),
        path: url.replace('https://cloud.test', ''),
        body: JSON.parse(String(body)),
      };
      // Recorded before the answer is made, so a request whose answer throws is in the list too.
      requests.push(request);
      // An error thrown by `reply` acts as a network failure, and undefined selects the default
      // answer. A string is passed on unchanged, which allows answers that aren't JSON.
      const [status, reply = ''] = (await cloud.reply(request)) ?? replyAsUsual(request);
      return { status, text: async () => (typeof reply === 'string' ? reply : JSON.stringify(reply)) };
    },
  });
  t.after(() => sender.stop());
  return {
    baseDir,
    clock,
    store,
    sender,
    cloud,
    requests,
    notices,
    traces,
    // The number in the turn's name is its place in the conversation: "t7" gets 7. The overrides
    // come last, so a test can also remove this number.
    enqueue: (turnId: string, overrides: object = {}, { ownerScope } = ANNA) =>
      store.enqueueTurn({
        ownerScope,
        entry: createTurnEntry({ turnId, turnSeq: Number(turnId.slice(1)), ...overrides }),
      }),
    // Lists tries, not successes, so a turn sent twice appears twice. The 11 characters cut off
    // are "dsh-mirror-", which leaves "t1" of "dsh-mirror-t1". Requests that create a conversation
    // have no request id and are left out.
    sentTurns: () =>
      requests.flatMap(({ body }) => (body.request_id ? [String(body.request_id).slice(11)] : [])),
    // Joins the status with the error code or, if there is none, the cloud's acknowledgement. If
    // both are empty, the trim leaves the bare status, such as "pending".
    statusOf(id: number) {
      const { sendStatus, lastErrorCode, lastAck } = store.getRow(id)!;
      return `${sendStatus} ${lastErrorCode || lastAck}`.trim();
    },
  };
}

test('the first turn creates the copy in the cloud, and all turns are sent to it', async (t) => {
  const { sender, clock, enqueue, requests, notices, statusOf } = startSender(t, {
    boundWorkspaceId: 'ws-cloud',
  });
  sender.start();
  assert.equal(sender.state, 'paused_no_identity');
  // Seven turns are more than the batch of five, so the sweep has to read the store more than
  // once. The title has a space and 120 characters, of which the cloud should get the first 100
  // without the space.
  for (const turn of ['t1', 't2', 't3', 't4', 't5', 't6', 't7'])
    enqueue(turn, { title: ` ${'案'.repeat(120)}` });
  // Advancing by 0 runs what is due already. Without an identity, that must not send anything.
  await clock.advance(0);
  assert.equal(requests.length, 0);

  sender.setIdentity(ANNA);
  await clock.advance(0);
  // No nudge is needed: setting the identity is enough to start a sweep.
  const [create, first] = requests;
  assert.deepEqual(create, {
    token: ANNA.token,
    path: CREATE,
    body: { title: '案'.repeat(100), conversation_workspace_id: 'ws-cloud' },
  });
  assert.equal(
    first!.path,
    '/bank/agents/conversations/c1/recorded-turns?conversation_workspace_id=ws-cloud',
  );
  assert.deepEqual(Object.keys(first!.body), [
    'user_content',
    'assistant_content',
    'document_artifacts',
    'request_id',
    'result_version',
    'content_digest',
    'title',
  ]);
  assert.equal(requests.length, 8, 'one request creates the conversation, and seven send the turns');
  assert.ok(requests.slice(1).every(({ path }) => path.includes('/c1/')));
  assert.equal(statusOf(7), 'synced accepted');
  const { ownerScope } = ANNA;
  // The first creation is reported by the same notice as a later replacement. The empty previous
  // id tells them apart.
  assert.deepEqual(notices, [
    {
      recreated: true,
      ownerScope,
      dshcConversationId: 'dshs_a',
      localWorkspaceId: 'lws_1',
      serverWorkspaceId: 'ws-cloud',
      previousServerConversationId: '',
      serverConversationId: 'c1',
    },
  ]);
  const { state, sentCount, counts } = sender.getStatus();
  assert.deepEqual([state, sentCount, counts?.synced], ['idle', 7, 7]);
});

test('each response of the cloud gives the turn the right status', async (t) => {
  const { store, sender, cloud, enqueue, statusOf } = startSender(t);
  sender.start();
  sender.setIdentity(ANNA);
  // The HTTP status alone doesn't decide. A 409 with a known acknowledgement settles the turn, but
  // without one it is tried again, as is a 200 whose body reports a failure or is a web page.
  const cases: [Reply, string][] = [
    [[200], 'synced accepted'],
    [[200, { data: { ack: 'duplicate' } }], 'synced duplicate'],
    [[409, { data: { ack: 'stale_version', server_result_version: 3 } }], 'synced stale_version:3'],
    [
      [200, { data: { ack: 'content_conflict', server_content_digest: 'd' } }],
      'conflicted content_conflict:d',
    ],
    [[409, { success: false }], 'pending'],
    [[200, { success: false }], 'pending'],
    [[200, '<!doctype html><title>Not found</title>'], 'pending'],
    [[503], 'pending'],
    [[422], 'terminal_error HTTP_422'],
    [[410], 'terminal_error WORKSPACE_DELETED'],
  ];
  for (const [index, [reply, expected]] of cases.entries()) {
    cloud.reply = () => reply;
    // With a conversation id given, no conversation has to be created, so the reply under test
    // answers the turn itself.
    const { id } = enqueue(`t${index + 1}`, { serverConversationId: 'c' });
    await sender.sweepOnce();
    assert.equal(statusOf(id!), expected, JSON.stringify(reply));
    // Some cases leave their turn pending. It is cancelled, because the next turn belongs to the
    // same conversation and would have to wait for it.
    store.cancelPendingRowsByConversation({ ...ANNA, dshcConversationId: 'dshs_a' });
  }
});

test('turns of unshared workspaces and deleted conversations are skipped without a request', async (t) => {
  const { store, sender, cloud, enqueue, statusOf, sentTurns, requests } = startSender(t, { shared: false });
  sender.start();
  sender.setIdentity(ANNA);
  enqueue('t1');
  await sender.sweepOnce();
  cloud.workspace = null;
  enqueue('t2');
  await sender.sweepOnce();
  // Sharing ends only with an explicit false: this workspace has no `shared` field, and t8 is sent
  // all the same.
  cloud.workspace = {} as PublicWorkspace;
  // Deleted through turn 7, so t7 is skipped and t8 is sent. A turn without a number, like t9,
  // can't be shown to be newer and is skipped.
  store.upsertDeletionMark({
    ...ANNA,
    dshcConversationId: 'dshs_a',
    cloudDeletedAtMs: 1,
    cloudDeletedThroughTurnSeq: 7,
  });
  for (const turn of ['t7', 't8']) enqueue(turn);
  enqueue('t9', { turnSeq: undefined });
  await sender.sweepOnce();
  // A local deletion has no last turn: t10 is skipped although its number is above 7.
  store.upsertDeletionMark({ ...ANNA, dshcConversationId: 'dshs_a', localDeletedAtMs: 2 });
  enqueue('t10');
  await sender.sweepOnce();
  assert.deepEqual([1, 2, 3, 4, 5, 6].map(statusOf), [
    'terminal_skipped SYNC_DISABLED',
    'terminal_skipped WORKSPACE_GONE',
    'terminal_skipped CONVERSATION_DELETED',
    'synced accepted',
    'terminal_skipped CONVERSATION_DELETED',
    'terminal_skipped LOCAL_CONVERSATION_DELETED',
  ]);
  assert.deepEqual(sentTurns(), ['t8']);
  // One request creates the conversation and one sends t8. The five skipped turns cause none.
  assert.equal(requests.length, 2);
});

test('skipping many turns does not block the event loop', async (t) => {
  const { store, sender, enqueue } = startSender(t, { shared: false });
  for (const turn of ['t1', 't2', 't3']) enqueue(turn);
  sender.start();
  sender.setIdentity(ANNA);
  const sweep = sender.sweepOnce();
  // Lets the event loop go round once while the sweep is running. If the sweep skipped its rows
  // without a pause, the third would be finished by then.
  await new Promise((resolve) => setImmediate(resolve));
  assert.notEqual(store.getRow(3)?.sendStatus, 'terminal_skipped');
  assert.deepEqual(await sweep, { processed: 3 });
});

test('a turn is not sent if sharing ends while its cloud conversation is being created', async (t) => {
  const { sender, cloud, enqueue, statusOf, sentTurns } = startSender(t);
  sender.start();
  sender.setIdentity(ANNA);
  // Sharing ends during the creation, which still succeeds by the default answer. The sender must
  // therefore look at the workspace again before it sends the turn.
  cloud.reply = ({ path }) => {
    if (path !== CREATE) return [404];
    cloud.workspace = { shared: false } as PublicWorkspace;
    return undefined;
  };
  // The first turn has no conversation yet. The second has one that is missing, so its creation
  // follows a failed try. The length of the id names them t0 and t3.
  for (const serverConversationId of ['', 'old']) {
    cloud.workspace = { shared: true } as PublicWorkspace;
    const { id } = enqueue(`t${serverConversationId.length}`, { serverConversationId });
    await sender.sweepOnce();
    assert.equal(statusOf(id!), 'terminal_skipped SYNC_DISABLED');
  }
  // t3 went to "old" while the workspace was still shared. After either creation, no turn was
  // sent.
  assert.deepEqual(sentTurns(), ['t3'], 'the only attempt was made before sharing ended');
});

test('a turn without the id of the existing copy is sent to this copy, unless the copy was deleted', async (t) => {
  const { store, sender, enqueue, requests } = startSender(t);
  sender.start();
  sender.setIdentity(ANNA);
  const deliverTo = async (turn: string) => {
    enqueue(turn);
    await sender.sweepOnce();
    // The last part of the path but one is the conversation: ".../conversations/c1/recorded-turns"
    // gives "c1".
    return requests.at(-1)!.path.split('/').at(-2);
  };
  assert.deepEqual([await deliverTo('t1'), await deliverTo('t2')], ['c1', 'c1']);
  // The mark names c1 as the deleted copy and turn 2 as the last deleted turn. t3 and t4 are
  // newer, so they are sent, but into a new copy that they share.
  store.upsertDeletionMark({
    ...ANNA,
    dshcConversationId: 'dshs_a',
    cloudMirrorConversationId: 'c1',
    cloudDeletedAtMs: 1,
    cloudDeletedThroughTurnSeq: 2,
  });
  assert.deepEqual([await deliverTo('t3'), await deliverTo('t4')], ['c2', 'c2']);
});

test('a turn with the id of an outdated copy waits for earlier turns, and is sent to the newest copy', async (t) => {
  const { clock, store, sender, cloud, enqueue, requests } = startSender(t);
  sender.start();
  sender.setIdentity(ANNA);
  // Empties the list as it reads it, so each check sees just the requests since the previous one.
  // Creations begin with "new".
  const takeSentRequests = () =>
    requests.splice(0).map(({ path, body }) => `${body.request_id ?? 'new'} ${path.split('/').at(-2)}`);
  const sendTurn = async (turn: string, given: object = {}) => {
    enqueue(turn, given);
    await sender.sweepOnce();
  };
  // The conversation c1 can be created, but t1 can't be recorded in it, so t1 stays pending with a
  // copy that exists.
  cloud.reply = ({ path }) => (path === CREATE ? undefined : [503]);
  await sendTurn('t1');
  cloud.reply = () => undefined;
  takeSentRequests();
  // t2 could be sent at once but has to wait for t1. After 20 seconds the retry of t1 is due, and
  // both go out in order.
  await sendTurn('t2');
  await clock.advance(20_000);
  assert.deepEqual(takeSentRequests(), ['dsh-mirror-t1 c1', 'dsh-mirror-t2 c1']);

  cloud.reply = ({ path }) => (path.includes('/c1/') ? [404] : undefined);
  // c1 is gone by now, so t3 opens c2. The next turn must go straight to c2, without trying c1
  // first.
  await sendTurn('t3', { serverConversationId: 'c1' });
  takeSentRequests();
  await sendTurn('t4');
  assert.deepEqual(takeSentRequests(), ['dsh-mirror-t4 c2']);
  store.upsertDeletionMark({
    ...ANNA,
    dshcConversationId: 'dshs_a',
    cloudMirrorConversationId: 'c2',
    cloudDeletedAtMs: 1,
    cloudDeletedThroughTurnSeq: 4,
  });
  await sendTurn('t5');
  // The request cut off is the creation of c3: the mark says that c2 was deleted, so t5 needs a
  // new copy.
  assert.deepEqual(takeSentRequests().slice(1), ['dsh-mirror-t5 c3']);

  // Turns without a conversation id don't belong together, so each gets its own cloud conversation.
  for (const turn of ['t6', 't7']) await sendTurn(turn, { dshcConversationId: '' });
  assert.deepEqual(
    takeSentRequests().filter((request) => !request.startsWith('new')),
    ['dsh-mirror-t6 c4', 'dsh-mirror-t7 c5'],
  );
});

test('a missing cloud conversation is created again once, but not if the user has deleted it', async (t) => {
  const { store, sender, cloud, enqueue, statusOf, requests, notices } = startSender(t);
  sender.start();
  sender.setIdentity(ANNA);
  // Just "old" is missing. The turn gets a new conversation and is sent there within the same
  // sweep.
  cloud.reply = ({ path }) => (path.includes('/old/') ? [404, { error_code: 'gone' }] : undefined);
  enqueue('t1', { serverConversationId: 'old' });
  await sender.sweepOnce();
  assert.equal(statusOf(1), 'synced accepted');
  assert.deepEqual(
    notices.map(({ previousServerConversationId, serverConversationId }) => [
      previousServerConversationId,
      serverConversationId,
    ]),
    [['old', 'c1']],
  );

  // Now new conversations are missing too as soon as a turn is sent to them. A second 404 ends the
  // turn; otherwise it would create conversations without end.
  cloud.reply = ({ path }) => (path === CREATE ? undefined : [404]);
  enqueue('t2', { serverConversationId: 'old' });
  enqueue('t3', { dshcConversationId: 'dshs_new' });
  await sender.sweepOnce();
  assert.deepEqual([statusOf(2), statusOf(3)], Array(2).fill('terminal_error CONVERSATION_GONE_TWICE'));
  assert.equal(
    requests.filter(({ path }) => path === CREATE).length,
    3,
    'one new conversation for each turn',
  );

  requests.length = 0;
  // This error code means that the user deleted the conversation, so the sender must not create it
  // again, unlike after a plain 404.
  cloud.reply = () => [404, { error_code: 'conversation_deleted' }];
  for (const turn of ['t4', 't5']) enqueue(turn, { serverConversationId: 'c2' });
  await sender.sweepOnce();
  assert.deepEqual([statusOf(4), statusOf(5)], Array(2).fill('terminal_skipped CONVERSATION_DELETED'));
  // The answer to t4 leaves a deletion mark, so t5 is skipped without a request of its own.
  assert.equal(requests.length, 1);
  assert.deepEqual([notices.at(-1)!.deleted, notices.at(-1)!.serverConversationId], [true, 'c2']);
  assert.equal(
    store.getDeletionMark({ ...ANNA, dshcConversationId: 'dshs_a' })!.cloudDeletedThroughTurnSeq,
    null,
  );
});

test('turns are sent after an hour without network', async (t) => {
  const { sender, clock, cloud, enqueue, statusOf, sentTurns, traces } = startSender(t);
  let isAway = true;
  cloud.reply = () => {
    if (isAway) throw new TypeError('fetch failed');
    return undefined;
  };
  sender.start();
  sender.setIdentity(ANNA);
  for (const turn of ['t1', 't2']) enqueue(turn);
  await clock.advance(60 * 60_000);
  // The request that creates the conversation fails first, so no request with a turn is ever made.
  assert.deepEqual(sentTurns(), []);
  // When the network returns, a gateway answers first, but can't reach the cloud yet.
  cloud.reply = () => (isAway ? [502] : undefined);
  await clock.advance(5 * 60_000 + 15_000);
  isAway = false;
  await clock.advance(60_000);
  // The empty trace list shows that no turn was given up, neither during the hour without network
  // nor because of the gateway's answers.
  assert.deepEqual([statusOf(1), statusOf(2), traces], ['synced accepted', 'synced accepted', []]);
  // The set drops repeated tries, so just the order of the first tries is compared.
  assert.deepEqual([...new Set(sentTurns())], ['t1', 't2']);
});

test('after a night without network or with a refused token, turns are sent in the right order', async (t) => {
  const noNetwork = () => {
    throw new TypeError('fetch failed');
  };
  let requestCount = 0;
  // Alternates between a network failure and a refused token, so both kinds of waiting mix during
  // the night.
  const refuseEverySecond = (): Reply => {
    requestCount += 1;
    return requestCount % 2 === 0 ? [401] : noNetwork();
  };
  for (const reply of [noNetwork, refuseEverySecond]) {
    const { sender, clock, cloud, enqueue, sentTurns } = startSender(t);
    cloud.reply = reply;
    sender.start();
    sender.setIdentity(ANNA);
    enqueue('t1');
    await clock.advance(8 * 60 * 60_000);
    cloud.reply = noNetwork;
    // The new token belongs to the same user, so it ends a pause caused by the refused one, and
    // the waiting turn is still his.
    sender.setIdentity({ ...ANNA, token: 'anna-2' });
    await clock.advance(5 * 60_000);
    cloud.reply = () => undefined;
    enqueue('t2');
    enqueue('t3', { dshcConversationId: 'dshs_b' });
    sender.nudge();
    await clock.advance(0);
    // t1 is still waiting for its next try, and t2 has to stay behind it. t3 belongs to another
    // conversation and goes out on the nudge.
    assert.deepEqual(sentTurns(), ['t3'], 'a turn of another conversation does not wait');
    await clock.advance(5 * 60_000);
    assert.deepEqual(sentTurns(), ['t3', 't1', 't2']);
  }
});

test('a failing turn holds up the later turns of its conversation for only an hour', async (t) => {
  const failFetch = () => {
    throw new TypeError('fetch failed');
  };
  const failures: (() => Reply)[] = [() => [403], failFetch];
  for (const fail of failures) {
    const { sender, clock, cloud, enqueue, sentTurns, statusOf } = startSender(t);
    // Just t1 fails. The cloud would accept t2, so only the order within the conversation holds it
    // back.
    cloud.reply = ({ body }) => (body.request_id === 'dsh-mirror-t1' ? fail() : undefined);
    sender.start();
    sender.setIdentity(ANNA);
    for (const turn of ['t1', 't2']) enqueue(turn, { serverConversationId: 'c' });
    const passMinutes = async (minutes: number) => {
      for (let minute = 0; minute < minutes; minute += 1) {
        sender.noteCloudAnswer();
        await clock.advance(60_000);
      }
    };
    await passMinutes(59);
    assert.equal(sentTurns().includes('t2'), false);
    // After 70 minutes in all, t2 has gone ahead, yet t1 isn't given up and remains pending.
    await passMinutes(11);
    assert.deepEqual([statusOf(1), statusOf(2)], ['pending', 'synced accepted']);
  }
});

test('turns are still sent after the clock is set back by a day', async (t) => {
  // 503 delays the one turn, while 401 pauses the whole sender. Both waits have to survive the
  // change of the clock.
  for (const status of [503, 401]) {
    const { sender, clock, cloud, enqueue, statusOf } = startSender(t);
    cloud.reply = () => [status];
    sender.start();
    sender.setIdentity(ANNA);
    enqueue('t1', { serverConversationId: 'c' });
    await clock.advance(0);
    cloud.reply = () => undefined;
    // A wait that ends at a fixed time of day would now last a day longer. The turn must still go
    // out within one tick of 15 seconds.
    clock.jump(-24 * 60 * 60_000);
    await clock.advance(15_000);
    assert.equal(statusOf(1), 'synced accepted', `after ${status}`);
  }
});

test('if the cloud doesn’t answer, the time for trying to send all turns grows only linearly with their number', async (t) => {
  await assertLinear(async (size) => {
    const { sender, clock, cloud, enqueue } = startSender(t);
    cloud.reply = () => {
      // Each try takes a minute of clock time, so turns that failed early are due again while
      // later ones still wait. The sweep must get past them without reading the list too often.
      clock.jump(60_000);
      throw new TypeError('timed out');
    };
    // Each turn has its own conversation, so none waits for another. The long answers make it
    // costly to read rows that aren't needed.
    for (let turn = 1; turn <= size; turn += 1)
      enqueue(`t${turn}`, { dshcConversationId: `dshs_${turn}`, answer: '长'.repeat(20_000) });
    sender.start();
    sender.setIdentity(ANNA);
    // Every turn was tried once, although many became due again during the sweep.
    assert.deepEqual(await sender.sweepOnce(), { processed: size });
    sender.stop();
  }, 400);
});

test('a turn is given up after seven failed tries, and the log contains its ids but not its text', async (t) => {
  const { sender, clock, cloud, enqueue, statusOf, sentTurns, traces } = startSender(t);
  cloud.reply = () => [503];
  sender.start();
  sender.setIdentity(ANNA);
  enqueue('t1', { serverConversationId: 'c' });
  await clock.advance(15 * 60_000);
  // The first try and six retries make seven; the log line below counts just the retries.
  assert.equal(sentTurns().length, 7);
  assert.equal(statusOf(1), 'exhausted');
  assert.deepEqual(traces, [
    '[mirror-outbox] 发送退避耗尽（6 次）：终态未同步到服务端，kind=mirror_turn operation_id=dsh-mirror-t1 task_id= turn_id=t1 last_status=503 code=RECORD_FAILED',
  ]);
});

test('a refused token pauses the sending of all turns, but a forbidden conversation holds up only its own turns', async (t) => {
  const { sender, clock, cloud, enqueue, statusOf, sentTurns } = startSender(t);
  sender.start();
  sender.setIdentity(ANNA);
  // Different cloud conversations, so that a turn refused in one doesn't hold up the others.
  for (const turn of ['t1', 't2', 't3']) enqueue(turn, { serverConversationId: turn });
  cloud.reply = ({ token }) => (token === ANNA.token ? [401] : undefined);
  await clock.advance(60_000);
  // The first 401 stops the sweep: t2 and t3 would be refused with the same token, so they aren't
  // tried.
  assert.deepEqual(sentTurns(), ['t1']);
  const { state, pauseReason, lastError } = sender.getStatus();
  assert.deepEqual([state, pauseReason, lastError], ['paused_auth', 'auth_invalid', 'mirror turn 401']);
  sender.setIdentity(ANNA);
  await clock.advance(0);
  assert.equal(sentTurns().length, 1, 'setting the refused token again does not end the pause');

  cloud.reply = ({ path }) => (path.includes('/t1/') || path.includes('/t2/') ? [403] : undefined);
  // A different token ends the pause. From here on, 403 concerns t1 and t2 alone, and t3 goes
  // through while they stay pending.
  sender.setIdentity({ ...ANNA, token: 'anna-2' });
  await clock.advance(11 * 60_000);
  assert.deepEqual([statusOf(1), statusOf(2), statusOf(3)], ['pending', 'pending', 'synced accepted']);
});

test('if another user signs in, the previous user’s turns are copied to the cloud only after he is back', async (t) => {
  const { sender, clock, cloud, enqueue, statusOf, requests } = startSender(t);
  // Keeps the answer to Anna's first request open until the test gives it, so that the user can
  // change in between.
  const lateReply = Promise.withResolvers<Reply>();
  sender.start();
  sender.setIdentity(ANNA);
  for (const turn of ['t1', 't2']) enqueue(turn, { serverConversationId: 'a' });
  // The same turn id as Anna's first turn, but another owner, so this is a row of its own, with id
  // 3.
  enqueue('t1', { serverConversationId: 'b' }, BEN);
  cloud.reply = ({ token }) => (token === ANNA.token ? lateReply.promise : undefined);
  await clock.advance(0);
  sender.setIdentity(BEN);
  await clock.advance(0);
  cloud.reply = () => undefined;
  // The answer comes when Ben is already signed in. It still settles Anna's t1, but her sweep must
  // not go on to t2, which would be sent during Ben's session.
  lateReply.resolve([200, { data: { ack: 'accepted' } }]);
  await clock.advance(0);
  assert.deepEqual([1, 2, 3].map(statusOf), ['synced accepted', 'pending', 'synced accepted']);
  assert.deepEqual(
    requests.map(({ token, path }) => [token, path.split('/')[4]]),
    [
      [ANNA.token, 'a'],
      [BEN.token, 'b'],
    ],
  );
  sender.setIdentity(ANNA);
  await clock.advance(0);
  assert.equal(statusOf(2), 'synced accepted');
});

test('a new version is sent even if it arrives during a request for the old one, and cancelled turns are not sent', async (t) => {
  const { store, sender, clock, cloud, enqueue, statusOf, requests } = startSender(t);
  const lateCreation = Promise.withResolvers<Reply>();
  sender.start();
  sender.setIdentity(ANNA);
  enqueue('t1', { serverConversationId: 'a' });
  // Replaces itself first, so just the first request is answered here. Version 2 is then stored
  // while the request for version 1 is still open.
  cloud.reply = () => {
    cloud.reply = () => undefined;
    enqueue('t1', { resultVersion: 2, answer: '改过的回答', serverConversationId: 'a' });
    return [200];
  };
  await clock.advance(15_000);
  // The answer to version 1 must not mark the row as synced, because the row holds version 2 by
  // then. The next tick sends that.
  assert.deepEqual(
    requests.map(({ body }) => body.result_version),
    [1, 2],
  );
  assert.equal(statusOf(1), 'synced accepted');

  cloud.reply = () => lateCreation.promise;
  enqueue('t2', { dshcConversationId: 'dshs_b' });
  enqueue('t3', { dshcConversationId: 'dshs_b' });
  sender.nudge();
  await clock.advance(0);
  // Both turns are cancelled while their conversation is being created, so the sender must read
  // the row again after the answer.
  store.cancelPendingRowsByConversation({ ...ANNA, dshcConversationId: 'dshs_b' });
  lateCreation.resolve([200, { data: { conversation_id: 'c9' } }]);
  await clock.advance(60_000);
  // Two requests were for the versions of t1, and the third is the creation.
  assert.equal(requests.length, 3, 'the conversation is created, but no cancelled turn is sent to it');
});

test('a task report is sent unchanged, and its status then depends on the cloud’s response', async (t) => {
  const { store, sender, cloud, statusOf, requests } = startSender(t);
  sender.start();
  sender.setIdentity(ANNA);
  // 409 counts as success here, because the cloud has already closed the task. After 410 or 400
  // another try would be useless, so the report is dropped, and after 500 it is kept.
  const cases: [Reply, string][] = [
    [[200], 'synced receipt_delivered'],
    [[409], 'synced receipt_already_terminal'],
    [[410], 'terminal_skipped TASK_GONE'],
    [[400], 'terminal_error RECEIPT_REJECTED'],
    [[500], 'pending'],
  ];
  for (const [index, [reply, expected]] of cases.entries()) {
    cloud.reply = () => reply;
    const payload = { claim_token: 'c', assistant_message: '完成' };
    const { id } = store.enqueueTaskReceipt({ ...ANNA, taskId: `任务${index}`, payload });
    await sender.sweepOnce();
    assert.equal(statusOf(id!), expected);
    // The payload is the whole body, with nothing added. The task id has characters that a path
    // can't hold as they are, so it is encoded.
    assert.deepEqual(requests.at(-1), {
      token: ANNA.token,
      path: `/local-workspace-tasks/${encodeURIComponent(`任务${index}`)}/complete`,
      body: payload,
    });
  }
});

test('after a stop, no further turn is sent', async (t) => {
  const { sender, clock, cloud, enqueue, statusOf } = startSender(t);
  // Stops the sender in the middle of the first request. The answer that follows still counts for
  // t1, but t2 isn't started.
  cloud.reply = () => {
    sender.stop();
    return undefined;
  };
  sender.start();
  sender.setIdentity(ANNA);
  for (const turn of ['t1', 't2']) enqueue(turn, { serverConversationId: 'a' });
  await clock.advance(60_000);
  assert.deepEqual([statusOf(1), statusOf(2), sender.state], ['synced accepted', 'pending', 'stopped']);
  assert.deepEqual(await sender.sweepOnce(), { processed: 0, skipped: 'stopped' });
});

test('if the id of a new cloud conversation cannot be saved, the next try does not create another conversation', async (t) => {
  const { baseDir, store, sender, clock, enqueue, requests, statusOf } = startSender(t);
  // A second connection to the store's own file, used to make one particular update fail.
  const database = new DatabaseSync(path.join(baseDir, 'mirror-outbox.sqlite'));
  t.after(() => database.close());
  // Simulates a disk that is full after the first turn: saving the second turn's conversation id fails.
  database.exec(`CREATE TRIGGER full BEFORE UPDATE OF server_conversation_id ON outbox_entries WHEN NEW.turn_id = 't2'
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  sender.start();
  sender.setIdentity(ANNA);
  for (const turn of ['t1', 't2']) enqueue(turn);
  await clock.advance(60_000);
  assert.equal(sender.getStatus().lastError, 'OUTBOX_SWEEP_FAILED');
  // The id is saved for both turns together or for neither. A copy known to t1 alone would leave
  // t2 without it.
  assert.equal(
    store.getRow(1)!.serverConversationId,
    '',
    'neither turn has the id of the new conversation yet',
  );
  // From now on there is room on the disk again, and the next tick tries once more.
  database.exec('DROP TRIGGER full');
  await clock.advance(15_000);
  const recordPath = '/bank/agents/conversations/c1/recorded-turns';
  // One creation in the whole test, although several sweeps failed after it: the sender kept the
  // id c1 and used it for both turns.
  assert.deepEqual(
    requests.map((request) => request.path),
    [CREATE, recordPath, recordPath],
  );
  assert.deepEqual([statusOf(1), statusOf(2)], ['synced accepted', 'synced accepted']);
});
