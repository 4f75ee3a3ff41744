// Tests how the page works with the keyboard, with a screen reader and with forced colours. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { after, before, describe, test } from 'node:test';
import type { Locator, Page } from 'playwright-core';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

// Drives one open client by keyboard and checks where the focus goes, what is announced and how
// marks look. All tests share that client, its page and its test backend, and they build on each
// other in order. The recorder that the first test installs fills `window.heard`, which the next
// two tests read as well. The conversation that begins with “怎样举证？” is used until the focus test
// deletes it. Settings of the test model therefore have to be put back by the test that changes
// them.
describe('accessibility', () => {
  let lawyer: ClickedPage;
  let page: Page;
  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    ({ page } = lawyer);
  });
  after(() => lawyer.close());

  // Focuses the button and presses Enter instead of clicking, so a control that reacts only to the
  // mouse fails the test.
  const pressEnterOn = async (name: string) => {
    await lawyer.button(name).focus();
    await page.keyboard.press('Enter');
  };
  // Polls, because the focus may move only after the page has rendered. JSON.stringify turns the
  // selector into a quoted literal inside the expression that the page evaluates.
  const waitForFocus = (selector: string) =>
    page.waitForFunction(`document.activeElement.matches(${JSON.stringify(selector)})`);
  const QUESTION_BOX = '[aria-label=问题]';

  /** Starts to record what a screen reader would read aloud by itself. */
  const recordAnnouncements = () =>
    page.evaluate(`{
      window.heard = [];
      const note = (changes) => {
        for (const { target, addedNodes } of changes)
          for (const node of addedNodes) {
            const region = target.closest('[role=status]') ?? (node.matches?.('[role=alert]') ? node : node.querySelector?.('[role=alert]'));
            if (region && node.textContent) heard.push(node.textContent);
          }
      };
      new MutationObserver(note).observe(document.body, { childList: true, subtree: true });
    }`);
  // splice(0) returns the recorded texts and empties the list, so each check sees only what was
  // announced since the one before.
  const takeAnnouncements = () => page.evaluate<string[]>('heard.splice(0)');
  /** Waits for the announcements: the end of an answer is announced a moment after its last words appear. */
  async function assertAnnounced(...expected: string[]): Promise<void> {
    await page.waitForFunction(`heard.length >= ${expected.length}`);
    // The wait ends at the expected number or more, and this comparison is exact. A duplicate that
    // has been recorded by now makes the test fail.
    assert.deepEqual(await takeAnnouncements(), expected);
  }

  test('the beginning and the end of an answer are each announced once', async () => {
    await waitForFocus(QUESTION_BOX);
    await recordAnnouncements();
    const { models } = lawyer.backend;
    await lawyer.ask('怎样举证？');
    await lawyer.turn('怎样举证').getByText(LAST_WORDS).waitFor();
    await assertAnnounced('助手开始回答', '回答已写好');

    models.options.refusals.push(400);
    await lawyer.ask('能否上诉？');
    await lawyer.turn('能否上诉').getByText('服务暂时不可用').waitFor();
    await assertAnnounced('助手开始回答', '服务暂时不可用，请稍后重试');

    // The answer must still be running when the stop button is pressed, so the model is held
    // before the question is asked and let go only after “已取消” is shown.
    models.hold();
    await lawyer.ask('时效怎么算？');
    await lawyer.turn('时效怎么算').getByText('关于“').waitFor();
    await pressEnterOn('停止');
    await waitForFocus(QUESTION_BOX);
    await lawyer.turn('时效怎么算').getByText('已取消').waitFor();
    models.letGo();
    await assertAnnounced('助手开始回答', '已取消');
  });

  test('an open permission card is read aloud again in full when the user returns to the window', async () => {
    await lawyer.ask('起草催款函');
    await page.getByRole('region', { name: '需要您同意' }).waitFor();
    // Throws away what was announced when the card appeared. Otherwise the wait for `heard.length
    // > 0` below would end at once, without a second reading.
    await takeAnnouncements();
    await page.evaluate("dispatchEvent(new Event('focus'))");
    await page.waitForFunction('heard.length > 0');
    assert.match((await takeAnnouncements()).join(), /^需要您同意.+涉及《草稿.md》/);
    await pressEnterOn('拒绝');
    await lawyer.turn('起草催款函').getByText('草稿没有写入').waitFor();
  });

  test('a permission card in a conversation that isn’t open is announced', async () => {
    const { options } = lawyer.backend.models;
    // Slows the answer down, so that there is time to open a new conversation before the
    // permission card appears. It is set back to 0 below because the later tests use the same
    // options.
    options.paceMs = 500;
    await lawyer.ask('再起草催款函');
    await lawyer.turn('再起草催款函').waitFor();
    await pressEnterOn('新对话');
    // The notice names the conversation by its first question, “怎样举证？”, and not by the question
    // that is waiting. Other announcements may be in the list too, hence `includes`.
    await page.waitForFunction('heard.includes("“怎样举证？”：等您处理")');
    options.paceMs = 0;
    await lawyer.button(/^等您处理\s*怎样举证/).click();
    await pressEnterOn('拒绝');
    await lawyer.turn('再起草催款函').getByText('草稿没有写入').waitFor();
  });

  test('Esc in an input method doesn’t stop the answer', async () => {
    const { models } = lawyer.backend;
    models.hold();
    await lawyer.ask('管辖在哪里？');
    await lawyer.turn('管辖在哪里').getByText('关于“').waitFor();
    const cdpSession = await page.context().newCDPSession(page);
    // Puts “guan” into the box as unfinished input, with the cursor after its 4 letters. Esc now
    // belongs to the input method; the empty text below ends the composition.
    await cdpSession.send('Input.imeSetComposition', { text: 'guan', selectionStart: 4, selectionEnd: 4 });
    await page.keyboard.press('Escape');
    await cdpSession.send('Input.imeSetComposition', { text: '', selectionStart: 0, selectionEnd: 0 });
    models.letGo();
    // The last words can only appear if Esc didn't cancel the answer.
    await lawyer.turn('管辖在哪里').getByText(LAST_WORDS).waitFor();
  });

  test('the focus moves to an opened source, to the question box, or to the button that confirms a deletion', async () => {
    await lawyer.ask('违约金过高，法律规定怎么调整？');
    await lawyer.turn('违约金过高').getByRole('link', { name: '[1]' }).focus();
    await page.keyboard.press('Enter');
    await waitForFocus('#source-1');
    await lawyer.drop(page.getByLabel('对话', { exact: true }), { '收条.txt': '三月九日' });
    // The button that was pressed disappears together with the attachment, so the focus needs a
    // new place.
    await pressEnterOn('不附上 收条.txt');
    await waitForFocus(QUESTION_BOX);
    await lawyer.chooseFor('怎样举证', '永久删除');
    await waitForFocus('[role=status] button');
    // Reads the text that `aria-describedby` links to the focused button. With it, a screen reader
    // says what is about to be deleted and not just the button's label.
    const deletionPrompt = await page.evaluate(
      'document.getElementById(document.activeElement.getAttribute("aria-describedby")).textContent',
    );
    assert.match(String(deletionPrompt), /^永久删除“怎样举证？”？/);
    // Confirms the deletion, since the focus is on the confirming button. The last test has to ask
    // “怎样举证？” anew for this reason.
    await page.keyboard.press('Enter');
  });

  test('the arrow keys don’t open a workspace before Enter is pressed', async () => {
    await page.getByRole('button', { name: '文件', exact: true }).click();
    for (const name of ['甲案', '乙案', '丙案']) await lawyer.openFolder(name, { [`${name}.txt`]: '' });
    const list = page.getByLabel('工作空间');
    await list.focus();
    // Counts the `change` events of the list, which has the focus at this moment.
    await page.evaluate(`{
      window.opened = 0;
      document.activeElement.addEventListener('change', () => { opened += 1; });
    }`);
    const openAndMoveDown = async () => {
      for (let presses = 0; presses < 3; presses += 1) await page.keyboard.press('ArrowDown');
    };
    await openAndMoveDown();
    await page.keyboard.press('Escape');
    await openAndMoveDown();
    await page.keyboard.press('Enter');
    await lawyer.button(/甲案.txt/).waitFor();
    // Six presses of the arrow key and one Esc must add nothing; only Enter may cause the single
    // change.
    assert.equal(await page.evaluate('opened'), 1);
  });

  describe('undoing changes', () => {
    const questionBox = () => page.getByLabel('问题');
    const searchBox = () => page.getByLabel('查找文件');
    const editor = () => page.getByRole('textbox', { name: '合同.txt' });

    async function type(field: Locator, letters: string): Promise<void> {
      await field.focus();
      await page.keyboard.type(letters);
    }

    // Presses Ctrl+Z with the focus in the field and returns the field's text afterwards. The
    // caller must compare other fields itself to see that they kept theirs.
    async function undoIn(field: Locator): Promise<string> {
      await field.focus();
      await page.keyboard.press('ControlOrMeta+z');
      return field.inputValue();
    }

    test('Ctrl+Z brings nothing back from another conversation or case', async () => {
      await lawyer.openFolder('丁案', { '账单.txt': '' });
      await type(searchBox(), '底价');
      await searchBox().fill('');
      await lawyer.openFolder('戊案', { '合同.txt': '甲方' });
      // “底价” was typed and cleared while the other case was open, so undoing here must leave the
      // field empty.
      assert.equal(await undoIn(searchBox()), '');
      await type(questionBox(), '底价是多少');
      await questionBox().fill('');
      await page.keyboard.press('ControlOrMeta+j');
      assert.equal(await undoIn(questionBox()), '');
    });

    test('Ctrl+Z changes only the field with the focus, and can bring back an overwritten question', async () => {
      await type(questionBox(), '违约金怎么算');
      await page.keyboard.press('ControlOrMeta+a');
      await page.keyboard.type('？');
      // Opens the file of 戊案, the case that the previous test left open.
      await lawyer.button(/合同.txt/).click();
      assert.equal(await undoIn(editor()), '甲方');
      assert.equal(await questionBox().inputValue(), '？');
      await type(editor(), '乙');
      // The first undo removes “乙”. The second finds no more changes in the editor and must not
      // reach into the question box or empty the file.
      for (const _ of ['what was written', 'once too often']) assert.equal(await undoIn(editor()), '甲方');
      assert.equal(await undoIn(questionBox()), '违约金怎么算');
      await page.keyboard.press('End');

      await type(editor(), '丙');
      await type(questionBox(), '呢');
      // Puts the cursor before “呢”. Undoing in the editor must not move it: “才对” typed afterwards
      // lands there and gives “违约金怎么算才对呢”.
      await page.keyboard.press('ArrowLeft');
      assert.equal(await undoIn(editor()), '甲方');
      await type(questionBox(), '才对');
      assert.equal(await questionBox().inputValue(), '违约金怎么算才对呢');

      await lawyer.button('返回').click();
      await type(searchBox(), '合同');
      // The search field was changed after the question. If the question has the focus, Ctrl+Z must still undo the
      // change in the question.
      assert.notEqual(await undoIn(questionBox()), '违约金怎么算才对呢');
      assert.equal(await searchBox().inputValue(), '合同');

      await searchBox().fill('？');
      await lawyer.button('导入').focus();
      await page.keyboard.press('ControlOrMeta+z');
      // If Ctrl+Z on the button had already undone the “？”, this second undo would go one step
      // further back than “合同”.
      assert.equal(await undoIn(searchBox()), '合同');
    });
  });

  test('with forced colours, selected items and the marks for “busy” and “needs attention” can still be told apart', async () => {
    await lawyer.ask('怎样举证？');
    await lawyer.turn('怎样举证').getByText(LAST_WORDS).waitFor();
    await lawyer.button('新对话').click();
    await lawyer.ask('先问我再答');
    await lawyer.button('先发函').click();
    await page.getByRole('button', { name: '先发函', pressed: true }).waitFor();
    await page.emulateMedia({ forcedColors: 'active' });
    // Joins the background and the corner radius in one string, so a difference in either is
    // enough. The selector is put between single quotes and must not contain any itself.
    const styleOf = (selector: string, pseudo = '') =>
      page.evaluate<string>(`{
        const { backgroundColor, borderRadius } = getComputedStyle(document.querySelector('${selector}'), '${pseudo}');
        backgroundColor + ' ' + borderRadius;
      }`);
    for (const [chosen, other] of [
      ['.card [aria-pressed=true]', '.card [aria-pressed=false]'],
      ['.entry [aria-current]', '.entry button:not([aria-current])'],
      ['.openers [aria-expanded=true]', '.openers [aria-expanded=false]'],
    ])
      assert.notEqual(await styleOf(chosen!), await styleOf(other!), chosen);
    await page.locator('[data-mood=busy]').first().waitFor();
    // The marks are drawn in `::before`, so the style of that pseudo-element is compared.
    assert.notEqual(
      await styleOf('[data-mood=busy]', '::before'),
      await styleOf('[data-mood=bad]', '::before'),
    );
  });
});
