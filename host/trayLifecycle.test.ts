import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, type TestContext, test } from 'node:test';
import { createTestClock } from './common/testClock.ts';
import type { ShellBridgeDeps } from './dsh/ipcBridge.ts';
import { type RecordedRun, startRecorded } from './startup/testShell.ts';
import { parseTrayPreferences } from './trayPreferences.ts';

beforeEach((t) => {
  const { mock } = t as TestContext;
  mock.method(console, 'log', () => {});
  mock.method(console, 'warn', () => {});
});

/** A host on Windows with its window, and what closing that leads to. */
async function startOnWindows(run: RecordedRun = {}) {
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

test('closing hides the window and explains it once; the tray brings it back and quits', async () => {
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
  assert.deepEqual(host.close(), [], 'quitting');
});

test('the tray makes a new window where there is none', async () => {
  using host = await startOnWindows();
  host.window.isGone = true;
  host.window.emit('closed');
  host.calls.length = 0;
  host.chooseInTray('打开 Hollarvine');
  assert.equal(host.calls[0], 'window');
});

test('the end of the user session is never turned into hiding', async () => {
  using host = await startOnWindows();
  host.window.emit('session-end');
  assert.deepEqual(host.close(), []);
});

test('the choice to quit instead outlives the run', async () => {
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

test('without any icon there is no tray, and closing closes', async () => {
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

test('behind a hidden window each kind of waiting action is announced, at most every 30 seconds', async () => {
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
  assert.equal(countNotices(), 0, 'the user sees the window');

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
  assert.equal(countNotices(), 4, 'a clock set back keeps nothing from the user');
});
