/*
 * Runs the host's start, restart and shutdown against a recording replacement of Electron and
 * checks the calls that the host makes. `startRecorded` runs the synchronous first steps at once,
 * `becomeReady` then lets the services and the window start, and the tests emit Electron's later
 * events by hand. What happened is read from `host.calls`, a single list in order of time, which
 * several tests empty before the part that they examine. `settled` lets pending promises finish
 * before a check, and `using` removes the temporary folder at the end of the block.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, test } from 'node:test';
import { programPathOf } from './quit.ts';
import { settled, startRecorded, type TestShellOptions } from './testShell.ts';

beforeEach((t) => {
  const { mock } = t as import('node:test').TestContext;
  mock.method(console, 'log', () => {});
  // Timers of the host don't fire by themselves during a test. `setImmediate` must stay real,
  // because `settled` waits with it.
  mock.timers.enable({ apis: ['setTimeout'] });
});

test('services are created after the services that they need', async () => {
  using host = startRecorded();
  // The switches have a test of their own below.
  const callsOnLoad = host.calls.filter((call) => !call.startsWith('switch'));
  assert.deepEqual(callsOnLoad, [
    'app scheme',
    'createBrowserGuestHost',
    'lock',
    'createWindowChromeHandlers',
    'createTrayLogger',
    'createTrayLifecycle',
  ]);
  // The list must be emptied in place: the recorder keeps pushing to this same array.
  host.calls.length = 0;
  await host.becomeReady();
  const callsOnReady = host.calls.filter((call) => !call.startsWith('resolve') && !call.startsWith('get'));
  assert.deepEqual(callsOnReady.slice(0, 10), [
    'initLocalWorkspace',
    'initDshSidecar',
    'createDeviceAgentBridge',
    'createDshIpcBridge',
    'startGrayscalePolicySync',
    'initDesktopUpdater',
    'proxy system',
    'downloads',
    'menu',
    'window',
  ]);
});

test('hardware acceleration, proxies and the sandbox can be disabled only on Windows', () => {
  // The empty address replaces the one that `startRecorded` sets by default, so the host doesn't
  // take the page from a development server.
  const ownPageEnv: NodeJS.ProcessEnv = { MORVELIN_RENDERER_URL: '', MORVELIN_ELECTRON_DEV: '1' };
  // The drive is written `c:` here and `C:` in `execPath`. The sandbox stays on in the cases that
  // use both, so the comparison has to ignore case.
  const windowsRun = {
    platform: 'win32',
    env: { ...ownPageEnv, SystemDrive: 'c:' },
    execPath: 'C:\\H\\h.exe',
  } as const;
  // Each case changes one thing in the Windows run. With `--enable-gpu`, only the proxy switch
  // remains; with an empty `env`, the default page address is back and the proxy switch
  // disappears; with the program on `D:`, `no-sandbox` is added.
  const cases: [TestShellOptions, string[]][] = [
    [{ env: ownPageEnv }, []],
    [windowsRun, ['no hardware acceleration', 'switch no-proxy-server']],
    [{ ...windowsRun, argv: ['h.exe', '--enable-gpu'] }, ['switch no-proxy-server']],
    [{ ...windowsRun, env: {} }, ['no hardware acceleration']],
    [
      { ...windowsRun, execPath: 'D:\\H\\h.exe' },
      ['no hardware acceleration', 'switch no-proxy-server', 'switch no-sandbox'],
    ],
  ];
  for (const [run, expected] of cases) {
    using host = startRecorded(run);
    // The first call is `app scheme`. What follows, up to the first service, must be switches:
    // three that are set in every run, then those of the case.
    const [lang, bypass, features, ...otherCalls] = host.calls.slice(
      1,
      host.calls.indexOf('createBrowserGuestHost'),
    );
    assert.equal(lang, 'switch lang=zh-CN');
    assert.equal(bypass, 'switch proxy-bypass-list=<local>;<-loopback>;127.0.0.1;localhost;[::1]');
    // Six names in one list: the first, four in between and the last.
    assert.match(
      features!,
      /^switch disable-features=LocalNetworkAccessChecks,(\w+,){4}NetworkServiceSandbox$/,
    );
    assert.deepEqual(otherCalls, expected);
  }
});

test('a development run never uses the data folder of the installed application', (t) => {
  const errorLog = t.mock.method(console, 'error', () => {});
  using developmentHost = startRecorded();
  assert.equal(developmentHost.userData(), path.join(developmentHost.folder, 'Hollarvine-Dev'));

  using refusedHost = startRecorded({
    prepare(folder, env) {
      // This differs from the installed application's `Hollarvine` only in case, and must be
      // refused nevertheless.
      env['MORVELIN_USER_DATA_DIR'] = path.join(folder, 'HOLLARVINE');
    },
  });
  // The recorded `exit` returns to the host, so the short list also proves that the host stops
  // there: it sets no switch and doesn't ask for the lock.
  assert.deepEqual(refusedHost.calls, ['app scheme', 'exit 1']);
  assert.match(
    String(errorLog.mock.calls[0]?.arguments[0]),
    /^\[startup\] MORVELIN_USER_DATA_DIR 配置指向正式应用数据目录，已拒绝启动以保护正式数据\n {2}configured: .+\n {2}resolved: .+$/,
  );
});

test('a second instance quits at once and registers no handlers', () => {
  using host = startRecorded({ hasLock: false });
  // `quit` emits `before-quit`, but no handler is registered that could hold it back. Hence
  // nothing follows.
  assert.deepEqual(host.calls.slice(-2), ['lock', 'quit']);
  assert.deepEqual([host.requests.size, host.app.eventNames(), host.process.eventNames()], [0, [], []]);
});

test('the installed application adds its runtimes to PATH, and does not start if its files are damaged', () => {
  const goodDigest = '9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08'; // of "test"
  function startPackaged(content: string) {
    return startRecorded({
      isPackaged: true,
      env: { MORVELIN_RENDERER_URL: '' },
      prepare(folder, env) {
        // The host creates a data folder only if it isn't the official one. An installed run
        // expects it to exist.
        mkdirSync(path.join(folder, 'Hollarvine'));
        writeFileSync(path.join(folder, 'engine.js'), content);
        // The two lines use both forms of a checksum list: two spaces before the name, or a space
        // and an asterisk.
        writeFileSync(
          path.join(folder, 'manifest.sha256'),
          `${goodDigest}  engine.js\n${goodDigest} *gone.js\n`,
        );
        if (content === 'test') writeFileSync(path.join(folder, 'gone.js'), 'test');
        // One of the runtimes is already in PATH. It must keep its place and not be added a second
        // time, while `node/bin` is put in front.
        env['PATH'] = `/usr/bin:${folder}/python/bin`;
      },
    });
  }

  using intactHost = startPackaged('test');
  assert.equal(
    intactHost.process.env.PATH,
    `${intactHost.folder}/node/bin:/usr/bin:${intactHost.folder}/python/bin`,
  );
  assert.ok(!intactHost.calls.includes('exit 1'));

  using damagedHost = startPackaged('changed');
  // Both problems are listed, so the check must not stop at the first one.
  const message = '安装包关键资源完整性校验失败（共 2 项）：\nhash-mismatch: engine.js\nmissing: gone.js';
  assert.deepEqual(damagedHost.calls.slice(-2), [`box Hollarvine 无法启动 ${message}`, 'exit 1']);
  // The record in the log is a line with the time, then the message, then an empty line.
  const [time, ...record] = readFileSync(
    path.join(damagedHost.userData(), 'startup-error.log'),
    'utf8',
  ).split('\n');
  assert.match(time!, /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/);
  assert.equal(record.join('\n'), `${message}\n\n`);
});

test('the first failure is logged and shown, later ones are only printed on the console', (t) => {
  const errorLog = t.mock.method(console, 'error', () => {});
  using host = startRecorded();
  host.process.emit('uncaughtException', new Error('first'));
  host.process.emit('unhandledRejection', 'second\n  of two lines');
  // An object without a prototype has no `toString`, so converting it to text throws. If the
  // handler let that error through, `emit` would throw here and fail the test.
  host.process.emit('uncaughtException', Object.create(null));
  // An `error` event without a listener is thrown by `emit`. The host has to listen, and must not
  // report this failure: the console list below still has a single entry.
  host.process.stderr.emit('error', new Error('EPIPE'));

  const boxes = host.calls.filter((call) => call.startsWith('box'));
  assert.equal(boxes.length, 1);
  assert.match(boxes[0], /^box Hollarvine 无法启动 Error: first\n/);
  assert.deepEqual(
    errorLog.mock.calls.map((call) => call.arguments),
    [['[startup] second | of two lines']],
  );
});

test('starting the application again shows its window, or ends the process if no window can be opened', async (t) => {
  t.mock.method(console, 'error', () => {});
  // `loadURL` reads this at each call, so the test can make the page fail after the first window
  // has opened.
  let isPageLoadable = true;
  const loadURL = () =>
    isPageLoadable ? Promise.resolve() : Promise.reject(new Error('ERR_CONNECTION_REFUSED'));
  using host = startRecorded({ platform: 'darwin', loadURL });
  async function startAgain(): Promise<string[]> {
    host.calls.length = 0;
    host.app.emit('second-instance');
    await settled();
    // The pattern matches whole entries. `quit held back` and the error box are therefore left
    // out.
    return host.calls.filter((call) => /^(window|restore|show|focus|quit)$/.test(call));
  }

  assert.deepEqual(await startAgain(), [], 'nothing happens before Electron is ready');
  await host.becomeReady();
  host.windows[0].minimized = true;
  assert.deepEqual(await startAgain(), ['restore', 'show', 'focus']);
  host.windows[0].close();
  assert.deepEqual(await startAgain(), ['window']);
  host.windows[1].close();
  isPageLoadable = false;
  // The window is created, but its page can't be loaded, so the host gives up and quits.
  assert.deepEqual(await startAgain(), ['window', 'quit']);
  host.windows[2].close();
  assert.deepEqual(await startAgain(), [], 'nothing happens while the application quits');
});

test('if the window cannot be opened again, the process ends after the user has closed the error message', async () => {
  const box = Promise.withResolvers<void>();
  let isPageLoadable = true;
  const loadURL = () =>
    isPageLoadable ? Promise.resolve() : Promise.reject(new Error('ERR_CONNECTION_REFUSED'));
  using host = startRecorded({ platform: 'darwin', loadURL, boxClosed: box.promise });
  await host.becomeReady();
  host.windows[0].close();
  isPageLoadable = false;
  host.app.emit('activate');
  await settled();
  // The box is the last call: as long as it is open, `quit` must not have been called.
  assert.match(host.calls.at(-1)!, /^box Hollarvine 无法启动/);
  box.resolve();
  await settled();
  assert.ok(host.calls.includes('quit'));
});

test('if the user starts the application while it quits, it starts again afterwards', async () => {
  using host = startRecorded();
  await host.becomeReady();
  host.calls.length = 0;
  host.app.quit();
  // The fourth argument is what the second process passed along with its request for the lock. The
  // relaunch has to use this path, not the path of the running program.
  host.app.emit('second-instance', {}, [], '', { programPath: '/apps/new.AppImage' });
  await settled();
  const seen = host.calls.filter((call) => /^(hide|show|relaunch|exit)/.test(call));
  assert.deepEqual(seen, ['hide', 'relaunch /apps/new.AppImage', 'exit 0']);
});

test('an AppImage is started again from its own file, not from its temporary folder', () => {
  const env = { APPIMAGE: '/apps/new.AppImage', APPDIR: '/tmp/.mount_new' };
  assert.equal(programPathOf({ env, execPath: '/tmp/.mount_new/hollarvine' }), '/apps/new.AppImage');
  // The same variables, but the program lies outside APPDIR. Child processes inherit the
  // environment, so APPIMAGE alone doesn't prove that this program is an AppImage.
  assert.equal(programPathOf({ env, execPath: '/usr/bin/hollarvine' }), '/usr/bin/hollarvine');
});

test('if a service fails to start, the user sees the error, and the failed process ends when he starts the application again', async () => {
  // On macOS, starting a running application creates no second process. The running one gets `activate` instead.
  for (const startAgain of ['second-instance', 'activate']) {
    using host = startRecorded({
      subsystems: {
        // This replaces the disabled service. It isn't recorded, so the box is the last call
        // afterwards.
        initDshSidecar() {
          throw new Error('no engine');
        },
      },
    });
    await host.becomeReady();
    assert.match(host.calls.at(-1)!, /^box Hollarvine 无法启动 Error: no engine/);
    assert.equal(host.windows.length, 0);
    host.app.emit(startAgain);
    // There is no `settled()` before this check: the host has to quit during the event itself.
    assert.ok(host.calls.includes('quit'));
  }
});

test('the process ends only once, and after its services, even if it is told to quit twice', async () => {
  using host = startRecorded();
  await host.becomeReady();
  host.calls.length = 0;
  host.windows[0].close();
  assert.ok(existsSync(path.join(host.userData(), 'window-state.json')), "the window's position is saved");
  // The recorded window doesn't emit this event when it closes, so the test does. On Linux it
  // makes the host call `quit`, and the next line does so a second time.
  host.app.emit('window-all-closed');
  host.app.quit();
  await settled();
  // Both attempts are held back while the services end. After that there is one `exit`, not two.
  assert.deepEqual(host.calls, [
    'quit',
    'quit held back',
    'quit',
    'quit held back',
    'shutdownDshSidecar',
    'shutdownLocalWorkspace',
    'stopGrayscalePolicySync',
    'shutdownSharedDocumentWorker',
    'exit 0',
  ]);
});

test('if the page can’t store the user’s text, he is asked before the application quits or closes its window', async () => {
  // The answers for three boxes in order: the first two (0) keep the application open, the third
  // (1) lets it quit.
  using host = startRecorded({ chosenButtons: [0, 0, 1], subsystems: { hasUnstoredText: () => true } });
  await host.becomeReady();
  const callsAfter = async (act: () => void) => {
    host.calls.length = 0;
    act();
    await settled();
    // Four characters are enough to tell the calls apart: `box `, `hide`, `exit`.
    return host.calls.filter((call) => /^(box|hide|exit)/.test(call)).map((call) => call.slice(0, 4));
  };
  const quitTwice = () => {
    host.app.quit();
    host.app.quit();
  };
  // The second `quit` comes while the first question is still open, and must not ask again.
  assert.deepEqual(await callsAfter(quitTwice), ['box ']);
  assert.deepEqual(await callsAfter(() => host.windows[0].close()), ['box ']);
  assert.equal(host.windows[0].isGone, false);
  assert.deepEqual(await callsAfter(() => host.app.quit()), ['box ', 'hide', 'exit']);
});
