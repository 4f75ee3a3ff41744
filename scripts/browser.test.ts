import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { standInCommand } from '../dev/hostCommand.ts';
import { temporaryFolder } from '../host/common/testFolder.ts';

const PROVIDE_SCRIPT = `import(${JSON.stringify(import.meta.resolve('./browser.ts'))}).then((m) => m.provideBrowser())`;

test('a CHROMIUM_PATH without a browser ends the run, which names it', (t) => {
  const folder = temporaryFolder(t);
  const textFile = path.join(folder, 'text');
  writeFileSync(textFile, '');
  const provideArgs = ['-e', PROVIDE_SCRIPT];
  // A program that isn't a browser is noticed only when the first window opens.
  const mainScript = path.join(folder, 'main.cjs');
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
    assert.equal(status, 1, browserPath);
    assert.ok(stderr.includes(browserPath), stderr);
  }
});

/** Both programs. One that was killed keeps apt-get from installing until dpkg has brought its work to the end. */
const INTERRUPTED_PACKAGES = `#!/bin/sh
folder="\${0%/*}"
case "\${0##*/} $DEBIAN_FRONTEND $*" in
  'dpkg noninteractive '*--force-confold*--configure*) : > "$folder/configured" ;;
  'apt-get '*' install '*) [ -e "$folder/configured" ] && /bin/cp "$0" "$folder/chromium" ;;
esac
`;

test('a browser is installed also where an earlier installation was killed', (t) => {
  const folder = temporaryFolder(t);
  for (const program of ['dpkg', 'apt-get'])
    writeFileSync(path.join(folder, program), INTERRUPTED_PACKAGES, { mode: 0o755 });
  const { status, stderr } = spawnSync(
    process.execPath,
    ['-e', `process.getuid = () => 0; ${PROVIDE_SCRIPT}`],
    {
      env: { PATH: folder },
      encoding: 'utf8',
    },
  );
  assert.equal(status, 0, stderr);
});
