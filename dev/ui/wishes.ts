// If the user asks for several things of the same kind, such as two files, only the last request counts.
const latestRequests = new Map<string, object>();

/**
 * Call this when the user asks for something. The returned function returns false once he has asked for another thing
 * of the same kind: then drop the first request.
 */
export function startRequest(thing: 'file' | 'save' | 'workspace' | `sharing of ${string}`): () => boolean {
  const request = {};
  latestRequests.set(thing, request);
  return () => latestRequests.get(thing) === request;
}
