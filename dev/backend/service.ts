// Types and helpers for the services of the stand-in backend. To add services, write a file in services/ that exports a
// `ServiceGroup`, and add it to services/index.ts. For a short example, see services/devices.ts.
import type { IncomingHttpHeaders } from 'node:http';
import type { Account } from './accounts.ts';
import type { UserState } from './userStates.ts';

export interface ServiceCall {
  /** The values in the request's path, by their names in the service's path: `{task}` is `pathParams.task`. */
  readonly pathParams: Readonly<Record<string, string>>;
  readonly query: URLSearchParams;
  /** The headers' names are in lower case. */
  readonly headers: IncomingHttpHeaders;
  /** The JSON object in the request. Empty if the request contains something else. */
  readonly body: Record<string, unknown>;
  form(): Promise<FormData>;
  /** Returns the data of any user. For services that work without sign-in. */
  stateOf(account: Account): UserState;
  /** Waits as long as the model takes for this many pieces of an answer. In most tests, this is no time at all. */
  pause(pieces?: number): Promise<void>;
}

export interface SignedInCall extends ServiceCall {
  readonly account: Account;
  readonly state: UserState;
}

/** Returns the `data` of the response, or a complete `Reply`. */
export type Service<C> = (call: C) => unknown;

/**
 * Services by method and path, such as "GET /tasks/{task}". `token` says how the user's token is sent: `bearer` with
 * the word "bearer" before it, `bare` without. Requests without a valid token are refused, except with `none`.
 */
export type ServiceGroup =
  | { readonly token: 'bearer' | 'bare'; readonly services: Readonly<Record<string, Service<SignedInCall>>> }
  | { readonly token: 'none'; readonly services: Readonly<Record<string, Service<ServiceCall>>> };

/** A complete response. Usually made by one of the functions below. */
export class Reply {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string | Uint8Array | AsyncIterable<string>;

  constructor(status: number, headers: Reply['headers'], body: Reply['body']) {
    this.status = status;
    this.headers = headers;
    this.body = body;
  }
}

/** Returns the body as JSON, without the fields that `dataReply` adds. */
export function plainJson(body: unknown, status = 200): Reply {
  return new Reply(status, { 'content-type': 'application/json; charset=utf-8' }, JSON.stringify(body));
}

/** Returns a successful response with data. If the status is 200, a service can simply return the data instead. */
export function dataReply(data: unknown, status = 200): Reply {
  return plainJson({ success: true, data, msg: '', error_code: null }, status);
}

export function errorReply(status: number, errorCode: string | null = null, data: unknown = null): Reply {
  return plainJson({ success: false, data, msg: 'refused', error_code: errorCode }, status);
}

export function bytesReply(content: Uint8Array, headers: Record<string, string> = {}): Reply {
  return new Reply(200, { 'content-type': 'application/octet-stream', ...headers }, content);
}

export interface StreamEvent {
  readonly id?: string;
  readonly event: string;
  readonly data: unknown;
}

/** Sends each event as soon as `steps` returns it. */
export function eventStream(steps: Iterable<StreamEvent> | AsyncIterable<StreamEvent>): Reply {
  return new Reply(200, { 'content-type': 'text/event-stream; charset=utf-8' }, encodeEvents(steps));
}

async function* encodeEvents(
  steps: Iterable<StreamEvent> | AsyncIterable<StreamEvent>,
): AsyncGenerator<string> {
  for await (const { id, event, data } of steps)
    yield `${id === undefined ? '' : `id: ${id}\n`}event: ${event}\ndata: ${JSON.stringify(data)}\n\n`;
}
