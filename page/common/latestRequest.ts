// If the user asks for several things of the same kind, such as two files, only the last request counts.
const latestRequests = new Map<string, object>();

/**
 * Call this when the user asks for something. The returned function tells whether this is still his latest request of
 * its kind. If it returns false, drop the request.
 */
export function markLatestRequest(
  kind: 'file' | 'save' | 'workspace' | `sharing of ${string}`,
): () => boolean {
  const request = {};
  latestRequests.set(kind, request);
  return () => latestRequests.get(kind) === request;
}
