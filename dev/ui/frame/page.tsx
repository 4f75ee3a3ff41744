// The page: a title bar that fits the window's own buttons, and below it the user's work.
import { useEffect } from 'preact/hooks';
import { user } from '../account/account.ts';
import { Welcome } from '../account/welcome.tsx';
import { AnswerNews } from '../conversation/answerNews.tsx';
import { Chat } from '../conversation/chat.tsx';
import { openConversation } from '../desk.ts';
import { openFileSearch } from '../files/lists.ts';
import { listenForCommands } from '../keys.ts';
import { areSettingsOpen, Settings } from '../settings/settings.tsx';
import { NoticeBoard } from './noticeBoard.tsx';
import { Side } from './side.tsx';
import { Sidebar } from './sidebar.tsx';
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
            <Side />
          </div>
        )}
      </main>
      <Settings />
      {!areSettingsOpen.value && <NoticeBoard />}
    </>
  );
}

/** What somebody who is signed in works with. */
function SignedInPage() {
  useEffect(() => listenForCommands({ j: beginConversation, k: openFileSearch }), []);
  return (
    <>
      <Sidebar />
      <Chat />
      <AnswerNews />
    </>
  );
}

/** What is being written in a field belongs to the conversation that is left, and is taken up there first. */
function beginConversation(): Promise<void> {
  (document.activeElement as HTMLElement | null)?.blur();
  return openConversation(null);
}
