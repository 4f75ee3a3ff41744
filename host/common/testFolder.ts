// For tests: a folder of their own on the disk.
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';

/** The real path of a new folder, which goes with the test, or with the test file where that hands in its `after`. */
export function temporaryFolder(t: { after(clean: () => void): void }): string {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'hollarvine-test-')));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}
