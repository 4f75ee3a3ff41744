// What is being removed: conversations, and workspaces that leave the list. With a slow engine or cloud that takes a while,
// and nobody opens them meanwhile.
const removalById = new Map<string | null, Promise<void>>();

/** Whoever asks for it again waits for the same. */
export function removeOnce(id: string, work: () => Promise<void>): Promise<void> {
  const removal = removalById.get(id) ?? work().finally(() => removalById.delete(id));
  removalById.set(id, removal);
  return removal;
}

export function refuseWhileRemoving(id: string | null): void {
  if (removalById.has(id)) throw new Error('正在移除，打不开');
}
