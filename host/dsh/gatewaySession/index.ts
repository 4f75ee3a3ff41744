// The one owner of the model credential: the user's backend token comes in, a credential is obtained for it, kept
// alive, brought to the engine, and given back when the user or the engine has gone.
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

  /** Counts one call that is talking to the engine, until its handle is released. */
  trackInFlight(): { release(): void } {
    return this.idleCounter.trackInFlight();
  }

  get inFlightCount(): number {
    return this.idleCounter.inFlight;
  }

  /** Takes the number of turns that all subscriptions together see running. */
  noteObservedActiveTurns(count: number): void {
    this.idleCounter.noteObservedActiveTurns(count);
  }

  get observedActiveTurnCount(): number {
    return this.idleCounter.activeTurns;
  }

  isIdle(): boolean {
    return this.idleCounter.isIdle();
  }

  attachIdleSignal(signal: IdleSignal): void {
    this.session.idleSignal = signal;
    this.deps.logger.info('gateway session idle signal attached');
    this.keeper.handleIdleSignalAttached();
  }

  /** For the engine's environment only. */
  currentCredentialToken(): string | null {
    return this.session.record.credential?.token ?? null;
  }

  currentModelAliases(): string[] {
    return [...(this.session.record.credential?.modelAliases ?? [])];
  }

  /** For the headers of the host's own backend calls; read it at each call. */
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

  /** While this is true, an engine that stops is about to come back: its credential must not be revoked. */
  get isReissueRestartInProgress(): boolean {
    return this.delivery.isRestarting;
  }

  /** Never fails; a token of another user than the session's first ends that session. */
  bootstrap(input: GatewayBootstrapInput): Promise<GatewayBootstrapOutcome> {
    return this.bootstrapper.bootstrap(input);
  }

  notifyCredentialAvailable(): void {
    this.delivery.notifyCredentialAvailable();
  }

  /** To be called whenever the engine has become ready, however it was started. */
  handleSidecarReady(): void {
    this.delivery.handleEngineReady();
  }

  /**
   * The model gateway has answered the engine that it isn't authorized. The credential may have been revoked; but a model
   * behind the gateway may have refused the gateway itself, and then a new one wouldn't help. A call that carried another
   * credential, or none, says nothing of this one.
   */
  handleCredentialRefused(authorization: string | undefined): void {
    if (bearerMatches(authorization, this.currentCredentialToken() ?? ''))
      this.keeper.renewRefusedCredential();
  }

  /** The running engine no longer takes the host's commands, so only a new one helps. Many may tell of it at once. */
  handleSidecarRefusal(): void {
    this.delivery.replaceRefusingEngine();
  }

  /** For an engine that works, but would start differently by now. */
  restartSidecarWhenIdle(isStillWanted: () => boolean): Promise<void> {
    return this.delivery.restartWhenIdle(isStillWanted);
  }

  revokeForSidecarStop(): Promise<void> {
    return this.revokeCurrent('sidecar-stop', ({ token }) => ({ token }));
  }

  revokeForDeviceRevocation(): Promise<void> {
    return this.revokeCurrent('device-revoked', ({ deviceId }) => ({ device_id: deviceId }));
  }

  /** The user has signed out: nothing of the session stays, the engine included. Sign-ins wait for its end. */
  async revokeForLogout(): Promise<void> {
    const revoked = this.revokeCurrent('user-logout', ({ token }) => ({ token }), SIGNED_OUT_RECORD);
    const stopped = (async () => this.deps.stopSidecar?.())();
    const ended = Promise.allSettled([this.formerSessionEnd, stopped, this.delivery.waitForRestarts()]);
    this.formerSessionEnd = ended;
    await Promise.all([revoked, ended]);
  }

  /** As `revokeForLogout` when the token belongs to another user than the session; otherwise nothing. */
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
    this.bootstrapper.forgetAnswers();
    this.delivery.forgetFirstStart();
    this.deps.deferredSidecarReset?.();
    if (credential === null || signIn === null) return;
    this.deps.logger.info(`gateway credential revocation (${reason})`);
    await this.keeper.revoke(signIn.voktToken, buildRequest(credential));
  }

  /** The end: no turn, no refresh and no credential after this. What is held can still be revoked. */
  dispose(): void {
    this.session.disposed = true;
    this.keeper.cancelNextCheck();
  }
}
