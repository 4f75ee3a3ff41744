// What somebody who is signed in works with: the workspace's conversations, the open one, and the workspace's files.
import { provideModelAccess, type User } from '../account.ts';
import { caseFilesOf } from '../caseFiles.ts';
import { openConversations } from '../conversations.ts';
import { h } from '../dom.ts';
import { isCommand } from '../keys.ts';
import { attempt, notifyFailure } from '../notices.ts';
import { readWorkspaces, watchWorkspace } from '../workspaces.ts';
import { chat } from './chat.ts';
import { filesPanel } from './files.ts';
import { sidebar } from './sidebar.ts';

/**
 * The returned element stays the same for as long as the user works here: openWorkspace only swaps
 * its children. The first opening is awaited, so its failure rejects this call.
 */
export async function workbench(user: User): Promise<HTMLElement> {
  const element = h('div', { className: 'workbench' });
  let leave = new AbortController();
  provideModelAccess().catch(notifyFailure);

  async function openWorkspace(): Promise<void> {
    // Ends what hangs on the previous workspace's signal: its chat, shortcuts and folder watch.
    // This must come before the new controller takes the variable. On the first call nothing
    // listens yet.
    leave.abort();
    leave = new AbortController();
    const { signal } = leave;
    const workspaces = await readWorkspaces();
    const { active } = workspaces;
    const conversations = await openConversations(active);
    const files = active && caseFilesOf(active.id);

    // Reads side, which is declared further down, so it can't run before the sidebar exists.
    const showList = () => side.show(conversations.entries(), talk.openId());
    const talk = chat({ conversations, files, onListChange: showList });
    const openConversation = async (id: string | null) => {
      // Not awaited until the list is redrawn, so the list shows openId as it is right after the
      // call, without waiting for the conversation to load.
      const opened = talk.open(id);
      showList();
      await opened;
    };
    const side = sidebar({ user, workspaces, onWorkspaceChange: openWorkspace, openConversation });
    const panel = files && filesPanel(files, talk.attach);
    signal.addEventListener('abort', talk.close);

    element.replaceChildren(
      side.element,
      talk.element,
      panel?.element ?? h('aside', { className: 'files' }, h('p', { className: 'hint' }, workspaces.problem)),
    );
    showList();
    addShortcuts({ j: () => openConversation(null), k: async () => panel?.search() }, signal);
    // Without an active workspace there are no files and no panel, so there is nothing to watch or
    // scan.
    if (!panel) return;
    watchWorkspace(active.id, () => panel.rescan().catch(notifyFailure), signal);
    await panel.rescan();
  }

  await openWorkspace();
  return element;
}

function addShortcuts(shortcuts: Record<string, () => Promise<unknown>>, signal: AbortSignal): void {
  const listen = (event: KeyboardEvent) => {
    // With shortcuts j and k, a command with x finds no entry, so work is undefined and the
    // browser keeps the key.
    const [, work] = Object.entries(shortcuts).find(([key]) => isCommand(event, key)) ?? [];
    if (!work) return;
    event.preventDefault();
    void attempt(work);
  };
  document.addEventListener('keydown', listen, { signal });
}
