// A logger that keeps its newest entries in memory and passes each entry to a sink, such as the console or a file.
// Secrets are removed first: by the component's redactor, if it has one, and then by the log sanitizer.
import { appendFileSync, statSync, writeFileSync } from 'node:fs';
import { sanitizeLogText } from './logSanitizer.ts';

export const DEFAULT_CAPACITY = 500;
const DEFAULT_TAG = 'dsh-sidecar';
const DEFAULT_MAX_FILE_BYTES = 2 * 1024 * 1024;

export type LogLevel = 'info' | 'warn' | 'error';

export interface LogEntry {
  /** Milliseconds since the epoch. */
  readonly timestamp: number;
  readonly level: LogLevel;
  readonly tag: string;
  readonly message: string;
}

export type LogSink = (entry: LogEntry) => void;

export interface BoundedLogger {
  info(message: unknown): void;
  warn(message: unknown): void;
  error(message: unknown): void;
  /** Returns the entries in memory, oldest first. */
  snapshot(): LogEntry[];
  readonly size: number;
}

export interface BoundedLoggerOptions {
  readonly capacity?: number;
  readonly tag?: string;
  readonly sink?: LogSink;
  redact?(message: unknown): unknown;
  readonly now?: () => number;
}

export function createBoundedLogger(options: BoundedLoggerOptions = {}): BoundedLogger {
  const { tag = DEFAULT_TAG, sink, redact = (message) => message, now = Date.now } = options;
  const capacity =
    typeof options.capacity === 'number' && options.capacity > 0 ? options.capacity : DEFAULT_CAPACITY;
  const entries: LogEntry[] = [];

  function log(level: LogLevel, message: unknown): void {
    const entry = { timestamp: now(), level, tag, message: sanitizeLogText(redact(message)) ?? '' };
    entries.push(entry);
    while (entries.length > capacity) entries.shift();
    if (sink) passToSink(sink, entry);
  }

  return {
    info: (message) => log('info', message),
    warn: (message) => log('warn', message),
    error: (message) => log('error', message),
    snapshot: () => [...entries],
    get size() {
      return entries.length;
    },
  };
}

/** Drops errors of the sink: they must not stop the work that is being logged. */
function passToSink(sink: LogSink, entry: LogEntry): void {
  try {
    sink(entry);
  } catch {}
}

function formatEntry(entry: LogEntry): string {
  return `[${entry.tag}] [${entry.level}] ${entry.message}`;
}

export function consoleSink(entry: LogEntry): void {
  if (entry.level === 'error') console.error(formatEntry(entry));
  else if (entry.level === 'warn') console.warn(formatEntry(entry));
  else console.log(formatEntry(entry));
}

export function composeSinks(sinks: readonly LogSink[]): LogSink {
  return (entry) => {
    for (const sink of sinks) passToSink(sink, entry);
  };
}

export interface LogFileSystem {
  appendText(filePath: string, text: string): void;
  writeText(filePath: string, text: string): void;
  sizeOf(filePath: string): number;
}

const realLogFileSystem: LogFileSystem = {
  appendText: (filePath, text) => appendFileSync(filePath, text),
  writeText: (filePath, text) => writeFileSync(filePath, text),
  sizeOf: (filePath) => statSync(filePath).size,
};

export interface FileSinkOptions {
  readonly filePath: string;
  /** Once the file is larger than this, the next line overwrites it. */
  readonly maxBytes?: number;
  readonly fs?: LogFileSystem;
}

/** Returns a sink that appends each entry to the file. An entry that can't be written is dropped without an error. */
export function createFileSink(options: FileSinkOptions): LogSink {
  const { filePath, maxBytes = DEFAULT_MAX_FILE_BYTES, fs = realLogFileSystem } = options;
  return (entry) => {
    const line = `${entry.timestamp} ${formatEntry(entry)}\n`;
    try {
      if (fs.sizeOf(filePath) > maxBytes) fs.writeText(filePath, line);
      else fs.appendText(filePath, line);
    } catch {
      try {
        fs.appendText(filePath, line);
      } catch {}
    }
  };
}
