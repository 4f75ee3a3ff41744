// Which tab is open at the right. Tabs that were open before stay loaded until they are closed, so a web page or a
// document keeps its state. In a narrow window, the open tab or the sidebar covers the conversation.
import { signal } from '@preact/signals';

/** In a window narrower than this, the conversation, the sidebar and the tab don't fit beside each other. */
const narrowWindow = matchMedia('(width < 760px)');
const SIDEBAR = 'sidebar';

/** The id of the open tab, or `SIDEBAR` if the user has opened the sidebar instead. Null if neither is open. */
export const openTabId = signal<string | null>(narrowWindow.matches ? null : 'files');
export const loadedTabs = signal<readonly string[]>(openTabId.value ? [openTabId.value] : []);
/** The tab that opens beside the conversation when the window is wide enough again. */
let tabForWideWindow: string | null = narrowWindow.matches ? 'files' : null;

narrowWindow.addEventListener('change', () => {
  const tab = isSidebarOpen() ? null : openTabId.value;
  if (!narrowWindow.matches) {
    if (tabForWideWindow && !tab) showTab(tabForWideWindow);
    return;
  }
  tabForWideWindow = tab;
  // The window has become narrow, so the tab would cover the conversation. Close it, unless the user is working in it.
  if (!document.activeElement?.closest('.side')) openTabId.value = null;
});

export function showTab(id: string): void {
  openTabId.value = id;
  if (!loadedTabs.value.includes(id)) loadedTabs.value = [...loadedTabs.value, id];
}

/** Shows the tab, or hides it if it is open. A hidden tab stays loaded. */
export function toggleTab(id: string): void {
  if (openTabId.value === id) openTabId.value = null;
  else showTab(id);
}

export const isSidebarOpen = () => openTabId.value === SIDEBAR;

export function toggleSidebar(): void {
  openTabId.value = isSidebarOpen() ? null : SIDEBAR;
}

/** Hides the tab or the sidebar if it covers the conversation. */
export function uncoverConversation(): void {
  if (narrowWindow.matches || isSidebarOpen()) openTabId.value = null;
}

export function closeTab(id: string): void {
  loadedTabs.value = loadedTabs.value.filter((other) => other !== id);
  if (tabForWideWindow === id) tabForWideWindow = null;
  if (openTabId.value === id) openTabId.value = loadedTabs.value.at(-1) ?? null;
}
