/*
 * Sends page requests through a whole bridge built by `createTestBridge`, with single dependencies
 * replaced to bring about one condition. Requests go in through the registered listeners,
 * `bridge.dispatch` or the `request` helper; what comes out is the answer for the page and,
 * separately, the log. Where the log is checked, it is compared completely and in order. The last
 * test follows the bridge to its end and looks at what it leaves behind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  DSH_BRIDGE_CHANNELS,
  type DshBridgeChannel,
  type DshBridgeResult,
} from '#shared/protocol/bridgeTables.ts';
import type { Caller } from '../../../common/callerCheck.ts';
import { createTestBridge, noDecisions, SESSION } from '../testBridge.ts';

test('every channel has a listener, and requests from other pages or on unknown channels are refused', async () => {
  const listeners = new Map<DshBridgeChannel, (caller: Caller, input: unknown) => Promise<DshBridgeResult>>();
  const { bridge, page, log } = createTestBridge({
    deps: { handle: (channel, listener) => void listeners.set(channel, listener) },
  });
  // A Map keeps the order of insertion, so the listeners must also be registered in the order of
  // the channel table.
  assert.deepEqual([...listeners.keys()], DSH_BRIDGE_CHANNELS);
  const caller = { sender: page, senderFrame: page.mainFrame };
  const status = { protocolVersion: 0 };
  assert.deepEqual(await listeners.get('dsh.status')?.(caller, status), {
    ok: true,
    value: { status: 'ready', protocolVersion: 0 },
  });
  // Each case spoils one thing. The second caller has the right page but a different frame object,
  // the third the right frame but a different page.
  const refusedCases = [
    ['dsh.deleteEverything', caller, 'unknown ipc channel'],
    ['dsh.status', { ...caller, senderFrame: { url: 'tqxapp://bundle/' } }, 'untrusted ipc caller'],
    ['dsh.status', { ...caller, sender: {} }, 'untrusted ipc caller'],
  ] as const;
  // An unknown channel has no listener to call, so these requests go straight to `dispatch`.
  for (const [channel, from, message] of refusedCases)
    assert.partialDeepStrictEqual(await bridge.dispatch(channel, from, status), { error: { message } });
  // The log is compared whole, so the accepted status request above must not have logged anything.
  assert.deepEqual(log, [
    'warn dsh bridge rejected unknown channel: dsh.deleteEverything',
    'warn dsh bridge origin rejected: sender frame is not the main frame',
    'warn dsh bridge origin rejected: sender is not the main window page',
  ]);
});

test('if a handler throws, the page gets only a general error, and the log contains no token', async () => {
  const fault = new Error('no luck with http://127.0.0.1:1/?token=abcdefgh');
  const { request, log } = createTestBridge({
    parts: () => ({ decisions: { ...noDecisions, decideApproval: () => Promise.reject(fault) } }),
  });
  // The id has to pass the payload check, or the request would be refused before it reaches the
  // handler that fails.
  const decision = { approvalId: `apr_${'0'.repeat(32)}`, decision: 'reject' };
  assert.deepEqual(await request('dsh.decideApproval', decision), {
    ok: false,
    error: { code: 'internal-error', message: 'internal error', retryable: false },
  });
  assert.deepEqual(log, [
    'error dsh.decideApproval handler failed: no luck with http://127.0.0.1:1/?token=<redacted>',
  ]);
});

test('if the engine or a service is missing, requests fail with the right message or return empty lists', async () => {
  const { request, engine } = createTestBridge({ deps: { getGatewaySession: () => null } });
  engine('starting');
  const runtimeMessage = 'dsh sidecar runtime unavailable';
  // The second `dsh.createSession` shows the order of the checks: a malformed id is reported even
  // though the engine is missing too.
  const requests: [DshBridgeChannel, object, string][] = [
    ['dsh.createSession', {}, runtimeMessage],
    ['dsh.createSession', { sessionId: 'a:turn:1' }, 'sessionId must be a non-empty id'],
    ['dsh.cancel', { sessionId: SESSION }, runtimeMessage],
    ['dsh.subscribe', { sessionId: SESSION }, runtimeMessage],
    [
      'dsh.bindResources',
      { sessionId: SESSION, bindings: [] },
      'channel is a reserved interface slot (S1-02)',
    ],
    ['dsh.bootstrapGatewaySession', { voktToken: 't' }, runtimeMessage],
    ['dsh.artifacts', { op: 'list-candidates', sessionId: SESSION }, runtimeMessage],
    [
      'dsh:legal-retrieval-supplement',
      { sessionId: SESSION, turnRequestId: 't', queries: ['q'] },
      runtimeMessage,
    ],
    [
      'dsh.exportConversation',
      { title: 't', format: 'pdf', messages: [{ role: 'user', content: 'c' }] },
      'document worker unavailable',
    ],
  ];
  for (const [channel, payload, message] of requests)
    assert.partialDeepStrictEqual(await request(channel, payload), { error: { message } }, channel);
  assert.deepEqual(await request('dsh.spawnRuns', { sessionId: SESSION }), { ok: true, value: { runs: [] } });
  assert.deepEqual(await request('dsh.cloudDelegateConversations'), {
    ok: true,
    value: { conversationIds: [] },
  });
});

test('after the bridge is disposed, no timers and subscriptions are left', async () => {
  const { bridge, session, prompt, subscribe, clock } = createTestBridge();
  await subscribe();
  await prompt('r1');
  session.start();
  await clock.advance(300);
  // One timer must be pending here, or the empty list after `dispose` would prove nothing.
  // Disposing twice must do no harm.
  assert.equal(clock.pending().length, 1);
  for (let time = 0; time < 2; time += 1) bridge.dispose();
  assert.deepEqual([clock.pending(), bridge.registry.size], [[], 0]);
});
