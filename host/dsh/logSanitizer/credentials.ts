// Masks credentials in log texts. Some are recognized by their own form, such as `sk-…`, others by the name before
// them, such as `password=…`.
import { REDACTED_PLACEHOLDER as REDACTED } from '../redaction.ts';
import { PRECEDING_CHARACTERS } from './boundaries.ts';

/**
 * Matches a JSON Web Token, and also a word that only begins like one: the part from the first dot on is optional. Such
 * a word stays unchanged, but the search continues after it. Searching the word again from each "eyJ" would take
 * quadratic time. `{4}` and `*` are separate because `{4,}` overflows the stack if the word has millions of letters.
 */
const JSON_WEB_TOKEN = /\beyJ[\w-]{4}[\w-]*(\.[\w-]{4}[\w-]*\.[\w-]*)?/g;

export function maskJsonWebTokens(text: string): string {
  return text.replace(JSON_WEB_TOKEN, (run, rest) => (rest === undefined ? run : REDACTED));
}

export function maskBearerCredentials(text: string): string {
  return text.replace(/\bbearer\s+[\w.+/=:-]+/gi, `Bearer ${REDACTED}`);
}

export function maskApiKeys(text: string): string {
  return text.replace(/\bsk-[\w.-]{3,}/g, REDACTED);
}

const HEADER_NAMES = 'authorization|vokt-auth|x-vokt-token|cookie|set-cookie';
const CREDENTIAL_HEADER = new RegExp(`(^|[${PRECEDING_CHARACTERS}])(${HEADER_NAMES})\\s*:\\s*[^\\n]+`, 'gi');

export function maskCredentialHeaders(text: string): string {
  return text.replace(CREDENTIAL_HEADER, `$1$2: ${REDACTED}`);
}

const PAIR_KEYS = [
  'authorization',
  'api[-_]?key',
  '(?:access|refresh|auth|vokt)[-_]?token',
  'vokt[-_]?auth',
  'token',
  'secret',
  'password',
  'passwd',
  'pwd',
  'credential',
].join('|');

/** A quotation mark. In JSON that is stored as a string inside other JSON, there are backslashes before the mark. */
const QUOTE = `\\\\*["']`;

/**
 * The name of a credential and the `:` or `=` after it. A name that is only in `HEADER_NAMES` must be in quotes:
 * `maskCredentialHeaders` has already masked the headers without quotes.
 */
const PAIR_START = new RegExp(
  `((?:^|[${PRECEDING_CHARACTERS}?&])(?:(?:${PAIR_KEYS})(?:${QUOTE})?|(?:${HEADER_NAMES})${QUOTE}))\\s*([:=])\\s*`,
  'gi',
);
/** White space. In JSON inside JSON, a line break is written as a backslash and an "n". */
const SPACE = `(?:\\s|\\\\+[nrt])*`;
const MEMBER_NAME = `(?:${QUOTE}[^"'\\\\\n]*${QUOTE}|[\\w-]+)${SPACE}:`;
/**
 * What may come between two values in a list or an object: a bracket, a comma, or the name of the next value. Group 1
 * is a closing bracket, group 2 an opening one.
 */
const BETWEEN_VALUES = new RegExp(`${SPACE}(?:([\\]}])|(?:([[{])|,|${MEMBER_NAME})${SPACE})`, 'y');
const OPENING_QUOTE = /(\\*)(["'])/y;
const CLOSING_QUOTE = new RegExp(QUOTE, 'y');
const BARE_VALUE = /[^\s"',;&<)]+/y;
const BARE_VALUE_IN_BRACKETS = /[^\s"',;&)\]}]+/y;

export function maskCredentialPairs(text: string): string {
  let output = '';
  let copiedUpTo = 0;
  PAIR_START.lastIndex = 0;
  for (let pair = PAIR_START.exec(text); pair !== null; pair = PAIR_START.exec(text)) {
    const start = PAIR_START.lastIndex;
    const { masked, end } = maskValue(text, start);
    PAIR_START.lastIndex = end;
    if (masked === text.slice(start, end)) continue;
    output += text.slice(copiedUpTo, pair.index) + pair[1] + pair[2] + masked;
    copiedUpTo = end;
  }
  return output + text.slice(copiedUpTo);
}

interface MaskedValue {
  readonly masked: string;
  readonly end: number;
}

/** Masks the value that begins at `start`. If it is a list or an object, masks every value in it. */
function maskValue(text: string, start: number): MaskedValue {
  if (text[start] !== '[' && text[start] !== '{') return maskSingleValue(text, start, BARE_VALUE);
  let masked = '';
  let end = start;
  let depth = 0;
  do {
    const between = matchAt(BETWEEN_VALUES, text, end);
    if (between?.[1]) depth -= 1;
    if (between?.[2]) depth += 1;
    const part = between
      ? { masked: between[0], end: end + between[0].length }
      : maskSingleValue(text, end, BARE_VALUE_IN_BRACKETS);
    // The text ends here, or isn't a valid list or object.
    if (part.end === end) break;
    masked += part.masked;
    end = part.end;
  } while (depth > 0);
  return { masked, end };
}

function maskSingleValue(text: string, start: number, bareValue: RegExp): MaskedValue {
  const opening = matchAt(OPENING_QUOTE, text, start);
  if (opening === null) {
    const bare = matchAt(bareValue, text, start);
    return bare ? { masked: REDACTED, end: start + bare[0].length } : { masked: '', end: start };
  }
  const [quote, escapes, mark] = opening;
  const valueStart = start + quote.length;
  const end = findQuotedEnd(text, valueStart, mark, escapes.length);
  const closing = matchAt(CLOSING_QUOTE, text, end)?.[0] ?? '';
  return { masked: quote + (end > valueStart ? REDACTED : '') + closing, end: end + closing.length };
}

function matchAt(pattern: RegExp, text: string, index: number): RegExpExecArray | null {
  pattern.lastIndex = index;
  return pattern.exec(text);
}

/**
 * Returns where the closing quote of a value begins, or the end of the line if there is no closing quote. `escapes` is
 * the number of backslashes before the opening quote: 0 in JSON, 1 in JSON inside JSON, 3 one level deeper. A quotation
 * mark that belongs to the value has more backslashes before it: the number of complete groups of `escapes + 1`
 * backslashes is odd.
 */
function findQuotedEnd(text: string, from: number, mark: string, escapes: number): number {
  let backslashes = 0;
  for (let index = from; index < text.length; index += 1) {
    const character = text[index];
    if (character === '\n') return index;
    if (character === '\\') {
      backslashes += 1;
      continue;
    }
    if (character === mark && Math.floor(backslashes / (escapes + 1)) % 2 === 0) {
      return index - Math.min(backslashes, escapes);
    }
    backslashes = 0;
  }
  return text.length;
}

/**
 * The user name and password in a URL. They end at the last "@" before the path, because passwords may contain an "@".
 */
const URL_USER_INFO = /(?<=[a-z][a-z0-9+.-]*?):\/\/[^\s/@]+@(?:[^\s/?#@]*@)*/gi;

export function maskUrlUserInfo(text: string): string {
  return text.replace(URL_USER_INFO, `://${REDACTED}@`);
}
