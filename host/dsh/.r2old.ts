// Owner of the engine process for the whole run of the application: brings it up, tells whether it is usable,
// hands out its client, restarts it within bounds, and never leaves it behind. It holds one process at a time.
import { randomBytes } from 'node:crypto';
import { PROTOCOL_VERSION } from '../../src/services/dsh/protocol/index.ts';
import { errorText } from '../errorText.ts';
import { type BoundedLogger, consoleSink, createBoundedLogger } from './boundedLog.ts';
import type { Clock, TimerHandle } from './clock.ts';
import type { EngineProfileDeps } from './engineProfile.ts';
import { createPreExecuteDecisionEndpoint } from './permissionBroker/index.ts';
import { createRedactor, type Redactor } from './redaction.ts';
import { createDshLoopbackProxyForGatewayRoute } from './resourceContext/index.ts';
import { cliBinPath, type Environment, sidecarSpawnEnv, sidecarStartArgs } from './runtimeConfig.ts';
import type { SessionCreateOptions, SidecarClient, SidecarHttp } from './sidecarClient.ts';
import { revokeDshCredentialFile, SidecarProcess } from './sidecarProcess.ts';
import type { SidecarReadiness } from './sidecarProtocol.ts';
import { createSidecarSandboxController, type SidecarSandboxController } from './sidecarSandbox.ts';
import { type EngineCallbackServer, runStartAttempt } from './sidecarStartAttempt.ts';
import type { SidecarWsFactory } from './sidecarStreams.ts';

export { systemPromptPersonaPatchRow, withTimeout } from './engineProfile.ts';

export const FIRST_START_READINESS_TIMEOUT_MS_ENV = 'MORVELIN_DSH_FIRST_START_READINESS_TIMEOUT_MS';
export const DEFAULT_FIRST_START_READINESS_TIMEOUT_MS = 180_000;
export const MAX_FIRST_START_READINESS_TIMEOUT_MS = 600_000;
/**
 * Also the marker of a slow start: failedOnReadiness compares lastError with this exact text. If
 * the text changed on its way through runStartAttempt, a start that timed out would no longer be
 * retried by the self-heal rounds.
 */
export const READINESS_TIMEOUT_ERROR_MESSAGE = 'readiness line not observed before timeout';
export const DEGRADED_SELF_HEAL_MAX_ROUNDS = 2;
/**
 * Indexed by the number of rounds already used, so it needs at least DEGRADED_SELF_HEAL_MAX_ROUNDS
 * entries. The first round waits 30 seconds, the second 60.
 */
export const DEGRADED_SELF_HEAL_ROUND_DELAYS_MS: readonly number[] = [30_000, 60_000];

/**
 * Degraded is the end of a start or retry that failed, crashed the end of an engine that had been
 * ready. Both are set only after the automatic restart has been used up, and only degraded leads
 * to self-heal rounds.
 */
export type SidecarState = 'stopped' | 'starting' | 'ready' | 'degraded' | 'crashed';

export interface SidecarHealth {
  readonly status: SidecarState;
  readonly protocolVersion: number;
  /** The last start error, unredacted: for the host only. */
  readonly detail?: string;
}

export interface SidecarDeliveryState {
  readonly running: boolean;
  /** The gateway token that the running engine was launched with. */
  readonly deliveredToken: string | null;
}

export interface SidecarManagerDeps extends Omit<EngineProfileDeps, 'logger'> {
  readonly http: SidecarHttp;
  readonly wsFactory: SidecarWsFactory;
  readonly clock: Clock;
  readonly logger?: BoundedLogger;
  readonly redactor?: Redactor;
  readonly gatewayTokenProvider?: () => string | null;
  readonly gatewayModelAliasesProvider?: () => readonly string[];
  /** Null means none; left out, the manager makes its own. */
  readonly preExecuteGuardEndpoint?: EngineCallbackServer | null;
  readonly gatewayProxy?: EngineCallbackServer | null;
  readonly sandbox?: SidecarSandboxController;
  readonly workspaceToolSecret?: string;
  readonly firstStartReadinessTimeoutMs?: number;
  readonly onSandboxCleanup?: () => void;
}

export interface ShutdownOptions {
  /** The engine comes back for the same user, whose sessions work in the sandbox. */
  readonly keepSandbox?: boolean;
}

type FailureState = 'degraded' | 'crashed';
type StateListener = (state: SidecarState, health: SidecarHealth) => void;

/**
 * The object itself is the attempt's identity: handlers that outlive it compare it with
 * latestAttempt, and an aborted controller means that a shutdown has overtaken it.
 */
interface Attempt {
  readonly sequence: number;
  readonly controller: AbortController;
}

export class SidecarManager {
  private readonly deps: SidecarManagerDeps;
  private readonly logger: BoundedLogger;
  private readonly redactor: Redactor;
  private readonly sandbox: SidecarSandboxController;
  private readonly toolSecret: string | null;
  private readonly guardSecret: string | null;
  private readonly guardEndpoint: EngineCallbackServer | null;
  private readonly gatewayProxy: EngineCallbackServer | null;
  private readonly firstStartReadinessTimeoutMs: number;

  private readonly stateListeners = new Set<StateListener>();
  private readonly trackedSessionIds = new Set<string>();
  private onSessionCreatedHook: ((sessionId: string) => void) | null = null;

  private state: SidecarState = 'stopped';
  private lastError: string | null = null;
  private startSequence = 0;
  private latestAttempt: Attempt | null = null;
  private proc: SidecarProcess | null = null;
  private client: SidecarClient | null = null;
  private spawnedGatewayToken: string | null = null;

  /**
   * One automatic restart is shared by failed starts and crashes. Becoming ready doesn't give it
   * back, only retry() does; so an engine that crashes once, recovers and crashes again ends as
   * crashed and isn't restarted by itself.
   */
  private autoRestartUsed = false;
  private firstStartReadinessWindowUsed = false;
  /**
   * Goes back to zero only when the engine becomes ready. A retry by hand that times out again
   * after both rounds are spent therefore schedules no more.
   */
  private selfHealRoundsUsed = 0;
  private selfHealTimer: TimerHandle | null = null;
  /**
   * Keeps failAttempt from scheduling the next round while the current one is still awaiting its
   * retry. runSelfHealRound schedules it itself at the end.
   */
  private selfHealRoundInFlight = false;

  /**
   * True from a shutdown until the next start, whereas shutdownRunning is true only while
   * stopEverything works.
   */
  private shuttingDown = false;
  private shutdownPromise: Promise<void> | null = null;
  private shutdownRunning = false;
  /**
   * Counts calls that merely join a running shutdown too. A start or restart that waits compares
   * the count before and after, and gives up if it has risen.
   */
  private shutdownRequests = 0;
  private sandboxKept = false;
  private restartPromise: Promise<void> | null = null;
  private closed = false;

  constructor(deps: SidecarManagerDeps) {
    this.deps = deps;
    const { config } = deps;
    this.redactor = deps.redactor ?? createRedactor();
    const redact = (text: string) => this.redactor.redact(text);
    this.logger = deps.logger ?? createBoundedLogger({ sink: consoleSink, redact });
    this.firstStartReadinessTimeoutMs =
      deps.firstStartReadinessTimeoutMs ?? resolveFirstStartReadinessTimeoutMs();
    this.sandbox = deps.sandbox ?? createSidecarSandboxController();
    const hasTools = [config.workspaceTools, config.cloudTools, config.docTools].some(
      (face) => face?.enabled,
    );
    // The secrets come before the two servers, which are built with them. An empty
    // workspaceToolSecret counts as not given, and a new one is made only if at least one group of
    // tools is enabled.
    this.toolSecret = deps.workspaceToolSecret || (hasTools ? newSecret() : null);
    this.guardSecret = deps.preExecuteGuard?.enabled === true ? newSecret() : null;
    this.guardEndpoint = this.makeGuardEndpoint();
    this.gatewayProxy = this.makeGatewayProxy();
    // Known to the log's redactor before any engine could print them.
    for (const secret of [this.toolSecret, this.guardSecret]) if (secret) this.redactor.register(secret);
  }

  private makeGuardEndpoint(): EngineCallbackServer | null {
    if (this.deps.preExecuteGuardEndpoint !== undefined) return this.deps.preExecuteGuardEndpoint;
    if (this.guardSecret === null) return null;
    return createPreExecuteDecisionEndpoint({ secret: this.guardSecret, logger: this.logger });
  }

  private makeGatewayProxy(): EngineCallbackServer | null {
    if (this.deps.gatewayProxy !== undefined) return this.deps.gatewayProxy;
    const route = this.deps.config.modelGatewayRoute;
    if (route === null) return null;
    return createDshLoopbackProxyForGatewayRoute(route, {
      logger: this.logger,
      workspaceToolSecret: this.toolSecret,
    });
  }

  get currentState(): SidecarState {
    return this.state;
  }

  get currentStartSequence(): number {
    return this.startSequence;
  }

  get dshHome(): string {
    return this.deps.config.resolver.dshHome;
  }

  health(): SidecarHealth {
    const failed = this.state === 'degraded' || this.state === 'crashed';
    // A shutdown doesn't clear lastError, so the state decides whether it is shown. Without this
    // check a stopped engine would still report the error of an earlier run.
    const detail = failed && this.lastError !== null ? { detail: this.lastError } : {};
    return { status: this.state, protocolVersion: PROTOCOL_VERSION, ...detail };
  }

  onStateChange(listener: StateListener): () => void {
    this.stateListeners.add(listener);
    return () => this.stateListeners.delete(listener);
  }

  private setState(next: SidecarState): void {
    this.state = next;
    const health = this.health();
    this.logger.info(`state -> ${next}`);
    for (const listener of [...this.stateListeners]) {
      try {
        listener(next, health);
      } catch {
        // One listener's fault must not keep the others from hearing.
      }
    }
  }

  getClient(): SidecarClient | null {
    return this.state === 'ready' ? this.client : null;
  }

  gatewayDeliveryState(): SidecarDeliveryState {
    const running = this.state === 'starting' || this.state === 'ready';
    return { running, deliveredToken: running ? this.spawnedGatewayToken : null };
  }

  /** Called with each new session's id; its result is not awaited. */
  setOnSessionCreatedHook(hook: ((sessionId: string) => void) | null): void {
    this.onSessionCreatedHook = hook;
  }

  /** How many of the sessions made through the handed-out client took the cancel. */
  async cancelTrackedSessions(): Promise<number> {
    const client = this.getClient();
    if (client === null) return 0;
    let accepted = 0;
    for (const sessionId of [...this.trackedSessionIds]) {
      try {
        await client.sessionCancel(sessionId);
        accepted += 1;
      } catch (error) {
        this.logger.warn(`tracked session cancel failed during controlled restart: ${errorText(error)}`);
      }
    }
    return accepted;
  }

  /** Never fails: its outcome is the state. */
  start(): Promise<void> {
    return this.begin(() => {});
  }

  /** As `start`, and the engine may once more be restarted automatically. */
  retry(): Promise<void> {
    return this.begin(() => {
      this.logger.warn('manual retry requested');
      this.autoRestartUsed = false;
    });
  }

  /**
   * The common path of start and retry. prepare runs only if an engine is really going to be
   * started, so a retry that is turned away leaves the restart allowance as it was.
   */
  private async begin(prepare: () => void): Promise<void> {
    if (this.shutdownRunning) {
      // A start in the middle of a shutdown would have its servers stopped under it.
      const asked = this.shutdownRequests;
      await this.shutdownPromise;
      if (this.shutdownRequests !== asked) return;
    }
    // While a shutdown runs, the state can still be ready, so this check must come after the wait.
    // startAttempt sets the state to starting before its first await, so of two callers that
    // waited for the same shutdown, the second returns here.
    if (this.closed || this.state === 'starting' || this.state === 'ready') return;
    this.shuttingDown = false;
    // Without this the next shutdown would join the finished one and leave the new engine running.
    this.shutdownPromise = null;
    prepare();
    await this.startAttempt('degraded');
  }

  /** A controlled restart; callers that ask during one share it. */
  restart(options: ShutdownOptions = {}): Promise<void> {
    this.restartPromise ??= this.stopAndRetry(options).finally(() => {
      this.restartPromise = null;
    });
    return this.restartPromise;
  }

  private async stopAndRetry(options: ShutdownOptions): Promise<void> {
    const stopped = this.shutdown(undefined, options);
    // Read after the call, so that it includes this restart's own request. If that made it 3 and
    // another shutdown makes it 4, the engine stays stopped.
    const asked = this.shutdownRequests;
    await stopped;
    // Somebody else asked for a stop meanwhile, and means it.
    if (this.shutdownRequests === asked) await this.retry();
  }

  /** Makes every cookie that the engine ever issued invalid. */
  async revokeCredentialsAndRestart(): Promise<SidecarHealth> {
    this.logger.warn('credential revocation requested: removing credential file and restarting sidecar');
    await this.shutdown();
    revokeDshCredentialFile({ fs: this.deps.fs, dshHome: this.dshHome, logger: this.logger });
    await this.retry();
    return this.health();
  }

  private async startAttempt(failureState: FailureState): Promise<void> {
    this.startSequence += 1;
    const attempt: Attempt = { sequence: this.startSequence, controller: new AbortController() };
    // Recorded before the listeners hear of the new state, so that a shutdown() called by one of
    // them aborts this attempt.
    this.latestAttempt = attempt;
    this.lastError = null;
    this.setState('starting');
    try {
      const client = await runStartAttempt(
        {
          ...this.deps,
          logger: this.logger,
          gatewayProxy: this.gatewayProxy,
          toolSecret: this.toolSecret,
          guardEndpoint: this.guardEndpoint,
          guardSecret: this.guardSecret,
          spawnAndWaitReadiness: (dshRoot, extraEnv) =>
            this.spawnAndWaitReadiness(attempt, dshRoot, extraEnv),
        },
        attempt.controller.signal,
      );
      // A shutdown may have arrived while the last step was finishing. Without this check a
      // stopped manager would still become ready.
      attempt.controller.signal.throwIfAborted();
      // An exit after the readiness line but before the ready state is ignored by
      // handleProcessExit and would otherwise be lost.
      if (this.proc?.hasExited) throw new Error('sidecar process exited unexpectedly');
      this.client = this.trackClientSessions(client);
      this.selfHealRoundsUsed = 0;
      this.setState('ready');
    } catch (error) {
      await this.failAttempt(attempt, error, failureState);
    }
  }

  /**
   * Cleans up after a failed attempt and decides what follows: nothing if a shutdown has taken
   * over, one more attempt if the allowance is unused, otherwise failureState. The allowance is
   * spent before startAttempt calls back into this method, so the recursion ends after one more
   * attempt.
   */
  private async failAttempt(attempt: Attempt, error: unknown, failureState: FailureState): Promise<void> {
    const superseded = () => attempt.controller.signal.aborted;
    // The shutdown stops the process itself. The servers are shared by all attempts, so they are
    // left alone if a newer one may be using them.
    if (superseded()) {
      // It may have opened the servers again after the shutdown had closed them.
      if (this.latestAttempt === attempt) await this.stopCallbackServers();
      return;
    }
    this.lastError = errorText(error);
    this.logger.error(`sidecar start failed: ${this.redactor.redact(this.lastError)}`);
    await this.killCurrentProc();
    // Asked again because killing takes time, and a shutdown in that time must not be followed by
    // an automatic restart.
    if (superseded()) return;
    if (!this.autoRestartUsed) {
      this.autoRestartUsed = true;
      this.logger.warn('auto-restarting sidecar (single allowance)');
      await this.startAttempt(failureState);
      return;
    }
    this.logger.error('auto-restart allowance exhausted; entering degraded/crashed');
    this.setState(failureState);
    this.maybeScheduleSelfHealRetry();
  }

  private spawnAndWaitReadiness(
    attempt: Attempt,
    dshRoot: string,
    extraEnv: Record<string, string>,
  ): Promise<SidecarReadiness> {
    const { config, spawnFn, clock, gatewayTokenProvider } = this.deps;
    const { resolver, pathPrefix, profileName, timeouts } = config;
    const readinessTimeoutMs = this.takeReadinessWindow(timeouts.readinessTimeoutMs);
    // Read anew for each process and stored as delivered, so gatewayDeliveryState tells what this
    // engine got even if the provider has moved on. An empty token counts as none.
    const token = gatewayTokenProvider?.() || null;
    this.spawnedGatewayToken = token;
    if (token) this.redactor.register(token);
    const cwd = this.sandbox.ensureRoot();
    this.logger.info(`sidecar sandbox cwd: ${cwd}`);
    // The first of readiness, timeout and exit settles the promise, and later calls of resolve or
    // reject do nothing. An exit long after readiness therefore matters only through
    // handleProcessExit.
    return new Promise((resolve, reject) => {
      const proc = SidecarProcess.start({
        spawnFn,
        command: resolver.nodeBin,
        args: [cliBinPath(dshRoot), ...sidecarStartArgs(profileName)],
        env: sidecarSpawnEnv(resolver.dshHome, pathPrefix, token, extraEnv),
        cwd,
        logger: this.logger,
        redactor: this.redactor,
        clock,
        readinessTimeoutMs,
        onReadiness: resolve,
        onReadinessTimeout: () => reject(new Error(READINESS_TIMEOUT_ERROR_MESSAGE)),
        onExit: (code, signal) => {
          // proc is assigned when SidecarProcess.start returns, so onExit must not be called
          // before that.
          this.handleProcessExit(proc, attempt);
          reject(new Error(`sidecar exited before readiness (code=${code} signal=${signal})`));
        },
      });
      this.proc = proc;
    });
  }

  /** The very first launch may take longer: the engine unpacks and compiles itself. */
  private takeReadinessWindow(usual: number): number {
    // Used up by the first spawn even if it fails. With the defaults that one gets 180000 ms, and
    // the automatic restart after it already gets the usual time.
    if (this.firstStartReadinessWindowUsed) return usual;
    this.firstStartReadinessWindowUsed = true;
    this.logger.info(`sidecar first-spawn readiness window: ${this.firstStartReadinessTimeoutMs}ms`);
    return this.firstStartReadinessTimeoutMs;
  }

  /** The engine's own end while it was in use. Ends during a start fail the attempt instead. */
  private handleProcessExit(proc: SidecarProcess, attempt: Attempt): void {
    // Processes that are being stopped on purpose have been taken out of proc beforehand, so their
    // exit is not mistaken for a crash.
    const current = proc === this.proc && attempt === this.latestAttempt && !this.shuttingDown;
    if (!current || this.state !== 'ready') return;
    this.client = null;
    this.lastError = 'sidecar process exited unexpectedly';
    this.logger.warn(this.lastError);
    if (!this.autoRestartUsed) {
      this.autoRestartUsed = true;
      this.logger.warn('auto-restarting sidecar after crash (single allowance)');
      void this.startAttempt('crashed');
      return;
    }
    this.logger.error('auto-restart allowance exhausted after crash; entering crashed');
    void this.stopCallbackServers();
    this.setState('crashed');
  }

  private maybeScheduleSelfHealRetry(): void {
    if (this.state !== 'degraded' || this.shuttingDown) return;
    if (this.selfHealTimer !== null || this.selfHealRoundInFlight) return;
    if (!this.failedOnReadiness() || this.selfHealRoundsUsed >= DEGRADED_SELF_HEAL_MAX_ROUNDS) return;
    // The index is read before the count goes up: with 0 rounds used the delay is 30000 ms for
    // round 1, with 1 used it is 60000 ms for round 2, and with 2 the method has already returned.
    const delay = DEGRADED_SELF_HEAL_ROUND_DELAYS_MS[this.selfHealRoundsUsed];
    this.selfHealRoundsUsed += 1;
    const round = this.selfHealRoundsUsed;
    this.logger.warn(
      `sidecar degraded self-heal: scheduling bounded retry round ${round}/${DEGRADED_SELF_HEAL_MAX_ROUNDS} ` +
        `in ${delay}ms (readiness-timeout path)`,
    );
    this.selfHealTimer = this.deps.clock.setTimeout(() => {
      this.selfHealTimer = null;
      void this.runSelfHealRound(round);
    }, delay);
  }

  /**
   * Each round goes through retry(), which renews the automatic restart, so it can make two
   * attempts. If every start times out, that comes to two at first and two in each of two rounds,
   * six in all.
   */
  private async runSelfHealRound(round: number): Promise<void> {
    this.selfHealRoundInFlight = true;
    if (this.state === 'degraded' && !this.shuttingDown) {
      if (this.failedOnReadiness()) {
        this.logger.warn(
          `sidecar degraded self-heal: retry round ${round} starting (reuse manual retry entry)`,
        );
        await this.retry();
      } else
        this.logger.warn(
          'sidecar degraded self-heal: round skipped (last start failure not readiness-timeout; ' +
            'deterministic failure not retried)',
        );
    }
    this.selfHealRoundInFlight = false;
    this.maybeScheduleSelfHealRetry();
  }

  /** Only a start that was merely too slow is worth another try. */
  private failedOnReadiness(): boolean {
    return this.lastError === READINESS_TIMEOUT_ERROR_MESSAGE;
  }

  /** The client as it is, but every new session works in the sandbox and is remembered. */
  private trackClientSessions(client: SidecarClient): SidecarClient {
    const sessionCreate = async (options?: SessionCreateOptions) => {
      const created = await client.sessionCreate({ ...options, cwd: this.sandbox.ensureRoot() });
      if (typeof created?.sessionId === 'string' && created.sessionId !== '') {
        this.trackedSessionIds.add(created.sessionId);
        try {
          this.onSessionCreatedHook?.(created.sessionId);
        } catch {
          // The session exists whatever the hook makes of it.
        }
      }
      return created;
    };
    return new Proxy(client, {
      get(target, member) {
        if (member === 'sessionCreate') return sessionCreate;
        const value = Reflect.get(target, member, target);
        // Bound to the real client, so its methods don't see the proxy as this: a sessionCreate
        // called from inside the client bypasses the wrapper. Each access returns a new function,
        // so the methods can't be compared by identity.
        return typeof value === 'function' ? value.bind(target) : value;
      },
    });
  }

  private async killCurrentProc(): Promise<void> {
    const { proc } = this;
    this.proc = null;
    await this.stopCallbackServers();
    if (proc === null || proc.hasExited) return;
    try {
      await proc.stop(this.deps.config.timeouts.stopTimeoutMs);
    } catch (error) {
      this.logger.warn(`sidecar cleanup kill failed: ${errorText(error)}`);
    }
  }

  private async stopCallbackServers(): Promise<void> {
    for (const server of [this.gatewayProxy, this.guardEndpoint]) await server?.stop().catch(() => {});
  }

  /** Never fails. A second call joins the first until the next start. */
  shutdown(timeoutMs?: number, { keepSandbox = false }: ShutdownOptions = {}): Promise<void> {
    this.shutdownRequests += 1;
    // Null means that no shutdown has begun since the last start. A call that joins doesn't change
    // the time limit of the first.
    if (this.shutdownPromise === null) {
      this.shuttingDown = true;
      this.shutdownRunning = true;
      this.startSequence += 1;
      this.latestAttempt?.controller.abort(new Error('start superseded by shutdown or newer attempt'));
      this.deps.clock.clearTimeout(this.selfHealTimer);
      this.selfHealTimer = null;
      this.sandboxKept = keepSandbox;
      this.shutdownPromise = this.stopEverything(timeoutMs ?? this.deps.config.timeouts.stopTimeoutMs);
    } else if (this.sandboxKept && !keepSandbox) {
      this.sandboxKept = false;
      // The running shutdown meant to keep it, and may be past that step.
      this.shutdownPromise = this.shutdownPromise.then(() => this.emptySandbox());
    }
    return this.shutdownPromise;
  }

  /** The final shutdown: nothing starts the engine after it. */
  close(timeoutMs?: number): Promise<void> {
    this.closed = true;
    return this.shutdown(timeoutMs);
  }

  private async stopEverything(stopTimeoutMs: number): Promise<void> {
    // Everything is detached before the first await, so that getClient stops handing out the
    // client at once, and the exit isn't seen as a crash.
    const { proc } = this;
    this.proc = null;
    this.client = null;
    this.spawnedGatewayToken = null;
    this.trackedSessionIds.clear();
    if (proc && !proc.hasExited) {
      try {
        this.logger.info(`sidecar shutdown outcome: ${await proc.stop(stopTimeoutMs)}`);
      } catch (error) {
        this.logger.error(`sidecar shutdown failed: ${errorText(error)}`);
      }
    }
    // After the process, since the engine may call these servers until it has ended.
    await this.stopCallbackServers();
    // Read only now, so that a later shutdown() without keepSandbox can still change the decision.
    if (!this.sandboxKept) this.emptySandbox();
    this.shutdownRunning = false;
    this.setState('stopped');
  }

  private emptySandbox(): void {
    // Two separate try blocks, so a failing hook doesn't keep the sandbox from being cleaned.
    try {
      this.deps.onSandboxCleanup?.();
    } catch (error) {
      this.logger.warn(`sandbox cleanup hook failed: ${errorText(error)}`);
    }
    try {
      this.sandbox.clean();
    } catch (error) {
      this.logger.warn(`sidecar sandbox cleanup failed: ${errorText(error)}`);
    }
  }
}

/** Made once a run, kept in memory, handed only to the engine. */
function newSecret(): string {
  return randomBytes(24).toString('hex');
}

/**
 * Accepts plain digits only: 90000 stays 90000, 900000 is cut to 600000, and 0, -5, 90s or a
 * missing value give 180000. A row of digits too long for a number becomes Infinity and is cut as
 * well.
 */
export function resolveFirstStartReadinessTimeoutMs(env: Environment = process.env): number {
  const raw = (env[FIRST_START_READINESS_TIMEOUT_MS_ENV] ?? '').trim();
  const value = /^\d+$/.test(raw) ? Number(raw) : 0;
  return value > 0
    ? Math.min(value, MAX_FIRST_START_READINESS_TIMEOUT_MS)
    : DEFAULT_FIRST_START_READINESS_TIMEOUT_MS;
}
