// `npm run bench`: runs the measurements in this folder, one after another so that none slows down the next. Each
// prints how many times as long its work takes as some reference work. A measurement that exceeds its limit is run once
// more. `npm run bench -- startup` runs only startup.ts.
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import path from 'node:path';
import { ensureBrowser } from '../scripts/browser.ts';
import { build } from '../scripts/build.ts';

/** The files in this folder that aren't measurements. */
const HELPER_FILES = ['run.ts', 'compare.ts', 'scan.ts', 'bareShell.ts'];

ensureBrowser();
await build();
const chosenNames = process.argv.slice(2);
const files = readdirSync(import.meta.dirname).filter((file) => !HELPER_FILES.includes(file));
for (const file of files) {
  if (chosenNames.length > 0 && !chosenNames.includes(path.parse(file).name)) continue;
  if (runAndCheckLimits(file)) continue;
  console.log('Once more, as the machine may have been busy:');
  if (!runAndCheckLimits(file)) process.exitCode = 1;
}

function runAndCheckLimits(file: string): boolean {
  const { status } = spawnSync(process.execPath, [path.join(import.meta.dirname, file)], {
    stdio: 'inherit',
  });
  return status === 0;
}
