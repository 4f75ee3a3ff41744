/*
 * Runs the given work on dropped files through tryEach, each under its file's name; a folder
 * throws before the work starts.
 */
import { tryEach } from './tryEach.ts';

export interface DroppedItem {
  readonly file: File;
  readonly isFolder: boolean;
}

export const tryEachDropped = (dropped: readonly DroppedItem[], work: (file: File) => Promise<unknown>) =>
  tryEach(
    dropped.map((item) => ({ ...item, name: item.file.name })),
    async ({ file, isFolder }) => {
      if (isFolder) throw new Error('文件夹不能拖进来，请点左上角的“＋”选择它');
      await work(file);
    },
  );
