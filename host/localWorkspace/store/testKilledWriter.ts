// For the test that kills it: writes one document over and over, each time as a higher number, and reports every
// number once it is saved.
import { writeSync } from 'node:fs';
import { LinkedWorkspaceStore } from '../linked-workspace-store.ts';
import { testKeyProtector } from '../testStore.ts';

export function contentOf(number: number): string {
  return `${number}\n`.repeat(50_000);
}

if (import.meta.main) {
  const [baseDir, workspaceId, fileId, firstNumber] = process.argv.slice(2);
  const store = new LinkedWorkspaceStore({ baseDir, keyProtector: testKeyProtector, maxBackupCount: 3 });
  store.initialize();
  const file = { ownerScope: 'vokt-customer:7', workspaceId, fileId };
  for (let number = Number(firstNumber); ; number += 1) {
    const expectedVersion = store.readDocumentById(file).version;
    await store.updateDocumentById({ ...file, expectedVersion, content: contentOf(number) });
    writeSync(1, `${number}\n`);
  }
}
