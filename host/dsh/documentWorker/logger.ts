// The log of everything that works on the user's documents. Its lines lose more than other log lines do: every
// path, relative ones included, every long run of Chinese text, and all but the head of a long message.
import { createHash } from 'node:crypto';
import { cutText } from '../../../src/services/dsh/text.ts';
import type { BoundedLogger } from '../boundedLog.ts';

export const DETAIL_MAX_LENGTH = 240;
export const DETAIL_HEAD_LIMIT = 32;

const REDACTED = '[redacted]';
const IDEOGRAPH = '\\u3400-\\u9fff';
/** Ideographs, their punctuation, and the half-width and full-width forms. */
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
/** Begins only where a name begins, so that a long run without a slash is read once. */
const SLASH_PATH = new RegExp(
  `(?<![${PATH_CHARACTERS}])(?:[${PATH_CHARACTERS}]+/)+[${PATH_CHARACTERS}]*`,
  'g',
);
const WIDE_CHARACTER = new RegExp(`[${WIDE_CHARACTERS}]`);
const TRAILING_PUNCTUATION = /["'`()[\]{}<>,;: \t]+$/;

/** Removes credentials, document text and paths from a message, and cuts it to its head where it stays long. */
export function sanitizeLogText(message: string): string;
export function sanitizeLogText(message: unknown): string | null | undefined;
export function sanitizeLogText(message: unknown): string | null | undefined {
  if (message === undefined || message === null) return message;
  const raw = String(message);
  let text = raw;
  for (const [pattern, placeholder] of REDACTION_RULES) text = text.replace(pattern, placeholder);
  text = maskPaths(text);
  // A cut can leave the beginning of a path behind that was none before.
  return maskPaths(text.length > DETAIL_MAX_LENGTH ? truncateToDigest(text, raw) : text);
}

function maskPaths(text: string): string {
  return text.replace(DRIVE_PATH, '[path]').replace(SLASH_PATH, '[path]');
}

/** The head of the sanitized text, with length and fingerprint of the raw one: equal messages stay recognisable. */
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

/** What only writes lines will do, too: such a logger keeps none. */
export type LogDelegate = Pick<BoundedLogger, 'info' | 'warn' | 'error'> & Partial<BoundedLogger>;

/** A logger that names the scope in each line and sanitizes it before the delegate does so once more. */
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
