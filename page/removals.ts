// The conversations and workspaces that are being removed. This can take a while, and they can't be opened meanwhile.
const removalById = new Map<string | null, Promise<void>>();

/** Starts the removal, or returns the one that is already running. */
export function removeOnce(id: string, work: () => Promise<void>): Promise<void> {
  const removal = removalById.get(id) ?? work().finally(() => removalById.delete(id));
  removalById.set(id, removal);
  return removal;
}

export function refuseWhileRemoving(id: string | null): void {
  if (removalById.has(id)) throw new Error('正在移除，打不开');
}
