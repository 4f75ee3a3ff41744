// Measures and predicates of texts and plain values that every contract shares. Lengths count UTF-16 code
// units, sizes count UTF-8 bytes, and white space is exactly what the language's `trim` removes.

const WHITE_SPACE = /\s/;

/** Any value as text: an absent one, and one that refuses to be written, as the empty text. */
export function toText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value === undefined || value === null) return '';
  try {
    return String(value);
  } catch {
    return '';
  }
}

/** The value where it is a text; anything else counts as empty. */
export function textOrEmpty(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** What a JSON text holds; undefined, which none can hold, for any other text. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** A text with at least one character, be it a blank. */
export function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/** True when nothing but white space is left of the text. */
export function isBlank(text: string): boolean {
  return text.trim() === '';
}

/** True when the text holds at least one white-space character. */
export function hasWhiteSpace(text: string): boolean {
  return WHITE_SPACE.test(text);
}

/** A text of 1 to `maxLength` code units without white space: the common form of ids. */
export function isIdentifier(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxLength && !hasWhiteSpace(value);
}

export function isTextUpTo(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength;
}

/** A whole number that a double holds exactly, at least `minimum`. */
export function isWholeNumber(value: unknown, minimum = Number.MIN_SAFE_INTEGER): value is number {
  return Number.isSafeInteger(value) && (value as number) >= minimum;
}

/** An object with members: neither null nor a list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** A list of `minimum` to `maximum` entries of one kind. Holes count as entries, which `every` would skip. */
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

/** Reads an own member only, so that "constructor" and "__proto__" are unknown keys of every table. */
export function ownValue<T>(table: Readonly<Record<string, T>>, key: unknown): T | undefined {
  return typeof key === 'string' && Object.hasOwn(table, key) ? table[key] : undefined;
}

/** True when every own key of the record is one of `keys`. */
export function hasOnlyKeys(record: object, keys: readonly string[]): boolean {
  return Object.keys(record).every((key) => keys.includes(key));
}

/** How many white-space characters a line begins with. */
export function indentOf(line: string): number {
  return line.length - line.trimStart().length;
}

/** Control characters and runs of white space become single blanks, none at either end. */
export function toOneLine(text: string): string {
  return text
    .replace(/[\x00-\x1f\x7f]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
}

/** The text without those of the given characters that stand at its end. */
export function withoutTrailing(text: string, characters: string): string {
  let end = text.length;
  while (end > 0 && characters.includes(text[end - 1])) end -= 1;
  return text.slice(0, end);
}

function isLeadingSurrogate(codeUnit: number): boolean {
  return codeUnit >= 0xd800 && codeUnit <= 0xdbff;
}

/** The first `maxLength` code units, one less where the cut would halve a character. */
export function cutText(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  return text.slice(0, isLeadingSurrogate(text.charCodeAt(maxLength - 1)) ? maxLength - 1 : maxLength);
}

/** The last `maxLength` code units, one less where the cut would halve a character. */
export function cutTextEnd(text: string, maxLength: number): string {
  const start = Math.max(text.length - maxLength, 0);
  return text.slice(start > 0 && isLeadingSurrogate(text.charCodeAt(start - 1)) ? start + 1 : start);
}

/** The first `maxCodePoints` characters, where one outside the basic plane counts once. */
export function cutCodePoints(text: string, maxCodePoints: number): string {
  if (text.length <= maxCodePoints) return text;
  let end = 0;
  for (let count = 0; count < maxCodePoints && end < text.length; count += 1)
    end += (text.codePointAt(end) as number) > 0xffff ? 2 : 1;
  return text.slice(0, end);
}

/** Bytes of one code point in UTF-8; a lone half counts as the U+FFFD that stands for it. */
export function utf8ByteLengthOfCodePoint(codePoint: number): number {
  if (codePoint < 0x80) return 1;
  if (codePoint < 0x800) return 2;
  return codePoint < 0x10000 ? 3 : 4;
}

/** Size of the text in UTF-8, lone halves counted as U+FFFD. */
export function utf8Size(text: string): number {
  return measureUtf8(text, Number.POSITIVE_INFINITY).size;
}

/** The longest beginning of the text that takes at most `maxBytes` in UTF-8 and ends between characters. */
export function cutUtf8(text: string, maxBytes: number): string {
  return text.slice(0, measureUtf8(text, maxBytes).length);
}

/** Length in code units and size in bytes of the longest beginning that takes at most `maxBytes` in UTF-8. */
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
