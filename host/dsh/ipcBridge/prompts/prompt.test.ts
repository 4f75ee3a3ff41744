/*
 * Sends prompts through a test bridge and checks what the page is answered, what reaches the
 * engine, and whose files, settings and cloud work apply at a given moment. The tests play the
 * engine by hand: `session.start()` and `session.end()` move its turns, and `engine()` sets its
 * state. Time moves with `clock.advance`, so limits and polls pass without real waiting. The order
 * of these calls is the scenario itself, because moving a prompt across the start or end of a turn
 * changes the turn it is matched to.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { registerLocalWorkspaceEntryPoints } from '../../../localWorkspace/access.ts';
import type { LocalApprovalAsk } from '../../permissionBroker/approvalChannel.ts';
import type { PromptFileResolution } from '../../resourceContext/attachedFiles.ts';
import { isAiReadAuthorizedForSession } from '../../resourceContext/index.ts';
import { SidecarRpcError } from '../../sidecarProtocol.ts';
import { authorizeFileCall, includesFileToMask } from '../../tools/guardedFiles.ts';
import { resetSharedToolServices } from '../../tools/toolServices.ts';
import { createDshTurnContextRegistry } from '../../turnContext/turnContext.ts';
import type { BridgeGatewaySession } from '../deps.ts';
import { registerTestCloudAgent } from '../services/testServices.ts';
import { createTestBridge, noDecisions, SESSION } from '../testBridge.ts';
import type { PromptFiles } from './promptFiles.ts';

// Some tests register a cloud agent among the shared tool services. Without this reset, a later
// test could still reach the agent of an earlier one.
afterEach(resetSharedToolServices);

/**
 * Builds the whole answer, because the tests compare with `deepEqual`: a changed code, text or
 * `retryable` flag fails them.
 */
const refusal = (code: string, message: string, retryable: boolean) => ({
  ok: false,
  error: { code, message, retryable },
});
/**
 * The same answer covers two cases: another prompt is being sent, or the prompt asks for a model
 * while a turn is running or awaited.
 */
const BUSY = refusal('runtime-unavailable', '当前回答尚未结束，请稍后发送', true);
const STOPPED = refusal('runtime-unavailable', '已取消发送', true);
const ACCEPTED = { ok: true, value: null };

/**
 * `file` must be a single digit, so that the id gets 32 characters: 1 gives `lf_` and 32 ones, but
 * 10 would give 64 characters.
 */
const fileUri = (file: number) => `local://lws_${'0'.repeat(32)}/lf_${`${file}`.repeat(32)}`;
const resourceRefs = ['甲.docx', '乙.pdf'].map((displayName, index) => ({
  uri: fileUri(index),
  kind: 'workspace-file',
  origin: 'local',
  displayName,
  permissions: ['read'],
}));

/** Returns the text of the first of two files, and reports the second as unreadable. */
const promptFiles: PromptFiles = { resolve: readFirst };
async function readFirst(): Promise<PromptFileResolution> {
  // The address is that of the first entry in `resourceRefs`, so tests that derive a file id from
  // `fileUri(0)` mean this file.
  const file = { resourceIndex: 1, uri: fileUri(0), displayName: '甲.docx', mediaType: 'text/plain' };
  return {
    ok: true,
    files: [
      {
        ...file,
        contentVersion: `sha256:${'0'.repeat(64)}`,
        content: '合同',
        truncated: false,
        byteLength: 6,
      },
    ],
    droppedFiles: [{ displayName: '乙.pdf', message: '无法读取' }],
  };
}

test('a prompt waits until the engine is ready, and fails with the reason if that takes too long', async () => {
  // Has just the two methods that these cases need, hence the cast. `canStart` and `status` are
  // set separately, so that a gateway can be active while the engine still isn't ready.
  const createGateway = (status: string, canStart: boolean) =>
    ({ canStartNewTurn: () => canStart, health: () => ({ status }) }) as unknown as BridgeGatewaySession;
  const waitDeps = { promptReadinessWaitMs: 1000, promptReadinessPollMs: 400 };

  const turnContextRegistry = createDshTurnContextRegistry();
  let activeWorkspace: string | null = null;
  // Reads the variable at the time of the call, so the test can switch the open case between two
  // steps by assigning to `activeWorkspace`.
  const getApprovalWorkspaceContext = async () => ({
    ownerScope: () => 'user',
    activeWorkspaceId: () => activeWorkspace,
  });
  const { engine, prompt, clock, calls } = createTestBridge({
    deps: { ...waitDeps, turnContextRegistry, getApprovalWorkspaceContext },
  });
  engine('starting');
  // The runtime is needed for the check at the end: `freezeSettings` registers a turn context only
  // for a prompt whose runtime is one of `DSH_TURN_CONTEXT_RUNTIMES`.
  const first = prompt('r0', { sessionId: 'dshs_0', selectedRuntime: 'dsh_agent' });
  await clock.advance(400);
  activeWorkspace = 'w1';
  const waiting = prompt('r1', { selectedRuntime: 'dsh_agent' });
  await clock.advance(400);
  activeWorkspace = 'w2';
  // r0 was asked at 0 ms and r1 at 400 ms. The engine gets ready at 800 ms, which is within the
  // 1000 ms limit of both.
  engine('ready');
  await clock.advance(400);
  assert.deepEqual([await first, await waiting], [ACCEPTED, ACCEPTED]);
  assert.deepEqual(calls, ['prompt r0', 'prompt r1']);
  assert.equal(
    turnContextRegistry.lookup('dshs_0', 'r0')?.workspaceId,
    'w2',
    'no case was open when the question was asked, so it belongs to the next one',
  );
  // w2 was open by the time r1 was sent, but a case that was open when the question was asked wins
  // over a later one.
  assert.equal(turnContextRegistry.lookup(SESSION, 'r1')?.workspaceId, 'w1');

  const unavailable = refusal('runtime-unavailable', 'dsh sidecar runtime unavailable', true);
  // The engine stays in `starting` in all four cases, so the gateway alone decides the reason. An
  // expired sign-in is the one that waiting can't cure, so its answer isn't retryable and asks the
  // user to sign in.
  const cases: [BridgeGatewaySession | null, object][] = [
    [null, unavailable],
    [createGateway('active', true), unavailable],
    [createGateway('unconfigured', false), unavailable],
    [createGateway('expired', false), refusal('auth-required', '登录状态已失效，请重新登录后再试', false)],
  ];
  for (const [gateway, expected] of cases) {
    const unreadyBridge = createTestBridge({ deps: { ...waitDeps, getGatewaySession: () => gateway } });
    unreadyBridge.engine('starting');
    const answer = unreadyBridge.prompt('r1');
    // Goes past the limit of 1000 ms, as three polls of 400 ms.
    await unreadyBridge.clock.advance(1200);
    assert.deepEqual(await answer, expected);
  }
});

test('if the engine has failed to start, a question makes the host start it again', async () => {
  const waitDeps = { promptReadinessWaitMs: 1000, promptReadinessPollMs: 400 };
  const { engine, prompt, clock, calls } = createTestBridge({ deps: waitDeps });
  engine('degraded');
  const waiting = prompt('r1');
  await clock.advance(400);
  engine('ready');
  await clock.advance(400);
  assert.deepEqual(await waiting, ACCEPTED);
  // There is a single retry, although 400 ms pass before the engine is ready, and it comes before
  // the prompt.
  assert.deepEqual(calls, ['retry', 'prompt r1']);
});

test('a prompt is refused while another is being sent, or if it would change the model during a turn', async () => {
  const selected: string[] = [];
  const { session, prompt, subscribe, clock } = createTestBridge({
    client: {
      // Reports the default model whatever was asked for. So choosing the other model counts as
      // failed, and choosing the default one succeeds.
      async sessionSelectModel({ provider, model }) {
        selected.push(model);
        return { selected: { provider, model: 'hollarvine-default' } };
      },
    },
  });
  await subscribe();
  assert.deepEqual(await Promise.all([prompt('r1'), prompt('r2')]), [ACCEPTED, BUSY]);
  const switching = { modelAlias: 'hollarvine-model-x' };
  // r1 has been accepted, but its turn hasn't begun. A change of the model now would still affect
  // that answer, so it is refused just as during the turn.
  assert.deepEqual(await prompt('r3', switching), BUSY);
  session.start();
  // Asks for no model, so it may wait behind the running turn.
  assert.deepEqual(await prompt('r4'), ACCEPTED);
  session.end();
  // The turn of r1 has ended, but r4 is still waiting for its own. The change stays blocked until
  // that turn has ended too.
  assert.deepEqual(await prompt('r5', switching), BUSY);
  session.start();
  session.end();
  const notSwitched = refusal('sidecar-rpc-failed', '所选模型未生效，请重新选择后重试', false);
  assert.deepEqual(await prompt('r6', switching), notSwitched);
  assert.deepEqual(await prompt('r7', { modelAlias: 'hollarvine-default' }), ACCEPTED);
  // The first entry comes from r6 and the second from r7. r3 and r5 left none, so they were
  // refused before the engine was asked to change anything.
  assert.deepEqual(selected, ['hollarvine-model-x', 'hollarvine-default']);
  // The engine never starts a turn for r7. After 30 seconds, that prompt no longer blocks a change of the model.
  await clock.advance(30_000);
  // r8 names a model on purpose: a prompt without one would be accepted behind r7 anyway and would
  // prove nothing about the 30 seconds.
  assert.deepEqual(await prompt('r8', { modelAlias: 'hollarvine-default' }), ACCEPTED);
});

/**
 * Registers a cloud agent that stores the chosen cloud work, as the real service does. `delegated` lists the ended
 * turns, except cancelled ones, each with the work that was chosen for it.
 */
function registerCloudAgent() {
  // The callbacks change this same object after it has been returned, so a test can read the
  // current state from it at any step.
  const agent = { intent: '', delegated: [] as string[] };
  registerTestCloudAgent({
    noteTurnDelegationIntent({ question }) {
      agent.intent = question;
    },
    // Joins the end of the turn's key with the intent stored at that moment, for example `1 甲`. If
    // the intent of a waiting prompt were stored too early, the entry for the first turn would
    // read `1 乙`.
    autoDelegateOnTurnTerminal: ({ turnKey }) =>
      void agent.delegated.push(`${turnKey.at(-1)} ${agent.intent}`),
    clearTurnTerminal() {
      agent.intent = '';
    },
  });
  return agent;
}

const delegation = (question: string) => ({ capabilityId: 'legal.contract.review', question });

/** Sends a second prompt while the first is being answered. The page can leave before or after the second prompt. */
async function askTwice(pageLeaves?: 'before' | 'after'): Promise<void> {
  const agent = registerCloudAgent();
  const turnContextRegistry = createDshTurnContextRegistry();
  let activeWorkspace = 'w1';
  const { session, prompt, subscribe, unsubscribe, request, contextStore } = createTestBridge({
    deps: {
      turnContextRegistry,
      getApprovalWorkspaceContext: async () => ({
        ownerScope: () => 'user',
        activeWorkspaceId: () => activeWorkspace,
      }),
    },
    parts: () => ({ promptFiles }),
  });
  // Reads three things that exist once per session, not once per prompt: the active files, the
  // cloud work and the permission to read. They must change hands together when the next prompt's
  // turn comes.
  const readCurrentSettings = () => [
    contextStore.findActiveBySession(SESSION)?.requestId,
    agent.intent,
    isAiReadAuthorizedForSession(SESSION),
  ];
  const selectedRuntime = 'dsh_agent';
  const view = await subscribe();
  await prompt('r1', { resourceRefs, selectedRuntime, delegation: delegation('甲') });
  session.start();
  await request('dsh.accessMode', { op: 'set', aiRead: false });
  activeWorkspace = 'w2';
  if (pageLeaves === 'before') await unsubscribe(view);
  // Sent while reading is forbidden and w2 is open. Both are changed or compared later, to show
  // that r2 keeps what was valid when it was sent.
  const answer = await prompt('r2', { resourceRefs, selectedRuntime, delegation: delegation('乙') });
  await request('dsh.accessMode', { op: 'set', aiRead: true });
  const droppedFiles = [{ displayName: '乙.pdf', message: '无法读取' }];
  assert.deepEqual(answer, { ok: true, value: { droppedFiles } });
  // r2 has been accepted, yet everything still belongs to r1. Reading is allowed, because r1 was
  // sent with permission and the permission has just been given back.
  assert.deepEqual(readCurrentSettings(), ['r1', '甲', true]);
  if (pageLeaves === 'after') await unsubscribe(view);
  if (pageLeaves) session.dropStreams();
  session.end();
  // The settings of r2 apply from the end of the first turn, before the second one starts. This
  // holds without a page too, since the page subscribes again further down.
  assert.deepEqual(readCurrentSettings(), ['r2', '乙', false]);
  session.start();
  session.end();
  if (pageLeaves) await subscribe();
  assert.deepEqual([contextStore.size(), agent.intent], [0, '']);
  assert.deepEqual(agent.delegated, ['1 甲', '2 乙']);
  // Unlike the files, which are gone by now, the turn contexts can still be looked up after both
  // turns have ended.
  assert.deepEqual(
    ['r1', 'r2'].map((requestId) => turnContextRegistry.lookup(SESSION, requestId)?.workspaceId),
    ['w1', 'w2'],
  );
}

test('a waiting prompt keeps its files, settings and intent until its own turn has ended', () => askTwice());

for (const moment of ['before', 'after'] as const)
  test(`a waiting prompt gets its own files and settings, even if the page left ${moment} it was sent`, () =>
    askTwice(moment));

test('the host looks for changed files before sending a question, and again if the question had to wait', async (t) => {
  let activeWorkspace: string | null = 'w1';
  const getApprovalWorkspaceContext = async () => ({
    ownerScope: () => 'user',
    activeWorkspaceId: () => activeWorkspace,
  });
  const { session, prompt, subscribe, calls } = createTestBridge({ deps: { getApprovalWorkspaceContext } });
  // Writes to the same list as the prompts, so the checks below also cover the order of looking
  // and sending.
  const findChanges = async (workspaceId: string) => void calls.push(`look through ${workspaceId}`);
  t.after(registerLocalWorkspaceEntryPoints({ getDshLocalWorkspaceAccess: () => null, findChanges }));
  await subscribe();
  await prompt('r1');
  session.start();
  activeWorkspace = 'w2';
  await prompt('r2');
  // `splice(0)` empties the list, so the next check sees just the calls made after this point. r1
  // didn't have to wait, so its start added no second look.
  assert.deepEqual(calls.splice(0), ['look through w1', 'prompt r1', 'look through w2', 'prompt r2']);
  activeWorkspace = null;
  session.end();
  // r2 begins here and looks through w2, the case from when it was asked, although no case is open
  // any more.
  assert.deepEqual(calls.splice(0), ['look through w2']);
  session.start();
  session.end();
  await prompt('r3');
  assert.deepEqual(calls, ['prompt r3']);
});

test('the end of a turn that began before a prompt was sent doesn’t remove the prompt’s files', async () => {
  const { session, prompt, subscribe, clock, contextStore } = createTestBridge({
    parts: () => ({ promptFiles }),
  });
  session.start();
  // Puts the start of the turn a millisecond before the prompt. No page has subscribed yet at
  // either moment.
  await clock.advance(1);
  await prompt('r1', { resourceRefs });
  await subscribe();
  session.end();
  assert.equal(contextStore.size(), 1);
  session.start();
  session.end();
  assert.equal(contextStore.size(), 0);
});

test('turns that ended while no page was open are matched to their own prompts when a page opens', async () => {
  const agent = registerCloudAgent();
  const { session, prompt, subscribe, unsubscribe, clock } = createTestBridge();
  const view = await subscribe();
  await prompt('r1', { delegation: delegation('甲') });
  session.start();
  await prompt('r2', { delegation: delegation('乙') });
  await unsubscribe(view);
  session.end();
  await clock.advance(1);
  session.start();
  session.end('cancelled');
  await prompt('r3', { delegation: delegation('丙') });
  session.start();
  await subscribe();
  // The third turn is running, so the intent is that of r3. The second turn was cancelled and
  // leaves no entry. Matching the ended turns to the wrong prompts would show up as `1 乙` or a
  // wrong intent.
  assert.deepEqual(agent, { intent: '丙', delegated: ['1 甲'] });
});

test('a prompt that the page sends twice isn’t matched to the turn of another prompt', async () => {
  let wasAnswerLost = false;
  const { session, prompt, subscribe, request, contextStore } = createTestBridge({
    parts: () => ({ promptFiles }),
    client: {
      // Fails once for `lost` and accepts it when it is sent again, as when the page repeats a
      // prompt after a broken connection.
      async sessionPrompt({ requestId }) {
        if (requestId === 'lost' && !wasAnswerLost) {
          wasAnswerLost = true;
          throw new SidecarRpcError('transport-unreachable', '');
        }
        return { accepted: true };
      },
    },
  });
  const readCurrentSettings = () => [
    contextStore.findActiveBySession(SESSION)?.requestId,
    isAiReadAuthorizedForSession(SESSION),
  ];
  await subscribe();
  // If a repeated prompt were still waiting for a turn, the turn started here would be given to
  // it, and its id would appear instead of `requestId`. Reading is allowed again before the end,
  // so that the next step starts from the same state.
  const askInNextTurn = async (requestId: string) => {
    await request('dsh.accessMode', { op: 'set', aiRead: false });
    await prompt(requestId, { resourceRefs });
    session.start();
    assert.deepEqual(readCurrentSettings(), [requestId, false]);
    await request('dsh.accessMode', { op: 'set', aiRead: true });
    session.end();
    assert.equal(contextStore.size(), 0);
  };

  await prompt('r1', { resourceRefs });
  session.start();
  session.end();
  // Its turn has already ended and no new one is started for it, so this copy must not claim the
  // turn of r2.
  await prompt('r1', { resourceRefs });
  await askInNextTurn('r2');

  // The engine accepts this prompt, but its response is lost.
  await prompt('lost', { resourceRefs });
  session.start();
  await prompt('lost', { resourceRefs });
  assert.deepEqual(readCurrentSettings(), ['lost', true]);
  session.end();
  await askInNextTurn('r3');
});

test('a prompt that the user stops while its files are read isn’t sent to the engine', async () => {
  // This reading never ends, so the prompt can finish only because `unlessStopped` stops waiting
  // for the work.
  const endlessReading: PromptFiles = { resolve: () => new Promise(() => {}) };
  const { prompt, request, calls, clock } = createTestBridge({
    parts: () => ({ promptFiles: endlessReading }),
    client: { sessionCancel: async () => ({ accepted: false }) },
  });
  const stopped = prompt('r1', { resourceRefs });
  await clock.advance(0);
  // The engine itself reports that it had nothing to cancel. The answer is still true, because a
  // prompt that was being sent has been stopped. The second request finds no such prompt and
  // returns false.
  assert.deepEqual(await request('dsh.cancel', { sessionId: SESSION }), {
    ok: true,
    value: { accepted: true },
  });
  assert.deepEqual(await stopped, STOPPED);
  assert.deepEqual(await request('dsh.cancel', { sessionId: SESSION }), {
    ok: true,
    value: { accepted: false },
  });
  assert.deepEqual(await prompt('r2'), ACCEPTED);
  assert.deepEqual(calls, ['prompt r2']);
});

test('stopping an answer also cancels its cloud work, even if the engine ends before it responds', async () => {
  const stopped: string[] = [];
  registerTestCloudAgent({ cancelSessionDelegations: async (sessionId) => stopped.push(sessionId) });
  const { request, engine } = createTestBridge({
    client: { sessionCancel: () => Promise.reject(new TypeError('fetch failed')) },
  });
  const failed = refusal('internal-error', 'internal error', false);
  assert.deepEqual(await request('dsh.cancel', { sessionId: SESSION }), failed);
  assert.deepEqual(stopped, [], 'the engine is still running, so the answer goes on');
  // Isn't awaited yet, so the engine is already stopped when the host handles the failed call. The
  // page gets the same error as before, but now no answer can go on, so the cloud work is
  // cancelled.
  const asked = request('dsh.cancel', { sessionId: SESSION });
  engine('stopped');
  assert.deepEqual(await asked, failed);
  assert.deepEqual(stopped, [SESSION]);
});

test('a prompt isn’t sent if the user has signed out since, even if somebody signs in again', async () => {
  let signIn: number | null = 1;
  const reading = Promise.withResolvers<PromptFileResolution>();
  let isReadingStopped = () => false;
  const resolve: PromptFiles['resolve'] = (_refs, { isStopped }) => {
    isReadingStopped = isStopped;
    return reading.promise;
  };
  const waitDeps = { promptReadinessWaitMs: 1000, createSessionReadinessWaitMs: 1000 };
  const { engine, prompt, request, calls, clock, contextStore } = createTestBridge({
    deps: { ...waitDeps, currentSignIn: () => signIn },
    parts: () => ({ promptFiles: { resolve } }),
    client: {
      async sessionCreate() {
        calls.push('create');
        return { sessionId: SESSION };
      },
    },
  });
  const signedOut = refusal('auth-required', '登录状态已失效，请重新登录后再试', false);
  const create = () => request('dsh.createSession');
  const withFiles = prompt('r1', { resourceRefs });
  await clock.advance(0);
  engine('starting');
  // r2 uses another session, because r1 is still being sent in the first one and could make the
  // host refuse it as busy.
  const earlyRequests = [prompt('r2', { sessionId: 'dshs_2' }), create()];
  await clock.advance(0);
  signIn = null;
  const lateRequests = [prompt('r3', { sessionId: 'dshs_3' }), create()];
  assert.deepEqual(await Promise.all(lateRequests), [signedOut, signedOut]);
  // Somebody signs in again. Prompts from before the sign-out stay stopped.
  signIn = 2;
  engine('ready');
  // This prompt is accepted although the files of r1 are still being read.
  assert.deepEqual(await prompt('r4'), ACCEPTED);
  assert.deepEqual(calls.splice(0), ['prompt r4']);
  // Sign-in 2 isn't sign-in 1, so the reading for r1 is told to stop although somebody is signed
  // in.
  assert.equal(isReadingStopped(), true);
  reading.resolve(await readFirst());
  await clock.advance(400);
  // The stopped prompts and the stopped creation of a session get different answers: the prompts
  // were cancelled, while the creation asks for a new sign-in.
  assert.deepEqual(await Promise.all([withFiles, ...earlyRequests]), [STOPPED, STOPPED, signedOut]);
  assert.deepEqual([calls, contextStore.size()], [[], 0]);
});

test('forbidding the model to read files works at once, allowing it works from the next prompt', async () => {
  const { session, prompt, subscribe, request } = createTestBridge();
  const setAiRead = (aiRead: boolean) => request('dsh.accessMode', { op: 'set', aiRead });
  await subscribe();
  await prompt('r1');
  session.start();
  assert.equal(isAiReadAuthorizedForSession(SESSION), true);
  await setAiRead(false);
  assert.equal(isAiReadAuthorizedForSession(SESSION), false);
  await prompt('r2');
  await setAiRead(true);
  // Reading needs both the permission stored with the prompt and the current one. r1 was sent with
  // permission, so it gets it back here. r2 was sent without, so it stays forbidden below although
  // the current setting allows reading.
  assert.equal(isAiReadAuthorizedForSession(SESSION), true);
  session.end();
  session.start();
  assert.equal(isAiReadAuthorizedForSession(SESSION), false);
  await setAiRead(false);
});

test('the model gets only the names of files to be masked, and tools must ask before they read them', async () => {
  const receivedOptions: object[] = [];
  const { session, prompt, subscribe, clock } = createTestBridge({
    parts: () => ({
      promptFiles: {
        resolve(_refs, { namesOnly }) {
          receivedOptions.push({ namesOnly });
          return readFirst();
        },
      },
    }),
  });
  const fileId = fileUri(0).split('/').at(-1)!;
  const isGuarded = () => includesFileToMask(SESSION, [fileId]);
  const masking = { resourceRefs, localToolIntent: { toolId: 'file_desensitization' } };
  await subscribe();
  await prompt('r1', { resourceRefs });
  session.start();
  assert.equal(isGuarded(), false);
  await prompt('r2', masking);
  session.end();
  session.start();
  // The end of the first turn cleared the marks that were set when r2 was accepted. The files are
  // guarded here because `onBegin` marks them again.
  assert.equal(isGuarded(), true);
  await clock.advance(1000);
  session.end();
  assert.equal(isGuarded(), false);
  assert.deepEqual(receivedOptions, [{ namesOnly: false }, { namesOnly: true }]);
});

test('the user is asked about a refused file again, until he attaches it or deletes the conversation', async () => {
  const { session, prompt, request, subscribe, unsubscribe } = createTestBridge({
    parts: () => ({ promptFiles }),
  });
  const fileId = fileUri(0).split('/').at(-1)!;
  const call = {
    requestId: 'r',
    sessionId: SESSION,
    callId: '',
    toolId: 'workspace_read',
    arguments: {},
    capabilityVersion: '',
  };
  let cards = 0;
  const authority = {
    broker: {
      // The broker allows everything, so a card appears only because `mustAsk` is set or because
      // the user refused the file earlier.
      decide: () => ({ kind: 'allow', via: 'read-only-workspace', capabilityKey: '' }) as const,
    },
    channel: {
      async askLocal({ onRefused }: LocalApprovalAsk) {
        cards += 1;
        onRefused?.();
        return 'rejected' as const;
      },
    },
  };
  const read = (mustAsk = false) =>
    authorizeFileCall(authority, call, { reason: '' }, { fileIds: [fileId], mustAsk });

  const view = await subscribe();
  await prompt('r1');
  session.start();
  await read(true);
  session.end();
  await unsubscribe(view);
  await subscribe();
  await read();
  // The second card comes from a read without `mustAsk`: the refusal outlasted both the turn and
  // the page.
  assert.equal(cards, 2);
  await prompt('r2', { resourceRefs });
  session.start();
  await read();
  assert.equal(cards, 2);
  await read(true);
  await request('dsh.purgeSession', { sessionId: SESSION });
  await read();
  // The third card comes from the read with `mustAsk`, which refuses the file again. The read
  // after the purge adds none, so the refusal was forgotten with the conversation.
  assert.equal(cards, 3);
});

test('if the engine refuses a question, the previous question is still answered', async () => {
  const agent = registerCloudAgent();
  const { session, prompt, subscribe, ends } = createTestBridge({
    client: {
      async sessionPrompt({ requestId }) {
        if (requestId === 'r2') throw new SidecarRpcError('session-busy', '');
        return { accepted: true };
      },
    },
  });
  await subscribe();
  await prompt('r1', { delegation: delegation('甲') });
  session.start();
  assert.partialDeepStrictEqual(await prompt('r2'), { ok: false });
  // The refusal of r2 must not end the running turn or clear its cloud work, because both belong
  // to r1.
  assert.deepEqual([ends(), agent], [[], { intent: '甲', delegated: [] }]);
  session.end();
  assert.deepEqual([ends(), agent.delegated], [['1 completed'], ['1 甲']]);
});

test('if a prompt can’t be sent, the page gets the reason and the prompt’s files are removed', async () => {
  const failWith = (error: Error) => async () => {
    throw error;
  };
  // Its reason, `engine said no`, doesn't reach the page, which gets a general text about the
  // permission mode instead.
  const refusingApplier = {
    ensureAppliedStrict: async () => ({ ok: false, reason: 'engine said no' }) as const,
    onTierChanged: async () => {},
    applyDeferred: async () => {},
    forgetSession: () => {},
  };
  // Each case holds the setup, the expected answer and the expected ends of turns. The running
  // turn belongs to no prompt here, so `session-busy` marks it as failed, whereas in the test
  // above the same error left the turn of r1 alone.
  const cases: [Parameters<typeof createTestBridge>[0], object, string[]][] = [
    [{}, refusal('resource-not-found', '本地工作区存储暂不可用，请稍后重试', false), []],
    [
      {
        parts: () => ({ promptFiles, decisions: { ...noDecisions, tierApplier: () => refusingApplier } }),
      },
      refusal('runtime-unavailable', '权限模式尚未生效，请稍后重试', true),
      [],
    ],
    [
      {
        parts: () => ({ promptFiles }),
        client: { sessionPrompt: failWith(new SidecarRpcError('session-busy', '')) },
      },
      refusal('sidecar-rpc-failed', 'sidecar rpc failed (session-busy)', false),
      ['1 failed DSH_RPC_FAILED'],
    ],
    [
      { parts: () => ({ promptFiles }), client: { sessionPrompt: async () => ({ accepted: false }) } },
      refusal('sidecar-rpc-failed', 'sidecar rpc returned invalid prompt info', false),
      [],
    ],
  ];
  for (const [given, expected, expectedEnds] of cases) {
    const { session, prompt, subscribe, ends, contextStore } = createTestBridge(given);
    await subscribe();
    session.start();
    assert.deepEqual(await prompt('r1', { resourceRefs }), expected);
    // Holds whether the prompt failed before the engine was asked or was refused by it. Files left
    // behind would be matched to a later turn.
    assert.equal(contextStore.size(), 0);
    assert.deepEqual(ends(), expectedEnds);
  }
});
