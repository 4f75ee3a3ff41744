import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, type TestContext, test } from 'node:test';
import { createTestClock } from './common/testClock.ts';
import type { ShellBridgeDeps } from './dsh/ipcBridge.ts';
import { startRecorded, type TestShellOptions } from './startup/testShell.ts';
import { parseTrayPreferences } from './trayPreferences.ts';

beforeEach((t) => {
  const { mock } = t as TestContext;
  mock.method(console, 'log', () => {});
  mock.method(console, 'warn', () => {});
});

/** Starts the host on Windows. `close` closes the window and returns the calls that follow. */
async function startOnWindows(run: TestShellOptions = {}) {
  const host = startRecorded({
    platform: 'win32',
    clock: createTestClock(),
    prepare: (folder) => mkdirSync(path.join(folder, 'Hollarvine-Dev')),
    ...run,
  });
  await host.becomeReady();
  const window = host.windows[0];
  function close(): string[] {
    host.calls.length = 0;
    window.emit('close', { preventDefault: () => host.calls.push('held back') });
    return host.calls.filter((call) => /^(held|hide|notice)/.test(call));
  }
  return Object.assign(host, {
    window,
    close,
    pathInUserData: (name: string) => path.join(host.userData(), name),
  });
}

test('closing hides the window and explains this once; the tray menu shows the window again or quits', async () => {
  using host = await startOnWindows();
  assert.deepEqual(host.close(), ['held back', 'notice Hollarvine 已最小化到系统托盘', 'hide']);
  const preferences = readFileSync(host.pathInUserData('tray-preferences.json'), 'utf8');
  assert.equal(preferences, '{"closeBehavior":"tray","hideHintShown":true}');
  assert.deepEqual(host.close(), ['held back', 'hide']);

  host.calls.length = 0;
  host.chooseInTray('打开 Hollarvine');
  assert.deepEqual(host.calls, ['show', 'focus']);
  host.chooseInTray('退出 Hollarvine');
  assert.ok(host.calls.includes('quit'));
  assert.deepEqual(host.close(), [], 'the window closes while the application quits');
});

test('the tray opens a new window if the old one is gone', async () => {
  using host = await startOnWindows();
  host.window.isGone = true;
  host.window.emit('closed');
  host.calls.length = 0;
  host.chooseInTray('打开 Hollarvine');
  assert.equal(host.calls[0], 'window');
});

test('the window closes instead of hiding when the user logs off from Windows', async () => {
  using host = await startOnWindows();
  host.window.emit('session-end');
  assert.deepEqual(host.close(), []);
});

test("the user's choice to quit instead of hiding the window is still valid after a restart", async () => {
  using host = await startOnWindows({
    prepare(folder) {
      mkdirSync(path.join(folder, 'Hollarvine-Dev'));
      writeFileSync(path.join(folder, 'Hollarvine-Dev/tray-preferences.json'), '{"closeBehavior":"quit"}');
    },
  });
  assert.deepEqual(host.close(), []);

  const defaults = { closeBehavior: 'tray', hideHintShown: false };
  for (const [text, expected] of [
    ['{"closeBehavior":"quit","hideHintShown":true}', { closeBehavior: 'quit', hideHintShown: true }],
    ['{"closeBehavior":"Quit","hideHintShown":1}', defaults],
    ['{"closeBehavior":"qu', defaults],
    ['null', defaults],
    ['  ', defaults],
  ] as const) {
    assert.deepEqual(parseTrayPreferences(text), expected, text);
  }
});

test('if no tray icon can be loaded, closing the window does not hide it', async () => {
  for (const [icon, line, callCount] of [
    ['executable', 'tray created (icon source: exe-embedded)', 3],
    [
      'none',
      'tray creation failed; close-to-tray disabled (tray icon unavailable (file candidates and exe icon all empty))',
      0,
    ],
  ] as const) {
    using host = await startOnWindows({ icon });
    assert.equal(host.close().length, callCount);
    const log = readFileSync(host.pathInUserData('logs/dsh-sidecar.log'), 'utf8');
    assert.equal(log.replace(/^\d+ /, ''), `[dsh-tray] [warn] ${line}\n`);
  }
});

test('while the window is hidden, the user is notified if the agent needs him, but not too often', async () => {
  const clock = createTestClock(0);
  let reportPendingAction: ShellBridgeDeps['onPendingUserAction'] = () => {};
  using host = await startOnWindows({
    clock,
    subsystems: {
      createDshIpcBridge: ({ onPendingUserAction }) => {
        reportPendingAction = onPendingUserAction;
      },
    },
  });
  const countNotices = () => host.calls.filter((call) => call.startsWith('notice')).length;
  reportPendingAction('approval');
  assert.equal(countNotices(), 0, 'no notification while the window is visible');

  host.window.minimized = true;
  for (const [afterMs, kind, expected] of [
    [0, 'approval', 1],
    [5_000, 'question', 2],
    [5_000, 'approval', 2],
    [21_000, 'approval', 3],
  ] as const) {
    await clock.advance(afterMs);
    reportPendingAction(kind);
    assert.equal(countNotices(), expected);
  }

  clock.jump(-8 * 3_600_000);
  reportPendingAction('approval');
  assert.equal(countNotices(), 4, 'notifications still appear after the clock was set back');
});
