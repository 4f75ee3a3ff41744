// UTF-8 and base64url for durable markers. Every version of the application must read markers in the same way. The
// built-in codecs don't guarantee this for padding, extra bits and malformed bytes.
import { utf8Size } from './simpleValues.ts';

const BASE64URL_ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_';
const VALUE_BY_CHARACTER: ReadonlyMap<string, number> = new Map(
  [...BASE64URL_ALPHABET].map((character, value) => [character, value]),
);

export function utf8Encode(text: string): Uint8Array {
  const bytes = new Uint8Array(utf8Size(text));
  let end = 0;
  for (const character of text) {
    const codePoint = character.codePointAt(0) as number;
    const continuationByte = (shift: number) => 0x80 | ((codePoint >> shift) & 0x3f);
    if (codePoint < 0x80) {
      bytes[end++] = codePoint;
    } else if (codePoint < 0x800) {
      bytes[end++] = 0xc0 | (codePoint >> 6);
      bytes[end++] = continuationByte(0);
    } else if (codePoint < 0x10000) {
      bytes[end++] = 0xe0 | (codePoint >> 12);
      bytes[end++] = continuationByte(6);
      bytes[end++] = continuationByte(0);
    } else {
      bytes[end++] = 0xf0 | (codePoint >> 18);
      bytes[end++] = continuationByte(12);
      bytes[end++] = continuationByte(6);
      bytes[end++] = continuationByte(0);
    }
  }
  return bytes;
}

/** Returns the number of bytes of a character that begins with this byte, or 0 if no character begins with it. */
function sequenceLength(lead: number): number {
  if (lead < 0x80) return 1;
  if (lead < 0xc2 || lead > 0xf4) return 0;
  if (lead < 0xe0) return 2;
  return lead < 0xf0 ? 3 : 4;
}

/**
 * Converts UTF-8 to a string. Doesn't throw: an invalid first byte of a character becomes U+FFFD. The other bytes of a
 * character aren't checked.
 */
export function utf8Decode(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; ) {
    const lead = bytes[at] as number;
    const length = sequenceLength(lead);
    if (length === 0 || at + length > bytes.length) {
      text += '\ufffd';
      at += 1;
      continue;
    }
    let codePoint = length === 1 ? lead : lead & (0x7f >> length);
    for (let next = at + 1; next < at + length; next += 1) {
      codePoint = (codePoint << 6) | ((bytes[next] as number) & 0x3f);
    }
    const isCharacter = codePoint <= 0x10ffff && (codePoint & 0x1ff800) !== 0xd800;
    text += isCharacter ? String.fromCodePoint(codePoint) : '\ufffd';
    at += length;
  }
  return text;
}

/** Encodes without padding ("="). */
export function base64UrlEncode(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; at += 3) {
    const byteCount = Math.min(3, bytes.length - at);
    const group = ((bytes[at] as number) << 16) | ((bytes[at + 1] ?? 0) << 8) | (bytes[at + 2] ?? 0);
    for (let character = 0; character <= byteCount; character += 1) {
      text += BASE64URL_ALPHABET[(group >> (18 - 6 * character)) & 0x3f];
    }
  }
  return text;
}

/** Returns null if the text is empty, contains an invalid character, or ends with extra bits that aren't zero. */
export function base64UrlDecode(text: string): Uint8Array | null {
  if (text === '') return null;
  const bytes = new Uint8Array(Math.floor((text.length * 6) / 8));
  let end = 0;
  let bits = 0;
  let bitCount = 0;
  for (const character of text) {
    const sixBits = VALUE_BY_CHARACTER.get(character);
    if (sixBits === undefined) return null;
    bits = (bits << 6) | sixBits;
    bitCount += 6;
    if (bitCount >= 8) {
      bitCount -= 8;
      bytes[end++] = bits >> bitCount;
      bits &= (1 << bitCount) - 1;
    }
  }
  return bits === 0 ? bytes : null;
}
