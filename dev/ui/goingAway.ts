// What is being removed: conversations, and workspaces that leave the list. With a slow engine or cloud that takes a while,
// and nobody opens them meanwhile.
const goingAway = new Map<string | null, Promise<void>>();

/** Whoever asks for it again waits for the same. */
export function removeOnce(id: string, work: () => Promise<void>): Promise<void> {
  const going = goingAway.get(id) ?? work().finally(() => goingAway.delete(id));
  goingAway.set(id, going);
  return going;
}

export function refuseWhileGoing(id: string | null): void {
  if (goingAway.has(id)) throw new Error('正在移除，打不开');
}
