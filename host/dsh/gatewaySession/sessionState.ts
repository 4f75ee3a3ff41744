// The state that the parts of the gateway session share: who is signed in, his credential, and whether it works.
import { type GatewayCredential, withGatewayTimeout } from './credentialClient.ts';
import type {
  GatewaySessionDetail,
  GatewaySessionManagerDeps,
  GatewaySessionState,
  GatewayTimings,
  IdleSignal,
} from './types.ts';

/**
 * After a sign-out, the next sign-in gets a new object. Code that has waited for a response compares the objects to
 * find out whether the user has signed out meanwhile.
 */
export interface SignIn {
  /** Null if the token contains no user id. All users of such tokens count as the same user. */
  readonly userId: string | null;
  /** Changes when the user's token is renewed: read it for each request. Empty until a credential is issued. */
  voktToken: string;
}

/** Always replaced as a whole, so that all fields belong to the same user. */
export interface SessionRecord {
  readonly signIn: SignIn | null;
  readonly credential: GatewayCredential | null;
  /** Models that were requested while turns were running. The next credential is requested for these models, too. */
  readonly pendingAliases: readonly string[];
}

export const SIGNED_OUT_RECORD: SessionRecord = { signIn: null, credential: null, pendingAliases: [] };

export class SharedSessionState {
  readonly deps: GatewaySessionManagerDeps;
  readonly timings: GatewayTimings;
  idleSignal: IdleSignal | null;

  record: SessionRecord = SIGNED_OUT_RECORD;
  /** Belongs to this computer, so it stays when the user changes. */
  deviceId: string | null = null;
  /** How often renewing or replacing the credential has failed in a row. */
  consecutiveFailures = 0;
  /** True if restarting the engine with the current credential has failed. No turns can start then. */
  deliveryBlocked = false;
  disposed = false;
  /** How far this computer's clock is ahead of the gateway's clock. 0 if the difference is small. */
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

  /** Sets the state to `active`, or to `degraded` if the engine lacks the credential. */
  setActiveOrDegraded(detail: GatewaySessionDetail | null = this.currentDetail): void {
    if (this.deliveryBlocked) this.setState('degraded', 'sidecar-delivery-failed');
    else this.setState('active', detail);
  }

  /** False after a sign-out or while the application quits: work for this sign-in must then change nothing. */
  isCurrent(signIn: SignIn): boolean {
    return !this.disposed && this.record.signIn === signIn;
  }

  /** When the credential expires, by this computer's clock. */
  expiryOf({ expiresAt }: GatewayCredential): number {
    return expiresAt + this.clockLeadMs;
  }

  /** How long the credential is still valid; 0 or less if it has expired. */
  remainingMsOf(credential: GatewayCredential): number {
    return this.expiryOf(credential) - this.deps.clock.now();
  }

  withCallTimeout<T>(call: Promise<T>): Promise<T> {
    return withGatewayTimeout(call, this.timings.callTimeoutMs, this.deps.clock);
  }
}
