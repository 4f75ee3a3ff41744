export interface DroppedItem {
  readonly name: string;
  readonly file: File;
  readonly isFolder: boolean;
}

export function fileOf({ file, isFolder }: DroppedItem): File {
  if (isFolder) throw new Error('文件夹不能拖进来，请点左上角的“＋”选择它');
  return file;
}
