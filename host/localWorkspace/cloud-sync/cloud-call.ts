// How the synchronisation asks the cloud: the user's token in the form that its services expect, one time limit, and
// the envelope in which they answer.
import { isRecord, parseJson, withoutTrailing } from '../../../src/services/dsh/text.ts';
import {
  type BackendHttp,
  type BackendHttpRequest,
  callBackend,
  tokenHeader,
} from '../../common/backendClient.ts';
import type { Clock } from '../../common/clock.ts';

/** What an injected client has to answer: the body as text, or already read as JSON. */
export type FetchImpl = (
  url: string,
  request: BackendHttpRequest,
) => Promise<{ readonly status: number } & ({ text(): Promise<string> } | { json(): Promise<unknown> })>;

export interface CloudCallOptions {
  readonly baseUrl: string;
  readonly timeoutMs: number;
  readonly clock: Clock;
  readonly fetchImpl?: FetchImpl;
  /** The longest answer that is read. */
  readonly maxBytes?: number;
}

export interface CloudReply {
  /** A status of success, unless the envelope says otherwise. */
  readonly ok: boolean;
  /** 0 when no answer came. */
  readonly status: number;
  /** The answer where it is a JSON object, else null. */
  readonly payload: Record<string, unknown> | null;
}

const NO_ANSWER: CloudReply = { ok: false, status: 0, payload: null };

export interface CloudRequest {
  /** Sent as JSON; without one the call is a GET. */
  readonly body?: unknown;
  readonly headers?: Record<string, string>;
  /** In place of the usual limit. */
  readonly timeoutMs?: number;
}

export type CloudCall = (token: string, path: string, request?: CloudRequest) => Promise<CloudReply>;

/** A call never fails: what went wrong stands in the reply. */
export function createCloudCall(options: CloudCallOptions): CloudCall {
  const base = withoutTrailing(options.baseUrl, '/');
  const { clock, maxBytes } = options;
  const http = options.fetchImpl && asBackendHttp(options.fetchImpl);
  return async (token, path, { body, headers, timeoutMs = options.timeoutMs } = {}) => {
    const url = base + path;
    const { status, text, failure } = await callBackend({
      url,
      headers: { ...tokenHeader.device(token), ...headers },
      json: body,
      timeoutMs,
      clock,
      http,
      maxBytes,
    });
    // A gateway that doesn't know the service answers with a web page and a status of success.
    if (failure !== null || (isSuccessStatus(status) && (text ?? '').trimStart().startsWith('<')))
      return NO_ANSWER;
    const answer = parseJson(text ?? '');
    const payload = isRecord(answer) ? answer : null;
    return { ok: isSuccessStatus(status) && payload?.success !== false, status, payload };
  };
}

export function isSuccessStatus(status: number): boolean {
  return status >= 200 && status <= 299;
}

function asBackendHttp(fetchImpl: FetchImpl): BackendHttp {
  return async (url, request) => {
    const response = await fetchImpl(url, request);
    if ('text' in response) return response;
    const text = async () => JSON.stringify((await response.json().catch(() => null)) ?? null);
    return { status: response.status, text };
  };
}

/** A setting that is missing, 0 or no number takes its default; a negative one becomes 1. */
export function readPositiveSetting(value: unknown, defaultValue: number): number {
  return Math.max(Number(value) || defaultValue, 1);
}
