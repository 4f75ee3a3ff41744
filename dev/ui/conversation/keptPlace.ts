// Under which id the host keeps what belongs to a workspace's conversations. It is never that of a workspace in the cloud:
// with one of those, the host forgets all that is kept for it, what was never shared included.

/** The digits of the workspace's own id, marked as made from them. The host takes only the kind "files" there. */
export function cachePlaceOf(workspaceId: string) {
  const digits = workspaceId.replace(/^\w+_/, '');
  return {
    conversationWorkspaceId: digits.replace(/^(.{8})(.{4}).(.{3})(.{4})/, '$1-$2-5$3-$4-'),
    cacheKind: 'files',
  } as const;
}

/** For what was kept by kinds: documents of several kinds may have one key. */
export const cacheKeyOf = (kind: string, key: string): string => `${kind}:${key}`;
