// The one way in which the host asks the maker's cloud backend: the forms in which its services expect the user's
// token, one time limit over request and answer, and the envelope that their answers come in.
import { isRecord, parseJson } from '../../src/services/dsh/text.ts';
import { type Clock, realClock, withTimeLimit } from './clock.ts';

export interface BackendHttpRequest {
  readonly method: string;
  readonly headers: Record<string, string>;
  readonly body?: string | FormData;
  readonly signal?: AbortSignal;
}

export interface BackendHttpResponse {
  readonly status: number;
  text(): Promise<string>;
}

export type BackendHttp = (url: string, request: BackendHttpRequest) => Promise<BackendHttpResponse>;

export const platformHttp: BackendHttp = (url, request) => fetch(url, request);

/** The user's token as a header: most services want `bearer`, the tool searches `bare`, device calls `device`. */
export const tokenHeader = {
  bearer: (voktToken: string) => ({ 'vokt-auth': `bearer ${voktToken}` }),
  bare: (voktToken: string) => ({ 'vokt-auth': voktToken }),
  device: (voktToken: string) => ({ 'vokt-Auth': `bearer ${voktToken}` }),
};

export interface BackendCall {
  readonly url: string;
  /** POST where there is something to send, GET otherwise. */
  readonly method?: string;
  readonly headers?: Record<string, string>;
  /** Sent as JSON text with its content type. */
  readonly json?: unknown;
  readonly form?: FormData;
  /** For the request and the reading of its answer together. Left out only by callers with a limit of their own. */
  readonly timeoutMs?: number;
  /** Ends the call early, because nobody waits for it any more. */
  readonly signal?: AbortSignal;
  readonly http?: BackendHttp;
  readonly clock?: Clock;
}

export interface BackendReply {
  /** 0 when no answer came. */
  readonly status: number;
  /** The whole body; null when it did not come or could not be read to its end. */
  readonly text: string | null;
  /** Why there is no text. */
  readonly failure: 'unreachable' | 'timeout' | 'cancelled' | null;
}

/** Never fails: what went wrong stands in the reply. */
export async function callBackend(call: BackendCall): Promise<BackendReply> {
  const { url, json, form, timeoutMs, signal, http = platformHttp, clock = realClock } = call;
  const body = json === undefined ? form : JSON.stringify(json);
  const limit = new AbortController();
  const request: BackendHttpRequest = {
    method: call.method ?? (body === undefined ? 'GET' : 'POST'),
    headers: { ...(json === undefined ? {} : { 'content-type': 'application/json' }), ...call.headers },
    signal: signal ? AbortSignal.any([signal, limit.signal]) : limit.signal,
    ...(body === undefined ? {} : { body }),
  };
  let status = 0;
  async function exchange(): Promise<string> {
    const response = await http(url, request);
    status = response.status;
    return response.text();
  }
  function timeoutError(): Error {
    limit.abort();
    return new Error('backend call timed out');
  }
  try {
    const text = await (timeoutMs === undefined
      ? exchange()
      : withTimeLimit(exchange(), timeoutMs, timeoutError, clock));
    return { status, text, failure: null };
  } catch {
    const failure = limit.signal.aborted ? 'timeout' : signal?.aborted ? 'cancelled' : 'unreachable';
    return { status, text: null, failure };
  }
}

export type Envelope =
  | { readonly data: Record<string, unknown>; readonly problem: null }
  | { readonly data: null; readonly problem: string };

/** What an answer carries as its `data`, or what is wrong with the answer. */
export function readEnvelope(text: string): Envelope {
  const answer = parseJson(text);
  if (answer === undefined) return { data: null, problem: 'not JSON' };
  if (!isRecord(answer)) return { data: null, problem: 'not an object' };
  if (!isRecord(answer.data)) return { data: null, problem: 'missing ApiResponse.data' };
  return { data: answer.data, problem: null };
}
