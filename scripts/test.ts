// `npm test`: checks types and lint, builds, and then runs all tests in parallel. Some tests start the built
// application in a headless browser. `npm test -- host/dsh/foo.test.ts` runs only the tests of the named files.
import { spawn } from 'node:child_process';
import { availableParallelism } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { ensureBrowser } from './browser.ts';
import { build } from './build.ts';

const ROOT = path.resolve(import.meta.dirname, '..');
const ALL_TESTS = ['host', 'src', 'dsh-tools', 'page', 'dev', 'e2e', 'scripts', 'bench'].map(
  (folder) => `${folder}/**/*.test.ts`,
);

ensureBrowser();
const checks = [
  runCheck('types', 'tsc'),
  runCheck('types of the page', 'tsc', '-p', 'page'),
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

/**
 * Runs a check and returns null if it passes. If it fails, prints the program's output and returns the check's name.
 */
async function runCheck(name: string, command: string, ...args: string[]): Promise<string | null> {
  const child = spawn(command, args, {
    cwd: ROOT,
    stdio: ['ignore', 'pipe', 'pipe'],
    shell: process.platform === 'win32',
  });
  const exit = new Promise((resolve) => child.on('close', resolve));
  const [output, errors, code] = await Promise.all([text(child.stdout), text(child.stderr), exit]);
  if (code === 0) return null;
  console.error(`${output}${errors}`);
  return name;
}

async function runTests(files: string[]): Promise<boolean> {
  const reporter = import.meta.resolve('./testReporter.ts');
  // Even if a test hangs or leaves something running, the run must end and print the results of the other tests.
  const limits = ['--test-force-exit', '--test-timeout=480000'];
  // Many tests spend most of their time waiting. So at least three test files run at once, even on two cores.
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
