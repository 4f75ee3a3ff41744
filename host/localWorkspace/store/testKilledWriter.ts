// A process that kill.test.ts starts and kills. It saves one document again and again, each time with a higher number
// as its content, and prints each number once it is saved. At the same time, it deletes and restores a scan.
import { writeSync } from 'node:fs';
import { LinkedWorkspaceStore } from '../linked-workspace-store.ts';
import { testKeyProtector } from '../testStore.ts';

/** Every second document is so large that it is copied in pieces. */
export function contentOf(number: number): string {
  return `${number}\n`.repeat(number % 2 === 0 ? 50_000 : 600_000);
}

if (import.meta.main) {
  const [baseDir, workspaceId, fileId, scanId, firstNumber] = process.argv.slice(2);
  const store = new LinkedWorkspaceStore({ baseDir, keyProtector: testKeyProtector, maxBackupCount: 4 });
  store.initialize();
  const workspace = { ownerScope: 'vokt-customer:7', workspaceId };
  void deleteAndRestore({ ...workspace, fileId: scanId });
  const file = { ...workspace, fileId };
  for (let number = Number(firstNumber); ; number += 1) {
    const expectedVersion = store.readDocumentById(file).version;
    await store.updateDocumentById({ ...file, expectedVersion, content: contentOf(number) });
    writeSync(1, `${number}\n`);
  }

  async function deleteAndRestore(scan: typeof file): Promise<never> {
    for (;;) {
      await store.deleteDocument(scan);
      await store.restoreDocumentBackup({ ...scan, backupId: store.listDocumentBackups(scan)[0].id });
    }
  }
}
