// For tests: a folder of their own on the disk.
import { mkdtempSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { removeTree } from './removal.ts';

/** The real path of a new folder, which goes with the test, or with the test file where that hands in its `after`. */
export function temporaryFolder(t: { after(clean: () => void): void }): string {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'hollarvine-test-')));
  // At the very end, when the test has closed what it has there: Windows removes no open file.
  t.after(() => t.after(() => removeTree(folder)));
  return folder;
}
