// Closed records as data: a shape names every key that a record may have and the rule of its value.
import { isBlank, isRecord, isTextUpTo } from './text.ts';

/** Judges the value of one key; a missing key is judged as undefined. */
export type ValueRule = (value: unknown) => boolean;
export type TextRule = (value: unknown) => value is string;
export type RecordShape = Readonly<Record<string, ValueRule>>;
/** Names each key of that type, and no other. */
export type ShapeOf<Checked> = Readonly<Record<keyof Checked, ValueRule>>;
/** What claims to be of that type. */
export type Unchecked<Claimed> = { readonly [Key in keyof Claimed]?: unknown };

/** True for a record that keeps every rule of the shape and has no other key. */
export function hasShape(value: unknown, shape: RecordShape): value is Record<string, unknown> {
  return (
    isRecord(value) &&
    Object.keys(value).every((key) => Object.hasOwn(shape, key)) &&
    Object.entries(shape).every(([key, rule]) => rule(value[key]))
  );
}

export function optional(rule: ValueRule): ValueRule {
  return (value) => value === undefined || rule(value);
}

export function isText(value: unknown): value is string {
  return typeof value === 'string';
}

export function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean';
}

/** A text of 0 to `maxLength` code units. */
export function textUpTo(maxLength: number): TextRule {
  return (value): value is string => isTextUpTo(value, maxLength);
}

/** A text of 1 to `maxLength` code units, which may be blank. */
export function filledTextUpTo(maxLength: number): TextRule {
  return (value): value is string => isTextUpTo(value, maxLength) && value !== '';
}

/** A text of at most `maxLength` code units that says something. */
export function nonBlankTextUpTo(maxLength: number): TextRule {
  return (value): value is string => isTextUpTo(value, maxLength) && !isBlank(value);
}

export function textMatching(pattern: RegExp): TextRule {
  return (value): value is string => isText(value) && pattern.test(value);
}
