// Stands in for Electron's sessions. Stores the rules that the host sets for each session, such as permissions and
// request filters.
import { EventEmitter } from 'node:events';
import type { Session, WebRequest } from 'electron';
import type { Page } from 'playwright-core';
import type { StandInPage } from './pages.ts';
import { protocol } from './schemes.ts';

export { protocol };

type UsedMember =
  | 'setProxy'
  | 'setPermissionRequestHandler'
  | 'setPermissionCheckHandler'
  | 'setDevicePermissionHandler'
  | 'setDisplayMediaRequestHandler';
type PermissionHandler = Parameters<Session['setPermissionRequestHandler']>[0];
type RequestFilter = Parameters<WebRequest['onBeforeRequest']>[0];

/** The permissions that a page may ask for: Electron's names, and the browser's names for them. */
const BROWSER_PERMISSIONS = {
  'clipboard-sanitized-write': 'clipboard-write',
  'clipboard-read': 'clipboard-read',
  notifications: 'notifications',
  geolocation: 'geolocation',
} as const;

export class StandInSession extends EventEmitter implements Pick<Session, UsedMember> {
  /** Name of a session for guest pages. Empty for the application's own session. */
  readonly partition: string;
  readonly protocol = protocol;
  readonly webRequest = {
    onBeforeRequest: (filter: RequestFilter) => {
      this.requestFilter = filter;
    },
  };
  requestFilter: RequestFilter | null = null;
  #permissionHandler: PermissionHandler = null;

  constructor(partition = '') {
    super();
    this.partition = partition;
  }

  setPermissionRequestHandler(handler: PermissionHandler) {
    this.#permissionHandler = handler;
  }

  // The host calls these methods, but they have no effect in the stand-in.
  async setProxy() {}
  setPermissionCheckHandler() {}
  setDevicePermissionHandler() {}
  setDisplayMediaRequestHandler() {}

  isRequestCancelled(url: string): Promise<boolean> {
    return new Promise((resolve) => {
      if (!this.requestFilter) return resolve(false);
      this.requestFilter({ url } as never, ({ cancel = false }) => resolve(cancel));
    });
  }

  /** Asks the host whether the page gets the permission. */
  isPermitted(page: StandInPage, permission: string, requestingUrl = page.getURL()): Promise<boolean> {
    return new Promise((resolve) => {
      if (!this.#permissionHandler) return resolve(true);
      this.#permissionHandler(page as never, permission as never, resolve, {
        requestingUrl,
        isMainFrame: true,
      });
    });
  }

  /**
   * Grants permissions to a page after it has loaded. The browser doesn't report when the page asks for a permission,
   * so the host is asked about all of them now.
   */
  async applyPermissions(page: StandInPage, browserPage: Page) {
    const permissionChecks = Object.entries(BROWSER_PERMISSIONS).map(async ([name, browserName]) =>
      (await this.isPermitted(page, name)) ? [browserName] : [],
    );
    const granted = (await Promise.all(permissionChecks)).flat();
    await browserPage
      .context()
      .grantPermissions(granted, { origin: new URL(browserPage.url()).origin })
      .catch(() => {});
  }
}

const sessionsByPartition = new Map<string, StandInSession>();

export const session = {
  defaultSession: new StandInSession(),
  fromPartition(name: string): StandInSession {
    const partitionSession = sessionsByPartition.get(name) ?? new StandInSession(name);
    sessionsByPartition.set(name, partitionSession);
    return partitionSession;
  },
};
