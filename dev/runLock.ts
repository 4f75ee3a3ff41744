// A lock that lets only one process at a time use a data folder.
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { pause } from '../host/common/clock.ts';

/** How long to wait for a run that is ending. The application still has to clean up after its window is closed. */
const LOCK_WAIT_LIMIT_MS = 5000;

/**
 * Takes the lock. Returns null if another process has it. The lock is an open transaction, so it ends with the process,
 * even after a crash. Keep the returned object: if it is garbage-collected, the lock is released.
 */
export function takeRunLock(file: string): DatabaseSync | null {
  mkdirSync(path.dirname(file), { recursive: true });
  const lock = new DatabaseSync(file);
  try {
    lock.exec('BEGIN EXCLUSIVE');
    return lock;
  } catch {
    lock.close();
    return null;
  }
}

/** Takes the lock like `takeRunLock`, but first waits a few seconds if another process has it. */
export async function awaitRunLock(file: string): Promise<DatabaseSync | null> {
  const giveUpAt = performance.now() + LOCK_WAIT_LIMIT_MS;
  for (;;) {
    const lock = takeRunLock(file);
    if (lock || performance.now() > giveUpAt) return lock;
    await pause(100);
  }
}
