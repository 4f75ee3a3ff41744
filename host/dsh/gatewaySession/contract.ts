// Paths, names and time limits for the model gateway: the maker's server that passes the engine's requests to the
// models. The engine's own settings for the gateway are in runtimeConfig.ts.
import { withoutTrailing } from '#shared/simpleValues.ts';

/** Every token of the gateway begins with this prefix. The host rejects other tokens. */
export const GATEWAY_TOKEN_STEM = 'hvmg_';

export const GATEWAY_BASE_URL_ENV = 'MORVELIN_MODEL_GATEWAY_BASE_URL';
export const GATEWAY_HOST_PREFIX_SEGMENT = '/morvelin';
export const GATEWAY_API_PREFIX_SEGMENT = '/morvelin/api';

export const GATEWAY_CREDENTIAL_ISSUE_PATH = '/morvelin/api/models/gateway/credentials/issue';
export const GATEWAY_CREDENTIAL_RENEW_PATH = '/morvelin/api/models/gateway/credentials/renew';
export const GATEWAY_CREDENTIAL_REVOKE_PATH = '/morvelin/api/models/gateway/credentials/revoke';

const MINUTE_MS = 60_000;

/** How long a credential can be used in all, however often it is renewed. */
export const CREDENTIAL_ABSOLUTE_TTL_MS = 720 * MINUTE_MS;
/** A credential is renewed when it expires in less than this time. */
export const RENEW_THRESHOLD_MS = 30 * MINUTE_MS;
/** How long to wait before checking the credential again if it couldn't be renewed or replaced. */
export const IDLE_RECHECK_INTERVAL_MS = 5 * MINUTE_MS;
/** Timers for the credential run at most this long: a long timer is late after a sleep or a change of the clock. */
export const MAX_TIMER_MS = MINUTE_MS;
/** Smaller differences between this computer's clock and the gateway's clock are ignored. */
export const MAX_CLOCK_DIFFERENCE_MS = 5 * MINUTE_MS;
export const GATEWAY_CALL_TIMEOUT_MS = 10_000;
/** How long cancelled turns may take to end before the engine is restarted with the current credential. */
export const DEFAULT_DELIVERY_IDLE_WAIT_MS = 10_000;
/** After this many failures in a row to renew or replace the credential, the session counts as degraded. */
export const MAX_CONSECUTIVE_FAILURES = 3;
export const BOOTSTRAP_CACHE_LIMIT = 16;

/** Removes `/morvelin` or `/morvelin/api` from the end of the address: the paths above already contain it. */
export function normalizeGatewayBaseUrl(baseUrl: string): string {
  const base = withoutTrailing(baseUrl.trim(), '/');
  const segment = [GATEWAY_API_PREFIX_SEGMENT, GATEWAY_HOST_PREFIX_SEGMENT].find((suffix) =>
    base.endsWith(suffix),
  );
  return segment === undefined ? base : withoutTrailing(base.slice(0, -segment.length), '/');
}
