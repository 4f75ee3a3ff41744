// The rules for pages of the sidebar browser (guests). Guests may open web sites, but no local files and not the
// application's own page or server.
import type { WebPreferences } from 'electron';

/** A guest is created at this address, followed by the id of its lease. */
const BROWSER_GUEST_BOOTSTRAP_PREFIX = 'about:blank#';
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];
const NETWORK_SCHEMES = ['http:', 'https:', 'ws:', 'wss:'];
const HARMLESS_SCHEMES = ['about:', 'data:', 'blob:'];

export function parseGuestBootstrapSrc(address: string): string | null {
  if (!address.startsWith(BROWSER_GUEST_BOOTSTRAP_PREFIX)) return null;
  return address.slice(BROWSER_GUEST_BOOTSTRAP_PREFIX.length) || null;
}

/** Returns true if the URL has the UI's port, and its host is either the UI's host or this computer. */
export function isApplicationHost(url: string, applicationOrigin: string | null): boolean {
  if (!applicationOrigin || !URL.canParse(url) || !URL.canParse(applicationOrigin)) return false;
  const target = new URL(url);
  const application = new URL(applicationOrigin);
  return (
    target.port === application.port && [application.hostname, ...LOOPBACK_HOSTS].includes(target.hostname)
  );
}

function hasCredentials({ username, password }: URL): boolean {
  return username !== '' || password !== '';
}

export function isAllowedGuestNavigation(url: string, applicationOrigin: string | null): boolean {
  if (!URL.canParse(url)) return false;
  const target = new URL(url);
  return (
    ['http:', 'https:'].includes(target.protocol) &&
    !hasCredentials(target) &&
    !isApplicationHost(url, applicationOrigin)
  );
}

export function shouldCancelSessionRequest(url: string, applicationOrigin: string | null): boolean {
  if (!URL.canParse(url)) return true;
  const target = new URL(url);
  if (NETWORK_SCHEMES.includes(target.protocol)) {
    return hasCredentials(target) || isApplicationHost(url, applicationOrigin);
  }
  return !HARMLESS_SCHEMES.includes(target.protocol);
}

export function hardenedGuestWebPreferences(isPackaged: boolean): WebPreferences {
  return {
    nodeIntegration: false,
    nodeIntegrationInWorker: false,
    nodeIntegrationInSubFrames: false,
    contextIsolation: true,
    sandbox: true,
    webSecurity: true,
    allowRunningInsecureContent: false,
    webviewTag: false,
    plugins: false,
    navigateOnDragDrop: false,
    disableDialogs: true,
    devTools: !isPackaged,
  };
}
