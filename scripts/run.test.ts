import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../host/common/testFolder.ts';

const RUN = path.join(import.meta.dirname, 'run.mjs');

test('a run ends with npm, even where npm was killed', async (t) => {
  const script = path.join(temporaryFolder(t), 'stays.ts');
  writeFileSync(script, `setTimeout(() => {}, 300_000); console.log('started');`);
  const command = `"${process.execPath}" "${RUN}" "${script}"`;
  for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
    // Like npm, it runs the command in a shell and waits.
    const npm = spawn(
      process.execPath,
      ['-e', `child_process.spawn(process.argv[1], { shell: true, stdio: 'inherit' })`, command],
      { env: { ...process.env, npm_lifecycle_event: 'start' }, stdio: ['ignore', 'pipe', 'inherit'] },
    );
    await once(npm.stdout, 'data');
    npm.kill(signal);
    // The output closes when the last one that could write to it has gone.
    await once(npm.stdout, 'close');
  }
});
