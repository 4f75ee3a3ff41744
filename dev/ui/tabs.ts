// Which tab lies open at the right. One that was opened goes on behind the others until it is closed: a web page keeps
// its place, a document its text. Where there is no room for everything, this also decides what is seen.
import { signal } from '@preact/signals';

/** In a window that is less wide, a tab covers the conversation, and so does the sidebar. */
const narrowWindow = matchMedia('(width < 760px)');
const SIDEBAR = 'sidebar';

/** Its id in places.ts. Null leaves the room to the conversation. */
export const openTab = signal<string | null>(narrowWindow.matches ? null : 'files');
export const startedTabs = signal<readonly string[]>(openTab.value ? [openTab.value] : []);
/** Stood beside the conversation while there was room, and does so again. */
let tabBeside: string | null = narrowWindow.matches ? 'files' : null;

narrowWindow.addEventListener('change', () => {
  const tab = isSidebarOpen() ? null : openTab.value;
  if (!narrowWindow.matches) {
    if (tabBeside && !tab) showTab(tabBeside);
    return;
  }
  tabBeside = tab;
  // Whoever works in the tab goes on with that.
  if (!document.activeElement?.closest('.side')) openTab.value = null;
});

export function showTab(id: string): void {
  openTab.value = id;
  if (!startedTabs.value.includes(id)) startedTabs.value = [...startedTabs.value, id];
}

/** Closing it this way only hides it. */
export function toggleTab(id: string): void {
  if (openTab.value === id) openTab.value = null;
  else showTab(id);
}

export const isSidebarOpen = () => openTab.value === SIDEBAR;

export function toggleSidebar(): void {
  openTab.value = isSidebarOpen() ? null : SIDEBAR;
}

/** Whatever covers it makes room. */
export function showConversation(): void {
  if (narrowWindow.matches || isSidebarOpen()) openTab.value = null;
}

export function closeTab(id: string): void {
  startedTabs.value = startedTabs.value.filter((other) => other !== id);
  if (tabBeside === id) tabBeside = null;
  if (openTab.value === id) openTab.value = startedTabs.value.at(-1) ?? null;
}
