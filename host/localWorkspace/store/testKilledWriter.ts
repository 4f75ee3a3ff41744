// A process that kill.test.ts starts and kills. It saves one document again and again, each time with a higher number
// as its content, and prints each number once it is saved.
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
