// What the services of the stand-in backend are written with. A new subject is one file in services/, which exports a
// `Subject`, and one line in services/index.ts; services/devices.ts is a short example.
import type { IncomingHttpHeaders } from 'node:http';
import type { Account } from './accounts.ts';
import type { UserState } from './userStates.ts';

export interface ServiceCall {
  /** What stands in the places of the service's path: `{task}` is `places.task`. */
  readonly places: Readonly<Record<string, string>>;
  readonly query: URLSearchParams;
  /** As sent; the names are in lower case. */
  readonly headers: IncomingHttpHeaders;
  /** The JSON object that was sent; empty where something else was. */
  readonly body: Record<string, unknown>;
  /** For a body that is a form, with files or without. */
  form(): Promise<FormData>;
  /** Another user's state, for services that work without sign-in. */
  stateOf(account: Account): UserState;
  /** Takes as long as that many pieces of a model's answer: seconds for somebody who watches, no time in tests. */
  pause(pieces?: number): Promise<void>;
}

export interface SignedInCall extends ServiceCall {
  readonly account: Account;
  readonly state: UserState;
}

/** Gives what the answer carries as `data`, or a reply of its own. */
export type Service<C> = (call: C) => unknown;

/**
 * Services by method and path, "GET /tasks/{task}". The token header counts in one form only: `bearer` has that word
 * before the token, `bare` has none. Without an accepted token a call is refused, except where the subject asks none.
 */
export type ServiceGroup =
  | { readonly token: 'bearer' | 'bare'; readonly services: Readonly<Record<string, Service<SignedInCall>>> }
  | { readonly token: 'none'; readonly services: Readonly<Record<string, Service<ServiceCall>>> };

/** An answer in a form of its own. Made by the functions below. */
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

/** JSON as it stands, without the envelope. */
export function plainJson(body: unknown, status = 200): Reply {
  return new Reply(status, { 'content-type': 'application/json; charset=utf-8' }, JSON.stringify(body));
}

/** Data in the envelope; for statuses other than 200. */
export function dataReply(data: unknown, status = 200): Reply {
  return plainJson({ success: true, data, msg: '', error_code: null }, status);
}

/** A refusal in the envelope. */
export function refusal(status: number, errorCode: string | null = null, data: unknown = null): Reply {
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

/** Each event goes out as soon as the steps give it. */
export function eventStream(steps: Iterable<StreamEvent> | AsyncIterable<StreamEvent>): Reply {
  return new Reply(200, { 'content-type': 'text/event-stream; charset=utf-8' }, encodeEvents(steps));
}

async function* encodeEvents(
  steps: Iterable<StreamEvent> | AsyncIterable<StreamEvent>,
): AsyncGenerator<string> {
  for await (const { id, event, data } of steps)
    yield `${id === undefined ? '' : `id: ${id}\n`}event: ${event}\ndata: ${JSON.stringify(data)}\n\n`;
}
