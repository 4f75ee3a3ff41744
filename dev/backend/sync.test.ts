// Tests how the host exchanges conversations and tasks with the cloud. Uses the stand-in backend.
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { createTestClock } from '../../host/common/testClock.ts';
import { LocalDeviceAgent } from '../../host/localWorkspace/device-agent.ts';
import { MirrorInboxPuller, MirrorInboxStore } from '../../host/localWorkspace/mirror-inbox.ts';
import { MirrorOutboxSender, MirrorOutboxStore } from '../../host/localWorkspace/mirror-outbox.ts';
import { openTestWorkspace, testKeyProtector } from '../../host/localWorkspace/testStore.ts';
import { ACCOUNTS, tokenOf } from './accounts.ts';
import { startBackend } from './backend.ts';
import { conversationsOf } from './sync/conversations.ts';
import { workspacesOf } from './sync/workspaces.ts';

const [account] = ACCOUNTS;

/** Starts the parts of the host that exchange data with the cloud, for a user with one shared workspace. */
async function startPc(t: TestContext) {
  const backend = await startBackend();
  t.after(backend.close);
  const { store, baseDir, scope } = openTestWorkspace(t);
  store.setWorkspaceShared({ ...scope, shared: true });
  const identity = { token: tokenOf(account), ownerScope: scope.ownerScope };
  const options = { baseDir, keyProtector: testKeyProtector };
  const outbox = new MirrorOutboxStore(options);
  const inbox = new MirrorInboxStore(options);
  for (const part of [outbox, inbox]) {
    part.initialize();
    t.after(() => part.close());
  }
  const clock = createTestClock(Date.now());
  const timers = { now: clock.now, setTimerImpl: clock.setTimeout, clearTimerImpl: clock.clearTimeout };
  const baseUrl = `${backend.origin}/morvelin/api`;
  const claimed: Record<string, unknown>[] = [];
  const agent = new LocalDeviceAgent({
    store,
    fileRelease: { isReadable: () => false, mask: (text) => text },
    baseUrl,
    clock,
    onTaskClaimedExecute: (task) => void claimed.push({ ...task }),
  });
  const sender = new MirrorOutboxSender({
    store: outbox,
    baseUrl,
    findWorkspace: store.findWorkspaceById,
    ...timers,
  });
  const puller = new MirrorInboxPuller({ store: inbox, baseUrl, ...timers });
  for (const loop of [sender, puller]) {
    loop.start();
    t.after(() => loop.stop());
  }
  for (const part of [agent, sender, puller]) part.setIdentity(identity);
  t.after(() => agent.stop());
  const state = backend.stateOf(account);
  /**
   * Moves the test's clock forward until the condition is true. Requests over the network need real time, so each step
   * also waits a moment.
   */
  const until = async (condition: () => unknown, stepMs = 1_000) => {
    for (let attempts = 0; !condition(); attempts += 1) {
      assert.ok(attempts < 400, 'the condition has not become true in time');
      await clock.advance(stepMs);
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
  };
  return {
    store,
    scope,
    outbox,
    inbox,
    agent,
    claimed,
    puller,
    until,
    conversations: () => Object.values(conversationsOf(state)),
    workspaces: () => Object.values(workspacesOf(state)),
    enqueue: (turnId: string, overrides: object = {}) =>
      outbox.enqueueTurn({
        ...scope,
        entry: {
          kind: 'mirror_turn',
          turnId,
          resultVersion: 1,
          statusKind: 'completed',
          localWorkspaceId: scope.workspaceId,
          dshcConversationId: 'dshs_a',
          turnSeq: 1,
          question: '违约金过高怎么办？',
          answer: '可以请求减少。',
          ...overrides,
        },
      }),
    /** Sends a form from the user's web page, and returns the page that is shown next. */
    async submit(path: string, fields: Record<string, string | File> = {}) {
      const body = new FormData();
      for (const [name, value] of Object.entries(fields)) body.append(name, value);
      const response = await fetch(`${backend.origin}/web/${account.userId}/${path}`, {
        method: 'POST',
        body,
      });
      assert.equal(response.status, 200);
      return response.text();
    },
  };
}

test('answers from the PC appear on the web, and messages from the web appear on the PC', async (t) => {
  const { scope, inbox, enqueue, until, conversations, submit, puller } = await startPc(t);
  enqueue('t1', { title: '违约金' });
  await until(() => conversations()[0]?.messages.length === 2);
  const { id, title } = conversations()[0];
  assert.equal(title, '违约金');
  assert.match(
    await submit(`conversations/${id}/messages`, { text: '<b>请补充证据</b>' }),
    /&#60;b&#62;请补充证据/,
  );
  const key = { ...scope, serverConversationId: id };
  inbox.trackConversation(key);
  puller.wake();
  await until(() => inbox.listEvents(key).length === 3);
  const written = inbox.listEvents(key).at(-1)!;
  assert.deepEqual([written.content, written.requestId], ['<b>请补充证据</b>', '']);
  assert.equal(inbox.listEvents(key)[0].requestId, 'dsh-mirror-t1');

  await submit(`conversations/${id}/messages/${written.messageId}/delete`);
  puller.wake();
  await until(() => inbox.listEvents(key).length === 2);
  const { lastSyncSeq } = inbox.getTarget(key)!;
  await submit(`conversations/${id}/rebuild`);
  puller.wake();
  await until(() => inbox.listEvents(key).length === 2 && inbox.getTarget(key)!.lastSyncSeq > lastSyncSeq);
  await submit(`conversations/${id}/delete`);
  enqueue('t2', { serverConversationId: id });
  await until(() => inbox.getTarget(key)?.stopped);
});

test('a task from the web is answered by the PC, and the web shows question and answer only once', async (t) => {
  const { agent, claimed, enqueue, until, conversations, workspaces, submit, outbox, scope } =
    await startPc(t);
  await until(() => workspaces()[0]?.deviceId);
  const file = new File(['甲方付款 100 元'], '付款记录.txt');
  await submit(`workspaces/${workspaces()[0].id}/tasks`, { text: '整理一份证据要点', file });
  await until(() => claimed.length === 1);
  const [task] = claimed as [{ task_id: string; conversation_id: string; required_file_refs: unknown[] }];
  assert.equal(task.required_file_refs.length, 1);

  enqueue('t1', {
    question: '整理一份证据要点',
    serverConversationId: task.conversation_id,
    taskId: task.task_id,
  });
  const mirrored = () => outbox.listTurnDigestsByConversation({ ...scope, dshcConversationId: 'dshs_a' })[0];
  await until(() => mirrored()?.assistantMessageId);
  const assistant_message_id = mirrored()!.assistantMessageId;
  agent.resolveTaskExecuteResult({ task_id: task.task_id, status: 'local-done', assistant_message_id });
  await until(() => agent.getStatus().pending_reports === 0 && conversations()[0].messages.length === 2);
  assert.deepEqual(
    conversations()[0].messages.map(({ role, content, metadata }) => [role, content, metadata.request_id]),
    [
      ['user', '整理一份证据要点', 'dsh-mirror-t1'],
      ['assistant', '可以请求减少。', 'dsh-mirror-t1'],
    ],
  );
});

test('a task for a workspace that is no longer shared waits until the workspace is shared again', async (t) => {
  const { store, scope, claimed, until, workspaces, submit } = await startPc(t);
  await until(() => workspaces()[0]?.isShared);
  store.setWorkspaceShared({ ...scope, shared: false });
  await until(() => !workspaces()[0].isShared);
  assert.match(
    await submit(`workspaces/${workspaces()[0].id}/tasks`, { text: '核对金额' }),
    /没有电脑提供它/,
  );
  store.setWorkspaceShared({ ...scope, shared: true });
  await until(() => claimed.length === 1);
});
