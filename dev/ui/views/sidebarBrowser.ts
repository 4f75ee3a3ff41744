// A small web browser beside the work. Its page runs apart from this one and can't reach it.
import { h } from '../dom.ts';
import { hollarvineDesktop } from '../host.ts';

interface Lease {
  lease: string;
  partition: string;
}

/** The element in which the shell shows a page of its own process. */
interface WebView extends HTMLElement {
  loadURL(url: string): unknown;
}

const { acquire, release, onOpenRequested } = hollarvineDesktop.browserGuest;

export function sidebarBrowser(): HTMLElement {
  const address = h('input', { name: 'address', placeholder: '输入网址', ariaLabel: '网址', required: true });
  const form = h('form', { hidden: true }, address, h('button', { type: 'button', onclick: close }, '关闭'));
  const opener = h('button', { className: 'opener', type: 'button', onclick: open }, '浏览器');
  const panel = h('aside', { className: 'browser' }, opener, form);
  let current: { lease: string; view: WebView } | null = null;

  async function open(): Promise<void> {
    opener.disabled = true;
    const lease = (await acquire('overview')) as Lease;
    const view = createView(lease);
    view.addEventListener('did-navigate', (event) => {
      const { url } = event as Event & { url: string };
      if (url.startsWith('http')) address.value = url;
    });
    current = { lease: lease.lease, view };
    panel.append(view);
    show(true);
  }

  function close(): void {
    if (current) void release(current.lease);
    current?.view.remove();
    current = null;
    show(false);
  }

  function show(isOpen: boolean): void {
    opener.hidden = isOpen;
    opener.disabled = false;
    form.hidden = !isOpen;
    if (isOpen) address.focus();
  }

  form.onsubmit = (event) => {
    event.preventDefault();
    const typed = address.value.trim();
    current?.view.loadURL(/^https?:/i.test(typed) ? typed : `https://${typed}`);
  };
  // A link that asks for a window of its own opens in the same place.
  onOpenRequested((given) => {
    const { lease, url } = given as { lease: string; url: string };
    if (lease === current?.lease) current.view.loadURL(url);
  });
  return panel;
}

function createView({ lease, partition }: Lease): WebView {
  const view = document.createElement('webview') as WebView;
  view.className = 'page';
  view.setAttribute('partition', partition);
  view.setAttribute('src', `about:blank#${lease}`);
  // Without this the shell drops the page's requests for windows before the host hears of them.
  view.setAttribute('allowpopups', '');
  return view;
}
