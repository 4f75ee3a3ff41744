// The user doesn't wait: he presses again, holds a key down, or has gone elsewhere before a slow answer comes. Needs
// `npm run build` first.
import assert from 'node:assert/strict';
import { after, before, describe, test } from 'node:test';
import type { Locator } from 'playwright-core';
import { ClickedPage } from './clickedPage.ts';

// Presses buttons and keys in a real page faster than the app can answer, and checks that each
// wish is carried out once and in the right place. Both tests share one page and one folder, so
// the first must leave the files as it found them. Slow answers are forced by delaying a channel
// or by holding back the model.
describe('who is impatient', () => {
  let lawyer: ClickedPage;
  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    await lawyer.openFolder('远山案', { '采购合同.txt': '货到付款', '证言.txt': '货已收到' });
  });
  after(() => lawyer.close());

  test('a button does its work once, unless something else was asked for since', async () => {
    const { page } = lawyer;
    /** Faster than any work. */
    const press = (...names: string[]) =>
      page.evaluate(`for (const name of ${JSON.stringify(names)})
        [...document.querySelectorAll('button')].find(({ textContent }) => textContent === name).click()`);
    await lawyer.button(/采购合同.txt/).click();
    await lawyer.button('导出副本').waitFor();
    await lawyer.answerLate({ 'local-workspace:export-document': 3000 });
    // All five clicks happen in one go. The first starts an export and the second only repeats it.
    // Attaching is another wish, so the fourth click counts again and the fifth is a repeat. That
    // gives two 'save' dialogs; the 'open' comes from `openFolder`.
    await press('导出副本', '导出副本', '附到对话', '导出副本', '导出副本');
    const dimmed = page.locator('[aria-busy=true]');
    await dimmed.getByText('导出副本').waitFor();
    await dimmed.waitFor({ state: 'detached' });
    const dialogs = await lawyer.application.run(({ desk }) => desk.dialogs.map(({ kind }) => kind));
    assert.deepEqual(dialogs, ['open', 'save', 'save']);

    // A double press must delete only once, so that a single undo brings the file back.
    await press('删除', '删除');
    await lawyer.button('撤销').click();
    await lawyer.button(/采购合同.txt/).waitFor();
  });

  test('a held Enter says nothing where the focus has gone meanwhile', async () => {
    const { page } = lawyer;
    // Playwright sends a repeated `down` without `up` as a key that is held. The repeats begin
    // only when the focus has reached the field with this label.
    const holdEnter = async (pressed: Locator, label: string) => {
      await pressed.focus();
      await page.keyboard.down('Enter');
      await page.waitForFunction(`document.activeElement.ariaLabel === ${JSON.stringify(label)}`);
      for (let repeats = 0; repeats < 3; repeats += 1) await page.keyboard.down('Enter');
      await page.keyboard.up('Enter');
      return page.getByLabel(label, { exact: true }).inputValue();
    };
    // The model is held back so that the answer stays unfinished and the stop button stays on the
    // page.
    lawyer.backend.models.hold();
    await lawyer.ask('怎样举证？');
    await lawyer.turn('怎样举证').getByText('关于“').waitFor();
    await page.getByLabel('问题').fill('还没写完');
    assert.equal(await holdEnter(lawyer.button('停止'), '问题'), '还没写完');
    lawyer.backend.models.letGo();

    const testimony = lawyer.button(/证言.txt/);
    assert.equal(await holdEnter(testimony, '证言.txt'), '货已收到');
    // The counterpart: here Enter is first pressed in the field itself, so the press and its three
    // repeats give four line breaks.
    assert.equal(await holdEnter(page.getByLabel('证言.txt'), '证言.txt'), '\n\n\n\n货已收到');
    await lawyer.button('返回').click();
  });

  // SLICE D: who has gone elsewhere

  // SLICE B: files for the question
});
