// What the gateway session needs from the host around it, and what it answers.
import type { GatewayCredentialRequest } from '../../../src/services/dsh/protocol/agentRequests.ts';
import type { Clock } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { SidecarDeliveryState } from '../sidecarManager.ts';
import type { GatewayCredentialClient } from './credentialClient.ts';
import type { GatewayRedactor } from './gatewayRedactor.ts';

/** An absent hook skips the step that needs it. Hooks are looked up at each use. */
export interface GatewaySessionManagerDeps {
  readonly client: Pick<GatewayCredentialClient, 'issue' | 'renew' | 'revoke'>;
  readonly clock: Clock;
  readonly logger: Pick<BoundedLogger, 'info' | 'warn' | 'error'>;
  readonly redactor: GatewayRedactor;
  /** The id under which this machine is registered. */
  deviceProvider?(): string | null;
  /** Registers the machine again; gives the id that the backend now knows it by. */
  reregisterDevice?(voktToken: string): Promise<string | null>;

  /** What the next start of the engine needs and takes time to fetch, while the engine still runs. */
  prepareRestart?(): Promise<void>;
  /**
   * Stops the engine and starts it again with the current credential; ends with the new start attempt. It is always
   * the same user's engine, so the sandbox stays.
   */
  restartSidecar?(): Promise<void>;
  /** Stops the engine and empties its sandbox, because its user has gone. Sign-ins wait for the end of it. */
  stopSidecar?(): Promise<void>;
  sidecarDeliveryProbe?(): SidecarDeliveryState | null;
  /** Asks for the engine's first start; true when that is now under way. */
  deferredSidecarStart?(): boolean;
  /** Makes the next first start wait for a credential again. */
  deferredSidecarReset?(): void;
  cancelActiveTurns?(): Promise<unknown>;

  /** Left out, the session counts calls and turns itself; null means that there is no signal yet. */
  readonly idleSignal?: IdleSignal | null;
  readonly timings?: Partial<GatewayTimings>;
}

export interface GatewayTimings {
  readonly renewThresholdMs: number;
  readonly idleRecheckIntervalMs: number;
  readonly callTimeoutMs: number;
  readonly deliveryIdleWaitMs: number;
}

export interface IdleSignal {
  /** Resolves once nothing is in flight and no turn is running. */
  waitForIdle(): Promise<void>;
  /** Whether that still holds; left out where the signal cannot tell. */
  isIdle?(): boolean;
}

export type GatewaySessionState =
  'unconfigured' | 'active' | 'renewing' | 'reissue-pending' | 'expired' | 'degraded' | 'revoked';

export type GatewaySessionDetail = 'credential-expired' | 'relogin-required' | 'sidecar-delivery-failed';

export interface GatewaySessionHealth {
  readonly status: GatewaySessionState;
  readonly detail?: GatewaySessionDetail;
}

export interface GatewayBootstrapInput extends GatewayCredentialRequest {
  /** A repeated id gets the first answer again. */
  readonly requestId: string;
}

export interface GatewayBootstrapSummary {
  readonly expiresAt: number;
  readonly runtimeStatus: GatewaySessionState;
}

export interface GatewayBootstrapFailure {
  readonly kind: 'invalid-request' | 'auth-required' | 'gateway-unreachable' | 'internal-error';
  readonly message: string;
  readonly retryable: boolean;
}

export type GatewayBootstrapOutcome =
  | { readonly ok: true; readonly summary: GatewayBootstrapSummary }
  | { readonly ok: false; readonly failure: GatewayBootstrapFailure };
