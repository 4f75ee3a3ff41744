/*
 * Sends `dsh.purgeSession` through a test bridge and checks both the reported outcome and what is
 * left on disk. `openBridge` gives each bridge its own temporary engine home and sandbox, and the
 * tests replace engine calls or file functions to make single steps fail or wait. Time comes from
 * the bridge's test clock. A purge that has to pause is therefore started without `await`, then
 * the clock is advanced, and only then is the result awaited; awaiting it first would block the
 * test.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryFolder } from '../../../common/testFolder.ts';
import { deleteFileTexts } from '../../../localWorkspace/access.ts';
import { SidecarRpcError } from '../../sidecarProtocol.ts';
import { sessionFolderOf } from '../../sidecarSandbox.ts';
import { resetSharedToolServices } from '../../tools/toolServices.ts';
import type { DshIpcBridgeDeps, EngineClient } from '../deps.ts';
import { createTestBridge, noDecisions, SESSION } from '../testBridge.ts';
import { registerTestSubAgents } from './testServices.ts';

function openBridge(
  t: TestContext,
  client: Partial<EngineClient> = {},
  deps: Partial<DshIpcBridgeDeps> = {},
) {
  const home = temporaryFolder(t);
  const sandbox = temporaryFolder(t);
  const revoked: string[] = [];
  const bridge = createTestBridge({
    client,
    deps: { getSandboxRoot: () => sandbox, ...deps },
    parts: () => ({
      decisions: { ...noDecisions, revokeGrants: (sessionId) => void revoked.push(sessionId) },
    }),
  });
  // The purge reads the engine's home folder from the manager. Without this value, the log step
  // would report `unavailable`.
  Object.assign(bridge.manager, { dshHome: home });
  const logOf = (bucket: string) => path.join(home, 'sessions', bucket, SESSION);
  return {
    ...bridge,
    home,
    revoked,
    logOf,
    drafts: sessionFolderOf(sandbox, SESSION),
    writeLog(bucket: string) {
      mkdirSync(logOf(bucket), { recursive: true });
      writeFileSync(path.join(logOf(bucket), 'events.jsonl'), '{}');
    },
    // Leaves out the session id, so that the rest can be compared directly with `DONE`.
    async purge() {
      const answer = await bridge.request('dsh.purgeSession', { sessionId: SESSION });
      assert.ok(answer.ok);
      const { sessionId: _, ...outcome } = answer.value as Record<string, unknown>;
      return outcome;
    },
  };
}

/**
 * The outcome when each step succeeds. `irreversible` is true only if the other three flags are
 * true and `durableLog` is `deleted`, so a test that expects a failed step must override both
 * fields.
 */
const DONE = {
  turnStopped: true,
  memoryCleared: true,
  grantsRevoked: true,
  durableLog: 'deleted',
  irreversible: true,
};

test('a purge stops the running turn, clears the session’s data and deletes its logs', async (t) => {
  const { purge, prompt, subscribe, session, bridge, writeLog, logOf, revoked, calls } = openBridge(t);
  for (const bucket of ['2026-01', '2026-02']) writeLog(bucket);
  await subscribe();
  await prompt('r1');
  session.start();
  assert.deepEqual(await purge(), DONE);
  assert.deepEqual([bridge.registry.size, revoked], [0, [SESSION]]);
  assert.deepEqual([existsSync(logOf('2026-01')), existsSync(logOf('2026-02'))], [false, false]);
  assert.ok(calls.includes(`cancel ${SESSION}`));
  // A repeated purge succeeds too: logs that are already gone count as `deleted`, not as a
  // failure.
  assert.deepEqual(await purge(), DONE);
});

test('deleting a conversation or a file for good also deletes the recognised texts of scans', async (t) => {
  const cacheFile = path.join(temporaryFolder(t), 'cache.json');
  const { purge } = openBridge(t, {}, { getPdfOcrCacheFilePath: () => cacheFile });
  // The file is written again before each round, so each function has to delete it itself.
  // `deleteFileTexts` gets no path here, so it must know the one that was given to the bridge.
  for (const deleteForGood of [purge, deleteFileTexts, purge]) {
    writeFileSync(cacheFile, '{"entries":[]}');
    await deleteForGood();
    assert.ok(!existsSync(cacheFile));
  }
});

test('a purge also deletes the logs of the session’s sub-agents', async (t) => {
  const { purge, home } = openBridge(t);
  const run = { callId: 'c1', state: 'completed' } as const;
  registerTestSubAgents({
    // The id `..` must be filtered out. Joined to `sessions/2026-01`, it would point to `sessions`
    // itself, and the purge would delete the logs of all sessions. The check below therefore
    // expects both folders to remain, while `dshs_sub` is gone.
    runsOf: () => ['dshs_sub', '..'].map((subSessionId) => ({ ...run, subSessionId })),
  });
  // The services are shared by the whole process. Without the reset, purges in later tests would
  // also find these sub-agents.
  t.after(resetSharedToolServices);
  mkdirSync(path.join(home, 'sessions', '2026-01', 'dshs_sub'), { recursive: true });
  assert.deepEqual(await purge(), DONE);
  assert.deepEqual(readdirSync(home, { recursive: true }).sort(), [
    'sessions',
    path.join('sessions', '2026-01'),
  ]);
});

test('a purge also deletes a log that the engine is still writing', async (t) => {
  let isWriting = true;
  const purgeDurableLogFs = {
    existsSync,
    readdirSync,
    rmSync(...request: Parameters<typeof rmSync>) {
      // The purge catches this error and reports `failed` internally, which is the only outcome
      // that leads to a second attempt.
      if (isWriting) throw new Error('ENOTEMPTY');
      rmSync(...request);
    },
  };
  const { purge, writeLog, logOf, clock } = openBridge(t, {}, { purgeDurableLogFs });
  writeLog('2026-01');
  const purged = purge();
  // Lets the first attempt run while deleting still fails. The second attempt comes 200 ms later,
  // so `isWriting` must change between the two calls to `advance`.
  await clock.advance(1);
  isWriting = false;
  await clock.advance(1000);
  assert.deepEqual([await purged, existsSync(logOf('2026-01'))], [DONE, false]);
});

test('if one step of a purge fails, the result says so and the other steps are done', async (t) => {
  // Maps the engine's error code to the expected `turnStopped`. An unknown session has nothing to
  // stop, so it counts as success, and the code is matched regardless of case. Other codes count
  // as a failed stop.
  const refusals = new Map([
    ['SESSION-NOT-FOUND', true],
    ['http-error', false],
  ]);
  for (const [code, turnStopped] of refusals) {
    const sessionCancel = () => Promise.reject(new SidecarRpcError(code, 'refused'));
    const { purge } = openBridge(t, { sessionCancel });
    assert.deepEqual(await purge(), { ...DONE, turnStopped, irreversible: turnStopped });
  }
  // Here `rmSync` does nothing and throws nothing, so the failure shows only because the purge
  // checks afterwards whether the folder still exists.
  const fsWithLockedFiles = { existsSync, readdirSync, rmSync() {} };
  const { purge, writeLog, manager, log, clock } = openBridge(
    t,
    {},
    { purgeDurableLogFs: fsWithLockedFiles },
  );
  writeLog('2026-01');
  const purged = purge();
  await clock.advance(1000);
  assert.deepEqual(await purged, { ...DONE, durableLog: 'failed', irreversible: false });
  // An empty home folder counts as unknown. `unavailable` isn't tried again, so this purge needs
  // no clock step.
  Object.assign(manager, { dshHome: '' });
  assert.deepEqual(await purge(), { ...DONE, durableLog: 'unavailable', irreversible: false });
  assert.match(log.at(-1)!, /purge partial \(session=dshs_1\): .* durableLog=unavailable/);
});

test('a purge waits until a prompt has reached the engine before it cancels the turn', async (t) => {
  const promptAnswer = Promise.withResolvers<{ accepted: boolean }>();
  const { purge, prompt, clock, calls } = openBridge(t, { sessionPrompt: () => promptAnswer.promise });
  const sent = prompt('r1');
  await clock.advance(0);
  const purged = purge();
  // Stays below the 10 seconds for which the purge waits for a prompt on its way. No cancellation
  // may be sent yet, because the engine doesn't have the prompt.
  await clock.advance(5_000);
  assert.deepEqual(calls, []);
  promptAnswer.resolve({ accepted: true });
  // The purge looks every 50 ms whether the prompt has arrived, so 100 ms is enough for it to
  // notice.
  await clock.advance(100);
  assert.partialDeepStrictEqual(await sent, { ok: false });
  assert.deepEqual([await purged, calls.at(-1)], [DONE, `cancel ${SESSION}`]);
});

test('a purge cancels the queued questions too', async (t) => {
  const { purge, prompt, clock, calls } = openBridge(t);
  for (const requestId of ['r1', 'r2', 'r3']) await prompt(requestId);
  const purged = purge();
  // Three prompts need three cancellations with a pause of 200 ms before the second and the third,
  // so 400 ms in total.
  await clock.advance(1_000);
  assert.deepEqual(await purged, DONE);
  assert.equal(calls.filter((call) => call === `cancel ${SESSION}`).length, 3);
});

test('what the engine writes after a purge is deleted when it stops, unless the session is used again', async (t) => {
  const { purge, prompt, engine, writeLog, logOf, drafts } = openBridge(t);
  await purge();
  writeLog('2026-01');
  mkdirSync(drafts);
  engine('stopped');
  assert.deepEqual([existsSync(logOf('2026-01')), existsSync(drafts)], [false, false]);

  engine('ready');
  // The cleanup at the stop above took the session off the list of purged sessions. This purge
  // puts it back, so that only the new prompt can be the reason why the files stay.
  await purge();
  await prompt('r1');
  writeLog('2026-01');
  mkdirSync(drafts);
  engine('stopped');
  assert.deepEqual([existsSync(logOf('2026-01')), existsSync(drafts)], [true, true]);
});
