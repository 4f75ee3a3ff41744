// Tests that new content on the page doesn't disturb the user: he doesn't lose his place in the text, his words or the
// focus. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { Locator } from 'playwright-core';
import type { TaskRow } from '../dev/backend/model/taskRow.ts';
import { ROWS } from '../dev/backend/model/taskRows.ts';
import { ClickedPage } from './clickedPage.ts';

/**
 * The search that the scripted model asks for. Its result gives the answer a source, and
 * `waitForSources` waits for that source.
 */
const SEARCH_CALL = { name: 'legal_retrieval', args: { query: '民法典第585条' } };

describe('new content on the page', () => {
  let lawyer: ClickedPage;
  // The new row goes in front of the existing ones and applies to questions that contain 细说. The
  // tests below share this one page and its conversations, so each relies on the state that the
  // previous ones leave.
  before(async () => {
    (ROWS as TaskRow[]).unshift({
      words: /细说/,
      // Asks for the search while there are no results and for nothing afterwards. Without this
      // condition, the model would go on searching and not get to its answer.
      next: ({ results }) => (results.length > 0 ? [] : [{ call: SEARCH_CALL }]),
      // Thirty paragraphs make the answer long enough to scroll. The last piece refers to the
      // source as [1] and contains the words by which `askAndHold` recognizes that the held answer
      // has got this far.
      answer: () => [...Array(30).fill('违约金过高的，可以减少。\n\n'), '见[1]，以损失为准。'],
    });
    lawyer = await ClickedPage.open('林律师');
    await lawyer.openFolder('远山案', { '证言.txt': '货已收到' });
  });
  after(() => lawyer.close());

  const questionBox = () => lawyer.page.getByLabel('问题');
  /** Waits for two frames. After that, the page has drawn all changes. */
  const waitForDrawing = () =>
    lawyer.page.evaluate('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))');
  const waitForSources = (question: string) => lawyer.turn(question).getByText('条来源').waitFor();
  /**
   * Asks a question and waits until its answer is complete except for the end. The end and the sources arrive when the
   * test calls `letGo`.
   */
  async function askAndHold(question: string): Promise<void> {
    // The model must be held before the question is asked. Otherwise, a fast answer could be
    // complete before the test acts in the middle of it.
    lawyer.backend.models.hold();
    await lawyer.ask(question);
    await lawyer.turn(question).getByText('以损失为准。').waitFor();
  }

  test('the page follows a growing answer, but not while the user scrolls back, holds the mouse button or selects text', async () => {
    const { page, backend } = lawyer;
    /** Calls `act` in the middle of an answer. Returns how far the text scrolls when the rest of the answer arrives. */
    const measureMove = async (question: string, act: () => Promise<unknown>) => {
      await askAndHold(question);
      await waitForDistanceToEnd(0);
      await act();
      // The position is read after `act`, because `act` may scroll too. Only movement caused by
      // the rest of the answer counts.
      const before = await scrollPosition();
      backend.models.letGo();
      await waitForSources(question);
      return (await scrollPosition()) - before;
    };
    const scrollPosition = () => page.evaluate<number>(`document.querySelector('.paper').scrollTop`);
    // With 0, this waits until the text is exactly at its end, and otherwise until it is at least
    // `least` pixels away. For example, a scroll height of 2000, a position of 1497 and a visible
    // height of 500 give the distance 3, which satisfies 3 but not 0. The distance is rounded
    // because scroll positions can be fractions.
    const waitForDistanceToEnd = (least: number) =>
      page.waitForFunction(`{
        const { clientHeight, scrollHeight, scrollTop } = document.querySelector('.paper');
        const distance = Math.round(scrollHeight - scrollTop - clientHeight);
        ${least} === 0 ? distance === 0 : distance >= ${least};
      }`);
    const { x, y, width, height } = (await page.locator('.paper').boundingBox())!;
    // The browser sends wheel events to the element under the pointer, so the pointer has to be
    // over the text before `mouse.wheel` is used.
    await page.mouse.move(x + width / 2, y + 100);

    const scrollBack = async () => {
      // Three pixels are enough to count as scrolling back. The page mustn't take such a small
      // distance for the end of the text.
      await page.mouse.wheel(0, -3);
      await waitForDistanceToEnd(3);
      // Makes a heading above the visible text taller. If the browser scrolled because of this, the page would believe
      // that the user has returned to the end.
      await page.evaluate(`document.querySelector('h2').style.marginTop = '9px'`);
      // The 3 pixels scrolled and the 9 pixels of margin make 12. If the browser had moved the
      // text to make up for the taller heading, the distance would still be 3 and this would time
      // out.
      await waitForDistanceToEnd(12);
    };
    assert.equal(await measureMove('细说违约金', scrollBack), 0);

    // Prevents the selection of text, so that the pressed mouse button has the same effect as on a scroll bar.
    await page.evaluate(`addEventListener('selectstart', (event) => event.preventDefault(), { once: true })`);
    // The button is pressed in `act` and stays down while the rest of the answer arrives. After it
    // is released below, the page has to catch up with the end by itself.
    assert.equal(await measureMove('细说定金', () => page.mouse.down()), 0);
    await page.mouse.move(x - 50, y + 100);
    await page.mouse.up();
    await waitForDistanceToEnd(0);

    const selectedText = () => page.evaluate('getSelection().toString()');
    // A double click selects a word. The last match is taken because earlier answers in the
    // conversation contain the same words.
    const select = () =>
      page
        .getByText('以损失为准')
        .last()
        .dblclick({ position: { x: 80, y: 10 } });
    // Selects a word, then leaves the end and returns to it. The word is still selected
    // afterwards, but returning to the end makes the page follow again.
    const selectAndReturn = async () => {
      await select();
      await page.mouse.wheel(0, -3);
      await waitForDistanceToEnd(3);
      await page.mouse.wheel(0, 3);
      await waitForDistanceToEnd(0);
    };
    // The second selection is made after the return to the end, so it stops the page again. This
    // is the counterpart of `selectAndReturn` alone, after which the text moves.
    const selectAnew = () => selectAndReturn().then(select);
    assert.equal(await measureMove('细说利息', selectAnew), 0);
    assert.notEqual(await selectedText(), '');
    // A click in the question box ends the pause that the selection caused. The page then catches
    // up with the text that arrived in the meantime.
    await questionBox().click();
    await waitForDistanceToEnd(0);
    assert.notEqual(await measureMove('细说押金', selectAndReturn), 0);
    assert.notEqual(await selectedText(), '');
    assert.notEqual(await measureMove('细说租金', () => select().then(() => questionBox().click())), 0);

    // Drags from the middle of the text to 20 pixels below its lower edge, so that the browser
    // itself scrolls to the end during the selection. Arriving there in this way mustn't count as
    // a return to the end, so the expected movement is 0.
    const selectDownToEnd = async () => {
      await page.mouse.move(x + width / 2, y + 100);
      await page.mouse.wheel(0, -200);
      await waitForDistanceToEnd(200);
      await page.mouse.down();
      await page.mouse.move(x + width / 2, y + height + 20, { steps: 3 });
      await waitForDistanceToEnd(0);
      await page.mouse.up();
    };
    assert.equal(await measureMove('细说佣金', selectDownToEnd), 0);
  });

  test('opened sources stay open until the user asks the next question', async () => {
    const { page, backend } = lawyer;
    const sources = page.getByRole('complementary', { name: '来源' });
    await lawyer.ask('细说保证');
    await waitForSources('细说保证');
    // The second answer is still unfinished when the user opens the sources of the first one. Its
    // own sources arrive after `letGo` and mustn't replace the opened ones.
    await askAndHold('细说抵押');
    await lawyer.turn('细说保证').getByText('条来源').click();
    backend.models.letGo();
    await waitForSources('细说抵押');
    // Without this wait, the heading could be read before the page has drawn the change that the
    // test wants to rule out.
    await waitForDrawing();
    assert.equal(await sources.getByRole('heading', { level: 2 }).innerText(), '细说保证');
    await lawyer.ask('细说质押');
    await sources.getByRole('heading', { name: '细说质押' }).waitFor();
  });

  test('an old answer doesn’t shrink while a restarted engine sends the conversation again', async () => {
    const { page } = lawyer;
    await lawyer.ask('细说留置');
    await waitForSources('细说留置');
    // Notes the shortest text that the first article has had after any change. Comparing only the
    // text before and after the restart would miss an answer that shrinks and then grows back.
    await page.evaluate(`{
      const article = document.querySelector('article');
      globalThis.shortest = article.innerText.length;
      const note = () => { shortest = Math.min(shortest, article.innerText.length); };
      new MutationObserver(note).observe(article, { childList: true, characterData: true, subtree: true });
    }`);
    const before = await page.evaluate('shortest');
    await lawyer.engineFault('die');
    await lawyer.ask('细说保管');
    await waitForSources('细说保管');
    assert.equal(await page.evaluate('shortest'), before);
  });

  test('a permission card ignores clicks for a moment after it has appeared or moved', async () => {
    const { page } = lawyer;
    // The time in which a card ignores clicks ends with an animation. The test therefore stops the
    // animations to make this time last, and resumes them to let it end, instead of depending on
    // exact pauses.
    const cdpSession = await page.context().newCDPSession(page);
    const pauseAnimations = () => cdpSession.send('Animation.setPlaybackRate', { playbackRate: 0 });
    const resumeAnimations = () => cdpSession.send('Animation.setPlaybackRate', { playbackRate: 1 });
    const card = (name: string) => page.getByRole('region', { name: '需要您同意' }).filter({ hasText: name });
    const allowButton = (name: string) => card(name).getByRole('button', { name: '允许' });
    // Returns a point 9 pixels inside the upper left corner of the button, as a pair that can be
    // passed on as two arguments.
    const placeOf = async (button: Locator) => {
      const { x, y } = (await button.boundingBox())!;
      return [x + 9, y + 9] as const;
    };
    // Asks the browser which element a click at this place would hit. The pair of coordinates
    // turns into text with a comma, so [109, 209] becomes `elementFromPoint(109,209)`. A card that
    // ignores clicks isn't the element found there.
    const takesClicks = async (button: Locator) => {
      await waitForDrawing();
      return page.evaluate(`document.elementFromPoint(${await placeOf(button)}).textContent === '允许'`);
    };
    await cdpSession.send('Animation.enable');
    // The animations have to stand still before the cards appear. Otherwise, the first click below
    // could come too late to be ignored.
    await pauseAnimations();
    // The window is too small for all cards, so the user has to scroll to the last one.
    await page.setViewportSize({ width: 1000, height: 420 });
    await lawyer.ask('整理成3份文件');
    for (const name of ['催款要点', '证据清单', '时间线']) await card(name).waitFor();
    await allowButton('时间线').scrollIntoViewIfNeeded();
    // Clicks at coordinates, because `click` on the locator would wait until the button accepts
    // clicks. This click has to arrive while the card still ignores them.
    await page.mouse.click(...(await placeOf(allowButton('时间线'))));
    await resumeAnimations();
    // A trial click does nothing on the page, but waits until the button could really be clicked.
    // That is when the card has stopped ignoring clicks.
    await allowButton('时间线').click({ trial: true });
    // Stopped again before the click that removes this card, so that the next card, which moves
    // into its place, is still ignoring clicks when it is checked.
    await pauseAnimations();
    // This click follows the ignored one so quickly that the system reports a double click.
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
    await card('时间线').waitFor({ state: 'detached' });
    assert.equal(
      await takesClicks(allowButton('证据清单')),
      false,
      'the card has just moved to the place of the previous one, so it ignores clicks',
    );
    await page.setViewportSize({ width: 1440, height: 900 });
    await resumeAnimations();
    await allowButton('证据清单').click({ trial: true });
    await pauseAnimations();
    // Three lines make the question box taller, which moves the card. Emptying the box below moves
    // it once more, so the test has to wait again until the card accepts clicks.
    await questionBox().fill('一\n二\n三');
    assert.equal(
      await takesClicks(allowButton('证据清单')),
      false,
      'the growing question box has just moved the card, so it ignores clicks',
    );
    await questionBox().fill('');
    await resumeAnimations();
    await allowButton('证据清单').click({ trial: true });
    await pauseAnimations();
    // The key press removes another card without moving 证据清单. Since the animations are stopped,
    // that card would still ignore clicks if this removal had started a new waiting time.
    await allowButton('催款要点').press('Enter');
    await card('催款要点').waitFor({ state: 'detached' });
    assert.equal(
      await takesClicks(allowButton('证据清单')),
      true,
      'the card hasn’t moved, so it accepts clicks',
    );
    await allowButton('证据清单').click();
    await lawyer.turn('整理成3份文件').getByText('文件已写好').waitFor();

    await lawyer.ask('先问我再答');
    await page.getByLabel('您最看重什么结果？').click();
    await page.keyboard.type('尽快收款');
    // The animations are still stopped here, so this also shows that the keyboard can answer a
    // question card during that time.
    await page.locator('form :enabled', { hasText: /^回答$/ }).press('Enter');
    await lawyer
      .turn('先问我再答')
      .getByText(/明白了.*尽快收款/)
      .waitFor();
    await resumeAnimations();
  });

  test('a stopped question returns to the question box after the word being typed is complete, and survives a reload', async () => {
    /** Stops the question without taking the focus from the question box. */
    const stopQuestion = async () => {
      await lawyer.button('停止').dispatchEvent('click');
      await lawyer.turn('能不能撤回').waitFor({ state: 'detached' });
    };
    // Leaves the cursor between 证人 and 到场: the loop presses the left arrow once for each of the
    // two characters of 到场.
    const ask = async () => {
      await lawyer.ask('能不能撤回');
      await lawyer.turn('能不能撤回').waitFor();
      await lawyer.page.keyboard.type('证人到场');
      for (const _ of '到场') await lawyer.page.keyboard.press('ArrowLeft');
    };
    await lawyer.button('新对话').click();
    // The session isn't ready for a minute, so the question is still unsent when it is stopped and
    // can return to the box.
    await lawyer.answerLate({ 'dsh.bootstrapGatewaySession': 60_000 });
    await ask();
    const endWord = await lawyer.startComposition('jintian');
    await stopQuestion();
    // The question isn't inserted while the word is being composed. After `endWord`, it appears
    // before the draft, and 会 lands directly after 今天, so the cursor has kept its place in the
    // text.
    assert.equal(await questionBox().inputValue(), '证人jintian到场');
    await endWord('今天');
    await lawyer.holds('能不能撤回\n\n证人今天到场');
    await lawyer.page.keyboard.type('会');
    await lawyer.holds('能不能撤回\n\n证人今天会到场');

    await ask();
    await questionBox().fill('证人到场\n'.repeat(40));
    await lawyer.page.keyboard.press('End');
    await stopQuestion();
    // The line in which the user is typing stays in view.
    await lawyer.page.waitForFunction(`{
      const { value, scrollTop, clientHeight, scrollHeight } = document.activeElement;
      value.startsWith('能不能撤回') && scrollTop + clientHeight > scrollHeight - 20;
    }`);

    await ask();
    // This word isn't completed before the reload. Both its letters and the stopped question must
    // be saved nevertheless.
    await lawyer.startComposition('hui');
    await stopQuestion();
    await lawyer.answerLate();
    await lawyer.page.reload();
    await lawyer.holds('能不能撤回\n\n证人hui到场');
    await questionBox().fill('');
  });

  test('if the engine crashes, text being typed on a question card moves to the question box, even in mid-word', async () => {
    const answerField = lawyer.page.getByLabel('您最看重什么结果？');
    await lawyer.ask('先问我再答');
    await questionBox().fill('证人呢');
    await answerField.click();
    await lawyer.page.keyboard.type('尽快');
    const endWord = await lawyer.startComposition('shou');
    await lawyer.engineFault('die');
    await lawyer.turn('先问我再答').getByText('本轮回答中断').waitFor();
    await endWord('收');
    await answerField.waitFor({ state: 'detached' });
    // The focus has to be in the question box right after 收 for this character to complete 尽快收款.
    // The text from the card is placed before the draft that was already in the box.
    await lawyer.page.keyboard.type('款');
    await lawyer.holds('尽快收款\n\n证人呢');
    await questionBox().fill('');
  });

  test('a dropped file moves the focus to the question box at once, and not again when its import ends', async () => {
    // The import takes long enough for the user to open a file and type in it before the import
    // ends.
    await lawyer.answerLate({ 'local-workspace:import-session-attachment': 1500 });
    await lawyer.drop(lawyer.page.getByLabel('对话', { exact: true }), { '收条.txt': '三月九日' });
    await lawyer.page.waitForFunction('document.activeElement.ariaLabel === "问题"');
    await lawyer.button(/证言/).click();
    const editor = lawyer.page.getByRole('textbox', { name: '证言.txt' });
    await editor.fill('货已收到');
    await lawyer.button('不附上 收条.txt').waitFor();
    await waitForDrawing();
    // The keys go to whichever element has the focus. If the end of the import had moved it, these
    // words would be missing from the editor.
    await lawyer.page.keyboard.type('，但有瑕疵');
    assert.equal(await editor.inputValue(), '货已收到，但有瑕疵');
    await lawyer.answerLate();
    await lawyer.button('不附上 收条.txt').click();
    await lawyer.button('返回').click();
  });

  test('a confirmation that appears while the user is typing doesn’t take the focus, and stays until he answers it', async () => {
    const { page } = lawyer;
    // The delay leaves time to click in the question box before the confirmation appears.
    await lawyer.answerLate({ 'local-workspace:scan': 1000 });
    await lawyer.chooseForCase('与云端同步');
    await questionBox().click();
    const confirmation = page.getByText('传到云端？');
    await confirmation.waitFor();
    await lawyer.answerLate();
    await page.keyboard.type('LPR 怎么算？');
    await lawyer.holds('LPR 怎么算？');
    await lawyer.button('发送').click();
    await lawyer.turn('LPR 怎么算').waitFor();
    // The confirmation is still there although a question has been typed and sent since it
    // appeared.
    await lawyer.button('取消').click();
    await confirmation.waitFor({ state: 'detached' });
  });

  test('if another program adds text to an open file, the cursor or else the first visible line stays at its height', async () => {
    // The number tells the paragraphs apart. With a number of two digits, a paragraph has 100
    // characters: 3 for the number and its mark, 96 for the words and 1 for the line break.
    const paragraph = (number: number) => `${number}、${'原告已交付货物，'.repeat(12)}\n`;
    const text = Array.from({ length: 60 }, (_, index) => paragraph(index)).join('');
    const folder = await lawyer.openFolder('长文案', { '代理词.txt': text });
    await lawyer.button(/代理词/).click();
    const field = lawyer.page.locator('.document textarea');
    let next = text;
    // In the first round, the cursor is at paragraph 30 and in view. In the second, it is at
    // paragraph 5 and the field is scrolled on by 2000 pixels, so the first visible line has to
    // keep its height instead. `indexOf` finds 5、 before 15、 because paragraph 5 comes first.
    for (const isCursorInView of [true, false]) {
      const cursor = next.indexOf(isCursorInView ? '30、' : '5、');
      await field.evaluate(
        `(field, cursor) => {
          field.focus();
          field.setSelectionRange(cursor, cursor);
          // Taking the focus away and back scrolls to the cursor.
          field.blur();
          field.focus();
        }`,
        cursor,
      );
      if (!isCursorInView) await field.evaluate('(field) => { field.scrollTop += 2000; }');
      /** Returns the text at the height of the cursor, or at the top of the field. */
      const wordsAtHeight = (height: number) =>
        field.evaluate<string, number>(
          `(field, height) => {
            const { left, top } = field.getBoundingClientRect();
            const { offset } = document.caretPositionFromPoint(left + 40, top + height);
            return field.value.slice(offset, offset + 60);
          }`,
          height,
        );
      const heights = [20, 200, 400];
      // Words are compared instead of offsets, because each addition shifts the text by 200
      // characters: 20 lines of 5 and a paragraph of 100.
      const before = await Promise.all(heights.map(wordsAtHeight));
      next = `${'新的一行\n'.repeat(20)}${paragraph(99)}${next}`;
      writeFileSync(path.join(folder, '代理词.txt'), next);
      await lawyer.page.waitForFunction(
        `document.querySelector('.document textarea').value.length === ${next.length}`,
      );
      assert.deepEqual(await Promise.all(heights.map(wordsAtHeight)), before);
    }
  });
});
