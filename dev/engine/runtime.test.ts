// Tests the agent's runtime as the desktop host creates it, with the stand-in backend and the stand-in engine.
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { createDshRuntimeHost } from '../../host/dsh/sidecarBootstrap.ts';
import type { SidecarClient } from '../../host/dsh/sidecarClient.ts';
import { ACCOUNTS, tokenOf } from '../backend/accounts.ts';
import { startBackend } from '../backend/backend.ts';
import type { RunningFault } from './faults.ts';
import { ENGINE_ROOT } from './testEngine.ts';

const [lin, zhou] = ACCOUNTS;

async function startRuntime(t: TestContext) {
  const folder = await mkdtemp(path.join(tmpdir(), 'runtime-'));
  // In earlier versions, other users of the computer could open this folder.
  mkdirSync(path.join(folder, 'dsh-home'), { mode: 0o755 });
  const backend = await startBackend();
  const runtime = createDshRuntimeHost({
    userDataDir: () => folder,
    tempDir: () => folder,
    resourcesPath: null,
    scriptDir: path.join(import.meta.dirname, '../../build/host'),
    origins: { web: backend.origin, businessApi: backend.origin },
    env: {
      MORVELIN_DSH_ROOT: ENGINE_ROOT,
      MORVELIN_DSH_NODE_BIN: process.execPath,
      MORVELIN_DSH_PRECHECK_TIMEOUT_MS: '0',
    },
  });
  const manager = runtime.initDshSidecar({ extraLogSink: ({ message }) => log.push(message) });
  const log: string[] = [];
  // The engine stops first, so that it no longer needs the backend and the folder when they go.
  t.after(async () => {
    await runtime.shutdownDshSidecar();
    await backend.close();
    rmSync(folder, { recursive: true, force: true });
  });
  // Checks the current state too, because the wanted one may have been reached before the call,
  // and then no change would follow.
  const waitForState = (wanted: string) =>
    new Promise<void>((resolve) => {
      if (manager.currentState === wanted) resolve();
      const unsubscribe = manager.onStateChange((state) => {
        if (state !== wanted) return;
        unsubscribe();
        resolve();
      });
    });
  // The time in the id sets repeated sign-ins of one account apart, so that each sends a request
  // id of its own.
  const signIn = (account = lin, requestId = `sign-in-${account.userId}-${performance.now()}`) =>
    runtime.initDshGatewaySession().bootstrap({ requestId, voktToken: tokenOf(account) });
  // Reads the file at each call, because its content depends on the user who is signed in.
  const patch = () =>
    readFileSync(path.join(folder, 'dsh-home/profiles/hollarvine-desktop/cordis.patch.yml'), 'utf8');
  const fault = async (name: RunningFault) => {
    const readiness = log.findLast((line) => line.startsWith('readiness')) ?? '';
    const [address] = /http:.*(?=\/\?token)/.exec(readiness) ?? [];
    // An engine that dies of the fault can't answer, so a failed request is expected here.
    await fetch(`${address}/faults`, { method: 'POST', body: name }).catch(() => {});
  };
  return { runtime, backend, manager, log, waitForState, signIn, patch, folder, fault };
}

/** Asks a question in a new session. Returns the answer, followed by the data of the event that ends the turn. */
async function ask(client: SidecarClient | null, text: string): Promise<string> {
  assert.ok(client);
  const { sessionId } = await client.sessionCreate();
  return new Promise((resolve, reject) => {
    // Each assistant message overwrites the one before, so only the last one is returned. The
    // stream is opened before the prompt is sent; otherwise the first events could be missed. A
    // turn that ends with an error still resolves; only a failed call rejects.
    let answer = '';
    client
      .followSession(sessionId, {
        onEvent({ type, data }) {
          if (type === 'assistant/message') answer = JSON.stringify(data);
          if (type === 'turn/end') resolve(`${answer} ${JSON.stringify(data)}`);
        },
      })
      .then(() =>
        client.sessionPrompt({
          requestId: text,
          sessionId,
          mode: 'queue',
          content: [{ type: 'text', text }],
        }),
      )
      .catch(reject);
  });
}

test('two sign-ins at once start the engine only once, and it answers through the gateway', async (t) => {
  const { manager, backend, waitForState, signIn, log, patch, folder } = await startRuntime(t);
  assert.equal(manager.currentState, 'stopped');
  // The mask drops the file type and keeps the permissions. The folder was created with 0o755, so
  // the host must have narrowed it before anyone signs in.
  assert.equal(
    statSync(path.join(folder, 'dsh-home')).mode & 0o777,
    0o700,
    'other users of the computer can open the folder',
  );
  // Neither sign-in waits for the other, so both are under way when the engine has to be started.
  const outcomes = await Promise.all([signIn(), signIn()]);
  assert.ok(outcomes.every(({ ok }) => ok));
  await waitForState('ready');
  assert.match(await ask(manager.getClient(), '租赁合同到期后怎么办'), /租赁合同到期后怎么办.*completed/);
  assert.equal(backend.credentials.valid().length, 1);
  assert.match(patch(), /tool-legal-retrieval/);
  assert.equal(log.filter((line) => line === 'state -> starting').length, 1);
  for (const secret of [tokenOf(lin), ...backend.credentials.valid()])
    assert.ok(!log.join('\n').includes(secret));
});

test('a renewed token of the same user doesn’t interrupt the running answer', async (t) => {
  const { runtime, manager, backend, waitForState, signIn, log } = await startRuntime(t);
  await signIn();
  await waitForState('ready');
  // The model holds its answer back until `letGo`, so the renewal falls in the middle of the turn.
  backend.models.hold();
  const answer = ask(manager.getClient(), '租赁合同到期后怎么办');
  // `setImmediate` lets the event loop handle the network between two checks; a loop over resolved
  // promises would block it.
  while (backend.models.received.length === 0) await new Promise(setImmediate);
  const renewed = { requestId: 'renewed', voktToken: `${tokenOf(lin)}-2` };
  assert.ok((await runtime.initDshGatewaySession().bootstrap(renewed)).ok);
  // Still the one start from the first sign-in, although the host now has the new token.
  assert.equal(log.filter((line) => line === 'state -> starting').length, 1);
  assert.equal(runtime.initDshGatewaySession().currentVoktTokenSnapshot(), renewed.voktToken);
  backend.models.letGo();
  assert.match(await answer, /completed/);
});

test('the next user gets an engine, tools and a credential of his own', async (t) => {
  const { runtime, manager, backend, waitForState, signIn, patch } = await startRuntime(t);
  await signIn(lin);
  await waitForState('ready');
  const [firstCredential] = backend.credentials.valid();
  await runtime.endDshSession();
  assert.equal(manager.currentState, 'stopped');
  assert.deepEqual(backend.credentials.valid(), []);
  assert.equal(runtime.initDshGatewaySession().currentVoktTokenSnapshot(), null);

  assert.ok((await signIn(zhou)).ok);
  await waitForState('ready');
  assert.equal(backend.credentials.valid().length, 1);
  assert.notEqual(backend.credentials.valid()[0], firstCredential);
  // The patch must belong to the second account, which gets no `tool-web-search`.
  assert.doesNotMatch(patch(), /tool-web-search/);
  await ask(manager.getClient(), '你好');
  assert.equal(backend.models.received.at(-1)?.authorization, `Bearer ${backend.credentials.valid()[0]}`);
});

test('a second user who signs in without a sign-out ends the first one’s session', async (t) => {
  const { runtime, backend, waitForState, signIn, patch } = await startRuntime(t);
  await signIn(lin);
  await waitForState('ready');
  assert.ok((await signIn(zhou)).ok);
  await waitForState('ready');
  // Comparing the whole list proves two things at once: the first user's credential is gone, and
  // the second user's is the one in use.
  assert.deepEqual(backend.credentials.valid(), [runtime.initDshGatewaySession().currentCredentialToken()]);
  assert.doesNotMatch(patch(), /tool-web-search/);
});

test('if a credential is revoked elsewhere, one question fails, and the next one uses a new credential', async (t) => {
  const { backend, manager, waitForState, signIn } = await startRuntime(t);
  await signIn();
  await waitForState('ready');
  const [token] = backend.credentials.valid();
  backend.credentials.revoke(lin, { token });
  // Has to be set up before the question, because the engine can stop and start again while the
  // question is still open.
  const restarted = waitForState('stopped').then(() => waitForState('ready'));
  // The failure must come as the end of the turn; a rejected call would fail the test here.
  await ask(manager.getClient(), '第一问');
  await restarted;
  const [replacement] = backend.credentials.valid();
  assert.notEqual(replacement, token);
  await ask(manager.getClient(), '第二问');
  assert.equal(backend.models.received.at(-1)?.authorization, `Bearer ${replacement}`);
});

test('an engine that rejects its cookie is restarted once, with the same credential', async (t) => {
  const { backend, manager, waitForState, signIn, fault, log } = await startRuntime(t);
  await signIn();
  await waitForState('ready');
  const [token] = backend.credentials.valid();
  // Keeps the client of the first engine. After the restart it must fail, while a fresh one from
  // the manager works.
  const client = manager.getClient();
  await fault('forget-cookies');
  const restarted = waitForState('stopped').then(() => waitForState('ready'));
  // Two refusals at once must lead to a single restart. The log then counts two starts: the first
  // one and this one.
  const refusals = [1, 2].map(() => assert.rejects(ask(client, '第一问'), { name: 'SidecarAuthError' }));
  await Promise.all([...refusals, restarted]);
  await assert.rejects(ask(client, '给旧引擎的一问'));
  assert.match(await ask(manager.getClient(), '第二问'), /第二问.*completed/);
  assert.deepEqual(backend.credentials.valid(), [token]);
  assert.equal(log.filter((line) => line === 'state -> starting').length, 2);
});

test('after two crashes, the engine’s credential is revoked, and the next sign-in starts the engine with a new one', async (t) => {
  const { backend, manager, waitForState, signIn, fault } = await startRuntime(t);
  await signIn();
  await waitForState('ready');
  // In the first round, the engine dies, goes back to `starting` and becomes ready. In the second,
  // it dies again and ends up `crashed`, with no further restart.
  for (const next of ['starting', 'crashed']) {
    await fault('die');
    await waitForState(next);
    if (next === 'starting') await waitForState('ready');
  }
  assert.ok((await signIn()).ok);
  await waitForState('ready');
  // If the crashed engine's credential were still valid beside the new one, the list would hold
  // two.
  assert.deepEqual(backend.credentials.valid(), [manager.gatewayDeliveryState().deliveredToken]);
});
