import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { temporaryFolder } from '../host/common/testFolder.ts';

const RUN_SCRIPT = path.join(import.meta.dirname, 'run.mjs');

test('the started program ends when npm ends, even if npm is killed', async (t) => {
  const script = path.join(temporaryFolder(t), 'stays.ts');
  writeFileSync(script, `setTimeout(() => {}, 300_000); console.log('started');`);
  const command = `"${process.execPath}" "${RUN_SCRIPT}" "${script}"`;
  for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
    // This process stands in for npm: it runs the command in a shell and waits.
    const npm = spawn(
      process.execPath,
      ['-e', `child_process.spawn(process.argv[1], { shell: true, stdio: 'inherit' })`, command],
      { env: { ...process.env, npm_lifecycle_event: 'start' }, stdio: ['ignore', 'pipe', 'inherit'] },
    );
    await once(npm.stdout, 'data');
    npm.kill(signal);
    // The output closes only when every process that could write to it has ended.
    await once(npm.stdout, 'close');
  }
});

const INSTALLED_NODE = `node_modules/node-${process.platform}-${process.arch}/bin`;

/** Creates a project that consists of the run script, a program to start, and a stand-in for npm. */
function createProject(t: TestContext, npm: string) {
  const folder = temporaryFolder(t);
  const pathOf = (name: string) => path.join(folder, name);
  mkdirSync(pathOf('scripts'));
  copyFileSync(RUN_SCRIPT, pathOf('scripts/run.mjs'));
  writeFileSync(pathOf('starts.cjs'), `console.log('started')`);
  writeFileSync(pathOf('npm'), `#!${process.execPath}\n${npm}`, { mode: 0o755 });
  return {
    pathOf,
    command: [pathOf('scripts/run.mjs'), 'starts.cjs'],
    env: { ...process.env, PATH: [folder, process.env.PATH].join(path.delimiter) },
  };
}

test('packages are installed if one is missing or has another version, but optional ones may be missing', (t) => {
  const { pathOf, command, env } = createProject(t, `console.log('npm'); process.exit(1);`);
  mkdirSync(pathOf(INSTALLED_NODE), { recursive: true });
  symlinkSync(process.execPath, pathOf(`${INSTALLED_NODE}/node`));
  mkdirSync(pathOf('node_modules/.bin'));
  const outputWith = (locked: object, installed: object) => {
    writeFileSync(pathOf('package-lock.json'), JSON.stringify({ packages: locked }));
    writeFileSync(pathOf('node_modules/.package-lock.json'), JSON.stringify({ packages: installed }));
    return spawnSync(process.execPath, command, { env, encoding: 'utf8' }).stdout;
  };
  const version = '2.0.0';
  for (const [locked, installed, isInstalling] of [
    [{ a: { version } }, { a: { version } }, false],
    [{ a: { version } }, {}, true],
    [{ a: { version, optional: true } }, {}, false],
    [{ a: { version, optional: true } }, { a: { version: '1.0.0' } }, true],
  ] as const)
    assert.match(outputWith(locked, installed), isInstalling ? /npm\n$/ : /^started\n$/);
  // The stand-in for npm didn't create this command, and neither does npm 10.
  assert.equal(realpathSync(pathOf('node_modules/.bin/node')), realpathSync(process.execPath));
});

/** Stands in for npm. It ignores Ctrl-C, and installs when the file "goOn" exists. */
const SLOW_NPM = `
const { copyFileSync, existsSync, mkdirSync, symlinkSync } = require('node:fs');
process.on('SIGINT', () => {});
console.log('at work');
const waiting = setInterval(() => {
  if (!existsSync('goOn')) return;
  clearInterval(waiting);
  mkdirSync('node_modules/.bin', { recursive: true });
  mkdirSync('${INSTALLED_NODE}', { recursive: true });
  symlinkSync(process.execPath, '${INSTALLED_NODE}/node');
  copyFileSync('package-lock.json', 'node_modules/.package-lock.json');
  console.log('installed');
}, 20);
`;

test('after Ctrl-C during the installation, the run waits for npm to end and starts no program', async (t) => {
  const { pathOf, command, env } = createProject(t, SLOW_NPM);
  writeFileSync(pathOf('package-lock.json'), '{ "packages": { "node_modules/a": { "version": "1.0.0" } } }');
  const run = spawn(process.execPath, command, {
    env,
    stdio: ['ignore', 'pipe', 'inherit'],
    // The run gets its own process group. So the signal reaches the run and npm, as Ctrl-C does in a terminal.
    detached: true,
  });
  let output = '';
  run.stdout.setEncoding('utf8').on('data', (data) => {
    output += data;
  });
  const ended = once(run, 'close').then(([code]) => ({ code, output }));
  while (!output.includes('at work')) await once(run.stdout, 'data');
  process.kill(-run.pid!, 'SIGINT');
  const hasEndedEarly = await Promise.race([ended, pause(500, false)]);
  writeFileSync(pathOf('goOn'), '');
  assert.equal(hasEndedEarly, false);
  const { code, output: fullOutput } = await ended;
  assert.equal(code, 1);
  assert.match(fullOutput, /installed\n$/);
});
