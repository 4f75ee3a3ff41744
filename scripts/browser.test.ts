import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { standInCommand } from '../dev/hostCommand.ts';
import { temporaryFolder } from '../host/common/testFolder.ts';

test('a CHROMIUM_PATH without a browser ends the run, which names it', (t) => {
  const folder = temporaryFolder(t);
  const text = path.join(folder, 'text');
  writeFileSync(text, '');
  const provide = [
    '-e',
    `import(${JSON.stringify(import.meta.resolve('./browser.ts'))}).then((m) => m.provideBrowser())`,
  ];
  // A program that isn't a browser is noticed only when the first window opens.
  const main = path.join(folder, 'main.cjs');
  writeFileSync(
    main,
    `process.on('unhandledRejection', () => {});
     const { app, BrowserWindow } = require('electron');
     app.setPath('userData', ${JSON.stringify(folder)});
     app.whenReady().then(() => new BrowserWindow());
     setInterval(() => {}, 1000);`,
  );
  for (const [named, args] of [
    [path.join(folder, 'nowhere'), provide],
    [folder, provide],
    [text, provide],
    [process.execPath, standInCommand(main).args],
  ] as const) {
    const { status, stderr } = spawnSync(process.execPath, args, {
      env: { ...process.env, CHROMIUM_PATH: named },
      encoding: 'utf8',
      timeout: 60_000,
    });
    assert.equal(status, 1, named);
    assert.ok(stderr.includes(named), stderr);
  }
});
