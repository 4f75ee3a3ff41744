// Replaces values that can't be sent between host and page as they are, such as binary data. The page gets the source
// code of these functions, so they must not use anything else from this file or from other files.

/**
 * Replaces the value with the result of `replace`. If `replace` leaves a list or object unchanged, replaces the values
 * inside it.
 */
export function replaceIn(value: unknown, replace: (value: unknown) => unknown): unknown {
  const replacement = replace(value);
  if (replacement !== value) return replacement;
  if (Array.isArray(value)) return value.map((member) => replaceIn(member, replace));
  if (Object.prototype.toString.call(value) !== '[object Object]') return value;
  return Object.fromEntries(
    Object.entries(value as object).map(([key, member]) => [key, replaceIn(member, replace)]),
  );
}

/** A value that can be sent. Binary data is taken out of the value and sent separately, in `bytes`. */
export interface Packed {
  value: unknown;
  bytes: Uint8Array[];
}

/** Prepares a copy of the value for sending. Like Electron, throws if something can't be copied, such as a function. */
export function pack(original: unknown): Packed {
  const bytes: Uint8Array[] = [];
  const value = replaceIn(structuredClone(original), (member) => {
    const isBuffer = member instanceof ArrayBuffer;
    if (!isBuffer && !(member instanceof Uint8Array)) return member;
    return { bytesAt: bytes.push(isBuffer ? new Uint8Array(member) : member) - 1, isBuffer };
  });
  return { value, bytes };
}

export function unpack({ value, bytes }: Packed): unknown {
  if (bytes.length === 0) return value;
  return replaceIn(value, (member) => {
    const { bytesAt, isBuffer } = Object(member);
    if (isBuffer === undefined) return member;
    return isBuffer ? bytes[bytesAt].slice().buffer : bytes[bytesAt];
  });
}
