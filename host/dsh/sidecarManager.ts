// Manages the engine's process while the application runs: starts it, reports its state, provides the client for it,
// restarts it after a failure, and stops it at the end.
import { PROTOCOL_VERSION } from '#shared/protocol/index.ts';
import { errorText } from '../common/errorText.ts';
import { type BoundedLogger, consoleSink, createBoundedLogger } from './boundedLog.ts';
import type { EngineProfileDeps } from './engineProfile/engineProfile.ts';
import { createRedactor, type Redactor } from './redaction.ts';
import { cliBinPath, sidecarSpawnEnv, sidecarStartArgs } from './runtimeConfig.ts';
import type { SidecarWsFactory } from './sidecarClient/sidecarStreams.ts';
import type { SidecarClient, SidecarHttp } from './sidecarClient.ts';
import {
  type CallbackServers,
  createCallbackServers,
  type InjectedCallbackServers,
} from './sidecarManager/callbackServers.ts';
import { createEngineNote } from './sidecarManager/engineNote.ts';
import {
  createNextReadinessTimeout,
  READINESS_TIMEOUT_ERROR_MESSAGE,
  resolveFirstStartReadinessTimeoutMs,
} from './sidecarManager/readinessWindow.ts';
import { createSelfHeal } from './sidecarManager/selfHeal.ts';
import { runStartAttempt } from './sidecarManager/startAttempt.ts';
import { createTrackedSessions, type SessionCreatedHook } from './sidecarManager/trackedSessions.ts';
import { revokeDshCredentialFile, SidecarProcess } from './sidecarProcess.ts';
import type { SidecarReadiness } from './sidecarProtocol.ts';
import { createSidecarSandboxController, type InjectedSandbox } from './sidecarSandbox.ts';

export { systemPromptPersonaPatchRow, withTimeout } from './engineProfile/engineProfile.ts';
export * from './sidecarManager/readinessWindow.ts';
export * from './sidecarManager/selfHeal.ts';

export type SidecarState = 'stopped' | 'starting' | 'ready' | 'degraded' | 'crashed';

export interface SidecarHealth {
  readonly status: SidecarState;
  readonly protocolVersion: number;
  /** The last error. It may contain secrets, so use it only inside the host. */
  readonly detail?: string;
}

export interface SidecarDeliveryState {
  readonly running: boolean;
  /** The gateway token that the running engine was launched with. */
  readonly deliveredToken: string | null;
}

export interface SidecarManagerDeps extends Omit<EngineProfileDeps, 'logger'>, InjectedCallbackServers {
  readonly http: SidecarHttp;
  readonly wsFactory: SidecarWsFactory;
  readonly logger?: BoundedLogger;
  readonly redactor?: Redactor;
  readonly gatewayTokenProvider?: () => string | null;
  readonly gatewayModelAliasesProvider?: () => readonly string[];
  readonly onGatewayCredentialRefused?: (authorization: string | undefined) => void;
  /** Called when the running engine refuses the host's cookie. Only a new engine will accept commands again. */
  readonly onCookieRefused?: () => void;
  readonly sandbox?: InjectedSandbox;
  readonly firstStartReadinessTimeoutMs?: number;
  readonly onSandboxCleanup?: () => void;
}

export interface ShutdownOptions {
  /** Set this if the engine will start again for the same user: his sessions still need their files in the sandbox. */
  readonly shouldKeepSandbox?: boolean;
}

/** A shutdown that is running or has finished. `latestShutdown` contains it until the engine starts again. */
interface Shutdown {
  done: Promise<void>;
  isRunning: boolean;
  isSandboxKept: boolean;
}

type FailedState = 'degraded' | 'crashed';
type StateListener = (state: SidecarState, health: SidecarHealth) => void;

/** Represents one start of the engine. A shutdown aborts it. */
type Attempt = AbortController;

export class SidecarManager {
  private readonly deps: SidecarManagerDeps;
  private readonly logger: BoundedLogger;
  private readonly redactor: Redactor;
  private readonly sandbox: InjectedSandbox;
  private readonly callbackServers: CallbackServers;
  private readonly engineNote: ReturnType<typeof createEngineNote>;
  private readonly nextReadinessTimeout: ReturnType<typeof createNextReadinessTimeout>;
  private readonly sessions: ReturnType<typeof createTrackedSessions>;
  private readonly selfHeal: ReturnType<typeof createSelfHeal>;
  private readonly stateListeners = new Set<StateListener>();

  private state: SidecarState = 'stopped';
  private lastError: string | null = null;
  private startSequence = 0;
  private latestAttempt: Attempt | null = null;
  private proc: SidecarProcess | null = null;
  private client: SidecarClient | null = null;
  private spawnedGatewayToken: string | null = null;

  /** True after an automatic restart: the engine isn't restarted automatically again until `retry` resets this. */
  private autoRestartUsed = false;
  private latestShutdown: Shutdown | null = null;
  /**
   * Counts the requests for a shutdown. Code that has waited for a shutdown sees here if another one was requested
   * meanwhile.
   */
  private shutdownRequestCount = 0;
  private restartPromise: Promise<void> | null = null;
  private isClosed = false;

  constructor(deps: SidecarManagerDeps) {
    this.deps = deps;
    this.redactor = deps.redactor ?? createRedactor();
    const redact = (text: string) => this.redactor.redact(text);
    this.logger = deps.logger ?? createBoundedLogger({ sink: consoleSink, redact });
    this.nextReadinessTimeout = createNextReadinessTimeout(
      deps.firstStartReadinessTimeoutMs ?? resolveFirstStartReadinessTimeoutMs(),
      this.logger,
    );
    this.engineNote = createEngineNote({
      ...deps,
      dshHome: this.dshHome,
      logger: this.logger,
      stopTimeoutMs: deps.config.timeouts.stopTimeoutMs,
    });
    this.sandbox = deps.sandbox ?? createSidecarSandboxController();
    this.sessions = createTrackedSessions(this.sandbox, this.logger);
    this.selfHeal = createSelfHeal({
      clock: deps.clock,
      logger: this.logger,
      isDegraded: () => this.state === 'degraded' && this.latestShutdown === null,
      wasTooSlow: () => this.lastError === READINESS_TIMEOUT_ERROR_MESSAGE,
      retry: () => this.retry(),
    });
    this.callbackServers = createCallbackServers(deps, this.logger);
    const { toolSecret, guardSecret } = this.callbackServers;
    // The redactor must know the secrets before an engine starts, because the engine might print them.
    for (const secret of [toolSecret, guardSecret]) if (secret) this.redactor.register(secret);
  }

  get currentState(): SidecarState {
    return this.state;
  }

  get currentStartSequence(): number {
    return this.startSequence;
  }

  /** True from the beginning of a shutdown until the next start. */
  get isShutDown(): boolean {
    return this.latestShutdown !== null;
  }

  get dshHome(): string {
    return this.deps.config.resolver.dshHome;
  }

  health(): SidecarHealth {
    const hasFailed = this.state === 'degraded' || this.state === 'crashed';
    const detail = hasFailed && this.lastError !== null ? { detail: this.lastError } : {};
    return { status: this.state, protocolVersion: PROTOCOL_VERSION, ...detail };
  }

  onStateChange(listener: StateListener): () => void {
    this.stateListeners.add(listener);
    return () => this.stateListeners.delete(listener);
  }

  private setState(newState: SidecarState): void {
    this.state = newState;
    const health = this.health();
    this.logger.info(`state -> ${newState}`);
    for (const listener of [...this.stateListeners]) {
      try {
        listener(newState, health);
      } catch {
        // If a listener throws, the other listeners must still be called.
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

  /**
   * Sets a function that gets the id of each created session. After a restart of the engine, the function may get the
   * same id again.
   */
  setOnSessionCreatedHook(hook: SessionCreatedHook | null): void {
    this.sessions.setOnCreated(hook);
  }

  /**
   * Cancels the running turns of all sessions that were created with this manager's client. Returns how many of these
   * requests succeeded.
   */
  async cancelTrackedSessions(): Promise<number> {
    const client = this.getClient();
    return client === null ? 0 : this.sessions.cancelAll(client);
  }

  /**
   * Ends an engine that an earlier run of the application left running. `start` does this too, but calling it earlier
   * saves time.
   */
  endLeftoverEngine(): Promise<void> {
    return this.engineNote.endLeftover();
  }

  /** Never rejects. Read the result from `currentState`. */
  start(): Promise<void> {
    return this.startUnlessRunning(() => {});
  }

  /** Like `start`, but also allows one more automatic restart. */
  retry(): Promise<void> {
    return this.startUnlessRunning(() => {
      this.logger.warn('manual retry requested');
      this.autoRestartUsed = false;
    });
  }

  private async startUnlessRunning(prepare: () => void): Promise<void> {
    if (this.latestShutdown?.isRunning) {
      // Wait for the running shutdown: it would stop the servers that the new engine needs.
      const requestsBefore = this.shutdownRequestCount;
      await this.latestShutdown.done;
      if (this.shutdownRequestCount !== requestsBefore) return;
    }
    if (this.isClosed || this.state === 'starting' || this.state === 'ready') return;
    this.latestShutdown = null;
    prepare();
    await this.startAttempt('degraded');
  }

  /** Stops the engine and starts it again. If a restart is already running, waits for that one. */
  restart(options: ShutdownOptions = {}): Promise<void> {
    this.restartPromise ??= this.stopAndRetry(options).finally(() => {
      this.restartPromise = null;
    });
    return this.restartPromise;
  }

  private async stopAndRetry(options: ShutdownOptions): Promise<void> {
    const shutdownDone = this.shutdown(undefined, options);
    const requestsBefore = this.shutdownRequestCount;
    await shutdownDone;
    // If another shutdown was requested meanwhile, the engine must stay stopped.
    if (this.shutdownRequestCount === requestsBefore) await this.retry();
  }

  /** Makes all cookies of the engine invalid, and restarts it. */
  async revokeCredentialsAndRestart(): Promise<SidecarHealth> {
    this.logger.warn('credential revocation requested: removing credential file and restarting sidecar');
    await this.shutdown();
    revokeDshCredentialFile({ fs: this.deps.fs, dshHome: this.dshHome, logger: this.logger });
    await this.retry();
    return this.health();
  }

  private async startAttempt(failureState: FailedState): Promise<void> {
    this.startSequence += 1;
    const attempt = new AbortController();
    this.latestAttempt = attempt;
    this.lastError = null;
    this.setState('starting');
    try {
      await this.endLeftoverEngine();
      attempt.signal.throwIfAborted();
      const client = await runStartAttempt(
        {
          ...this.deps,
          logger: this.logger,
          callbackServers: this.callbackServers,
          onCookieRefused: () => {
            // Ignore a late refusal from an engine that is no longer in use.
            if (attempt === this.latestAttempt && this.getClient() !== null) this.deps.onCookieRefused?.();
          },
          spawnAndWaitReadiness: (dshRoot, extraEnv) =>
            this.spawnAndWaitReadiness(attempt, dshRoot, extraEnv),
        },
        attempt.signal,
      );
      attempt.signal.throwIfAborted();
      if (this.proc?.hasExited) throw new Error('sidecar process exited unexpectedly');
      this.client = this.sessions.wrapClient(client);
      this.selfHeal.resetRounds();
      this.setState('ready');
    } catch (error) {
      await this.handleFailedAttempt(attempt, error, failureState);
    }
  }

  private async handleFailedAttempt(
    attempt: Attempt,
    error: unknown,
    failureState: FailedState,
  ): Promise<void> {
    const isSuperseded = () => attempt.signal.aborted;
    if (isSuperseded()) {
      // This attempt may have started the servers again after the shutdown had stopped them.
      if (this.latestAttempt === attempt) await this.callbackServers.stop();
      return;
    }
    this.lastError = errorText(error);
    this.logger.error(`sidecar start failed: ${this.redactor.redact(this.lastError)}`);
    await this.killCurrentProc();
    if (isSuperseded()) return;
    if (!this.autoRestartUsed) {
      this.autoRestartUsed = true;
      this.logger.warn('auto-restarting sidecar (single allowance)');
      await this.startAttempt(failureState);
      return;
    }
    this.logger.error('auto-restart allowance exhausted; entering degraded/crashed');
    this.setState(failureState);
    this.selfHeal.scheduleRound();
  }

  private spawnAndWaitReadiness(
    attempt: Attempt,
    dshRoot: string,
    extraEnv: Record<string, string>,
  ): Promise<SidecarReadiness> {
    const { config, spawnFn, clock, gatewayTokenProvider } = this.deps;
    const { resolver, pathPrefix, profileName, timeouts } = config;
    const readinessTimeoutMs = this.nextReadinessTimeout(timeouts.readinessTimeoutMs);
    const token = gatewayTokenProvider?.() || null;
    this.spawnedGatewayToken = token;
    if (token) this.redactor.register(token);
    const cwd = this.sandbox.ensureRoot();
    this.logger.info(`sidecar sandbox cwd: ${cwd}`);
    const launchedAt = clock.now();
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
          this.engineNote.remove(proc.pid);
          this.handleProcessExit(proc, attempt);
          reject(new Error(`sidecar exited before readiness (code=${code} signal=${signal})`));
        },
      });
      this.proc = proc;
      this.engineNote.write(proc.pid, launchedAt);
    });
  }

  /**
   * Handles an engine that has ended unexpectedly while it was in use: restarts it, but only once.
   * `handleFailedAttempt` handles an engine that ends while it is still starting.
   */
  private handleProcessExit(proc: SidecarProcess, attempt: Attempt): void {
    const isCurrent = proc === this.proc && attempt === this.latestAttempt && this.latestShutdown === null;
    if (!isCurrent || this.state !== 'ready') return;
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
    void this.callbackServers.stop();
    this.setState('crashed');
  }

  private async killCurrentProc(): Promise<void> {
    const { proc } = this;
    await this.callbackServers.stop();
    try {
      await proc?.stop(this.deps.config.timeouts.stopTimeoutMs);
    } catch (error) {
      this.logger.warn(`sidecar cleanup kill failed: ${errorText(error)}`);
    }
    // `this.proc` is cleared only now, so that a shutdown in the meantime also waits for this process to end.
    if (this.proc === proc) this.proc = null;
  }

  /** Stops the engine. Never rejects. Until the next start, further calls wait for the same shutdown. */
  shutdown(timeoutMs?: number, { shouldKeepSandbox = false }: ShutdownOptions = {}): Promise<void> {
    this.shutdownRequestCount += 1;
    const latest = this.latestShutdown;
    if (latest === null) {
      const shutdown = { done: Promise.resolve(), isRunning: true, isSandboxKept: shouldKeepSandbox };
      this.latestShutdown = shutdown;
      this.startSequence += 1;
      this.latestAttempt?.abort(new Error('start superseded by shutdown or newer attempt'));
      this.selfHeal.cancelRound();
      shutdown.done = this.stopEverything(shutdown, timeoutMs ?? this.deps.config.timeouts.stopTimeoutMs);
      return shutdown.done;
    }
    if (latest.isSandboxKept && !shouldKeepSandbox) {
      latest.isSandboxKept = false;
      // The earlier shutdown may already have decided to keep the sandbox, so empty the sandbox after it.
      latest.done = latest.done.then(() => this.emptySandbox());
    }
    return latest.done;
  }

  /** The final shutdown: nothing starts the engine after it. */
  close(timeoutMs?: number): Promise<void> {
    this.isClosed = true;
    return this.shutdown(timeoutMs);
  }

  /**
   * Kills the engine and deletes the files in its sandbox without waiting. Use this if the process ends as soon as the
   * function returns.
   */
  closeAtOnce(): void {
    const { proc } = this;
    void this.close();
    proc?.kill();
    this.emptySandbox();
  }

  private async stopEverything(shutdown: Shutdown, stopTimeoutMs: number): Promise<void> {
    const { proc } = this;
    this.proc = null;
    this.client = null;
    this.spawnedGatewayToken = null;
    this.sessions.forgetAll();
    if (proc && !proc.hasExited) {
      try {
        this.logger.info(`sidecar shutdown outcome: ${await proc.stop(stopTimeoutMs)}`);
      } catch (error) {
        this.logger.error(`sidecar shutdown failed: ${errorText(error)}`);
      }
    }
    await this.callbackServers.stop();
    if (!shutdown.isSandboxKept) this.emptySandbox();
    shutdown.isRunning = false;
    this.setState('stopped');
  }

  private emptySandbox(): void {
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
