// Every npm script starts here: `node scripts/run.mjs <file.ts> [arguments]`. Installs the packages if they are missing
// or don't match the lock file. Then runs the file with the project's own Node. This script itself works with any Node
// from version 20, even if no packages are installed.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

const ROOT = fileURLToPath(new URL('..', import.meta.url));
const IS_WINDOWS = process.platform === 'win32';
const SYSTEM = `${process.platform}-${process.arch}`;
const PROJECT_NODE = path.join(ROOT, `node_modules/node-${SYSTEM}/bin`, IS_WINDOWS ? 'node.exe' : 'node');

if (Number.parseInt(process.versions.node, 10) < 20)
  exitWithError(`Node 20 or later is needed; this is ${process.version}.`);
if (!packagesMatchLock()) await installPackages();
provideNodeCommand();
runWithProjectNode(process.argv.slice(2));

/**
 * Returns true if npm's own list of installed packages matches the lock file. Optional packages may be missing, because
 * most of them are for other systems.
 */
function packagesMatchLock() {
  if (!existsSync(PROJECT_NODE)) return false;
  const installed = readPackages('node_modules/.package-lock.json');
  return Object.entries(readPackages('package-lock.json')).every(
    ([name, { version, optional }]) =>
      name === '' || (optional && !installed[name]) || installed[name]?.version === version,
  );
}

function readPackages(lockFile) {
  try {
    return JSON.parse(readFileSync(path.join(ROOT, lockFile), 'utf8')).packages;
  } catch {
    return {};
  }
}

async function installPackages() {
  console.log('Installing the packages that package-lock.json lists …');
  // npm continues for a while after Ctrl-C. This process waits for npm to end. Otherwise the next run could start while
  // npm is still installing.
  let isInterrupted = false;
  process.on('SIGINT', () => {
    isInterrupted = true;
  });
  // `--loglevel=error` hides warnings that npm's Node is too old for some packages: they run with the project's Node.
  // `--include` also installs these packages if NODE_ENV is "production" or npm's settings leave them out.
  const args = ['ci', '--include=dev', '--include=optional', '--loglevel=error'];
  const installation = spawn('npm', args, { cwd: ROOT, stdio: 'inherit', shell: IS_WINDOWS });
  const [status] = await once(installation, 'exit').catch(() => []);
  if (isInterrupted) process.exit(1);
  if (status !== 0) exitWithError('The packages could not be installed (npm ci).');
  if (!existsSync(PROJECT_NODE)) exitWithError(`package.json lists no Node for this system (${SYSTEM}).`);
}

/**
 * npm 10 deletes the command `node` together with the packages for other systems, which contain the same command.
 * Creates the command again. Without it, `npx node` would run a different Node.
 */
function provideNodeCommand() {
  const command = path.join(ROOT, 'node_modules/.bin/node');
  if (!IS_WINDOWS && !existsSync(command))
    symlinkSync(path.relative(path.dirname(command), PROJECT_NODE), command);
}

function runWithProjectNode(args) {
  const searchPath = [path.join(ROOT, 'node_modules/.bin'), process.env.PATH].join(path.delimiter);
  const child = spawn(PROJECT_NODE, args, {
    cwd: ROOT,
    // Node saves compiled code in the folder NODE_COMPILE_CACHE, so that the next run starts faster.
    env: {
      NODE_COMPILE_CACHE: path.join(ROOT, 'node_modules/.cache/node'),
      ...process.env,
      ...localProxyExceptions(process.env),
      PATH: searchPath,
    },
    // The IPC channel carries no messages. If this process is killed, the channel closes, so that the started program
    // can notice this.
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  });
  // Ctrl-C reaches this process and the started program. This process ignores it and waits until the program has ended.
  process.on('SIGINT', () => {});
  process.on('SIGTERM', () => child.kill('SIGTERM'));
  // If npm is killed, its child processes go on. So this process checks whether npm is still running, and ends the
  // started program if npm has ended.
  const starterPid = findStarterPid();
  const watchTimer = setInterval(() => {
    if (isRunning(starterPid)) return;
    clearInterval(watchTimer);
    child.kill('SIGTERM');
  }, 500);
  child.on('exit', (code) => process.exit(code ?? 1));
}

/**
 * Returns variables that make requests to this computer bypass any proxy: the browser and the stand-ins run here. Some
 * programs read the variable in upper case, others in lower case.
 */
function localProxyExceptions({ NO_PROXY, no_proxy }) {
  const hosts = [...new Set([NO_PROXY, no_proxy, '127.0.0.1', 'localhost'])].filter(Boolean).join(',');
  return { NO_PROXY: hosts, no_proxy: hosts };
}

/**
 * Returns the id of the process that started this one, usually npm. On Linux, npm's shell in between is skipped,
 * because this shell goes on after npm was killed.
 */
function findStarterPid() {
  if (process.platform !== 'linux' || !process.env.npm_lifecycle_event) return process.ppid;
  const [, name, parent] = /\((.*)\) \S (\d+)/s.exec(readFileSync(`/proc/${process.ppid}/stat`, 'utf8'));
  return name === 'sh' ? Number(parent) : process.ppid;
}

function isRunning(id) {
  try {
    return process.kill(id, 0);
  } catch (error) {
    return error.code === 'EPERM';
  }
}

function exitWithError(message) {
  console.error(message);
  process.exit(1);
}
