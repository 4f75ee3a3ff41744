// The sanitizer's steps for credentials: tokens that are known by their form, and values that are known by the
// name in front of them.
import { REDACTED_PLACEHOLDER as REDACTED } from '../redaction.ts';
import { BOUNDARY } from './boundaries.ts';

/**
 * Where the rest of a token is missing, the pattern still consumes the run that began like one: no other token
 * can begin in that run, and searching it again from each "eyJ" would take quadratic time. "{4}" and "*" stand
 * apart because "{4,}" overflows the engine's stack on a run of some million letters.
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
const CREDENTIAL_HEADER = new RegExp(`(^|[${BOUNDARY}])(${HEADER_NAMES})\\s*:\\s*[^\\n]+`, 'gi');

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

/** A quote mark as it stands in JSON, behind backslashes where the JSON is itself inside a JSON text. */
const QUOTE = `\\\\*["']`;

/** Up to where the value begins. Header names count only in quotes; else the whole line is a header. */
const PAIR_START = new RegExp(
  `((?:^|[${BOUNDARY}?&])(?:(?:${PAIR_KEYS})(?:${QUOTE})?|(?:${HEADER_NAMES})${QUOTE}))\\s*([:=])\\s*`,
  'gi',
);
/** In JSON inside JSON a line break stands as "\n". */
const SPACE = `(?:\\s|\\\\+[nrt])*`;
const MEMBER_NAME = `(?:${QUOTE}[^"'\\\\\n]*${QUOTE}|[\\w-]+)${SPACE}:`;
/** What stands between the values of a list or an object: its end, or a beginning, a comma or a name. */
const BETWEEN_VALUES = new RegExp(`${SPACE}(?:([\\]}])|(?:([[{])|,|${MEMBER_NAME})${SPACE})`, 'y');
const OPENING_QUOTE = /(\\*)(["'])/y;
const CLOSING_QUOTE = new RegExp(QUOTE, 'y');
const BARE_VALUE = /[^\s"',;&<)]+/y;
const BARE_VALUE_INSIDE = /[^\s"',;&)\]}]+/y;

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

/** The value that begins at `start`, masked; of a list or an object, every value in it. */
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
      : maskSingleValue(text, end, BARE_VALUE_INSIDE);
    // Cut off, or no list and no object after all.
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
 * Where the quote that closes a value begins, or else the line ends. `escapes` backslashes stand before the
 * opening quote: none in JSON, one in JSON inside JSON, three a level deeper. A mark that belongs to the value is
 * escaped once more, which shows as an odd number of whole groups of `escapes + 1` backslashes before it.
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

/** Up to the last "@" of the authority, since passwords are often written with a bare one. */
const URL_USER_INFO = /(?<=[a-z][a-z0-9+.-]*?):\/\/[^\s/@]+@(?:[^\s/?#@]*@)*/gi;

export function maskUrlUserInfo(text: string): string {
  return text.replace(URL_USER_INFO, `://${REDACTED}@`);
}
