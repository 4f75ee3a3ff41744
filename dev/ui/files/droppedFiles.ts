/** Whatever becomes of the others, each is tried. Those that were refused are named in the end, by reason. */
export async function tryEach(files: readonly File[], work: (file: File) => Promise<unknown>): Promise<void> {
  const refused: { readonly name: string; readonly reason: string }[] = [];
  for (const file of files)
    await work(file).catch(({ message }: Error) => refused.push({ name: file.name, reason: message }));
  if (refused.length === 0) return;
  const reasons = Map.groupBy(refused, ({ reason }) => reason);
  const named = Array.from(
    reasons,
    ([reason, group]) => `${group.map(({ name }) => `《${name}》`).join('')}：${reason}`,
  );
  throw new Error(named.join('；'));
}
