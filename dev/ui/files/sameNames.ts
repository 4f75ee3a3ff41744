// Files of one name are told apart by where they lie.
import { desk } from '../desk.ts';
import type { CaseFile } from './caseFiles.ts';

/** Of a file that was attached by an earlier version, the path isn't known. */
type PlacedFile = Pick<CaseFile, 'name' | 'area'> & Partial<Pick<CaseFile, 'relative_path'>>;

export function folderOf({ relative_path, area }: PlacedFile): string {
  if (area === 'session_attachment') return '对话附件';
  if (relative_path === undefined) return '';
  const folder = relative_path.slice(0, Math.max(relative_path.lastIndexOf('/'), 0));
  return folder || (desk.value.workspaces.active?.name ?? '');
}

/** With the folder where another of them has the same name. */
export function nameAmong(file: PlacedFile, files: readonly PlacedFile[]): string {
  const isShared = files.some((other) => other !== file && other.name === file.name);
  const folder = isShared ? folderOf(file) : '';
  return folder ? `${file.name}（${folder}）` : file.name;
}
