// `npm test`: types, lint and build, then all tests on all cores, the built application in a headless browser among
// them. `npm test -- host/dsh/foo.test.ts` runs the tests of the named files only.
import { spawn } from 'node:child_process';
import { availableParallelism } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { provideBrowser } from './browser.ts';
import { build } from './build.ts';

const ROOT = path.resolve(import.meta.dirname, '..');
const ALL_TESTS = ['host', 'src', 'dsh-tools', 'dev', 'scripts', 'bench'].map(
  (folder) => `${folder}/**/*.test.ts`,
);

provideBrowser();
const checks = [
  runCheck('types', 'tsc'),
  runCheck('types of the page', 'tsc', '-p', 'dev/ui'),
  runCheck('lint', 'biome', 'check', '--error-on-warnings'),
  build().then(
    () => null,
    () => 'build',
  ),
];
const failures = (await Promise.all(checks)).filter((name) => name !== null);
if (!failures.includes('build') && !(await runTests(process.argv.slice(2)))) failures.push('tests');
if (failures.length > 0) {
  console.error(`Failed: ${failures.join(', ')}`);
  process.exitCode = 1;
}

/** Runs a program and answers null, or the check's name after printing what the program said. */
async function runCheck(name: string, command: string, ...args: string[]): Promise<string | null> {
  const child = spawn(command, args, {
    cwd: ROOT,
    stdio: ['ignore', 'pipe', 'pipe'],
    shell: process.platform === 'win32',
  });
  const exited = new Promise((resolve) => child.on('close', resolve));
  const [output, errors, code] = await Promise.all([text(child.stdout), text(child.stderr), exited]);
  if (code === 0) return null;
  console.error(`${output}${errors}`);
  return name;
}

async function runTests(files: string[]): Promise<boolean> {
  const reporter = import.meta.resolve('./testReporter.ts');
  // A test that hangs, or leaves something running, must not keep the others' results from being told.
  const limits = ['--test-force-exit', '--test-timeout=480000'];
  // Many tests wait more than they work: one at a time, on two cores, they would take three times as long.
  const concurrency = Math.max(3, availableParallelism() - 1);
  const args = [
    '--test',
    ...limits,
    `--test-concurrency=${concurrency}`,
    `--test-reporter=${reporter}`,
    ...(files.length > 0 ? files : ALL_TESTS),
  ];
  const child = spawn(process.execPath, args, { cwd: ROOT, stdio: 'inherit' });
  return (await new Promise((resolve) => child.on('exit', resolve))) === 0;
}
