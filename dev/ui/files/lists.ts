// Which of its lists the files' tab shows while no document is open, and what is looked for.
import { signal } from '@preact/signals';
import { drawNow } from '../frame/drawing.ts';
import { focusWhenDrawn } from '../frame/focus.ts';
import { clearUndoHistory } from '../frame/undo.ts';
import { showTab } from '../tabs.ts';
import { closeDocument } from './openDocument.ts';
import { searchBox } from './returningReader.ts';

export type ListName = 'recent' | 'folders' | 'attachments' | 'deleted';

export const shownList = signal<ListName>('recent');
export const searchText = signal('');
/** By workspace and path. They stay open behind a document. */
const openFolders = signal<ReadonlySet<string>>(new Set());

export const isFolderOpen = (workspaceId: string, path: string): boolean =>
  openFolders.value.has(`${workspaceId}/${path}`);

export function setFolderOpen(workspaceId: string, path: string, isOpen: boolean): void {
  if (isOpen === isFolderOpen(workspaceId, path)) return;
  const next = new Set(openFolders.value);
  if (isOpen) next.add(`${workspaceId}/${path}`);
  else next.delete(`${workspaceId}/${path}`);
  openFolders.value = next;
}

export function resetLists(): void {
  shownList.value = 'recent';
  searchText.value = '';
  // Whatever is written from now on belongs to this case.
  drawNow();
  clearUndoHistory(searchBox.current);
}

export async function openFileSearch(): Promise<void> {
  if (!(await closeDocument())) return;
  shownList.value = 'recent';
  showTab('files');
  focusWhenDrawn(searchBox);
}
