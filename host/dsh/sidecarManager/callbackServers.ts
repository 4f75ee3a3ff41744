// The two loopback servers that the engine calls back into, and the secrets that it has to present there. The
// secrets are made once a run, kept in memory and handed only to the engine.
import { randomBytes } from 'node:crypto';
import type { BoundedLogger } from '../boundedLog.ts';
import type { PreExecuteGuardState } from '../engineProfile/engineProfile.ts';
import { createPreExecuteDecisionEndpoint } from '../permissionBroker/index.ts';
import { createDshLoopbackProxyForGatewayRoute } from '../resourceContext/index.ts';
import type { RuntimeConfig } from '../runtimeConfig.ts';

export interface EngineCallbackServer {
  start(): Promise<string>;
  stop(): Promise<void>;
}

export interface CallbackServers {
  /** Takes the engine's tool calls and model calls. */
  readonly gatewayProxy: EngineCallbackServer | null;
  readonly toolSecret: string | null;
  /** Decides about tool calls before they run. */
  readonly guardEndpoint: EngineCallbackServer | null;
  readonly guardSecret: string | null;
  /** Both at once: by the time that the first has stopped, a new attempt may have started the second again. */
  stop(): Promise<void>;
}

/** Null for a server means none; left out, it is made here. */
export interface InjectedCallbackServers {
  readonly preExecuteGuardEndpoint?: EngineCallbackServer | null;
  readonly gatewayProxy?: EngineCallbackServer | null;
  readonly workspaceToolSecret?: string;
}

export function createCallbackServers(
  deps: InjectedCallbackServers & {
    readonly config: RuntimeConfig;
    readonly preExecuteGuard?: Readonly<PreExecuteGuardState>;
    readonly onGatewayCredentialRefused?: (authorization: string | undefined) => void;
  },
  logger: BoundedLogger,
): CallbackServers {
  const { modelGatewayRoute: route, workspaceTools, cloudTools, docTools } = deps.config;
  const hasTools = [workspaceTools, cloudTools, docTools].some((face) => face?.enabled);
  const toolSecret = deps.workspaceToolSecret || (hasTools ? createSecret() : null);
  const guardSecret = deps.preExecuteGuard?.enabled === true ? createSecret() : null;

  let { gatewayProxy, preExecuteGuardEndpoint: guardEndpoint } = deps;
  if (gatewayProxy === undefined)
    gatewayProxy =
      route &&
      createDshLoopbackProxyForGatewayRoute(route, {
        logger,
        workspaceToolSecret: toolSecret,
        onCredentialRefused: deps.onGatewayCredentialRefused,
      });
  if (guardEndpoint === undefined)
    guardEndpoint =
      guardSecret === null ? null : createPreExecuteDecisionEndpoint({ secret: guardSecret, logger });

  return {
    gatewayProxy,
    toolSecret,
    guardEndpoint,
    guardSecret,
    async stop() {
      await Promise.allSettled([gatewayProxy?.stop(), guardEndpoint?.stop()]);
    },
  };
}

function createSecret(): string {
  return randomBytes(24).toString('hex');
}
