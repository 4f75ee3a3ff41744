// Tests that text which the user writes in a file isn't lost when disks are slow, folders move or other programs change
// the file. Needs `npm run build` first.
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import { fillDatabase } from '../host/localWorkspace/testStore.ts';
import { ClickedPage } from './clickedPage.ts';

/**
 * One test delays this channel through `answerLate`. Another hands the name over as an argument to
 * a function that runs in the application.
 */
const CASE_CHANGE_CHANNEL = 'local-workspace:set-active-workspace';

// The tests share one page and one folder, so their order matters. For example, the first three
// expect exactly six entries in the folder. This holds only until later tests add copies and the
// subfolders 卷一 and 卷二. Some tests also leave their text in a file, and `write` replaces it when
// the next test uses the same file.
describe('saving text in files', () => {
  let lawyer: ClickedPage;
  let folder: string;
  // The locators are functions because `lawyer` gets its value in `before`. Built directly here,
  // they would read `page` of undefined.
  const files = () => lawyer.page.getByRole('complementary', { name: '文件' });
  const listedFile = (name: string) => files().getByRole('button', { name });
  const editor = (name: string) => files().getByRole('textbox', { name });
  /** Each notice counts only once: one from an earlier save may still be there. */
  async function waitForNotice(text: string): Promise<void> {
    // `elementHandle` waits until a fitting notice is there. The class `counted` then hides this
    // notice from the locator, so two waits for 已保存 need two notices. `hasText` also matches a
    // part of the text, so callers may pass a fragment. A notice for which no call has waited can
    // still satisfy a later call.
    const notice = lawyer.page.locator('[role=status] p:not(.counted)', { hasText: text });
    const element = await notice.elementHandle();
    await element!.evaluate((shown) => shown.classList.add('counted'));
  }
  const textOf = (name: string) => readFileSync(path.join(folder, name), 'utf8');
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  /** Waits until the page is drawn. Before that, a second click on the same button does nothing. */
  const waitForDrawing = () =>
    lawyer.page.evaluate('new Promise((resolve) => requestAnimationFrame(resolve))');
  const openCase = (label: string) => lawyer.page.getByLabel('工作空间').selectOption({ label });

  // Replaces the whole text of the file and leaves the cursor in the text field, so that tests can
  // go on with `keyboard`. It doesn't ask for a save. Tests do this themselves, or leave it out on
  // purpose.
  async function write(name: string, text: string): Promise<void> {
    await listedFile(name).click();
    await editor(name).fill(text);
  }

  // Keeps the value of the last text field that received input, so that `lastWritten` still knows
  // it when the field is gone. Both the listener and the value belong to the loaded page. After a
  // reload, call this again, and read `lastWritten` before the next reload.
  const recordWriting = () =>
    lawyer.page.evaluate(
      `addEventListener('input', ({ target }) => target.matches('textarea') && (window.written = target.value))`,
    );
  const lastWritten = () => lawyer.page.evaluate('window.written');

  /** Types one letter after the other, even if the page is busy or the text field has disappeared meanwhile. */
  async function typeSlowly(letters: string): Promise<void> {
    // `keyboard.type` sends the letter to whatever has the focus. A call on the locator of the
    // text field would instead wait for the field if it had disappeared.
    for (const letter of letters) {
      await lawyer.page.keyboard.type(letter);
      await pause(100);
    }
  }

  // The name is that of a file which must be listed afterwards. It needn't be the open one: a test
  // closes 《和解书 3.txt》 and waits here for 和解书.txt.
  async function closeFile(name: string): Promise<void> {
    await lawyer.button('返回').click();
    await listedFile(name).waitFor();
  }

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    // Make the page draw late, as on a slow computer.
    await lawyer.page.evaluate(
      'window.requestAnimationFrame = (draw) => setTimeout(() => draw(performance.now()), 250)',
    );
    const names = ['起诉状.txt', '答辩状.txt', '代理词.txt', '证言.txt', '笔录.txt', '遗嘱.txt'];
    // All six files start empty.
    folder = await lawyer.openFolder('远山案', Object.fromEntries(names.map((name) => [name, ''])));
  });
  after(() => lawyer.close());

  // Each case delays another step of closing. In the third case the file is deleted from the disk,
  // so its text has to be saved by creating the file again, and that is the call which is slow.
  for (const { name, slow, isGone = false } of [
    { name: '证言.txt', slow: 'local-workspace:list-document-backups' },
    { name: '笔录.txt', slow: 'local-workspace:update-document-by-id' },
    { name: '遗嘱.txt', slow: 'local-workspace:create-document', isGone: true },
  ])
    test(`text that is typed while a document is closing is saved, even if ${slow} is slow`, async () => {
      await recordWriting();
      await write(name, '货已收到');
      if (isGone) rmSync(path.join(folder, name));
      await lawyer.answerLate({ [slow]: 1000 });
      await lawyer.page.keyboard.press('Escape');
      // Seven letters with 100 ms after each take at least 700 ms. Typing therefore starts well
      // within the delay of 1000 ms, while the document is still closing.
      await typeSlowly('，但是没有验收');
      await editor(name).waitFor({ state: 'detached' });
      await lawyer.answerLate();
      // The expected text is what the field really received. Letters that were typed after the
      // field had disappeared are in no text field, so a fixed text would be wrong here.
      assert.equal(textOf(name), await lastWritten());
      // The saved text must be in the original file: neither an extra copy nor a missing file is
      // accepted.
      assert.equal(readdirSync(folder).length, 6);
    });

  test('a document closes only after an input method has replaced the typed letters with a word', async () => {
    await write('证言.txt', '甲方收到');
    await lawyer.answerLate({ 'local-workspace:update-document-by-id': 1000 });
    await lawyer.page.keyboard.press('Escape');
    // The composition starts while the save is still waiting for its answer. From here on, the
    // text field holds the letters “huo”, which aren't the user's final text.
    const endWord = await lawyer.startComposition('huo');
    await lawyer.answerLate();
    // This is longer than the delay of 1000 ms, so the save has been answered before the word is
    // chosen. A page that closed right after the answer would lose 货 or save the raw letters.
    await pause(1500);
    await endWord('货');
    await editor('证言.txt').waitFor({ state: 'detached' });
    assert.equal(textOf('证言.txt'), '甲方收到货');
  });

  test('text that is typed during a save is written by the next save', async () => {
    const name = '代理词.txt';
    const backups = path.join(lawyer.folder, 'user', 'local-agent', 'backups');
    // The number of backups shows how many saves have really been done. It is compared below with
    // the number of requests.
    const before = readdirSync(backups).length;
    await recordWriting();
    await write(name, '第一句。');
    await lawyer.answerLate({ 'local-workspace:update-document-by-id': 1000 });
    await lawyer.button('保存').click();
    await editor(name).press('Control+End');
    await typeSlowly('第二句。');
    // The string has two characters, so the loop runs twice. It asks for two more saves while the
    // first one is still late.
    for (const _ of '两次') await lawyer.page.keyboard.press('ControlOrMeta+s');
    const textWhenSaved = await lastWritten();
    await typeSlowly('第三句还没有写');
    await waitForNotice('已保存');
    await typeSlowly('完');
    // Only the beginning is compared. The notice may come while the third sentence is being typed,
    // so the file may already have a part of it, but it must have everything that was there when
    // the user pressed Ctrl+S.
    assert.ok(textOf(name).startsWith(String(textWhenSaved)));
    // Three requests may add only two backups: one for the first save, and one for the two
    // requests that came while it was running.
    assert.equal(readdirSync(backups).length, before + 2);
    await lawyer.answerLate();
    await closeFile(name);
    assert.equal(textOf(name), await lastWritten());
  });

  test('after a reload, the page doesn’t mistake its own save for a change by another program', async () => {
    await write('起诉状.txt', '请求支付');
    // The delay is so long that the page is reloaded before it gets an answer. The page then can't
    // know from the answer that its text is in the file.
    await lawyer.answerLate({ 'local-workspace:update-document-by-id': 60_000 });
    await lawyer.page.keyboard.press('Escape');
    // Only the answer is late, and not the writing itself. The test goes on when the text is on
    // the disk, so the two words typed next aren't part of this save.
    while (textOf('起诉状.txt') !== '请求支付') await pause(10);
    await lawyer.page.keyboard.type('货款');
    await lawyer.page.reload();
    await lawyer.answerLate();
    await editor('起诉状.txt').waitFor();
    await closeFile('起诉状.txt');
    // If the page took 请求支付 for the text of another program, 货款 would end up in a copy or be lost,
    // and this file would lack it.
    assert.equal(textOf('起诉状.txt'), '请求支付货款');
  });

  test('text that is being saved when the page closes reaches the file, even if reading the file is slow', async () => {
    await write('代理词.txt', '请求驳回');
    await lawyer.answerLate({ 'local-workspace:read-file-bytes-by-id': 60_000 });
    await lawyer.page.keyboard.press('ControlOrMeta+s');
    await lawyer.page.reload();
    // The file is read directly after this, without polling, so the text must have arrived by
    // then.
    await lawyer.isHeard();
    assert.equal(textOf('代理词.txt'), '请求驳回');

    // Text is also saved if the user writes it while the page is reading the file again.
    await lawyer.answerLate();
    await listedFile('代理词.txt').click();
    await editor('代理词.txt').fill('请求驳回诉讼');
    await editor('代理词.txt').press('ControlOrMeta+s');
    await waitForNotice('已保存');
    await lawyer.answerLate({ 'local-workspace:read-file-bytes-by-id': 60_000 });
    // This save makes the page read the file again, which now takes 60 seconds. The next `fill`
    // therefore falls into that time, and no further save is requested for it before the reload.
    await editor('代理词.txt').press('ControlOrMeta+s');
    await editor('代理词.txt').fill('请求驳回全部诉讼请求');
    await lawyer.page.reload();
    await lawyer.isHeard();
    assert.equal(textOf('代理词.txt'), '请求驳回全部诉讼请求');
    await lawyer.answerLate();
  });

  // The 20 letters follow each other for at least two seconds. A page that kept the text only
  // after a pause in typing would have nothing of them when the application ends.
  test('text that is typed without a pause isn’t lost if the application is killed', async () => {
    await write('代理词.txt', '请求');
    await typeSlowly('驳回原告的全部诉讼请求，并由其承担诉讼费');
    // A process can't handle SIGKILL, so no code that runs on quitting can rescue the text. It
    // must have been stored before.
    process.kill(await lawyer.application.run(() => process.pid), 'SIGKILL');
    await lawyer.application[Symbol.asyncDispose]();
    await lawyer.start();
    await editor('代理词.txt').waitFor();
    // The last letters may be missing. The test only demands that the first typed ones have
    // survived, 驳回 after 请求.
    assert.match(await editor('代理词.txt').inputValue(), /^请求驳回/);
    await closeFile('代理词.txt');
  });

  // Many lines occur twice, so it isn't enough to search for the line before the cursor. In the
  // second pair, the cursor is after the first 已付, and only the first 一万元 changes. In the fourth,
  // it is after the second 日期：, while the lines around it change.
  test('if another program changes the text, the cursor stays after the same words, and Ctrl+Z doesn’t restore the old text', async () => {
    // The character | marks the cursor.
    for (const [written, byOthers] of [
      ['货已收到|\n原告陈述', '助理的一行\n货已收到|\n原告陈述\n助理又写'],
      ['一期\n一万元\n已付|\n二期\n一万元\n已付', '一期\n两万元\n已付|\n二期\n一万元\n已付'],
      ['已付\n已付|\n已付', '已付\n已付|\n已付\n已付\n未付'],
      ['甲方：\n日期：\n乙方：\n日期：|\n完', '甲方（章）：\n日期：\n乙方：\n日期：|\n全文完'],
    ] as const) {
      const next = byOthers.replace('|', '');
      await write('证言.txt', written.replace('|', ''));
      await editor('证言.txt').press('ControlOrMeta+s');
      await waitForNotice('已保存');
      // The position of the mark is also the cursor's offset in the text without the mark. In the
      // first pair it is 4. The other program puts a line of 5 characters and a line break before
      // it, so the cursor must move to 10.
      const cursor = written.indexOf('|');
      await lawyer.page.evaluate(`document.activeElement.setSelectionRange(${cursor}, ${cursor})`);
      writeFileSync(path.join(folder, '证言.txt'), next);
      await lawyer.page.waitForFunction(`document.activeElement.value === ${JSON.stringify(next)}`);
      await lawyer.page.keyboard.press('ControlOrMeta+z');
      await lawyer.page.keyboard.type('，未验收');
      await closeFile('证言.txt');
      // This one comparison checks both promises: the typed words must stand where the mark is in
      // `byOthers`, and everything else must be the other program's text, which Ctrl+Z would have
      // undone.
      assert.equal(textOf('证言.txt'), byOthers.replace('|', '，未验收'));
    }
  });

  // These tests work in the subfolder 卷二, and each uses its own file names, because `textsOf`
  // collects files by the beginning of their names. It lists copies before the original, since the
  // space in “和解书 2.txt” sorts before the dot in “和解书.txt”.
  describe('while another program changes the file', () => {
    const writeAsOtherProgram = (name: string, text: string) =>
      writeFileSync(path.join(folder, '卷二', name), text);
    // The text is put between quotes as it is, so it must not contain a line break or a straight
    // single quote. If no document is open yet, the comparison is false and the wait goes on.
    const waitForEditorText = (text: string) =>
      lawyer.page.waitForFunction(`document.querySelector('.document textarea')?.value === '${text}'`);
    /** Returns the texts of the file and its copies. */
    const textsOf = (stem: string) =>
      readdirSync(path.join(folder, '卷二'))
        .filter((file) => file.startsWith(stem))
        .sort()
        .map((file) => readFileSync(path.join(folder, '卷二', file), 'utf8'));
    const save = async (name: string) => {
      await editor(name).press('ControlOrMeta+s');
      await waitForNotice('已保存');
    };
    /** Makes the page look for changed files, because it isn't notified of changes in subfolders. */
    const refocusPage = () => lawyer.page.evaluate("dispatchEvent(new Event('focus'))");

    // The file starts with 旧稿, written by another program. Many tests later write the same text
    // again to play a program that restores an old version. The page has to look at the folder
    // before `write`, or the new file wouldn't be in the list.
    async function createAndWrite(name: string, text: string): Promise<void> {
      mkdirSync(path.join(folder, '卷二'), { recursive: true });
      writeAsOtherProgram(name, '旧稿');
      await refocusPage();
      await write(name, text);
    }

    test('unsaved text is saved in a copy, and a click on Delete deletes neither the file nor the copy', async () => {
      const name = '和解书.txt';
      await createAndWrite(name, '分期');
      await save(name);
      await closeFile(name);
      await write(name, '分期付款');
      // The file changes after the user has typed and before he clicks on Delete, so the click
      // concerns a text that he hasn't seen.
      writeAsOtherProgram(name, '别人的稿');
      await lawyer.answerLate({ 'local-workspace:create-document': 1000 });
      await lawyer.button(/^删除$/).click();
      await waitForNotice('《和解书.txt》已在别处改动，您写的文字存成了《和解书 2.txt》');
      await lawyer.answerLate();
      await editor('和解书 2.txt').press('Control+End');
      await lawyer.page.keyboard.type('，');
      await lawyer.page.keyboard.type('免除利息');
      writeAsOtherProgram('和解书 2.txt', '又一稿');
      await lawyer.page.keyboard.press('ControlOrMeta+s');
      await waitForNotice('《和解书 2.txt》已在别处改动，您写的文字存成了《和解书 3.txt》');
      // That this editor exists shows that the page has moved on to the third file, and the user
      // continues to write there.
      await save('和解书 3.txt');
      await closeFile(name);
      // The earlier notice about this copy is already counted, so closing must show a new one.
      await waitForNotice('存成了《和解书 3.txt》');
      // The order is 和解书 2.txt, 和解书 3.txt, 和解书.txt. The two texts of the other program stay where
      // it wrote them, and the user's full text is in the copy with number 3.
      assert.deepEqual(textsOf('和解书'), ['又一稿', '分期付款，免除利息', '别人的稿']);
    });

    test('a page that is reloaded while it saves a copy doesn’t create a second copy', async () => {
      const name = '欠据.txt';
      await createAndWrite(name, '月底付清');
      writeAsOtherProgram(name, '别人的稿');
      await lawyer.answerLate({ 'local-workspace:create-document': 60_000 });
      await editor(name).press('ControlOrMeta+s');
      // The copy is already on the disk, but the page doesn't get the answer before the reload. It
      // must find out by itself that 月底付清 has been copied.
      while (textsOf('欠据').length < 2) await pause(10);
      await lawyer.page.reload();
      await lawyer.answerLate();
      await files().getByText('您写的文字存成了').waitFor();
      await closeFile(name);
      assert.deepEqual(textsOf('欠据'), ['月底付清', '别人的稿']);
    });

    test('if another program overwrites saved text with an older one, the saved text is put in a copy', async () => {
      const name = '承诺书.txt';
      const written = '承诺人于2023年5月1日前付清全部货款。';
      await createAndWrite(name, written);
      await save(name);
      await closeFile(name);
      await listedFile(name).click();
      await waitForEditorText(written);
      // Another program only corrects a date. In this case, the user's text needs no copy.
      const corrected = written.replace('5月1日', '6月30日');
      writeAsOtherProgram(name, corrected);
      await refocusPage();
      await waitForEditorText(corrected);
      // A synchronised folder may switch between two versions several times.
      for (const text of ['旧稿', corrected, '旧稿']) {
        writeAsOtherProgram(name, text);
        await refocusPage();
        await waitForEditorText(text);
      }
      const notice = '《承诺书.txt》已在别处改动，您写的文字存成了《承诺书 2.txt》';
      await files().getByText(notice).waitFor();
      await editor(name).press('ControlOrMeta+s');
      await waitForNotice(notice);
      await editor(name).fill(corrected);
      await save(name);
      // The notice must name the same copy as before. If the page made a new one at every switch,
      // a 《承诺书 3.txt》 would be left over and the last comparison would find three texts.
      writeAsOtherProgram(name, '旧稿');
      await editor(name).press('ControlOrMeta+s');
      await waitForEditorText('旧稿');
      await waitForNotice(notice);
      await editor(name).fill(corrected);
      await closeFile(name);
      await listedFile(name).click();
      await waitForEditorText(corrected);
      // Another program restores an older state of the whole folder. In this state, there was no copy yet.
      rmSync(path.join(folder, '卷二', '承诺书 2.txt'));
      writeAsOtherProgram(name, '旧稿');
      await editor(name).press('ControlOrMeta+s');
      await waitForEditorText('旧稿');
      await save(name);
      await closeFile(name);
      // The copy was deleted above, so the first text proves that the page has created it again,
      // and hasn't relied on having made it once.
      assert.deepEqual(textsOf('承诺书'), [corrected, '旧稿']);
    });

    // The other program's text contains every word of the user's text, so a search for lost words
    // would find nothing. What is lost is his deletion. The different line breaks must not hide
    // this either.
    test('if another program brings back text that the user has deleted, his version is put in a copy, and he is told', async () => {
      const name = '答复.txt';
      await createAndWrite(name, '同意解除合同。\n愿意赔偿。');
      await save(name);
      await editor(name).fill('同意解除合同。');
      await save(name);
      await closeFile(name);
      // The reload empties the page's memory, so it needs stored data to know which text the user
      // saved last.
      await lawyer.page.reload();
      await listedFile(name).click();
      await waitForEditorText('同意解除合同。');
      writeAsOtherProgram(name, '同意解除合同。\r\n愿意赔偿。');
      await refocusPage();
      await files().getByText('您写的文字存成了《答复 2.txt》').waitFor();
      await closeFile(name);
      assert.deepEqual(textsOf('答复'), ['同意解除合同。', '同意解除合同。\r\n愿意赔偿。']);
    });

    test('text that was saved before a reload is also put in a copy when another program overwrites it', async () => {
      const name = '催告函.txt';
      await createAndWrite(name, '请于十日内付清货款');
      await save(name);
      await closeFile(name);
      await lawyer.page.reload();
      await listedFile(name).click();
      await waitForEditorText('请于十日内付清货款');
      writeAsOtherProgram(name, '旧稿');
      await refocusPage();
      await files().getByText('您写的文字存成了《催告函 2.txt》').waitFor();
      await waitForEditorText('旧稿');
      await closeFile(name);
      assert.deepEqual(textsOf('催告函'), ['请于十日内付清货款', '旧稿']);
    });

    test('a closed file opens again only after its overwritten text was put in a copy', async () => {
      const name = '通知书.txt';
      await createAndWrite(name, '合同自即日起解除');
      await save(name);
      writeAsOtherProgram(name, '旧稿');
      // The list of versions comes late, so the page is still dealing with the overwritten text
      // when the file is closed and opened again.
      await lawyer.answerLate({ 'local-workspace:list-document-backups': 1500 });
      await closeFile(name);
      await lawyer.answerLate();
      await write(name, '旧稿，另有补充');
      await save(name);
      await closeFile(name);
      // Late work of the first closing has time to finish. If it still wrote a copy or changed the
      // file, the comparison would show it.
      await pause(1500);
      assert.deepEqual(textsOf('通知书'), ['合同自即日起解除', '旧稿，另有补充']);
    });

    test('a restored version is put in a copy when another program overwrites it', async () => {
      const name = '声明.txt';
      await createAndWrite(name, '本人放弃继承');
      await closeFile(name);
      await write(name, '房屋由长女居住');
      await closeFile(name);
      await listedFile(name).click();
      await files().getByText('早先的版本').click();
      await lawyer.button('恢复').first().click();
      await waitForEditorText('本人放弃继承');
      // The other program writes the text that the user himself had before the restoring. Still,
      // the restored version is his latest choice, and it is the one that goes into the copy.
      writeAsOtherProgram(name, '房屋由长女居住');
      await refocusPage();
      await waitForEditorText('房屋由长女居住');
      await closeFile(name);
      assert.deepEqual(textsOf('声明'), ['本人放弃继承', '房屋由长女居住']);
    });

    for (const { stem, isRead } of [
      { stem: '收据', isRead: false },
      { stem: '发票', isRead: true },
    ])
      test(`if another program overwrites the file during a save, the user’s text goes into a copy (${isRead ? 'after' : 'before'} the page has read the saved text)`, async () => {
        const name = `${stem}.txt`;
        await createAndWrite(name, '利息，费用');
        await lawyer.answerLate({ 'local-workspace:update-document-by-id': 1500 });
        await editor(name).press('ControlOrMeta+s');
        // There is no copy yet, so the first text is that of the file itself. The loop ends when
        // the save has written it, while the answer is held back for 1500 ms.
        while (textsOf(stem)[0] === '旧稿') await pause(10);
        // If `isRead` is true, the page finds its saved text in the file before the other program writes.
        if (isRead) await refocusPage();
        if (isRead) await pause(500);
        writeAsOtherProgram(name, '旧稿');
        await refocusPage();
        await files().getByText(`您写的文字存成了《${stem} 2.txt》`).waitFor();
        await lawyer.answerLate();
        await waitForEditorText('旧稿');
        await closeFile(name);
      });

    // In UTF-8, the name has 83 × 3 + 6 = 255 bytes, which is the limit in many file systems. A
    // copy with “ 2” in its name would need 257.
    test('overwritten text that can’t be copied stays in view, or is offered to the user after he has closed the file', async () => {
      // The name is so long that a copy can't get a number.
      const name = `${'长'.repeat(83)}ab.txt`;
      await createAndWrite(name, '借款十万元');
      await save(name);
      writeAsOtherProgram(name, '旧稿');
      await refocusPage();
      await waitForNotice('名称');
      await waitForEditorText('借款十万元');
      // Since the text is saved nowhere else, going back must first ask. The wait for 取消 shows
      // that the user could also stay.
      await lawyer.button('返回').click();
      await lawyer.button('取消').waitFor();
      await lawyer.button('放弃改动').click();
      await write(name, '借款二十万元');
      await save(name);
      // After a save, the page reads the file again, and then lists its versions. Wait for this list. Otherwise, the
      // page might already find the other program's text.
      await files().getByText('被替换').first().waitFor({ state: 'attached' });
      await lawyer.answerLate({ 'local-workspace:list-files': 3000 });
      writeAsOtherProgram(name, '旧稿');
      await lawyer.button('退出登录').click();
      await lawyer.button('留下文字').click();
      await lawyer.answerLate();
      await lawyer.page.getByRole('status').getByText(/^名称/).waitFor();
      await waitForDrawing();
      // Without the original, its name is free again. The second click can save the text under
      // this name, which needs no number, so one file remains in the end.
      rmSync(path.join(folder, '卷二', name));
      await lawyer.button('留下文字').click();
      await waitForNotice('您写的文字存成了');
      assert.deepEqual(textsOf('长'), ['借款二十万元']);
    });

    test('a renamed file that was missing for a moment is found under its new name', async () => {
      const name = '欠条.txt';
      await createAndWrite('借条.txt', '欠款五万元');
      await save('借条.txt');
      await files().getByRole('button', { name: '更多' }).click();
      await files().getByLabel('名称').fill('欠条');
      await lawyer.page.keyboard.press('Enter');
      await editor(name).waitFor();
      rmSync(path.join(folder, '卷二', name));
      // The old name now belongs to a different text. The page must not take this file for the
      // renamed one, nor write the user's text into it.
      writeAsOtherProgram('借条.txt', '另一位客户的借条');
      await refocusPage();
      // During this pause, the host removes the file from its list.
      await pause(500);
      writeAsOtherProgram(name, '欠款五万元，已还一万元');
      await refocusPage();
      await waitForEditorText('欠款五万元，已还一万元');
      // Although the file was missing, the page must still know which text the user has saved in it.
      await closeFile(name);
      await listedFile(name).click();
      await waitForEditorText('欠款五万元，已还一万元');
      writeAsOtherProgram(name, '旧稿');
      await refocusPage();
      await waitForEditorText('旧稿');
      await editor(name).press('ControlOrMeta+s');
      await waitForNotice('您写的文字存成了《欠条 2.txt》');
      await editor(name).fill('欠款四万元');
      await save(name);
      await closeFile(name);
      // The untouched file of the other client comes first, then the copy, then 欠条.txt. The copy
      // has the text with 已还一万元, which the file had before it was overwritten, and not the shorter
      // text that the user saved first.
      assert.deepEqual(
        [...textsOf('借条'), ...textsOf('欠条')],
        ['另一位客户的借条', '欠款五万元，已还一万元', '欠款四万元'],
      );
    });

    test('signing out waits until overwritten text was put in a copy', async () => {
      const name = '收条.txt';
      await createAndWrite(name, '今收到货款');
      await save(name);
      writeAsOtherProgram(name, '旧稿');
      await lawyer.answerLate({ 'local-workspace:read-file-bytes-by-id': 1000 });
      await closeFile(name);
      await lawyer.button('退出登录').click();
      await lawyer.signIn('林律师');
      await lawyer.answerLate();
      // Nothing waits for the copy here. It must be there already, because signing out may not
      // finish before it.
      assert.deepEqual(textsOf('收条'), ['今收到货款', '旧稿']);
    });
  });

  test('a file that opens slowly doesn’t replace another file or case that the user has opened since', async () => {
    const openSlowly = async (name: string) => {
      // In the application, `lateAnswers` is a Map from channels to delays in milliseconds. A
      // `get` set on the object itself hides the method of the Map. At the first call for this
      // channel it puts the normal method back, so the delay applies once.
      await lawyer.application.run(({ lateAnswers }) => {
        lateAnswers.get = (channel) => {
          if (channel !== 'local-workspace:read-file-bytes-by-id') return 0;
          // Only this file opens slowly. The next one opens at once.
          lateAnswers.get = Map.prototype.get;
          return 1500;
        };
      });
      await listedFile(name).click();
    };
    await openSlowly('答辩状.txt');
    await write('证言.txt', '货未收到');
    // The late answer for 答辩状.txt arrives during this pause. Without it, the check could pass
    // before the answer had a chance to replace the text.
    await pause(1500);
    assert.equal(await editor('证言.txt').inputValue(), '货未收到');
    await closeFile('证言.txt');
    assert.equal(textOf('证言.txt'), '货未收到');

    await openSlowly('答辩状.txt');
    await openCase('默认工作空间');
    await listedFile('答辩状.txt').waitFor({ state: 'detached' });
    await pause(1500);
    assert.equal(await lawyer.button('附到对话').count(), 0);
    await openCase('远山案');
    await listedFile('答辩状.txt').waitFor();
  });

  test('text that is written while another case opens is saved in its own case', async () => {
    await lawyer.answerLate({ [CASE_CHANGE_CHANNEL]: 3000 });
    await openCase('默认工作空间');
    // The change takes 3 seconds, so the files of the old case are still shown and can be edited.
    // The text isn't saved by hand before the new case appears.
    await write('起诉状.txt', '请求解除合同');
    await files().getByText('把文件拖到这里').waitFor();
    await lawyer.answerLate();
    await openCase('远山案');
    await listedFile('起诉状.txt').waitFor();
    assert.equal(textOf('起诉状.txt'), '请求解除合同');
  });

  test('an exported copy has the text on the page, and not what another program has written meanwhile', async () => {
    const copy = path.join(lawyer.folder, '副本.txt');
    await write('证言.txt', '我方的修改');
    // The page isn't told to look for changes, and the export starts at once. Closing then finds
    // the conflict: the other program's text stays in the file, and the user's text goes into a
    // copy.
    writeFileSync(path.join(folder, '证言.txt'), '别人的修改');
    await lawyer.answerDialog({ canceled: false, filePath: copy });
    await lawyer.button('导出副本').click();
    await waitForNotice('副本已存好');
    assert.equal(readFileSync(copy, 'utf8'), '我方的修改');
    await closeFile('证言.txt');
    assert.equal(textOf('证言.txt'), '别人的修改');
    assert.equal(textOf('证言 2.txt'), '我方的修改');
  });

  test('on a full disk, the text on the page can still be exported, and the user is asked before the application quits', async () => {
    const { application } = lawyer;
    const database = path.join(application.userDataDir, 'local-agent', 'state.sqlite');
    // Each call fills one table and returns the function that empties it again. Both are needed
    // later to make room.
    const makeRoom = ['document_backups', 'conversation_cache'].map((table) => fillDatabase(database, table));
    await write('笔录.txt', '证人到庭');
    await waitForNotice('磁盘已满，请先腾出空间');
    await lawyer.button('保存').click();
    await waitForNotice('磁盘可能已满');
    const copy = path.join(lawyer.folder, '笔录副本.txt');
    await lawyer.answerDialog({ canceled: false, filePath: copy });
    await lawyer.button('导出副本').click();
    await waitForNotice('《笔录副本.txt》已存好');
    assert.equal(readFileSync(copy, 'utf8'), '证人到庭');

    // The first answer of the dialog must keep the application running, because the next calls
    // still talk to it.
    await lawyer.answerDialog({ response: 0 });
    await application.run(({ app }) => app.quit());
    const [question] = await application.run(({ desk }) =>
      desk.dialogs.filter(({ kind }) => kind === 'message').map(({ options }) => JSON.stringify(options)),
    );
    assert.match(question, /您写的文字还没有保存/);
    // With room on the disk, closing the file must save the same text that couldn't be saved
    // before.
    for (const emptyTable of makeRoom) emptyTable();
    await closeFile('笔录.txt');
    assert.equal(textOf('笔录.txt'), '证人到庭');
  });

  test('a changed file in a subfolder is noticed before it is saved or exported', async () => {
    const name = '陈述.txt';
    const file = path.join(folder, '卷一', name);
    const copy = path.join(lawyer.folder, '陈述副本.txt');
    const answerSaveDialog = () => lawyer.answerDialog({ canceled: false, filePath: copy });
    mkdirSync(path.dirname(file));
    writeFileSync(file, '第一稿\n');
    await lawyer.page.evaluate("dispatchEvent(new Event('focus'))");
    await write(name, '我方的\n陈述');
    // The file doesn't count as changed if only its line breaks or its modification time are different.
    writeFileSync(file, '第一稿\r\n');
    await lawyer.button('保存').click();
    await waitForNotice('已保存');
    utimesSync(file, 1, 1);
    await answerSaveDialog();
    await lawyer.button('导出副本').click();
    await waitForNotice('副本已存好');
    // The user typed \n, but the file had \r\n when it was saved. The text takes over the line
    // breaks of the file.
    assert.equal(readFileSync(copy, 'utf8'), '我方的\r\n陈述');

    // When the page has reported that another program has changed the file, it shows and exports the new text.
    writeFileSync(file, '我方的陈述，补充');
    await editor(name).press('ControlOrMeta+s');
    await waitForNotice('文件已在别处改动');
    await closeFile(name);
    await listedFile(name).click();
    await answerSaveDialog();
    await lawyer.button('导出副本').click();
    await waitForNotice('副本已存好');
    assert.equal(readFileSync(copy, 'utf8'), '我方的陈述，补充');
    // The old copy must go. Otherwise, the check below couldn't tell that the export has written
    // nothing.
    rmSync(copy);
    writeFileSync(file, '我方的陈述');
    await waitForDrawing();
    await answerSaveDialog();
    await lawyer.button('导出副本').click();
    await waitForNotice('文件已在别处改动');
    assert.equal(existsSync(copy), false);
    await closeFile(name);
  });

  test('if a file is gone, the user is told when he saves or closes its text, and can keep the text', async () => {
    await write('遗嘱.txt', '房屋归长女');
    await lawyer.page.keyboard.press('ControlOrMeta+s');
    await waitForNotice('已保存');
    rmSync(path.join(folder, '遗嘱.txt'));
    await lawyer.page.keyboard.press('ControlOrMeta+s');
    await waitForNotice('文件已不在原处');
    await lawyer.button('返回').click();
    await waitForNotice('《遗嘱.txt》已不在原处');
    // Now the folder is missing too, so the first attempt to keep the text fails. The page must
    // keep the text and offer the same button again.
    renameSync(folder, `${folder}（改名）`);
    await lawyer.button('留下文字').click();
    await waitForNotice('找不到工作空间的文件夹');
    renameSync(`${folder}（改名）`, folder);
    await waitForDrawing();
    await lawyer.button('留下文字').click();
    await waitForNotice('您写的文字存成了《遗嘱.txt》');
    assert.equal(textOf('遗嘱.txt'), '房屋归长女');

    await listedFile('遗嘱.txt').click();
    await lawyer.button(/^删除$/).click();
    await waitForNotice('已删除《遗嘱.txt》');
    // The notice must outlast the work that follows the deletion. If it were checked at once, a
    // notice that vanishes shortly after would pass.
    await pause(500);
    assert.ok(await lawyer.page.getByText('已删除《遗嘱.txt》').isVisible(), 'the notice stays');
  });

  test('unsaved text isn’t lost if the case’s folder is renamed and the page reloads before the host reports the failed save', async () => {
    await recordWriting();
    await write('起诉状.txt', '请求');
    renameSync(folder, `${folder}（改名）`);
    // The order is important: saves get late only when the change of the case begins. The page
    // then starts to leave the case without having heard that the folder is missing.
    await lawyer.application.run(({ lateAnswers }, changing) => {
      lateAnswers.get = (channel) => {
        if (channel !== changing) return 0;
        // From now on, the answers to saves are late, so the page doesn't know yet that the folder is missing.
        lateAnswers.get = Map.prototype.get;
        lateAnswers.set('local-workspace:update-document-by-id', 60_000);
        return 1500;
      };
    }, CASE_CHANGE_CHANNEL);
    await openCase('默认工作空间');
    await editor('起诉状.txt').focus();
    // Goes on typing until the old case disappears, so that the last letters come as late as
    // possible. The number of letters differs from run to run, which is why the text is taken from
    // `lastWritten`.
    while (await editor('起诉状.txt').isVisible()) await typeSlowly('付');
    const written = await lastWritten();
    await lawyer.page.reload();
    await lawyer.isHeard();
    await lawyer.answerLate();
    renameSync(`${folder}（改名）`, folder);
    await openCase('远山案');
    await editor('起诉状.txt').waitFor();
    assert.equal(await editor('起诉状.txt').inputValue(), written);
    await closeFile('起诉状.txt');
  });

  // The page reloads while the folder is missing, so the text can't be in the file. It has to be
  // saved when the folder is back and the user opens 证言.txt, without a click on the first file.
  for (const { name, isRenamed } of [
    { name: '答辩状.txt', isRenamed: false },
    { name: '代理词.txt', isRenamed: true },
  ])
    test(`when a missing folder is back, its unsaved text is saved before another file opens${isRenamed ? ', even if the file was renamed' : ''}`, async () => {
      await write(name, '不同意解除合同');
      renameSync(folder, `${folder}（改名）`);
      await lawyer.page.reload();
      await lawyer.page.getByText('找不到工作空间的文件夹').waitFor();
      renameSync(`${folder}（改名）`, folder);
      // The list of files still shows the old name for a while after this.
      if (isRenamed) renameSync(path.join(folder, name), path.join(folder, '定稿.txt'));
      await write('证言.txt', '货已收到');
      await closeFile('证言.txt');
      // The text may be in the renamed file, or in a new file with the old name.
      const places = [name, '定稿.txt'].filter((file) => existsSync(path.join(folder, file)));
      assert.ok(places.some((file) => textOf(file) === '不同意解除合同'));
      assert.equal(textOf('证言.txt'), '货已收到');
    });
});
