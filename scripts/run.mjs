// The way into every npm script: `node scripts/run.mjs <file.ts> [arguments]`. Installs the packages where they are
// missing or older than the lock file, then hands over to the project's own Node. This file itself works on any Node
// from 20 on, with nothing installed.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

const ROOT = fileURLToPath(new URL('..', import.meta.url));
const IS_WINDOWS = process.platform === 'win32';
const PROJECT_NODE = path.join(ROOT, 'node_modules/node/bin', IS_WINDOWS ? 'node.exe' : 'node');

if (Number.parseInt(process.versions.node, 10) < 20)
  exitWithError(`Node 20 or later is needed; this is ${process.version}.`);
if (!packagesMatchLock()) await installPackages();
runWithProjectNode(process.argv.slice(2));

/** npm keeps a list of what it has installed in node_modules. */
function packagesMatchLock() {
  if (!existsSync(PROJECT_NODE)) return false;
  const installed = readPackages('node_modules/.package-lock.json');
  return Object.entries(readPackages('package-lock.json')).every(
    ([name, { version, optional }]) => name === '' || optional || installed[name]?.version === version,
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
  // npm goes on for a while after Ctrl-C. This run ends after it, or the next one would meet it at work.
  let isInterrupted = false;
  process.on('SIGINT', () => {
    isInterrupted = true;
  });
  // npm warns that its own Node is too old for some packages. They run on the project's.
  // Where NODE_ENV says production, it would leave out what builds and tests the application.
  const installation = runNpm(spawn, ['ci', '--include=dev', '--loglevel=error'], 'inherit');
  const [status] = await once(installation, 'exit').catch(() => []);
  if (isInterrupted) process.exit(1);
  if (status !== 0) exitWithError('The packages could not be installed (npm ci).');
  if (existsSync(PROJECT_NODE)) return;
  const { stdout } = runNpm(spawnSync, ['config', 'get', 'ignore-scripts'], 'pipe');
  const reason = stdout.trim() === 'true' ? ": npm's setting ignore-scripts is on" : '';
  exitWithError(`The packages were installed, but not the project's own Node${reason}.`);
}

function runNpm(run, args, stdio) {
  // What packages run while they are installed has no use for the developer's key of a model.
  // One of them would download programs for graphics cards. An older npm doesn't know `allowScripts`, which refuses that.
  const env = { ...process.env, MODEL_KEY: undefined, ONNXRUNTIME_NODE_INSTALL: 'skip' };
  return run('npm', args, { cwd: ROOT, stdio, encoding: 'utf8', shell: IS_WINDOWS, env });
}

function runWithProjectNode(args) {
  const searchPath = [path.join(ROOT, 'node_modules/.bin'), process.env.PATH].join(path.delimiter);
  const child = spawn(PROJECT_NODE, args, {
    cwd: ROOT,
    // What one run has compiled, the next one starts with.
    env: {
      NODE_COMPILE_CACHE: path.join(ROOT, 'node_modules/.cache/node'),
      ...process.env,
      ...localProxyExceptions(process.env),
      PATH: searchPath,
    },
    // The channel carries nothing. When this process is killed, its end tells the other one.
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  });
  // Ctrl-C reaches both processes; this one waits for the other to end in its own way.
  process.on('SIGINT', () => {});
  process.on('SIGTERM', () => child.kill('SIGTERM'));
  // npm that is killed takes nobody along.
  const starterPid = findStarterPid();
  const watchTimer = setInterval(() => {
    if (isRunning(starterPid)) return;
    clearInterval(watchTimer);
    child.kill('SIGTERM');
  }, 500);
  child.on('exit', (code) => process.exit(code ?? 1));
}

/** The way to the browser and to the stand-ins stays on this machine. Some programs read the one name, some the other. */
function localProxyExceptions({ NO_PROXY, no_proxy }) {
  const hosts = [...new Set([NO_PROXY, no_proxy, '127.0.0.1', 'localhost'])].filter(Boolean).join(',');
  return { NO_PROXY: hosts, no_proxy: hosts };
}

/** npm runs its scripts in a shell, and that of Linux waits for them although npm is gone. */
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
