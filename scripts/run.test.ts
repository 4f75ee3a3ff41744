import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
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

/** Stands in for npm. It ignores Ctrl-C, and installs when the file "goOn" exists. */
const SLOW_NPM = `#!${process.execPath}
const { copyFileSync, existsSync, mkdirSync, symlinkSync } = require('node:fs');
process.on('SIGINT', () => {});
console.log('at work');
const waiting = setInterval(() => {
  if (!existsSync('goOn')) return;
  clearInterval(waiting);
  mkdirSync('node_modules/node/bin', { recursive: true });
  symlinkSync(process.execPath, 'node_modules/node/bin/node');
  copyFileSync('package-lock.json', 'node_modules/.package-lock.json');
  console.log('installed');
}, 20);
`;

test('after Ctrl-C during the installation, the run waits for npm to end and starts no program', async (t) => {
  const folder = temporaryFolder(t);
  const pathOf = (name: string) => path.join(folder, name);
  mkdirSync(pathOf('scripts'));
  copyFileSync(RUN_SCRIPT, pathOf('scripts/run.mjs'));
  writeFileSync(pathOf('package-lock.json'), '{ "packages": { "node_modules/a": { "version": "1.0.0" } } }');
  writeFileSync(pathOf('starts.cjs'), `console.log('started')`);
  writeFileSync(pathOf('npm'), SLOW_NPM, { mode: 0o755 });
  const run = spawn(process.execPath, [pathOf('scripts/run.mjs'), 'starts.cjs'], {
    env: { ...process.env, PATH: [folder, process.env.PATH].join(path.delimiter) },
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
