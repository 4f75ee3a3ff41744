// For tests: the process that has started the application can send functions. They run here and can use the stand-in
// for Electron. Their results are sent back.
import { app } from './app.ts';
import { desk } from './desktopState.ts';
import * as electron from './electron.ts';
import { lateAnswers } from './pages/channels.ts';

const shellParts = { ...electron, desk, lateAnswers };
export type Shell = typeof shellParts;

export interface RemoteCall {
  id: number;
  source: string;
  argument: unknown;
}
export type RemoteAnswer = { id: number; value: unknown } | { id: number; error: string };

process.on('message', async ({ id, source, argument }: RemoteCall) => {
  const sendAnswer = (message: RemoteAnswer) => void process.send?.(message);
  try {
    // biome-ignore lint/security/noGlobalEval: the parent process sends its own code.
    const run = globalThis.eval(`(${source})`);
    sendAnswer({ id, value: await run(shellParts, argument) });
  } catch (error) {
    sendAnswer({ id, error: String((error as Error)?.stack ?? error) });
  }
});
// The parent process has ended, so nobody else would end the application.
process.on('disconnect', () => app.exit(1));
