// Reads and builds the messages between the host and the engine: the readiness line, the session cookie and the
// requests. Also defines the errors that a request can throw.

/**
 * The engine prints this line when it is ready. It contains the port and a token, which the host exchanges for a
 * cookie.
 */
export const READINESS_LINE_PATTERN =
  /^dsh web: https?:\/\/(?:127\.0\.0\.1|localhost|\[::1\]):(\d+)\/\?token=(\S+)$/;

export interface SidecarReadiness {
  readonly port: number;
  readonly token: string;
  readonly baseUrl: string;
}

export function parseReadinessLine(line: string | null | undefined): SidecarReadiness | null {
  const match = READINESS_LINE_PATTERN.exec((line ?? '').trim());
  if (!match) return null;
  const port = Number.parseInt(match[1], 10);
  if (port < 1 || port > 65_535) return null;
  return { port, token: match[2], baseUrl: `http://127.0.0.1:${port}` };
}

export interface SidecarCookieInfo {
  /** The cookie as the client sends it back: name, "=" and value. */
  readonly cookie: string;
  readonly cookieName: string;
  readonly maxAgeSeconds?: number;
  readonly httpOnly: boolean;
  readonly sameSite: string;
}

export function parseSetCookieHeader(setCookie: string | null | undefined): SidecarCookieInfo | null {
  const [cookie, ...attributes] = (setCookie ?? '').split(';').map((piece) => piece.trim());
  const nameEnd = cookie.indexOf('=');
  if (nameEnd < 1) return null;
  let maxAgeSeconds: number | undefined;
  let httpOnly = false;
  let sameSite = '';
  for (const attribute of attributes) {
    const [name, value = ''] = attribute.split('=');
    const key = name.trim().toLowerCase();
    if (key === 'max-age' && /^\d+$/.test(value)) maxAgeSeconds = Number(value);
    if (key === 'httponly') httpOnly = true;
    if (key === 'samesite' && value !== '') sameSite = value;
  }
  return {
    cookie,
    cookieName: cookie.slice(0, nameEnd),
    ...(maxAgeSeconds === undefined ? {} : { maxAgeSeconds }),
    httpOnly,
    sameSite,
  };
}

export const SESSION_PROMPT_METHOD = 'session/prompt';

export type SidecarRpcMethod =
  | 'session/create'
  | 'session/cancel'
  | 'session/page'
  | 'session/selectModel'
  | typeof SESSION_PROMPT_METHOD
  | 'commands/execute'
  | '$events/result';

export interface SidecarRpcRequest {
  readonly type: 'client-request';
  readonly rpcId: string;
  readonly method: SidecarRpcMethod;
  readonly payload: { readonly args: unknown };
}

export function buildClientRequest(
  rpcId: string,
  method: SidecarRpcMethod,
  args: unknown,
): SidecarRpcRequest {
  return { type: 'client-request', rpcId, method, payload: { args } };
}

/**
 * Thrown if the engine refuses a request, sends an invalid answer or doesn't answer in time. If the connection fails,
 * most commands throw the connection's own error instead.
 */
export class SidecarRpcError extends Error {
  override readonly name = 'SidecarRpcError';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

export class SidecarAuthError extends Error {
  override readonly name = 'SidecarAuthError';
}

/** Returns true if the connection failed before an answer arrived. The same request may then be sent again. */
export function isTransportClassFailure(error: unknown): boolean {
  return !(error instanceof SidecarRpcError || error instanceof SidecarAuthError);
}
