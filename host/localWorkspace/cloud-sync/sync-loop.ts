// What the loops between a local store and the cloud have in common: a timer and wakes that start sweeps, one sweep at
// a time, the identity under which they run, and the pauses without one or with one that the cloud refuses.
import type { SyncLoopState } from '../../../src/services/dsh/workspaceCopies.ts';
import type { PublicWorkspace } from '../../../src/services/dsh/workspaceRecords.ts';
import { type Clock, realClock, type TimerHandle } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import type { OwnerRequest, WorkspaceRequest } from '../store/records.ts';

export interface SyncIdentity extends OwnerRequest {
  /** The backend token as the page handed it over. */
  readonly token: string;
}

/** Null only where the owner has no such workspace; fails while that can't be told. */
export type FindWorkspace = (request: WorkspaceRequest) => PublicWorkspace | null;

const PAUSE_REASONS: Partial<Record<SyncLoopState, string>> = {
  paused_auth: 'auth_invalid',
  paused_no_identity: 'no_identity',
};

/** What the loops of tests put in place of the system's clock. */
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

/** A sweep serves the user with whom it began. */
export interface SweepContext {
  readonly ownerScope: string;
  /** Null once the sweep has to end: the loop stopped or paused, or somebody else is signed in. */
  token(): string | null;
}

export interface SyncLoopOptions<SweepOptions> {
  /** As log lines call it. */
  readonly name: string;
  /** What `lastError` says after a sweep that broke off. */
  readonly failureCode: string;
  readonly intervalMs: number;
  /** After this time a refused token is tried again; without it, only a new one ends the pause. */
  readonly authReprobeMs?: number;
  readonly clock: Clock;
  readonly log: (message: string) => void;
  /** Answers how much it has moved. */
  readonly sweep: (sweep: SweepContext, sweepOptions: SweepOptions | undefined) => Promise<number>;
}

export type SweepResult =
  | { readonly count: number; readonly skipped?: undefined }
  | { readonly count: 0; readonly skipped: 'stopped' | 'no_identity' | 'auth_paused' };

/** What the host may do with whoever has such a loop. */
export abstract class LoopOwner<SweepOptions> {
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
  /** Never cleared. */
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

  /** A running sweep ends at its next step. */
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

  /** Has a sweep follow at once. One that runs already looks for new work by itself. */
  wake(sweepOptions?: SweepOptions): void {
    if (this.state !== 'stopped') this.#options.clock.setTimeout(() => void this.#tick(sweepOptions), 0);
  }

  /** Pauses the loop unless the token has been replaced since. Tells whether it did. */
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
      // A pause that has yet to begin is from before the clock was set back.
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
      // The wake of the new identity fell into this sweep.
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
