// What can't travel between host and page as it is has something in its place on the way. Both ends use these functions: the
// page gets their text, and so they use nothing from outside.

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

/** Bytes travel beside the value that holds them, so they are added to the list. */
export function takeOutBytes(value: unknown, bytes: Uint8Array[]): unknown {
  return replaceIn(value, (member) => {
    const isBuffer = member instanceof ArrayBuffer;
    if (!isBuffer && !(member instanceof Uint8Array)) return member;
    return { bytesAt: bytes.push(isBuffer ? new Uint8Array(member) : member) - 1, isBuffer };
  });
}

export function putInBytes(value: unknown, bytes: readonly Uint8Array[]): unknown {
  if (bytes.length === 0) return value;
  return replaceIn(value, (member) => {
    const { bytesAt, isBuffer } = Object(member);
    if (isBuffer === undefined) return member;
    return isBuffer ? bytes[bytesAt]!.slice().buffer : bytes[bytesAt];
  });
}
