// The addresses of the maker's cloud backend: change them here for a release. A development run doesn't use them. It
// gets the address of its backend from environment variables (see `dev/standIns.ts`).
import { resolveRunMode } from './application.ts';

export interface BackendOrigins {
  /** For conversations, the model gateway, searches and the host's own requests. */
  readonly web: string;
  readonly businessApi: string;
}

const RELEASE_ORIGINS: BackendOrigins = {
  web: 'https://app.hollarvine.example',
  businessApi: 'https://api.hollarvine.example',
};

/**
 * Used instead of the release addresses in a development run. Nothing listens at this address: the environment
 * variables must say where the backend is.
 */
const DEVELOPMENT_ORIGIN = 'http://127.0.0.1:4180';

export function backendOrigins(env: NodeJS.ProcessEnv = process.env): BackendOrigins {
  return resolveRunMode(env, process.platform).isDev
    ? { web: DEVELOPMENT_ORIGIN, businessApi: DEVELOPMENT_ORIGIN }
    : RELEASE_ORIGINS;
}

/** Returns the base URL for requests about devices, tasks and synchronised data. */
export function getSyncApiBaseUrl(
  env: NodeJS.ProcessEnv = process.env,
  origins = backendOrigins(env),
): string {
  return (env.MORVELIN_API_BASE_URL ?? '').trim() || `${origins.web}/morvelin/api`;
}

/** The `getSyncApiBaseUrl` for this process. Used if a caller passes no other address. */
export const DEFAULT_BASE_URL = getSyncApiBaseUrl();
