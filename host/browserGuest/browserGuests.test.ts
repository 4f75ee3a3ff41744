import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { BrowserWindow, HandlerDetails } from 'electron';
import type { Shell } from '../common/platform.ts';
import { type BrowserGuestLease, createBrowserGuestHost } from './browserGuests.ts';

const UI = 'tqxapp://bundle';

/**
 * Plays both the main window's page and the guests. `close` sets `isGone` at once but emits
 * `destroyed` in a later turn of the event loop, so a test can observe the time between the two.
 */
class Page extends EventEmitter {
  isGone = false;
  /**
   * Each page claims the UI's address, even a foreign one. If the host refuses such a page as a
   * caller, the address cannot be the reason.
   */
  readonly mainFrame = { url: `${UI}/` };
  readonly pushes: unknown[] = [];
  openWindow = (_details: Partial<HandlerDetails>): unknown => null;
  readonly url: string;
  constructor(url = '') {
    super();
    this.url = url;
  }
  getURL = () => this.url;
  isDestroyed = () => this.isGone;
  send = (...push: unknown[]) => void this.pushes.push(push);
  setWindowOpenHandler = (handler: typeof this.openWindow) => {
    this.openWindow = handler;
  };
  close = () => {
    this.isGone = true;
    setImmediate(() => this.emit('destroyed'));
  };
}

/** Emits an event. Returns true if a listener has called `preventDefault`. */
function emitAndCheckPrevented(
  source: EventEmitter,
  name: string,
  details: object = {},
  ...args: unknown[]
): boolean {
  let isPrevented = false;
  const preventDefault = () => {
    isPrevented = true;
  };
  // `emit` runs the listeners before it returns, so the flag is final here. A listener that calls
  // `preventDefault` after an `await` would be too late.
  source.emit(name, { ...details, preventDefault }, ...args);
  return isPrevented;
}

/** Stands in for an Electron session, and records the handlers that are set on it. */
class Partition extends EventEmitter {
  readonly handlers: Record<string, (...args: never[]) => unknown> = {};
  setPermissionRequestHandler = this.#createSetter('permission request');
  setPermissionCheckHandler = this.#createSetter('permission check');
  setDevicePermissionHandler = this.#createSetter('device');
  setDisplayMediaRequestHandler = this.#createSetter('screen');
  webRequest = { onBeforeRequest: this.#createSetter('network request') };
  #createSetter(name: string) {
    return (handler: (...args: never[]) => unknown) => {
      this.handlers[name] = handler;
    };
  }
  /**
   * Adds `resolve` as the last argument, where these Electron handlers expect their callback. The
   * promise gives what the handler passes to it, and stays pending if it never calls back.
   * Handlers that answer with a return value are called directly through `handlers`.
   */
  callHandler = (name: string, ...args: unknown[]) =>
    new Promise((resolve) => (this.handlers[name] as (...args: unknown[]) => void)(...args, resolve));
}

function openWindowWithGuests() {
  const requests = new Map<string, (event: object, payload: unknown) => unknown>();
  const partitions = new Map<string, Partition>();
  const shell = {
    app: { isPackaged: true },
    ipcMain: { handle: (channel: string, listener: () => unknown) => requests.set(channel, listener) },
    session: {
      // Makes a new object on each call, whereas Electron returns the same session for the same
      // name. The map keeps the latest one, so the handlers must be set on that object.
      fromPartition(name: string) {
        const partition = new Partition();
        partitions.set(name, partition);
        return partition;
      },
    },
  };
  const owner = new Page();
  // The host gets a function that reads this object, so a test can change the user after the
  // window is bound.
  const user: { signIn: number | null } = { signIn: 1 };
  const bindWindow = createBrowserGuestHost(
    shell as unknown as Shell,
    () => UI,
    () => user.signIn,
  );
  bindWindow({ isDestroyed: () => false, webContents: owner } as unknown as BrowserWindow);

  // Being `async` turns an error thrown by the listener into a rejected promise, which
  // `assert.rejects` needs. The listener itself still runs before this function returns.
  async function sendRequest(name: string, payload: unknown, sender = owner): Promise<BrowserGuestLease> {
    const event = { sender, senderFrame: sender.mainFrame };
    return requests.get(`morvelin:browser-guest-${name}`)!(event, payload) as BrowserGuestLease;
  }
  /** Embeds a guest page, as the UI does. Returns the guest's settings, or null if the guest was refused. */
  function embedGuest(src: string, partition: string): Record<string, unknown> | null {
    // These are settings that a guest must not keep. The host has to change this very object,
    // since Electron reads it after the event.
    const settings = {
      nodeIntegration: true,
      preload: '/own.js',
      disablePopups: false,
      partition: 'persist:x',
    };
    const attributes = { src, partition, httpreferrer: 'https://court.example/' };
    if (emitAndCheckPrevented(owner, 'will-attach-webview', {}, settings, attributes)) return null;
    assert.equal('httpreferrer' in attributes, false);
    return settings;
  }
  // Doesn't go through `embedGuest`, so a test can load a guest directly, even with an unknown
  // lease. The host can link the page to its lease only by the part of the URL after `#`.
  function loadGuest(lease: string): Page {
    const guest = new Page(`about:blank#${lease}`);
    owner.emit('did-attach-webview', {}, guest);
    guest.emit('dom-ready');
    return guest;
  }
  return { owner, partitions, user, sendRequest, embedGuest, loadGuest };
}

test('each lease allows one guest page, and the page gets only the fixed settings for guests', async () => {
  const { sendRequest, embedGuest, loadGuest } = openWindowWithGuests();
  const { lease, partition } = await sendRequest('acquire', 'case-7');
  const other = await sendRequest('acquire', 'case-8');
  // The same workspace shares one partition, so its pages share cookies, while another workspace
  // gets its own.
  assert.equal((await sendRequest('acquire', 'case-7')).partition, partition);
  assert.notEqual(other.partition, partition);
  // The name doesn't start with `persist:`, so Electron keeps the partition's data in memory only.
  assert.match(partition, /^morvelin-sidebar-browser-[0-9a-f-]{36}$/);

  // Refused are a URL without a lease, a lease with another workspace's partition, and a lease on
  // a page other than `about:blank`. These attempts don't use up the lease, since the next one
  // succeeds.
  assert.equal(embedGuest('about:blank#', partition), null);
  assert.equal(embedGuest(`about:blank#${lease}`, other.partition), null);
  assert.equal(embedGuest(`https://court.example/#${lease}`, partition), null);
  const settings = embedGuest(`about:blank#${lease}`, partition)!;
  assert.equal('preload' in settings, false);
  const { nodeIntegration, sandbox, devTools, disablePopups } = settings;
  assert.deepEqual(
    { nodeIntegration, sandbox, devTools, disablePopups, partition: settings['partition'] },
    { nodeIntegration: false, sandbox: true, devTools: false, disablePopups: false, partition },
  );
  assert.equal(embedGuest(`about:blank#${lease}`, partition), null, 'a lease cannot be used twice');

  assert.equal(loadGuest(lease).isGone, false);
  assert.equal(loadGuest(lease).isGone, true, 'a second guest is closed');
  assert.equal(loadGuest('unknown').isGone, true);
});

test("a new user doesn't get the cookies of the previous user's web sites", async () => {
  const { sendRequest, user } = openWindowWithGuests();
  const partitions = new Set<string>();
  // The workspace key stays the same, so only the sign-in can make the partitions differ. Four
  // distinct names also mean that the second signed-out period doesn't get the partition of the
  // first.
  for (const signIn of [1, null, 2, null]) {
    user.signIn = signIn;
    partitions.add((await sendRequest('acquire', 'overview')).partition);
  }
  assert.equal(partitions.size, 4);
});

test('a guest cannot open windows, get permissions, download files or open the application itself', async () => {
  const { owner, partitions, sendRequest, loadGuest } = openWindowWithGuests();
  const { lease, partition } = await sendRequest('acquire', 'case-7');
  const guest = loadGuest(lease);

  // All four are denied as windows, but the first is handed to the UI, which may open it itself.
  // That message carries only a lease and a URL, so the form data of the second would be lost.
  for (const details of [
    { url: 'https://court.example' },
    { url: 'https://court.example/form', postBody: { data: [], contentType: 'text/plain' } },
    { url: 'file:///etc/passwd' },
    { url: `${UI}/index.html` },
  ]) {
    assert.deepEqual(guest.openWindow(details), { action: 'deny' });
  }
  const url = 'https://court.example/';
  // The address has gained a final slash, so the host pushes the parsed URL and not the guest's
  // text.
  assert.deepEqual(owner.pushes, [['morvelin:browser-open-requested', { lease, url }]]);

  for (const event of ['will-navigate', 'will-redirect']) {
    assert.equal(emitAndCheckPrevented(guest, event, { url, isMainFrame: true }), false);
    assert.equal(emitAndCheckPrevented(guest, event, { url: `${UI}/`, isMainFrame: true }), true);
    assert.equal(emitAndCheckPrevented(guest, event, { url: 'about:blank', isMainFrame: false }), false);
  }
  assert.equal(emitAndCheckPrevented(guest, 'will-attach-webview'), true);
  // Null means that the callback was never called. An empty list means that it was called without
  // credentials, which makes Electron cancel the login.
  let credentials: unknown[] | null = null;
  const logIn = (...given: unknown[]) => {
    credentials = given;
  };
  assert.equal(emitAndCheckPrevented(guest, 'login', {}, {}, {}, logIn), true);
  assert.deepEqual(credentials, []);

  const session = partitions.get(partition)!;
  assert.equal(await session.callHandler('permission request', guest, 'media'), false);
  assert.equal(session.handlers['permission check'](), false);
  assert.equal(session.handlers['device'](), false);
  assert.equal(await session.callHandler('screen', {}), null);
  // The navigation events above don't cover images, scripts and other requests within a page, so
  // the session blocks the app's own address as well.
  assert.deepEqual(await session.callHandler('network request', { url: `${UI}/` }), { cancel: true });
  assert.deepEqual(await session.callHandler('network request', { url }), { cancel: false });
  assert.equal(emitAndCheckPrevented(session, 'will-download'), true);
});

test('a lease ends when its guest closes, when it is released, and when the UI reloads or crashes', async () => {
  const { owner, sendRequest, embedGuest, loadGuest } = openWindowWithGuests();
  // Each round gets a new lease from the same window, so the host must still work after the
  // previous event. `destroyed` is only emitted here, which leaves `isGone` false on the guest;
  // that is why the last check is limited to the owner's events.
  for (const [emitter, event] of [
    ['guest', 'destroyed'],
    ['owner', 'did-navigate'],
    ['owner', 'render-process-gone'],
    ['owner', 'destroyed'],
  ] as const) {
    const { lease, partition } = await sendRequest('acquire', 'case-7');
    const guest = loadGuest(lease);
    (emitter === 'guest' ? guest : owner).emit(event);
    assert.equal(embedGuest(`about:blank#${lease}`, partition), null, event);
    if (emitter === 'owner') assert.equal(guest.isGone, true, event);
  }

  const { lease } = await sendRequest('acquire', 'case-7');
  const guest = loadGuest(lease);
  let isDestroyed = false;
  guest.once('destroyed', () => {
    isDestroyed = true;
  });
  // The first release waits until the guest is really destroyed. The second finds the lease
  // already being released and returns without waiting, so `isDestroyed` is still false after it.
  const released = sendRequest('release', lease);
  await sendRequest('release', lease);
  assert.equal(isDestroyed, false);
  await released;
  assert.equal(isDestroyed, true);
});

test('leases are refused to pages other than the main window, and for invalid workspace keys', async () => {
  const { sendRequest } = openWindowWithGuests();
  const destroyedPage = new Page();
  destroyedPage.isGone = true;
  // This page is also foreign to the window, so the message shows that the host checks for a
  // destroyed sender first.
  await assert.rejects(sendRequest('acquire', 'case-7', destroyedPage), {
    message: 'browser guest: owner destroyed',
  });
  for (const name of ['acquire', 'release']) {
    await assert.rejects(sendRequest(name, 'case-7', new Page()), {
      message: 'Untrusted window chrome caller',
    });
  }
  // A key may have 1 to 4096 characters. This one is just within the limit, and the loop below
  // tries one character more, an empty key and a number.
  await sendRequest('acquire', 'k'.repeat(4096));
  for (const key of ['', 'k'.repeat(4097), 7]) {
    await assert.rejects(sendRequest('acquire', key), {
      message: 'browser guest: a workspace identity is required',
    });
  }
  await assert.rejects(sendRequest('release', null), { message: 'browser guest: invalid lease' });
});
