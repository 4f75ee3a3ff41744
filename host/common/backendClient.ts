// Sends the host's requests to the maker's cloud backend. If a request fails, the result says why, and no error is
// thrown.
import { isRecord, parseJson } from '#shared/simpleValues.ts';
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
  /** Test clients may leave out `headers` and `body`. Without `body`, the answer is read with `text()`. */
  readonly headers?: { get(name: string): string | null };
  readonly body?: AsyncIterable<Uint8Array> | null;
}

export type BackendHttp = (url: string, request: BackendHttpRequest) => Promise<BackendHttpResponse>;

/** Doesn't follow redirects, because another server would get the user's token. */
export const fetchWithoutRedirects: BackendHttp = (url, request) =>
  fetch(url, { ...request, redirect: 'manual' });

const MAX_TEXT_BYTES = 32 * 1024 * 1024;

/**
 * Functions that put the user's token into a request header, in the form that the service expects: `bare` for the
 * agent's tools that fetch texts, `device` for devices and synchronisation, `datacenter` for the database of judgments,
 * `bearer` for all others.
 */
export const tokenHeader = {
  bearer: (voktToken: string) => ({ 'vokt-auth': `bearer ${voktToken}` }),
  bare: (voktToken: string) => ({ 'vokt-auth': voktToken }),
  device: (voktToken: string) => ({ 'vokt-Auth': `bearer ${voktToken}` }),
  datacenter: (voktToken: string) => ({ 'Vokt-auth': `bearer ${voktToken}` }),
};

export interface BackendCall {
  readonly url: string;
  /** Default: POST if there is a body, else GET. */
  readonly method?: string;
  readonly headers?: Record<string, string>;
  /** Sent as JSON text, with the content type `application/json`. */
  readonly json?: unknown;
  readonly form?: FormData;
  /**
   * The timeout for the request and the whole answer. For a stream, the timeout only covers the time until it opens.
   * Without this option, the caller must limit the time in another way.
   */
  readonly timeoutMs?: number;
  /** Cancels the request, or ends the stream that it has opened. */
  readonly signal?: AbortSignal;
  readonly http?: BackendHttp;
  readonly clock?: Clock;
}

/**
 * Why an answer is missing or incomplete. After `unconnected`, the backend hasn't received the request. After the other
 * failures, it may have received it.
 */
export type BackendFailure = 'unconnected' | 'unreachable' | 'timeout' | 'cancelled' | 'too-large';

export interface BackendText {
  /** 0 if no answer came. */
  readonly status: number;
  /** The whole body. Null if it didn't arrive completely. */
  readonly text: string | null;
  readonly failure: BackendFailure | null;
}

interface BackendResult {
  /** 0 if no answer came. */
  readonly status: number;
  /** Returns a header of the answer, even if its body couldn't be read. */
  header(name: string): string | null;
  readonly failure: BackendFailure | null;
}

export interface BackendBytes extends BackendResult {
  /** The whole body. Null if it didn't arrive completely. */
  readonly bytes: Uint8Array | null;
}

export interface BackendStream extends BackendResult {
  /**
   * The text in pieces, as it arrives. No character is split between two pieces. Null if the request failed or the
   * status isn't 2xx. Reading throws if the connection breaks or `signal` cancels the request. If the caller stops
   * reading, the connection is closed.
   */
  readonly pieces: AsyncIterable<string> | null;
}

/**
 * Sends a request and returns the answer as text. Doesn't throw if the request fails: `failure` says why. An answer
 * larger than `maxBytes` (default: 32 MiB) also counts as a failure.
 */
export async function callBackend({
  maxBytes = MAX_TEXT_BYTES,
  ...call
}: BackendCall & { readonly maxBytes?: number }): Promise<BackendText> {
  const { status, bytes, failure } = await fetchBackendBytes({ ...call, maxBytes });
  return { status, text: bytes && new TextDecoder().decode(bytes), failure };
}

/** Like `callBackend`, but returns the answer as bytes, for example for files. */
export async function fetchBackendBytes(
  call: BackendCall & { readonly maxBytes: number },
): Promise<BackendBytes> {
  const { content: bytes, ...answer } = await sendAndRead(call, (response, abort) =>
    readWholeBody(response, call.maxBytes, abort),
  );
  return { ...answer, bytes };
}

/**
 * Opens an answer that is read while it arrives, such as an event stream. Doesn't throw if the request fails: `status`
 * and `failure` say why.
 */
export async function openBackendStream(call: BackendCall): Promise<BackendStream> {
  const { content: pieces, ...answer } = await sendAndRead(call, async ({ status, body }, abort) => {
    if (status >= 200 && status <= 299 && body) return decodeText(body);
    abort();
    return null;
  });
  return { ...answer, pieces };
}

/**
 * Sends the request and passes the response to `read`. If `read` calls `abort`, the rest of the response is dropped and
 * the connection is closed.
 */
async function sendAndRead<T>(
  call: BackendCall,
  read: (response: BackendHttpResponse, abort: (failure?: BackendFailure) => void) => Promise<T>,
): Promise<BackendResult & { readonly content: T | null }> {
  const { url, json, form, timeoutMs, signal, http = fetchWithoutRedirects, clock = realClock } = call;
  const body = json === undefined ? form : JSON.stringify(json);
  const abortController = new AbortController();
  const request: BackendHttpRequest = {
    method: call.method ?? (body === undefined ? 'GET' : 'POST'),
    headers: { ...(json === undefined ? {} : { 'content-type': 'application/json' }), ...call.headers },
    signal: signal ? AbortSignal.any([signal, abortController.signal]) : abortController.signal,
    ...(body === undefined ? {} : { body }),
  };
  let response: BackendHttpResponse | undefined;
  let failure: BackendFailure | null = null;
  const header = (name: string) => response?.headers?.get(name) ?? null;
  function abort(reason: BackendFailure | null = null): void {
    failure = reason;
    abortController.abort();
  }
  async function sendRequest(): Promise<T> {
    response = await http(url, request);
    return read(response, abort);
  }
  function abortOnTimeout(): Error {
    abort('timeout');
    return new Error('backend call timed out');
  }
  try {
    const content = await (timeoutMs === undefined
      ? sendRequest()
      : withTimeLimit(sendRequest(), timeoutMs, abortOnTimeout, clock));
    return { status: response?.status ?? 0, header, content, failure: null };
  } catch (error) {
    if (signal?.aborted || (error instanceof Error && error.name === 'AbortError')) failure ??= 'cancelled';
    failure ??= isConnectionFailure(error) ? 'unconnected' : 'unreachable';
    return { status: response?.status ?? 0, header, content: null, failure };
  }
}

function isConnectionFailure(error: unknown): boolean {
  const { cause } = error as Error;
  // If the server has several addresses, `cause` contains one error for each address. All are connection errors, so
  // checking the first is enough.
  const { code, syscall } = ((cause instanceof AggregateError ? cause.errors[0] : cause) ??
    {}) as NodeJS.ErrnoException;
  return syscall === 'connect' || syscall === 'getaddrinfo' || code === 'UND_ERR_CONNECT_TIMEOUT';
}

async function readWholeBody(
  response: BackendHttpResponse,
  maxBytes: number,
  abort: (failure: BackendFailure) => void,
): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? [Buffer.from(await response.text())]) {
    size += chunk.length;
    if (size > maxBytes) {
      abort('too-large');
      throw new Error('backend answer too large');
    }
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, size);
}

async function* decodeText(body: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  for await (const chunk of body) yield decoder.decode(chunk, { stream: true });
}

export type Envelope =
  | { readonly data: Record<string, unknown>; readonly problem: null }
  | { readonly data: null; readonly problem: string };

/** Returns the `data` object of a JSON answer, or says what is wrong with the answer. */
export function readEnvelope(text: string): Envelope {
  const answer = parseJson(text);
  if (answer === undefined) return { data: null, problem: 'not JSON' };
  if (!isRecord(answer)) return { data: null, problem: 'not an object' };
  if (!isRecord(answer.data)) return { data: null, problem: 'missing ApiResponse.data' };
  return { data: answer.data, problem: null };
}
