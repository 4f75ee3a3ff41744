// Measures the time from starting the application to a visible window. The reference is bareShell.ts, a minimal
// Electron program that opens the same page.
import path from 'node:path';
import type { Shell } from '../dev/shell/remote.ts';
import { launchHost, type StartOptions } from '../e2e/application.ts';
import { measureFastestRounds, report } from './compare.ts';

const bareShellScript = path.join(import.meta.dirname, 'bareShell.ts');

const [bareTime, hostTime] = await measureFastestRounds(
  () => measureTimeToWindow({ mainScript: bareShellScript }),
  () => measureTimeToWindow(),
);
report(
  {
    work: 'from the start to a visible window',
    reference: 'a bare shell that opens the same page',
    limit: 1.5,
  },
  hostTime,
  bareTime,
);

async function measureTimeToWindow(options?: StartOptions): Promise<number> {
  const start = performance.now();
  await using host = launchHost(options);
  await host.run(waitUntilVisible);
  return performance.now() - start;
}

async function waitUntilVisible({ BrowserWindow }: Shell): Promise<void> {
  while (!BrowserWindow.getFocusedWindow()) await new Promise((resolve) => setTimeout(resolve, 1));
}
