// Lets the process that started the application look into it: functions that it sends run here, with all that the
// shell has to offer, and their results go back.
import { app } from './app.ts';
import { desk } from './desk.ts';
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
// Nobody is left to end it.
process.on('disconnect', () => app.exit(1));
