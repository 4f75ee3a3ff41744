/*
 * Checks `renameFile` with a rename function and a platform name of its own, so the Windows retry
 * can be tested on any system. Each case writes both files anew, lets the rename fail twice, and
 * then looks only at the text that is left in the target.
 */
import assert from 'node:assert/strict';
import { readFileSync, renameSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { renameFile } from './smallDocument.ts';
import { temporaryFolder } from './testFolder.ts';

test('on Windows, a rename is tried again while another program uses the file, unless that program changes the file', (t) => {
  const folder = temporaryFolder(t);
  const [from, to] = ['new', 'old'].map((name) => path.join(folder, name)) as [string, string];
  /**
   * Returns a function that fails twice before it renames the file, as on Windows while another program uses the file.
   */
  const failTwice = (code: string, meanwhile = () => {}) => {
    let attempts = 0;
    return (...names: Parameters<typeof renameSync>) => {
      attempts += 1;
      if (attempts > 2) return renameSync(...names);
      // Not earlier: `renameFile` first reads the target's time after the first failure, and
      // compares later times with that one.
      if (attempts === 2) meanwhile();
      throw Object.assign(new Error(code), { code });
    };
  };
  const textAfterRename = (platform: NodeJS.Platform, rename: typeof renameSync) => {
    writeFileSync(from, 'new');
    writeFileSync(to, 'old');
    try {
      renameFile(from, to, rename, platform);
    } catch {}
    return readFileSync(to, 'utf8');
  };
  assert.equal(textAfterRename('win32', failTwice('EBUSY')), 'new');
  assert.equal(textAfterRename('win32', failTwice('ENOENT')), 'old');
  assert.equal(textAfterRename('darwin', failTwice('EPERM')), 'old');
  const save = () => {
    writeFileSync(to, 'saved meanwhile');
    // Sets the time to one second after the start of 1970, so it surely differs from the time
    // noted before.
    utimesSync(to, 1, 1);
  };
  assert.equal(textAfterRename('win32', failTwice('EPERM', save)), 'saved meanwhile');
});
