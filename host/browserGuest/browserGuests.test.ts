import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { BrowserWindow, HandlerDetails } from 'electron';
import type { Shell } from '../common/platform.ts';
import { type BrowserGuestLease, createBrowserGuestHost } from './browserGuests.ts';

const UI = 'tqxapp://bundle';

class Page extends EventEmitter {
  isGone = false;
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

/** Emits an event that can be held back, and tells whether it was. */
function isHeldBack(source: EventEmitter, name: string, details: object = {}, ...args: unknown[]): boolean {
  let heldBack = false;
  const preventDefault = () => {
    heldBack = true;
  };
  source.emit(name, { ...details, preventDefault }, ...args);
  return heldBack;
}

/** What a partition has been told to answer. */
class Partition extends EventEmitter {
  readonly answers: Record<string, (...args: never[]) => unknown> = {};
  setPermissionRequestHandler = this.#keeper('permission request');
  setPermissionCheckHandler = this.#keeper('permission check');
  setDevicePermissionHandler = this.#keeper('device');
  setDisplayMediaRequestHandler = this.#keeper('screen');
  webRequest = { onBeforeRequest: this.#keeper('network request') };
  #keeper(name: string) {
    return (handler: (...args: never[]) => unknown) => {
      this.answers[name] = handler;
    };
  }
  ask = (name: string, ...args: unknown[]) =>
    new Promise((resolve) => (this.answers[name] as (...args: unknown[]) => void)(...args, resolve));
}

function openWindowWithGuests() {
  const requests = new Map<string, (event: object, payload: unknown) => unknown>();
  const partitions = new Map<string, Partition>();
  const shell = {
    app: { isPackaged: true },
    ipcMain: { handle: (channel: string, listener: () => unknown) => requests.set(channel, listener) },
    session: {
      fromPartition(name: string) {
        const partition = new Partition();
        partitions.set(name, partition);
        return partition;
      },
    },
  };
  const owner = new Page();
  const user: { signIn: number | null } = { signIn: 1 };
  const bind = createBrowserGuestHost(
    shell as unknown as Shell,
    () => UI,
    () => user.signIn,
  );
  bind({ isDestroyed: () => false, webContents: owner } as unknown as BrowserWindow);

  async function ask(name: string, payload: unknown, sender = owner): Promise<BrowserGuestLease> {
    const event = { sender, senderFrame: sender.mainFrame };
    return requests.get(`morvelin:browser-guest-${name}`)!(event, payload) as BrowserGuestLease;
  }
  /** The page embeds a guest; answers the settings that it gets, or null where it is turned away. */
  function attach(src: string, partition: string): Record<string, unknown> | null {
    const settings = {
      nodeIntegration: true,
      preload: '/own.js',
      disablePopups: false,
      partition: 'persist:x',
    };
    const attributes = { src, partition, httpreferrer: 'https://court.example/' };
    if (isHeldBack(owner, 'will-attach-webview', {}, settings, attributes)) return null;
    assert.equal('httpreferrer' in attributes, false);
    return settings;
  }
  function receive(lease: string): Page {
    const guest = new Page(`about:blank#${lease}`);
    owner.emit('did-attach-webview', {}, guest);
    guest.emit('dom-ready');
    return guest;
  }
  return { owner, partitions, user, ask, attach, receive };
}

test('a lease lets one guest in, with none of the settings that the page asked for', async () => {
  const { ask, attach, receive } = openWindowWithGuests();
  const { lease, partition } = await ask('acquire', 'case-7');
  const other = await ask('acquire', 'case-8');
  assert.equal((await ask('acquire', 'case-7')).partition, partition);
  assert.notEqual(other.partition, partition);
  assert.match(partition, /^morvelin-sidebar-browser-[0-9a-f-]{36}$/);

  assert.equal(attach('about:blank#', partition), null);
  assert.equal(attach(`about:blank#${lease}`, other.partition), null);
  assert.equal(attach(`https://court.example/#${lease}`, partition), null);
  const settings = attach(`about:blank#${lease}`, partition)!;
  assert.equal('preload' in settings, false);
  const { nodeIntegration, sandbox, devTools, disablePopups } = settings;
  assert.deepEqual(
    { nodeIntegration, sandbox, devTools, disablePopups, partition: settings['partition'] },
    { nodeIntegration: false, sandbox: true, devTools: false, disablePopups: false, partition },
  );
  assert.equal(attach(`about:blank#${lease}`, partition), null, 'used');

  assert.equal(receive(lease).isGone, false);
  assert.equal(receive(lease).isGone, true, 'a second guest');
  assert.equal(receive('unknown').isGone, true);
});

test("whoever signs in next is signed in to none of the former user's web sites", async () => {
  const { ask, user } = openWindowWithGuests();
  const partitions = new Set<string>();
  for (const signIn of [1, null, 2, null]) {
    user.signIn = signIn;
    partitions.add((await ask('acquire', 'overview')).partition);
  }
  assert.equal(partitions.size, 4);
});

test('a guest opens no window, gets no permission and stays on the web', async () => {
  const { owner, partitions, ask, receive } = openWindowWithGuests();
  const { lease, partition } = await ask('acquire', 'case-7');
  const guest = receive(lease);

  for (const details of [
    { url: 'https://court.example' },
    { url: 'https://court.example/form', postBody: { data: [], contentType: 'text/plain' } },
    { url: 'file:///etc/passwd' },
    { url: `${UI}/index.html` },
  ]) {
    assert.deepEqual(guest.openWindow(details), { action: 'deny' });
  }
  const url = 'https://court.example/';
  assert.deepEqual(owner.pushes, [['morvelin:browser-open-requested', { lease, url }]]);

  for (const event of ['will-navigate', 'will-redirect']) {
    assert.equal(isHeldBack(guest, event, { url, isMainFrame: true }), false);
    assert.equal(isHeldBack(guest, event, { url: `${UI}/`, isMainFrame: true }), true);
    assert.equal(isHeldBack(guest, event, { url: 'about:blank', isMainFrame: false }), false);
  }
  assert.equal(isHeldBack(guest, 'will-attach-webview'), true);
  let credentials: unknown[] | null = null;
  const logIn = (...given: unknown[]) => {
    credentials = given;
  };
  assert.equal(isHeldBack(guest, 'login', {}, {}, {}, logIn), true);
  assert.deepEqual(credentials, []);

  const session = partitions.get(partition)!;
  assert.equal(await session.ask('permission request', guest, 'media'), false);
  assert.equal(session.answers['permission check'](), false);
  assert.equal(session.answers['device'](), false);
  assert.equal(await session.ask('screen', {}), null);
  assert.deepEqual(await session.ask('network request', { url: `${UI}/` }), { cancel: true });
  assert.deepEqual(await session.ask('network request', { url }), { cancel: false });
  assert.equal(isHeldBack(session, 'will-download'), true);
});

test('a lease ends with its guest, on release, and when its page leaves or breaks down', async () => {
  const { owner, ask, attach, receive } = openWindowWithGuests();
  for (const [emitter, event] of [
    ['guest', 'destroyed'],
    ['owner', 'did-navigate'],
    ['owner', 'render-process-gone'],
    ['owner', 'destroyed'],
  ] as const) {
    const { lease, partition } = await ask('acquire', 'case-7');
    const guest = receive(lease);
    (emitter === 'guest' ? guest : owner).emit(event);
    assert.equal(attach(`about:blank#${lease}`, partition), null, event);
    if (emitter === 'owner') assert.equal(guest.isGone, true, event);
  }

  const { lease } = await ask('acquire', 'case-7');
  const guest = receive(lease);
  let isDestroyed = false;
  guest.once('destroyed', () => {
    isDestroyed = true;
  });
  const released = ask('release', lease);
  await ask('release', lease);
  assert.equal(isDestroyed, false);
  await released;
  assert.equal(isDestroyed, true);
});

test('only the main window may ask, and only with sense', async () => {
  const { ask } = openWindowWithGuests();
  const gone = new Page();
  gone.isGone = true;
  await assert.rejects(ask('acquire', 'case-7', gone), { message: 'browser guest: owner destroyed' });
  for (const name of ['acquire', 'release']) {
    await assert.rejects(ask(name, 'case-7', new Page()), { message: 'Untrusted window chrome caller' });
  }
  await ask('acquire', 'k'.repeat(4096));
  for (const key of ['', 'k'.repeat(4097), 7]) {
    await assert.rejects(ask('acquire', key), { message: 'browser guest: a workspace identity is required' });
  }
  await assert.rejects(ask('release', null), { message: 'browser guest: invalid lease' });
});
