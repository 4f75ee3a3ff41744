// Creates the two local servers that the engine calls, and the secrets that it must send with its requests. The secrets
// are stored only in memory and are new in each run of the application.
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
  /** Receives the engine's tool calls and its requests to the models. */
  readonly gatewayProxy: EngineCallbackServer | null;
  readonly toolSecret: string | null;
  /** The engine asks this server before a tool call whether the tool may run. */
  readonly guardEndpoint: EngineCallbackServer | null;
  readonly guardSecret: string | null;
  /**
   * Stops both servers at the same time. If they were stopped one after the other, a new start could already be using
   * the second one.
   */
  stop(): Promise<void>;
}

/** Lets tests replace the usual servers and the secret. If a server is null, the engine runs without it. */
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
