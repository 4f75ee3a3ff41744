// What the host and the maker's model gateway have agreed on: addresses, the form of a credential, and the times
// of its life. The names of the engine's model route stand in the runtime configuration.
import { withoutTrailing } from '../../../src/services/dsh/text.ts';

/** With this every credential begins. It follows the gateway: change it here when the gateway's prefix changes. */
export const GATEWAY_TOKEN_STEM = 'hvmg_';

export const GATEWAY_BASE_URL_ENV = 'MORVELIN_MODEL_GATEWAY_BASE_URL';
export const GATEWAY_HOST_PREFIX_SEGMENT = '/morvelin';
export const GATEWAY_API_PREFIX_SEGMENT = '/morvelin/api';

export const GATEWAY_CREDENTIAL_ISSUE_PATH = '/morvelin/api/models/gateway/credentials/issue';
export const GATEWAY_CREDENTIAL_RENEW_PATH = '/morvelin/api/models/gateway/credentials/renew';
export const GATEWAY_CREDENTIAL_REVOKE_PATH = '/morvelin/api/models/gateway/credentials/revoke';

const MINUTE_MS = 60_000;

/** No renewal carries a credential further than this from its issue. */
export const CREDENTIAL_ABSOLUTE_TTL_MS = 720 * MINUTE_MS;
/** Renewal begins once less than this is left. */
export const RENEW_THRESHOLD_MS = 30 * MINUTE_MS;
export const IDLE_RECHECK_INTERVAL_MS = 5 * MINUTE_MS;
/** Timers stand still while the machine sleeps, and clocks are set: so the time is looked at this often. */
export const CLOCK_CHECK_INTERVAL_MS = MINUTE_MS;
/** A clock that is off by no more than this is taken as right. */
export const MAX_CLOCK_DIFFERENCE_MS = 5 * MINUTE_MS;
export const GATEWAY_CALL_TIMEOUT_MS = 10_000;
/** How long an engine that lacks the current credential may finish its turns before it is restarted. */
export const DEFAULT_DELIVERY_IDLE_WAIT_MS = 10_000;
export const MAX_CONSECUTIVE_FAILURES = 3;
export const BOOTSTRAP_CACHE_LIMIT = 16;

/** The gateway's origin, whether the setting names it bare or with one of the paths below it. */
export function normalizeGatewayBaseUrl(baseUrl: string): string {
  const base = withoutTrailing(baseUrl.trim(), '/');
  const segment = [GATEWAY_API_PREFIX_SEGMENT, GATEWAY_HOST_PREFIX_SEGMENT].find((suffix) =>
    base.endsWith(suffix),
  );
  return segment === undefined ? base : withoutTrailing(base.slice(0, -segment.length), '/');
}
