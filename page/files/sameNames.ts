// Distinguishes files with the same name by their folders.
import { desk } from '../activeWorkspace.ts';
import type { PlacedFile } from './hostNames.ts';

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
