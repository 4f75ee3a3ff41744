// Types of the page's requests about the window, updates and the sidebar browser, and of the host's answers. Also types
// of the messages that the host sends without a request.
import type { SHELL_CHANNELS, SHELL_PUSH_CHANNELS } from './shellChannels.ts';

export type ShellMethod = keyof typeof SHELL_CHANNELS;
export type ShellPush = keyof typeof SHELL_PUSH_CHANNELS;

interface ShellRequests {
  getVersion: { input: undefined; answer: string };
  getWindowChrome: { input: undefined; answer: WindowChromeState };
  setWindowAppearance: { input: WindowAppearance; answer: WindowChromeState };
  openExternal: { input: string; answer: undefined };
  'closeBehavior.get': { input: undefined; answer: CloseBehaviorAnswer };
  'closeBehavior.set': { input: CloseBehavior; answer: CloseBehaviorAnswer };
  'updates.getState': { input: undefined; answer: DesktopUpdaterState };
  'updates.check': { input: undefined; answer: UpdaterCommandResult };
  'updates.download': { input: undefined; answer: UpdaterCommandResult };
  'updates.install': { input: undefined; answer: UpdaterCommandResult };
  /** The input is a key. Sidebar browsers with the same key share their cookies, until the user signs in or out. */
  'browserGuest.acquire': { input: string; answer: BrowserGuestLease };
  'browserGuest.release': { input: string; answer: undefined };
}

interface ShellPushPayloads {
  onWindowChrome: WindowChromeState;
  /** The address of a page of the application, which the window should open. */
  onOpenInWindow: string;
  'updates.onState': DesktopUpdaterState;
  onDownloadSaved: EndedDownload;
  'browserGuest.onOpenRequested': { readonly lease: string; readonly url: string };
}

export type ShellInput<Method extends ShellMethod> = ShellRequests[Method]['input'];
export type ShellAnswer<Method extends ShellMethod> = ShellRequests[Method]['answer'];
export type ShellPushPayload<Push extends ShellPush> = ShellPushPayloads[Push];

export interface WindowChromeState {
  /** In CSS pixels, so the value depends on the zoom of the page. */
  readonly titleBarHeight: number;
}

export interface WindowAppearance {
  readonly backgroundColor: string;
  readonly symbolColor: string;
}

export type CloseBehavior = 'tray' | 'quit';

type CloseBehaviorAnswer =
  { readonly supported: false } | { readonly supported: true; readonly closeBehavior: CloseBehavior };

export interface DesktopUpdaterState {
  readonly status:
    | 'idle'
    | 'disabled'
    | 'checking'
    | 'available'
    | 'not-available'
    | 'downloading'
    | 'downloaded'
    | 'error';
  readonly currentVersion: string;
  readonly availableVersion: string | null;
  readonly releaseNotes: string | null;
  readonly progress: DownloadProgress | null;
  readonly error: string | null;
  /** When the last successful check ended, in ISO 8601. */
  readonly checkedAt: string | null;
}

export interface DownloadProgress {
  readonly percent: number;
  readonly transferred: number;
  readonly total: number;
  readonly bytesPerSecond: number;
}

export type UpdaterCommandResult =
  | { readonly ok: true; readonly state: DesktopUpdaterState }
  | { readonly ok: false; readonly state: DesktopUpdaterState; readonly error: string };

export interface BrowserGuestLease {
  readonly lease: string;
  readonly partition: string;
}

interface EndedDownload {
  readonly filename: string;
  readonly path: string;
  /** Missing if the download is complete. */
  readonly state?: 'interrupted';
}
