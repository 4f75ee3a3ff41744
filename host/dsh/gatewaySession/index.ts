// Manages the credential with which the engine calls the models. Requests it with the user's token, renews it, passes
// it to the engine, and revokes it when the user signs out or the engine stops.
import { resolveVoktTokenUserId } from '../../common/backendToken.ts';
import { bearerMatches } from '../../common/loopbackServer.ts';
import { createGatewayBootstrap, type GatewayBootstrap } from './bootstrap.ts';
import {
  DEFAULT_DELIVERY_IDLE_WAIT_MS,
  GATEWAY_CALL_TIMEOUT_MS,
  IDLE_RECHECK_INTERVAL_MS,
  RENEW_THRESHOLD_MS,
} from './contract.ts';
import type { GatewayCredential, GatewayRevokeRequest } from './credentialClient.ts';
import { type CredentialDelivery, createCredentialDelivery } from './credentialDelivery.ts';
import { type CredentialKeeper, createCredentialKeeper } from './credentialKeeper.ts';
import { createIdleCounter, type IdleCounter } from './idleCounter.ts';
import { type SessionRecord, SharedSessionState, SIGNED_OUT_RECORD, type SignIn } from './sessionState.ts';
import type {
  GatewayBootstrapInput,
  GatewayBootstrapOutcome,
  GatewaySessionHealth,
  GatewaySessionManagerDeps,
  IdleSignal,
} from './types.ts';

export * from './contract.ts';
export * from './credentialClient.ts';
export { createGatewayRedactor, type GatewayRedactor } from './gatewayRedactor.ts';
export type * from './types.ts';

export class GatewaySessionManager {
  private readonly deps: GatewaySessionManagerDeps;
  private readonly session: SharedSessionState;
  private readonly idleCounter: IdleCounter;
  private readonly delivery: CredentialDelivery;
  private readonly keeper: CredentialKeeper;
  private readonly bootstrapper: GatewayBootstrap;
  private formerSessionEnd: Promise<unknown> = Promise.resolve();

  constructor(deps: GatewaySessionManagerDeps) {
    this.deps = deps;
    this.idleCounter = createIdleCounter(deps.logger);
    const timings = {
      renewThresholdMs: RENEW_THRESHOLD_MS,
      idleRecheckIntervalMs: IDLE_RECHECK_INTERVAL_MS,
      callTimeoutMs: GATEWAY_CALL_TIMEOUT_MS,
      deliveryIdleWaitMs: DEFAULT_DELIVERY_IDLE_WAIT_MS,
      ...deps.timings,
    };
    const idleSignal = deps.idleSignal === undefined ? this.idleCounter : deps.idleSignal;
    this.session = new SharedSessionState(deps, timings, idleSignal);
    this.delivery = createCredentialDelivery(this.session, () => this.keeper.scheduleNextCheck());
    this.keeper = createCredentialKeeper(this.session, this.delivery);
    this.bootstrapper = createGatewayBootstrap({
      session: this.session,
      keeper: this.keeper,
      delivery: this.delivery,
      ensureSignIn: (voktToken) => this.ensureSignIn(voktToken),
      waitForFormerSession: async () => void (await this.formerSessionEnd),
    });
    if (idleSignal === this.idleCounter)
      deps.logger.info('gateway session idle signal attached (in-flight counter + projected active turns)');
  }

  /** Counts a request to the engine as running until `release` is called. */
  trackInFlight(): { release(): void } {
    return this.idleCounter.trackInFlight();
  }

  get inFlightCount(): number {
    return this.idleCounter.inFlight;
  }

  /** Sets the number of running turns. Only turns that a page follows are counted. */
  noteObservedActiveTurns(count: number): void {
    this.idleCounter.noteObservedActiveTurns(count);
  }

  get observedActiveTurnCount(): number {
    return this.idleCounter.activeTurnCount;
  }

  isIdle(): boolean {
    return this.idleCounter.isIdle();
  }

  attachIdleSignal(signal: IdleSignal): void {
    this.session.idleSignal = signal;
    this.deps.logger.info('gateway session idle signal attached');
    this.keeper.handleIdleSignalAttached();
  }

  /** Secret: pass it only to the engine's environment. */
  currentCredentialToken(): string | null {
    return this.session.record.credential?.token ?? null;
  }

  currentModelAliases(): string[] {
    return [...(this.session.record.credential?.modelAliases ?? [])];
  }

  /** The user's token for the host's own backend requests. Read it for each request, because it can change. */
  currentVoktTokenSnapshot(): string | null {
    return this.session.record.signIn?.voktToken || null;
  }

  canStartNewTurn(): boolean {
    const { disposed, state, deliveryBlocked, record } = this.session;
    if (disposed || state === 'revoked' || deliveryBlocked) return false;
    if (this.delivery.isRestarting || this.keeper.isClosedToTurns) return false;
    return record.credential !== null && this.session.remainingMsOf(record.credential) > 0;
  }

  health(): GatewaySessionHealth {
    const { state: status, detail } = this.session;
    return detail === null ? { status } : { status, detail };
  }

  /** While this is true, an engine that stops will start again at once, so its credential must not be revoked. */
  get isReissueRestartInProgress(): boolean {
    return this.delivery.isRestarting;
  }

  /**
   * Signs in the token's user and obtains a model credential. If another user is signed in, ends his session first.
   * Never throws.
   */
  bootstrap(input: GatewayBootstrapInput): Promise<GatewayBootstrapOutcome> {
    return this.bootstrapper.bootstrap(input);
  }

  notifyCredentialAvailable(): void {
    this.delivery.notifyCredentialAvailable();
  }

  /** Call this whenever the engine becomes ready, however it was started. */
  handleSidecarReady(): void {
    this.delivery.handleEngineReady();
  }

  /**
   * Call this when the gateway has refused a model request of the engine as unauthorized. Renews the credential. If the
   * gateway refuses the renewal, too, replaces the credential. Ignores requests that used another credential.
   */
  handleCredentialRefused(authorization: string | undefined): void {
    if (bearerMatches(authorization, this.currentCredentialToken() ?? ''))
      this.keeper.renewRefusedCredential();
  }

  /** Restarts an engine that no longer accepts the host's commands. Can be called repeatedly for one engine. */
  handleSidecarRefusal(): void {
    this.delivery.replaceRefusingEngine();
  }

  /** Restarts the engine when no turn is running, so that a change of its tools takes effect. */
  restartSidecarWhenIdle(isStillWanted: () => boolean): Promise<void> {
    return this.delivery.restartWhenIdle(isStillWanted);
  }

  revokeForSidecarStop(): Promise<void> {
    return this.revokeCurrent('sidecar-stop', ({ token }) => ({ token }));
  }

  revokeForDeviceRevocation(): Promise<void> {
    return this.revokeCurrent('device-revoked', ({ deviceId }) => ({ device_id: deviceId }));
  }

  /**
   * Ends the user's session: revokes the credential and stops the engine. The next sign-in waits until the engine has
   * stopped.
   */
  async revokeForLogout(): Promise<void> {
    const revocation = this.revokeCurrent('user-logout', ({ token }) => ({ token }), SIGNED_OUT_RECORD);
    const engineStop = (async () => this.deps.stopSidecar?.())();
    const sessionEnd = Promise.allSettled([
      this.formerSessionEnd,
      engineStop,
      this.delivery.waitForRestarts(),
    ]);
    this.formerSessionEnd = sessionEnd;
    await Promise.all([revocation, sessionEnd]);
  }

  /** Ends the current session like `revokeForLogout`, but only if the token belongs to another user. */
  async endSessionOfOtherUser(voktToken: string): Promise<void> {
    const { signIn } = this.session.record;
    if (signIn !== null && signIn.userId !== resolveVoktTokenUserId(voktToken)) await this.revokeForLogout();
  }

  private ensureSignIn(voktToken: string): SignIn {
    void this.endSessionOfOtherUser(voktToken);
    const signIn = this.session.record.signIn ?? { userId: resolveVoktTokenUserId(voktToken), voktToken: '' };
    this.session.record = { ...this.session.record, signIn };
    return signIn;
  }

  private async revokeCurrent(
    reason: string,
    buildRequest: (credential: GatewayCredential) => GatewayRevokeRequest,
    remainingRecord?: SessionRecord,
  ): Promise<void> {
    const { credential, signIn } = this.session.record;
    this.keeper.cancelNextCheck();
    this.session.record = remainingRecord ?? { ...this.session.record, credential: null };
    this.session.deliveryBlocked = false;
    this.session.setState('revoked', null);
    this.bootstrapper.clearRecentResults();
    this.delivery.forgetFirstStart();
    this.deps.deferredSidecarReset?.();
    if (credential === null || signIn === null) return;
    this.deps.logger.info(`gateway credential revocation (${reason})`);
    await this.keeper.revoke(signIn.voktToken, buildRequest(credential));
  }

  /**
   * Call this when the application quits. After this, no turn can start and the credential isn't renewed, but it can
   * still be revoked.
   */
  dispose(): void {
    this.session.disposed = true;
    this.keeper.cancelNextCheck();
  }
}
