// A small web browser beside the work. Its page runs apart from this one and can't reach it.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { BrowserGuestLease } from '../../../src/services/dsh/shellRequests.ts';
import { user } from '../account/account.ts';
import { desk } from '../desk.ts';
import { hollarvineDesktop } from '../host.ts';
import { notify, notifyFailure } from '../notices.ts';
import { closeTab } from '../tabs.ts';

/** The element in which the shell shows a page of its own process. */
interface WebView extends HTMLElement {
  loadURL(url: string): unknown;
}

/** The shell's code where the page has moved on by itself, or became a download. */
const LOAD_ABORTED = -3;

const { acquire, release, onOpenRequested } = hollarvineDesktop.browserGuest;

/** Each case has web sites of its own, and so has each user. */
export function BrowserTab() {
  const browsingScope = desk.value.workspaces.active?.id ?? 'overview';
  const userId = user.value?.userId;
  const [lease, setLease] = useState<BrowserGuestLease | null>(null);
  const firstLease = useRef<BrowserGuestLease | null>(null);
  useEffect(() => {
    const acquired = acquire(browsingScope);
    acquired.then(setLease, notifyFailure);
    return () => {
      setLease(null);
      acquired.then((given) => release(given.lease)).catch(() => {});
    };
  }, [browsingScope, userId]);
  firstLease.current ??= lease;
  return lease && <Browser key={lease.lease} lease={lease} isOpenedByUser={lease === firstLease.current} />;
}

interface BrowserProps {
  readonly lease: BrowserGuestLease;
  /** By the user, who wants to type an address. Another case only brings a new page along. */
  readonly isOpenedByUser: boolean;
}

function Browser({ lease, isOpenedByUser }: BrowserProps) {
  const container = useRef<HTMLElement>(null);
  const address = useRef<HTMLInputElement>(null);
  const view = useRef<WebView>(null);

  // Before anybody can type an address: there must be something to show it.
  useLayoutEffect(() => {
    view.current = createView(lease);
    view.current.addEventListener('did-navigate', (event) => {
      const { url } = event as Event & { url: string };
      if (!url.startsWith('http')) return;
      // It stands behind what was typed until the user has gone on to the page itself.
      address.current!.defaultValue = url;
      if (document.activeElement === view.current) address.current!.form!.reset();
    });
    // The shell leaves the place white then.
    view.current.addEventListener('did-fail-load', (event) => {
      const { errorCode, isMainFrame } = event as Event & { errorCode: number; isMainFrame: boolean };
      if (isMainFrame && errorCode !== LOAD_ABORTED) notify('打不开这个网页，请检查网址和网络');
    });
    container.current!.append(view.current);
    if (isOpenedByUser) address.current!.focus();
    // A link that asks for a window of its own opens in the same place.
    return onOpenRequested((request) => {
      if (request.lease === lease.lease) view.current!.loadURL(request.url);
    });
  }, [lease, isOpenedByUser]);

  const visit = (event: Event) => {
    event.preventDefault();
    const typed = address.current!.value.trim();
    address.current!.defaultValue = typed;
    address.current!.form!.reset();
    view.current!.loadURL(/^https?:/i.test(typed) ? typed : `https://${typed}`);
  };
  return (
    <aside class="browser" aria-label="浏览器" ref={container}>
      <form onSubmit={visit}>
        <input
          ref={address}
          name="address"
          placeholder="输入网址"
          aria-label="网址"
          autocomplete="off"
          required
        />
        <button type="button" onClick={() => closeTab('browser')}>
          关闭
        </button>
      </form>
    </aside>
  );
}

function createView({ lease, partition }: BrowserGuestLease): WebView {
  const view = document.createElement('webview') as WebView;
  view.className = 'page';
  view.setAttribute('partition', partition);
  view.setAttribute('src', `about:blank#${lease}`);
  // Without this the shell drops the page's requests for windows before the host hears of them.
  view.setAttribute('allowpopups', '');
  return view;
}
