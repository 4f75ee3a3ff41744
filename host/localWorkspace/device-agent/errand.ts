// Whatever the device agent does, it does for one user. An errand asks the cloud under his name only, and ends when
// somebody else, or nobody, is signed in.
import { isRecord, parseJson, toText, withoutTrailing } from '../../../src/services/dsh/text.ts';
import {
  type BackendBytes,
  type BackendHttp,
  fetchBackendBytes,
  tokenHeader,
} from '../../common/backendClient.ts';
import type { Clock } from '../../common/clock.ts';
import { type CloudRequest, createCloudCall, isSuccessStatus } from '../cloud-sync/cloud-call.ts';
import type { SyncIdentity } from '../cloud-sync/sync-loop.ts';

/** As large as the files that a workspace takes. */
const MAX_FILE_BYTES = 100 * 1024 * 1024;
/** No message of a service is longer, and reading a large file as one would take time for nothing. */
const MAX_ENVELOPE_BYTES = 64 * 1024;

/** The cloud refused a request, or nobody is signed in who could ask. */
export class DeviceRequestError extends Error {
  override readonly name = 'DeviceRequestError';
  readonly statusCode: number;
  /** Which identity was refused, by its number; null where nothing was sent. */
  readonly identityNumber: number | null;

  constructor(message: string, statusCode: number, identityNumber: number | null = null) {
    super(message);
    this.statusCode = statusCode;
    this.identityNumber = identityNumber;
  }
}

export interface CloudAccess {
  readonly ownerScope: string;
  isCurrent(): boolean;
  /** Fails once the errand is over. To be called after a wait whose failure doesn't matter, and before writing. */
  ensureCurrent(): void;
  /** Answers what the envelope carries. */
  post(path: string, body: object, options?: Omit<CloudRequest, 'body'>): Promise<unknown>;
  /** A file of the cloud, or one that it makes of the body. A web page is refused unless that is the file's type. */
  fetchFile(path: string, options?: { readonly body?: object; readonly type?: string }): Promise<Uint8Array>;
}

export interface IdentityHolder {
  readonly identity: SyncIdentity | null;
  /** Grows with each new token. */
  readonly identityNumber: number;
}

export interface CloudAccessOptions {
  readonly baseUrl: string;
  readonly timeoutMs: number;
  readonly clock: Clock;
  readonly http?: BackendHttp;
  /** The cloud has answered, whatever it said, unless it refused the token. */
  readonly onAnswer?: () => void;
}

export function createCloudAccessFactory(
  holder: IdentityHolder,
  options: CloudAccessOptions,
): (ownerScope: string) => CloudAccess {
  const { baseUrl, timeoutMs, clock, http, onAnswer } = options;
  const call = createCloudCall({ baseUrl, timeoutMs, clock, fetchImpl: http });

  return (ownerScope) => {
    const isCurrent = () => holder.identity?.ownerScope === ownerScope;
    function requireToken(): string {
      if (!holder.identity || !isCurrent()) throw new DeviceRequestError('device identity missing', 401);
      return holder.identity.token;
    }
    return {
      ownerScope,
      isCurrent,
      ensureCurrent: () => void requireToken(),

      async post(path, body, requestOptions) {
        const token = requireToken();
        const { identityNumber } = holder;
        const { ok, status, payload } = await call(token, path, { body, ...requestOptions });
        if (status === 0) throw new Error('device request failed: no answer');
        if (status !== 401) onAnswer?.();
        if (!ok || payload === null) {
          const message = toText(payload?.msg) || `device request failed: ${status}`;
          throw new DeviceRequestError(message, status, identityNumber);
        }
        return payload.data;
      },

      async fetchFile(path, { body, type = '' } = {}) {
        const token = requireToken();
        const { identityNumber } = holder;
        const url = withoutTrailing(baseUrl, '/') + path;
        const fetchOptions = { timeoutMs, clock, http, maxBytes: MAX_FILE_BYTES };
        const headers = tokenHeader.device(token);
        const answer = await fetchBackendBytes({ url, headers, json: body, ...fetchOptions });
        // Anybody who knows the address of a redirect gets the file: don't send the user's token there or log the address.
        const redirectUrl = redirectTarget(answer, url);
        const { status, bytes, failure, header } = redirectUrl
          ? await fetchBackendBytes({ url: redirectUrl, ...fetchOptions })
          : answer;
        // A gateway that doesn't know the service answers with a web page and a status of success, and a redirect may
        // lead to a page for signing in.
        const isWebPageExpected = !redirectUrl && type.startsWith('text/html');
        const isUnexpectedWebPage = !isWebPageExpected && header('content-type')?.startsWith('text/html');
        if (status !== 0 && (!isSuccessStatus(status) || isUnexpectedWebPage || (bytes && isRefusal(bytes))))
          throw new DeviceRequestError(`workspace file download failed: ${status}`, status, identityNumber);
        if (bytes === null) throw new Error(`workspace file download failed: ${failure}`);
        return bytes;
      },
    };
  };
}

function redirectTarget({ status, header }: BackendBytes, requestedUrl: string): string | null {
  const location = header('location');
  if (status < 300 || status > 399 || !location) return null;
  // Each byte of a header comes as a character, also those of a file's Chinese name.
  const url = URL.parse(Buffer.from(location, 'latin1').toString(), requestedUrl);
  // A file that was requested over HTTPS isn't fetched over HTTP.
  if (url && requestedUrl.startsWith('https:')) url.protocol = 'https:';
  return url?.href ?? null;
}

/** Some services refuse with a status of success and a message in the file's place. */
function isRefusal(bytes: Uint8Array): boolean {
  if (bytes.length > MAX_ENVELOPE_BYTES) return false;
  const answer = parseJson(Buffer.from(bytes).toString());
  return isRecord(answer) && answer.success === false;
}
