// Whose session it is, with which credential, and how that credential is doing. The tasks of the session share it.
import { type GatewayCredential, withGatewayTimeout } from './credentialClient.ts';
import type {
  GatewaySessionDetail,
  GatewaySessionManagerDeps,
  GatewaySessionState,
  GatewayTimings,
  IdleSignal,
} from './types.ts';

/** A new object for each sign-in, so that an answer which comes after the user has changed is told by it. */
export interface SignIn {
  /** Null for tokens that name no user: these count as one user. */
  readonly userId: string | null;
  /** The user's newest one that counts, so each call takes it when it is made. Empty before the first credential. */
  voktToken: string;
}

/** Replaced as a whole; all of it belongs to one user. */
export interface SessionRecord {
  readonly signIn: SignIn | null;
  readonly credential: GatewayCredential | null;
  /** Asked for while turns were running: the credential that replaces this one has them too. */
  readonly pendingAliases: readonly string[];
}

export const SIGNED_OUT_RECORD: SessionRecord = { signIn: null, credential: null, pendingAliases: [] };

export class SharedSessionState {
  readonly deps: GatewaySessionManagerDeps;
  readonly timings: GatewayTimings;
  idleSignal: IdleSignal | null;

  record: SessionRecord = SIGNED_OUT_RECORD;
  /** Of this machine, whoever uses it. */
  deviceId: string | null = null;
  /** Refresh failures in a row. */
  consecutiveFailures = 0;
  /** The engine could not be given the current credential, so it gets no turns. */
  deliveryBlocked = false;
  disposed = false;
  /** How far this machine's clock is ahead of the gateway's, as far as that matters. */
  clockLeadMs = 0;

  private currentState: GatewaySessionState = 'unconfigured';
  private currentDetail: GatewaySessionDetail | null = null;

  constructor(deps: GatewaySessionManagerDeps, timings: GatewayTimings, idleSignal: IdleSignal | null) {
    this.deps = deps;
    this.timings = timings;
    this.idleSignal = idleSignal;
  }

  get state(): GatewaySessionState {
    return this.currentState;
  }

  get detail(): GatewaySessionDetail | null {
    return this.currentDetail;
  }

  setState(state: GatewaySessionState, detail: GatewaySessionDetail | null = this.currentDetail): void {
    this.currentDetail = detail;
    if (state === this.currentState) return;
    this.currentState = state;
    this.deps.logger.info(`gateway session state -> ${state}`);
  }

  /** The state between two refresh steps. */
  setRestingState(detail: GatewaySessionDetail | null = this.currentDetail): void {
    if (this.deliveryBlocked) this.setState('degraded', 'sidecar-delivery-failed');
    else this.setState('active', detail);
  }

  /** Whether work that was begun under this sign-in may still change anything. */
  isCurrent(signIn: SignIn): boolean {
    return !this.disposed && this.record.signIn === signIn;
  }

  /** When the credential ends, by this machine's clock. */
  expiryOf({ expiresAt }: GatewayCredential): number {
    return expiresAt + this.clockLeadMs;
  }

  /** How long the credential still lasts; 0 or less when it has run out. */
  remainingMsOf(credential: GatewayCredential): number {
    return this.expiryOf(credential) - this.deps.clock.now();
  }

  withCallTimeout<T>(call: Promise<T>): Promise<T> {
    return withGatewayTimeout(call, this.timings.callTimeoutMs, this.deps.clock);
  }
}
