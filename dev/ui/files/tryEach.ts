/** Whatever becomes of the others, each is tried. Those that were refused are named in the end, by reason. */
export async function tryEach<File extends { readonly name: string }, Result>(
  files: readonly File[],
  work: (file: File) => Promise<Result>,
): Promise<readonly Result[]> {
  const results: Result[] = [];
  const refused: { readonly name: string; readonly reason: string }[] = [];
  for (const file of files)
    await work(file).then(
      (result) => results.push(result),
      ({ message }: Error) => refused.push({ name: file.name, reason: message }),
    );
  if (refused.length === 0) return results;
  const reasons = Map.groupBy(refused, ({ reason }) => reason);
  const named = Array.from(
    reasons,
    ([reason, group]) => `${group.map(({ name }) => `《${name}》`).join('')}：${reason}`,
  );
  throw new Error(named.join('；'));
}
