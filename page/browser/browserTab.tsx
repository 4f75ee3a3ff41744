// A small web browser beside the conversation. Web pages run in a process of their own and can't access this page.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { BrowserGuestLease } from '#shared/shellRequests.ts';
import { user } from '../account/account.ts';
import { desk } from '../activeWorkspace.ts';
import { notify, notifyFailure } from '../common/notices.ts';
import { hollarvineDesktop } from '../host.ts';
import { closeTab } from '../tabs.ts';

/** Electron's `<webview>` element. It shows a web page that runs in a process of its own. */
interface WebView extends HTMLElement {
  loadURL(url: string): unknown;
}

/** Electron's error code if the user leaves a page while it is loading, or if the link is a download. */
const LOAD_ABORTED = -3;

const { acquire, release, onOpenRequested } = hollarvineDesktop.browserGuest;

/** Each workspace has its own cookies. They are lost when the user signs out. */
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
  /** True if the user has just opened the tab. False if this browser replaces that of another workspace. */
  readonly isOpenedByUser: boolean;
}

function Browser({ lease, isOpenedByUser }: BrowserProps) {
  const container = useRef<HTMLElement>(null);
  const address = useRef<HTMLInputElement>(null);
  const view = useRef<WebView>(null);

  // This is a layout effect, so that the web view exists before the user can submit an address.
  useLayoutEffect(() => {
    view.current = createView(lease);
    view.current.addEventListener('did-navigate', (event) => {
      const { url } = event as Event & { url: string };
      if (!url.startsWith('http')) return;
      // If the user is typing an address, `defaultValue` doesn't overwrite it. If he is already using the web page,
      // `reset` replaces his text.
      address.current!.defaultValue = url;
      if (document.activeElement === view.current) address.current!.form!.reset();
    });
    // If a page can't be loaded, the web view stays white, so tell the user.
    view.current.addEventListener('did-fail-load', (event) => {
      const { errorCode, isMainFrame } = event as Event & { errorCode: number; isMainFrame: boolean };
      if (isMainFrame && errorCode !== LOAD_ABORTED) notify('打不开这个网页，请检查网址和网络');
    });
    container.current!.append(view.current);
    if (isOpenedByUser) address.current!.focus();
    // A link that would open a new window is opened in this web view instead.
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
  // Without this attribute, Electron ignores links that open a new window, and the host never learns of them.
  view.setAttribute('allowpopups', '');
  return view;
}
