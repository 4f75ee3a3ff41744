// `npm start`: builds the application and runs it as a development run, with its data in .dev-data/.
import { spawn } from 'node:child_process';
import path from 'node:path';
import { backendOrigins } from '../host/backendOrigins.ts';
import { provideBrowser } from '../scripts/browser.ts';
import { build } from '../scripts/build.ts';
import { startBackend } from './cloud/backend.ts';
import { hostCommand } from './hostCommand.ts';

const ROOT = path.resolve(import.meta.dirname, '..');
const DATA = path.join(ROOT, '.dev-data');
const DEVELOPMENT_RUN = { MORVELIN_ELECTRON_DEV: '1' };

const { program, args, isStandIn } = hostCommand();
if (isStandIn) provideBrowser();
await build();

const child = spawn(program, args, {
  cwd: ROOT,
  stdio: 'inherit',
  env: {
    MORVELIN_USER_DATA_DIR: path.join(DATA, 'user'),
    SHELL_PICTURE: path.join(DATA, 'window.png'),
    ...(await startStandIns()),
    ...process.env,
    ...DEVELOPMENT_RUN,
  },
});
// Ctrl-C reaches both processes; this one waits for the application to end in its own way.
process.on('SIGINT', () => {});
process.on('SIGTERM', () => child.kill('SIGTERM'));
child.on('exit', (code) => process.exit(code ?? 1));

/** Starts what the application talks to, and answers the settings that lead it there. */
async function startStandIns(): Promise<Record<string, string>> {
  try {
    await startBackend({ port: Number(new URL(backendOrigins(DEVELOPMENT_RUN).web).port) });
  } catch (error) {
    // The application runs already, and this start only brings its window to the front.
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
  }
  return {
    MORVELIN_DSH_ROOT: path.join(import.meta.dirname, 'engine'),
    MORVELIN_DSH_NODE_BIN: process.execPath,
  };
}
