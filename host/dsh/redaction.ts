// Masks secrets in texts before they are logged: all registered secrets, and values after labels such as `token=`,
// `cookie:` or `secret:`.
import { toText } from '#shared/simpleValues.ts';

export const REDACTED_PLACEHOLDER = '<redacted>';
export const MAX_REGISTERED_SECRETS = 256;
const MIN_SECRET_LENGTH = 8;

export interface Redactor {
  /** From now on, `redact` masks this value. Ignores short values, and any new value if too many are registered. */
  register(secret: unknown): void;
  clear(): void;
  redact(text: unknown): string;
  readonly size: number;
}

/** In each match, the first group stays and the rest is masked. */
const FALLBACK_PATTERNS: readonly RegExp[] = [
  /([?&]token=)[^\s&"']+/gi,
  /((?:^|\s)token=)[^\s&"']+/gi,
  // The lookbehind and the lookahead check that a whole name starts here and that a value follows. Without these
  // checks, a long text that repeats "dsh-auth-" would take quadratic time.
  /((?<![\w-])(?=[\w-]+=[^\s;])[\w-]*?dsh-auth-[\w-]+=)[^\s;]+/gi,
  /((?:^|\s)cookie=dsh-auth-)[^\s;]+/gi,
  /((?:^|[^\w-])cookie:[^\S\n]*)\S+/gi,
  /(set-cookie:[^\S\n]*)\S+/gi,
  /^([^\S\r\n\u2028\u2029]*secret:[^\S\r\n\u2028\u2029]*)\S+$/gm,
  /((?:^|\s)secret=)[^\s&"']+/gi,
  // Masks everything up to the first white space outside quotes. Quoted strings are matched as a whole: otherwise, the
  // second half of a string with a space would stay readable. A list with white space after its opening bracket isn't
  // matched: the log sanitizer masks each of its entries.
  /(["']secret["']\s*:\s*(?!\[\s))(?:"[^"\\\n]*(?:\\.[^"\\\n]*)*"?|'[^'\\\n]*(?:\\.[^'\\\n]*)*'?|[^\s"']+)+/gi,
];

export function createRedactor(): Redactor {
  const secrets = new Set<string>();
  return {
    register(secret) {
      const value = toText(secret).trim();
      if (value.length >= MIN_SECRET_LENGTH && secrets.size < MAX_REGISTERED_SECRETS) secrets.add(value);
    },
    clear: () => secrets.clear(),
    redact(text) {
      // Mask the longest secrets first. If a shorter secret inside a longer one were masked first, the rest of the
      // longer one would stay readable.
      const longestFirst = [...secrets].sort((one, other) => other.length - one.length);
      const masked = longestFirst.reduce(
        (current, secret) => current.replaceAll(secret, REDACTED_PLACEHOLDER),
        toText(text),
      );
      return FALLBACK_PATTERNS.reduce(
        (current, pattern) => current.replace(pattern, `$1${REDACTED_PLACEHOLDER}`),
        masked,
      );
    },
    get size() {
      return secrets.size;
    },
  };
}

/** Masks the launch token in the line with which the engine reports its address. Other texts stay unchanged. */
export function redactReadinessLine(line: unknown): string {
  return toText(line).replace(/^(dsh web: https?:\/\/[^\s/?]+\/\?token=).*$/, `$1${REDACTED_PLACEHOLDER}`);
}
