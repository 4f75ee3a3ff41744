// Checks records against a shape, which lists all keys that a record may have, with a rule for each value.
import { isBlank, isRecord, isTextUpTo } from './simpleValues.ts';

/** Returns true if the value of a key is valid. If the record doesn't have the key, the rule gets undefined. */
export type ValueRule = (value: unknown) => boolean;
export type TextRule = (value: unknown) => value is string;
export type RecordShape = Readonly<Record<string, ValueRule>>;
/** A shape with exactly the keys of the type. */
export type ShapeOf<Checked> = Readonly<Record<keyof Checked, ValueRule>>;
/** A record that should have the type, but hasn't been checked yet. */
export type Unchecked<Claimed> = { readonly [Key in keyof Claimed]?: unknown };

/** True if the value is a record that follows all rules of the shape and has no unknown keys. */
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

export function textUpTo(maxLength: number): TextRule {
  return (value): value is string => isTextUpTo(value, maxLength);
}

/** Accepts strings of 1 to `maxLength` UTF-16 code units, even if they contain only spaces. */
export function filledTextUpTo(maxLength: number): TextRule {
  return (value): value is string => isTextUpTo(value, maxLength) && value !== '';
}

export function nonBlankTextUpTo(maxLength: number): TextRule {
  return (value): value is string => isTextUpTo(value, maxLength) && !isBlank(value);
}

export function textMatching(pattern: RegExp): TextRule {
  return (value): value is string => isText(value) && pattern.test(value);
}
