// Clears one picture, in a thread of its own.
import { parentPort, workerData } from 'node:worker_threads';
import { cleared } from './clearing.ts';

parentPort?.postMessage(await cleared(workerData));
