import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findCallerRefusal, originOf, trustedWindow } from './callerCheck.ts';

function pageAt(url: string, isGone = false) {
  return { isDestroyed: () => isGone, mainFrame: { url } };
}

test('the origin of a URL consists of scheme, host and port, also for the app scheme', () => {
  const cases: [string, string | null][] = [
    ['tqxapp://bundle/index.html?a=1#b', 'tqxapp://bundle'],
    ['http://localhost:5173/cases', 'http://localhost:5173'],
    ['https://example.org:443/', 'https://example.org'],
    ['http://localhost:5173@example.org/', 'http://example.org'],
    ['file:///etc/passwd', null],
    ['about:blank', null],
    ['', null],
  ];
  for (const [url, origin] of cases) assert.equal(originOf(url), origin, url);
});

test('requests are refused unless they come from the main frame of the open main window, at the exact UI origin', () => {
  const page = pageAt('tqxapp://bundle/index.html');
  const destroyedPage = pageAt('tqxapp://bundle/index.html', true);
  const otherOriginPage = pageAt('tqxapp://bundle.example.org/index.html');
  const otherPort = pageAt('http://localhost:51730/');
  const callOf = (sender: ReturnType<typeof pageAt>) => ({ sender, senderFrame: sender.mainFrame });
  const cases = [
    { refusal: null },
    { refusal: 'main window unavailable', main: null },
    { refusal: 'main window destroyed', main: destroyedPage, caller: callOf(destroyedPage) },
    { refusal: 'sender is not the main window page', caller: callOf(otherOriginPage) },
    { refusal: 'sender frame missing', caller: { sender: page, senderFrame: null } },
    {
      refusal: 'sender frame is not the main frame',
      caller: { sender: page, senderFrame: { ...page.mainFrame } },
    },
    { refusal: 'trusted origin not configured', origin: '' },
    { refusal: 'origin mismatch', main: otherOriginPage, caller: callOf(otherOriginPage) },
    {
      refusal: 'origin mismatch',
      main: otherPort,
      caller: callOf(otherPort),
      origin: 'http://localhost:5173',
    },
  ];
  for (const { refusal, main = page, caller = callOf(page), origin = 'tqxapp://bundle' } of cases) {
    assert.equal(findCallerRefusal(caller, main, origin), refusal);
  }
});

test('a request is refused if there is no main window or it is closed', () => {
  const page = pageAt('tqxapp://bundle/');
  const window = { isDestroyed: () => false, webContents: page };
  const caller = { sender: page, senderFrame: page.mainFrame };
  assert.equal(trustedWindow(caller, window, 'tqxapp://bundle'), window);
  for (const gone of [null, { ...window, isDestroyed: () => true }]) {
    assert.throws(() => trustedWindow(caller, gone, 'tqxapp://bundle'), {
      message: 'Untrusted window chrome caller',
    });
  }
});
