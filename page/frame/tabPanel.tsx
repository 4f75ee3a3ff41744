// The right edge of the window: the tabs, and the buttons that open them. In a narrow window, there are also buttons
// for the conversation and the sidebar.
import { user } from '../account/account.ts';
import { tabs } from '../pageParts.ts';
import {
  isSidebarOpen,
  loadedTabs,
  openTabId,
  toggleSidebar,
  toggleTab,
  uncoverConversation,
} from '../tabs.ts';

export function TabPanel() {
  // While nobody is signed in, only tabs marked `isForSignedOut` remain. Reading `user.value` here
  // draws the panel again when that changes.
  const availableTabs = tabs.filter(({ isForSignedOut }) => isForSignedOut || user.value);
  // `openTabId` can name a tab that isn't available now. Then `shownTab` is undefined, so the
  // panel isn't marked as open and no tab's button appears expanded.
  const shownTab = availableTabs.find(({ id }) => id === openTabId.value);
  // Each loaded tab that is available stays on the page when another one is shown, so its
  // components keep their state. `inert` stops the hidden ones from getting clicks or the focus.
  return (
    <>
      <div class={`side ${shownTab ? 'open' : ''} ${shownTab?.isWide?.() ? 'wide' : ''}`}>
        {availableTabs
          .filter(({ id }) => loadedTabs.value.includes(id))
          .map(({ id, component: Tab }) => (
            <div class="tab" key={id} inert={id !== shownTab?.id}>
              <Tab />
            </div>
          ))}
      </div>
      <div class="openers">
        {user.value && (
          <>
            <button
              type="button"
              class="to-conversation"
              aria-expanded={openTabId.value === null}
              onClick={uncoverConversation}
            >
              对话
            </button>
            <button type="button" class="to-sidebar" aria-expanded={isSidebarOpen()} onClick={toggleSidebar}>
              菜单
            </button>
          </>
        )}
        {availableTabs.map(({ id, label }) => (
          <button type="button" key={id} aria-expanded={id === shownTab?.id} onClick={() => toggleTab(id)}>
            {label}
          </button>
        ))}
      </div>
    </>
  );
}
