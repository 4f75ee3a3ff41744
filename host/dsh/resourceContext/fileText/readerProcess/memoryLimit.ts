// Ends the process when it takes too much memory. Node's own limit leaves out what lies in buffers, where a PDF file of a
// few KB unpacks to gigabytes.
import { Worker } from 'node:worker_threads';

/** Looks from a thread of its own, because the other one is busy unpacking. */
const MEMORY_WATCHER_SCRIPT = `
  const { workerData: maxBytes } = require('node:worker_threads');
  setInterval(() => {
    if (process.memoryUsage.rss() > maxBytes) process.kill(process.pid, 'SIGKILL');
  }, 100);
`;

export function limitMemory(maxBytes: number): void {
  new Worker(MEMORY_WATCHER_SCRIPT, { eval: true, workerData: maxBytes }).unref();
}
