// Types of the gateway session: what the host passes to it, and what it returns.
import type { GatewayCredentialRequest } from '#shared/protocol/agentRequests.ts';
import type { Clock } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { SidecarDeliveryState } from '../sidecarManager.ts';
import type { GatewayCredentialClient } from './credentialClient.ts';
import type { GatewayRedactor } from './gatewayRedactor.ts';

/** If an optional function is missing, the step that would call it is skipped. */
export interface GatewaySessionManagerDeps {
  readonly client: Pick<GatewayCredentialClient, 'issue' | 'renew' | 'revoke'>;
  readonly clock: Clock;
  readonly logger: Pick<BoundedLogger, 'info' | 'warn' | 'error'>;
  readonly redactor: GatewayRedactor;
  /** Returns the id under which this computer is registered, or null if there is none. */
  deviceProvider?(): string | null;
  /** Registers this computer with the backend again. Returns its device id, or null if that fails. */
  reregisterDevice?(voktToken: string): Promise<string | null>;

  /** Fetches what the next engine needs while the old engine still runs. This makes the restart shorter. */
  prepareRestart?(): Promise<void>;
  /**
   * Restarts the engine with the current credential. Resolves when the new start has succeeded or failed. The sandbox
   * keeps its files, because the user stays the same.
   */
  restartSidecar?(): Promise<void>;
  /** Stops the engine and empties its sandbox after a sign-out. The next sign-in waits until that is done. */
  stopSidecar?(): Promise<void>;
  sidecarDeliveryProbe?(): SidecarDeliveryState | null;
  /** Starts the engine for the first time. Returns true if this call starts the engine, now or soon. */
  deferredSidecarStart?(): boolean;
  /** Allows `deferredSidecarStart` to start the engine again. */
  deferredSidecarReset?(): void;
  cancelActiveTurns?(): Promise<unknown>;

  /** If missing, the session counts running requests and turns itself. If null, a signal is attached later. */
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
  /** Resolves when no request to the engine and no turn is running. */
  waitForIdle(): Promise<void>;
  /** Whether the engine is idle now. Missing if the signal doesn't know. */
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
  /** If a recent request with this id has succeeded, its result is returned again. */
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
