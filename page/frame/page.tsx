// The whole page: a title bar and, below it, the sidebar, the conversation and the tabs.
import { useEffect } from 'preact/hooks';
import { user } from '../account/account.ts';
import { Welcome } from '../account/welcome.tsx';
import { openConversation } from '../activeWorkspace.ts';
import { NoticeBar } from '../common/noticeBar.tsx';
import { Announcements } from '../conversation/announcements.tsx';
import { Chat } from '../conversation/chat.tsx';
import { openFileSearch } from '../files/lists.ts';
import { areSettingsOpen, Settings } from '../settings/settings.tsx';
import { listenForCommands } from '../shortcuts.ts';
import { Sidebar } from './sidebar.tsx';
import { TabPanel } from './tabPanel.tsx';
import { TitleBar } from './titleBar.tsx';

export function Page() {
  return (
    <>
      <TitleBar />
      <main>
        {user.value === undefined ? (
          <p class="connecting">正在连接…</p>
        ) : (
          <div class="desk">
            {user.value ? <SignedInPage /> : <Welcome />}
            <TabPanel />
          </div>
        )}
      </main>
      <Settings />
      {!areSettingsOpen.value && <NoticeBar />}
    </>
  );
}

function SignedInPage() {
  useEffect(() => listenForCommands({ j: beginConversation, k: openFileSearch }), []);
  return (
    <>
      <Sidebar />
      <Chat />
      <Announcements />
    </>
  );
}

/** Opens a new conversation. Removes the focus first, because some fields save their text only when they lose it. */
function beginConversation(): Promise<void> {
  (document.activeElement as HTMLElement | null)?.blur();
  return openConversation(null);
}
