// Tells the user why the host has opened the default workspace at the start: the folder of the last one is missing.
import { desk } from '../activeWorkspace.ts';
import { detailsOf, hasChosenWorkspace, type Workspace } from './workspaces.ts';

/** Storage key for the ids of the workspaces that were open last, one for each user. */
const STORAGE_KEY = 'last-workspaces';

export async function explainMissingWorkspace(active: Workspace | null): Promise<void> {
  if (!active) return;
  const { all } = desk.value.workspaces;
  const remembered: readonly string[] = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]');
  const last = all.find(({ id }) => remembered.includes(id));
  const ofOthers = remembered.filter((id) => !all.some((own) => own.id === id));
  localStorage.setItem(STORAGE_KEY, JSON.stringify([...ofOthers, active.id]));
  if (!last || last.id === active.id || hasChosenWorkspace()) return;
  const { directoryAvailable, rootPath } = await detailsOf(last.id);
  // `pageParts.ts` adds this listener first, because the user sees only the first error. Without a network, other
  // listeners of this event fail, too, and would hide this message.
  if (!directoryAvailable)
    throw new Error(`找不到“${last.name}”的文件夹，先打开了“${active.name}”。它原来在 ${rootPath}`);
}
