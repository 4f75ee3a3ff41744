// Measures how long the user waits for the first page of a large scanned PDF, compared with a small one.
import { ClickedPage } from '../e2e/clickedPage.ts';
import { createTimeMeasurement, measureFastestRounds, report } from './compare.ts';
import { createScan } from './scan.ts';

const lawyer = await ClickedPage.open('林律师');
try {
  await lawyer.openFolder('远山案', { '卷宗.pdf': createScan(40_000_000), '收据.pdf': createScan(40_000) });
  // Only the time from the click until a canvas shows is measured. Both files go through the same
  // steps, and one is a thousand times as large as the other, so a ratio near 1 means that the
  // size hardly matters.
  const createOpeningMeasurement = (name: string) => async () => {
    const time = await createTimeMeasurement(async () => {
      await lawyer.button(new RegExp(name)).click();
      await lawyer.page.locator('.picture canvas').waitFor();
    })();
    // Going back happens after the time is taken. Without the wait, the next round could find the
    // canvas of the document that is just closing.
    await lawyer.button('返回').click();
    await lawyer.page.locator('.stage').waitFor({ state: 'detached' });
    return time;
  };
  const [largeScanTime, smallScanTime] = await measureFastestRounds(
    createOpeningMeasurement('卷宗.pdf'),
    createOpeningMeasurement('收据.pdf'),
  );
  report(
    { work: 'opening a scan of 40 MB', reference: 'opening one of 40 kB', limit: 5 },
    largeScanTime,
    smallScanTime,
  );
} finally {
  await lawyer.close();
}
