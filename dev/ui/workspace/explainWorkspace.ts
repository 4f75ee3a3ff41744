// At a start, the host opens the default workspace where the folder of the one that was open last is missing. The user
// learns why.
import { desk } from '../desk.ts';
import { detailsOf, hasUserChosen, type Workspace } from './workspaces.ts';

/** Ids of the workspaces that were open last, one for each user of this computer. */
const STORAGE_KEY = 'last-workspaces';

export async function explainMissingWorkspace(active: Workspace | null): Promise<void> {
  if (!active) return;
  const { all } = desk.value.workspaces;
  const remembered: readonly string[] = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]');
  const last = all.find(({ id }) => remembered.includes(id));
  const ofOthers = remembered.filter((id) => !all.some((own) => own.id === id));
  localStorage.setItem(STORAGE_KEY, JSON.stringify([...ofOthers, active.id]));
  if (!last || last.id === active.id || hasUserChosen()) return;
  const { directoryAvailable, rootPath } = await detailsOf(last.id);
  // Told as the first listener's failure: a missing network, which may be the cause, has others fail, too.
  if (!directoryAvailable)
    throw new Error(`找不到“${last.name}”的文件夹，先打开了“${active.name}”。它原来在 ${rootPath}`);
}
