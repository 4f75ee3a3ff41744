// The logger for code that works on the user's documents. It removes more than other loggers do: paths, even relative
// ones, longer pieces of Chinese text, and most of a long message.
import { createHash } from 'node:crypto';
import { cutText } from '#shared/simpleValues.ts';
import type { BoundedLogger } from '../boundedLog.ts';

export const DETAIL_MAX_LENGTH = 240;
export const DETAIL_HEAD_LIMIT = 32;

const REDACTED = '[redacted]';
const IDEOGRAPH = '\\u3400-\\u9fff';
/** Chinese characters and punctuation, and half-width and full-width forms. */
const WIDE_CHARACTERS = `${IDEOGRAPH}\\u3000-\\u303f\\uff00-\\uffef`;
const PATH_CHARACTERS = 'A-Za-z0-9_.\\-\\u4e00-\\u9fff';

const CREDENTIAL_KEYS = 'token|secret|password|passwd|credential|api[_-]?key|authorization';
const REDACTION_RULES: readonly (readonly [RegExp, string])[] = [
  [/\bbearer\s+[A-Za-z0-9._+/=-]+/gi, REDACTED],
  [/\bsk-[A-Za-z0-9._-]{3,}/g, REDACTED],
  [new RegExp(`\\b(?:${CREDENTIAL_KEYS})\\s*[=:]\\s*[^\\s,;'“”，；）)]+`, 'gi'), REDACTED],
  [new RegExp(`[${IDEOGRAPH}][${WIDE_CHARACTERS}]{11,}`, 'g'), REDACTED],
];
const DRIVE_PATH = new RegExp(`\\b[A-Za-z]:[\\\\/][${PATH_CHARACTERS}\\\\/]*`, 'g');
/**
 * Matches paths with slashes. A match can begin only at the beginning of a name: otherwise, a long text without a slash
 * would take quadratic time.
 */
const SLASH_PATH = new RegExp(
  `(?<![${PATH_CHARACTERS}])(?:[${PATH_CHARACTERS}]+/)+[${PATH_CHARACTERS}]*`,
  'g',
);
const WIDE_CHARACTER = new RegExp(`[${WIDE_CHARACTERS}]`);
const TRAILING_PUNCTUATION = /["'`()[\]{}<>,;: \t]+$/;

/**
 * Removes credentials, longer pieces of Chinese text and paths from a message. If the message is still too long, at
 * most its beginning is kept.
 */
export function sanitizeLogText(message: string): string;
export function sanitizeLogText(message: unknown): string | null | undefined;
export function sanitizeLogText(message: unknown): string | null | undefined {
  if (message === undefined || message === null) return message;
  const raw = String(message);
  let text = raw;
  for (const [pattern, placeholder] of REDACTION_RULES) text = text.replace(pattern, placeholder);
  text = maskPaths(text);
  // As a precaution, paths are masked once more after the message has been cut.
  return maskPaths(text.length > DETAIL_MAX_LENGTH ? truncateToDigest(text, raw) : text);
}

function maskPaths(text: string): string {
  return text.replace(DRIVE_PATH, '[path]').replace(SLASH_PATH, '[path]');
}

/**
 * Returns the beginning of the sanitized text, with the length and the hash of the raw message. Equal messages have
 * equal hashes.
 */
function truncateToDigest(text: string, raw: string): string {
  const fingerprint = createHash('sha256').update(raw).digest('hex').slice(0, 12);
  const marker = `[已截断 全长=${raw.length} 指纹=${fingerprint}]`;
  const head = truncationHead(text);
  return head === '' ? marker : `${head}…${marker}`;
}

function truncationHead(text: string): string {
  const head = cutText(text, DETAIL_HEAD_LIMIT);
  const wideStart = head.search(WIDE_CHARACTER);
  return (wideStart === -1 ? head : head.slice(0, wideStart)).replace(TRAILING_PUNCTUATION, '');
}

const NO_ENTRIES: [] = [];
export const noopLogger: BoundedLogger = {
  info() {},
  warn() {},
  error() {},
  snapshot: () => NO_ENTRIES,
  size: 0,
};

/** The logger that writes the lines. It needn't store them: `snapshot` and `size` are optional. */
export type LogDelegate = Pick<BoundedLogger, 'info' | 'warn' | 'error'> & Partial<BoundedLogger>;

/** Returns a logger that sanitizes each message, puts the scope before it and passes it to `delegate`. */
export function documentToolsLogger(delegate: LogDelegate | null | undefined, scope = ''): BoundedLogger {
  if (!delegate) return noopLogger;
  const prefix = scope === '' ? 'document-tools: ' : `document-tools/${scope}: `;
  const formatLine = (message: unknown) => prefix + (sanitizeLogText(message) ?? '');
  return {
    info: (message) => delegate.info(formatLine(message)),
    warn: (message) => delegate.warn(formatLine(message)),
    error: (message) => delegate.error(formatLine(message)),
    snapshot: () => delegate.snapshot?.() ?? NO_ENTRIES,
    get size() {
      return delegate.size ?? 0;
    },
  };
}
