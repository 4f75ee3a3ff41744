// Opens the engine's two kinds of stream: one follows a session, the other delivers requests that the user or the host
// must answer. Each stream has its own connection. When a stream ends, this module doesn't open it again.
import { randomUUID } from 'node:crypto';
import { isRecord, parseJson, textOrEmpty } from '#shared/simpleValues.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { type MinimalWebSocket, openMinimalWebSocket } from '../minimalWebSocket.ts';
import { SidecarRpcError } from '../sidecarProtocol.ts';

export type SidecarWsFactory = (
  url: string,
  headers: Readonly<Record<string, string>>,
) => Promise<MinimalWebSocket>;

export const defaultSidecarWsFactory: SidecarWsFactory = (url, headers) =>
  openMinimalWebSocket({ url, headers });

/**
 * `code` is the engine's own code, `unknown` if its error frame carried none as text, or
 * `ws-error` if the connection itself failed.
 */
export interface SidecarStreamError {
  readonly code: string;
  readonly message: string;
}

/**
 * One stream can report its end more than once. For example, an `end` frame calls `onStreamEnd`,
 * and the closing of the connection calls it again. So a handler must tolerate repeated calls.
 */
interface StreamEndHandlers {
  onStreamError?(error: SidecarStreamError): void;
  onStreamEnd?(): void;
}

export interface SidecarFollowHandlers extends StreamEndHandlers {
  onSnapshot?(snapshot: Record<string, unknown>): void;
  onEvent?(event: Record<string, unknown> & { readonly seq: number; readonly type: string }): void;
  onAssistantStream?(frame: unknown): void;
}

export interface ApprovalWaterfallFrame {
  readonly eventId: string;
  readonly agentId: string;
  readonly request: { readonly toolName: string; readonly callId?: string; readonly reason?: string };
}

/**
 * `questions` may be empty, and its entries are passed on unchecked, so the receiver must check
 * their form.
 */
export interface UserQuestionWaterfallFrame {
  readonly eventId: string;
  readonly agentId: string;
  readonly request: { readonly questions: readonly unknown[] };
}

export interface SidecarEventsHandlers extends StreamEndHandlers {
  onReady?(clientId: string): void;
  onApprovalWaterfall?(frame: ApprovalWaterfallFrame): void;
  onUserQuestionWaterfall?(frame: UserQuestionWaterfallFrame): void;
  onOtherWaterfall?(event: string): void;
  onEventCancel?(eventId: string): void;
}

export interface SidecarStreamHandle {
  close(): void;
}

export interface StreamConnection {
  readonly cookie: string;
  readonly baseUrl: string;
  readonly wsFactory: SidecarWsFactory;
  readonly logger: Pick<BoundedLogger, 'warn'>;
}

/**
 * `other` stands for a frame that belongs to the stream but has no usable content. It is kept as a
 * frame because even such a frame shows `openSessionStream` that the engine has answered.
 */
type EngineFrame =
  | { readonly type: 'item'; readonly value: Record<string, unknown> }
  | { readonly type: 'error'; readonly error: SidecarStreamError }
  | { readonly type: 'end' }
  | { readonly type: 'other' };

/**
 * Follows a session. The stream begins with a snapshot of the session. After that come new events and the live text of
 * the running answer.
 */
export async function openSessionStream(
  connection: StreamConnection,
  sessionId: string,
  handlers: SidecarFollowHandlers,
): Promise<SidecarStreamHandle> {
  const socket = await connect(connection);
  return new Promise((resolve, reject) => {
    // Becomes true with the first frame or failure. A failure that comes first rejects the
    // promise. After a frame has resolved it, the `reject` calls below have no effect, and the
    // handlers report the failure instead.
    let settled = false;
    socket.onError((error) => {
      if (settled) handlers.onStreamError?.({ code: 'ws-error', message: error.message });
      settled = true;
      reject(error);
    });
    socket.onClose(() => {
      if (settled) handlers.onStreamEnd?.();
      settled = true;
      reject(new Error('follow stream closed before first frame'));
    });
    // Without `assistantStream`, the request wouldn't ask for the live text that
    // `onAssistantStream` receives.
    const args = { request: { address: { kind: 'session', sessionId }, assistantStream: true } };
    openLogicalStream(socket, connection, { name: 'follow', endpoint: 'session/follow', args }, (frame) => {
      // Any first frame resolves the promise, even `error` or `end`. The handler for that frame
      // runs before the caller's `await` continues, so a handler can be called while the caller
      // has no handle yet.
      if (!settled) resolve(createHandle(socket));
      settled = true;
      if (frame.type === 'item') dispatchFollowItem(frame.value, handlers);
      else if (frame.type === 'error') handlers.onStreamError?.(frame.error);
      else if (frame.type === 'end') handlers.onStreamEnd?.();
    });
  });
}

/**
 * Items of an unknown type are ignored without a warning, as are events without a numeric `seq`
 * and a textual `type`. This check is what justifies the cast below.
 */
function dispatchFollowItem(value: Record<string, unknown>, handlers: SidecarFollowHandlers): void {
  if (value.type === 'snapshot') handlers.onSnapshot?.(value);
  else if (value.type === 'assistant-stream') handlers.onAssistantStream?.(value.frame);
  else if (value.type === 'event' && isRecord(value.event)) {
    const { seq, type } = value.event;
    if (typeof seq === 'number' && typeof type === 'string')
      handlers.onEvent?.(value.event as Record<string, unknown> & { seq: number; type: string });
  }
}

/**
 * Receives the engine's requests for permission and its questions to the user. Resolves when the engine has sent the
 * client id, which is needed for answering them.
 */
export async function openEventsStream(
  connection: StreamConnection,
  handlers: SidecarEventsHandlers,
): Promise<SidecarStreamHandle> {
  const socket = await connect(connection);
  return new Promise((resolve, reject) => {
    // Leaves `waiting` only once: to `ready` with the client id, or to `refused` with a failure
    // before that. Later failures go to the handlers, because the promise is already settled.
    let state: 'waiting' | 'ready' | 'refused' = 'waiting';
    const handleEnd = (error?: SidecarStreamError) => {
      if (state !== 'waiting') {
        if (error) handlers.onStreamError?.(error);
        else handlers.onStreamEnd?.();
        return;
      }
      state = 'refused';
      reject(
        error
          ? new SidecarRpcError(error.code, error.message)
          : new Error('events stream closed before ready frame'),
      );
    };
    socket.onError((error) => handleEnd({ code: 'ws-error', message: error.message }));
    socket.onClose(() => handleEnd());
    openLogicalStream(socket, connection, { name: 'events', endpoint: '$events', args: {} }, (frame) => {
      if (frame.type === 'error' || frame.type === 'end') {
        // Read this before `handleEnd`, which changes `waiting` to `refused`. Afterwards it would
        // no longer be visible that the opening had failed, and the connection would stay open.
        const wasWaiting = state === 'waiting';
        handleEnd(frame.type === 'error' ? frame.error : undefined);
        // The caller gets no handle if the stream couldn't be opened, so the connection must be closed here.
        if (wasWaiting) socket.close();
      } else if (frame.type === 'item') {
        const clientId = textOrEmpty(frame.value.clientId);
        // Other items are dispatched even before `ready`. A `ready` item without a client id is
        // ignored, so the stream keeps waiting, and a second `ready` item has no effect.
        if (frame.value.type !== 'ready') dispatchEventsItem(frame.value, handlers, connection.logger);
        else if (clientId !== '' && state === 'waiting') {
          state = 'ready';
          // Runs before the caller gets the handle, so the client id is already known when the
          // caller's `await` continues.
          handlers.onReady?.(clientId);
          resolve(createHandle(socket));
        }
      }
    });
  });
}

/**
 * Sorts one item by its fields. Missing or wrongly typed fields become empty values first, so the
 * checks below need to compare only with the empty string.
 */
function dispatchEventsItem(
  value: Record<string, unknown>,
  handlers: SidecarEventsHandlers,
  logger: StreamConnection['logger'],
): void {
  const eventId = textOrEmpty(value.eventId);
  if (value.type === 'cancel' && eventId !== '') handlers.onEventCancel?.(eventId);
  if (value.type !== 'waterfall') return;
  const agentId = textOrEmpty(value.agentId);
  const event = textOrEmpty(value.event);
  const request = isRecord(value.request) ? value.request : {};
  const toolName = textOrEmpty(request.toolName);
  const isIdentified = eventId !== '' && agentId !== '';
  // This must come before the check of `toolName`: a request with questions needs no tool name
  // here, and the next branch would drop it.
  if (isIdentified && event === 'user-questions/request') {
    const questions = Array.isArray(request.questions) ? request.questions : [];
    // A request without questions is passed on, too, because the engine waits for an answer.
    handlers.onUserQuestionWaterfall?.({ eventId, agentId, request: { questions } });
  } else if (!isIdentified || toolName === '') {
    logger.warn('events waterfall frame missing identity fields, dropped');
  } else if (event !== 'approval/request') {
    // Only the event's name is passed on. The branch above has already dropped requests without a
    // tool name, so they aren't reported here.
    handlers.onOtherWaterfall?.(event);
  } else {
    // Optional fields are left out unless they are text, so the receiver finds no key with the
    // value `undefined`.
    const { callId, reason } = request;
    handlers.onApprovalWaterfall?.({
      eventId,
      agentId,
      request: {
        toolName,
        ...(typeof callId === 'string' ? { callId } : {}),
        ...(typeof reason === 'string' ? { reason } : {}),
      },
    });
  }
}

function connect(connection: StreamConnection): Promise<MinimalWebSocket> {
  // Takes only the port from the base URL, with its colon: an ending of `:4310` gives `:4310`. If
  // anything follows the port, even a slash, nothing matches and the address gets no port. The
  // host is always the local machine, whatever the base URL names.
  const port = /:\d+$/.exec(connection.baseUrl)?.[0] ?? '';
  return connection.wsFactory(`ws://127.0.0.1${port}/api/remote.mux`, { cookie: connection.cookie });
}

/**
 * Opens one stream on the connection and passes its frames to `onFrame`. The id, such as
 * `follow-1a2b3c4d`, is chosen here and sent with the `open` message, and frames with a different
 * id are ignored.
 */
function openLogicalStream(
  socket: MinimalWebSocket,
  connection: StreamConnection,
  stream: { readonly name: 'follow' | 'events'; readonly endpoint: string; readonly args: unknown },
  onFrame: (frame: EngineFrame) => void,
): void {
  const streamId = `${stream.name}-${randomUUID().slice(0, 8)}`;
  // Listen before sending `open`, so that the engine's first frame can't be missed.
  socket.onText((text) => {
    const message = parseJson(text);
    if (message === undefined)
      connection.logger.warn(
        `${stream.name === 'follow' ? 'follow' : 'events stream'} frame not JSON, dropped`,
      );
    if (isRecord(message) && message.streamId === streamId) onFrame(readFrame(message));
  });
  const { endpoint, args } = stream;
  socket.send(JSON.stringify({ type: 'open', streamId, endpoint, payload: { args } }));
}

/**
 * Turns a message into a frame without throwing. An `item` whose value isn't an object becomes
 * `other`. An `error` without details still counts as an error, with the code `unknown` and an
 * empty message.
 */
function readFrame(message: Record<string, unknown>): EngineFrame {
  if (message.type === 'item' && isRecord(message.value)) return { type: 'item', value: message.value };
  if (message.type === 'end') return { type: 'end' };
  if (message.type !== 'error') return { type: 'other' };
  const error = isRecord(message.error) ? message.error : {};
  const code = typeof error.code === 'string' ? error.code : 'unknown';
  return { type: 'error', error: { code, message: textOrEmpty(error.message) } };
}

/**
 * The handle closes the whole connection, which is possible because each stream has its own. The
 * flag is set before closing, so a repeated or nested call does nothing.
 */
function createHandle(socket: MinimalWebSocket): SidecarStreamHandle {
  let isOpen = true;
  return {
    close() {
      if (!isOpen) return;
      isOpen = false;
      try {
        socket.close();
      } catch {
        // The connection is already closed.
      }
    },
  };
}
