// Measures the encrypted store of the workspace. The first scan is compared with only reading the files, the second
// scan with the first, a search with a bare database query, and encryption with the raw cipher. The longest call, and the
// longest standstill while a large file is saved, are compared with a fixed limit.
import { createCipheriv, randomBytes } from 'node:crypto';
import { globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { LinkedWorkspaceStore } from '../host/localWorkspace/linked-workspace-store.ts';
import {
  deriveIndexKey,
  encryptBuffer,
  hmacToken,
  openDataKey,
} from '../host/localWorkspace/local-agent-crypto.ts';
import { testKeyProtector } from '../host/localWorkspace/testStore.ts';
import {
  compare,
  createStandstillMeasurement,
  createTimeMeasurement,
  measureFastestRounds,
  report,
} from './compare.ts';

const MAX_CALL_MS = 50;
const LARGE_FILE_BYTES = 50 * 1024 * 1024;
const ownerScope = 'bench';
/** The reference for a search: the simplest query that finds the files with a word. */
const BARE_SEARCH = `
SELECT file.* FROM linked_index_tokens AS hit JOIN linked_files AS file ON file.id = hit.file_id
WHERE hit.token = ? AND file.workspace_id = ? ORDER BY hit.weight DESC LIMIT 20`;

const folder = mkdtempSync(path.join(tmpdir(), 'hollarvine-bench-'));
try {
  await measureScans();
  await measureSearch();
  await measureSealing();
  await measureCalls();
  await measureLargeFile();
} finally {
  rmSync(folder, { recursive: true, force: true });
}

/** Creates a folder of short texts. Every tenth text contains the word "违约金". */
function writeFiles(fileCount: number): string {
  // The count is part of the folder's name, so the measurements, which use 2,000, 10,000, 1,000
  // and 1 files, don't mix their texts. A scan would otherwise find more files than its
  // measurement expects.
  const rootPath = path.join(folder, `${fileCount} files`);
  for (let index = 0; index < fileCount; index += 1) {
    const subfolder = path.join(rootPath, `第${index % 100}卷`);
    mkdirSync(subfolder, { recursive: true });
    const words = Array.from({ length: 50 }, (_, word) => `条款${index}第${word}项`);
    // With 10,000 files, this makes the 1,000 hits that the search measurement names.
    if (index % 10 === 0) words.unshift('违约金');
    writeFileSync(path.join(subfolder, `合同${index}.txt`), words.join('，'));
  }
  return rootPath;
}

/** Creates a store whose only workspace is this folder. */
function openStore(rootPath: string) {
  // Each call gets an empty store directory of its own, even for the same `rootPath`. That makes
  // the scan of a newly opened store a real first scan.
  const baseDir = mkdtempSync(path.join(folder, 'store-'));
  const store = new LinkedWorkspaceStore({ baseDir, keyProtector: testKeyProtector });
  store.initialize();
  const { id: workspaceId } = store.createWorkspace({ ownerScope, name: '', rootPath });
  return { store, baseDir, workspace: { ownerScope, workspaceId } };
}

async function measureScans(): Promise<void> {
  const rootPath = writeFiles(2000);
  let opened = openStore(rootPath);
  // The function reads `opened` when it is called, so it scans the store that was opened last.
  const scan = () => opened.store.scanWorkspace({ ...opened.workspace, limit: 2001 });
  // The order matters: in each round, the first function leaves a freshly scanned store, and the
  // second scans that one again. Closing and opening happen before the clock starts.
  const [firstScanTime, secondScanTime, readingTime] = await measureFastestRounds(
    () => {
      opened.store.close();
      opened = openStore(rootPath);
      return createTimeMeasurement(scan)();
    },
    createTimeMeasurement(scan),
    createTimeMeasurement(() => {
      for (const file of globSync(path.join(rootPath, '*/*'))) readFileSync(file);
    }),
  );
  opened.store.close();
  report(
    { work: 'first scan of 2,000 files', reference: 'reading them', limit: 60 },
    firstScanTime,
    readingTime,
  );
  report(
    { work: 'second scan of these files', reference: 'the first', limit: 0.1 },
    secondScanTime,
    firstScanTime,
  );
}

async function measureSearch(): Promise<void> {
  const { store, baseDir, workspace } = openStore(writeFiles(10_000));
  store.scanWorkspace({ ...workspace, limit: 10_000 });
  // The bare query runs on its own read-only connection to the store's database file, after the
  // scan has filled it.
  const database = new DatabaseSync(path.join(baseDir, 'state.sqlite'), { readOnly: true });
  // SQLite takes a negative cache size as KiB, so this is about 32 MB.
  database.exec('PRAGMA cache_size = -32000');
  const query = database.prepare(BARE_SEARCH);
  // The query doesn't look for the word itself but for its keyed hash, which needs the key derived
  // from the store's data key. Computing it here keeps that work out of the measured time.
  const token = hmacToken(deriveIndexKey(openDataKey(baseDir, testKeyProtector)), '违约金');
  await compare(
    { work: 'search for a word that 1,000 files hold', reference: 'a bare query', limit: 2.5 },
    () => store.findFiles({ ...workspace, query: '违约金' }),
    () => query.all(token, workspace.workspaceId),
  );
  database.close();
  store.close();
}

async function measureSealing(): Promise<void> {
  const key = randomBytes(32);
  const content = randomBytes(20 * 1024 * 1024);
  const runRawCipher = () => {
    // GCM must not use the same nonce twice with one key, so each run takes a new one.
    const cipher = createCipheriv('aes-256-gcm', key, randomBytes(12));
    cipher.update(content);
    cipher.final();
  };
  const seal = () => encryptBuffer(key, content);
  await compare({ work: 'sealing 20 MB', reference: 'the raw cipher', limit: 1.5 }, seal, runRawCipher);
}

async function measureCalls(): Promise<void> {
  const { store, workspace } = openStore(writeFiles(1000));
  store.scanWorkspace(workspace);
  const { id: fileId, relative_path: relativePath } = store.listFiles(workspace)[0];
  const file = { ...workspace, fileId };
  const content = 'x';
  const bytes = Buffer.from(content);
  const session = { ...workspace, sessionId: 'dshs_12345678' };
  // The calls run in this order in each round. `restore and delete` takes the first backup of the
  // file and would throw on an empty list, so `replace`, which overwrites the same file, has to
  // come earlier.
  const calls = {
    scan: () => store.scanWorkspace(workspace),
    list: () => store.listFiles({ ...workspace, limit: 500 }),
    tree: () => store.listWorkspaceTreeLevel(workspace),
    search: () => store.findFiles({ ...workspace, query: '违约金', limit: 100 }),
    read: () => store.readDocument({ ...workspace, relativePath }),
    replace: () => store.overwriteDocumentBytesById({ ...file, bytes }),
    // The path is the same in each round, so the file can already be there from the second round
    // on. That is why `expectedAbsent` is false.
    create: () =>
      store.createDocument({ ...workspace, relativePath: 'a.md', content, expectedAbsent: false }),
    import: () =>
      store.importFileFromBytes({ ...workspace, fileName: 'a.txt', bytes, conflictAction: 'rename' }),
    attach: () => store.importSessionAttachment({ ...session, fileName: 'a.txt', bytes }),
    // The restored file is deleted again, because the number of restored files with the same name is limited.
    'restore and delete': async () => {
      const backupId = store.listDocumentBackups(file)[0].id;
      const restored = await store.restoreDocumentBackup({ ...file, backupId, conflict: 'auto_rename' });
      await store.deleteDocument({
        ...workspace,
        fileId: restored.id,
        expectedVersion: restored.version,
      });
    },
  };
  // This is the greatest of the calls' shortest times. One slow kind of call is enough to exceed
  // the limit, however fast the others are.
  const longest = Math.max(
    ...(await measureFastestRounds(...Object.values(calls).map(createTimeMeasurement))),
  );
  report(
    {
      work: 'longest call on 1,000 files',
      reference: `the ${MAX_CALL_MS} ms that an answer on the screen can wait`,
      limit: 1,
    },
    longest,
    MAX_CALL_MS,
  );
  store.close();
}

/** Measures how long the host stands still while a scan of 50 MB is saved, replaced, deleted or restored. */
async function measureLargeFile(): Promise<void> {
  const { store, workspace } = openStore(writeFiles(1));
  const bytes = randomBytes(LARGE_FILE_BYTES);
  const sourcePath = path.join(folder, '扫描件.pdf');
  // The file lies beside the workspace's folder, not in it, so it enters the workspace only
  // through the import.
  writeFileSync(sourcePath, bytes);
  const session = { ...workspace, sessionId: 'dshs_12345678' };
  const { id: fileId } = await store.importFileFromPath({ ...workspace, sourcePath });
  const file = { ...workspace, fileId };
  const restore = () => {
    const [{ id: backupId }] = store.listDocumentBackups(file);
    // The version is read anew on each call, because the other works change the file between two
    // restorations. If no row is found, for example after a deletion, the version is undefined.
    const expectedVersion = store.findFileRowById(file)?.version;
    return store.restoreDocumentBackup({ ...file, backupId, expectedVersion });
  };
  // The order forms a cycle: the file is replaced, restored while it still exists, deleted, and
  // restored again. The last step is needed because the next round uses the same `fileId`.
  const works = {
    'attaching and removing': async () => {
      const { id } = await store.importSessionAttachment({ ...session, fileName: 'a.pdf', sourcePath });
      await store.removeSessionAttachment({ ...session, fileId: id });
    },
    replacing: () => store.overwriteDocumentBytesById({ ...file, bytes }),
    'restoring over the file': restore,
    deleting: () => store.deleteDocument(file),
    restoring: restore,
  };
  const standstills = await measureFastestRounds(...Object.values(works).map(createStandstillMeasurement));
  // `Object.keys` and `Object.values` give the same order, so `index` pairs each name with its
  // standstill.
  for (const [index, work] of Object.keys(works).entries()) {
    const reference = `the ${MAX_CALL_MS} ms that an answer on the screen can wait`;
    report(
      { work: `longest standstill while ${work} 50 MB`, reference, limit: 1 },
      standstills[index],
      MAX_CALL_MS,
    );
  }
  store.close();
}
