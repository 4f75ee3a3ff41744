// The HTTP client for downloads. A download may take as long as it needs, but is cancelled if no data arrives for a
// while.
import {
  type BackendHttp,
  type BackendHttpResponse,
  fetchBackendBytes,
  fetchWithoutRedirects,
} from '../../common/backendClient.ts';
import { type Clock, realClock } from '../../common/clock.ts';

const MAX_SILENCE_MS = 30_000;

export interface CloudArtifactDownloadResponse {
  readonly status: number;
  header(name: string): string | null;
  /** Returns the whole body. Throws `BodyTooLarge` if the body was larger than `maxBytes`. */
  bytes(): Promise<Uint8Array>;
}

export type CloudArtifactDownloadHttp = (
  url: string,
  request: {
    readonly method: string;
    readonly headers: Record<string, string>;
    readonly maxBytes: number;
  },
) => Promise<CloudArtifactDownloadResponse>;

export class BodyTooLarge extends Error {}

export function createDownloadHttp(clock: Clock = realClock): CloudArtifactDownloadHttp {
  return async (url, request) => {
    const silenceLimit = createSilenceLimit(clock);
    const reply = await fetchBackendBytes({
      url,
      ...request,
      signal: silenceLimit.signal,
      http: silenceLimit.watchHttp(fetchWithoutRedirects),
    }).finally(silenceLimit.stopTimer);
    if (reply.status === 0) throw new Error('no answer');
    return {
      status: reply.status,
      header: reply.header,
      async bytes() {
        if (reply.bytes !== null) return reply.bytes;
        throw reply.failure === 'too-large' ? new BodyTooLarge() : new Error('answer broke off');
      },
    };
  };
}

/**
 * Cancels a request through `signal` if no data arrives for too long. `watchHttp` restarts the timer whenever data
 * arrives.
 */
function createSilenceLimit(clock: Clock) {
  const controller = new AbortController();
  let timer = startTimer();

  function startTimer() {
    return clock.setTimeout(() => controller.abort(), MAX_SILENCE_MS);
  }

  function restartTimer(): void {
    clock.clearTimeout(timer);
    timer = startTimer();
  }

  async function* watchBody(body: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
    for await (const chunk of body) {
      restartTimer();
      yield chunk;
    }
  }

  return {
    signal: controller.signal,
    watchHttp:
      (http: BackendHttp): BackendHttp =>
      async (url, request) => {
        const response: BackendHttpResponse = await http(url, request);
        restartTimer();
        const { status, headers, body } = response;
        return { status, headers, text: () => response.text(), body: body && watchBody(body) };
      },
    stopTimer: () => clock.clearTimeout(timer),
  };
}
