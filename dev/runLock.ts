// One run at a time on one folder of data.
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { pause } from '../host/common/clock.ts';

/** A run whose window is closed still puts things in order. */
const LOCK_WAIT_LIMIT_MS = 5000;

/**
 * Null while another process has it. An open transaction is the lock: the system lets go of it with the process, however
 * that ends. Whoever drops the answer drops the lock.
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

/** Like `takeRunLock`, but waits for a run that is ending. */
export async function awaitRunLock(file: string): Promise<DatabaseSync | null> {
  const giveUpAt = performance.now() + LOCK_WAIT_LIMIT_MS;
  for (;;) {
    const lock = takeRunLock(file);
    if (lock || performance.now() > giveUpAt) return lock;
    await pause(100);
  }
}
