// Runs the engine as a child process: reports its output, when it is ready and when it ends. Also runs the engine
// briefly to create its profile. `SidecarManager` decides when the engine starts and stops.
import type { Clock, TimerHandle } from '../common/clock.ts';
import { toError } from '../common/errorText.ts';
import type { BoundedLogger } from './boundedLog.ts';
import { type Redactor, redactReadinessLine } from './redaction.ts';
import { parseReadinessLine, type SidecarReadiness } from './sidecarProtocol.ts';

export { realClock } from '../common/clock.ts';
export {
  realFs,
  revokeDshCredentialFile,
  writeDshSettings,
  writeProfilePatch,
} from './engineProfile/engineFiles.ts';

/** The engine prints this if the profile already exists. */
export const ALREADY_EXISTS_MARKER = 'already exists';
const OUTPUT_TAIL_LENGTH = 500;
/** Longer lines are split, so that output without line breaks doesn't fill the memory. */
const MAX_LINE_BYTES = 64 * 1024;
/** How long to wait for the last output after the process has ended. */
const OUTPUT_GRACE_MS = 250;

interface OutputStream {
  on(event: 'data', listener: (chunk: Buffer | string) => void): unknown;
  on(event: 'end', listener: () => void): unknown;
}

export interface EngineChild {
  /** Undefined if the program couldn't be started. */
  readonly pid?: number;
  readonly stdout?: OutputStream | null;
  readonly stderr?: OutputStream | null;
  on(event: 'exit', listener: (code: number | null, signal: string | null) => void): unknown;
  on(event: 'error', listener: (error: Error) => void): unknown;
  kill(signal: NodeJS.Signals): boolean;
}

export type SpawnFn = (
  command: string,
  args: readonly string[],
  options: { readonly env: Readonly<Record<string, string>>; readonly cwd?: string },
) => EngineChild;

interface LaunchDeps {
  readonly spawnFn: SpawnFn;
  readonly command: string;
  readonly args: readonly string[];
  readonly env: Readonly<Record<string, string>>;
  readonly clock: Clock;
}

export interface SidecarProcessDeps extends LaunchDeps {
  readonly cwd?: string;
  readonly logger: Pick<BoundedLogger, 'info' | 'warn' | 'error'>;
  readonly redactor: Pick<Redactor, 'register' | 'redact'>;
  readonly readinessTimeoutMs: number;
  onReadiness(readiness: SidecarReadiness): void;
  onReadinessTimeout(): void;
  onExit(code: number | null, signal: string | null): void;
}

export interface SidecarExit {
  readonly code: number | null;
  readonly signal: string | null;
}

export type StopOutcome = 'terminated' | 'killed' | 'abandoned';

export class SidecarProcess {
  private readonly child: EngineChild;
  private readonly deps: SidecarProcessDeps;
  private exitListeners: ((exit: SidecarExit) => void)[] = [];
  private exit: SidecarExit | null = null;
  private readinessReached = false;

  static start(deps: SidecarProcessDeps): SidecarProcess {
    const { spawnFn, command, args, env, cwd } = deps;
    return new SidecarProcess(spawnFn(command, args, cwd ? { env, cwd } : { env }), deps);
  }

  private constructor(child: EngineChild, deps: SidecarProcessDeps) {
    this.child = child;
    this.deps = deps;
    const { logger, redactor, clock } = deps;
    const readinessTimer = clock.setTimeout(() => {
      if (!this.readinessReached) deps.onReadinessTimeout();
    }, deps.readinessTimeoutMs);
    child.on('exit', (code, signal) => {
      clock.clearTimeout(readinessTimer);
      this.handleExit({ code: code ?? null, signal: signal ?? null });
    });
    child.on('error', (error) => {
      logger.error(`sidecar process error: ${redactor.redact(error.message)}`);
      // If the program couldn't be started, there is no `exit` event.
      if (child.pid === undefined) this.notifyExitListeners({ code: null, signal: null });
    });
    readLines(child.stdout, (line) => this.handleOutputLine(line));
    readLines(child.stderr, (line) => logger.warn(`sidecar stderr: ${redactor.redact(line)}`));
  }

  get pid(): number | undefined {
    return this.child.pid;
  }

  get hasExited(): boolean {
    return this.exit !== null;
  }

  get lastExit(): SidecarExit | null {
    return this.exit;
  }

  waitForExit(): Promise<SidecarExit> {
    if (this.exit) return Promise.resolve(this.exit);
    return new Promise((resolve) => this.exitListeners.push(resolve));
  }

  /**
   * Asks the process to end, and kills it if it is still running after `stopTimeoutMs`. Resolves after twice that time
   * at the latest, even if the process still runs.
   */
  stop(stopTimeoutMs: number): Promise<StopOutcome> {
    if (this.hasExited) return Promise.resolve('terminated');
    const { clock } = this.deps;
    return new Promise((resolve) => {
      let outcome: StopOutcome = 'terminated';
      let timer: TimerHandle;
      this.exitListeners.push(() => {
        clock.clearTimeout(timer);
        resolve(outcome);
      });
      timer = clock.setTimeout(() => {
        if (this.hasExited) return;
        outcome = 'killed';
        timer = clock.setTimeout(() => resolve('abandoned'), stopTimeoutMs);
        this.kill();
      }, stopTimeoutMs);
      this.kill('SIGTERM');
    });
  }

  kill(signal: NodeJS.Signals = 'SIGKILL'): boolean {
    return this.child.kill(signal);
  }

  private handleExit(exit: SidecarExit): void {
    // `exit` must be set before the listeners are called, because they may read `hasExited`.
    this.exit = exit;
    this.deps.logger.info(`sidecar process exited code=${exit.code} signal=${exit.signal}`);
    this.deps.onExit(exit.code, exit.signal);
    this.notifyExitListeners(exit);
  }

  private notifyExitListeners(exit: SidecarExit): void {
    this.exit = exit;
    const listeners = this.exitListeners;
    this.exitListeners = [];
    for (const listener of listeners) listener(exit);
  }

  private handleOutputLine(line: string): void {
    const { logger, redactor } = this.deps;
    const readiness = this.readinessReached ? null : parseReadinessLine(line);
    if (!readiness) {
      logger.info(`sidecar stdout: ${redactor.redact(line)}`);
      return;
    }
    this.readinessReached = true;
    redactor.register(readiness.token);
    logger.info(`readiness: ${redactReadinessLine(line)}`);
    this.deps.onReadiness(readiness);
  }
}

export interface ProfileInitDeps extends LaunchDeps {
  readonly logger: Pick<BoundedLogger, 'info'>;
  readonly timeoutMs: number;
  /** If aborted, the process is killed, and the promise rejects with the signal's reason. */
  readonly signal?: AbortSignal;
}

/** Lets the engine create its profile. Also succeeds if the profile already exists. */
export function prepareDshProfile(deps: ProfileInitDeps): Promise<'initialized' | 'already-exists'> {
  const { spawnFn, command, args, env, clock, logger, signal } = deps;
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    let child: EngineChild;
    try {
      child = spawnFn(command, args, { env });
    } catch (error) {
      reject(toError(error));
      return;
    }
    let output = '';
    let openStreams = 0;
    let exitCode: number | null | undefined;
    let settled = false;

    const settle = (outcome: () => void) => {
      if (settled) return;
      settled = true;
      clock.clearTimeout(timer);
      signal?.removeEventListener('abort', handleAbort);
      outcome();
    };
    const killAndReject = (error: unknown) =>
      settle(() => {
        try {
          child.kill('SIGKILL');
        } catch {
          // The process may already have ended.
        }
        reject(error);
      });
    const handleAbort = () => killAndReject(signal?.reason);
    const timer = clock.setTimeout(() => killAndReject(new Error('profile init timed out')), deps.timeoutMs);
    signal?.addEventListener('abort', handleAbort);

    /** The last output may arrive after the `exit` event. It shows whether the profile already existed. */
    const settleIfDecided = (hasOutputEnded: boolean) => {
      if (exitCode === undefined) return;
      if (exitCode === 0) settle(() => resolve('initialized'));
      else if (output.includes(ALREADY_EXISTS_MARKER))
        settle(() => {
          logger.info('dsh profile already initialized (idempotent marker observed)');
          resolve('already-exists');
        });
      else if (hasOutputEnded)
        settle(() => {
          const tail = output.slice(-OUTPUT_TAIL_LENGTH).trim();
          reject(new Error(`profile init failed with exit code ${exitCode}: ${tail}`));
        });
    };
    for (const stream of [child.stdout, child.stderr]) {
      if (!stream) continue;
      openStreams += 1;
      readLines(
        stream,
        (line) => {
          output += `${line}\n`;
        },
        () => {
          openStreams -= 1;
          settleIfDecided(openStreams === 0);
        },
      );
    }
    child.on('error', (error) => settle(() => reject(error)));
    child.on('exit', (code) => {
      exitCode = code ?? null;
      settleIfDecided(openStreams === 0);
      if (!settled) setTimeout(() => settleIfDecided(true), OUTPUT_GRACE_MS);
    });
  });
}

function readLines(
  stream: OutputStream | null | undefined,
  onLine: (line: string) => void,
  onEnd?: () => void,
) {
  const splitter = createLineSplitter();
  let unendedBytes = 0;
  stream?.on('data', (chunk) => {
    splitter.push(chunk).forEach(onLine);
    const lineEnd = chunk.lastIndexOf('\n');
    unendedBytes = lineEnd === -1 ? unendedBytes + chunk.length : chunk.length - lineEnd - 1;
    if (unendedBytes <= MAX_LINE_BYTES) return;
    splitter.push('\n').forEach(onLine);
    unendedBytes = 0;
  });
  stream?.on('end', () => {
    splitter.end().forEach(onLine);
    onEnd?.();
  });
}

const LINE_FEED = 10;

/** Splits a stream into lines. `push` returns the complete lines, and `end` returns the rest. */
export function createLineSplitter() {
  /** The parts of a line that isn't complete yet. They are joined only once, because a line can be very long. */
  let linePieces: Buffer[] = [];
  function finishLine(): string {
    const line = Buffer.concat(linePieces).toString();
    linePieces = [];
    return line.endsWith('\r') ? line.slice(0, -1) : line;
  }
  return {
    push(chunk: Buffer | string): string[] {
      const bytes = typeof chunk === 'string' ? Buffer.from(chunk) : chunk;
      const lines = [];
      let start = 0;
      for (let end = bytes.indexOf(LINE_FEED); end !== -1; end = bytes.indexOf(LINE_FEED, start)) {
        linePieces.push(bytes.subarray(start, end));
        lines.push(finishLine());
        start = end + 1;
      }
      linePieces.push(bytes.subarray(start));
      return lines;
    },
    end(): string[] {
      const lastLine = finishLine();
      return lastLine === '' ? [] : [lastLine];
    },
  };
}
