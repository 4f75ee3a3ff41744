// Measures and predicates of texts and plain values that every contract shares. Lengths count UTF-16 code
// units, sizes count UTF-8 bytes, and white space is exactly what the language's `trim` removes.

const WHITE_SPACE = /\s/;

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

/** Reads an own member only, so that "constructor" and "__proto__" are unknown keys of every table. */
export function ownValue<T>(table: Readonly<Record<string, T>>, key: unknown): T | undefined {
  return typeof key === 'string' && Object.hasOwn(table, key) ? table[key] : undefined;
}

/** True when every own key of the record is one of `keys`. */
export function hasOnlyKeys(record: object, keys: readonly string[]): boolean {
  return Object.keys(record).every((key) => keys.includes(key));
}

function isLeadingHalf(codeUnit: number): boolean {
  return codeUnit >= 0xd800 && codeUnit <= 0xdbff;
}

/** The first `maxLength` code units, one less where the cut would halve a character. */
export function cutText(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  return text.slice(0, isLeadingHalf(text.charCodeAt(maxLength - 1)) ? maxLength - 1 : maxLength);
}

/** Size of the text in UTF-8, lone halves counted as U+FFFD. */
export function utf8Size(text: string): number {
  let size = 0;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) size += 1;
    else if (unit < 0x800) size += 2;
    else if (isLeadingHalf(unit) && (text.charCodeAt(index + 1) & 0xfc00) === 0xdc00) {
      size += 4;
      index += 1;
    } else size += 3;
  }
  return size;
}

/** The longest beginning of the text that takes at most `maxBytes` in UTF-8 and ends between characters. */
export function cutUtf8(text: string, maxBytes: number): string {
  let size = 0;
  for (let index = 0; index < text.length; ) {
    const width = (text.codePointAt(index) as number) > 0xffff ? 2 : 1;
    size += utf8Size(text.slice(index, index + width));
    if (size > maxBytes) return text.slice(0, index);
    index += width;
  }
  return text;
}
