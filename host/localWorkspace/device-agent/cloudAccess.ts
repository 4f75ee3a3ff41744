// The device agent's access to the cloud for one user. When he is no longer signed in, no more requests are sent for
// him.
import { isRecord, parseJson, toText, withoutTrailing } from '#shared/simpleValues.ts';
import {
  type BackendBytes,
  type BackendHttp,
  fetchBackendBytes,
  tokenHeader,
} from '../../common/backendClient.ts';
import type { Clock } from '../../common/clock.ts';
import { type CloudRequest, createCloudCall, isSuccessStatus } from '../cloudSync/cloudCall.ts';
import type { SyncIdentity } from '../cloudSync/syncLoop.ts';

/** The largest file that is downloaded. A workspace accepts no larger files either. */
const MAX_FILE_BYTES = 100 * 1024 * 1024;
/** A larger response is a file and not an error message, so it isn't parsed as JSON. */
const MAX_ERROR_MESSAGE_BYTES = 64 * 1024;
const JSON_TYPE = 'application/json';
const OFFICE_OR_PDF_TYPE = /^application\/(?:pdf|vnd\.openxmlformats-officedocument)/;
/** White space may come before a web page. */
const SNIFFED_BYTES = 1024;

/** Thrown if the cloud refuses a request, or if the user isn't signed in. */
export class DeviceRequestError extends Error {
  override readonly name = 'DeviceRequestError';
  readonly statusCode: number;
  /** The `identityNumber` with which the request was sent. Null if no request was sent. */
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
  /** Throws if this user is no longer signed in. Call this after waiting for something, and before writing files. */
  ensureCurrent(): void;
  /** Sends a request and returns the `data` field of the response. Throws if the request fails. */
  post(path: string, body: object, options?: Omit<CloudRequest, 'body'>): Promise<unknown>;
  /**
   * Downloads a file. If `body` is given, the cloud creates the file from it. Throws if a web page or JSON arrives
   * instead of the file. `type` is the file's expected media type.
   */
  fetchFile(path: string, options?: { readonly body?: object; readonly type?: string }): Promise<Uint8Array>;
}

export interface IdentityHolder {
  readonly identity: SyncIdentity | null;
  /** Increases when the token changes and when the user signs out. */
  readonly identityNumber: number;
}

export interface CloudAccessOptions {
  readonly baseUrl: string;
  readonly timeoutMs: number;
  readonly clock: Clock;
  readonly http?: BackendHttp;
  /** Called when the cloud has answered a `post`, except with status 401. */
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
        // Anybody who has the redirect's address can download the file: don't send the user's token there, and don't
        // log the address.
        const redirectUrl = redirectTarget(answer, url);
        const { status, bytes, failure, header } = redirectUrl
          ? await fetchBackendBytes({ url: redirectUrl, ...fetchOptions })
          : answer;
        const isError = OFFICE_OR_PDF_TYPE.test(type)
          ? beginsLikeMessage(bytes)
          : isUnexpectedType(header('content-type') ?? '', type, redirectUrl !== null) ||
            isErrorMessage(bytes);
        if (status !== 0 && (!isSuccessStatus(status) || isError))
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
  // Headers are decoded as Latin-1, but a Chinese file name in this address is UTF-8.
  const url = URL.parse(Buffer.from(location, 'latin1').toString(), requestedUrl);
  // A file that was requested over HTTPS isn't fetched over HTTP.
  if (url && requestedUrl.startsWith('https:')) url.protocol = 'https:';
  return url?.href ?? null;
}

/**
 * True if the beginning is that of a web page or of JSON. If an Office file or a PDF was requested, this is an error
 * message, whatever type the server states. That type is often missing or wrong.
 */
function beginsLikeMessage(bytes: Uint8Array | null): boolean {
  return /^\s*[{<]/.test(Buffer.from(bytes?.subarray(0, SNIFFED_BYTES) ?? []).toString());
}

/**
 * True if the server sends a web page or JSON instead of a file of another type. A web page with status 200 may be an
 * error: a gateway doesn't know the service, or a redirect has led to a sign-in page. JSON is an error message, for
 * example because the sign-in has expired.
 */
function isUnexpectedType(answerType: string, expectedType: string, isRedirected: boolean): boolean {
  const isWebPageExpected = !isRedirected && expectedType.startsWith('text/html');
  return (
    (answerType.startsWith('text/html') && !isWebPageExpected) ||
    (answerType.startsWith(JSON_TYPE) && !expectedType.startsWith(JSON_TYPE))
  );
}

/** True if the response is an error message instead of the file. Some services send error messages with status 200. */
function isErrorMessage(bytes: Uint8Array | null): boolean {
  if (bytes === null || bytes.length > MAX_ERROR_MESSAGE_BYTES) return false;
  const answer = parseJson(Buffer.from(bytes).toString());
  return isRecord(answer) && answer.success === false;
}
