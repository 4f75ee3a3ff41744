// Tests the whole application through its page: asking questions, working on files, changing accounts and quitting.
// Needs `npm run build` first.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, afterEach, before, describe, test } from 'node:test';
import type { Locator, Page } from 'playwright-core';
import type { StandInBackend } from '../dev/backend/backend.ts';
import { cacheKeyOf, cachePlaceOf } from '../page/conversation/cacheKeys.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

/**
 * Drives one application from sign-in to quitting, with a model whose answers the tests can hold
 * back. Several tests call `hold()`, ask, wait for the opening words 关于“, cause a disturbance and
 * then call `letGo()`. The tests share the window, the conversations and the case folder, and
 * later ones use what earlier ones have left, such as an open conversation or a search text. So
 * they must run in this order. The test of the power cut starts the application again and replaces
 * `page`; the last test ends it for good.
 */
const INTERRUPTED = '本轮回答中断，可点击重新生成重试';

describe('the workbench', () => {
  let lawyer: ClickedPage;
  let folder: string;
  let backend: StandInBackend;
  let page: Page;

  const button = (name: string | RegExp) => lawyer.button(name);
  const turn = (question: string) => lawyer.turn(question);
  const ask = (question: string) => lawyer.ask(question);
  const drop = (place: Locator, files: Record<string, string>) => lawyer.drop(place, files);
  // This also fails if the text is found in more than one element, because a Playwright locator
  // must match exactly one here.
  const waitForText = (place: Locator, text: string) => place.getByText(text).waitFor();
  /** Returns the latest announcements for screen readers. */
  const announcements = () => page.locator('.unseen[role=status] p').allInnerTexts();

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    ({ folder, backend, page } = lawyer);
  });
  // If a test has failed, the model's answer may still be held back. The next tests need a model that answers.
  afterEach(() => backend.models.letGo());
  after(() => lawyer.close());

  test('an answer is shown while it is being written, can be stopped, and can be read again later', async () => {
    // `hold()` must come before the question. The answer then stops after its beginning, so there
    // is time to press 停止.
    backend.models.hold();
    await ask('违约金过高，法律规定怎么调整？');
    await turn('违约金过高').getByText('法条检索').waitFor({ state: 'attached' });
    await waitForText(turn('违约金过高'), '关于“');
    await button('停止').click();
    await waitForText(turn('违约金过高'), '已取消');
    // `count()` doesn't wait, so this check means something only after 已取消 has appeared.
    assert.equal(await turn('违约金过高').getByText('固定格式。').count(), 0);

    backend.models.letGo();
    await ask('怎样举证？');
    await waitForText(turn('怎样举证'), LAST_WORDS);
    await button('新对话').click();
    await waitForText(page.locator('main'), '从哪里开始？');
    await button('违约金过高，法律规定怎么调整？').click();
    await waitForText(turn('怎样举证'), LAST_WORDS);
    await waitForText(turn('违约金过高'), '已取消');
  });

  test('the end of the conversation stays in view in a smaller window, and after a visit to another tab', async () => {
    // The braces make this a block, and its value is that of the last expression. A hidden panel
    // has only zeros, and 0 - 0 - 0 < 2 would be true, so the panel must also have a height. The 2
    // pixels allow for fractions in `scrollTop`.
    const waitForScrollToEnd = () =>
      page.waitForFunction(`{
        const { clientHeight, scrollHeight, scrollTop } = document.querySelector('.paper');
        clientHeight > 0 && scrollHeight - scrollTop - clientHeight < 2;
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

  test('if the engine dies in the middle of an answer, only this answer is lost', async () => {
    backend.models.hold();
    await ask('时效怎么算？');
    await waitForText(turn('时效怎么算'), '关于“');
    await lawyer.engineFault('die');
    await waitForText(turn('时效怎么算'), INTERRUPTED);

    backend.models.letGo();
    await ask('还能继续吗？');
    await waitForText(turn('还能继续吗'), LAST_WORDS);
    // By now, the new engine has sent its record of the conversation. The notice must still be on the page.
    await waitForText(turn('时效怎么算'), INTERRUPTED);
  });

  test('a question that was lost with the engine never gets the answer to a later one', async () => {
    backend.models.hold();
    await ask('先答这个');
    await waitForText(turn('先答这个'), '关于“');
    await lawyer.engineFault('die-with-queue');
    await ask('管辖在哪里？');
    await waitForText(turn('管辖在哪里'), INTERRUPTED);

    backend.models.letGo();
    // After the reload, the page must build the conversation again. If answers were assigned by
    // position, the one to 证据够不够 could now land under 管辖在哪里, which never got any.
    await page.reload();
    await button('违约金过高，法律规定怎么调整？').click();
    await turn('管辖在哪里').waitFor();
    await ask('证据够不够？');
    await waitForText(turn('证据够不够'), LAST_WORDS);
    await waitForText(turn('管辖在哪里'), INTERRUPTED);
  });

  test('answers continue if only the connection to the engine is lost', async () => {
    backend.models.hold();
    await ask('先说合同');
    await waitForText(turn('先说合同'), '关于“');
    await ask('再说担保');
    await turn('再说担保').waitFor();
    await lawyer.isHeard();
    const interruptionNotice = turn('先说合同').getByText(INTERRUPTED);
    // `isVisible()` doesn't wait, and the page may reconnect before the notice is seen. So the
    // loop breaks the connection until the notice shows.
    while (!(await interruptionNotice.isVisible())) await lawyer.engineFault('drop-streams');
    await interruptionNotice.waitFor({ state: 'detached' });
    await ask('最后说利息');
    await turn('最后说利息').waitFor();
    backend.models.letGo();
    for (const question of ['先说合同', '再说担保', '最后说利息']) {
      await waitForText(turn(question), `关于“${question}`);
      await waitForText(turn(question), LAST_WORDS);
    }
    // The older announcements are gone. These are the end of the second answer, and the start and
    // end of the third.
    assert.deepEqual(await announcements(), ['回答已写好', '助手开始回答', '回答已写好']);
  });

  test('if the model fails, the user gets a message that he understands', async () => {
    backend.models.options.refusals.push(400);
    await ask('能否上诉？');
    const failure = '服务暂时不可用，请稍后重试';
    await waitForText(turn('能否上诉'), failure);
    // After a lost connection, the engine reports the old failure again. The page mustn't announce it a second time.
    await lawyer.engineFault('drop-streams');
    backend.models.hold();
    await ask('判决何时生效？');
    await waitForText(turn('判决何时生效'), '关于“');
    // These are the start and the failure of the first answer, then the start of the second. A
    // repeated failure would add an entry and break this order.
    assert.deepEqual(await announcements(), ['助手开始回答', failure, '助手开始回答']);
    backend.models.letGo();
    await waitForText(turn('判决何时生效'), LAST_WORDS);
    backend.models.options.refusals.push('no-answer', 'no-answer', 'no-answer');
    await ask('上诉期多长？');
    await waitForText(turn('上诉期多长'), '网络异常，请检查网络后重试');
  });

  test('an answer that ended in a power cut is shown as interrupted', async () => {
    await button('新对话').click();
    backend.models.hold();
    await ask('合同有效吗？');
    await waitForText(turn('合同有效吗'), '关于“');
    // Pauses the host before the engine ends. So the host doesn't notice the engine's end, as in a power cut.
    const hostPid = await lawyer.application.run(() => process.pid);
    process.kill(hostPid, 'SIGSTOP');
    await lawyer.engineFault('die');
    // SIGKILL also ends a paused process, and gives it no chance to run any code. So the host
    // can't record the interruption, and the application must find it out at the next start.
    process.kill(hostPid, 'SIGKILL');
    await lawyer.application[Symbol.asyncDispose]();
    backend.models.letGo();
    await lawyer.start();
    // The old page went with the killed host. The tests and helpers read this variable, so it must
    // be set to the new one.
    ({ page } = lawyer);
    await button('合同有效吗').click();
    await waitForText(turn('合同有效吗'), INTERRUPTED);
    await ask('还在吗？');
    await waitForText(turn('还在吗'), LAST_WORDS);
    await waitForText(turn('合同有效吗'), INTERRUPTED);
  });

  test('the agent’s permissions are the same after a reload', async () => {
    await page.getByLabel('权限').selectOption('workspace-write');
    await page.reload();
    await page.waitForFunction('document.querySelector("[aria-label=权限]")?.value === "workspace-write"');
  });

  test('documents can be imported, found, changed, restored, exported and deleted', async () => {
    const files = page.getByRole('complementary', { name: '文件' });
    const caseFolder = await lawyer.openFolder('远山案', { '起诉状.txt': '请求判令被告支付货款' });
    writeFileSync(path.join(caseFolder, '证据目录.md'), '付款凭证三份');
    await waitForText(files, '证据目录.md');

    await drop(files, {
      '催款函.txt': '第一稿\r\n请于三日内付款',
      '旧稿.txt': '作废',
      '买买提·吐尔逊.txt': '',
    });
    // The dot typed here is another character than the one in the file name. The search must treat
    // both as the same.
    await page.getByLabel('查找文件').fill('买买提‧吐');
    await files.getByRole('button', { name: /起诉状/ }).waitFor({ state: 'detached' });
    await button(/买买提/).waitFor();
    // 三日内 occurs only in the text of the file, not in its name, so this tests the search in
    // contents.
    await page.getByLabel('查找文件').fill('三日内');
    await button(/催款函/).click();
    assert.equal(await files.getByRole('button', { name: /起诉状/ }).count(), 0);
    const editor = page.getByLabel('催款函.txt');
    await editor.fill('第二稿\n请立即付款');
    await page.keyboard.press('ControlOrMeta+s');
    await waitForText(page.locator('body'), '已保存');
    // The editor was filled with a plain line feed, but the file came with \r\n and must keep it.
    assert.equal(readFileSync(path.join(caseFolder, '催款函.txt'), 'utf8'), '第二稿\r\n请立即付款');
    await page.getByText('早先的版本').click();
    await button('恢复').click();
    await waitForText(page.locator('body'), '已恢复到');
    assert.equal(await editor.inputValue(), '第一稿\n请于三日内付款');

    await files.getByRole('button', { name: '更多' }).click();
    await files.getByLabel('名称').fill('律师函');
    await page.keyboard.press('Enter');
    await files.getByRole('heading', { name: '律师函.txt' }).waitFor();
    // The file now has a new name and holds the first draft. This 恢复 must leave it as it is, and
    // bring the second draft back as a separate file under the old name.
    await button('恢复').click();
    await waitForText(page.locator('body'), '被替换的版本存成了《催款函.txt》');
    assert.equal(readFileSync(path.join(caseFolder, '催款函.txt'), 'utf8'), '第二稿\r\n请立即付款');
    assert.equal(readFileSync(path.join(caseFolder, '律师函.txt'), 'utf8'), '第一稿\r\n请于三日内付款');

    const copy = path.join(folder, '副本.txt');
    await lawyer.answerDialog({ canceled: false, filePath: copy });
    await button('导出副本').click();
    await waitForText(page.locator('body'), '副本已存好');
    assert.equal(readFileSync(copy, 'utf8'), '第一稿\r\n请于三日内付款');
    await button(/^删除$/).click();
    await button('撤销').click();
    await button(/律师函/).waitFor();
  });

  test('an attached file is masked for the model, and is sent only with its own question', async () => {
    const files = page.getByRole('complementary', { name: '文件' });
    // Clears the search text 三日内 from the test before, which would hide the new files.
    await page.getByLabel('查找文件').fill('');
    await drop(files, { '证言.txt': '货已收到，电话 13812345678', '现场.zip': '' });
    // A dot in a pattern doesn't match a line break. So the masked text must be the whole line
    // after the heading, directly followed by the end mark.
    const testimony =
      /【用户提供的文件资料开始】[^【]*name="证言.txt".*\n货已收到，电话 \[已脱敏:手机号\]\n<<<\/morvelin/;

    await lawyer.attach('证言');
    await ask('证人说了什么？');
    await waitForText(turn('证人说了什么'), LAST_WORDS);
    assert.match(modelInputFor('证人说了什么'), testimony);

    backend.models.hold();
    await ask('先说管辖');
    await waitForText(turn('先说管辖'), '关于“');
    await lawyer.attach('证言');
    await lawyer.attach('现场');
    await ask('再看证言');
    // This notice appears when the engine has received the second question. The engine answers it only after the first
    // question.
    await waitForText(page.locator('body'), '没有附上《现场.zip》：该文件类型暂不支持发送');
    // Proves that the second question came while the first was still being answered. Otherwise,
    // the files would have had no chance to get into the wrong question.
    assert.equal(await turn('先说管辖').getByText(LAST_WORDS).count(), 0);
    backend.models.letGo();
    await waitForText(turn('再看证言'), LAST_WORDS);
    // Covers the earlier messages too: the testimony sent with 证人说了什么 mustn't come along as
    // history.
    assert.doesNotMatch(modelInputFor('先说管辖'), /货已收到/);
    assert.match(modelInputFor('再看证言'), testimony);
  });

  test('unsaved text isn’t lost in a reload, and a double click counts as one click', async () => {
    const files = page.getByRole('complementary', { name: '文件' });
    await drop(files, { '笔记.txt': '开庭前' });
    await button(/笔记/).click();
    const editor = page.getByRole('textbox', { name: '笔记.txt' });
    await editor.fill('开庭前核对原件');
    await button('新对话').click();
    await page.getByLabel('问题').fill('原件在谁手里');
    await page.reload();
    await page.waitForFunction('document.querySelector("[aria-label=问题]")?.value === "原件在谁手里"');
    await button(/笔记/).click();
    await editor.waitFor();
    assert.equal(await editor.inputValue(), '开庭前核对原件');
    await button('返回').click();

    const dialogs = () => lawyer.application.run(({ desk }) => desk.dialogs.length);
    const before = await dialogs();
    await button('导入').dblclick();
    // Goes on as soon as one dialog is recorded. Both clicks have been sent by then, so a second
    // dialog would raise the count to `before` + 2.
    while ((await dialogs()) === before) await page.evaluate('desktop.getVersion()');
    assert.equal(await dialogs(), before + 1);
  });

  test('notices of the settings appear on top of the settings dialog', async () => {
    await button('设置').click();
    await button('立即同步').click();
    // Playwright clicks only what nothing else covers. So `click()` proves that the notice is on
    // top, which `waitFor()` wouldn't.
    await page.getByRole('dialog').getByText('正在读取网页端的消息').click();
    await button('关闭').click();
  });

  test('the entries in a long list of conversations aren’t squeezed together', async () => {
    const callHost = <Value = unknown>(method: string, request: object = {}) =>
      page.evaluate<Value>(`hollarvineDesktop.${method}(${JSON.stringify(request)})`);
    const [workspace] = await callHost<{ id: string }[]>('localWorkspace.listWorkspaces');
    const conversations = Array.from({ length: 100 }, (_, index) => ({
      id: `c${index}`,
      title: `对话${index}`,
    }));
    // Place and key come from the page's own functions, so that the page finds these 100 entries
    // as its list of conversations after the reload.
    const cacheEntry = { ...cachePlaceOf(workspace!.id), cacheKey: cacheKeyOf('history', 'conversations') };
    await callHost('conversationCache.write', { ...cacheEntry, payload: conversations });
    await page.reload();
    const { height } = (await button('对话99').boundingBox())!;
    assert.ok(height > 20, `${height}`);
  });

  test('another user doesn’t see the first user’s conversations and cases', async () => {
    await button('退出登录').click();
    await lawyer.signIn('周助理');
    await waitForText(page.locator('main'), '把文件拖到这里');
    assert.equal(await page.getByRole('navigation', { name: '对话列表' }).getByRole('button').count(), 0);
    assert.equal(await page.getByLabel('工作空间').getByRole('option').count(), 1);
  });

  test('quitting leaves no engine behind', async () => {
    await ask('你好');
    await waitForText(turn('你好'), LAST_WORDS);
    const address = lawyer.engineAddress();
    // Any status will do. The request shows that the address reaches the engine now; otherwise,
    // the failure at the end would prove nothing.
    assert.ok((await fetch(address)).status);
    await lawyer.application.run(({ app }) => app.quit());
    assert.equal(await lawyer.application.exited, 0);
    await assert.rejects(fetch(address));
  });

  /** Returns the text of all messages that the model received with this question. */
  function modelInputFor(question: string): string {
    // Takes the first call whose last message starts with the question; other text, such as an
    // attached file, may follow it. So questions that are looked up here must not begin alike.
    const call = backend.models.received.find(({ body }) =>
      String(body.messages.at(-1)!.content).startsWith(question),
    );
    assert.ok(call);
    return call.body.messages.map(({ content }) => content).join('\n');
  }
});
