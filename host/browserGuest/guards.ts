// Puts the rules for guests into force: on the network session that the guests of a workspace share, and on each
// guest page.
import type { Session, WebContents } from 'electron';
import { isAllowedGuestNavigation, shouldCancelSessionRequest } from './policy.ts';

export type ApplicationOriginSource = () => string | null;

export function hardenSession(session: Session, getApplicationOrigin: ApplicationOriginSource): void {
  session.setPermissionRequestHandler((_page, _permission, decide) => decide(false));
  session.setPermissionCheckHandler(() => false);
  session.setDevicePermissionHandler(() => false);
  // Only null is a refusal; an answer that merely lacks a source makes the shell throw.
  session.setDisplayMediaRequestHandler((_request, answer) => answer(null));
  session.on('will-download', (event) => event.preventDefault());
  session.webRequest.onBeforeRequest(({ url }, answer) =>
    answer({ cancel: shouldCancelSessionRequest(url, getApplicationOrigin()) }),
  );
}

/** `onOpenRequested` hears of each acceptable address that the guest wanted to open in a window of its own. */
export function guardGuest(
  guest: WebContents,
  getApplicationOrigin: ApplicationOriginSource,
  onOpenRequested: (url: string) => void,
): void {
  const isAllowed = (url: string) => isAllowedGuestNavigation(url, getApplicationOrigin());

  guest.setWindowOpenHandler(({ url, postBody }) => {
    if (!postBody && isAllowed(url)) onOpenRequested(new URL(url).href);
    return { action: 'deny' };
  });

  function guardNavigation(details: Electron.Event<{ url: string; isMainFrame: boolean }>): void {
    if (details.isMainFrame && !isAllowed(details.url)) details.preventDefault();
  }
  guest.on('will-navigate', guardNavigation);
  guest.on('will-redirect', guardNavigation);

  guest.on('will-attach-webview', (event) => event.preventDefault());
  guest.on('login', (event, _details, _authInfo, answer) => {
    event.preventDefault();
    answer();
  });
}
