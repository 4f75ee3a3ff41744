// Tests how the application starts and quits, for example with damaged files or while an earlier run is still ending.
// Needs `npm run build` first.
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { awaitRunLock, takeRunLock } from '../dev/runLock.ts';
import { temporaryFolder } from '../host/common/testFolder.ts';
import { createSidecarSandboxController } from '../host/dsh/sidecarSandbox.ts';
import { launchApplication, launchHost } from './application.ts';
import { ClickedPage } from './clickedPage.ts';

test('the application starts in spite of an old browser lock, and quits once if it is told to quit twice', async (t) => {
  const userDataDir = temporaryFolder(t);
  mkdirSync(path.join(userDataDir, 'shell-browser'));
  // Chromium's lock is a symbolic link whose target consists of a host name and a process number.
  // This one points to a host with another name. The target doesn't have to exist as a file.
  symlinkSync('earlier-name-4242', path.join(userDataDir, 'shell-browser/SingletonLock'));
  await using application = await launchApplication({ userDataDir });
  await application.run(({ app }) => {
    app.on('quit', () => process.stdout.write('the end\n'));
    app.quit();
    app.quit();
  });
  assert.equal(await application.exited, 0);
  // Splitting at the text gives one piece more than it occurs, so two pieces mean that `quit` was
  // reported once.
  assert.equal(application.output().split('the end').length - 1, 1, application.output());
});

test('the application doesn’t start until its previous run has ended', async (t) => {
  const file = path.join(temporaryFolder(t), 'start.sqlite');
  const ending = takeRunLock(file);
  // The waiting has to begin while the first lock is still held. Closing that lock then lets the
  // promise end.
  const next = awaitRunLock(file);
  ending?.close();
  const lock = await next;
  assert.ok(lock);
  lock.close();
});

test('an installed application with a damaged file names this file and ends', async (t) => {
  const folder = temporaryFolder(t);
  const digest = createHash('sha256').update('as packed').digest('hex');
  mkdirSync(path.join(folder, 'dsh'));
  writeFileSync(path.join(folder, 'dsh/engine.js'), 'damaged');
  // The digest belongs to the text 'as packed', but the file contains 'damaged', so the check of
  // this file has to fail.
  writeFileSync(path.join(folder, 'manifest.sha256'), `${digest}  dsh/engine.js\n`);

  // On Linux, an installed application saves its data in the folder XDG_CONFIG_HOME.
  const env = { MORVELIN_ELECTRON_DEV: '', SHELL_RESOURCES: folder, XDG_CONFIG_HOME: folder };
  // Only the host is launched, because it ends with an error before there is a page to wait for.
  await using host = launchHost({ env });
  assert.equal(await host.exited, 1);
  assert.match(
    host.output(),
    /^Hollarvine 无法启动\n安装包关键资源完整性校验失败（共 1 项）：\nhash-mismatch: .*engine\.js\n/m,
  );
});

test('when Windows shuts down, the files in the agent’s sandbox are deleted', async (t) => {
  const folder = temporaryFolder(t);
  // The application gets the same folder through TMPDIR, so this is the sandbox that it will use.
  const sandbox = createSidecarSandboxController({ tempDir: () => folder, isDev: true }).ensureRoot();
  await using application = await launchApplication({ env: { SHELL_PLATFORM: 'win32', TMPDIR: folder } });
  writeFileSync(path.join(sandbox, '起诉状.docx'), '草稿');
  // The call isn't awaited and its error is dropped, because the application may end before it can
  // reply.
  application.run(({ BrowserWindow }) => BrowserWindow.getAllWindows()[0].endUserSession()).catch(() => {});
  assert.equal(await application.exited, 0);
  assert.deepEqual(readdirSync(sandbox), []);
  assert.ok(existsSync(path.join(application.userDataDir, 'window-state.json')));
});

test('the workspace opens even after the shell’s settings file was damaged', async (t) => {
  const userDataDir = temporaryFolder(t);
  const settings = path.join(userDataDir, 'Local State');
  const isAvailable = async () => {
    await using application = await launchApplication({ userDataDir });
    // The `await` is needed: without it, the application would be closed on leaving the function,
    // before the page has replied.
    return await application.page.evaluate('hollarvineDesktop.localWorkspace.isAvailable()');
  };
  // The first run starts with an empty folder and the second with the files of the first. Only
  // then is the settings file damaged.
  await isAvailable();
  await isAvailable();
  for (const damage of ['', '{"os_crypt":{"encrypted_key":"AAAA"},"a":1}']) {
    writeFileSync(settings, damage);
    assert.equal(await isAvailable(), true, damage);
  }
  assert.equal(JSON.parse(readFileSync(settings, 'utf8')).a, 1, 'other settings in the file are kept');
});

test("if the store can't be opened, the page says why, and that nothing will be saved", async () => {
  const lawyer = await ClickedPage.open('林律师');
  try {
    // The host must have ended before its files are overwritten, as it would otherwise still have
    // the database open.
    await lawyer.application.run(({ app }) => app.quit());
    await lawyer.application.exited;
    for (const end of ['', '-wal'])
      writeFileSync(path.join(lawyer.folder, `user/local-agent/state.sqlite${end}`), 'x'.repeat(100_000));
    await lawyer.start();
    await lawyer.page.getByText(/问答都不会保存.*原因：file is not a database/).waitFor();
  } finally {
    await lawyer.close();
  }
});
