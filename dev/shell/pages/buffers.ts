// The road between page and shell carries typed arrays but no bare buffers, so those travel marked. Both ends use
// these functions: the page gets their text, and so they use nothing from outside.

export function markBuffers(value: unknown): unknown {
  if (value instanceof ArrayBuffer) return { arrayBuffer: new Uint8Array(value) };
  if (Array.isArray(value)) return value.map(markBuffers);
  if (Object.prototype.toString.call(value) !== '[object Object]') return value;
  return Object.fromEntries(
    Object.entries(value as object).map(([key, member]) => [key, markBuffers(member)]),
  );
}

export function restoreBuffers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(restoreBuffers);
  if (Object.prototype.toString.call(value) !== '[object Object]') return value;
  const members = Object.entries(value as object);
  const [name, bytes] = members[0] ?? [];
  if (members.length === 1 && name === 'arrayBuffer' && bytes instanceof Uint8Array)
    return bytes.slice().buffer;
  return Object.fromEntries(members.map(([key, member]) => [key, restoreBuffers(member)]));
}
