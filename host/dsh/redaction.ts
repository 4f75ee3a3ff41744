// Masks secrets in a component's texts before they are logged: the exact values that it came to hold, and the
// written forms in which the engine and the credential files carry tokens, cookies and secrets.
import { toText } from '../../src/services/dsh/text.ts';

export const REDACTED_PLACEHOLDER = '<redacted>';
export const MAX_REGISTERED_SECRETS = 256;
const MIN_SECRET_LENGTH = 8;

export interface Redactor {
  /** Masks this value from now on. Short values are ignored, and so are new ones once the redactor is full. */
  register(secret: unknown): void;
  clear(): void;
  redact(text: unknown): string;
  readonly size: number;
}

/** Each keeps what its first group matches and masks the rest. */
const FALLBACK_PATTERNS: readonly RegExp[] = [
  /([?&]token=)[^\s&"']+/gi,
  /((?:^|\s)token=)[^\s&"']+/gi,
  // A cookie's name is searched only from its beginning, and only if a value follows: else a long name that
  // repeats the prefix would be searched again from each of them.
  /((?<![\w-])(?=[\w-]+=[^\s;])[\w-]*?dsh-auth-[\w-]+=)[^\s;]+/gi,
  /((?:^|\s)cookie=dsh-auth-)[^\s;]+/gi,
  /((?:^|[^\w-])cookie:[^\S\n]*)\S+/gi,
  /(set-cookie:[^\S\n]*)\S+/gi,
  /^([^\S\r\n\u2028\u2029]*secret:[^\S\r\n\u2028\u2029]*)\S+$/gm,
  /((?:^|\s)secret=)[^\s&"']+/gi,
  // Quoted texts on the way are taken whole, so that none is left open with its second half readable. A list with
  // blanks in it is left to the sanitizer, which masks each entry.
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
      // Longest first: a secret that holds another one must not be left in pieces.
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

/** Masks the launch token in the line with which the engine reports its address; other texts stay as they are. */
export function redactReadinessLine(line: unknown): string {
  return toText(line).replace(/^(dsh web: https?:\/\/[^\s/?]+\/\?token=).*$/, `$1${REDACTED_PLACEHOLDER}`);
}
