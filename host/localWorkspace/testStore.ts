// For tests: opens real stores in temporary folders, and simulates problems such as a full disk.
import fs, { mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { TestContext } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import { LinkedWorkspaceStore } from './linked-workspace-store.ts';
import type { KeyProtector } from './local-agent-crypto.ts';
import type { StoreOptions } from './store/context.ts';

/**
 * Stands in for the operating system's secret storage. Decrypts only what it has encrypted, and throws for other data.
 */
export const testKeyProtector: KeyProtector = {
  isEncryptionAvailable: () => true,
  encryptString: (text) => Buffer.from(`sealed:${text}`).reverse(),
  decryptString(sealed) {
    const text = Buffer.from(sealed).reverse().toString();
    if (!text.startsWith('sealed:')) throw new Error('not sealed by this user');
    return text.slice('sealed:'.length);
  },
};

/** Opens a store. Its clock stands still until the test changes `clock.now`. */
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

/** Opens a store that has one workspace with an empty folder. */
export function openTestWorkspace(t: TestContext, options: Partial<StoreOptions> = {}) {
  const opened = openTestStore(t, options);
  const root = path.join(opened.folder, 'workspace');
  mkdirSync(root);
  const ownerScope = 'vokt-customer:7';
  const { id } = opened.store.createWorkspace({ ownerScope, name: '', rootPath: root });
  /**
   * Writes a file into the workspace's folder, as another program would. By default, the file seems to be an hour old.
   */
  const addFile = (relativePath: string, content: string | Uint8Array = relativePath, ageMs = 3_600_000) => {
    const target = path.join(root, relativePath);
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, content);
    const seconds = (opened.clock.now - ageMs) / 1000;
    utimesSync(target, seconds, seconds);
    return target;
  };
  return { ...opened, root, addFile, scope: { ownerScope, workspaceId: id } };
}

/** Makes the folder ignore letter case, as on Windows and macOS: "A.txt" and "a.txt" are then the same file. */
export function ignoreLetterCase(t: TestContext, folder: string): void {
  const { readdirSync, renameSync } = fs;
  const toListedPath = (given: unknown) => {
    if (typeof given !== 'string' || path.dirname(given) !== folder) return given;
    const isSameName = (name: string) => name.toLowerCase() === path.basename(given).toLowerCase();
    return path.join(folder, readdirSync(folder).find(isSameName) ?? path.basename(given));
  };
  for (const name of [
    'existsSync',
    'lstatSync',
    'realpathSync',
    'unlinkSync',
    'readFileSync',
    'statSync',
  ] as const) {
    const method = fs[name] as (...given: unknown[]) => unknown;
    t.mock.method(fs, name, (given: unknown, ...others: unknown[]) => method(toListedPath(given), ...others));
  }
  t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    const existingPath = toListedPath(to) as string;
    renameSync(toListedPath(from) as string, existingPath === toListedPath(from) ? to : existingPath);
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}

/** From now on, checks whether a folder exists get this answer. */
export function mockFolderChecks(t: TestContext, answer: () => Promise<void>) {
  const checks = t.mock.method(fs.promises, 'access', answer);
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  return checks;
}

/** Simulates a full disk: no new file can be written in the folder until the returned function is called. */
export function fillDisk(t: TestContext, folder: string): () => void {
  const { openSync } = fs;
  const openSyncMock = t.mock.method(fs, 'openSync', (...given: Parameters<typeof openSync>) => {
    if (given[1] === 'wx' && `${given[0]}`.startsWith(folder)) throw new Error('ENOSPC');
    return openSync(...given);
  });
  syncBuiltinESMExports();
  return () => {
    openSyncMock.mock.restore();
    syncBuiltinESMExports();
  };
}

/**
 * Simulates a full disk for one table: rows that meet the condition can't be added, changed or deleted until the
 * returned function is called.
 */
export function fillDatabase(databasePath: string, table: string, condition = 'TRUE'): () => void {
  const changes = ['INSERT', 'UPDATE', 'DELETE'];
  const changeTriggers = (createStatement: (change: string) => string) => {
    // Waits if the application is writing to the database.
    const database = new DatabaseSync(databasePath, { timeout: 10_000 });
    for (const change of changes) database.exec(createStatement(change));
    database.close();
  };
  changeTriggers(
    (change) => `CREATE TRIGGER full_${change}_${table} BEFORE ${change} ON ${table} WHEN ${condition} BEGIN
      SELECT RAISE(ABORT, 'database or disk is full'); END`,
  );
  return () => changeTriggers((change) => `DROP TRIGGER full_${change}_${table}`);
}
