/*
 * Checks that files made by cloud tasks are kept until they are fetched, and are replayed to pages
 * that open later. Each test builds its own bridge with `openBridge`, reports files through
 * `showCloudFile`, and then looks at the result from outside: through the events sent to a fresh
 * page or through the `dsh.status` answer. The tests are sequences, so each assertion depends on
 * the steps before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workIdOfTurn } from '#shared/cloudTaskStages.ts';
import { createTestToken } from '../../../common/testToken.ts';
import { createTestBridge, SESSION } from '../testBridge.ts';
import { showCloudFile } from './cloudFiles.ts';

/**
 * The token provider reads `signedIn.token` at each call, so a test changes the user by assigning
 * a new token, without a new bridge.
 */
function openBridge() {
  const signedIn = { token: createTestToken({ userId: 'lin' }) };
  const tested = createTestBridge({
    deps: {
      cloudAgentConfig: { baseUrl: '', datacenterBaseUrl: '', voktTokenProvider: () => signedIn.token },
    },
  });
  const { bridge, subscribe, unsubscribe, sent, page } = tested;
  const caller = { sender: page, senderFrame: page.mainFrame };
  return {
    ...tested,
    signedIn,
    status: () => bridge.dispatch('dsh.status', caller, { protocolVersion: 0 }),
    showFile: (taskId: string, workId?: string) =>
      showCloudFile(bridge, {
        sessionId: SESSION,
        taskId,
        capabilityId: 'legal.contract.review',
        workId,
        artifact: { artifactId: '1', uri: `cloud-artifact://${taskId}/1`, displayName: taskId },
      }),
    /** Opens a page and returns what it is told: turns, stages of cloud tasks, and names of files. */
    async readOnNextPage(): Promise<string[]> {
      const view = await subscribe();
      await unsubscribe(view);
      // `sent` also holds the events of earlier pages, so only those of this subscription count.
      return sent
        .filter(({ subscriptionId }) => subscriptionId === view)
        .flatMap(({ event }) => (event.kind === 'events' ? event.events : []))
        .flatMap((event) => {
          if (event.type === 'turn.started') return event.turnId;
          if (event.type === 'cloud.progress') return `${event.taskId} ${event.stage}`;
          // `flatMap` drops the empty array, so other events leave no trace in the result.
          return event.type === 'artifact.created' ? (event.artifact.displayName ?? '') : [];
        });
    },
  };
}

test('each page that opens gets the turns first, and then the cloud files, each assigned to its question', async () => {
  const { prompt, session, subscribe, unsubscribe, showFile, readOnNextPage } = openBridge();
  const turns = [1, 2].map((number) => `${SESSION}:turn:${number}`);
  const workId = workIdOfTurn(turns[0]);
  const view = await subscribe();
  await prompt('r1');
  await prompt('r2');
  session.start();
  assert.equal(showFile('a', workId), true, 'a page was open when the file was reported');
  await unsubscribe(view);
  session.end();
  session.start();
  // The second turn is running, but `workId` names the first, so 'b' must appear under the first
  // question. The result is false because no page is subscribed.
  assert.equal(showFile('b', workId), false);
  const firstTurnStage = `host.file.auto-${turns[0]}`;
  const expected = [...turns, `a ${firstTurnStage}`, 'a', `b ${firstTurnStage}`, 'b'];
  // Showing a file doesn't mark it as fetched, so the second page gets the same list.
  assert.deepEqual([await readOnNextPage(), await readOnNextPage()], [expected, expected]);
});

test('the status lists the questions that are being answered or whose file waits in the cloud', async () => {
  const { bridge, prompt, session, subscribe, showFile, status } = openBridge();
  const idleStatus = { status: 'ready', protocolVersion: 0 };
  // Strict comparison tells a missing field from an empty one: without work, `workUnderWay` must
  // be absent.
  const assertRunningWork = async (...workIds: string[]) => {
    const value = workIds.length > 0 ? { ...idleStatus, workUnderWay: workIds } : idleStatus;
    assert.deepEqual(await status(), { ok: true, value });
  };
  const workId = workIdOfTurn(`${SESSION}:turn:1`);
  await assertRunningWork();
  await subscribe();
  await prompt('r1');
  session.start();
  await assertRunningWork(workId);
  session.end('error');
  await assertRunningWork();
  showFile('a', workId);
  // This file waits too, but it has no `workId`, so the status has no question to list for it.
  showFile('nobody knows for what');
  await assertRunningWork(workId);
  bridge.cloudFiles.markFetched({ taskId: 'a', artifactId: '1' });
  await assertRunningWork();
});

test('a file in the cloud is shown only to its user, until it is fetched or its conversation is deleted', async () => {
  const { bridge, signedIn, showFile, readOnNextPage, request } = openBridge();
  // Without a `workId` no stage is sent, so the pages below get only file names.
  for (const taskId of ['a', 'b']) showFile(taskId);
  signedIn.token = createTestToken({ userId: 'chen' });
  assert.deepEqual(await readOnNextPage(), []);
  signedIn.token = createTestToken({ userId: 'lin' });
  bridge.cloudFiles.markFetched({ taskId: 'a', artifactId: '1' });
  // The host follows the task again, and is told about the same file.
  showFile('a');
  // The registry knows 'a' by its URI and keeps it marked as fetched, so reporting it again
  // doesn't bring it back.
  assert.deepEqual(await readOnNextPage(), ['b']);
  await request('dsh.purgeSession', { sessionId: SESSION });
  assert.deepEqual(await readOnNextPage(), []);
});
