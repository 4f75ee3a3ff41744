// Shows which workspace is open. Lets the user switch to another one, add a folder and open the workspace's menu.
import { desk, followedConversation, openConversation, switchWorkspace } from '../activeWorkspace.ts';
import { sessionsWaitingForUser } from '../cards/openCards.ts';
import { Action } from '../common/action.tsx';
import { markLatestRequest } from '../common/latestRequest.ts';
import { Menu } from '../common/menu.tsx';
import { attempt } from '../common/notices.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { closeForWorkspaceChange } from '../files/openDocument.ts';
import { workspaceMenu } from '../pageParts.ts';
import { offerFormerWorkspace } from './lostFolders.tsx';
import { addWorkspace, detailsOf, pickFolder } from './workspaces.ts';

export function WorkspaceChoice() {
  const { all, active } = desk.value.workspaces;
  return (
    <div class="row">
      <select
        aria-label="工作空间"
        title={active?.name}
        value={active?.id ?? ''}
        onChange={({ currentTarget }) => attempt(() => switchToSelected(currentTarget))}
      >
        {all.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
      <Action title="选择另一个文件夹" aria-label="选择另一个文件夹" run={addFolder} isRepeatable>
        ＋
      </Action>
      {active && <Menu items={workspaceMenu} subject={active} />}
    </div>
  );
}

/**
 * A button that appears when the agent needs the user in another workspace. It doesn't name that workspace: the name
 * may be a client's, and another client may be looking at the screen.
 */
export function OtherWorkspaceAlert() {
  const { all, active } = desk.value.workspaces;
  const others = all.filter(({ id }) => id !== active?.id);
  const first = sessionsWaitingForUser()
    .map(followedConversation)
    .find((known) => others.some(({ id }) => id === known?.conversations.workspaceId));
  return (
    first && (
      <Action run={() => openWaitingConversation(first)}>
        <span data-mood="bad" />
        别的工作空间有事等您处理
      </Action>
    )
  );
}

async function openWaitingConversation({ id, conversations }: Conversation): Promise<void> {
  await openWorkspace(conversations.workspaceId);
  if (desk.value.conversations === conversations) await openConversation(id);
}

async function switchToSelected(select: HTMLSelectElement): Promise<void> {
  await openWorkspace(select.value);
  // If the switch didn't happen, select the open workspace again.
  select.value = desk.value.workspaces.active?.id ?? '';
}

async function openWorkspace(workspaceId: string): Promise<void> {
  const isWanted = markLatestRequest('workspace');
  if (!(await closeForWorkspaceChange())) return;
  try {
    await switchWorkspace(workspaceId, isWanted);
  } catch (error) {
    const { directoryAvailable, rootPath } = await detailsOf(workspaceId);
    // Only add the folder's path if the folder is missing. The error may have another cause, such as a full disk.
    throw directoryAvailable ? error : new Error(`${(error as Error).message}。它原来在 ${rootPath}`);
  }
}

async function addFolder(): Promise<void> {
  const folder = (await closeForWorkspaceChange()) && (await pickFolder());
  if (!folder) return;
  const isWanted = markLatestRequest('workspace');
  const { workspace, restored } = await addWorkspace(folder);
  await switchWorkspace(workspace.id, isWanted);
  if (!restored) await offerFormerWorkspace(workspace);
}
