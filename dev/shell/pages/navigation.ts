// Asks the host when a page wants to load another document or open a window. The host can refuse the document. Pages
// never get a second window: the host can only open the link in another way.
import type { HandlerDetails } from 'electron';
import type { CDPSession, Page } from 'playwright-core';
import { heldBack } from '../events.ts';
import type { StandInPage } from '../pages.ts';
import { printFromShell } from '../say.ts';
import { fromBrowserUrl } from '../schemes.ts';

/** Chromium's codes for common load errors. All other errors get `GENERAL_LOAD_ERROR`. */
const LOAD_ERROR_CODES: Record<string, number> = {
  ERR_ABORTED: -3,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_EMPTY_RESPONSE: -324,
};
const GENERAL_LOAD_ERROR = -2;

/** Finds the name of the error in a message from the browser, and returns the name with its code. */
export function parseLoadError(text: string): { name: string; code: number } {
  const name = /ERR_[A-Z_]+/.exec(text)?.[0] ?? 'ERR_FAILED';
  return { name, code: LOAD_ERROR_CODES[name] ?? GENERAL_LOAD_ERROR };
}

export async function watchNavigation(page: StandInPage, browserPage: Page, cdp: CDPSession): Promise<void> {
  const { frameTree } = await cdp.send('Page.getFrameTree');
  const mainFrameId = frameTree.frame.id;

  cdp.on('Fetch.requestPaused', ({ requestId, request, frameId, redirectedRequestId }) => {
    const url = fromBrowserUrl(request.url);
    const isMainFrame = frameId === mainFrameId;
    const isRefused = isMainFrame && emitNavigationEvent(page, url, redirectedRequestId !== undefined);
    if (!isRefused) emitNavigationStart(page, { url, isMainFrame, isSameDocument: false });
    // After status 204, the browser keeps the old page. If the request were aborted, it would show an error page.
    const reply = isRefused
      ? cdp.send('Fetch.fulfillRequest', { requestId, responseCode: 204 })
      : cdp.send('Fetch.continueRequest', { requestId });
    reply.catch(() => {});
  });
  cdp.on('Page.navigatedWithinDocument', ({ frameId, url }) =>
    emitNavigationStart(page, {
      url: fromBrowserUrl(url),
      isMainFrame: frameId === mainFrameId,
      isSameDocument: true,
    }),
  );
  cdp.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === mainFrameId) page.emit('did-navigate', {}, fromBrowserUrl(frame.url), 200, 'OK');
  });
  cdp.on('Page.windowOpen', ({ url, windowName }) => askForWindow(page, fromBrowserUrl(url), windowName));
  // Close every new window: `askForWindow` has asked the host what to do with the link.
  browserPage.on('popup', (popup) => popup.close().catch(() => {}));

  browserPage.on('domcontentloaded', () => page.emit('dom-ready', {}));
  browserPage.on('requestfailed', (request) => {
    if (!request.isNavigationRequest()) return;
    const { name, code } = parseLoadError(request.failure()?.errorText ?? '');
    const isMainFrame = request.frame() === browserPage.mainFrame();
    page.emit('did-fail-load', {}, code, name, fromBrowserUrl(request.url()), isMainFrame, 0, 0);
  });

  await cdp.send('Page.enable');
  await cdp.send('Fetch.enable', { patterns: [{ resourceType: 'Document', requestStage: 'Request' }] });
}

function emitNavigationEvent(page: StandInPage, url: string, isRedirect: boolean): boolean {
  const details = { url, isMainFrame: true, isSameDocument: false };
  if (isRedirect) return heldBack(page, 'will-redirect', details, url, false, true, 0, 0);
  const { isLoadedByHost } = page;
  page.isLoadedByHost = false;
  return !isLoadedByHost && heldBack(page, 'will-navigate', details, url, false, true, 0, 0);
}

interface NavigationStart {
  url: string;
  isMainFrame: boolean;
  isSameDocument: boolean;
}

function emitNavigationStart(page: StandInPage, details: NavigationStart): void {
  const { url, isMainFrame, isSameDocument } = details;
  page.emit('did-start-navigation', details, url, isSameDocument, isMainFrame, 0, 0);
}

function askForWindow(page: StandInPage, url: string, frameName: string): void {
  const details: HandlerDetails = {
    url,
    frameName,
    features: '',
    disposition: 'foreground-tab',
    referrer: { url: '', policy: 'default' },
  };
  if (page.windowOpenHandler(details).action === 'allow') printFromShell(`no second window for ${url}`);
}
