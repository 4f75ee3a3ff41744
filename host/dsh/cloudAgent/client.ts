// The HTTP client of the cloud agent: starts tasks, follows their events, reads their status and cancels them. It saves
// nothing and never repeats a request. All errors are `CloudAgentError`s.
import { withoutTrailing } from '#shared/simpleValues.ts';
import { type BackendHttp, callBackend, openBackendStream, tokenHeader } from '../../common/backendClient.ts';
import type { Clock } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { type CloudAgentSseEvent, createSseFrameParser, parseSseFrame } from './eventStream.ts';
import {
  CLOUD_AGENT_VERSION_CONFLICT_NOTICE,
  CloudAgentError,
  type CloudAgentTaskStatus,
  isDelegateVersionConflictBody,
  readTaskStatus,
  toNonNegativeInteger,
  unwrapApiData,
} from './replies.ts';

export {
  CLOUD_DELEGATE_TERMINAL_STATUSES as CLOUD_AGENT_TERMINAL_STATUSES,
  isCloudDelegateTerminalStatus as isCloudAgentTerminalStatus,
} from '#shared/delegationQuality.ts';
export * from './eventStream.ts';
export * from './replies.ts';

export const CLOUD_AGENT_DELEGATE_PATH = '/morvelin/api/cloud-agent/delegate';
export const CLOUD_AGENT_TASK_PATH = '/morvelin/api/cloud-agent/tasks';

/**
 * The id is encoded so that it stays one part of the path: 'a/b c' becomes 'a%2Fb%20c'.
 */
export const cloudAgentTaskPath = (taskId: string) =>
  `${CLOUD_AGENT_TASK_PATH}/${encodeURIComponent(taskId)}`;
export const cloudAgentTaskEventsPath = (taskId: string) => `${cloudAgentTaskPath(taskId)}/events`;
export const cloudAgentTaskCancelPath = (taskId: string) => `${cloudAgentTaskPath(taskId)}/cancel`;

/** Timeout for a request until its response is complete, and for a stream until it is open. */
const REQUEST_TIMEOUT_MS = 30_000;

export interface CloudAgentResourceRef {
  readonly attachmentId: string;
  readonly filename: string;
  readonly contentType?: string;
  readonly sizeBytes?: number;
}

export interface CloudAgentDelegateInput {
  /** If the cloud knows this id already, it returns the existing task instead of starting a new one. */
  readonly requestId: string;
  readonly capabilityId: string;
  readonly question: string;
  readonly agentId?: string | null;
  readonly capabilityVersion?: string | null;
  readonly skillIds?: readonly string[];
  readonly knowledgeBaseIds?: readonly string[];
  readonly resourceRefs?: readonly CloudAgentResourceRef[];
}

/**
 * When the stream ends, either `onDone` or `onError` is called, unless it was closed before.
 * Failures while opening don't come here; they reject the promise of `streamTask`.
 */
export interface CloudAgentStreamHandlers {
  readonly onEvent?: (event: CloudAgentSseEvent) => void;
  readonly onDone?: () => void;
  readonly onError?: (error: CloudAgentError) => void;
}

export interface CloudAgentStreamHandle {
  /** Stops following the task. No handler is called afterwards. */
  close(): void;
}

/**
 * Must resolve with the status even if the cloud refuses, so that `streamTask` can choose the
 * error. Pieces may end anywhere, even inside a character. The signal is aborted when the stream
 * is closed.
 */
export type SseTransport = (
  url: string,
  headers: Record<string, string>,
  signal: AbortSignal,
) => Promise<{ readonly status: number; readonly stream: AsyncIterable<string | Uint8Array> }>;

/**
 * `http` is used only for ordinary requests. To replace the network for streams as well,
 * `sseTransport` must be given.
 */
export interface CloudAgentClientOptions {
  readonly baseUrl: string;
  readonly http?: BackendHttp;
  readonly sseTransport?: SseTransport;
  readonly logger?: Pick<BoundedLogger, 'info'>;
  readonly clock?: Clock;
}

/**
 * Keeps nothing but its options and the base URL. The token is passed with each call, so calls
 * don't depend on each other or on an order.
 */
export class CloudAgentHttpClient {
  readonly #options: CloudAgentClientOptions;
  readonly #baseUrl: string;

  constructor(options: CloudAgentClientOptions) {
    this.#options = options;
    this.#baseUrl = withoutTrailing(options.baseUrl, '/');
  }

  /**
   * Looks at the status before the body, because the body of an error needn't have the expected
   * form. The result says whether the cloud has returned an existing task.
   */
  async delegate(token: string, input: CloudAgentDelegateInput) {
    const { status, body } = await this.post(token, CLOUD_AGENT_DELEGATE_PATH, delegateBody(input));
    throwIfRefusedOrMissing(status, 'cloud agent delegate endpoint not found');
    // Only a 409 whose body names the version conflict gets this kind, with a message for the
    // user. Any other 409 falls through to the next check and becomes a server error.
    if (status === 409 && isDelegateVersionConflictBody(body))
      throw new CloudAgentError('version-conflict', CLOUD_AGENT_VERSION_CONFLICT_NOTICE);
    if (status !== 200 && status !== 202) throw createStatusError('delegate', status);
    const { task_id: taskId, idempotent_replay } = unwrapApiData('delegate', body);
    // Without an id the task could be neither followed nor cancelled, so such a reply counts as a
    // failure.
    if (typeof taskId !== 'string' || taskId === '')
      throw new CloudAgentError('bad-response', 'cloud agent delegate response missing task_id');
    const idempotentReplay = idempotent_replay === true;
    this.#options.logger?.info(`cloud agent delegated: task=${taskId} replay=${idempotentReplay}`);
    return { taskId, idempotentReplay };
  }

  async getTask(token: string, taskId: string): Promise<CloudAgentTaskStatus> {
    const { status, body } = await this.get(token, cloudAgentTaskPath(taskId));
    // The body goes into the error for a 404, so that the caller can look at the reason that the
    // cloud gave.
    throwIfRefusedOrMissing(status, 'cloud agent task not found', body);
    if (status !== 200) throw createStatusError('getTask', status);
    return readTaskStatus(unwrapApiData('getTask', body));
  }

  /** If the task has already ended, nothing changes and `alreadyTerminal` is true. */
  async cancelTask(token: string, taskId: string) {
    const { status, body } = await this.post(token, cloudAgentTaskCancelPath(taskId), {});
    throwIfRefusedOrMissing(status, 'cloud agent task not found', body);
    // Must stand before the check for 200, or cancelling a task that has just ended would be
    // reported as an error.
    if (status === 409) return { status: 'terminal', alreadyTerminal: true };
    if (status !== 200) throw createStatusError('cancel', status);
    const { status: taskStatus } = unwrapApiData('cancel', body);
    if (typeof taskStatus !== 'string' || taskStatus === '')
      throw new CloudAgentError('bad-response', 'cloud agent cancel response missing status');
    return { status: taskStatus, alreadyTerminal: false };
  }

  /** Reports the task's events that come after number `afterSequence`. Closing the stream doesn't cancel the task. */
  async streamTask(
    token: string,
    taskId: string,
    handlers: CloudAgentStreamHandlers,
    afterSequence = 0,
  ): Promise<CloudAgentStreamHandle> {
    // A negative number is sent as 0, which asks for the events from the beginning.
    const path = `${cloudAgentTaskEventsPath(taskId)}?after_sequence=${toNonNegativeInteger(afterSequence)}`;
    const abortController = new AbortController();
    const headers = { accept: 'text/event-stream', ...tokenHeader.bearer(token) };
    const openStream = this.#options.sseTransport ?? this.#openStream;
    // Errors that already are `CloudAgentError`s keep their kind, such as 'auth-required' from
    // `#openStream`. Anything else becomes 'unreachable'.
    const { status, stream } = await openStream(this.#baseUrl + path, headers, abortController.signal).catch(
      (error) => {
        throw asCloudAgentError(error, 'cloud agent sse transport failed');
      },
    );
    // Needed for a transport from the options, which returns a refusal as a status. The built-in
    // one has already thrown by now.
    throwIfRefusedOrMissing(status);
    if (status !== 200) throw createStatusError('sse', status);
    // Not awaited, so the caller gets the handle while the events are still coming in. From here
    // on failures are reported through `onError`.
    void readStream(stream, handlers, abortController.signal);
    // The one signal reaches both the transport, which can end the connection, and `readStream`,
    // which stops calling handlers.
    return { close: () => abortController.abort() };
  }

  get(token: string, path: string) {
    return this.request('GET', token, path);
  }

  post(token: string, path: string, body: object) {
    return this.request('POST', token, path, body);
  }

  /** Returns the response even if its status is an error. Throws if no complete response arrives. */
  async request(
    method: string,
    token: string,
    path: string,
    body?: object,
  ): Promise<{ readonly status: number; readonly body: string }> {
    const { http, clock } = this.#options;
    const { status, text, failure } = await callBackend({
      url: this.#baseUrl + path,
      method,
      headers: { 'content-type': 'application/json', ...tokenHeader.bearer(token) },
      json: body,
      timeoutMs: REQUEST_TIMEOUT_MS,
      http,
      clock,
    });
    // Compared with null because an empty body is still a complete response.
    if (text !== null) return { status, body: text };
    // A timeout can strike after the status has arrived. It counts as unreachable all the same,
    // not as an unreadable answer.
    const isAnswered = status !== 0 && failure !== 'timeout';
    const problem = isAnswered ? 'cloud agent response body unreadable' : 'cloud agent endpoint unreachable';
    // Only if no connection was made is it certain that the cloud did nothing. Otherwise a task
    // may have been started although its answer was lost, and the caller must be able to tell.
    throw new CloudAgentError('unreachable', problem, { mayBeDone: failure !== 'unconnected' });
  }

  /**
   * An arrow function, because `streamTask` calls it without an object; a method would lose `this`
   * and with it the options.
   */
  readonly #openStream: SseTransport = async (url, headers, signal) => {
    const { clock } = this.#options;
    const { status, pieces } = await openBackendStream({
      url,
      headers,
      signal,
      timeoutMs: REQUEST_TIMEOUT_MS,
      clock,
    });
    if (pieces) return { status, stream: pieces };
    // A refusal and a missing task keep their own kinds. Any other status without a stream is
    // reported as 'unreachable'.
    if ([401, 403, 404].includes(status)) throwIfRefusedOrMissing(status);
    throw new CloudAgentError('unreachable', `cloud agent sse open failed with http ${status}`);
  };
}

/**
 * Changes the names to those of the cloud and leaves out what has no value. A version of spaces
 * alone is left out too, while the lists in `selection` are sent even if empty.
 */
function delegateBody(input: CloudAgentDelegateInput): object {
  const { agentId, skillIds = [], knowledgeBaseIds = [], resourceRefs = [] } = input;
  const capabilityVersion = input.capabilityVersion?.trim();
  return {
    request_id: input.requestId,
    capability_id: input.capabilityId,
    question: input.question,
    selection: {
      ...(agentId == null ? {} : { agent_id: agentId }),
      ...(capabilityVersion ? { capability_version: capabilityVersion } : {}),
      skill_ids: skillIds,
      knowledge_base_ids: knowledgeBaseIds,
    },
    ...(resourceRefs.length > 0 ? { resource_refs: resourceRefs.map(wireRef) } : {}),
  };
}

/**
 * Compares with null instead of testing for truth, so that the size 0 of an empty file is still
 * sent.
 */
function wireRef({ attachmentId, filename, contentType, sizeBytes }: CloudAgentResourceRef): object {
  return {
    attachment_id: attachmentId,
    filename,
    ...(contentType == null ? {} : { content_type: contentType }),
    ...(sizeBytes == null ? {} : { size_bytes: sizeBytes }),
  };
}

/**
 * Returns normally for every status other than 401, 403 and 404, so each caller must still check
 * for the statuses that it accepts.
 */
function throwIfRefusedOrMissing(status: number, missing = 'cloud agent task not found', body = ''): void {
  if (status === 401 || status === 403)
    throw new CloudAgentError('auth-required', 'vokt identity rejected by cloud agent');
  if (status === 404) throw new CloudAgentError('not-found', missing, { body });
}

/**
 * From 500 on, the cloud may have failed after doing part of the work, so the request may have had
 * an effect. A 409 or 400 means that it was turned down.
 */
function createStatusError(endpoint: string, status: number): CloudAgentError {
  const message = `cloud agent ${endpoint} failed with http ${status}`;
  return new CloudAgentError('server-error', message, { mayBeDone: status >= 500 });
}

function asCloudAgentError(error: unknown, message: string): CloudAgentError {
  return error instanceof CloudAgentError ? error : new CloudAgentError('unreachable', message);
}

/**
 * Turns pieces into text, text into frames and frames into events, and passes these on in the
 * order of the stream.
 */
async function readStream(
  stream: AsyncIterable<string | Uint8Array>,
  { onEvent, onDone, onError }: CloudAgentStreamHandlers,
  closeSignal: AbortSignal,
): Promise<void> {
  const frameParser = createSseFrameParser();
  // One decoder serves the whole stream, because it keeps the first bytes of a split character
  // until the rest arrives.
  const decoder = new TextDecoder();
  try {
    for await (const piece of stream) {
      const text = typeof piece === 'string' ? piece : decoder.decode(piece, { stream: true });
      for (const frame of frameParser.push(text)) {
        // Checked before each frame, because a handler may close the stream while further frames
        // of the same piece are waiting. Returning also ends the loop over the stream, which lets
        // its iterator clean up.
        if (closeSignal.aborted) return;
        const event = parseSseFrame(frame);
        // A frame without an event name gives null and is skipped.
        if (event) onEvent?.(event);
      }
      // Notices the closing even if the piece completed no frame or the last handler closed the
      // stream, instead of waiting for another piece.
      if (closeSignal.aborted) return;
    }
  } catch (error) {
    // Closing can itself make the stream throw, which is no failure to report. An exception from
    // `onEvent` also ends up here and stops the reading.
    if (!closeSignal.aborted) onError?.(asCloudAgentError(error, 'cloud agent sse stream failed'));
    return;
  }
  // Text after the last blank line is an incomplete frame and is not reported.
  if (!closeSignal.aborted) onDone?.();
}
