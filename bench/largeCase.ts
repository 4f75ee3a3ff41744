// Measures in the built application how long it takes from signing in to the question box. Compares a case of 8,000
// files with one of 2,000. Also measures the longest time for which the host is blocked while it scans each case again.
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { ClickedPage } from '../e2e/clickedPage.ts';
import { measureFastestRounds, report } from './compare.ts';

const FILE_COUNTS = [2000, 8000];
const USER = '林律师';
const MAX_STANDSTILL_MS = 100;

await using cleanups = new AsyncDisposableStack();
const lawyers: ClickedPage[] = [];
for (const size of FILE_COUNTS)
  lawyers.push(cleanups.adopt(await openCase(size), (lawyer) => lawyer.close()));

const [smallCaseTime, largeCaseTime] = await measureFastestRounds(
  ...lawyers.map((lawyer) => () => measureTimeToQuestionBox(lawyer)),
);
report(
  { work: 'from signing in to the question box of 8,000 files', reference: 'of 2,000', limit: 1.3 },
  largeCaseTime,
  smallCaseTime,
);
const standstills = await measureFastestRounds(
  ...lawyers.map((lawyer) => () => measureLongestStandstill(lawyer)),
);
for (const [index, size] of FILE_COUNTS.entries())
  report(
    {
      work: `longest standstill while ${size.toLocaleString('en')} files are scanned again`,
      reference: `the ${MAX_STANDSTILL_MS} ms that it may be`,
      limit: 1,
    },
    standstills[index],
    MAX_STANDSTILL_MS,
  );

/** Signs in, opens a new case with `size` files, and waits until the page shows their number. */
async function openCase(size: number): Promise<ClickedPage> {
  const lawyer = await ClickedPage.open(USER);
  const folder = path.join(lawyer.folder, 'case');
  for (let index = 0; index < size; index += 1) {
    const volume = path.join(folder, `第${index % 100}卷`);
    mkdirSync(volume, { recursive: true });
    writeFileSync(path.join(volume, `合同${index}.txt`), `条款${index}，违约金`);
  }
  await lawyer.answerDialog({ canceled: false, filePaths: [folder] });
  await lawyer.button('选择另一个文件夹').click();
  await lawyer.page.getByText(`共 ${size} 份`).waitFor();
  return lawyer;
}

async function measureTimeToQuestionBox(lawyer: ClickedPage): Promise<number> {
  await lawyer.button('退出登录').click();
  const signIn = lawyer.button(`以${USER}登录`);
  await signIn.waitFor();
  const start = performance.now();
  await signIn.click();
  await lawyer.page.getByLabel('问题').waitFor();
  return performance.now() - start;
}

/** Returns the longest time for which the host's event loop is blocked while it scans the case again. */
async function measureLongestStandstill({ application, page }: ClickedPage): Promise<number> {
  const measurement = application.run(async () => {
    const shared = globalThis as { isScanned?: boolean };
    shared.isScanned = false;
    let longest = 0;
    for (let last = performance.now(); !shared.isScanned; ) {
      await new Promise(setImmediate);
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
    }
    return longest;
  });
  await page.evaluate(`(async ({ localWorkspace }) => {
    const { activeWorkspaceId: workspaceId } = await localWorkspace.getBootstrapState();
    await localWorkspace.scan({ workspaceId, limit: 10_000 });
  })(hollarvineDesktop)`);
  await application.run(() => {
    (globalThis as { isScanned?: boolean }).isScanned = true;
  });
  return measurement;
}
