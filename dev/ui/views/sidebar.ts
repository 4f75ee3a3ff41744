// The window's left edge: the workspace, its conversations, and who is signed in.
import { signOut, type User } from '../account.ts';
import type { ConversationEntry } from '../conversations.ts';
import { h } from '../dom.ts';
import { commandName } from '../keys.ts';
import { attempt } from '../notices.ts';
import { activateWorkspace, addWorkspace, type Workspaces } from '../workspaces.ts';
import { openSettings } from './settings.ts';

/**
 * Builds the sidebar once; afterwards show redraws just the list of conversations. The choice of
 * workspaces is fixed when the sidebar is built, from the workspaces given. Choosing or adding one
 * is reported through onWorkspaceChange, and picking or beginning a conversation through
 * openConversation.
 */
export interface SidebarOptions {
  readonly user: User;
  readonly workspaces: Workspaces;
  onWorkspaceChange(): Promise<void>;
  /** Null for a new one. */
  openConversation(id: string | null): Promise<void>;
}

export function sidebar({ user, workspaces, onWorkspaceChange, openConversation }: SidebarOptions) {
  const button = (label: string, work: () => Promise<unknown>, title = '') =>
    h('button', { type: 'button', title, onclick: () => attempt(work) }, label);

  const choice = h(
    'select',
    { ariaLabel: '工作空间', onchange: () => attempt(choose) },
    ...workspaces.all.map(({ id, name }) => h('option', { value: id }, name)),
  );
  // Left alone, the browser would select the first option, whichever workspace is active.
  choice.value = workspaces.active?.id ?? '';
  const begin = button('新对话', () => openConversation(null), commandName('j'));
  begin.className = 'begin';
  const addButton = button('＋', add, '选择另一个文件夹');
  // The button shows nothing but a sign, so its title also serves as its name for screen readers.
  addButton.ariaLabel = addButton.title;
  const list = h('nav', { ariaLabel: '对话列表' });

  async function choose(): Promise<void> {
    // The caller is told even if activating failed, and the error still reaches attempt
    // afterwards.
    await activateWorkspace(choice.value).finally(onWorkspaceChange);
  }

  async function add(): Promise<void> {
    if (await addWorkspace()) await onWorkspaceChange();
  }

  return {
    element: h(
      'aside',
      { className: 'sidebar' },
      h('div', { className: 'row' }, choice, addButton),
      begin,
      list,
      h('footer', {}, h('span', {}, user.name), button('设置', openSettings), button('退出登录', signOut)),
    ),
    show(entries: readonly ConversationEntry[], openId: string | null): void {
      // All entries are built anew, so the mark on the conversation that was open before goes with
      // its old button. With openId null, none is marked.
      list.replaceChildren(
        ...entries.map(({ id, title }) => {
          const entry = button(title, () => openConversation(id));
          if (id === openId) entry.ariaCurrent = 'true';
          return entry;
        }),
      );
    },
  };
}
