// Bytes travel beside the values that hold them, in which their numbers take their places. Both ends use these functions:
// the page gets their text, and so they use nothing from outside.

/** Gives the value without its bytes, and adds these to the list. */
export function takeOutBytes(value: unknown, bytes: Uint8Array[]): unknown {
  const isBuffer = value instanceof ArrayBuffer;
  if (isBuffer || value instanceof Uint8Array)
    return { bytesAt: bytes.push(isBuffer ? new Uint8Array(value) : value) - 1, isBuffer };
  if (Array.isArray(value)) return value.map((member) => takeOutBytes(member, bytes));
  if (Object.prototype.toString.call(value) !== '[object Object]') return value;
  return Object.fromEntries(
    Object.entries(value as object).map(([key, member]) => [key, takeOutBytes(member, bytes)]),
  );
}

export function putInBytes(value: unknown, bytes: readonly Uint8Array[]): unknown {
  if (bytes.length === 0) return value;
  if (Array.isArray(value)) return value.map((member) => putInBytes(member, bytes));
  if (Object.prototype.toString.call(value) !== '[object Object]') return value;
  const { bytesAt, isBuffer } = value as { readonly bytesAt?: number; readonly isBuffer?: boolean };
  if (bytesAt !== undefined && isBuffer !== undefined)
    return isBuffer ? bytes[bytesAt]!.slice().buffer : bytes[bytesAt];
  return Object.fromEntries(
    Object.entries(value as object).map(([key, member]) => [key, putInBytes(member, bytes)]),
  );
}
