// Kills this process if it uses too much memory. Node's own limit doesn't include buffers, but a PDF file of a few KB
// can unpack to gigabytes in buffers.
import { Worker } from 'node:worker_threads';

/** Runs in a separate thread, because the main thread may be busy with unpacking. */
const MEMORY_WATCHER_SCRIPT = `
  const { workerData: maxBytes } = require('node:worker_threads');
  setInterval(() => {
    if (process.memoryUsage.rss() > maxBytes) process.kill(process.pid, 'SIGKILL');
  }, 100);
`;

export function limitMemory(maxBytes: number): void {
  new Worker(MEMORY_WATCHER_SCRIPT, { eval: true, workerData: maxBytes }).unref();
}
