// Which tab lies open at the right. One that was opened goes on behind the others until it is closed: a web page keeps
// its place, a document its text. Where there is no room for everything, this also decides what is seen.
import { signal } from '@preact/signals';

/** In a window that is less wide, a tab covers the conversation, and so does the sidebar. */
const NARROW_PX = 760;
const SIDEBAR = 'sidebar';

/** Its id in places.ts. Null leaves the room to the conversation. */
export const openTab = signal<string | null>(innerWidth < NARROW_PX ? null : 'files');
export const startedTabs = signal<readonly string[]>(openTab.value ? [openTab.value] : []);

export function showTab(id: string): void {
  openTab.value = id;
  if (!startedTabs.value.includes(id)) startedTabs.value = [...startedTabs.value, id];
}

/** Closing it this way only hides it. */
export function toggleTab(id: string): void {
  if (openTab.value === id) openTab.value = null;
  else showTab(id);
}

export const isSidebarWanted = () => openTab.value === SIDEBAR;

export function toggleSidebar(): void {
  openTab.value = isSidebarWanted() ? null : SIDEBAR;
}

/** Whatever covers it makes room. */
export function showConversation(): void {
  if (innerWidth < NARROW_PX || isSidebarWanted()) openTab.value = null;
}

export function closeTab(id: string): void {
  startedTabs.value = startedTabs.value.filter((other) => other !== id);
  if (openTab.value === id) openTab.value = startedTabs.value.at(-1) ?? null;
}
