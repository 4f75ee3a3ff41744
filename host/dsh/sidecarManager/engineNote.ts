// If the host is killed, its engine continues to run and may prevent the next engine from starting. So the host saves
// the engine's process id, and ends that process before it starts another engine. The system may meanwhile have given
// the id to another program, so the process is ended only if its start time matches, too.
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { uptime } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { isRecord, isWholeNumber, parseJson } from '#shared/simpleValues.ts';
import { type Clock, pause } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { EngineFileAdapter } from '../engineProfile/engineFiles.ts';

export const ENGINE_NOTE_FILE = '.hollarvine-engine-process';

/** Some systems report start times only in whole seconds. */
const START_TIME_TOLERANCE_MS = 2_000;
const COMMAND_TIMEOUT_MS = 10_000;
const POLL_INTERVAL_MS = 50;

interface EngineNote {
  readonly pid: number;
  /**
   * The times just before and just after the launch. They may be far apart, because a virus checker can delay the
   * launch.
   */
  readonly startedBetween: readonly [number, number];
}

interface EngineNoteDeps {
  readonly fs: EngineFileAdapter;
  readonly dshHome: string;
  readonly clock: Clock;
  readonly logger: Pick<BoundedLogger, 'info' | 'warn'>;
  /** How long to wait after each of the two signals, SIGTERM and SIGKILL. */
  readonly stopTimeoutMs: number;
}

export function createEngineNote({ fs, dshHome, clock, logger, stopTimeoutMs }: EngineNoteDeps) {
  const noteFile = path.join(dshHome, ENGINE_NOTE_FILE);
  let ending: Promise<void> | null = null;

  function readNote(): EngineNote | null {
    try {
      const note = fs.existsSync(noteFile) ? parseJson(fs.readFileSync(noteFile)) : null;
      return isEngineNote(note) ? note : null;
    } catch {
      return null;
    }
  }

  async function endNotedProcess(): Promise<void> {
    const note = readNote();
    if (note === null || !isProcessAlive(note.pid)) return;
    if (!(await isNotedProcessRunning(note))) {
      logger.info('process of an earlier sidecar left alone: it may be another program by now');
      return;
    }
    logger.warn('sidecar of an earlier run is still there; ending it');
    for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
      if (await endWithSignal(signal, note)) return;
    }
    logger.warn('sidecar of an earlier run does not end');
  }

  /** Returns false if the process is still running after `stopTimeoutMs`. */
  async function endWithSignal(signal: NodeJS.Signals, note: EngineNote): Promise<boolean> {
    const giveUpAt = clock.now() + stopTimeoutMs;
    try {
      process.kill(note.pid, signal);
    } catch {
      // The process has already ended.
    }
    while (await isNotedProcessRunning(note)) {
      if (clock.now() >= giveUpAt) return false;
      await pause(POLL_INTERVAL_MS, clock);
    }
    return true;
  }

  return {
    write(pid: number | undefined, launchedAt: number): void {
      if (pid === undefined) return;
      const note: EngineNote = { pid, startedBetween: [launchedAt, clock.now()] };
      try {
        fs.mkdirSync(dshHome, { recursive: true });
        fs.writeFileSync(noteFile, `${JSON.stringify(note)}\n`);
      } catch (error) {
        logger.warn(`sidecar process not noted: ${errorText(error)}`);
      }
    },

    /** Call this when the process has ended. Deletes the note if it is about this process. */
    remove(pid: number | undefined): void {
      try {
        if (pid !== undefined && readNote()?.pid === pid) fs.rmSync(noteFile);
      } catch {
        // The note may stay: the next start will find that the process has ended.
      }
    },

    /** Ends the noted engine if it is still running. Also resolves if the engine can't be ended. */
    endLeftover(): Promise<void> {
      ending ??= endNotedProcess().finally(() => {
        ending = null;
      });
      return ending;
    },
  };
}

function isEngineNote(note: unknown): note is EngineNote {
  if (!isRecord(note) || !Array.isArray(note.startedBetween)) return false;
  // Lower numbers must never be killed: 1 is the system's first process, and 0 and negative numbers mean groups of
  // processes.
  return isWholeNumber(note.pid, 2) && note.startedBetween.every(Number.isFinite);
}

/** Returns false if the engine has ended, if its id now belongs to another program, or if the start time is unknown. */
async function isNotedProcessRunning({
  pid,
  startedBetween: [earliest, latest],
}: EngineNote): Promise<boolean> {
  const startedAt = isProcessAlive(pid) ? await startTimeOf(pid) : null;
  return (
    startedAt !== null &&
    startedAt >= earliest - START_TIME_TOLERANCE_MS &&
    startedAt <= latest + START_TIME_TOLERANCE_MS
  );
}

function isProcessAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/**
 * For each platform, a function that returns the start time of a process, in milliseconds since 1970. If the process
 * has ended, it returns NaN or throws.
 */
const START_TIME_READERS: { readonly [Platform in NodeJS.Platform]?: (pid: number) => Promise<number> } = {
  async win32(pid) {
    const folder = process.env.SystemRoot ?? 'C:\\Windows';
    const shell = path.win32.join(folder, 'System32/WindowsPowerShell/v1.0/powershell.exe');
    const script = `(Get-Process -Id ${pid}).StartTime.ToFileTimeUtc()`;
    const answer = await runProgram(shell, ['-NoProfile', '-NonInteractive', '-Command', script]);
    // Windows counts tenths of a microsecond since 1601.
    return answer === '' ? Number.NaN : Number(answer) / 10_000 - 11_644_473_600_000;
  },
  async darwin(pid) {
    const [state, ...startedAt] = (await runProgram('ps', ['-o', 'state=,lstart=', '-p', `${pid}`])).split(
      / +/,
    );
    return state.startsWith('Z') ? Number.NaN : Date.parse(`${startedAt.join(' ')} UTC`);
  },
  async linux(pid) {
    const status = await readFile(`/proc/${pid}/stat`, 'utf8');
    // The program's name comes before these fields, in brackets. It may itself contain spaces and brackets.
    const [state, ...numbers] = status.slice(status.lastIndexOf(')') + 2).split(' ');
    // `numbers[18]` is the start time of the process, in hundredths of a second since the computer was started.
    const ageMs = uptime() * 1_000 - Number(numbers[18]) * 10;
    return state === 'Z' ? Number.NaN : Date.now() - ageMs;
  },
};

/** Returns null if the process has ended or its start time is unknown. */
export async function startTimeOf(pid: number, platform = process.platform): Promise<number | null> {
  const time = await START_TIME_READERS[platform]?.(pid).catch(() => Number.NaN);
  return time === undefined || Number.isNaN(time) ? null : time;
}

async function runProgram(program: string, args: readonly string[]): Promise<string> {
  const env = { ...process.env, LC_ALL: 'C', TZ: 'UTC' };
  const { stdout } = await promisify(execFile)(program, args, {
    env,
    timeout: COMMAND_TIMEOUT_MS,
    windowsHide: true,
  });
  return stdout.trim();
}
