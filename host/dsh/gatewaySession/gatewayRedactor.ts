// Masks model credentials in log texts. Finds credentials that the host has registered, and others by their prefix or
// by the name in front of them.
import { REDACTED_PLACEHOLDER, type Redactor } from '../redaction.ts';
import { GATEWAY_TOKEN_ENV } from '../runtimeConfig.ts';
import { GATEWAY_TOKEN_STEM } from './contract.ts';

export type GatewayRedactor = Redactor;

const TOKEN_CHARACTER = '[\\w.~+/=-]';

/** `X{4}X*` is used instead of `X{4,}`, which overflows the stack if the text contains millions of letters in a row. */
const TOKEN_PATTERNS: readonly RegExp[] = [
  new RegExp(`\\b${GATEWAY_TOKEN_STEM}${TOKEN_CHARACTER}{4}${TOKEN_CHARACTER}*`, 'g'),
  new RegExp(`\\bsk-${TOKEN_CHARACTER}{8}${TOKEN_CHARACTER}*`, 'g'),
];

/** The first group matches the name, which isn't masked. */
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
