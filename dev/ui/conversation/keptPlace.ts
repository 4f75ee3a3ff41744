// Where the host's cache stores the conversations of a workspace. The id must not be that of a cloud workspace: when
// such a workspace is unlinked, the host deletes everything that is stored under its id, even conversations that were
// never shared.

/**
 * Builds an id in the form of a UUID from the workspace's own id. The digit 5 marks it as derived from another id. For
 * such an id, the host accepts only the kind "files".
 */
export function cachePlaceOf(workspaceId: string) {
  const digits = workspaceId.replace(/^\w+_/, '');
  return {
    conversationWorkspaceId: digits.replace(/^(.{8})(.{4}).(.{3})(.{4})/, '$1-$2-5$3-$4-'),
    cacheKind: 'files',
  } as const;
}

/** Puts the kind into the key, because entries of different kinds may have the same key. */
export const cacheKeyOf = (kind: string, key: string): string => `${kind}:${key}`;
