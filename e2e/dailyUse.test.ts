// Tests everyday situations, such as dropped files, searches and interrupted answers. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { Locator, Page } from 'playwright-core';
import { pdf } from '../host/common/testDocuments.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

// The tests share one application, one case folder and one model, and later tests use what earlier
// ones left behind, such as 合同.txt from the setup. A test that restarts the application must
// assign `page` again, because the old page is gone.
describe('daily use', () => {
  let lawyer: ClickedPage;
  let page: Page;
  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    ({ page } = lawyer);
    await lawyer.openFolder('甲案', { '买买提•吐尔逊.txt': '欠条', '合同.txt': '货到付款' });
  });
  after(() => lawyer.close());

  // This is a function because `page` is replaced after a restart, and a stored locator would stay
  // bound to the old page.
  const files = () => page.getByRole('complementary', { name: '文件' });

  test('a dropped folder is refused with advice, and dropped files are imported without being read by the page', async () => {
    const folder = path.join(lawyer.folder, '张三案');
    const largeFile = path.join(lawyer.folder, '录像.zip');
    mkdirSync(folder);
    writeFileSync(largeFile, '');
    // Extends the empty file to 101 MiB, just above the limit of 100 MB that the notice names, so
    // the test needn't build that much content in memory.
    truncateSync(largeFile, 101 * 1024 * 1024);
    // Wraps the page's own read method, so that a call sets `window.isRead` and otherwise behaves
    // as before. If the page reads no file this way, the property stays undefined, which is
    // checked at the end of the import.
    await page.evaluate(`{
      const read = File.prototype.arrayBuffer;
      File.prototype.arrayBuffer = function () {
        window.isRead = true;
        return read.call(this);
      };
    }`);
    const cdpSession = await page.context().newCDPSession(page);
    const drop = async (place: Locator, ...dropped: string[]) => {
      const data = { items: [], files: dropped, dragOperationsMask: 1 };
      // The events go to the centre of the place. With x = 100 and width = 300, for example, the
      // pointer is at 250. `boundingBox` gives null for an invisible element, so the place must
      // already be shown.
      const { x, y, width, height } = (await place.boundingBox())!;
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
        await cdpSession.send('Input.dispatchDragEvent', { type, x: x + width / 2, y: y + height / 2, data });
    };
    // Both are refused in one drop, so the notice must give a separate reason for each of them.
    await drop(files(), folder, largeFile);
    const words =
      '《张三案》：文件夹不能拖进来，请点左上角的“＋”选择它；《录像.zip》：文件太大（文本最多 5 MB，其他最多 100 MB）';
    await page.getByText(words).waitFor();
    // The host copies the file directly from its folder, so the page doesn't have to read it.
    const scan = path.join(lawyer.folder, '病历.pdf');
    writeFileSync(scan, pdf(['诊断']));
    await drop(files(), scan);
    // The button shows that the import is complete. Checked any earlier, `isRead` could be
    // undefined just because nothing had happened yet.
    await lawyer.button(/病历/).waitFor();
    assert.equal(await page.evaluate('window.isRead'), undefined);

    // The user can go on typing and dropping files while the host is busy.
    const untilFree = lawyer.application.run(() => {
      // A synchronous loop blocks the host for half a second. The promise isn't awaited until
      // Enter is pressed, so the typing and both drops start while the host can't answer.
      for (const end = Date.now() + 500; Date.now() < end; );
    });
    await page.getByLabel('问题').fill('欠多少');
    for (const [name, text] of [
      ['借条.txt', '欠十万'],
      ['收据.txt', '已还清'],
    ] as const) {
      writeFileSync(path.join(lawyer.folder, name), text);
      await drop(page.getByLabel('问题'), path.join(lawyer.folder, name));
    }
    await page.keyboard.press('Enter');
    await untilFree;
    // Enter was pressed without waiting for the files, so the answer lists both only if the
    // question was held back until they were attached.
    await lawyer.turn('欠多少').getByText('附件《借条.txt》、《收据.txt》已收到').waitFor();
  });

  test('a file is found even if its name is typed with another kind of dot', async () => {
    await page.getByLabel('查找文件').fill('买买提·吐尔逊');
    // Waits for the other file to disappear first. 欠条 is in the unfiltered list too, so finding it
    // straight away would prove nothing about the search.
    await lawyer.button(/货到付款/).waitFor({ state: 'detached' });
    await lawyer.button(/欠条/).waitFor();
    await page.getByLabel('查找文件').fill('');
    await lawyer.button(/货到付款/).waitFor();
  });

  test('two attached files with the same name have different labels', async () => {
    await lawyer.attach('合同.txt');
    await lawyer.drop(page.getByLabel('对话', { exact: true }), { '合同.txt': '另一份' });
    await lawyer.button('不附上 合同.txt（对话附件）').click();
    // The anchors keep this pattern from matching the longer label with （对话附件）. Both clicks also
    // detach the files, so they don't go along with a later question.
    await lawyer.button(/^不附上 合同.txt$/).click();
  });

  test('notices of the settings appear on top of the settings dialog', async () => {
    await lawyer.button('设置').click();
    await lawyer.button('立即同步').click();
    const notice = page.getByRole('dialog').getByText('正在读取网页端的消息');
    // Playwright clicks only if the element itself would receive the click, so this fails when the
    // dialog or its backdrop covers the notice.
    await notice.click();
    await lawyer.button('关闭').click();
  });

  test('questions that couldn’t be sent return to the question box in their order', async () => {
    const CREDENTIAL_SERVICE = 'POST /morvelin/api/models/gateway/credentials/issue';
    // The fault is set before the restart, so it applies from the first request of the new
    // application until `clear` is called.
    lawyer.backend.faults.set(CREDENTIAL_SERVICE, { status: 400 }, Infinity);
    await lawyer.restart();
    ({ page } = lawyer);
    await page.waitForFunction('document.querySelector("[aria-label=问题]")?.readOnly === false');
    // The host is paused until all questions have been sent, so that no question returns earlier.
    const hostPid = await lawyer.application.run(() => process.pid);
    // The pid has to be fetched before this, because a stopped process can't answer `run`. The
    // page lives in another process and still accepts questions.
    process.kill(hostPid, 'SIGSTOP');
    for (const question of ['谁来举证', '管辖在哪里', '时效多长']) await lawyer.ask(question);
    process.kill(hostPid, 'SIGCONT');
    await lawyer.holds('谁来举证\n\n管辖在哪里\n\n时效多长');
    process.kill(hostPid, 'SIGSTOP');
    await lawyer.ask('能否上诉');
    // This draft is typed while 能否上诉 is still pending. The returned question must be put before
    // the draft and not overwrite it.
    await page.getByLabel('问题').fill('请说明谁来举证，并列出法条');
    process.kill(hostPid, 'SIGCONT');
    await lawyer.holds('能否上诉\n\n请说明谁来举证，并列出法条');
    lawyer.backend.faults.clear();
    await page.getByLabel('问题').fill('');
  });

  test('an answer that ended in a power cut is shown as interrupted', async () => {
    lawyer.backend.models.hold();
    await lawyer.ask('合同有效吗？');
    // Part of the answer has to be on the page before the crash, otherwise there would be nothing
    // to interrupt.
    await lawyer.turn('合同有效吗').getByText('关于“').waitFor();
    // Pauses the host before the engine ends. So the host doesn't notice the engine's end, as in a power cut.
    const hostPid = await lawyer.application.run(() => process.pid);
    process.kill(hostPid, 'SIGSTOP');
    await lawyer.engineFault('die');
    // SIGKILL also ends a stopped process and can't be handled, so the host gets no chance to
    // record how the answer ended.
    process.kill(hostPid, 'SIGKILL');
    await lawyer.application[Symbol.asyncDispose]();
    lawyer.backend.models.letGo();
    await lawyer.start();
    ({ page } = lawyer);
    await lawyer.button('合同有效吗').click();
    await lawyer.turn('合同有效吗').getByText('本轮回答中断').waitFor();
    await lawyer.ask('还在吗？');
    await lawyer.turn('还在吗').getByText(LAST_WORDS).waitFor();
    // Checked again because a new, complete answer in the same conversation must not change the
    // mark of the old one.
    await lawyer.turn('合同有效吗').getByText('本轮回答中断').waitFor();
  });

  test('with forced colours, selected items and the marks for “busy” and “failed” can still be told apart', async () => {
    // This question brings up a choice. Clicking one option leaves a pressed and an unpressed
    // button to compare.
    await lawyer.ask('先问我再答');
    await lawyer.button('先发函').click();
    await page.getByRole('button', { name: '先发函', pressed: true }).waitFor();
    await page.emulateMedia({ forcedColors: 'active' });
    // Returns the background colour and corner radius as one string, so a difference in either is
    // enough. The block's last expression is its result. An empty `pseudo` means the element
    // itself.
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
    // Nothing in this test produces a failed mark, so one must still be on the page from before.
    // Without it, `querySelector` gives null and the evaluation throws.
    assert.notEqual(
      await styleOf('[data-mood=busy]', '::before'),
      await styleOf('[data-mood=bad]', '::before'),
    );
  });
});
