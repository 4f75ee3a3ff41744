// Measures the longest time for which the host's event loop is blocked while the host reads large scanned PDFs that are
// attached to a question. The PDFs have a newer time of change than the workspace's index says.
import { hash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { registerDocumentExtraction } from '../host/dsh/resourceContext/fileText/documentExtraction.ts';
import { createDocumentExtraction } from '../host/dsh/resourceContext/fileText/documentText.ts';
import { createPromptOcrContext } from '../host/dsh/resourceContext/fileText/promptOcrContext.ts';
import { resolveWorkspaceResourceRefs } from '../host/dsh/resourceContext/fileText/workspaceResourceResolver.ts';
import { createWorkspaceResourceStoreAdapter } from '../host/dsh/resourceContext/fileText/workspaceStoreAdapter.ts';
import { LinkedWorkspaceStore } from '../host/localWorkspace/linked-workspace-store.ts';
import { testKeyProtector } from '../host/localWorkspace/testStore.ts';
import {
  createStandstillMeasurement,
  createTimeMeasurement,
  measureFastestRounds,
  report,
} from './compare.ts';
import { createScan } from './scan.ts';

const SCAN_COUNT = 10;
const SCAN_BYTES = 40_000_000;
const ownerScope = 'bench';

const scan = createScan(SCAN_BYTES);

const appPath = path.resolve(import.meta.dirname, '..');
const readerScript = path.join(appPath, 'host/dsh/resourceContext/fileText/readerProcess.ts');
registerDocumentExtraction(createDocumentExtraction({ appPath: () => appPath, readerScript }));
/**
 * The image reader answers at once that it is unavailable, so the measurement doesn't include the
 * recognition of text in pictures.
 */
const ocr = createPromptOcrContext({
  cacheFilePath: null,
  readImage: async () => ({ ok: false, kind: 'unavailable' }),
  logger: { info() {} },
});

const folder = mkdtempSync(path.join(tmpdir(), 'hollarvine-bench-'));
const store = new LinkedWorkspaceStore({
  baseDir: path.join(folder, 'store'),
  keyProtector: testKeyProtector,
});
try {
  const rootPath = path.join(folder, 'case');
  mkdirSync(rootPath);
  const files = Array.from({ length: SCAN_COUNT }, (_, index) => path.join(rootPath, `${index}.pdf`));
  // All files get the same bytes, so one hash of `scan` is a fair unit for each of them.
  for (const file of files) writeFileSync(file, scan);
  store.initialize();
  const workspace = { ownerScope, workspaceId: store.createWorkspace({ ownerScope, name: '', rootPath }).id };
  store.scanWorkspace(workspace);
  // The times change only after the scan, so the index still holds the older ones. The content
  // stays the same, so the versions that are listed next still belong to the bytes on the disk.
  for (const file of files) utimesSync(file, new Date(), new Date());

  const refs = store.listFiles(workspace).map((file) => ({
    kind: 'workspace-file' as const,
    origin: 'local' as const,
    uri: `local://${file.workspace_id}/${file.id}`,
    displayName: file.name,
    version: file.content_hash,
    isNeeded: true,
  }));
  const resolveFiles = async () => {
    const adapter = createWorkspaceResourceStoreAdapter({ store, ownerScope: () => ownerScope });
    const resolution = await resolveWorkspaceResourceRefs(refs, adapter, ocr);
    // A round that resolves fewer than ten files must not count, because it would look fast
    // without having done the work. The error carries the whole resolution, so that the reason can
    // be seen.
    if (!resolution.ok || resolution.files.length < SCAN_COUNT) throw new Error(JSON.stringify(resolution));
  };
  const [standstill, hashingTime] = await measureFastestRounds(
    createStandstillMeasurement(resolveFiles),
    createTimeMeasurement(() => hash('sha256', scan)),
  );
  // The ratio compares the work on ten scans with the hash of one. If that hash takes 20 ms, the
  // loop may stand still for 15 × 20 = 300 ms.
  report(
    {
      work: `longest standstill while a question takes ${SCAN_COUNT} scans along`,
      reference: 'hashing one',
      limit: 15,
    },
    standstill,
    hashingTime,
  );
} finally {
  // The store is closed first, because some systems refuse to delete a folder with files that are
  // still open.
  store.close();
  rmSync(folder, { recursive: true, force: true });
}
