// Real stores in temporary folders, for tests.
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { LinkedWorkspaceStore } from './linked-workspace-store.ts';
import type { KeyProtector } from './local-agent-crypto.ts';
import type { StoreOptions } from './store/context.ts';

/** Stands for the system's secret storage; it refuses what it has not sealed. */
export const testKeyProtector: KeyProtector = {
  isEncryptionAvailable: () => true,
  encryptString: (text) => Buffer.from(`sealed:${text}`).reverse(),
  decryptString(sealed) {
    const text = Buffer.from(sealed).reverse().toString();
    if (!text.startsWith('sealed:')) throw new Error('not sealed by this user');
    return text.slice('sealed:'.length);
  },
};

/** The real path of a new folder, which goes with the test. */
export function temporaryFolder(t: TestContext): string {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'hollarvine-test-')));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** An open store whose clock stands still until `clock.now` is moved. */
export function openTestStore(t: TestContext, options: Partial<StoreOptions> = {}) {
  const folder = temporaryFolder(t);
  const baseDir = path.join(folder, 'local-agent');
  const clock = { now: Date.parse('2026-03-01T08:00:00.000Z') };
  const store = new LinkedWorkspaceStore({
    baseDir,
    keyProtector: testKeyProtector,
    now: () => clock.now,
    ...options,
  });
  store.initialize();
  t.after(() => store.close());
  return { store, folder, baseDir, databasePath: path.join(baseDir, 'state.sqlite'), clock };
}
