// A bridge for tests. Its page records the events that it receives, and the test decides what happens in the engine.
import type { DshBridgeResult, DshBridgeStreamEvent } from '#shared/protocol/bridgeTables.ts';
import { isTurnEnd } from '#shared/protocol/eventFields.ts';
import { createTestClock } from '../../common/testClock.ts';
import { connectToPage } from '../ipcBridge.ts';
import { createResourceContextStore } from '../resourceContext/index.ts';
import type { SidecarFollowHandlers } from '../sidecarClient/sidecarStreams.ts';
import type { SidecarState } from '../sidecarManager.ts';
import { createBridge } from './assembly.ts';
import type { Bridge, ReplaceableParts } from './bridge.ts';
import type { BridgeGatewaySession, DshIpcBridgeDeps, EngineClient, EngineManager } from './deps.ts';
import { ok } from './results.ts';
import type { UserDecisions } from './services/userDecisions.ts';

/**
 * `prompt` and `subscribe` use this id unless the payload of `prompt` names another. The simulated
 * engine ignores ids: each followed session gets the same records.
 */
export const SESSION = 'dshs_1';

export const signedInGateway: BridgeGatewaySession = {
  canStartNewTurn: () => true,
  bootstrap: async () => ({ ok: true, summary: { expiresAt: 0, runtimeStatus: 'active' } }),
};

/** Replaces the manager of the engine's process. The test changes the engine's state with `become`. */
export function createTestManager(calls: string[] = []) {
  const listeners = new Set<Parameters<EngineManager['onStateChange']>[0]>();
  let status: SidecarState = 'stopped';
  let client: EngineClient | null = null;
  const manager: EngineManager = {
    health: () => ({ status, protocolVersion: 0 }),
    retry: async () => void calls.push('retry'),
    // The client is returned only in the state `ready`. After `engine('stopped')` this gives null,
    // although `become` was handed a client.
    getClient: () => (status === 'ready' ? client : null),
    onStateChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    // The hook is dropped, so nothing that the bridge registers for new sessions runs in these
    // tests.
    setOnSessionCreatedHook() {},
    currentStartSequence: 1,
    dshHome: '',
    // This must be a getter. A plain property would keep the value from creation, when the status
    // is still `stopped`.
    get isShutDown() {
      return status === 'stopped';
    },
  };
  // Status and client change before the listeners run, so a listener that calls `getClient` gets
  // the new client. Without `nextClient`, even `ready` leaves the manager with no client.
  function become(next: SidecarState, nextClient: EngineClient | null = null): void {
    status = next;
    client = nextClient;
    for (const listener of listeners) listener(status, manager.health());
  }
  return { manager, become };
}

/** For tests in which the agent asks the user nothing. */
export const noDecisions: UserDecisions = {
  ensureEventsStream() {},
  teardownEventsStream() {},
  ensureCloudAgentService() {},
  loadCloudAgentService() {},
  // Undefined means that the applier hasn't been created yet, so callers that use `?.` on the
  // result skip their step.
  tierApplier: () => undefined,
  hasPending: () => false,
  showPending() {},
  endTurn() {},
  revokeGrants() {},
  decideApproval: async () => ok(null),
  answerUserQuestion: async () => ok(null),
};

type StreamHandlers = Required<SidecarFollowHandlers>;

export interface TestStream {
  readonly handlers: StreamHandlers;
  isClosed: boolean;
}

/** Simulates a session of the engine. The test records events, and all open streams receive them. */
function createEngineSession(now: () => number) {
  // Records are only appended, so an event's `seq` is its index here. After three records the next
  // `seq` is 3, which is also the cursor of a snapshot taken then.
  const records: { event: { type: string; seq: number; time: number; data: unknown } }[] = [];
  const streams: TestStream[] = [];
  const openStreams = () => streams.filter(({ isClosed }) => !isClosed);
  function record(type: string, data: object = {}): void {
    const event = { type, seq: records.length, time: now(), data };
    // The event is stored before it is delivered. A stream that a handler opens meanwhile finds it
    // in its snapshot, and isn't in the list being looped over, so it doesn't get the event twice.
    records.push({ event });
    for (const { handlers } of openStreams()) handlers.onEvent(event);
  }
  return {
    streams,
    record,
    start: () => record('turn/start'),
    answer: (text: string) => record('assistant/message', { content: [{ type: 'text', text }] }),
    end: (kind = 'completed') => record('turn/end', { reason: { kind } }),
    follow(handlers: SidecarFollowHandlers) {
      // The cast doesn't add missing handlers. A test that triggers a callback must have supplied
      // it.
      const stream: TestStream = { handlers: handlers as StreamHandlers, isClosed: false };
      streams.push(stream);
      // The snapshot arrives before `follow` returns, so the handler runs before the caller can
      // close the stream. The array is copied because later records would otherwise appear in it.
      stream.handlers.onSnapshot({ type: 'snapshot', cursor: records.length, records: [...records] });
      return {
        close() {
          if (stream.isClosed) return;
          // Set before the callback, so that a second `close` from within `onStreamEnd` does
          // nothing.
          stream.isClosed = true;
          stream.handlers.onStreamEnd();
        },
      };
    },
    /** Simulates a lost connection. The turn goes on in the engine. */
    dropStreams(): void {
      // The records stay, so a stream opened after the loss gets the full history, including what
      // was recorded while none was open.
      for (const stream of openStreams()) {
        stream.handlers.onStreamError({ code: 'ws-error', message: 'reset' });
        stream.isClosed = true;
        stream.handlers.onStreamEnd();
      }
    },
  };
}

export function createTestBridge(
  options: {
    deps?: Partial<DshIpcBridgeDeps>;
    /** Returns parts that replace the bridge's own. By default, the agent can't ask the user anything. */
    parts?: (bridge: Bridge) => Partial<ReplaceableParts>;
    /**
     * These methods replace the defaults below one by one. A method that neither side defines is
     * missing at run time, because the cast hides it.
     */
    client?: Partial<EngineClient>;
  } = {},
) {
  // Starts at the current time, because the shared stores for the tools' texts use the real clock.
  const clock = createTestClock(Date.now());
  const session = createEngineSession(clock.now);
  const log: string[] = [];
  const calls: string[] = [];
  const sent: { readonly subscriptionId: string; readonly event: DshBridgeStreamEvent }[] = [];
  const page = {
    isDestroyed: () => false,
    mainFrame: { url: 'tqxapp://bundle/index.html' },
    send: (_channel: string, envelope: unknown) => void sent.push(envelope as (typeof sent)[number]),
    on() {},
    removeListener() {},
  };

  const client = {
    // Accepting a prompt starts nothing. The test itself must play the turn with `session.start`,
    // `answer` and `end`.
    async sessionPrompt({ requestId }: { requestId: string }) {
      calls.push(`prompt ${requestId}`);
      return { accepted: true };
    },
    async sessionCancel(sessionId: string) {
      calls.push(`cancel ${sessionId}`);
      return { accepted: true };
    },
    followSession: async (_sessionId: string, handlers: SidecarFollowHandlers) => session.follow(handlers),
    ...options.client,
  } as EngineClient;

  const { manager, become } = createTestManager(calls);
  // The engine is ready before the bridge exists, so this change reaches no listener.
  become('ready', client);

  const contextStore = createResourceContextStore({ now: clock.now });
  const logAt = (level: string) => (message: unknown) => void log.push(`${level} ${message}`);
  const createdBridge = createBridge({
    handle() {},
    getMainWindowWebContents: () => page,
    getTrustedRendererOrigin: () => 'tqxapp://bundle',
    getManager: () => manager,
    getGatewaySession: () => signedInGateway,
    logger: { info: logAt('info'), warn: logAt('warn'), error: logAt('error') },
    clock,
    env: {},
    resourceContextStore: contextStore,
    getAccessModeScope: () => ({ ownerScope: 'user', deviceId: 'device' }),
    ...options.deps,
  });
  // The parts are replaced after creation because `parts` needs the bridge, and before
  // `connectToPage` gets it. `noDecisions` comes first, so `parts` can still supply its own
  // `decisions`.
  Object.assign(createdBridge, { decisions: noDecisions }, options.parts?.(createdBridge));
  const bridge = Object.assign(createdBridge, connectToPage(createdBridge));
  const caller = { sender: page, senderFrame: page.mainFrame };
  // The payload is spread last, so a `requestId` given by `prompt` replaces `r0`.
  const request = (channel: string, payload: object = {}): Promise<DshBridgeResult> =>
    bridge.dispatch(channel, caller, { protocolVersion: 0, requestId: 'r0', ...payload });

  return {
    bridge,
    manager,
    clock,
    session,
    log,
    calls,
    sent,
    page,
    contextStore,
    request,
    prompt: (requestId: string, payload: object = {}) =>
      request('dsh.prompt', { requestId, sessionId: SESSION, text: '问题', ...payload }),
    async subscribe(): Promise<string> {
      const response = await request('dsh.subscribe', { sessionId: SESSION });
      // A refused subscription fails here with the bridge's message, not later through an
      // undefined id.
      if (!response.ok) throw new Error(response.error.message);
      return (response.value as { subscriptionId: string }).subscriptionId;
    },
    unsubscribe: (subscriptionId: string) =>
      bridge.dispatch('dsh.subscribe', caller, { protocolVersion: 0, op: 'unsubscribe', subscriptionId }),
    // The same client is handed over each time, so a restart in a test doesn't produce a new one.
    engine: (state: SidecarState) => become(state, client),
    /** Lists the ends of turns that the page received, for example "2 completed", and the end of its stream. */
    ends(subscriptionId?: string): string[] {
      return sent
        .filter((envelope) => subscriptionId === undefined || envelope.subscriptionId === subscriptionId)
        .flatMap(({ event }) =>
          event.kind === 'events'
            ? event.events.filter(isTurnEnd).map(({ type, turnId, ...end }) => {
                // The code takes precedence over the notice. An end with neither gives false or
                // undefined, which the filter below removes.
                const reason = 'code' in end ? end.code : 'gateNotice' in end && end.gateNotice;
                // A turn id ending in `:2` with the type `turn.completed` and no reason becomes `2
                // completed`. A reason would follow as a third word.
                return [turnId.split(':').at(-1), type.slice('turn.'.length), reason]
                  .filter(Boolean)
                  .join(' ');
              })
            : [event.kind],
        );
    },
  };
}
