// Checks, measures and cuts strings and other simple values. Lengths are in UTF-16 code units, sizes in UTF-8 bytes.
// White space is what `trim` removes.

const WHITE_SPACE = /\s/;

/** Converts any value to a string. Returns an empty string for null, undefined, and values whose conversion throws. */
export function toText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value === undefined || value === null) return '';
  try {
    return String(value);
  } catch {
    return '';
  }
}

export function textOrEmpty(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** Returns undefined if the text isn't valid JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** True for any string except the empty one. Spaces alone are enough. */
export function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

export function isBlank(text: string): boolean {
  return text.trim() === '';
}

export function hasWhiteSpace(text: string): boolean {
  return WHITE_SPACE.test(text);
}

/** True for a text of 1 to `maxLength` code units without white space. Most ids have this form. */
export function isIdentifier(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxLength && !hasWhiteSpace(value);
}

export function isTextUpTo(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength;
}

export function isWholeNumber(value: unknown, minimum = Number.MIN_SAFE_INTEGER): value is number {
  return Number.isSafeInteger(value) && (value as number) >= minimum;
}

/** True for objects, but not for null and arrays. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/**
 * True for an array of `minimum` to `maximum` valid entries. `findIndex` also checks missing entries, which `every`
 * would skip.
 */
export function isListOf<T>(
  value: unknown,
  isEntry: (entry: unknown) => entry is T,
  minimum = 0,
  maximum = Number.POSITIVE_INFINITY,
): value is T[] {
  return (
    Array.isArray(value) &&
    value.length >= minimum &&
    value.length <= maximum &&
    value.findIndex((entry) => !isEntry(entry)) === -1
  );
}

/**
 * Returns the value of a key, or undefined if the table doesn't have the key. Inherited keys such as "constructor"
 * don't count.
 */
export function ownValue<T>(table: Readonly<Record<string, T>>, key: unknown): T | undefined {
  return typeof key === 'string' && Object.hasOwn(table, key) ? table[key] : undefined;
}

export function hasOnlyKeys(record: object, keys: readonly string[]): boolean {
  return Object.keys(record).every((key) => keys.includes(key));
}

/** How many white-space characters a line begins with. */
export function indentOf(line: string): number {
  return line.length - line.trimStart().length;
}

/** Replaces control characters and white space with single spaces, and trims the text. */
export function toOneLine(text: string): string {
  return text
    .replace(/[\x00-\x1f\x7f]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
}

/** Removes all of the given characters from the end of the text. */
export function withoutTrailing(text: string, characters: string): string {
  let end = text.length;
  while (end > 0 && characters.includes(text[end - 1])) end -= 1;
  return text.slice(0, end);
}

function isLeadingSurrogate(codeUnit: number): boolean {
  return codeUnit >= 0xd800 && codeUnit <= 0xdbff;
}

/** Returns the first `maxLength` code units, or one less if the cut would split a surrogate pair. */
export function cutText(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  return text.slice(0, isLeadingSurrogate(text.charCodeAt(maxLength - 1)) ? maxLength - 1 : maxLength);
}

/** Returns the last `maxLength` code units, or one less if the cut would split a surrogate pair. */
export function keepTextEnd(text: string, maxLength: number): string {
  const start = Math.max(text.length - maxLength, 0);
  return text.slice(start > 0 && isLeadingSurrogate(text.charCodeAt(start - 1)) ? start + 1 : start);
}

/** Returns the first `maxCodePoints` characters. A surrogate pair, such as 😀, counts as one character. */
export function cutCodePoints(text: string, maxCodePoints: number): string {
  if (text.length <= maxCodePoints) return text;
  let end = 0;
  for (let count = 0; count < maxCodePoints && end < text.length; count += 1)
    end += (text.codePointAt(end) as number) > 0xffff ? 2 : 1;
  return text.slice(0, end);
}

/** Returns how many bytes the character has in UTF-8. A lone surrogate has 3, because it is replaced with U+FFFD. */
export function utf8ByteLengthOfCodePoint(codePoint: number): number {
  if (codePoint < 0x80) return 1;
  if (codePoint < 0x800) return 2;
  return codePoint < 0x10000 ? 3 : 4;
}

export function utf8Size(text: string): number {
  return measureUtf8(text, Number.POSITIVE_INFINITY).size;
}

/** Cuts the text to at most `maxBytes` bytes in UTF-8, without splitting a character. */
export function cutUtf8(text: string, maxBytes: number): string {
  return text.slice(0, measureUtf8(text, maxBytes).length);
}

/** Returns the length in code units and the size in bytes of the part that fits into `maxBytes` bytes of UTF-8. */
export function measureUtf8(text: string, maxBytes: number): { length: number; size: number } {
  let length = 0;
  let size = 0;
  while (length < text.length) {
    const codePoint = text.codePointAt(length) as number;
    const nextSize = size + utf8ByteLengthOfCodePoint(codePoint);
    if (nextSize > maxBytes) break;
    size = nextSize;
    length += codePoint > 0xffff ? 2 : 1;
  }
  return { length, size };
}
