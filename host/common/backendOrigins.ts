// The addresses of the maker's cloud backend: the one place to change them for a release. A development run doesn't
// fall back on them: variables name its backend (`dev/standIns.ts`), and without these it finds none.
import { resolveRunMode } from './application.ts';

export interface BackendOrigins {
  /** The web front: conversations, model gateway, searches, and every call that the host makes itself. */
  readonly web: string;
  readonly businessApi: string;
}

const RELEASE_ORIGINS: BackendOrigins = {
  web: 'https://app.hollarvine.example',
  businessApi: 'https://api.hollarvine.example',
};

const DEVELOPMENT_ORIGIN = 'http://127.0.0.1:4180';

export function backendOrigins(env: NodeJS.ProcessEnv = process.env): BackendOrigins {
  return resolveRunMode(env, process.platform).isDev
    ? { web: DEVELOPMENT_ORIGIN, businessApi: DEVELOPMENT_ORIGIN }
    : RELEASE_ORIGINS;
}

/** Where the device, the conversations and their files are synchronised; the path of a call follows. */
export function syncApiBaseUrl(env: NodeJS.ProcessEnv = process.env, origins = backendOrigins(env)): string {
  return (env.MORVELIN_API_BASE_URL ?? '').trim() || `${origins.web}/morvelin/api`;
}

export const DEFAULT_BASE_URL = syncApiBaseUrl();
