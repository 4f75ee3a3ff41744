// What the encrypted store costs: scanning again against scanning for the first time, searching against the bare
// query, sealing against the raw cipher, and its longest call against what an answer on the screen can wait.
import { createCipheriv, randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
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
import { SEARCH_SQL } from '../host/localWorkspace/store/search.ts';
import { testKeyProtector } from '../host/localWorkspace/testStore.ts';
import { fastest, report } from './compare.ts';

const LONGEST_CALL_MS = 50;
const ownerScope = 'bench';

const folder = mkdtempSync(path.join(tmpdir(), 'hollarvine-bench-'));
try {
  await measureScanAndSearch();
  await measureSealing();
  await measureCalls();
} finally {
  rmSync(folder, { recursive: true, force: true });
}

/** A store with one workspace full of short texts; every tenth holds the word "违约金". */
function openStore(name: string, fileCount: number) {
  const baseDir = path.join(folder, name, 'store');
  const rootPath = path.join(folder, name, 'files');
  for (let index = 0; index < fileCount; index += 1) {
    const subfolder = path.join(rootPath, `第${index % 100}卷`);
    mkdirSync(subfolder, { recursive: true });
    const words = Array.from({ length: 50 }, (_, word) => `条款${index}第${word}项`);
    if (index % 10 === 0) words.unshift('违约金');
    writeFileSync(path.join(subfolder, `合同${index}.txt`), words.join('，'));
  }
  const store = new LinkedWorkspaceStore({ baseDir, keyProtector: testKeyProtector });
  store.initialize();
  const { id: workspaceId } = store.createWorkspace({ ownerScope, name, rootPath });
  return { store, baseDir, workspace: { ownerScope, workspaceId } };
}

async function measureScanAndSearch(): Promise<void> {
  const { store, baseDir, workspace } = openStore('large', 10_000);
  const scan = () => store.scanWorkspace({ ...workspace, limit: 20_000 });
  const first = await fastest(scan, 1);
  report('second scan of 10,000 files against the first', 1 / 20, await fastest(scan, 3), first);

  const database = new DatabaseSync(path.join(baseDir, 'state.sqlite'), { readOnly: true });
  database.exec('PRAGMA cache_size = -32000');
  const query = database.prepare(SEARCH_SQL);
  const token = hmacToken(deriveIndexKey(openDataKey(baseDir, testKeyProtector)), '违约金');
  const bare = () => query.all(JSON.stringify([token]), workspace.workspaceId, 20);
  const search = () => store.findFiles({ ...workspace, query: '违约金' });
  report(
    'search that meets 1,000 files against the bare query',
    2,
    await fastest(search),
    await fastest(bare),
  );
  database.close();
  store.close();
}

async function measureSealing(): Promise<void> {
  const key = randomBytes(32);
  const content = randomBytes(20 * 1024 * 1024);
  const raw = () => {
    const cipher = createCipheriv('aes-256-gcm', key, randomBytes(12));
    cipher.update(content);
    cipher.final();
  };
  const seal = () => encryptBuffer(key, content);
  report('sealing 20 MB against the raw cipher', 1.3, await fastest(seal), await fastest(raw));
}

async function measureCalls(): Promise<void> {
  const { store, workspace } = openStore('small', 1000);
  store.scanWorkspace(workspace);
  const { id: fileId, relative_path: relativePath } = store.listFiles(workspace)[0];
  const file = { ...workspace, fileId };
  const content = 'x';
  const bytes = Buffer.from(content);
  const session = { ...workspace, sessionId: 'dshs_12345678' };
  const calls = {
    scan: () => store.scanWorkspace(workspace),
    list: () => store.listFiles({ ...workspace, limit: 500 }),
    tree: () => store.listWorkspaceTreeLevel(workspace),
    search: () => store.findFiles({ ...workspace, query: '违约金', limit: 100 }),
    read: () => store.readDocument({ ...workspace, relativePath }),
    replace: () => store.overwriteDocumentBytesById({ ...file, bytes }),
    create: () =>
      store.createDocument({ ...workspace, relativePath: 'a.md', content, expectedAbsent: false }),
    import: () =>
      store.importFileFromBytes({ ...workspace, fileName: 'a.txt', bytes, conflictAction: 'rename' }),
    attach: () => store.importSessionAttachment({ ...session, fileName: 'a.txt', bytes }),
    restore: () =>
      store.restoreDocumentBackup({
        ...file,
        backupId: store.listDocumentBackups(file)[0].id,
        conflict: 'auto_rename',
      }),
  };
  let longest = 0;
  for (const call of Object.values(calls)) longest = Math.max(longest, await fastest(call, 5));
  report(`longest call on 1,000 files against ${LONGEST_CALL_MS} ms`, 1, longest, LONGEST_CALL_MS);
  store.close();
}
