// One running document worker: JSON, a line each way for every call, matched by the call's id. Lines carry whole
// documents, so their length has no limit. When to start and stop one is the manager's business.
import { hash, randomUUID } from 'node:crypto';
import type { Readable, Writable } from 'node:stream';
import { isRecord, parseJson, textOrEmpty } from '../../../src/services/dsh/text.ts';
import type { Clock, TimerHandle } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import { createLineSplitter } from '../sidecarProcess.ts';

/** Asks the worker for one thing. Fails with a `DocumentWorkerError`. */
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

/** Whatever class the error has: a caller may bring a manager of its own. Empty where there is no code. */
export const workerErrorCode = (error: unknown): string => (isObject(error) ? textOrEmpty(error.code) : '');

/** The error's code where a call found no worker, or lost it; null for any other failure. */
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
  /** Settles when the worker says that it is ready, or can't. */
  readonly ready: Promise<{ readonly protocol: unknown }>;
  /** Settles once the process is gone and its last answers have been heard. */
  readonly ended: Promise<void>;
  readonly call: DocumentWorkerCall;
  cancel(requestId: string): void;
  /** Asks the worker to end, and hears no more of it than its last answers. */
  requestShutdown(): void;
  kill(): void;
}

interface WorkerProcessOptions {
  readonly clock: Clock;
  readonly requestTimeoutMs: number;
  /** Told of each answer to a call, be it a refusal. */
  onAnswer(): void;
  /** Told at once, while the last answers may still be on their way. */
  onExit(code: number | null, signal: string | null): void;
}

/** How long the last answers of a process that has ended may take to arrive. */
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
    // Nobody waits any more for what comes too late, and nobody ever did for the answer to a "cancel".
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
  // Nobody reads what it complains of: it may quote the documents.
  child.stderr?.resume();
  // A worker that has ended takes no more lines; its calls fail by its end.
  child.stdin?.on('error', () => {});
  child.on('error', (error) => ready.reject(createUnavailableError(`worker spawn failed: ${error.message}`)));
  child.on('exit', (code, signal) => {
    ready.reject(createUnavailableError('worker exited during startup'));
    onExit(code, signal);
    // Another program that the worker started may hold its output open.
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
        // It is ended by force then.
      }
    },
    kill() {
      try {
        child.kill('SIGKILL');
      } catch {
        // It has ended by itself.
      }
    },
  };
}

/** A list counts as one. */
const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;

function toWorkerError(error: unknown): DocumentWorkerError {
  const { code, message } = isObject(error) ? error : {};
  return new DocumentWorkerError(
    typeof code === 'string' ? code : 'worker-error',
    typeof message === 'string' ? message : 'worker error',
  );
}
