// Applies the rules for pages of the sidebar browser (guests): to each page, and to the Electron session that the
// guests of a workspace share.
import type { Session, WebContents } from 'electron';
import { isAllowedGuestNavigation, shouldCancelSessionRequest } from './guestPolicy.ts';

export type ApplicationOriginSource = () => string | null;

export function hardenSession(session: Session, getApplicationOrigin: ApplicationOriginSource): void {
  session.setPermissionRequestHandler((_page, _permission, decide) => decide(false));
  session.setPermissionCheckHandler(() => false);
  session.setDevicePermissionHandler(() => false);
  // Null refuses the request. An object without a video source would make Electron throw.
  session.setDisplayMediaRequestHandler((_request, answer) => answer(null));
  session.on('will-download', (event) => event.preventDefault());
  session.webRequest.onBeforeRequest(({ url }, answer) =>
    answer({ cancel: shouldCancelSessionRequest(url, getApplicationOrigin()) }),
  );
}

/**
 * Restricts a guest to allowed addresses, and blocks new windows. If a blocked window has an allowed address and sends
 * no form data, `onOpenRequested` gets the address.
 */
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
