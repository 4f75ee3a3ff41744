// `npm start`: builds the application and runs it as a development run, with its data in .dev-data/.
import { spawn } from 'node:child_process';
import path from 'node:path';
import { provideBrowser } from '../scripts/browser.ts';
import { build } from '../scripts/build.ts';
import { hostCommand } from './hostCommand.ts';
import { startStandIns } from './standIns.ts';

const ROOT = path.resolve(import.meta.dirname, '..');
const DATA = path.join(ROOT, '.dev-data');
const USER_DATA = process.env.MORVELIN_USER_DATA_DIR || path.join(DATA, 'user');
const DEVELOPMENT_RUN = { MORVELIN_ELECTRON_DEV: '1' };

const { program, args, isStandIn } = hostCommand();
if (isStandIn) provideBrowser();
await build();

const { backend, settings } = await startStandIns(USER_DATA, { stateFolder: path.join(DATA, 'cloud') });
// An answer that takes a few seconds can be watched, and stopped.
backend.models.options.paceMs = 40;

const child = spawn(program, args, {
  cwd: ROOT,
  stdio: 'inherit',
  env: {
    SHELL_PICTURE: path.join(DATA, 'window.png'),
    ...settings,
    ...process.env,
    MORVELIN_USER_DATA_DIR: USER_DATA,
    ...DEVELOPMENT_RUN,
  },
});
// Ctrl-C reaches both processes; this one waits for the application to end in its own way.
process.on('SIGINT', () => {});
process.on('SIGTERM', () => child.kill('SIGTERM'));
child.on('exit', (code) => process.exit(code ?? 1));
