// Which list of files is shown while no file is open, and what the user is searching for.
import { signal } from '@preact/signals';
import { drawNow } from '../common/drawing.ts';
import { focusWhenDrawn } from '../common/focus.ts';
import { clearUndoHistory } from '../common/undo.ts';
import { showTab } from '../tabs.ts';
import { closeDocument } from './openDocument.ts';
import { searchBox } from './returnFocus.ts';

export type ListName = 'recent' | 'folders' | 'attachments' | 'deleted';

export const shownList = signal<ListName>('recent');
export const searchText = signal('');
/** The open folders of the tree, as "workspace id/path". They are remembered while a file is open. */
const openFolderPaths = signal<ReadonlySet<string>>(new Set());

export const isFolderOpen = (workspaceId: string, path: string): boolean =>
  openFolderPaths.value.has(`${workspaceId}/${path}`);

export function setFolderOpen(workspaceId: string, path: string, isOpen: boolean): void {
  if (isOpen === isFolderOpen(workspaceId, path)) return;
  const next = new Set(openFolderPaths.value);
  if (isOpen) next.add(`${workspaceId}/${path}`);
  else next.delete(`${workspaceId}/${path}`);
  openFolderPaths.value = next;
}

export function resetLists(): void {
  shownList.value = 'recent';
  searchText.value = '';
  // Draw the page at once: what the user types from now on belongs to the new case.
  drawNow();
  clearUndoHistory(searchBox.current);
}

export async function openFileSearch(): Promise<void> {
  if (!(await closeDocument())) return;
  shownList.value = 'recent';
  showTab('files');
  focusWhenDrawn(searchBox);
}
