/*
 * Runs the objects that the page gets against a transport that keeps everything in memory, so the
 * tests need neither Electron nor a host. A request goes from a page method to the transport,
 * which records it and returns an answer chosen by the test. Events go the other way: the test
 * pushes a payload, and the registered listeners run before the push returns. Each test creates
 * its own transport, so recorded requests and listeners aren't shared between tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DSH_BRIDGE_CHANNELS } from '#shared/protocol/bridgeTables.ts';
import { SHELL_CHANNELS, SHELL_PUSH_CHANNELS } from '#shared/shellChannels.ts';
import { WORKSPACE_CHANNELS, WORKSPACE_PUSH_CHANNELS } from '#shared/workspaceChannels.ts';
import { createDesktopObject } from './desktop.ts';
import { createDshRendererSurface } from './dshBridge.ts';
import { createHollarvineDesktopObject } from './hollarvineDesktop.ts';
import type { PageTransport, PushListener } from './transport.ts';

/**
 * The listener is the map's key and the channel its value, so the size of `listeners` shows
 * whether a removal got the same function that was added. The default answer is undefined.
 */
function createRecordingTransport(answer: (payload: unknown) => unknown = () => undefined) {
  const sent: unknown[][] = [];
  const listeners = new Map<PushListener, string>();
  const transport: PageTransport = {
    // `request` is the channel followed by the payload, so a call without a payload is recorded
    // with one element. The request is recorded before the answer is made, and because the method
    // is async, an answer that throws becomes a rejected promise.
    async invoke(...request) {
      sent.push(request);
      return answer(request[1]);
    },
    addListener: (channel, listener) => void listeners.set(listener, channel),
    removeListener: (_channel, listener) => void listeners.delete(listener),
  };
  // Nothing is caught here: an exception that leaves a listener also leaves `push` and fails the
  // test.
  const push = (channel: string, payload: unknown) => {
    for (const [listener, listenedChannel] of listeners)
      if (listenedChannel === channel) listener({}, payload);
  };
  return { transport, sent, listeners, push };
}

/**
 * The surface gets functions for its events and not a channel name, so any name works here as long
 * as adding, removing and pushing use the same one.
 */
function createBridge(answer: (payload: unknown) => unknown) {
  const { transport, sent, listeners, push } = createRecordingTransport(answer);
  const bridge = createDshRendererSurface({
    invoke: transport.invoke,
    addEventListener: (listener) => transport.addListener('events', listener),
    removeEventListener: (listener) => transport.removeListener('events', listener),
  });
  return { bridge, sent, listeners, push: (payload: unknown) => push('events', payload) };
}

const SUBSCRIPTION = { protocolVersion: 0, requestId: 'r1', sessionId: 'a' };

/**
 * The one result expected both for a request that throws and for an answer of the wrong shape.
 */
const TRANSPORT_FAILURE = {
  ok: false,
  error: { code: 'internal-error', message: 'dsh bridge transport failure', retryable: true },
};

test('each workspace method sends the right payload on its own channel', async () => {
  const { transport, sent } = createRecordingTransport();
  const { localWorkspace } = createHollarvineDesktopObject(transport, {
    name: 'win32',
    getPathForFile: () => '',
  });
  // `getPathForFile` is left out because its result comes from the function passed in above, not
  // from a request.
  const { getPathForFile: _local, ...requests } = localWorkspace;
  // Methods without input get an argument too. The empty payloads expected below therefore show
  // that they drop it.
  for (const request of Object.values(requests) as ((given: unknown) => unknown)[]) await request('given');

  // The numbers differ if two methods share a channel or if a method sends nothing.
  assert.equal(new Set(sent.map(([channel]) => channel)).size, Object.keys(requests).length);
  const payloads = new Map(sent.map(([channel, ...payload]) => [channel, payload]));
  const expected = {
    'is-available': [],
    'set-identity-token': [{ token: 'given' }],
    'choose-and-create': ['given'],
    'read-binary-document-by-id': ['given'],
    'open-path': ['given'],
    'open-folder': ['given'],
    'show-in-folder': ['given'],
    'mirror-outbox-watch': ['given'],
    'mirror-outbox-list-watch': [],
    'workspace-file-mirror-record-cloud-deleted': ['given'],
  };
  for (const [name, payload] of Object.entries(expected)) {
    assert.deepEqual(payloads.get(`local-workspace:${name}`), payload, name);
  }
});

test('the page has a method for every shell and workspace channel', () => {
  const { transport, sent, listeners } = createRecordingTransport();
  // Walks nested objects and skips plain values such as strings. The empty function serves as the
  // callback of event methods and as the payload of request methods. The calls aren't awaited, so
  // a request must reach the transport during the call to be counted below.
  const callAll = (methods: object): void => {
    for (const member of Object.values(methods))
      if (typeof member === 'function') member(() => {});
      else if (typeof member === 'object') callAll(member);
  };
  callAll(createDesktopObject(transport));
  callAll(createHollarvineDesktopObject(transport, { name: 'linux', getPathForFile: () => '' }));
  const reachedChannels = new Set([...sent.map(([channel]) => channel), ...listeners.values()]);
  const tables = [SHELL_CHANNELS, SHELL_PUSH_CHANNELS, WORKSPACE_CHANNELS, WORKSPACE_PUSH_CHANNELS];
  // Comparing a filtered list with an empty one makes a failure name the channels without a
  // method. A method on a channel outside these tables isn't noticed.
  assert.deepEqual(
    tables.flatMap((table) => Object.values(table)).filter((channel) => !reachedChannels.has(channel)),
    [],
  );
});

test('getPathForFile returns a path only for file objects', () => {
  const { transport } = createRecordingTransport();
  // Throws for anything but a File, so the empty strings expected below mean that the page gets no
  // exception. A Blob is among the candidates because each File is a Blob, but not the reverse.
  const getPathForFile = (file: unknown) => {
    if (file instanceof File) return '/home/li/判决书.pdf';
    throw new TypeError('no file');
  };
  const { localWorkspace } = createHollarvineDesktopObject(transport, { name: 'linux', getPathForFile });
  const candidates = [
    new File([], '判决书.pdf'),
    new Blob([]),
    { path: '/etc/passwd' },
    '/etc/passwd',
    undefined,
  ];
  // `map` calls the method without its object and with two extra arguments, so it must work
  // without `this`.
  assert.deepEqual(candidates.map(localWorkspace.getPathForFile), ['/home/li/判决书.pdf', '', '', '', '']);
});

test("the page's callback gets the host's events until it is removed", () => {
  const { transport, push, listeners } = createRecordingTransport();
  const desktop = createDesktopObject(transport);
  const seen: unknown[] = [];
  const remove = desktop.onWindowChrome((chrome) => seen.push(chrome));
  push('desktop:window-chrome', { titleBarHeight: 40 });
  remove();
  push('desktop:window-chrome', { titleBarHeight: 32 });
  assert.equal(listeners.size, 0);

  desktop.onOpenInWindow((url) => seen.push(url));
  // The empty string and the number must be dropped before the page's callback, which gets only
  // the third value.
  for (const url of ['', 7, 'tqxapp://bundle/cases']) push('desktop:open-in-window', url);
  assert.deepEqual(seen, [{ titleBarHeight: 40 }, 'tqxapp://bundle/cases']);
});

test('the page has a method for every agent channel, and gets an error result if a request fails', async () => {
  const { bridge, sent } = createBridge(() => {
    throw new Error('No handler registered');
  });
  // `subscribe` needs a callback as its second argument, so it is called separately.
  const { subscribe, ...methods } = bridge;
  for (const request of Object.values(methods) as ((payload: unknown) => Promise<unknown>)[]) {
    assert.deepEqual(await request({ requestId: 'r1' }), TRANSPORT_FAILURE);
  }
  assert.deepEqual(await subscribe(SUBSCRIPTION, () => {}), TRANSPORT_FAILURE);
  // Sorted lists are compared instead of sets, so a channel that is used twice fails the test as
  // well.
  assert.deepEqual(sent.map(([channel]) => channel).sort(), [...DSH_BRIDGE_CHANNELS].sort());
  // The first request was given a `requestId`, but only the protocol version is sent. This relies
  // on the status method being the first one of the bridge.
  assert.deepEqual(sent[0], ['dsh.status', { protocolVersion: 0 }]);
});

test('a subscription gets only its own events, and none after it has ended', async () => {
  const { bridge, sent, push, listeners } = createBridge(() => ({
    ok: true,
    value: { subscriptionId: 's1' },
  }));
  const receivedKinds: unknown[] = [];
  // The callback throws after noting the event. The later event must still arrive, and the
  // exception must not reach `push`.
  const subscription = await bridge.subscribe(SUBSCRIPTION, (event: { kind: string }) => {
    receivedKinds.push(event.kind);
    throw new Error('a fault of the page');
  });
  assert.ok(subscription.ok);
  push({ subscriptionId: 's1', event: { kind: 'events' } });
  // An event with another subscription's id and an empty payload must both be ignored without an
  // error.
  push({ subscriptionId: 's2', event: { kind: 'stream-end' } });
  push(null);
  push({ subscriptionId: 's1', event: { kind: 'stream-error' } });
  subscription.unsubscribe();
  // The second call must do nothing: the check below expects a single unsubscribe request.
  subscription.unsubscribe();
  push({ subscriptionId: 's1', event: { kind: 'late' } });

  assert.deepEqual(receivedKinds, ['events', 'stream-error']);
  assert.equal(listeners.size, 0);
  // The first recorded request is the subscription itself, so it is cut off.
  assert.deepEqual(sent.slice(1), [
    ['dsh.subscribe', { protocolVersion: 0, op: 'unsubscribe', subscriptionId: 's1' }],
  ]);
});

test('a refused subscription returns the error and leaves no listener behind', async () => {
  const error = { code: 'runtime-unavailable', message: 'not ready', retryable: true };
  // Pairs of the host's answer and the result for the page. Only a complete refusal is passed on
  // as it is. A success without a subscription id, a refusal without an error and a plain string
  // all become the transport failure.
  const cases: [unknown, unknown][] = [
    [
      { ok: false, error },
      { ok: false, error },
    ],
    [{ ok: true, value: {} }, TRANSPORT_FAILURE],
    [{ ok: false }, TRANSPORT_FAILURE],
    ['ok', TRANSPORT_FAILURE],
  ];
  for (const [answer, expected] of cases) {
    const { bridge, listeners } = createBridge(() => answer);
    assert.deepEqual(await bridge.subscribe(SUBSCRIPTION, () => {}), expected);
    assert.equal(listeners.size, 0);
  }
});
