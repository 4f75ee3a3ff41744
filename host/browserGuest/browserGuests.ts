// The pages of the sidebar browser, called guests. For each guest, the UI first requests a lease: without one, a guest
// can't be embedded. Guests of the same workspace share cookies and storage. These are held only in memory, and guests
// opened after a sign-out start without them.
import { randomUUID } from 'node:crypto';
import type { BrowserWindow, IpcMainInvokeEvent, Session, WebContents, WebPreferences } from 'electron';
import { SHELL_CHANNELS } from '#shared/shellChannels.ts';
import type { BrowserGuestLease } from '#shared/shellRequests.ts';
import { trustedWindow } from '../common/callerCheck.ts';
import { pushToPage } from '../common/mainPageChannel.ts';
import type { Shell } from '../common/platform.ts';
import { type ApplicationOriginSource, guardGuest, hardenSession } from './guards.ts';
import { hardenedGuestWebPreferences, parseGuestBootstrapSrc } from './guestPolicy.ts';

const MAX_WORKSPACE_KEY_LENGTH = 4096;
/** Doesn't begin with `persist:`, so Electron holds cookies and storage only in memory. */
const PARTITION_PREFIX = 'morvelin-sidebar-browser-';

export type { BrowserGuestLease };

interface BrowserGuestLeaseRecord {
  /** The page that requested the lease. */
  readonly page: WebContents;
  readonly partition: string;
  /** True once a guest has used the lease. No other guest can use it then. */
  attached: boolean;
  guest: WebContents | null;
}

/** Returns a function that lets a window embed guests. The first call also registers the request channels. */
export function createBrowserGuestHost(
  shell: Shell,
  getApplicationOrigin: ApplicationOriginSource,
  currentSignIn: () => number | null,
): (window: BrowserWindow) => void {
  let guests: BrowserGuests | null = null;
  return (window) => {
    if (guests === null) {
      guests = new BrowserGuests(shell, getApplicationOrigin, currentSignIn);
      guests.registerIpc();
    }
    guests.bind(window);
  };
}

export class BrowserGuests {
  readonly #shell: Shell;
  readonly #getApplicationOrigin: ApplicationOriginSource;
  readonly #leases = new Map<string, BrowserGuestLeaseRecord>();
  readonly #currentSignIn: () => number | null;
  /**
   * By workspace key: the Electron partition that the workspace's guests share. After a sign-out, each workspace gets a
   * new partition.
   */
  readonly #partitions = new Map<string, string>();
  #signIn: number | null = null;
  #window: BrowserWindow | null = null;

  constructor(
    shell: Shell,
    getApplicationOrigin: ApplicationOriginSource,
    currentSignIn: () => number | null,
  ) {
    this.#shell = shell;
    this.#getApplicationOrigin = getApplicationOrigin;
    this.#currentSignIn = currentSignIn;
  }

  registerIpc(): void {
    const { ipcMain } = this.#shell;
    ipcMain.handle(SHELL_CHANNELS['browserGuest.acquire'], (event, workspaceKey) => {
      if (event.sender.isDestroyed()) throw new Error('browser guest: owner destroyed');
      this.#checkCaller(event);
      return this.acquire(event.sender, workspaceKey);
    });
    ipcMain.handle(SHELL_CHANNELS['browserGuest.release'], (event, lease) => {
      this.#checkCaller(event);
      return this.release(event.sender, lease);
    });
  }

  #checkCaller(event: IpcMainInvokeEvent): void {
    trustedWindow(event, this.#window, this.#getApplicationOrigin() ?? '');
  }

  acquire(page: WebContents, workspaceKey: unknown): BrowserGuestLease {
    if (
      typeof workspaceKey !== 'string' ||
      workspaceKey === '' ||
      workspaceKey.length > MAX_WORKSPACE_KEY_LENGTH
    ) {
      throw new Error('browser guest: a workspace identity is required');
    }
    const signIn = this.#currentSignIn();
    if (signIn !== this.#signIn) this.#partitions.clear();
    this.#signIn = signIn;
    const partition = this.#partitions.get(workspaceKey) ?? this.#createPartition(workspaceKey);
    const lease = randomUUID();
    this.#leases.set(lease, { page, partition, attached: false, guest: null });
    return { lease, partition };
  }

  #createPartition(workspaceKey: string): string {
    const partition = `${PARTITION_PREFIX}${randomUUID()}`;
    this.configureSession(this.#shell.session.fromPartition(partition));
    this.#partitions.set(workspaceKey, partition);
    return partition;
  }

  configureSession(session: Session): void {
    hardenSession(session, this.#getApplicationOrigin);
  }

  /** Ends the lease and closes its guest. Resolves when the guest is closed, or at once if the lease is unknown. */
  async release(page: WebContents, lease: unknown): Promise<void> {
    if (typeof lease !== 'string') throw new Error('browser guest: invalid lease');
    const record = this.#leases.get(lease);
    if (!record) return;
    if (record.page !== page) throw new Error('browser guest: lease belongs to another window');
    this.#leases.delete(lease);
    const { guest } = record;
    if (guest === null || guest.isDestroyed()) return;
    await new Promise<void>((resolve) => {
      guest.once('destroyed', resolve);
      guest.close();
    });
  }

  /**
   * Lets the window embed guests for which its page has a lease. When the page is left or closed, its guests are
   * closed.
   */
  bind(window: BrowserWindow): void {
    this.#window = window;
    const page = window.webContents;
    page.on('will-attach-webview', (event, webPreferences, attributes) => {
      if (!this.#admit(page, webPreferences, attributes)) event.preventDefault();
    });
    page.on('did-attach-webview', (_event, guest) => this.#setUpGuest(page, guest));

    const releaseAll = () => this.#releaseLeasesOf(page);
    // Don't release the leases as soon as a navigation starts: the navigation may turn out to be a download or a link
    // for the system's browser. The page then stays open.
    page.on('did-navigate', releaseAll);
    page.on('render-process-gone', releaseAll);
    page.once('destroyed', releaseAll);
  }

  /**
   * Returns true if the guest may be embedded: it needs an unused lease of this page. Replaces the settings that the
   * page requested, except `disablePopups`, with the fixed settings for guests.
   */
  #admit(page: WebContents, webPreferences: WebPreferences, attributes: Record<string, string>): boolean {
    const record = this.#leases.get(parseGuestBootstrapSrc(attributes['src'] ?? '') ?? '');
    if (record?.page !== page || record.attached || attributes['partition'] !== record.partition)
      return false;
    record.attached = true;

    const { disablePopups } = webPreferences as { disablePopups?: boolean };
    for (const name of Object.keys(webPreferences)) delete webPreferences[name as keyof WebPreferences];
    Object.assign(webPreferences, hardenedGuestWebPreferences(this.#shell.app.isPackaged), {
      partition: record.partition,
      disablePopups,
    });
    delete attributes['httpreferrer'];
    return true;
  }

  /**
   * Restricts a new guest at once. Its lease is known only after `dom-ready`: the address of its first document
   * contains the lease.
   */
  #setUpGuest(page: WebContents, guest: WebContents): void {
    let lease: string | null = null;

    guardGuest(guest, this.#getApplicationOrigin, (url) => {
      if (lease === null || this.#leases.get(lease)?.guest !== guest || page.isDestroyed()) return;
      pushToPage(page, 'browserGuest.onOpenRequested', { lease, url });
    });

    guest.once('dom-ready', () => {
      const id = parseGuestBootstrapSrc(guest.getURL());
      const record = id === null ? undefined : this.#leases.get(id);
      if (id === null || record?.page !== page || record.guest !== null) {
        guest.close();
        return;
      }
      lease = id;
      record.guest = guest;
      guest.once('destroyed', () => this.#leases.delete(id));
    });
  }

  #releaseLeasesOf(page: WebContents): void {
    for (const [lease, record] of this.#leases) {
      if (record.page !== page) continue;
      this.release(page, lease).catch((error) => console.error('[browser-guest] lease not released:', error));
    }
  }
}
