import { textIfWorkspaceOpen } from '../activeWorkspace.ts';

export interface DroppedItem {
  readonly file: File;
  readonly isFolder: boolean;
}

/**
 * Processes dropped files one after the other, even if some of them fail. In that case, throws an error at the end,
 * which names the refused files and the reasons. The names are shown only while their workspace is open, because
 * another workspace may belong to another client.
 */
export async function processDroppedFiles(
  workspaceId: string,
  dropped: readonly DroppedItem[],
  processFile: (file: File) => Promise<unknown>,
): Promise<void> {
  const refused: { readonly name: string; readonly reason: string }[] = [];
  for (const { file, isFolder } of dropped)
    await (isFolder ? refuseFolder() : processFile(file)).catch(({ message }: Error) =>
      refused.push({ name: file.name, reason: message }),
    );
  if (refused.length === 0) return;
  const refusedByReason = Map.groupBy(refused, ({ reason }) => reason);
  const lines = Array.from(
    refusedByReason,
    ([reason, group]) => `${group.map(({ name }) => `《${name}》`).join('')}：${reason}`,
  );
  const message = lines.join('；');
  const told = textIfWorkspaceOpen(
    workspaceId,
    message,
    '刚才拖入的文件有些没有附上，请回到那个工作空间查看',
  );
  throw Object.assign(new Error(message), { told });
}

async function refuseFolder(): Promise<never> {
  throw new Error('文件夹不能拖进来，请点左上角的“＋”选择它');
}
