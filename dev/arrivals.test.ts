// Something arrives while the user is in the middle of something else, and takes nothing out of his hands. Needs
// `npm run build` first.
import assert from 'node:assert/strict';
import { after, before, describe, test } from 'node:test';
import { ClickedPage } from './clickedPage.ts';

describe('what arrives', () => {
  let lawyer: ClickedPage;
  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    await lawyer.openFolder('远山案', { '采购合同.txt': '货到付款', '证言.txt': '货已收到' });
  });
  after(() => lawyer.close());

  // SLICE A: the text that is being read

  // SLICE B: cards and the question box

  test('a late question leaves the writer in his text, and waits there until he turns to it', async () => {
    const { page } = lawyer;
    await lawyer.answerLate({ 'local-workspace:scan': 1000 });
    await page.locator('.row').getByRole('button', { name: '更多' }).first().click();
    await page.getByLabel('与云端同步').click();
    const question = page.getByLabel('问题');
    await question.click();
    const asked = page.getByText('传到云端？');
    await asked.waitFor();
    await lawyer.answerLate();
    await page.keyboard.type('LPR 怎么算？');
    assert.equal(await question.inputValue(), 'LPR 怎么算？');
    await page.keyboard.press('Enter');
    await lawyer.turn('LPR 怎么算').waitFor();
    await lawyer.button('取消').click();
    await asked.waitFor({ state: 'detached' });
  });
});
