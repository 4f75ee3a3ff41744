// One run at a time on one folder of data.
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';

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
