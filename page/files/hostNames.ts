// Finds files by the names that the host uses in its messages.
import { type PublicFile, SESSION_ATTACHMENT_AREA } from '#shared/workspaceRecords.ts';

/** `relative_path` is missing if the file was attached with an earlier version of the application. */
export type PlacedFile = Pick<PublicFile, 'name' | 'area'> & Partial<Pick<PublicFile, 'relative_path'>>;

/**
 * If several files have the same name, the host adds their folders, as in 李四 借条.txt. For a file directly in the
 * workspace's folder, it adds 根目录 or nothing. For a file that was dropped into the conversation, it adds 对话附件. So a
 * name without folders means a dropped file only if no other file has this name.
 */
export function fileCalled<File extends PlacedFile>(
  hostName: string,
  files: readonly File[],
): File | undefined {
  const words = hostName.replace(/^根目录 /, '').split(/[ …]/);
  const isDropped = ({ area }: File) => area === SESSION_ATTACHMENT_AREA;
  const placeOf = (file: File) =>
    isDropped(file) ? `对话附件/${file.name}` : (file.relative_path ?? file.name);
  return files
    .filter((file) => hostName.endsWith(file.name) && words.every((word) => placeOf(file).includes(word)))
    .toSorted(
      (one, other) =>
        Number(isDropped(one)) - Number(isDropped(other)) || placeOf(one).length - placeOf(other).length,
    )[0];
}
