/*
 * Runs the browser check in child processes and judges it by exit status and error output. One
 * test gives CHROMIUM_PATH values that name no browser and expects a failure that mentions the
 * path. The other puts scripted package tools on the PATH and expects the check to succeed once
 * they have "installed" a browser.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { standInCommand } from '../dev/hostCommand.ts';
import { temporaryFolder } from '../host/common/testFolder.ts';

/**
 * Needs a process of its own, because `ensureBrowser` ends the process if it finds no browser.
 */
const ENSURE_SCRIPT = `import(${JSON.stringify(import.meta.resolve('./browser.ts'))}).then((m) => m.ensureBrowser())`;

test('if CHROMIUM_PATH isn’t a browser, the process ends with an error that contains the path', (t) => {
  const folder = temporaryFolder(t);
  const textFile = path.join(folder, 'text');
  writeFileSync(textFile, '');
  const provideArgs = ['-e', ENSURE_SCRIPT];
  // If CHROMIUM_PATH is a program but not a browser, this is noticed only when the first window opens.
  const mainScript = path.join(folder, 'main.cjs');
  // The handler and the timer keep this process alive after a rejected promise, so a mere
  // rejection can't produce the expected status 1.
  writeFileSync(
    mainScript,
    `process.on('unhandledRejection', () => {});
     const { app, BrowserWindow } = require('electron');
     app.setPath('userData', ${JSON.stringify(folder)});
     app.whenReady().then(() => new BrowserWindow());
     setInterval(() => {}, 1000);`,
  );
  for (const [browserPath, args] of [
    [path.join(folder, 'nowhere'), provideArgs],
    [folder, provideArgs],
    [textFile, provideArgs],
    [process.execPath, standInCommand(mainScript).args],
  ] as const) {
    const { status, stderr } = spawnSync(process.execPath, args, {
      env: { ...process.env, CHROMIUM_PATH: browserPath },
      encoding: 'utf8',
      timeout: 60_000,
    });
    // After a timeout the status is null, so a hanging process fails here too.
    assert.equal(status, 1, browserPath);
    assert.ok(stderr.includes(browserPath), stderr);
  }
});

/**
 * Stands in for both dpkg and apt-get. After an interrupted installation, apt-get can't install anything until dpkg has
 * finished the old installation.
 */
const INTERRUPTED_PACKAGES = `#!/bin/sh
folder="\${0%/*}"
case "\${0##*/} $DEBIAN_FRONTEND $*" in
  'dpkg noninteractive '*--force-confold*--configure*) : > "$folder/configured" ;;
  'apt-get '*' install '*) [ -e "$folder/configured" ] && /bin/cp "$0" "$folder/chromium" ;;
esac
`;

test('the browser is installed even if an earlier installation was interrupted', (t) => {
  const folder = temporaryFolder(t);
  for (const program of ['dpkg', 'apt-get'])
    writeFileSync(path.join(folder, program), INTERRUPTED_PACKAGES, { mode: 0o755 });
  // User id 0 and `apt-get --version`, which matches no case in the script and so exits with 0,
  // satisfy `canInstall`. The PATH has no `fc-list` either, but a missing font only causes a
  // warning.
  const { status, stderr } = spawnSync(
    process.execPath,
    ['-e', `process.getuid = () => 0; ${ENSURE_SCRIPT}`],
    {
      env: { PATH: folder },
      encoding: 'utf8',
    },
  );
  assert.equal(status, 0, stderr);
});
