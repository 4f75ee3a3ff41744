// Keeps model credentials out of log texts, also those that the host never held: known by how they begin, or by
// the name that stands in front of them.
import { REDACTED_PLACEHOLDER, type Redactor } from '../redaction.ts';
import { GATEWAY_TOKEN_ENV } from '../runtimeConfig.ts';
import { GATEWAY_TOKEN_STEM } from './contract.ts';

export type GatewayRedactor = Redactor;

const KEY_CHARACTER = '[\\w.~+/=-]';

/** "{4}" and "*" stand apart because "{4,}" overflows the stack on a run of some million letters. */
const TOKEN_PATTERNS: readonly RegExp[] = [
  new RegExp(`\\b${GATEWAY_TOKEN_STEM}${KEY_CHARACTER}{4}${KEY_CHARACTER}*`, 'g'),
  new RegExp(`\\bsk-${KEY_CHARACTER}{8}${KEY_CHARACTER}*`, 'g'),
];

/** Each keeps what its first group matches. */
const NAMED_TOKEN_PATTERNS: readonly RegExp[] = [
  new RegExp(`((?:^|\\s)${GATEWAY_TOKEN_ENV}=)[^\\s&'"]+`, 'gi'),
  /((?<![\w-])authorization:[ \t]*bearer\s+)\S+/gi,
];

export function createGatewayRedactor(base: Redactor): GatewayRedactor {
  return {
    register: base.register,
    clear: base.clear,
    redact(text) {
      const withoutTokens = TOKEN_PATTERNS.reduce(
        (current, pattern) => current.replace(pattern, REDACTED_PLACEHOLDER),
        base.redact(text),
      );
      return NAMED_TOKEN_PATTERNS.reduce(
        (current, pattern) => current.replace(pattern, `$1${REDACTED_PLACEHOLDER}`),
        withoutTokens,
      );
    },
    get size() {
      return base.size;
    },
  };
}
