// Some values can't travel between host and page as they are: something else stands in their place on the way. Both ends use
// these functions: the page gets their text, and so they use nothing from outside.

/** Asks for each value what shall stand there, and goes into those that stay. */
export function replaceIn(value: unknown, replace: (value: unknown) => unknown): unknown {
  const other = replace(value);
  if (other !== value) return other;
  if (Array.isArray(value)) return value.map((member) => replaceIn(member, replace));
  if (Object.prototype.toString.call(value) !== '[object Object]') return value;
  return Object.fromEntries(
    Object.entries(value as object).map(([key, member]) => [key, replaceIn(member, replace)]),
  );
}

/** The bytes that a value holds travel beside it. */
export interface Packed {
  value: unknown;
  bytes: Uint8Array[];
}

/** Copies it, like the real shell: what can't be copied fails here, and later changes don't travel. */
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
