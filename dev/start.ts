// `npm start`: builds the application and runs it as a development run, with its data in .dev-data/.
import { type ChildProcess, spawn } from 'node:child_process';
import path from 'node:path';
import { ensureBrowser } from '../scripts/browser.ts';
import { build } from '../scripts/build.ts';
import { takeRealModel } from './backend/realModel.ts';
import { hostCommand } from './hostCommand.ts';
import { awaitRunLock } from './runLock.ts';
import { startStandIns } from './standIns.ts';

const ROOT = path.resolve(import.meta.dirname, '..');
const DATA_FOLDER = path.join(ROOT, '.dev-data');
const USER_DATA_FOLDER = process.env.MORVELIN_USER_DATA_DIR || path.join(DATA_FOLDER, 'user');
/**
 * Makes the host wait half an hour for a silent model before the answer counts as failed. Without a graphics card, a
 * model may read a long file for many minutes before it begins to answer.
 */
const LONG_TIMEOUT_ENV = { MORVELIN_DSH_TURN_HANG_TIMEOUT_MS: String(30 * 60 * 1000) };
const DEVELOPMENT_ENV = { MORVELIN_ELECTRON_DEV: '1' };

// Read these settings before any other process is started: this also removes the model's key from the environment.
const realModel = takeRealModel(process.env);

let host: ChildProcess | null = null;
const endRun = () => (host ? host.kill('SIGTERM') : process.exit(1));
process.on('SIGTERM', endRun);
// This event means that the process which started this one has ended.
process.on('disconnect', endRun);

const lock = await awaitRunLock(path.join(USER_DATA_FOLDER, 'start.sqlite'));
if (!lock) {
  console.error(
    `Hollarvine is running already, on the data in ${USER_DATA_FOLDER}. To end it, press Ctrl-C in its terminal.`,
  );
  process.exit(1);
}

const { program, args, isStandIn } = hostCommand();
if (isStandIn) ensureBrowser();
await build();

const { backend, settings } = await startStandIns({
  stateFolder: path.join(USER_DATA_FOLDER, 'stand-in-cloud'),
  realModel,
});
// Slows down the scripted model, so that its answers can be watched and stopped.
backend.models.options.paceMs = 40;
console.log(`The web side of the user's account: ${backend.origin}/web`);
if (realModel)
  console.log(`Questions go to ${realModel.url.host}, with the texts of the files that the agent reads.`);

// On a Mac, the application goes on when its window is closed.
console.log('Ctrl-C ends the application.');
host = spawn(program, args, {
  cwd: ROOT,
  // The stand-in shell quits when this channel closes, so it doesn't outlive this process.
  stdio: ['inherit', 'inherit', 'inherit', isStandIn ? 'ipc' : 'ignore'],
  env: {
    SHELL_PICTURE: path.join(DATA_FOLDER, 'window.png'),
    ...settings,
    ...(realModel && LONG_TIMEOUT_ENV),
    ...process.env,
    MORVELIN_USER_DATA_DIR: USER_DATA_FOLDER,
    ...DEVELOPMENT_ENV,
  },
});
// Ctrl-C also reaches the application. This process goes on until the application has ended.
process.on('SIGINT', () => {});
host.on('exit', (code) => {
  lock.close();
  process.exit(code ?? 1);
});
