// The window's right edge: the tabs, of which one lies open beside the conversation, and the ways to the conversation
// and the sidebar where there is no room for these.
import { user } from '../account/account.ts';
import { tabs } from '../places.ts';
import {
  isSidebarWanted,
  openTab,
  showConversation,
  startedTabs,
  toggleSidebar,
  toggleTab,
} from '../tabs.ts';

/**
 * A tab is mounted once its id is in `startedTabs` and stays mounted while another one is open, so
 * it keeps its component state. `inert` keeps focus and clicks out of those that aren't open.
 */
export function Side() {
  // Panels and buttons both come from this list. When the user signs out, a started tab without
  // `worksSignedOut` is therefore unmounted and loses its local state.
  const offered = tabs.filter(({ worksSignedOut }) => worksSignedOut || user.value);
  // Undefined when `openTab` is null or names a tab that isn't offered now. Then no id matches, so
  // every mounted panel is inert and the side gets neither `open` nor `wide`.
  const open = offered.find(({ id }) => id === openTab.value);
  return (
    <>
      <div class={`side ${open ? 'open' : ''} ${open?.isWide?.() ? 'wide' : ''}`}>
        {offered
          .filter(({ id }) => startedTabs.value.includes(id))
          .map(({ id, component: Tab }) => (
            <div class="tab" key={id} inert={id !== open?.id}>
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
              aria-expanded={openTab.value === null}
              onClick={showConversation}
            >
              对话
            </button>
            <button
              type="button"
              class="to-sidebar"
              aria-expanded={isSidebarWanted()}
              onClick={toggleSidebar}
            >
              菜单
            </button>
          </>
        )}
        {offered.map(({ id, label }) => (
          <button type="button" key={id} aria-expanded={id === open?.id} onClick={() => toggleTab(id)}>
            {label}
          </button>
        ))}
      </div>
    </>
  );
}
