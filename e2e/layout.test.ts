// Tests that the parts of the page have room, in narrow windows too, and aren't covered by others. Needs `npm run build`
// first.
import assert from 'node:assert/strict';
import { after, before, describe, test } from 'node:test';
import type { Page } from 'playwright-core';
import { cacheKeyOf, cachePlaceOf } from '../page/conversation/cacheKeys.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

describe('the layout of the page', () => {
  let lawyer: ClickedPage;
  let page: Page;
  const button = (name: string | RegExp) => lawyer.button(name);

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    ({ page } = lawyer);
    await lawyer.openFolder('远山案', { '证言.txt': '货已收到' });
    // The first question becomes the title by which a later test finds the conversation. The
    // second makes the conversation longer, so that there is something to scroll.
    await lawyer.ask('违约金过高，法律规定怎么调整？');
    await lawyer.ask('怎样举证？');
    await lawyer.turn('怎样举证').getByText(LAST_WORDS).waitFor();
  });
  after(() => lawyer.close());

  test('the end of the conversation stays in view in a smaller window, and after a visit to another tab', async () => {
    // The value of the block is its last expression. A hidden conversation has a height of 0 and
    // one that fits has a `scrollTop` of 0, so neither passes. With a height of 1500, a view of
    // 400 and a `scrollTop` of 1099.5, 0.5 is left, which counts as the end because `scrollTop`
    // may be a fraction.
    const waitForScrollToEnd = () =>
      page.waitForFunction(`{
        const { clientHeight, scrollHeight, scrollTop } = document.querySelector('.paper');
        clientHeight > 0 && scrollTop > 0 && scrollHeight - scrollTop - clientHeight < 2;
      }`);
    for (const width of [1280, 800, 700]) {
      await page.setViewportSize({ width, height: 500 });
      await waitForScrollToEnd();
    }
    await button('文件').click();
    await page.getByLabel('查找文件').waitFor();
    await button('对话').click();
    await waitForScrollToEnd();
    await page.setViewportSize({ width: 1280, height: 800 });
    await page.getByLabel('查找文件').waitFor();
  });

  test('a narrow window shows either the conversation or the files', async () => {
    const questionBox = page.getByLabel('问题');
    const editor = page.getByRole('textbox', { name: '证言.txt' });
    await button(/证言/).click();
    await editor.waitFor();
    await page.setViewportSize({ width: 700, height: 500 });
    assert.equal(await questionBox.isVisible(), false);
    await button('菜单').click();
    await button('违约金过高，法律规定怎么调整？').click();
    await lawyer.turn('违约金过高').waitFor();
    // `isVisible` answers at once, so the turn must have appeared before this check.
    assert.equal(await editor.isVisible(), false);
    await button('文件').click();
    await editor.waitFor();
    assert.equal(await questionBox.isVisible(), false);
    await page.setViewportSize({ width: 1280, height: 800 });
  });

  test('notices of the settings appear on top of the settings dialog', async () => {
    await button('设置').click();
    await button('立即同步').click();
    // A click fails if another element covers its target, so it proves more than visibility would.
    await page.getByRole('dialog').getByText('正在读取网页端的消息').click();
    await button('关闭').click();
  });

  test('the entries in a long list of conversations aren’t squeezed together', async () => {
    const callHost = <Value = unknown>(method: string, request: object = {}) =>
      page.evaluate<Value>(`hollarvineDesktop.${method}(${JSON.stringify(request)})`);
    const [workspace] = await callHost<{ id: string }[]>('localWorkspace.listWorkspaces');
    // At more than 20 pixels each, 100 entries need over 2000 pixels, far more than the window's
    // 800, so the list is under pressure to shrink them.
    const conversations = Array.from({ length: 100 }, (_, index) => ({
      id: `c${index}`,
      title: `对话${index}`,
    }));
    // The entries are written under the key built by the page's own functions, and the reload
    // makes the page read them from there.
    const cacheEntry = { ...cachePlaceOf(workspace!.id), cacheKey: cacheKeyOf('history', 'conversations') };
    await callHost('conversationCache.write', { ...cacheEntry, payload: conversations });
    await page.reload();
    const { height } = (await button('对话99').boundingBox())!;
    assert.ok(height > 20, `${height}`);
  });
});
