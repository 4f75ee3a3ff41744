// Distinguishes files with the same name by their folders.
import { desk } from '../desk.ts';
import type { CaseFile } from './caseFiles.ts';

/** `relative_path` is missing if the file was attached with an earlier version of the application. */
type PlacedFile = Pick<CaseFile, 'name' | 'area'> & Partial<Pick<CaseFile, 'relative_path'>>;

export function folderOf({ relative_path, area }: PlacedFile): string {
  if (area === 'session_attachment') return '对话附件';
  if (relative_path === undefined) return '';
  const folder = relative_path.slice(0, Math.max(relative_path.lastIndexOf('/'), 0));
  return folder || (desk.value.workspaces.active?.name ?? '');
}

/** Returns the file's name, with its folder if another one of the files has the same name. */
export function distinctName(file: PlacedFile, files: readonly PlacedFile[]): string {
  const isShared = files.some((other) => other !== file && other.name === file.name);
  const folder = isShared ? folderOf(file) : '';
  return folder ? `${file.name}（${folder}）` : file.name;
}

/**
 * Finds a file by the name that the host uses in its messages. If several files have the same name, the host adds their
 * folders, as in 李四 借条.txt. For a file directly in the workspace's folder, it adds 根目录 or nothing.
 */
export function fileCalled<File extends PlacedFile>(
  hostName: string,
  files: readonly File[],
): File | undefined {
  const words = hostName.replace(/^根目录 /, '').split(/[ …]/);
  const placeOf = ({ name, area, relative_path = name }: File) =>
    area === 'session_attachment' ? `对话附件/${name}` : relative_path;
  return files
    .filter((file) => hostName.endsWith(file.name) && words.every((word) => placeOf(file).includes(word)))
    .toSorted((one, other) => placeOf(one).length - placeOf(other).length)[0];
}
