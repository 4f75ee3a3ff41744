// Lets the process that started the application look into it: functions that it sends run here, with all that the
// shell has to offer, and their results go back.
import { app } from './app.ts';
import { desk } from './desk.ts';
import * as electron from './electron.ts';
import { lateAnswers } from './pages/channels.ts';

const everything = { ...electron, desk, lateAnswers };
export type Shell = typeof everything;

export interface Call {
  id: number;
  source: string;
  argument: unknown;
}
export type Answer = { id: number; value: unknown } | { id: number; error: string };

process.on('message', async ({ id, source, argument }: Call) => {
  const answer = (message: Answer) => void process.send?.(message);
  try {
    // biome-ignore lint/security/noGlobalEval: the parent process sends its own code.
    const run = globalThis.eval(`(${source})`);
    answer({ id, value: await run(everything, argument) });
  } catch (error) {
    answer({ id, error: String((error as Error)?.stack ?? error) });
  }
});
// Nobody is left to end it.
process.on('disconnect', () => app.exit(1));
