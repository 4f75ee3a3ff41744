// Sends the requests of the cloud synchronisation, with the user's token and a timeout, and reads the JSON answers.
import { isRecord, parseJson, withoutTrailing } from '#shared/simpleValues.ts';
import {
  type BackendHttp,
  type BackendHttpRequest,
  callBackend,
  tokenHeader,
} from '../../common/backendClient.ts';
import type { Clock } from '../../common/clock.ts';

/** A replacement for `fetch`, whose response has `text()` or `json()`. */
export type FetchImpl = (
  url: string,
  request: BackendHttpRequest,
) => Promise<{ readonly status: number } & ({ text(): Promise<string> } | { json(): Promise<unknown> })>;

export interface CloudCallDeps {
  readonly baseUrl: string;
  readonly timeoutMs: number;
  readonly clock: Clock;
  readonly fetchImpl?: FetchImpl;
  /** Answers larger than this count as missing. */
  readonly maxBytes?: number;
}

export interface CloudReply {
  /** True if the status is 2xx and the answer doesn't contain `success: false`. */
  readonly ok: boolean;
  /** 0 if there was no usable answer. */
  readonly status: number;
  /** The answer, or null if it isn't a JSON object. */
  readonly payload: Record<string, unknown> | null;
}

const NO_ANSWER: CloudReply = { ok: false, status: 0, payload: null };

export interface CloudRequest {
  /** Sent as JSON. A request without a body is a GET. */
  readonly body?: unknown;
  readonly headers?: Record<string, string>;
  /** Replaces the timeout from `CloudCallDeps`. */
  readonly timeoutMs?: number;
}

export type CloudCall = (token: string, path: string, request?: CloudRequest) => Promise<CloudReply>;

/**
 * Creates a function that sends requests to the cloud. If a request fails, that function doesn't throw: `ok` is false
 * in the reply.
 */
export function createCloudCall(options: CloudCallDeps): CloudCall {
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
    // A gateway that doesn't know the service answers with a web page and status 200.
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

/** Returns the default if the setting is missing, 0 or not a number. A setting below 1 becomes 1. */
export function readPositiveSetting(value: unknown, defaultValue: number): number {
  return Math.max(Number(value) || defaultValue, 1);
}
