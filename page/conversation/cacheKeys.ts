// Tells where the host's cache stores the conversations of a workspace. They aren't stored under the id of its cloud
// workspace: when a workspace is unlinked from the cloud, the host deletes everything under that id, even conversations
// that were never shared.

/**
 * Builds an id in the form of a UUID from the workspace's own id. The digit 5 marks it as derived from another id. For
 * such an id, the host stores only entries of the kind "files".
 */
export function cachePlaceOf(workspaceId: string) {
  const digits = workspaceId.replace(/^\w+_/, '');
  return {
    conversationWorkspaceId: digits.replace(/^(.{8})(.{4}).(.{3})(.{4})/, '$1-$2-5$3-$4-'),
    cacheKind: 'files',
  } as const;
}

/** All entries have the same `cacheKind`, so their real kind becomes a part of the key. */
export const cacheKeyOf = (kind: string, key: string): string => `${kind}:${key}`;
