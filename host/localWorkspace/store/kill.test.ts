/*
 * Kills a writer process at varying moments and checks what it leaves on the disk. Four stores are
 * tested side by side, each through five rounds: close the store, start the writer, kill it,
 * compare the text file with the last number that the writer printed, then reopen the store and
 * check backups and scan. The number found in the file and the current id of the scan carry over
 * into the next round.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { openTestWorkspace } from '../testStore.ts';
import { contentOf } from './testKilledWriter.ts';

const WRITER_SCRIPT = fileURLToPath(new URL('testKilledWriter.ts', import.meta.url));
const KILLS_PER_STORE = 5;

test('killing a process while it writes loses nothing that it has reported as saved', async (t) => {
  // The stores begin at 0, 5, 10 and 15, so their rounds cover the steps 0 to 19. Step 19 gives
  // (19 % 13) * 7 = 42 ms.
  await Promise.all([0, 1, 2, 3].map((storeNumber) => killAndCheck(t, storeNumber * KILLS_PER_STORE)));
});

async function killAndCheck(t: TestContext, firstDelayMs: number): Promise<void> {
  const { store, scope, root, baseDir } = openTestWorkspace(t, { now: Date.now });
  const created = await store.createDocument({ ...scope, relativePath: 'a.txt', content: contentOf(0) });
  const file = { ...scope, fileId: created.file_id };
  const scanContent = Buffer.alloc(3 * 1024 * 1024, 'scan');
  const imported = await store.importFileFromBytes({ ...scope, fileName: 'b.pdf', bytes: scanContent });
  let scan = { ...scope, fileId: imported.id };
  let lastSaved = 0;
  for (let kill = 0; kill < KILLS_PER_STORE; kill += 1) {
    store.close();
    const args = [WRITER_SCRIPT, baseDir, file.workspaceId, file.fileId, scan.fileId, String(lastSaved + 1)];
    const writer = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
    let output = '';
    writer.stdout.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
    // The delay before the kill starts with the first output. A writer that ends without any
    // output fails the test instead of blocking it.
    await Promise.race([
      once(writer.stdout, 'data'),
      once(writer, 'close').then(() => assert.fail('the writer has failed')),
    ]);
    // The delay changes each time, so that the kill hits different moments of the write.
    setTimeout(() => writer.kill('SIGKILL'), ((firstDelayMs + kill) % 13) * 7);
    // "close" comes after the output stream has ended, so the last reported number is complete.
    await once(writer, 'close');
    const lastReported = Number(output.trim().split('\n').at(-1));

    const content = readFileSync(path.join(root, 'a.txt'), 'utf8');
    lastSaved = Number.parseInt(content, 10);
    // The kill can fall between saving and reporting: if 7 was reported, the file may hold 7 or 8.
    // A 6 would mean that a reported save was lost.
    assert.ok(
      lastSaved === lastReported || lastSaved === lastReported + 1,
      `the file has number ${lastSaved}, but ${lastReported} was reported as saved`,
    );
    assert.ok(content === contentOf(lastSaved), 'the file is incomplete');
    store.initialize();
    const backups = store.listDocumentBackups(file);
    assert.ok(backups.length > 0);
    for (const { id } of backups) assert.ok(existsSync(path.join(baseDir, 'backups', `${id}.enc`)));

    const scanPath = path.join(root, 'b.pdf');
    // A kill can leave the scan missing from the workspace. Its content must then be available
    // from a backup.
    if (!existsSync(scanPath)) {
      await store.restoreDocumentBackup({ ...scan, backupId: store.listDocumentBackups(scan)[0].id });
    }
    assert.ok(readFileSync(scanPath).equals(scanContent), 'the scan is incomplete');
    // If the process was killed before it had indexed the restored file, the file now gets a new id.
    store.scanWorkspace(scope);
    const { id } = store.listFiles(scope).find(({ name }) => name === 'b.pdf') ?? {};
    assert.ok(id);
    scan = { ...scope, fileId: id };
  }
}
