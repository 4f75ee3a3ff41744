// Of the user's wishes for one thing the last counts, however late the earlier ones are answered.
const latestRequests = new Map<string, object>();

/** To be called as he asks for it. Tells after each wait whether he has asked for nothing else in its place. */
export function startRequest(thing: 'file' | 'save' | 'workspace' | `sharing of ${string}`): () => boolean {
  const request = {};
  latestRequests.set(thing, request);
  return () => latestRequests.get(thing) === request;
}
