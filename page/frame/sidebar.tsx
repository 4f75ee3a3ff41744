// The window's left edge: the workspace, its conversations, and who is signed in.
import { signOut, user } from '../account/account.ts';
import { openConversation } from '../activeWorkspace.ts';
import { Action } from '../common/action.tsx';
import { ConversationList } from '../conversation/conversationList.tsx';
import { withdrawQuestions } from '../conversation/draft.ts';
import { closeAndFinishChecks } from '../files/openDocument.ts';
import { openSettings } from '../settings/settings.tsx';
import { shortcutLabel } from '../shortcuts.ts';
import { isSidebarOpen } from '../tabs.ts';
import { LostFolders } from '../workspace/lostFolders.tsx';
import { OtherWorkspaceAlert, WorkspaceChoice } from '../workspace/workspaceChoice.tsx';

/** Signs the user out. Before that, the open file is saved, and unsent questions return to the question box. */
async function saveAndSignOut(): Promise<void> {
  if (!(await closeAndFinishChecks())) return;
  await withdrawQuestions();
  // The user may have opened another file meanwhile.
  if (await closeAndFinishChecks()) await signOut();
}

export function Sidebar() {
  return (
    <aside class={`sidebar ${isSidebarOpen() ? 'wanted' : ''}`}>
      <WorkspaceChoice />
      <LostFolders />
      <Action class="begin" title={shortcutLabel('j')} run={() => openConversation(null)}>
        新对话
      </Action>
      <ConversationList />
      <OtherWorkspaceAlert />
      <footer>
        <span>{user.value?.name}</span>
        <Action run={openSettings}>设置</Action>
        <Action run={saveAndSignOut}>退出登录</Action>
      </footer>
    </aside>
  );
}
