/*
 * Checks how a window's saved state is fitted to a screen, and how it reaches the disk and comes
 * back. The first test feeds states and work areas to the clamping function, then loads bounds
 * with stubs for Electron's app and screen. The second uses a stub window and a single file in a
 * temporary folder, so its steps depend on their order: reads see what earlier steps left.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import type { App, BrowserWindow, Screen } from 'electron';
import {
  clampWindowStateToWorkArea,
  loadWindowBounds,
  readPersistedWindowState,
  writeWindowStateFromFile,
} from './windowState.ts';

test('the window opens with its last position and size, fitted to the current screen', () => {
  const large = { x: 0, y: 25, width: 1920, height: 1055 };
  const small = { x: 0, y: 0, width: 800, height: 600 };
  const stored = { x: 100, y: 60, width: 1200, height: 700, maximized: false };
  // In the first case, y is 25 + (1055 - 900) / 2 = 102.5, rounded to 103. In the last, x stops at
  // 1920 - 80 = 1840, so that 80 pixels stay visible.
  const cases = [
    [{ maximized: true }, large, [240, 103, 1440, 900]],
    [{ maximized: false }, small, [0, 0, 800, 600]],
    [stored, large, [100, 60, 1200, 700]],
    [stored, small, [100, 60, 800, 600]],
    [{ ...stored, width: 300, height: 200.6 }, large, [100, 60, 960, 640]],
    [{ ...stored, x: 9000, y: -50 }, large, [1840, 25, 1200, 700]],
  ] as const;
  for (const [state, workArea, [x, y, width, height]] of cases) {
    assert.deepEqual(clampWindowStateToWorkArea(state, workArea), { x, y, width, height });
  }

  const app = { getPath: () => '/nowhere' } as unknown as App;
  const screen = { getPrimaryDisplay: () => ({ workArea: small }) } as Screen;
  const minimumSize = { width: 800, height: 600 };
  assert.deepEqual(loadWindowBounds(app, screen), { bounds: small, minimumSize, maximized: false });
});

test("the window's position and size are saved, and a damaged file is ignored", (t) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'window-state-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = path.join(folder, 'window-state.json');
  const bounds = { x: 5, y: 6, width: 1000, height: 700 };
  const window = (maximized: boolean) =>
    ({ isDestroyed: () => false, isMaximized: () => maximized, getBounds: () => bounds }) as BrowserWindow;

  assert.equal(readPersistedWindowState(file), null);
  writeWindowStateFromFile(window(false), file);
  assert.equal(readFileSync(file, 'utf8'), '{"x":5,"y":6,"width":1000,"height":700,"maximized":false}');
  assert.equal(statSync(file).mode & 0o777, 0o600);
  assert.deepEqual(readPersistedWindowState(file), { ...bounds, maximized: false });
  // A maximized window is saved without its bounds, so the next start falls back to the default
  // size.
  writeWindowStateFromFile(window(true), file);
  assert.equal(readFileSync(file, 'utf8'), '{"maximized":true}');

  writeFileSync(file, '{"width":"1000","x":7,"maximized":"true"}');
  // The width is a string, so it counts as missing and becomes 1440. The default height of 900 is
  // cut to the area's 700, which leaves y at 6.
  assert.deepEqual(clampWindowStateToWorkArea(readPersistedWindowState(file)!, { ...bounds, width: 2000 }), {
    x: 7,
    y: 6,
    width: 1440,
    height: 700,
  });
  assert.equal(readPersistedWindowState(file)?.maximized, false);
  for (const broken of ['{"width":', '[]', 'null']) {
    writeFileSync(file, broken);
    assert.equal(readPersistedWindowState(file), null);
  }
  // Nothing here creates the folder `gone`. The test passes as long as a failed write doesn't
  // throw.
  writeWindowStateFromFile(window(false), path.join(folder, 'gone', 'window-state.json'));
});
