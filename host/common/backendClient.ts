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
  /** Only the simplest of injected clients, whose answers are read as text, leave out the rest. */
  readonly headers?: { get(name: string): string | null };
  readonly body?: AsyncIterable<Uint8Array> | null;
}

export type BackendHttp = (url: string, request: BackendHttpRequest) => Promise<BackendHttpResponse>;

/** A redirect is an answer like any other: following it would carry the user's token to another server. */
export const platformHttp: BackendHttp = (url, request) => fetch(url, { ...request, redirect: 'manual' });

const MAX_TEXT_BYTES = 32 * 1024 * 1024;

/**
 * The user's token as a header: most services want `bearer`, the tool searches `bare`, device calls `device`, and the
 * database of judgments `datacenter`.
 */
export const tokenHeader = {
  bearer: (voktToken: string) => ({ 'vokt-auth': `bearer ${voktToken}` }),
  bare: (voktToken: string) => ({ 'vokt-auth': voktToken }),
  device: (voktToken: string) => ({ 'vokt-Auth': `bearer ${voktToken}` }),
  datacenter: (voktToken: string) => ({ 'Vokt-auth': `bearer ${voktToken}` }),
};

export interface BackendCall {
  readonly url: string;
  /** POST where there is something to send, GET otherwise. */
  readonly method?: string;
  readonly headers?: Record<string, string>;
  /** Sent as JSON text with its content type. */
  readonly json?: unknown;
  readonly form?: FormData;
  /**
   * For the request and the reading of its answer together; for a stream, until it opens. Left out only by callers
   * with a limit of their own.
   */
  readonly timeoutMs?: number;
  /** Ends the call early, because nobody waits for it any more. */
  readonly signal?: AbortSignal;
  readonly http?: BackendHttp;
  readonly clock?: Clock;
}

/** Why an answer is missing, or not whole. Where no connection came about, the backend got nothing. */
export type BackendFailure = 'unconnected' | 'unreachable' | 'timeout' | 'cancelled' | 'too-large';

export interface BackendText {
  /** 0 when no answer came. */
  readonly status: number;
  /** The whole body; null when it did not come or could not be read to its end. */
  readonly text: string | null;
  readonly failure: BackendFailure | null;
}

interface BackendResult {
  /** 0 when no answer came. */
  readonly status: number;
  /** A header of the answer, whatever became of its body. */
  header(name: string): string | null;
  readonly failure: BackendFailure | null;
}

export interface BackendBytes extends BackendResult {
  /** The whole body; null when it did not come or could not be read to its end. */
  readonly bytes: Uint8Array | null;
}

export interface BackendStream extends BackendResult {
  /**
   * The text as it arrives, no character halved; null where the status is not one of success. Reading throws when
   * the stream breaks or the call's `signal` ends it; leaving the loop closes the connection.
   */
  readonly pieces: AsyncIterable<string> | null;
}

/** Never fails: what went wrong stands in the reply. A text beyond `maxBytes` is given up, 32 MiB by default. */
export async function callBackend({
  maxBytes = MAX_TEXT_BYTES,
  ...call
}: BackendCall & { readonly maxBytes?: number }): Promise<BackendText> {
  const { status, bytes, failure } = await fetchBackendBytes({ ...call, maxBytes });
  return { status, text: bytes && new TextDecoder().decode(bytes), failure };
}

/** For answers that are files. Never fails either. */
export async function fetchBackendBytes(
  call: BackendCall & { readonly maxBytes: number },
): Promise<BackendBytes> {
  const { content: bytes, ...answer } = await sendAndRead(call, (response, abort) =>
    readWholeBody(response, call.maxBytes, abort),
  );
  return { ...answer, bytes };
}

/** For event streams and other answers that are read while they are written. Never fails while it opens. */
export async function openBackendStream(call: BackendCall): Promise<BackendStream> {
  const { content: pieces, ...answer } = await sendAndRead(call, async ({ status, body }, abort) => {
    if (status >= 200 && status <= 299 && body) return decodeText(body);
    abort();
    return null;
  });
  return { ...answer, pieces };
}

/** Sends the request and reads its answer within the limit. `read` may give the answer up, which frees the connection. */
async function sendAndRead<T>(
  call: BackendCall,
  read: (response: BackendHttpResponse, abort: (failure?: BackendFailure) => void) => Promise<T>,
): Promise<BackendResult & { readonly content: T | null }> {
  const { url, json, form, timeoutMs, signal, http = platformHttp, clock = realClock } = call;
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
  // A host with several addresses fails with all of their errors, which are alike.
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

/** What an answer carries as its `data`, or what is wrong with the answer. */
export function readEnvelope(text: string): Envelope {
  const answer = parseJson(text);
  if (answer === undefined) return { data: null, problem: 'not JSON' };
  if (!isRecord(answer)) return { data: null, problem: 'not an object' };
  if (!isRecord(answer.data)) return { data: null, problem: 'missing ApiResponse.data' };
  return { data: answer.data, problem: null };
}
