// Sets up the agent bridge for tests and measurements. The page is an object that records its events. The stand-in
// engine runs as a separate process and calls a scripted model through the host's proxy.
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import type { DshBridgeEventEnvelope } from '#shared/protocol/bridgeTables.ts';
import { type DshProjectedEventDto, isTurnEnd } from '#shared/protocol/eventFields.ts';
import { createBoundedLogger } from '../../host/dsh/boundedLog.ts';
import { createBridge } from '../../host/dsh/ipcBridge/assembly.ts';
import { createTestManager, noDecisions, signedInGateway } from '../../host/dsh/ipcBridge/testBridge.ts';
import { connectToPage } from '../../host/dsh/ipcBridge.ts';
import { createDshLoopbackProxy } from '../../host/dsh/resourceContext/index.ts';
import { engineHome, startEngine, startModel } from './testEngine.ts';

/**
 * Links a page, the bridge, an engine and a model, so that a test can send requests as the page
 * does and wait for what comes back. `openBridge` starts the model first, then the proxy in front
 * of it, and writes the proxy's address into the engine's home. Requests go through `ask` to the
 * bridge, and events return through the page's `send`, which wakes `until`. The engine runs only
 * after the test has called `start`.
 */
type CleanupRegistry = Parameters<typeof startEngine>[0];

/** Creates a stand-in for the page. It records the host's events, and `until` waits until they fulfil a condition. */
function createTestPage() {
  const envelopes: DshBridgeEventEnvelope[] = [];
  let wake = () => {};
  return {
    mainFrame: { url: 'tqxapp://bundle/' },
    isDestroyed: () => false,
    on() {},
    removeListener() {},
    // The envelope is stored before `wake` is called, so the condition in `until` already sees it.
    send(_channel: string, envelope: unknown) {
      envelopes.push(envelope as DshBridgeEventEnvelope);
      wake();
    },
    // Without an id, the events of all subscriptions are returned. One envelope may hold several
    // events, and envelopes of other kinds add none.
    events(subscriptionId?: string): DshProjectedEventDto[] {
      const matching = envelopes.filter(
        (envelope) => subscriptionId === undefined || envelope.subscriptionId === subscriptionId,
      );
      return matching.flatMap(({ event }) => (event.kind === 'events' ? event.events : []));
    },
    lastEvent: () => envelopes.at(-1)?.event,
    // Returns at once if the condition is already true. There is only one `wake`, so only one
    // `until` may wait at a time.
    async until(condition: () => boolean): Promise<void> {
      while (!condition())
        await new Promise<void>((resolve) => {
          wake = resolve;
        });
    },
  };
}

export async function openBridge(t: CleanupRegistry) {
  const model = await startModel(t);
  const { manager, become } = createTestManager();
  const page = createTestPage();
  const logger = createBoundedLogger();
  const proxy = createDshLoopbackProxy({ targetBaseUrl: model.baseURL, logger });
  t.after(() => proxy.stop());
  const home = engineHome(t, await proxy.start());
  const bridge = createBridge({
    handle() {},
    getMainWindowWebContents: () => page,
    getTrustedRendererOrigin: () => 'tqxapp://bundle',
    getManager: () => manager,
    getGatewaySession: () => signedInGateway,
    logger,
    env: {},
  });
  const { dispatch, dispose } = connectToPage(Object.assign(bridge, { decisions: noDecisions }));
  t.after(dispose);

  // The token is exchanged before the manager becomes ready, so the bridge gets a client that is
  // already signed in. Each call uses the same home, so a second engine finds the sessions of the
  // first.
  async function start() {
    const engine = await startEngine(t, home);
    await engine.client.exchangeToken(engine.token);
    become('ready', engine.client);
    return engine;
  }
  // The payload is spread last, so a test can also set its own `requestId` or `protocolVersion`. A
  // refused request fails the test and shows the newest log message.
  async function ask(channel: string, payload: object = {}): Promise<Record<string, unknown> | null> {
    const caller = { sender: page, senderFrame: page.mainFrame };
    const answer = await dispatch(channel, caller, {
      protocolVersion: 0,
      requestId: randomUUID(),
      ...payload,
    });
    assert.ok(answer.ok, `${channel}: ${JSON.stringify(answer)} ${logger.snapshot().at(-1)?.message}`);
    return answer.value as Record<string, unknown> | null;
  }
  const turnEndsOf = (subscriptionId?: string) => page.events(subscriptionId).filter(isTurnEnd);
  return {
    model,
    page,
    become,
    start,
    ask,
    turnEndsOf,
    subscribe: async (sessionId: unknown) =>
      (await ask('dsh.subscribe', { sessionId }))?.subscriptionId as string,
    // Returns a condition for `page.until`. It stays true if more turns end than were asked for.
    hasEndedTurns: (count: number, subscriptionId?: string) => () =>
      turnEndsOf(subscriptionId).length >= count,
  };
}
