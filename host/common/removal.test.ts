import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { removeTree } from './removal.ts';
import { temporaryFolder } from './testFolder.ts';

test('a folder goes with all below it, and what a link leads to stays', (t) => {
  const folder = temporaryFolder(t);
  const [inside, outside] = ['草稿', '案件'].map((name) => path.join(folder, name)) as [string, string];
  mkdirSync(outside);
  writeFileSync(path.join(outside, '合同.docx'), '');
  for (const platform of ['win32', process.platform] as const) {
    mkdirSync(path.join(inside, 'a', 'b'), { recursive: true });
    writeFileSync(path.join(inside, 'a', 'b', '合同.docx'), '');
    // On Windows a link needs a right that few users have.
    if (process.platform !== 'win32') symlinkSync(outside, path.join(inside, 'link'));
    removeTree(inside, platform);
    assert.deepEqual(readdirSync(folder), ['案件']);
    removeTree(inside, platform);
  }
  assert.deepEqual(readdirSync(outside), ['合同.docx']);
});

test('an entry that another program holds stays alone, and fails the removal instead of the process', {
  skip: process.platform !== 'win32',
}, async (t) => {
  const folder = path.join(temporaryFolder(t), '草稿');
  // No code page of Windows has both.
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
