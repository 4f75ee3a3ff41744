import { mkdtempSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { removeTree } from './removal.ts';

/**
 * Creates a temporary folder and returns its real path. The folder is removed after the test. If a test file passes its
 * `after` function, the folder is removed after all tests of the file.
 */
export function temporaryFolder(t: { after(clean: () => void): void }): string {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'hollarvine-test-')));
  // The inner `after` runs last, when the test has closed its files: Windows can't remove open files.
  t.after(() => t.after(() => removeTree(folder)));
  return folder;
}
