import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { removeTree } from './removal.ts';
import { temporaryFolder } from './testFolder.ts';

test('a folder is removed with everything in it, but the target of a link in it stays', (t) => {
  const folder = temporaryFolder(t);
  const [inside, outside] = ['草稿', '案件'].map((name) => path.join(folder, name)) as [string, string];
  mkdirSync(outside);
  writeFileSync(path.join(outside, '合同.docx'), '');
  for (const platform of ['win32', process.platform] as const) {
    mkdirSync(path.join(inside, 'a', 'b'), { recursive: true });
    writeFileSync(path.join(inside, 'a', 'b', '合同.docx'), '');
    // On Windows, most users aren't allowed to create links.
    if (process.platform !== 'win32') symlinkSync(outside, path.join(inside, 'link'));
    removeTree(inside, platform);
    assert.deepEqual(readdirSync(folder), ['案件']);
    removeTree(inside, platform);
  }
  assert.deepEqual(readdirSync(outside), ['合同.docx']);
});

test('removing a folder deletes everything except a subfolder that another program uses, and then throws', {
  skip: process.platform !== 'win32',
}, async (t) => {
  const folder = path.join(temporaryFolder(t), '草稿');
  // No Windows code page has all these characters. With this path, Node's `rmSync` would end the process.
  const lockedFolder = path.join(folder, '⑪\u00a0ñ•');
  mkdirSync(lockedFolder, { recursive: true });
  writeFileSync(path.join(folder, '合同.docx'), '');
  const lockingProcess = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], {
    cwd: lockedFolder,
    stdio: 'ignore',
  });
  await new Promise((resolve) => lockingProcess.once('spawn', resolve));
  try {
    assert.throws(() => removeTree(folder), { code: 'EBUSY' });
    assert.deepEqual(readdirSync(folder), [path.basename(lockedFolder)]);
  } finally {
    lockingProcess.kill();
    await new Promise((resolve) => lockingProcess.once('exit', resolve));
  }
  removeTree(folder);
  assert.equal(existsSync(folder), false);
});
