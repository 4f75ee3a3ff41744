/*
 * Checks that the first manager to be registered stays the shared one, that a source hands it out
 * instead of creating its own, and that shutdown is final. The slot and the ending flag belong to
 * the imported module, so whatever needs a shared worker has to run before the shutdown.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { temporaryFolder } from '../../common/testFolder.ts';
import {
  createDocumentWorkerSource,
  getSharedDocumentWorkerManager,
  registerSharedDocumentWorkerManager,
  shutdownSharedDocumentWorker,
} from './sharedManager.ts';
import { startTestWorker } from './testWorker.ts';

test('all tools share one worker, and after the shutdown no new one is started', async (t) => {
  const [first, second] = [startTestWorker(t, '').manager, startTestWorker(t, '').manager];
  assert.equal(registerSharedDocumentWorkerManager(first), first);
  assert.equal(registerSharedDocumentWorkerManager(second), first);
  const getWorker = createDocumentWorkerSource({ workerRootDir: () => temporaryFolder(t) });
  assert.equal(getWorker(), first);

  await shutdownSharedDocumentWorker(0);
  await assert.rejects(first.ensure(), /worker shut down/);
  // The slot is empty again here, so only the ending flag keeps getWorker() from creating another
  // manager.
  assert.deepEqual([getSharedDocumentWorkerManager(), getWorker()], [null, null]);
});
