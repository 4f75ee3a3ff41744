/*
 * Runs the puller against a real store, a test clock and a fake cloud, and checks what is
 * requested, cached and reported. `startPuller` joins these parts, and its `cloud` object is the
 * switchboard: a test changes the messages, the workspace or the reply while downloads are
 * running. A test tracks conversations first, then calls `start` and `setIdentity`, and then
 * either advances the clock or awaits `sweepOnce`. Advancing by 0 runs the sweep that is already
 * due without letting a retry delay pass. The results are read back from the store and from the
 * recorded requests and notices.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { PublicWorkspace } from '#shared/workspaceRecords.ts';
import { createTestClock } from '../../common/testClock.ts';
import { temporaryFolder } from '../../common/testFolder.ts';
import { MirrorInboxPuller, MirrorInboxStore } from '../mirror-inbox.ts';
import { testKeyProtector } from '../testStore.ts';

/**
 * Each identity serves two purposes: `setIdentity` takes it whole, and the store calls take its
 * `ownerScope`. The two scopes differ, so messages saved under the wrong user would show up in a
 * test.
 */
const ANNA = { token: 'anna-1', ownerScope: 'vokt-customer:anna' };
const BEN = { token: 'ben-1', ownerScope: 'vokt-customer:ben' };

/**
 * A status without a body, such as `[503]`, stands for a response whose JSON is undefined.
 */
type Reply = readonly [status: number, body?: object];
interface Request {
  readonly token: string;
  readonly conversation: string;
  readonly after: number;
}

/** Creates a puller with a real store and a fake cloud, which returns the messages in `cloud.messages` in pages. */
function startPuller(t: TestContext, { limit = 100 } = {}) {
  // The test clock drives the loop, the request timeouts and the retry times together, so an hour
  // of sweeps takes no real waiting.
  const clock = createTestClock(Date.now());
  const store = new MirrorInboxStore({ baseDir: temporaryFolder(t), keyProtector: testKeyProtector });
  store.initialize();
  t.after(() => store.close());
  const requests: Request[] = [];
  const notices: unknown[][] = [];
  // The fakes below read these fields at each call, so a change takes effect from the next
  // request, even in the middle of a sweep.
  const cloud = {
    workspace: {} as Partial<PublicWorkspace> | null,
    messages: {} as Record<string, object[]>,
    // Undefined gives the normal page cut from `messages`. A returned reply replaces that page,
    // and a promise keeps the request open until the test resolves it.
    reply: (_request: Request): Reply | Promise<Reply> | undefined => undefined,
  };
  const puller = new MirrorInboxPuller({
    store,
    baseUrl: 'https://cloud.test',
    limit,
    // The same answer is given for every workspace id. The empty object has no `shared` field,
    // which does not count as unshared, so downloads run by default.
    findWorkspace: () => cloud.workspace as PublicWorkspace | null,
    now: clock.now,
    setTimerImpl: clock.setTimeout,
    clearTimerImpl: clock.clearTimeout,
    // The three hooks write to one list, so a test can check their order relative to each other.
    onEventsAbsorbed: (notice) => notices.push(['absorbed', notice]),
    onConversationDeleted: (notice) => notices.push(['deleted', notice]),
    noteDeletionMark: (mark) => notices.push(['mark', mark]),
    async fetchImpl(url, { headers }) {
      const { pathname, searchParams } = new URL(url);
      // The path is /bank/agents/conversations/ID/messages/increments. Splitting it at the slashes
      // gives an empty first part, so the id has index 4.
      const request = {
        token: (headers['vokt-Auth'] ?? '').replace('bearer ', ''),
        conversation: pathname.split('/')[4],
        after: Number(searchParams.get('after_sync_seq')),
      };
      // Recorded before the reply is awaited, so refused and still open requests are counted too.
      requests.push(request);
      const reply = await cloud.reply(request);
      const all = cloud.messages[request.conversation] ?? [];
      const events = all.slice(request.after, request.after + limit);
      const hasMore = request.after + limit < all.length;
      const [status, body] = reply ?? [
        200,
        { data: { events, has_more: hasMore, server_sync_seq: all.length } },
      ];
      return { status, json: async () => body };
    },
  });
  t.after(() => puller.stop());
  const trackConversation = (id: string, overrides: object = {}, { ownerScope } = ANNA) =>
    store.trackConversation({
      ownerScope,
      serverConversationId: id,
      dshcConversationId: `dshs_${id}`,
      ...overrides,
    });
  // The two readers below look at Anna's data unless `cachedTexts` is given another user;
  // `getTarget` expects a conversation that Anna tracks.
  return {
    clock,
    store,
    puller,
    cloud,
    requests,
    notices,
    trackConversation,
    cachedTexts: (id: string, { ownerScope } = ANNA) =>
      store.listEvents({ ownerScope, serverConversationId: id }).map(({ content }) => content),
    getTarget: (id: string) => store.getTarget({ ownerScope: ANNA.ownerScope, serverConversationId: id })!,
  };
}

/**
 * Message n has sequence number n. The fake cloud relies on this: it uses the cursor as an array
 * index, so `after` 2 skips exactly the messages 1 and 2.
 */
const createMessages = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    kind: 'upsert',
    message_id: `m${index + 1}`,
    sync_seq: index + 1,
    content: `第 ${index + 1} 条`,
  }));

test('messages are downloaded in pages, and after a failure the download continues where it stopped', async (t) => {
  const { clock, puller, cloud, trackConversation, cachedTexts, requests, notices, getTarget } =
    startPuller(t);
  // 5,000 messages at 100 for each page make 50 pages.
  cloud.messages.c1 = createMessages(5_000);
  trackConversation('c1');
  // The first 25 pages, requested with `after` 0 to 2,400, succeed. The 26th request fails, and
  // the 2,500 messages already saved must stay.
  cloud.reply = ({ after }) => (after === 2_500 ? [503] : undefined);
  puller.start();
  puller.setIdentity(ANNA);
  await clock.advance(0);
  assert.deepEqual([cachedTexts('c1').length, getTarget('c1').lastError], [2_500, 'PULL_503']);
  cloud.reply = () => undefined;
  // Setting the clock back ends the wait for the next try.
  clock.jump(-24 * 60 * 60_000);
  // The spaces around the id are trimmed; otherwise no target would match it.
  puller.wakeConversation(' c1 ');
  await clock.advance(0);
  assert.equal(new Set(cachedTexts('c1')).size, 5_000);
  // 25 pages and one failure in the first sweep, then the other 25 pages: 51 requests. A restart
  // from 0 would need more.
  assert.equal(requests.length, 51);
  assert.deepEqual(notices.at(-1), [
    'absorbed',
    {
      ownerScope: ANNA.ownerScope,
      serverConversationId: 'c1',
      dshcConversationId: 'dshs_c1',
      serverWorkspaceId: '',
      localWorkspaceId: '',
      absorbed: 100,
      hasMore: false,
    },
  ]);
});

test('if the cache is cleared during a download, all messages are downloaded again', async (t) => {
  const { clock, store, puller, cloud, trackConversation, cachedTexts } = startPuller(t, { limit: 10 });
  cloud.messages.c1 = createMessages(30);
  trackConversation('c1');
  // The cache is cleared while the third request is open, and only once, because the function
  // replaces itself first. The response holds the messages 21 to 30; saving it would move the
  // cursor to 30 and leave 1 to 20 missing.
  cloud.reply = ({ after }) => {
    if (after === 20) {
      cloud.reply = () => undefined;
      store.clearAllConversations(ANNA);
    }
    return undefined;
  };
  puller.start();
  puller.setIdentity(ANNA);
  await clock.advance(0);
  assert.equal(cachedTexts('c1').length, 30);
});

test('if the cloud suggests a resync, the cached messages are deleted and downloaded again', async (t) => {
  const { puller, cloud, trackConversation, cachedTexts, requests, store } = startPuller(t);
  trackConversation('c1');
  // The cache is ahead of the cloud: its cursor is 9, while the cloud has three messages.
  store.absorbBatch({ ...ANNA, serverConversationId: 'c1', events: createMessages(9) });
  cloud.messages.c1 = createMessages(3);
  // The reply that suggests the resync also carries nine messages. They must not be saved, so the
  // result is 3 and not 9 or 12.
  cloud.reply = ({ after }) =>
    after > 0 ? [200, { data: { events: createMessages(9), resync_suggested: true } }] : undefined;
  puller.start();
  puller.setIdentity(ANNA);
  assert.deepEqual(await puller.sweepOnce(), { pulled: 3 });
  assert.equal(cachedTexts('c1').length, 3);
  assert.deepEqual(
    requests.map(({ after }) => after),
    [9, 0],
  );
});

test('after three failed tries, invalid messages are skipped and the others are saved', async (t) => {
  const { clock, puller, cloud, trackConversation, cachedTexts, getTarget } = startPuller(t, { limit: 2 });
  // Pages of two: the first holds one valid and one invalid message, the second two invalid ones,
  // the third two valid ones. The second page shows that the cursor also moves on when nothing of
  // a page can be saved.
  const messages: object[] = createMessages(6);
  // 400,000 characters of three bytes each make 1,200,000 bytes, more than the 1,048,576 that the
  // store accepts.
  messages[1] = { ...messages[1], content: '长'.repeat(400_000) };
  messages[2] = { ...messages[2], kind: 'reaction' };
  messages[3] = { ...messages[3], kind: 'reaction' };
  cloud.messages.c1 = messages;
  trackConversation('c1');
  puller.start();
  puller.setIdentity(ANNA);
  await clock.advance(0);
  // Message 1 is valid but is missing too, because the page is rejected as a whole.
  assert.deepEqual([cachedTexts('c1'), getTarget('c1').lastError], [[], 'ABSORB_FAILED']);
  // An hour leaves time for the repeated tries, which take place in the regular sweeps.
  await clock.advance(60 * 60_000);
  assert.deepEqual(cachedTexts('c1'), ['第 1 条', '第 5 条', '第 6 条']);
});

test('after an error, cached messages stay unless their conversation was deleted, and other conversations are still downloaded', async (t) => {
  const { puller, cloud, trackConversation, cachedTexts, notices, store, getTarget } = startPuller(t);
  // A 404 counts as a deletion only with the matching error code. The last entry has status 200,
  // but its body reports a failure, so it is handled like a failed request.
  const replies: Record<string, Reply> = {
    deleted: [404, { error_code: 'conversation_deleted' }],
    gone: [404],
    forbidden: [403],
    failing: [200, { success: false }],
  };
  cloud.reply = ({ conversation }) => replies[conversation];
  for (const id of [...Object.keys(replies), 'fine']) {
    // Every conversation starts with one cached message, so a count of 0 afterwards means that it
    // was deleted.
    trackConversation(id);
    store.absorbBatch({ ...ANNA, serverConversationId: id, events: createMessages(1) });
  }
  cloud.messages.fine = createMessages(2);
  puller.start();
  puller.setIdentity(ANNA);
  await puller.sweepOnce();
  const results = ['deleted', 'gone', 'forbidden', 'failing', 'fine'].map((id) => {
    const { stopped, lastError, attempts } = getTarget(id);
    return [cachedTexts(id).length, stopped, lastError, attempts];
  });
  // The columns are the number of cached messages, `stopped`, `lastError` and `attempts`. Stopped
  // conversations have no attempts, because they are not scheduled for a retry.
  assert.deepEqual(results, [
    [0, true, 'CONVERSATION_DELETED', 0],
    [1, true, 'CONVERSATION_GONE', 0],
    [1, false, 'PULL_403', 1],
    [1, false, 'PULL_200', 1],
    [2, false, '', 0],
  ]);
  // The mark comes before the notice, and a plain 404 causes neither.
  assert.deepEqual(
    notices.filter(([name]) => name !== 'absorbed'),
    [
      [
        'mark',
        { ownerScope: ANNA.ownerScope, dshcConversationId: 'dshs_deleted', serverConversationId: 'deleted' },
      ],
      [
        'deleted',
        {
          ownerScope: ANNA.ownerScope,
          dshcConversationId: 'dshs_deleted',
          localWorkspaceId: '',
          serverWorkspaceId: '',
          serverConversationId: 'deleted',
        },
      ],
    ],
  );
});

test('a refused token stops all downloads until there is a new token, and unshared workspaces are skipped', async (t) => {
  const { clock, puller, cloud, trackConversation, requests } = startPuller(t);
  for (const id of ['c1', 'c2']) trackConversation(id);
  cloud.workspace = { shared: false };
  puller.start();
  puller.setIdentity(ANNA);
  await clock.advance(0);
  assert.equal(requests.length, 0);
  // A workspace that is not found does not block the download; only `shared: false` does.
  cloud.workspace = null;
  cloud.reply = ({ token }) => (token === ANNA.token ? [401] : undefined);
  puller.wake();
  await clock.advance(60 * 60_000);
  // The first 401 ends the sweep before the second conversation, and the regular sweeps of the
  // next hour send nothing.
  assert.equal(requests.length, 1);
  const { state, pauseReason, lastError } = puller.getStatus();
  assert.deepEqual([state, pauseReason, lastError], ['paused_auth', 'auth_invalid', 'increments 401']);
  puller.setIdentity({ ...ANNA, token: 'anna-2' });
  await clock.advance(0);
  // One refused request, then one for each of the two conversations with the new token.
  assert.equal(requests.length, 3);
  assert.equal(puller.state, 'idle');
});

test('if another user signs in during a download, only his own messages are saved, and at once', async (t) => {
  const { clock, puller, cloud, trackConversation, cachedTexts, notices } = startPuller(t);
  // Holds Anna's request open until after Ben has signed in.
  const lateReply = Promise.withResolvers<Reply>();
  cloud.messages = { c1: createMessages(1), c2: createMessages(2) };
  trackConversation('c1');
  trackConversation('c2', {}, BEN);
  cloud.reply = ({ token }) => (token === ANNA.token ? lateReply.promise : undefined);
  puller.start();
  puller.setIdentity(ANNA);
  await clock.advance(0);
  puller.setIdentity(BEN);
  // The late 401 concerns Anna's token. If it were handled, it could pause the downloads of Ben,
  // whose token is good.
  lateReply.resolve([401]);
  await clock.advance(0);
  assert.deepEqual([cachedTexts('c1').length, cachedTexts('c2', BEN).length, puller.state], [0, 2, 'idle']);
  assert.deepEqual(
    notices.map(([, notice]) => (notice as { ownerScope: string }).ownerScope),
    [BEN.ownerScope],
  );
});

test('if the cloud sends the same page of messages again, the next request waits', async (t) => {
  const { clock, puller, cloud, trackConversation, requests, cachedTexts, getTarget, notices } =
    startPuller(t);
  trackConversation('c1');
  // The cloud ignores the cursor and always promises more, which would keep the loop requesting
  // until the page limit.
  cloud.reply = () => [200, { data: { events: createMessages(3), has_more: true } }];
  puller.start();
  puller.setIdentity(ANNA);
  await clock.advance(0);
  // The first page moves the cursor to 3. The second contains nothing above 3, so it is neither
  // saved nor reported.
  assert.deepEqual([requests.length, cachedTexts('c1').length, notices.length], [2, 3, 1]);
  assert.equal(getTarget('c1').lastError, 'PAGE_REPEATED');
  // The clock has not moved, so the wait is still running, and waking the puller does not shorten
  // it.
  puller.wake();
  await clock.advance(0);
  assert.equal(requests.length, 2);
});
