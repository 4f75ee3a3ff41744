// Sends requests to a running document worker and reads the answers. Each request and each answer is one line of JSON.
// An answer has the id of its request. A line may contain a whole document, so its length isn't limited. `manager.ts`
// decides when the worker starts and ends.
import { hash, randomUUID } from 'node:crypto';
import type { Readable, Writable } from 'node:stream';
import { isRecord, parseJson, textOrEmpty } from '#shared/simpleValues.ts';
import type { Clock, TimerHandle } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import { createLineSplitter } from '../sidecarProcess.ts';

/** Sends a request to the worker and returns the result. Throws a `DocumentWorkerError` if the request fails. */
export type DocumentWorkerCall = (method: string, params?: object) => Promise<Answer>;

export class DocumentWorkerError extends Error {
  readonly code: string;

  constructor(code: string, message: string = code) {
    super(message);
    this.code = code;
  }
}

const GONE_CODES = [
  'DOCUMENT_TOOL_WORKER_UNAVAILABLE',
  'DOCUMENT_TOOL_TIMEOUT',
  'DOCUMENT_TOOL_WORKER_EXITED',
];

/**
 * Returns the error's code, or an empty string. Accepts errors of any class, because tests may use a manager of their
 * own.
 */
export const workerErrorCode = (error: unknown): string => (isObject(error) ? textOrEmpty(error.code) : '');

/**
 * Returns the error's code if the worker is unavailable, has exited or didn't answer in time. Returns null for any
 * other error.
 */
export function workerGoneCode(error: unknown): string | null {
  const code = workerErrorCode(error);
  return GONE_CODES.includes(code) ? code : null;
}

export const createUnavailableError = (message: string) =>
  new DocumentWorkerError('DOCUMENT_TOOL_WORKER_UNAVAILABLE', message);

export interface WorkerChild {
  readonly stdin: Writable | null;
  readonly stdout: Readable | null;
  readonly stderr: Readable | null;
  on(event: 'exit' | 'close', listener: (code: number | null, signal: string | null) => void): unknown;
  on(event: 'error', listener: (error: Error) => void): unknown;
  kill(signal: NodeJS.Signals): boolean;
}

export interface WorkerProcess {
  /** Resolves when the worker reports that it is ready. Rejects if the worker can't be started or exits before that. */
  readonly ready: Promise<{ readonly protocol: unknown }>;
  /** Resolves when the process has exited and its last answers have been read. */
  readonly ended: Promise<void>;
  readonly call: DocumentWorkerCall;
  cancel(requestId: string): void;
  /** Asks the worker to exit. Answers that it still sends are read. */
  requestShutdown(): void;
  kill(): void;
}

interface WorkerProcessOptions {
  readonly clock: Clock;
  readonly requestTimeoutMs: number;
  /** Called for each answer to a request that hasn't timed out, even if the answer is an error. */
  onAnswer(): void;
  /** Called as soon as the process has exited. Its last answers may arrive after that. */
  onExit(code: number | null, signal: string | null): void;
}

/** How long to wait for the last answers of a process that has exited. */
const OUTPUT_GRACE_MS = 250;

type Answer = Readonly<Record<string, unknown>>;
type PendingCall = PromiseWithResolvers<Answer> & { readonly timer: TimerHandle };

export function attachWorker(
  child: WorkerChild,
  { clock, requestTimeoutMs, onAnswer, onExit }: WorkerProcessOptions,
): WorkerProcess {
  const pendingCalls = new Map<string, PendingCall>();
  const ready = Promise.withResolvers<{ protocol: unknown }>();
  ready.promise.catch(() => {});
  const ended = Promise.withResolvers<void>();

  function takePendingCall(id: string): PendingCall | undefined {
    const pendingCall = pendingCalls.get(id);
    pendingCalls.delete(id);
    clock.clearTimeout(pendingCall?.timer);
    return pendingCall;
  }

  function handleLine(line: string): void {
    const message = parseJson(line);
    if (!isRecord(message)) return;
    const { id, event, ok, error } = message;
    const result = isObject(message.result) ? message.result : {};
    if (event === 'ready' || (id === null && result.event === 'ready')) {
      ready.resolve({ protocol: result.protocol ?? null });
      return;
    }
    // Ignore answers to requests that have timed out, and answers to `cancel`.
    const pendingCall = typeof id === 'string' ? takePendingCall(id) : undefined;
    if (!pendingCall) return;
    onAnswer();
    if (ok === true) pendingCall.resolve(result);
    else pendingCall.reject(toWorkerError(error));
  }

  function finish(): void {
    for (const id of [...pendingCalls.keys()])
      takePendingCall(id)?.reject(new DocumentWorkerError('DOCUMENT_TOOL_WORKER_EXITED'));
    ended.resolve();
  }

  const splitter = createLineSplitter();
  child.stdout?.on('data', (chunk: Buffer) => splitter.push(chunk).forEach(handleLine));
  // Discard the worker's error output, because it may quote the documents.
  child.stderr?.resume();
  // Writing fails if the worker has exited. Ignore this error: `finish` rejects the open calls.
  child.stdin?.on('error', () => {});
  child.on('error', (error) => ready.reject(createUnavailableError(`worker spawn failed: ${error.message}`)));
  child.on('exit', (code, signal) => {
    ready.reject(createUnavailableError('worker exited during startup'));
    onExit(code, signal);
    // `close` may come late: if the worker has started another program, that program may keep the output open.
    clock.setTimeout(finish, OUTPUT_GRACE_MS);
  });
  child.on('close', finish);

  function send(line: object): void {
    child.stdin?.write(`${JSON.stringify(line)}\n`);
  }

  return {
    ready: ready.promise,
    ended: ended.promise,
    call(method, params = {}) {
      const id = hash('sha256', `${method}:${randomUUID()}`).slice(0, 16);
      const handleTimeout = () =>
        takePendingCall(id)?.reject(
          new DocumentWorkerError('DOCUMENT_TOOL_TIMEOUT', `worker call timeout: ${method}`),
        );
      const timer = clock.setTimeout(handleTimeout, requestTimeoutMs);
      const answer = Promise.withResolvers<Answer>();
      pendingCalls.set(id, { ...answer, timer });
      try {
        send({ id, method, params });
      } catch (error) {
        takePendingCall(id)?.reject(createUnavailableError(`worker write failed: ${errorText(error)}`));
      }
      return answer.promise;
    },
    cancel: (requestId) => send({ id: `cancel-${randomUUID()}`, method: 'cancel', params: { requestId } }),
    requestShutdown() {
      try {
        send({ id: `shutdown-${randomUUID()}`, method: 'shutdown', params: {} });
        child.stdin?.end();
      } catch {
        // The manager kills the process if it doesn't exit in time.
      }
    },
    kill() {
      try {
        child.kill('SIGKILL');
      } catch {
        // The process may have exited already.
      }
    },
  };
}

/** Unlike `isRecord`, this is true for arrays, too. */
const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;

function toWorkerError(error: unknown): DocumentWorkerError {
  const { code, message } = isObject(error) ? error : {};
  return new DocumentWorkerError(
    typeof code === 'string' ? code : 'worker-error',
    typeof message === 'string' ? message : 'worker error',
  );
}
