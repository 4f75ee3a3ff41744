// Watches the folders that the page shows in its file tree, and tells the page when one of their entries changes.
// Changes deeper in subfolders don't count.
import { type FSWatcher, watch } from 'node:fs';
import path from 'node:path';
import type { WebContents } from 'electron';
import { toText } from '#shared/simpleValues.ts';
import type { TimerHandle } from '../../common/clock.ts';
import { isTemporaryFileName } from '../atomicWrite.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import { storeError } from '../store/errors.ts';
import { isBelow } from '../store/paths.ts';
import { assertWorkspaceId, type Channels } from './channel.ts';

/** How long to wait after an event before the page is notified. One change often causes many events. */
const NOTICE_DELAY_MS = 300;

interface TreeWatch {
  readonly ownerScope: string;
  readonly folder: string;
  readonly startWatcher: () => FSWatcher;
  readonly scheduleNotice: () => void;
  /**
   * Null while the window isn't in front, or if the folder couldn't be watched when the window returned to the front.
   */
  watcher: FSWatcher | null;
  /** Notifies the page when no more events come. */
  timer: TimerHandle | null;
}

/**
 * Whether an event in the case's folder concerns the folder at `levelPath`: one of its entries changed, or the folder
 * itself or a folder above it was renamed or removed.
 */
export function isChangeInLevel(levelPath: string, kind: string, changedPath: string | null): boolean {
  // If too much changes at once, the system reports no name.
  if (!changedPath) return true;
  if (path.relative(levelPath, path.dirname(changedPath)) === '') return true;
  return (
    kind === 'rename' && (path.relative(changedPath, levelPath) === '' || isBelow(changedPath, levelPath))
  );
}

export function createTreeWatchChannels(service: LocalWorkspaceService) {
  const { clock, desktop, requireOwnerScope, requireStore } = service;
  const watches = new Map<string, TreeWatch>();
  const knownPages = new WeakSet<WebContents>();
  let isWindowInFront = false;

  const keyOf = (page: WebContents, workspaceId: string, relativePath: string) =>
    [page.id, workspaceId, relativePath].join(':');

  function closeTreeWatcher(key: string): void {
    const entry = watches.get(key);
    if (!entry) return;
    watches.delete(key);
    if (entry.timer !== null) clock.clearTimeout(entry.timer);
    pauseWatch(entry);
  }

  /**
   * Listens to each page only once: with a listener for each watched folder, a page would soon have too many listeners.
   */
  function listenToPage(page: WebContents): void {
    if (knownPages.has(page)) return;
    knownPages.add(page);
    const prefix = `${page.id}:`;
    page.once('destroyed', () => {
      for (const key of watches.keys()) if (key.startsWith(prefix)) closeTreeWatcher(key);
    });
    desktop.watchWindowFocus(handleFocusChange);
  }

  /**
   * Watches folders only while the window is in front, because a disk can't be ejected while one of its folders is
   * watched. When the window returns to the front, the page is notified about each folder: it may have changed.
   */
  function handleFocusChange(isNowInFront: boolean): void {
    isWindowInFront = isNowInFront;
    for (const [key, entry] of watches) {
      if (isWindowInFront) void resumeWatch(key, entry);
      else pauseWatch(entry);
    }
  }

  function pauseWatch(entry: TreeWatch): void {
    entry.watcher?.close();
    entry.watcher = null;
  }

  async function resumeWatch(key: string, entry: TreeWatch): Promise<void> {
    const isThere = await service.isFolderThere(entry.folder);
    if (!isWindowInFront || entry.watcher !== null || watches.get(key) !== entry) return;
    try {
      if (isThere) entry.watcher = entry.startWatcher();
    } catch {}
    entry.scheduleNotice();
  }

  function watchFolder(page: WebContents, givenWorkspaceId: unknown, givenPath: unknown): void {
    const workspaceId = assertWorkspaceId(givenWorkspaceId);
    const ownerScope = requireOwnerScope();
    const relativePath = toText(givenPath);
    const key = keyOf(page, workspaceId, relativePath);
    if (watches.get(key)?.ownerScope === ownerScope) return;
    // If there is still a watch for this key, it belongs to a user who was signed in before.
    closeTreeWatcher(key);

    const store = requireStore();
    const level = store.listWorkspaceTreeLevel({ ownerScope, workspaceId, relativePath });
    const root = store.resolveWorkspaceRecordedRoot({ ownerScope, workspaceId });
    if (root === '') throw storeError('WORKSPACE_UNAVAILABLE');
    const notify = () => {
      if (service.currentOwnerScope() !== ownerScope) return;
      const change = { workspaceId, relativePath: level.relative_path };
      desktop.push('onLocalWorkspaceTreeChanged', change);
    };

    // Windows locks the folders above a watched folder. So on Windows, the whole case is watched and not only the
    // subfolder: the user can then still rename or move the case.
    const recursive = process.platform === 'win32';
    const folder = recursive ? root : path.join(root, level.relative_path);
    const scheduleNotice = () => {
      if (entry.timer !== null) clock.clearTimeout(entry.timer);
      entry.timer = clock.setTimeout(notify, NOTICE_DELAY_MS);
    };
    const startWatcher = () => {
      const watcher = watch(folder, { persistent: false, recursive });
      watcher.on('change', (kind, name) => {
        // While a large file is being saved, its temporary file changes all the time.
        if (isTemporaryFileName(path.basename(toText(name)))) return;
        if (!recursive || isChangeInLevel(level.relative_path, kind, name as string | null)) scheduleNotice();
      });
      watcher.on('error', () => {
        closeTreeWatcher(key);
        notify();
      });
      return watcher;
    };
    listenToPage(page);
    const entry: TreeWatch = { ownerScope, folder, startWatcher, scheduleNotice, watcher: null, timer: null };
    if (isWindowInFront) entry.watcher = startWatcher();
    watches.set(key, entry);
  }

  return {
    treeWatch({ workspaceId, relativePath }, page) {
      watchFolder(page, workspaceId, relativePath);
      return { success: true, watched: true };
    },
    treeUnwatch({ workspaceId, relativePath }, page) {
      closeTreeWatcher(keyOf(page, assertWorkspaceId(workspaceId), toText(relativePath)));
      return { success: true, watched: false };
    },
  } satisfies Channels;
}
