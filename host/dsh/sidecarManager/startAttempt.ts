// Starts the engine once: prepares its profile and its settings, launches it, and exchanges its token for a cookie.
// Returns the client, or throws if a step fails.
import { writeDshSettings } from '../engineProfile/engineFiles.ts';
import {
  type EngineProfileDeps,
  type FaceSnapshot,
  prepareEngineProfile,
  withTimeout,
} from '../engineProfile/engineProfile.ts';
import { getSharedPreExecuteDecisionSource } from '../permissionBroker/index.ts';
import { gatewayRouteForLoopback, type ModelGatewayRoute } from '../runtimeConfig.ts';
import type { SidecarWsFactory } from '../sidecarClient/sidecarStreams.ts';
import { SidecarClient, type SidecarHttp } from '../sidecarClient.ts';
import { SidecarAuthError, type SidecarReadiness } from '../sidecarProtocol.ts';
import { toolFace } from '../tools/toolFaces.ts';
import type { CallbackServers } from './callbackServers.ts';

/**
 * Carries out one start in a fixed order, in which each step supplies the next. The enabled faces
 * and the proxy's address become settings and environment variables for the engine, and its
 * readiness line then supplies the address and the token for the client. The abort signal is
 * checked between the slow steps, so that a shutdown doesn't lead to a new launch. An error goes
 * straight to the caller; the code here doesn't itself stop the servers or the engine.
 */
export interface StartAttemptDeps extends EngineProfileDeps {
  readonly http: SidecarHttp;
  readonly wsFactory: SidecarWsFactory;
  readonly gatewayModelAliasesProvider?: () => readonly string[];
  readonly callbackServers: CallbackServers;
  readonly onCookieRefused?: () => void;
  /** Launches the engine and waits for its readiness line. */
  spawnAndWaitReadiness(dshRoot: string, extraEnv: Record<string, string>): Promise<SidecarReadiness>;
}

/** A shutdown aborts `signal`. The start then ends with an error at its next step. */
export async function runStartAttempt(deps: StartAttemptDeps, signal: AbortSignal): Promise<SidecarClient> {
  const { config, logger, fs, callbackServers } = deps;
  const { dshRoot, dshHome } = config.resolver;
  if (!dshRoot) throw new Error('DSH root not configured (set MORVELIN_DSH_ROOT or resourcesPath resolver)');
  const faces = await prepareEngineProfile(deps, dshRoot, signal);
  // The aliases are asked for again at each attempt, so a restart picks up those added since the
  // last one.
  const route = addAliasesToRoute(config.modelGatewayRoute, deps.gatewayModelAliasesProvider?.() ?? []);
  // Null if there is no route or no proxy. The proxy is started only when there is a route to
  // forward to.
  const loopbackBase = (route && (await callbackServers.gatewayProxy?.start())) ?? null;
  signal.throwIfAborted();
  // Must come after the proxy's start, because the settings contain its address, and before the
  // launch, so that the engine finds them. Without a proxy, the route is written unchanged.
  writeDshSettings({
    fs,
    dshHome,
    route: route && loopbackBase ? gatewayRouteForLoopback(route, loopbackBase) : route,
    logger,
  });
  const extraEnv = {
    ...buildToolEnvironment(faces, loopbackBase, callbackServers.toolSecret),
    ...(await startGuardEndpoint(deps)),
  };
  // Last check before the launch. If a shutdown came while the guard server was starting, no
  // engine may be launched any more.
  signal.throwIfAborted();
  const readiness = await deps.spawnAndWaitReadiness(dshRoot, extraEnv);
  signal.throwIfAborted();
  return authenticateClient(deps, readiness);
}

function addAliasesToRoute(
  route: ModelGatewayRoute | null,
  credentialAliases: readonly string[],
): ModelGatewayRoute | null {
  // The set drops duplicates and keeps the first position: ['a', 'b'] and ['b', 'c'] become ['a',
  // 'b', 'c']. The configured route itself isn't changed.
  return route && { ...route, modelAliases: [...new Set([...route.modelAliases, ...credentialAliases])] };
}

/**
 * Returns the environment variables that tell the tool packages the host's address and the secret. Some packages have
 * their own variables, but all get the same address and secret.
 */
function buildToolEnvironment(
  faces: readonly FaceSnapshot[],
  loopbackBase: string | null,
  secret: string | null,
): Record<string, string> {
  const env: Record<string, string> = {};
  // An address without a secret, or a secret without an address, is of no use to a tool package,
  // so neither is passed on.
  if (loopbackBase === null || secret === null) return env;
  for (const { face, enabled } of faces) {
    // The guard is left out because `startGuardEndpoint` sets its variables, with a different
    // address and secret.
    if (!enabled || face.key === 'preExecuteGuard' || !face.urlEnv || !face.tokenEnv) continue;
    env[face.urlEnv] = loopbackBase;
    env[face.tokenEnv] = secret;
  }
  return env;
}

async function startGuardEndpoint({
  callbackServers: { guardEndpoint, guardSecret },
  logger,
}: StartAttemptDeps): Promise<Record<string, string>> {
  if (guardEndpoint === null || guardSecret === null) return {};
  // Without a source there is nobody to decide, so the server isn't started and the engine isn't
  // told about it. The start itself goes on.
  if (getSharedPreExecuteDecisionSource() === null) {
    logger.info(
      'pre-execute guard flag on but decision source not registered; env not injected (answerer-side chain active)',
    );
    return {};
  }
  const { urlEnv, tokenEnv } = toolFace('preExecuteGuard');
  return { [urlEnv as string]: await guardEndpoint.start(), [tokenEnv as string]: guardSecret };
}

async function authenticateClient(
  deps: StartAttemptDeps,
  readiness: SidecarReadiness,
): Promise<SidecarClient> {
  const { clock, http, wsFactory, config, logger, onCookieRefused } = deps;
  const { authTimeoutMs } = config.timeouts;
  const client = new SidecarClient({
    http,
    wsFactory,
    baseUrl: readiness.baseUrl,
    logger,
    clock,
    onCookieRefused,
  });
  // The limit applies to each of the two requests separately: with 5,000 ms, both together may
  // take up to 10,000 ms.
  const exchangeSummary = await withTimeout(
    client.exchangeToken(readiness.token),
    authTimeoutMs,
    clock,
    'token exchange',
  );
  // Makes a request after the exchange, so that a client that the engine doesn't accept fails here
  // and not at its first real use.
  const health = await withTimeout(client.healthCheck(), authTimeoutMs, clock, 'health check');
  if (!health.ok) throw new SidecarAuthError(`post-exchange health check failed with ${health.status}`);
  const maxAge = exchangeSummary.maxAgeSeconds ?? 'unknown';
  logger.info(`sidecar authenticated: maxAgeSeconds=${maxAge} httpOnly=${exchangeSummary.httpOnly}`);
  return client;
}
