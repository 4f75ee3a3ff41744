// Network sessions: what they let a page do, and what they filter. The browser has one; a named partition keeps what
// the host has set for it, for guest pages and tests to ask.
import { EventEmitter } from 'node:events';
import type { ProxyConfig, Session, WebRequest } from 'electron';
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

/** The host's names for what a page may ask for, and the browser's. */
const BROWSER_PERMISSIONS = {
  'clipboard-sanitized-write': 'clipboard-write',
  'clipboard-read': 'clipboard-read',
  notifications: 'notifications',
  geolocation: 'geolocation',
} as const;

export class StandInSession extends EventEmitter implements Pick<Session, UsedMember> {
  /** The name of a guests' session; the application's own has none. */
  readonly partition: string;
  readonly protocol = protocol;
  readonly webRequest = {
    onBeforeRequest: (filter: RequestFilter) => {
      this.requestFilter = filter;
    },
  };
  proxy: ProxyConfig | null = null;
  requestFilter: RequestFilter | null = null;
  permissionCheck: Parameters<Session['setPermissionCheckHandler']>[0] = null;
  devicePermission: Parameters<Session['setDevicePermissionHandler']>[0] = null;
  displayMedia: Parameters<Session['setDisplayMediaRequestHandler']>[0] = null;
  #permissionHandler: PermissionHandler = null;

  async setProxy(config: ProxyConfig) {
    this.proxy = config;
  }
  setPermissionRequestHandler(handler: PermissionHandler) {
    this.#permissionHandler = handler;
  }
  setPermissionCheckHandler(handler: typeof this.permissionCheck) {
    this.permissionCheck = handler;
  }
  setDevicePermissionHandler(handler: typeof this.devicePermission) {
    this.devicePermission = handler;
  }
  setDisplayMediaRequestHandler(handler: typeof this.displayMedia) {
    this.displayMedia = handler;
  }

  constructor(partition = '') {
    super();
    this.partition = partition;
  }

  /** Whether the host's filter stops a request. */
  isRequestCancelled(url: string): Promise<boolean> {
    return new Promise((resolve) => {
      if (!this.requestFilter) return resolve(false);
      this.requestFilter({ url } as never, ({ cancel = false }) => resolve(cancel));
    });
  }

  /** What the host answers to a page that asks for this permission. */
  isPermitted(page: StandInPage, permission: string, requestingUrl = page.getURL()): Promise<boolean> {
    return new Promise((resolve) => {
      if (!this.#permissionHandler) return resolve(true);
      this.#permissionHandler(page as never, permission as never, resolve, {
        requestingUrl,
        isMainFrame: true,
      });
    });
  }

  /** A browser can't be asked when a page asks, so the host is asked for everything once a page has loaded. */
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
    const partition = sessionsByPartition.get(name) ?? new StandInSession(name);
    sessionsByPartition.set(name, partition);
    return partition;
  },
};
