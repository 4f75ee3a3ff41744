// Tests what the application does as a desktop program: its window and tray, errors, downloads, updates, and the
// browser in the sidebar. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { launchApplication } from './application.ts';

/**
 * The folder is removed after the test function has ended. By then `await using` has already ended
 * the application, which might still have files open there. The retries help if the system
 * releases a file late.
 */
function createFolder(t: test.TestContext): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'hollarvine-test-'));
  t.after(() => rmSync(folder, { recursive: true, maxRetries: 3 }));
  return folder;
}

/**
 * Port 0 lets the system choose a free port, so tests don't collide. The address is therefore
 * known only once the server is listening, and the function waits for that.
 */
async function listen(t: test.TestContext, server: Server): Promise<string> {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('the window opens at its last position, and shrinks to fit a smaller screen', async (t) => {
  const userDataDir = createFolder(t);
  const bounds = { x: 500, y: 200, width: 1100, height: 700 };
  // The block ends the first application before the others start with the same data folder.
  {
    await using application = await launchApplication({ userDataDir });
    await application.run(({ BrowserWindow }, bounds) => {
      BrowserWindow.getFocusedWindow()!.setBounds(bounds);
    }, bounds);
    // Quits without closing the window first. The position must be saved in this case, too.
    await application.run(({ app }) => app.quit());
    // Waits for the exit, so that the position has been written before the next start reads it.
    assert.equal(await application.exited, 0);
  }
  // The saved window ends at 1600 by 900, so it fits the first screen unchanged. On the second,
  // the width goes from 1100 to 1000 and the height from 700 to 600, while x and y stay.
  for (const [workArea, expected] of [
    ['1920x1040', bounds],
    ['1000x600', { x: 500, y: 200, width: 1000, height: 600 }],
  ] as const) {
    await using application = await launchApplication({ userDataDir, env: { SHELL_WORK_AREA: workArea } });
    const restored = await application.run(({ BrowserWindow }) =>
      BrowserWindow.getFocusedWindow()!.getBounds(),
    );
    assert.deepEqual(restored, expected);
  }
});

test('on Windows, closing the window hides it in the tray, and the tray menu can end the application', async () => {
  await using application = await launchApplication({ env: { SHELL_PLATFORM: 'win32' } });
  const { page } = application;
  const answer = await page.evaluate('desktop.closeBehavior.get()');
  assert.deepEqual(answer, { supported: true, closeBehavior: 'tray' });

  // Closes and reopens the window within one call, so both states are read right after the action
  // that causes them.
  const isVisible = await application.run(({ BrowserWindow, desk }) => {
    const [window] = BrowserWindow.getAllWindows();
    const [tray] = desk.trays;
    window!.close();
    const afterClosing = window!.isVisible();
    tray!.menu!.choose('打开 Hollarvine');
    return [afterClosing, window!.isVisible()];
  });
  assert.deepEqual(isVisible, [false, true]);
  const isBack = await application.run(async ({ BrowserWindow, desk }) => {
    const [window] = BrowserWindow.getAllWindows();
    window!.hide();
    await desk.notices[0].timeOut();
    desk.notices[0].click();
    return window!.isVisible();
  });
  assert.ok(
    isBack,
    'a click on the notification opens the window, even after the notification has timed out',
  );
  await application.run(({ desk }) => [...desk.trays][0].menu!.choose('退出 Hollarvine'));
  // Closing only hides the window, so the exit code shows that this menu item really ends the
  // process.
  assert.equal(await application.exited, 0);
});

test('an unhandled error is shown in a dialog, and the application continues', async () => {
  await using application = await launchApplication();
  // The rejection happens in a timer, outside the call itself. So it doesn't come back to the test
  // as an error, and nothing handles it.
  await application.run(() => void setTimeout(() => Promise.reject(new Error('stray'))));
  const dialogTexts = () =>
    application.run(({ desk }) => desk.dialogs.map(({ options }) => JSON.stringify(options)));
  // Asks again until a dialog exists. Each round waits for an answer from the application, so the
  // loop doesn't block the test's process.
  while ((await dialogTexts()).length === 0);
  assert.match((await dialogTexts())[0], /无法启动.*stray/);
  // The page still gets an answer from the host, so the application is running after the error.
  assert.ok(await application.page.evaluate('desktop.getVersion()'));
});

test('a download asks the user where to save the file, and tells the page when it is saved', async (t) => {
  const file = path.join(createFolder(t), '判决书.pdf');
  await using application = await launchApplication();
  // The answer must be queued before the download starts, because the save dialog takes it as soon
  // as it opens.
  await application.run(({ desk }, filePath) => {
    desk.answers.push({ canceled: false, filePath });
  }, file);
  const saved = await application.page.evaluate(`new Promise((resolve) => {
    hollarvineDesktop.onDownloadSaved(resolve);
    const href = URL.createObjectURL(new Blob(['本院认为']));
    Object.assign(document.createElement('a'), { href, download: '草稿.pdf' }).click();
  })`);
  // The name is the one that the page suggested, and the path is the one that the user chose. They
  // differ here, so mixing them up would be noticed.
  assert.deepEqual(saved, { filename: '草稿.pdf', path: file });
  assert.equal(readFileSync(file, 'utf8'), '本院认为');
  const [dialog] = await application.run(({ desk }) => desk.dialogs);
  assert.equal(dialog!.kind, 'save');
});

test('an update is found, downloaded and installed', async (t) => {
  const folder = createFolder(t);
  const installed = path.join(folder, 'Hollarvine.AppImage');
  writeFileSync(installed, 'version 0.1.0');
  // A script without commands, so it ends at once if it is started after the installation.
  const update = '#!/bin/sh\n';
  const sha512 = createHash('sha512').update(update).digest('base64');
  const feed = createServer(({ url }, response) => {
    // Accepts any file name with .yml, as the name depends on the platform. JSON is also valid
    // YAML, so the updater can read this description.
    if (url!.includes('.yml')) {
      // The updater compares the download with this hash. The text is plain ASCII, so its length
      // equals its size in bytes.
      const files = [{ url: 'new.AppImage', sha512, size: update.length }];
      response.end(JSON.stringify({ version: '9.0.0', files, sha512, path: 'new.AppImage' }));
    } else if (url === '/new.AppImage') response.end(update);
    else response.writeHead(404).end();
  });
  const address = await listen(t, feed);
  // APPIMAGE names the file that the update replaces. The cache is put in the test's folder, so
  // the download is removed with it.
  const env = {
    SHELL_PLATFORM: 'linux',
    MORVELIN_UPDATE_FEED: address,
    APPIMAGE: installed,
    XDG_CACHE_HOME: folder,
  };
  await using application = await launchApplication({ env });
  // Each click waits for its button, which appears when the step before it is done.
  for (const step of ['检查更新', '下载', '安装更新'])
    await application.page.getByRole('button', { name: step }).click();
  assert.equal(await application.exited, 0);
  assert.equal(readFileSync(installed, 'utf8'), update);
});

test('a page in the sidebar browser can’t use the host, get permissions or open windows', async (t) => {
  const site = createServer((_request, response) => {
    response.setHeader('content-type', 'text/html');
    response.end('<a target="_blank" href="/second">next</a>');
  });
  const address = await listen(t, site);
  await using application = await launchApplication();
  const { page } = application;

  await page.getByRole('button', { name: '浏览器' }).click();
  // Nothing is expected to listen on port 1, so loading fails and the error message can be
  // checked.
  await page.getByLabel('网址').fill('http://127.0.0.1:1/');
  await page.keyboard.press('Enter');
  await page.getByText('打不开这个网页').waitFor();
  await page.getByLabel('网址').fill(`${address}/first`);
  const browser = page.context().browser()!;
  await page.keyboard.press('Enter');
  // The page inside the sidebar is a page of its own to Playwright, so it has to be searched for
  // in all contexts of the browser.
  const guest = await waitForPage(() => browser.contexts().flatMap((context) => context.pages()), address);
  // The application's own page does have this object, as other tests here use it.
  assert.equal(await guest.evaluate('typeof desktop'), 'undefined');
  assert.equal(await guest.evaluate('Notification.requestPermission()'), 'denied');

  // The link asks for a new window. Instead, the sidebar browser opens the link's address itself.
  const untilNavigated = page.evaluate(`new Promise((told) => {
    document.querySelector('webview').addEventListener('did-navigate', told, { once: true });
  }).then(() => true)`);
  // Stands for an address that the user is still typing. The navigation caused by the link must
  // not overwrite it, so the field is compared only after the application's page has been told of
  // the navigation.
  await page.getByLabel('网址').fill('law.exam');
  await guest.getByRole('link').click();
  await guest.waitForURL(`${address}/second`);
  await untilNavigated;
  assert.equal(await page.getByLabel('网址').inputValue(), 'law.exam');
  // Listens before the reload, because the page in the sidebar closes together with the page that
  // contains it.
  const closed = guest.waitForEvent('close');
  await page.reload();
  await closed;
});

/**
 * The list is requested again in each round, because the page may not exist yet. The start of the
 * address is compared, so any path on the site matches. Gives up after 12,000 rounds of 10 ms,
 * about two minutes.
 */
async function waitForPage(pages: () => Page[], address: string): Promise<Page> {
  for (let waitedMs = 0; waitedMs < 120_000; waitedMs += 10) {
    const found = pages().find((page) => page.url().startsWith(address));
    if (found) return found;
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  throw new Error(`No page shows ${address}`);
}
