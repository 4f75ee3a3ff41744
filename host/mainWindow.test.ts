import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, type TestContext, test } from 'node:test';
import { SHELL_CHANNELS } from '#shared/shellChannels.ts';
import { createTestClock } from './common/testClock.ts';
import { settled, startRecorded, type TestShellOptions } from './startup/testShell.ts';

const UI = 'http://localhost:5173';

beforeEach((t) => {
  const { mock } = t as TestContext;
  mock.method(console, 'log', () => {});
  mock.method(console, 'error', () => {});
  mock.method(console, 'warn', () => {});
  mock.timers.enable({ apis: ['setTimeout'] });
});

/** Starts the host, waits for its window and clears the list of recorded calls. */
async function startWithWindow(run: TestShellOptions = {}) {
  const host = startRecorded(run);
  await host.becomeReady();
  host.calls.length = 0;
  return Object.assign(host, { window: host.windows[0] });
}

test('addresses of the UI stay in the application, other web addresses open in the system browser', async () => {
  using host = await startWithWindow();
  const { webContents } = host.window;
  const callsByUrl: [string, string[]][] = [
    ['https://court.example/a', ['browser https://court.example/a']],
    ['http://localhost:5173@example.org/', ['browser http://localhost:5173@example.org/']],
    ['mailto:clerk@court.example', []],
    ['file:///etc/passwd', []],
  ];
  function emitNavigation(event: string, url: string, isMainFrame = true): string[] {
    host.calls.length = 0;
    webContents.emit(event, { url, isMainFrame, preventDefault: () => host.calls.push('cancelled') });
    return [...host.calls];
  }
  for (const [url, expected] of callsByUrl) {
    host.calls.length = 0;
    assert.deepEqual(webContents.openWindow({ url }), { action: 'deny' });
    assert.deepEqual(host.calls, expected);
    assert.deepEqual(emitNavigation('will-navigate', url), ['cancelled', ...expected]);
    assert.deepEqual(emitNavigation('will-redirect', url), ['cancelled', ...expected]);
  }
  host.calls.length = 0;
  webContents.openWindow({ url: `${UI}/cases/7` });
  assert.deepEqual(host.calls, [`push desktop:open-in-window ${UI}/cases/7`]);
  assert.deepEqual(emitNavigation('will-navigate', `${UI}/cases/7`), []);
  assert.deepEqual(emitNavigation('will-redirect', 'https://court.example/frame', false), []);
  assert.equal(webContents.userAgent, 'Mozilla/5.0 Chrome/150.0 Safari/537.36');
});

test('the window is shown when its page is ready, or after 2.5 seconds at the latest', async (t) => {
  using host = await startWithWindow({ loadURL: () => new Promise(() => {}) });
  t.mock.timers.tick(2499);
  assert.deepEqual(host.calls, []);
  t.mock.timers.tick(1);
  assert.deepEqual(host.calls, ['show', 'focus']);
  host.window.emit('ready-to-show');
  assert.deepEqual(host.calls.slice(2), ['show', 'focus']);
});

test('a maximised window is maximised again after a restart, but only once its page is ready', async () => {
  const stateFileIn = (folder: string) => path.join(folder, 'window-state.json');
  using host = startRecorded({
    prepare(folder) {
      mkdirSync(path.join(folder, 'Hollarvine-Dev'));
      writeFileSync(stateFileIn(path.join(folder, 'Hollarvine-Dev')), '{"maximized":true}');
    },
  });
  await host.becomeReady();
  const window = host.windows[0];
  const revealCalls = () => host.calls.filter((call) => /^(maximize|show|focus)$/.test(call));
  window.emit('close', { preventDefault() {} });
  assert.equal(readFileSync(stateFileIn(host.userData()), 'utf8'), '{"maximized":true}');
  assert.deepEqual(revealCalls(), []);
  window.emit('ready-to-show');
  assert.deepEqual(revealCalls(), ['maximize', 'focus']);
});

test('a page that fails to load is reported, unless the load was cancelled or the window closed', async () => {
  const abortedError = Object.assign(new Error('ERR_ABORTED'), { errno: -3 });
  const refusedError = Object.assign(new Error('ERR_CONNECTION_REFUSED'), { errno: -102, stack: '' });
  const boxCallsIn = (calls: string[]) => calls.filter((call) => call.startsWith('box'));
  for (const [error, expected] of [
    [abortedError, []],
    [refusedError, [`box Hollarvine 无法启动 ERR_CONNECTION_REFUSED\n地址: ${UI}/`]],
  ] as const) {
    using host = startRecorded({ loadURL: () => Promise.reject(error) });
    await host.becomeReady();
    assert.deepEqual(boxCallsIn(host.calls), expected);
  }

  using closed = startRecorded({
    async loadURL() {
      closed.windows[0].webContents.isDestroyed = () => true;
      throw refusedError;
    },
  });
  await closed.becomeReady();
  assert.deepEqual(boxCallsIn(closed.calls), []);

  using host = await startWithWindow();
  const emitFailedLoad = (code: number, isMainFrame: boolean) =>
    host.window.webContents.emit('did-fail-load', {}, code, 'ERR_FAILED', `${UI}/cases`, isMainFrame);
  emitFailedLoad(-3, true);
  emitFailedLoad(-2, false);
  assert.deepEqual(boxCallsIn(host.calls), []);
  emitFailedLoad(-2, true);
  assert.deepEqual(boxCallsIn(host.calls), [
    `box Hollarvine 无法启动 页面加载失败 (-2) ERR_FAILED\n${UI}/cases`,
  ]);
});

test('if the index page is missing, the user gets an error message and no window opens', async () => {
  using host = startRecorded({ env: { MORVELIN_RENDERER_URL: '', MORVELIN_ELECTRON_DEV: '1' } });
  await host.becomeReady();
  assert.equal(host.windows.length, 0);
  assert.match(host.calls.at(-1)!, /^box Hollarvine 无法启动 找不到桌面页面文件: .*index\.html$/);
});

test('desktop requests from the page are answered; other senders and invalid values are refused', async () => {
  using host = await startWithWindow({ platform: 'win32' });
  const { webContents } = host.window;
  const fromPage = { sender: webContents, senderFrame: webContents.mainFrame };
  const sendRequest = async (channel: string, payload?: unknown, event: object = fromPage) =>
    host.requests.get(`desktop:${channel}`)!(event, payload);

  assert.equal(await sendRequest('getVersion'), '1.2.3');
  assert.deepEqual(await sendRequest('closeBehavior:set', 'quit'), {
    supported: true,
    closeBehavior: 'quit',
  });
  assert.deepEqual(await sendRequest('closeBehavior:get'), { supported: true, closeBehavior: 'quit' });
  await assert.rejects(sendRequest('closeBehavior:set', 'Quit'), { message: 'Invalid close behavior' });
  for (const url of ['javascript:alert(1)', 'file:///etc/passwd', 42]) {
    await assert.rejects(sendRequest('openExternal', url), { message: 'Invalid external url' });
  }
  assert.equal(await sendRequest('openExternal', 'https://court.example/'), undefined);
  assert.deepEqual(host.calls, ['browser https://court.example/']);

  const subFrame = { sender: webContents, senderFrame: { url: `${UI}/` } };
  const unanswered = Object.values(SHELL_CHANNELS).filter((channel) => !host.requests.has(channel));
  assert.deepEqual(unanswered, []);
  for (const channel of host.requests.keys().filter((name) => name.startsWith('desktop:'))) {
    const request = sendRequest(channel.replace('desktop:', ''), undefined, subFrame);
    await assert.rejects(request, { message: 'Untrusted window chrome caller' });
  }

  using withoutTray = await startWithWindow();
  const pageWithoutTray = withoutTray.window.webContents;
  const answer = withoutTray.requests.get('desktop:closeBehavior:set')!(
    { sender: pageWithoutTray, senderFrame: pageWithoutTray.mainFrame },
    'nonsense',
  );
  assert.deepEqual(answer, { supported: false });
  await settled();
});

test('a crashed page is reloaded, but at most 3 times a minute', async () => {
  const clock = createTestClock();
  using host = await startWithWindow({ clock });
  const countReloadsAfterCrashes = (count: number): number => {
    host.calls.length = 0;
    for (let crash = 0; crash < count; crash += 1)
      host.window.webContents.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 });
    return host.calls.filter((call) => call === 'reload').length;
  };
  assert.equal(countReloadsAfterCrashes(4), 3);
  await clock.advance(60_000);
  assert.equal(countReloadsAfterCrashes(1), 1);
});
