// Sends the gateway's three credential requests: issue, renew and revoke. Checks each response completely before its
// data is used. Tokens are neither stored nor logged here.
import { isListOf } from '#shared/simpleValues.ts';
import {
  type BackendHttp,
  callBackend,
  fetchWithoutRedirects,
  readEnvelope,
  tokenHeader,
} from '../../common/backendClient.ts';
import { type Clock, withTimeLimit } from '../../common/clock.ts';
import { toError } from '../../common/errorText.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import {
  GATEWAY_CREDENTIAL_ISSUE_PATH,
  GATEWAY_CREDENTIAL_RENEW_PATH,
  GATEWAY_CREDENTIAL_REVOKE_PATH,
  GATEWAY_TOKEN_STEM,
} from './contract.ts';

export interface GatewayCredential {
  /** Secret: pass it only to the engine's environment and to the gateway. */
  readonly token: string;
  readonly issuedAt: number;
  readonly expiresAt: number;
  readonly modelAliases: readonly string[];
  readonly sidecarLaunchId: string;
  readonly deviceId: string;
}

export type GatewayCredentialErrorKind =
  'auth-required' | 'server-error' | 'renew-rejected' | 'bad-response' | 'unreachable';

export class GatewayCredentialError extends Error {
  override readonly name = 'GatewayCredentialError';
  readonly kind: GatewayCredentialErrorKind;
  /** True if sending the same request again wouldn't help. */
  readonly isRefusal: boolean;
  /** True if the response isn't JSON: it probably comes from another server, such as a hotel's sign-in page. */
  readonly isFromOtherServer: boolean;

  constructor(
    kind: GatewayCredentialErrorKind,
    message: string,
    { status = 0, isFromOtherServer = false } = {},
  ) {
    super(message);
    this.kind = kind;
    this.isFromOtherServer = isFromOtherServer;
    this.isRefusal = status >= 400 && status < 500 && !TEMPORARY_STATUSES.includes(status);
  }
}

/** Statuses of a busy gateway or a slow connection: a later try may succeed. */
const TEMPORARY_STATUSES: readonly number[] = [408, 425, 429];

/** Waits for `work`, but throws an `unreachable` error after the timeout. The work itself isn't cancelled. */
export async function withGatewayTimeout<T>(work: Promise<T>, timeoutMs: number, clock: Clock): Promise<T> {
  const createTimeoutError = () => new GatewayCredentialError('unreachable', 'gateway call timed out');
  try {
    return await withTimeLimit(work, timeoutMs, createTimeoutError, clock);
  } catch (error) {
    throw toError(error);
  }
}

export interface GatewayIssueRequest {
  readonly device_id: string;
  /** A new random id for each request. */
  readonly sidecar_launch_id: string;
  readonly model_aliases: readonly string[];
}

/** Revokes one credential, or all credentials of the device. */
export type GatewayRevokeRequest = { readonly token: string } | { readonly device_id: string };

/** Seconds or milliseconds since the epoch, or a date string. */
type GatewayTime = number | string;

interface IssueData {
  readonly token: string;
  readonly issued_at: GatewayTime;
  readonly expires_at: GatewayTime;
  readonly model_aliases: readonly string[];
}

export interface GatewayCredentialClientDeps {
  readonly http: BackendHttp;
  readonly baseUrl: string;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

export const defaultGatewayHttp: BackendHttp = fetchWithoutRedirects;

export class GatewayCredentialClient {
  private readonly http: BackendHttp;
  private readonly baseUrl: string;
  private readonly logger: GatewayCredentialClientDeps['logger'];

  constructor({ http, baseUrl, logger }: GatewayCredentialClientDeps) {
    this.http = http;
    this.baseUrl = baseUrl.replace(/\/$/, '');
    this.logger = logger;
  }

  async issue(voktToken: string, request: GatewayIssueRequest): Promise<GatewayCredential> {
    const { status, body } = await this.post(voktToken, GATEWAY_CREDENTIAL_ISSUE_PATH, request);
    throwUnlessOk('issue', status);
    const data = unwrapApiData(body, 'issue', validateIssueData);
    const issuedAt = parseGatewayTime(data.issued_at);
    const expiresAt = parseGatewayTime(data.expires_at);
    if (expiresAt <= issuedAt) throw createBadResponseError('gateway issue returned invalid lifetime');
    const {
      device_id: deviceId,
      sidecar_launch_id: sidecarLaunchId,
      model_aliases: requestedAliases,
    } = request;
    this.logger?.info(
      `gateway credential issued: launch=${sidecarLaunchId} aliases=${requestedAliases.join(',')} ttlMs=${expiresAt - issuedAt}`,
    );
    const modelAliases = [...data.model_aliases];
    return { token: data.token, issuedAt, expiresAt, modelAliases, sidecarLaunchId, deviceId };
  }

  async renew(voktToken: string, token: string): Promise<{ expiresAt: number }> {
    const { status, body } = await this.post(voktToken, GATEWAY_CREDENTIAL_RENEW_PATH, { token });
    if (status === 409 || status === 422)
      throw new GatewayCredentialError('renew-rejected', 'gateway cannot extend credential further', {
        status,
      });
    throwUnlessOk('renew', status);
    const expiresAt = parseGatewayTime(unwrapApiData(body, 'renew', validateRenewData).expires_at);
    this.logger?.info(`gateway credential renewed: expiresAt=${expiresAt}`);
    return { expiresAt };
  }

  /** Never throws. A credential that can't be revoked expires by itself. */
  async revoke(voktToken: string, request: GatewayRevokeRequest): Promise<void> {
    try {
      const { status, body } = await this.post(voktToken, GATEWAY_CREDENTIAL_REVOKE_PATH, request);
      if (status !== 200) {
        this.logger?.warn(`gateway revoke failed with http ${status}`);
        return;
      }
      unwrapApiData(body, 'revoke', validateRevokeData);
      this.logger?.info('gateway credential revoked: true');
    } catch (error) {
      const reason = error instanceof GatewayCredentialError ? error.kind : 'unknown transport error';
      this.logger?.warn(`gateway revoke failed: ${reason}`);
    }
  }

  async post(
    voktToken: string,
    path: string,
    requestBody: object,
  ): Promise<{ status: number; body: string }> {
    const { status, text } = await callBackend({
      url: this.baseUrl + path,
      headers: tokenHeader.bearer(voktToken),
      json: requestBody,
      http: this.http,
    });
    if (text !== null) return { status, body: text };
    throw new GatewayCredentialError(
      'unreachable',
      status === 0 ? 'gateway endpoint unreachable' : 'gateway response body unreadable',
    );
  }
}

function throwUnlessOk(endpoint: string, status: number): void {
  if (status === 401 || status === 403)
    throw new GatewayCredentialError('auth-required', 'vokt identity rejected by gateway', { status });
  if (status !== 200)
    throw new GatewayCredentialError('server-error', `gateway ${endpoint} failed with http ${status}`, {
      status,
    });
}

function createBadResponseError(message: string, isFromOtherServer = false): GatewayCredentialError {
  return new GatewayCredentialError('bad-response', message, { isFromOtherServer });
}

export function unwrapApiData<T>(
  body: string,
  endpoint: 'issue' | 'renew' | 'revoke',
  isData: (data: Record<string, unknown>) => data is T & Record<string, unknown>,
): T {
  const { data, problem } = readEnvelope(body);
  if (data === null)
    throw createBadResponseError(`gateway ${endpoint} response ${problem}`, problem === 'not JSON');
  if (!isData(data)) throw createBadResponseError(`gateway ${endpoint} response data does not satisfy DTO`);
  return data;
}

type RecordWith<T> = T & Record<string, unknown>;

export function validateIssueData(data: Record<string, unknown>): data is RecordWith<IssueData> {
  return (
    typeof data.token === 'string' &&
    data.token.startsWith(GATEWAY_TOKEN_STEM) &&
    isGatewayTimeShape(data.issued_at) &&
    isGatewayTimeShape(data.expires_at) &&
    isListOf(data.model_aliases, (alias) => typeof alias === 'string')
  );
}

export function validateRenewData(
  data: Record<string, unknown>,
): data is RecordWith<{ readonly expires_at: GatewayTime }> {
  return isGatewayTimeShape(data.expires_at);
}

export function validateRevokeData(
  data: Record<string, unknown>,
): data is RecordWith<{ readonly revoked: true }> {
  return data.revoked === true;
}

export function isGatewayTimeShape(value: unknown): value is GatewayTime {
  return Number.isFinite(parseTimestampMs(value));
}

export function parseGatewayTime(value: GatewayTime): number {
  const milliseconds = parseTimestampMs(value);
  if (!Number.isFinite(milliseconds)) throw createBadResponseError('gateway returned invalid time');
  return milliseconds;
}

/** Numbers up to 10^12 are seconds: as milliseconds they would lie before 2002. */
function parseTimestampMs(value: unknown): number {
  if (typeof value === 'string') return Date.parse(value);
  if (typeof value !== 'number' || !(value > 0)) return Number.NaN;
  return Math.trunc(value > 1e12 ? value : value * 1000);
}
