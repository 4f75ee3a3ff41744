// Takes the lines of tables off one picture, in a thread of its own.
import { parentPort, workerData } from 'node:worker_threads';
import { withLinesErased } from './erasing.ts';

parentPort?.postMessage(await withLinesErased(workerData));
