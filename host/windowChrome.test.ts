/*
 * Tests the window's frame, the adaptive zoom and the context menu without starting Electron.
 * Simple objects stand in for the window, its page and the caller. They record what the code asks
 * of them, and the tests compare these records with the expected calls.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mock, test } from 'node:test';
import type { BrowserWindow, IpcMainInvokeEvent } from 'electron';
import { resolveAdaptiveZoom, shouldApplyAdaptiveZoom } from './adaptiveZoom.ts';
import {
  attachEditContextMenu,
  createEditContextMenuTemplate,
  shouldShowEditContextMenu,
} from './contextMenu.ts';
import { createWindowChromeHandlers } from './windowChrome.ts';

const APPEARANCE = { backgroundColor: '#1F1F1F', symbolColor: '#ffffff' };

/**
 * Builds handlers around a fake window. `calls` collects background colours and overlays in one
 * list, so that their order is checked too.
 */
function createChrome(platform: NodeJS.Platform, zoom = 1) {
  const calls: unknown[] = [];
  const mainFrame = { url: 'tqxapp://bundle/index.html' };
  const webContents = { isDestroyed: () => false, mainFrame, getZoomFactor: () => zoom };
  // Has no `titleBarOverlay` property, so by default the colours aren't read back and nothing is
  // logged.
  const window = {
    isDestroyed: () => false,
    webContents,
    setBackgroundColor: (color: string) => calls.push(color),
    setTitleBarOverlay: (overlay: object) => calls.push(overlay),
  };
  // The sender is the window's own page, the frame is its main frame, and its address fits the
  // origin passed below, so the handlers accept this caller.
  const caller = { sender: webContents, senderFrame: mainFrame } as unknown as IpcMainInvokeEvent;
  const getWindow = () => window as unknown as BrowserWindow;
  const handlers = createWindowChromeHandlers(getWindow, () => 'tqxapp://bundle', platform);
  // `getWindow` returns this same `window`, so a test can still change its methods after the
  // handlers are created.
  return { calls, window, caller, handlers };
}

test('the page can set the colours of the window buttons, and gets their height', () => {
  const { calls, caller, handlers } = createChrome('win32', 0.8);
  assert.deepEqual(handlers.getWindowChrome(caller), { titleBarHeight: 40 });
  assert.deepEqual(handlers.setWindowAppearance(caller, APPEARANCE), { titleBarHeight: 40 });
  // The overlay keeps its height of 32, while the page is told 32 / 0.8 = 40, because its own
  // units shrink with the zoom.
  assert.deepEqual(calls, ['#1F1F1F', { color: '#1F1F1F', symbolColor: '#ffffff', height: 32 }]);

  // On macOS, only the background is set, and the page needs to leave no height for buttons.
  const mac = createChrome('darwin', 0.8);
  assert.deepEqual(mac.handlers.setWindowAppearance(mac.caller, APPEARANCE), { titleBarHeight: 0 });
  assert.deepEqual(mac.calls, ['#1F1F1F']);
});

test('invalid colours are refused and change nothing', () => {
  const { calls, caller, handlers } = createChrome('win32');
  // Covers an extra key, a short colour, a trailing line break, a missing colour, a list and no
  // payload.
  const malformed = [
    { ...APPEARANCE, fontColor: '#ffffff' },
    { ...APPEARANCE, symbolColor: '#fff' },
    { ...APPEARANCE, symbolColor: '#ffffff\n' },
    { backgroundColor: '#1F1F1F' },
    [APPEARANCE],
    undefined,
  ];
  for (const payload of malformed) {
    assert.throws(() => handlers.setWindowAppearance(caller, payload), {
      message: 'Invalid window appearance',
    });
  }
  // Still empty after all payloads: each one is refused before the window is touched, even if its
  // background colour is valid.
  assert.deepEqual(calls, []);
});

test('if Electron refuses the colours of the window buttons or applies others, this is logged', (t) => {
  const errorLog = t.mock.method(console, 'error', () => {});
  const { window, caller, handlers } = createChrome('win32');
  // The symbol colour differs from the wanted one, and the positive width marks the overlay as
  // drawn, so this is logged.
  const applied = { color: '#1F1F1F', symbolColor: '#000000', width: 138 };
  Object.assign(window, { titleBarOverlay: applied });
  handlers.setWindowAppearance(caller, APPEARANCE);
  // With a width of 0, the overlay counts as not drawn, so the same difference isn't logged.
  Object.assign(window, { titleBarOverlay: { ...applied, width: 0 } });
  handlers.setWindowAppearance(caller, APPEARANCE);

  const refusal = new Error('Titlebar overlay is not enabled');
  window.setTitleBarOverlay = () => {
    throw refusal;
  };
  // The error must reach the caller unchanged, besides being logged.
  assert.throws(() => handlers.setWindowAppearance(caller, APPEARANCE), refusal);
  // Three calls lead to two entries, because the one with width 0 adds none.
  assert.deepEqual(
    errorLog.mock.calls.map((call) => call.arguments),
    [
      ['[window-chrome] overlay 读回不一致: wanted=#1F1F1F/#ffffff applied=#1F1F1F/#000000'],
      ['[window-chrome] setTitleBarOverlay 抛错: wanted=#1F1F1F/#ffffff', refusal],
    ],
  );
});

test('the page is zoomed out in a small window, but never below 70 %', () => {
  // The second window gives 640 / 720, about 0.89. In the third, 400 / 720 would be about 0.56, so
  // the lower limit of 0.7 applies.
  for (const [width, height, zoom] of [
    [1440, 900, 1],
    [960, 640, 640 / 720],
    [600, 400, 0.7],
  ] as const) {
    assert.equal(resolveAdaptiveZoom(width, height), zoom);
  }
  // A zoom that differs by 0.005 isn't worth applying, but one that differs by 0.01 is.
  assert.deepEqual([shouldApplyAdaptiveZoom(0.995, 1), shouldApplyAdaptiveZoom(0.99, 1)], [false, true]);
});

test('the context menu contains only the commands that fit the text', () => {
  const target = {
    isEditable: false,
    selectionText: '',
    editFlags: { canCopy: true, canCut: false } as never,
  };
  // `canCopy` alone isn't enough: without a selection or an editable field, no menu is shown.
  assert.equal(shouldShowEditContextMenu(target), false);
  const targetWithSelection = { ...target, selectionText: '本院认为' };
  assert.equal(shouldShowEditContextMenu(targetWithSelection), true);
  const labelsOf = (isEditable: boolean, isMac: boolean) =>
    createEditContextMenuTemplate({ ...targetWithSelection, isEditable }, isMac).map(({ label }) => label);
  assert.deepEqual(labelsOf(false, true), ['复制']);
  // For editable text, the macOS menu has one entry more than the other.
  assert.deepEqual([labelsOf(true, false).length, labelsOf(true, true).length], [9, 10]);
});

test('the context menu opens at the click, or at the text if it is opened from the keyboard', () => {
  const popup = mock.fn();
  const window = { webContents: new EventEmitter() } as unknown as BrowserWindow;
  // The menu factory is fake too, and returns only `popup`, whose arguments are checked below.
  attachEditContextMenu(window, { buildFromTemplate: () => ({ popup }) } as never, false);
  const target = {
    isEditable: true,
    selectionText: '',
    editFlags: {},
    x: 12,
    y: 34,
    menuSourceType: 'keyboard',
  };
  window.webContents.emit('context-menu' as never, {}, target);
  assert.deepEqual(popup.mock.calls[0].arguments, [{ window, x: 12, y: 34, sourceType: 'keyboard' }]);
});
