// Tests the preview of PDF files in the page. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { Page } from 'playwright-core';
import { markdownToPdf } from '../dev/worker/pdfPages.ts';
import { pause } from '../host/common/clock.ts';
import { pdf } from '../host/common/testDocuments.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

/**
 * The copy test selects the two paragraphs but not the heading, so the heading must not appear in
 * the copied text.
 */
const CONTRACT = `# 买卖合同

甲方应当在验收合格后三十日内付清全部货款。

由甲方住所地人民法院管辖。`;

/**
 * Every page has its own text, such as 第250页原稿 for index 249. The words after the number tell the
 * versions of the file apart.
 */
const createLongPdf = (words: string) =>
  pdf(Array.from({ length: 300 }, (_, index) => `第${index + 1}页${words}`));

/** Added to a PDF file, this text makes the file count as encrypted with an unknown password. */
const ENCRYPTION = `/ID[<00><00>]/Encrypt<</Filter/Standard/V 1/R 2/P -4/O<${'00'.repeat(32)}>/U<${'00'.repeat(32)}>>>`;

// The tests share one page and one folder and run in order. Each closes the preview at its end,
// and a later test relies on the version of 卷宗.pdf that an earlier one has written.
describe('the preview of PDF files', () => {
  let lawyer: ClickedPage;
  let page: Page;
  let folder: string;
  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    ({ page } = lawyer);
    // Besides two readable files, the folder gets one with an encryption entry put before /Root,
    // and one cut off after 200 bytes. These two can't be shown, each for a different reason.
    folder = await lawyer.openFolder('远山案', {
      '合同.pdf': await markdownToPdf([CONTRACT], new AbortController().signal),
      '卷宗.pdf': createLongPdf('原稿'),
      '加密.pdf': pdf(['密']).toString().replace('/Root', `${ENCRYPTION}/Root`),
      '残缺.pdf': pdf(['一']).subarray(0, 200),
    });
  });
  after(() => lawyer.close());

  const openFile = (name: string) => lawyer.button(new RegExp(name)).click();
  // The labels of pages contain spaces, as in '第 1 页', unlike the text '第1页原稿' on the pages. This
  // pattern therefore finds the page groups by label and isn't confused by their content.
  const pages = () => page.getByRole('group', { name: /^第 \d+ 页$/ });

  async function closePreview(): Promise<void> {
    await lawyer.button('返回').click();
    await page.locator('.stage').waitFor({ state: 'detached' });
    // Wait until the worker thread that reads the file has ended.
    while (page.workers().length > 0) await pause(20);
  }

  const selectAll = async () => {
    // Click the heading, so that no text field has the focus.
    await page.getByRole('heading', { name: '.pdf' }).click();
    await page.keyboard.press('ControlOrMeta+A');
  };

  // Reads the clipboard by pasting it into the question field. The field is emptied afterwards, so
  // that the next call returns only what it has pasted itself.
  async function pasteIntoQuestion(): Promise<string> {
    const question = page.getByLabel('问题');
    await question.focus();
    await page.keyboard.press('ControlOrMeta+V');
    const text = await question.inputValue();
    await question.fill('');
    return text;
  }

  test('selected text is copied in reading order, even if the selection begins or ends in the margin', async () => {
    await openFile('合同.pdf');
    // Returns a point one pixel inside the left edge of the words and halfway down, so that
    // pressing the mouse there starts the selection at the first character.
    const placeOf = async (words: string) => {
      const { x, y, height } = (await page.locator('.words span', { hasText: words }).first().boundingBox())!;
      return { x: x + 1, y: y + height / 2 };
    };
    const [first, last] = [await placeOf('甲'), await placeOf('法院管辖')];
    const pageBox = (await pages().first().boundingBox())!;
    // Starts once in the left margin, 10 pixels from the edge of the page, and once exactly at the
    // text. Both must copy the same words.
    for (const start of [pageBox.x + 10, first.x]) {
      // Select everything first: after that, selecting a part must still copy only this part.
      await selectAll();
      await page.mouse.move(start, first.y);
      await page.mouse.down();
      // Several intermediate moves imitate a real drag. The mouse passes over the middle of the
      // page and is released in the right margin, beyond the end of the last line.
      await page.mouse.move(pageBox.x + pageBox.width / 2, last.y, { steps: 5 });
      await page.mouse.move(pageBox.x + pageBox.width - 10, last.y, { steps: 5 });
      await page.mouse.up();
      await page.keyboard.press('ControlOrMeta+C');
      // The heading above the start is missing, and the paragraphs are separated by a single line
      // break.
      assert.equal(
        await pasteIntoQuestion(),
        '甲方应当在验收合格后三十日内付清全部货款。\n由甲方住所地人民法院管辖。',
      );
    }
    await closePreview();
  });

  test('copying without a selection leaves the clipboard unchanged', async () => {
    // Puts known words on the clipboard first. If the copy command in the preview overwrote it
    // with an empty text, the words would be lost.
    await page.getByLabel('问题').fill('抄下的话');
    await page.keyboard.press('ControlOrMeta+A');
    await page.keyboard.press('ControlOrMeta+C');
    await openFile('合同.pdf');
    // A simple click moves the focus into the preview but selects nothing.
    await page.locator('.words span').first().click();
    await page.keyboard.press('ControlOrMeta+C');
    assert.equal(await pasteIntoQuestion(), '抄下的话');
    await closePreview();
  });

  test('selecting everything copies the whole file and nothing else, even if the file is closed at once', async () => {
    await openFile('卷宗.pdf');
    await page.locator('.words span').first().waitFor();
    await selectAll();
    await page.keyboard.press('ControlOrMeta+C');
    await closePreview();
    // The clipboard is empty until all pages have been read.
    let pastedText = '';
    while (pastedText === '') pastedText = await pasteIntoQuestion();
    // The expected text is exactly the 300 pages, one per line. Any label or heading of the page
    // around the preview would make the comparison fail.
    const lines = Array.from({ length: 300 }, (_, index) => `第${index + 1}页原稿`);
    assert.equal(pastedText, lines.join('\n'));
  });

  test('in a long file, only nearby pages are drawn, and the same page stays in view when the file changes', async () => {
    await openFile('卷宗.pdf');
    // nth counts from zero, so 249 is the page labelled 第 250 页, which the script below looks for.
    const wantedPage = pages().nth(249);
    await wantedPage.evaluate((element) => element.scrollIntoView());
    await wantedPage.locator('canvas').waitFor();
    // The file has 300 pages. At most five may have a canvas, so the number of drawn pages doesn't
    // grow with the length of the file.
    const drawnCount = await pages().locator('canvas').count();
    assert.ok(drawnCount <= 5, `${drawnCount} pages are drawn`);
    // The window first has a small size and then a large one. The position must survive both
    // changes before the file is replaced.
    for (const size of [
      { width: 1024, height: 700 },
      { width: 1600, height: 1000 },
    ]) {
      await page.setViewportSize(size);
      // Wait until the page is drawn again in the new size. At first, the old picture is only stretched.
      await page.waitForFunction(`(() => {
        const canvas = document.querySelector('[aria-label="第 250 页"] canvas');
        return canvas?.width === Math.round(canvas?.getBoundingClientRect().width);
      })()`);
    }
    // Overwrites the file while it is open. The preview has to notice the change by itself,
    // because the test doesn't open the file again.
    writeFileSync(path.join(folder, '卷宗.pdf'), createLongPdf('改过'));
    await wantedPage.getByRole('paragraph').getByText('第250页改过').waitFor();
    const top = await wantedPage.evaluate((element) => element.getBoundingClientRect().top);
    const stageBox = await page.locator('.stage').boundingBox();
    // Page 250 must still begin at the upper edge of the visible area, with a tolerance of less
    // than 20 pixels.
    assert.ok(Math.abs(top - stageBox!.y) < 20, `the page has moved to ${top}`);
    await closePreview();
  });

  test('if the script for the preview is missing after a new build, the page offers to reload', async () => {
    const previewScript = /pdfPreview-/;
    // The rule must be in place before the reload, so that the fresh page finds no script when it
    // opens the first preview.
    await page.route(previewScript, (route) => route.fulfill({ status: 404 }));
    await page.reload();
    await openFile('合同.pdf');
    await lawyer.button('重新加载').waitFor();
    // The script must be available again before the button is clicked, or the reloaded page would
    // fail in the same way.
    await page.unroute(previewScript);
    await lawyer.button('重新加载').click();
    await page.locator('.stage').waitFor({ state: 'detached' });
    await openFile('合同.pdf');
    await pages().first().waitFor();
    await closePreview();
  });

  test('if a file can’t be shown, the page says why and can open it in its default program', async () => {
    // Asks the application which files it has opened so far and reduces the paths to names. The
    // list grows over the whole run, so it also shows the order.
    const openedNames = async () => {
      const files = await lawyer.application.run(({ desk }) => desk.opened);
      return files.map((file) => path.basename(file));
    };
    for (const [name, reason] of [
      ['加密.pdf', '有密码'],
      ['残缺.pdf', '已损坏'],
    ] as const) {
      await openFile(name);
      await page.getByText(reason).waitFor();
      await lawyer.button('用默认程序打开').click();
      // The click returns before the application has opened the file, so the test asks repeatedly
      // until the name appears.
      while (!(await openedNames()).includes(name)) await pause(20);
      await closePreview();
    }
    // Comparing the whole list also proves that each file was opened only once.
    assert.deepEqual(await openedNames(), ['加密.pdf', '残缺.pdf']);
  });

  test('a file on a slow disk can be attached and closed before its pages are shown', async () => {
    // Delays the answers that carry the bytes of a file. Attaching must not depend on them.
    await lawyer.answerLate({ 'local-workspace:read-file-bytes-by-id': 1000 });
    await openFile('合同.pdf');
    await lawyer.button('附到对话').click();
    await page.locator('.composer').getByText('合同.pdf').waitFor();
    // No page is shown at this moment, which proves that the file was attached while its bytes
    // were still on their way.
    assert.equal(await pages().count(), 0);
    await lawyer.button('返回').click();
    // Without arguments, the delay ends for new requests, so the second file can overtake the
    // first.
    await lawyer.answerLate();
    // The first file is still being read, but the user has closed it. So it mustn't open any more.
    await openFile('卷宗.pdf');
    // The text 改过 comes from the earlier test that replaced this file.
    await page.getByRole('paragraph').getByText('第1页改过').waitFor();
    // Gives the delayed bytes of the closed file time to arrive. If they still opened it, a second
    // worker would run.
    await pause(1000);
    assert.equal(page.workers().length, 1);
    await closePreview();
  });

  test('if a file in a subfolder has changed, the question is refused, and the new file is shown and can be attached', async () => {
    const file = path.join(folder, '附件', '补充协议.pdf');
    mkdirSync(path.dirname(file));
    writeFileSync(file, pdf(['第一稿']));
    await openFile('补充协议.pdf');
    const text = page.locator('.stage').getByRole('paragraph');
    await text.getByText('第一稿').waitFor();
    // Pages without text are read like scanned pages. This takes so long that the notice about scans can be seen.
    writeFileSync(file, pdf(['第二稿', '', '', '']));
    // The file has just been replaced, so what is attached here no longer matches the file on the
    // disk when the question is sent.
    await lawyer.button('附到对话').click();
    await lawyer.ask('有什么变化');
    await page.getByRole('alert').getByText('《补充协议.pdf》：文件内容已发生变化').waitFor();
    await text.getByText('第二稿').waitFor();
    await lawyer.button('附到对话').click();
    await page.getByRole('alert').waitFor({ state: 'detached' });
    // The refused question is still in the question field, so it only has to be sent again and not
    // typed.
    await lawyer.button('发送').click();
    await lawyer.turn('有什么变化').getByText('正在读文件，扫描件可能要几分钟…').waitFor();
    await lawyer.turn('有什么变化').getByText(LAST_WORDS).waitFor();
    await closePreview();
  });
});
