// Which workspace is open, the way to another folder, and the workspace's menu.
import { desk, openWorkspace } from '../desk.ts';
import { closeDocument } from '../files/openDocument.ts';
import { Action } from '../frame/action.tsx';
import { Menu } from '../frame/menu.tsx';
import { attempt } from '../notices.ts';
import { workspaceMenu } from '../places.ts';
import { activateWorkspace, addWorkspace, detailsOf } from './workspaces.ts';

/**
 * Without an active workspace the value is empty, which stands for no workspace, and the menu is
 * left out.
 */
export function WorkspaceChoice() {
  const { all, active } = desk.value.workspaces;
  return (
    <div class="row">
      <select
        aria-label="工作空间"
        title={active?.name}
        value={active?.id ?? ''}
        onChange={({ currentTarget }) => attempt(() => choose(currentTarget))}
      >
        {all.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
      <Action title="选择另一个文件夹" aria-label="选择另一个文件夹" run={add}>
        ＋
      </Action>
      {active && <Menu items={workspaceMenu} subject={active} />}
    </div>
  );
}

/**
 * The wanted id is read before anything is awaited. If A is open, B is picked and closeDocument
 * gives false, nothing is activated and the select goes back to A.
 */
async function choose(choice: HTMLSelectElement): Promise<void> {
  const { value } = choice;
  // openWorkspace runs even where open fails, and the failure is passed on afterwards.
  if (await closeDocument()) await open(value).finally(openWorkspace);
  // What isn't chosen in the end isn't shown as chosen.
  choice.value = desk.value.workspaces.active?.id ?? '';
}

/**
 * The folder's path is asked for only after a failure, to be added to the message: “M” for a
 * folder at /a/b becomes “M：/a/b”.
 */
async function open(workspaceId: string): Promise<void> {
  try {
    await activateWorkspace(workspaceId);
  } catch (error) {
    const { rootPath } = await detailsOf(workspaceId);
    throw new Error(`${(error as Error).message}：${rootPath}`);
  }
}

/**
 * Each step depends on the one before: a document that stays open prevents adding, and without an
 * added workspace nothing is reopened.
 */
async function add(): Promise<void> {
  if ((await closeDocument()) && (await addWorkspace())) await openWorkspace();
}
