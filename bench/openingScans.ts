// How long somebody waits for the first page of a large scan that he opens.
import { ClickedPage } from '../dev/clickedPage.ts';
import { fastestInTurn, report, timed } from './compare.ts';
import { scanOf } from './scan.ts';

const lawyer = await ClickedPage.open('林律师');
try {
  await lawyer.openFolder('远山案', { '卷宗.pdf': scanOf(40_000_000), '收据.pdf': scanOf(40_000) });
  const opening = (name: string) => async () => {
    const time = await timed(async () => {
      await lawyer.button(new RegExp(name)).click();
      await lawyer.page.locator('.picture canvas').waitFor();
    })();
    await lawyer.button('返回').click();
    await lawyer.page.locator('.stage').waitFor({ state: 'detached' });
    return time;
  };
  const [large, small] = await fastestInTurn(opening('卷宗.pdf'), opening('收据.pdf'));
  report({ work: 'opening a scan of 40 MB', beside: 'opening one of 40 kB', limit: 5 }, large, small);
} finally {
  await lawyer.close();
}
