// `npm run bench`: runs every measurement here, one after another so that none disturbs the next. Each prints how many
// times longer the work takes than what it is measured beside, and fails where that is too much.
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import path from 'node:path';
import { provideBrowser } from '../scripts/browser.ts';
import { build } from '../scripts/build.ts';

/** What the measurements share, and this file. */
const NO_MEASUREMENTS = ['run.ts', 'compare.ts', 'bareShell.ts'];

provideBrowser();
await build();
const chosen = process.argv.slice(2);
const files = readdirSync(import.meta.dirname).filter((file) => !NO_MEASUREMENTS.includes(file));
for (const file of files) {
  if (chosen.length > 0 && !chosen.includes(path.parse(file).name)) continue;
  const { status } = spawnSync(process.execPath, [path.join(import.meta.dirname, file)], {
    stdio: 'inherit',
  });
  if (status !== 0) process.exitCode = 1;
}
