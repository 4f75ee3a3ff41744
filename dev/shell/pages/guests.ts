// Guests: the web pages that <webview> elements embed in a window. Each guest is a separate page in the browser. The
// host chooses its session.
import type { Size, WebPreferences } from 'electron';
import { heldBack } from '../events.ts';
import { StandInPage } from '../pages.ts';
import { session } from '../sessions.ts';

export type GuestElementMessage = { kind: 'guest'; id: number } & (
  | { action: 'attach'; attributes: Record<string, string>; size: Size }
  | { action: 'load'; url: string }
  | { action: 'reload' | 'back' | 'forward' | 'detach' }
);

/** The guests in each window's page, by the number of their <webview> element. */
const guestsByPage = new WeakMap<StandInPage, Map<number, StandInPage>>();

export function handleGuestElement(page: StandInPage, message: GuestElementMessage): void {
  if (message.action === 'attach') {
    attachGuest(page, message.id, message.attributes, message.size);
    return;
  }
  const guest = guestsByPage.get(page)?.get(message.id);
  if (message.action === 'load') guest?.loadURL(message.url).catch(() => {});
  else if (message.action === 'reload') guest?.reload();
  else if (message.action === 'back') guest?.browserPage?.goBack().catch(() => {});
  else if (message.action === 'forward') guest?.browserPage?.goForward().catch(() => {});
  else guest?.close();
}

function attachGuest(page: StandInPage, id: number, attributes: Record<string, string>, size: Size): void {
  const preferences: WebPreferences = { partition: attributes['partition'] ?? '' };
  if (heldBack(page, 'will-attach-webview', {}, preferences, attributes)) return;

  const guest = new StandInPage({
    bounds: { x: 0, y: 0, ...size },
    guestSession: session.fromPartition(preferences.partition ?? ''),
  });
  const guests = guestsByPage.get(page) ?? new Map<number, StandInPage>();
  guestsByPage.set(page, guests.set(id, guest));
  const notifyElement = (content: object) => {
    if (page.browserPage) page.sendToPage(page.browserPage.mainFrame(), { kind: 'guest', id, ...content });
  };
  guest.on('dom-ready', () => notifyElement({ event: 'dom-ready' }));
  guest.on('did-navigate', (_event, url) => notifyElement({ event: 'did-navigate', detail: { url } }));
  guest.on('did-fail-load', (_event, errorCode, _description, _url, isMainFrame) =>
    notifyElement({ event: 'did-fail-load', detail: { errorCode, isMainFrame } }),
  );
  guest.on('did-finish-load', async () => {
    const picture = await guest.browserPage?.screenshot({ type: 'jpeg' }).catch(() => null);
    if (picture) notifyElement({ picture: `data:image/jpeg;base64,${picture.toString('base64')}` });
    notifyElement({ event: 'did-stop-loading' });
  });
  guest.once('destroyed', () => {
    guests.delete(id);
    notifyElement({ event: 'close' });
  });
  page.emit('did-attach-webview', {}, guest);
  const address = attributes['src'] || 'about:blank';
  const loading = guest.loadURL(address);
  // A new browser page is already blank, so the browser doesn't report that it has loaded a blank page.
  if (address.startsWith('about:blank')) loading.then(() => guest.emit('dom-ready', {}));
  loading.catch(() => {});
}
