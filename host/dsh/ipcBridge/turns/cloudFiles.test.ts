import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chosenWorkId } from '../../../../src/services/dsh/cloudTaskStages.ts';
import { testToken } from '../../../common/testToken.ts';
import type { Bridge } from '../bridge.ts';
import { createTestBridge, SESSION } from '../testBridge.ts';
import { showCloudFile } from './cloudFiles.ts';

function openBridge() {
  let bridge!: Bridge;
  const signedIn = { token: testToken({ userId: 'lin' }) };
  const tested = createTestBridge({
    deps: {
      cloudAgentConfig: { baseUrl: '', datacenterBaseUrl: '', voktTokenProvider: () => signedIn.token },
    },
    parts(made) {
      bridge = made;
      return {};
    },
  });
  const { subscribe, unsubscribe, sent, page } = tested;
  const caller = { sender: page, senderFrame: page.mainFrame };
  return {
    ...tested,
    bridge,
    signedIn,
    status: () => tested.bridge.dispatch('dsh.status', caller, { protocolVersion: 0 }),
    bring: (taskId: string, workId?: string) =>
      showCloudFile(bridge, {
        sessionId: SESSION,
        taskId,
        capabilityId: 'legal.contract.review',
        workId,
        artifact: { artifactId: '1', uri: `cloud-artifact://${taskId}/1`, displayName: taskId },
      }),
    /** What a page that comes is told of files, turns and the questions of tasks. */
    async toldToNext(): Promise<string[]> {
      const view = await subscribe();
      await unsubscribe(view);
      return sent
        .filter(({ subscriptionId }) => subscriptionId === view)
        .flatMap(({ event }) => (event.kind === 'events' ? event.events : []))
        .flatMap((event) => {
          if (event.type === 'turn.started') return event.turnId;
          if (event.type === 'cloud.progress') return `${event.taskId} ${event.stage}`;
          return event.type === 'artifact.created' ? (event.artifact.displayName ?? '') : [];
        });
    },
  };
}

test('a file in the cloud is told to each page that comes, after the turns and with its own question', async () => {
  const { prompt, session, subscribe, unsubscribe, bring, toldToNext } = openBridge();
  const turns = [1, 2].map((number) => `${SESSION}:turn:${number}`);
  const workId = chosenWorkId(turns[0]);
  const view = await subscribe();
  await prompt('r1');
  await prompt('r2');
  session.start();
  assert.equal(bring('a', workId), true, 'the page that goes counts as told');
  await unsubscribe(view);
  session.end();
  session.start();
  assert.equal(bring('b', workId), false);
  const ofFirst = `host.file.auto-${turns[0]}`;
  const expected = [...turns, `a ${ofFirst}`, 'a', `b ${ofFirst}`, 'b'];
  assert.deepEqual([await toldToNext(), await toldToNext()], [expected, expected]);
});

test('whoever asks a question again can learn that it is being answered, or that its file waits', async () => {
  const { bridge, prompt, session, subscribe, bring, status } = openBridge();
  const idle = { status: 'ready', protocolVersion: 0 };
  const isUnderWay = async (...workIds: string[]) => {
    const value = workIds.length > 0 ? { ...idle, workUnderWay: workIds } : idle;
    assert.deepEqual(await status(), { ok: true, value });
  };
  const workId = chosenWorkId(`${SESSION}:turn:1`);
  await isUnderWay();
  await subscribe();
  await prompt('r1');
  session.start();
  await isUnderWay(workId);
  session.end('error');
  await isUnderWay();
  bring('a', workId);
  bring('nobody knows for what');
  await isUnderWay(workId);
  bridge.cloudFiles.noteFetched({ taskId: 'a', artifactId: '1' });
  await isUnderWay();
});

test('a file in the cloud is offered to its user only, until it is fetched or its conversation deleted', async () => {
  const { bridge, signedIn, bring, toldToNext, request } = openBridge();
  for (const taskId of ['a', 'b']) bring(taskId);
  signedIn.token = testToken({ userId: 'chen' });
  assert.deepEqual(await toldToNext(), []);
  signedIn.token = testToken({ userId: 'lin' });
  bridge.cloudFiles.noteFetched({ taskId: 'a', artifactId: '1' });
  // The task is followed once more, and tells its files from the beginning.
  bring('a');
  assert.deepEqual(await toldToNext(), ['b']);
  await request('dsh.purgeSession', { sessionId: SESSION });
  assert.deepEqual(await toldToNext(), []);
});
