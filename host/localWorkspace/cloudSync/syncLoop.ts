// A loop that synchronises a local store with the cloud. Each run of its work is called a sweep. Sweeps start at
// regular intervals, or when the loop is woken. The loop pauses while nobody is signed in or the cloud refuses the
// token.
import type { SyncLoopState } from '#shared/workspaceCopies.ts';
import type { PublicWorkspace } from '#shared/workspaceRecords.ts';
import { type Clock, realClock, type TimerHandle } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import type { OwnerRequest, WorkspaceRequest } from '../store/records.ts';

export interface SyncIdentity extends OwnerRequest {
  /** The backend token as the page handed it over. */
  readonly token: string;
}

/**
 * Finds a workspace by its id. Returns null if the owner has no workspace with this id. Throws if the store can't be
 * read.
 */
export type FindWorkspace = (request: WorkspaceRequest) => PublicWorkspace | null;

const PAUSE_REASONS: Partial<Record<SyncLoopState, string>> = {
  paused_auth: 'auth_invalid',
  paused_no_identity: 'no_identity',
};

/** Replacements for the system's clock, for tests. */
export interface ClockOptions {
  readonly now?: () => number;
  readonly setTimerImpl?: (callback: () => void, delayMs: number) => TimerHandle;
  readonly clearTimerImpl?: (handle: TimerHandle) => void;
}

export function createClock({ now, setTimerImpl, clearTimerImpl }: ClockOptions): Clock {
  return {
    now: now ?? realClock.now,
    setTimeout: setTimerImpl ?? realClock.setTimeout,
    clearTimeout: clearTimerImpl ?? realClock.clearTimeout,
  };
}

/** Passed to each sweep. A sweep works only for the user who was signed in when the sweep started. */
export interface SweepContext {
  readonly ownerScope: string;
  /**
   * Returns the user's token. Null if the sweep must end: the loop was stopped or paused, or another user has signed
   * in.
   */
  token(): string | null;
}

export interface SyncLoopOptions<SweepOptions> {
  /** The loop's name in log lines. */
  readonly name: string;
  /** The value of `lastError` after a sweep that threw an error. */
  readonly failureCode: string;
  readonly intervalMs: number;
  /** How long to wait before a refused token is tried again. Without this time, the loop waits for a new token. */
  readonly authReprobeMs?: number;
  readonly clock: Clock;
  readonly log: (message: string) => void;
  /** Runs one sweep and returns how many items it has handled. */
  readonly sweep: (sweep: SweepContext, sweepOptions: SweepOptions | undefined) => Promise<number>;
}

export type SweepResult =
  | { readonly count: number; readonly skipped?: undefined }
  | { readonly count: 0; readonly skipped: 'stopped' | 'no_identity' | 'auth_paused' };

/** The base class of everything that runs a `SyncLoop`. The host controls the loop through these methods. */
export abstract class SyncLoopRunner<SweepOptions> {
  protected abstract readonly loop: SyncLoop<SweepOptions>;

  get state(): SyncLoopState {
    return this.loop.state;
  }

  start(): void {
    this.loop.start();
  }

  stop(): void {
    this.loop.stop();
  }

  setIdentity(identity: SyncIdentity): void {
    this.loop.setIdentity(identity);
  }

  clearIdentity(): void {
    this.loop.clearIdentity();
  }
}

export class SyncLoop<SweepOptions = never> {
  state: SyncLoopState = 'stopped';
  /** The last error. Stays set even if later sweeps succeed. */
  lastError = '';
  identity: SyncIdentity | null = null;
  readonly #options: SyncLoopOptions<SweepOptions>;
  #timer: TimerHandle | null = null;
  #isSweeping = false;
  #identityChanged = false;
  #authPausedAtMs = 0;

  constructor(options: SyncLoopOptions<SweepOptions>) {
    this.#options = options;
  }

  get pauseReason(): string {
    return PAUSE_REASONS[this.state] ?? '';
  }

  start(): void {
    if (this.#timer !== null) return;
    this.#setIdle();
    this.#armTimer();
    this.wake();
  }

  /** Stops the loop. A running sweep ends when it next asks for the token. */
  stop(): void {
    this.#options.clock.clearTimeout(this.#timer);
    this.#timer = null;
    this.state = 'stopped';
  }

  setIdentity(identity: SyncIdentity): void {
    const { token, ownerScope } = identity;
    if (!token || !ownerScope) {
      this.clearIdentity();
      return;
    }
    const isSame = this.identity?.token === token && this.identity.ownerScope === ownerScope;
    this.identity = { token, ownerScope };
    if (isSame) return;
    this.#identityChanged = true;
    if (this.state === 'stopped') return;
    this.state = 'idle';
    this.wake();
  }

  clearIdentity(): void {
    this.identity = null;
    if (this.state !== 'stopped') this.state = 'paused_no_identity';
  }

  /** Starts a sweep at once. Does nothing if a sweep is already running. */
  wake(sweepOptions?: SweepOptions): void {
    if (this.state !== 'stopped') this.#options.clock.setTimeout(() => void this.#tick(sweepOptions), 0);
  }

  /**
   * Pauses the loop because the cloud refused this token. Returns false, without a pause, if the loop is stopped or has
   * another token by now.
   */
  pauseForRefusedToken(token: string, reason: string): boolean {
    if (this.state === 'stopped' || this.identity?.token !== token) return false;
    this.state = 'paused_auth';
    this.lastError = reason;
    this.#authPausedAtMs = this.#options.clock.now();
    return true;
  }

  async sweepOnce(sweepOptions?: SweepOptions): Promise<SweepResult> {
    if (this.state === 'stopped') return { count: 0, skipped: 'stopped' };
    const { identity } = this;
    if (identity === null) {
      this.state = 'paused_no_identity';
      return { count: 0, skipped: 'no_identity' };
    }
    if (this.state === 'paused_auth') {
      const { authReprobeMs = Number.POSITIVE_INFINITY, clock } = this.#options;
      const pausedMs = clock.now() - this.#authPausedAtMs;
      // `pausedMs` is negative if the system's clock was set back. Then the token is tried again.
      if (pausedMs >= 0 && pausedMs < authReprobeMs) return { count: 0, skipped: 'auth_paused' };
      this.state = 'idle';
    }
    this.#isSweeping = true;
    this.#identityChanged = false;
    try {
      const count = await this.#options.sweep(this.#createSweepContext(identity.ownerScope), sweepOptions);
      if (!this.#isStoppedOrPaused()) this.#setIdle();
      return { count };
    } finally {
      this.#isSweeping = false;
      // If the user or the token changed during this sweep, `wake` had no effect then. So start the next sweep now.
      if (this.#identityChanged) this.wake();
    }
  }

  #createSweepContext(ownerScope: string): SweepContext {
    return {
      ownerScope,
      token: () =>
        !this.#isStoppedOrPaused() && this.identity?.ownerScope === ownerScope ? this.identity.token : null,
    };
  }

  #isStoppedOrPaused(): boolean {
    return this.state === 'stopped' || this.state in PAUSE_REASONS;
  }

  #setIdle(): void {
    this.state = this.identity ? 'idle' : 'paused_no_identity';
  }

  #armTimer(): void {
    const { clock, intervalMs } = this.#options;
    this.#timer = clock.setTimeout(() => {
      void this.#tick();
      this.#armTimer();
    }, intervalMs);
  }

  async #tick(sweepOptions?: SweepOptions): Promise<void> {
    if (this.state === 'stopped' || this.#isSweeping) return;
    try {
      await this.sweepOnce(sweepOptions);
    } catch (error) {
      this.lastError = this.#options.failureCode;
      this.#options.log(`${this.#options.name} sweep failed: ${errorText(error)}`);
    }
  }
}
