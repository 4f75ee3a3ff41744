// Tests what happens if the user is faster than the application. He clicks twice, holds a key down, or goes elsewhere
// before a slow response arrives. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Locator } from 'playwright-core';
import { ACCOUNTS } from '../dev/backend/accounts.ts';
import { deleteWorkspace, workspacesOf } from '../dev/backend/sync/workspaces.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

/**
 * Together with the next constant, this is a key of `lawyer.backend.faults`. Tests use the two to
 * hold back the backend's response to one service until a promise resolves.
 */
const REGISTER_SERVICE = 'POST /morvelin/api/bank/agents/conversation-workspaces/local/register';
/**
 * Only the end of the path is replaced, which gives
 * `…/conversation-workspaces/{workspace}/unlink-device`. The braces stay in the key as they are;
 * no id is filled in.
 */
const UNLINK_SERVICE = REGISTER_SERVICE.replace('local/register', '{workspace}/unlink-device');

// The tests share one page and build on each other, so they must run in this order and can't run
// alone. For example, 河川案 is created in the test about renamed folders, then shared and removed in
// the next one.
describe('an impatient user', () => {
  let lawyer: ClickedPage;
  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    lawyer.page.setDefaultTimeout(8000);
    await lawyer.openFolder('远山案', { '采购合同.txt': '货到付款', '证言.txt': '货已收到' });
  });
  after(() => lawyer.close());

  const notices = () => lawyer.page.getByRole('status');
  const waitForNotice = (text: string) => notices().getByText(text).waitFor();
  const confirm = (label: string) => notices().getByRole('button', { name: label }).click();
  const cases = () => lawyer.page.getByLabel('工作空间');
  /**
   * Waits until the condition is true for this case in the host. In the condition, `one` is the case and `active` is
   * the id of the open case.
   */
  const waitForCase = async (name: string, condition: string) => {
    // This text runs in the page. The name and the condition are pasted into it as they are, so
    // the name must not contain a single quote, and the condition must be a JavaScript expression
    // that uses only `one` and `active`.
    const expression = `(async ({ getBootstrapState, listWorkspaces }) => {
      const { activeWorkspaceId: active } = await getBootstrapState();
      return (await listWorkspaces()).some((one) => one.name === '${name}' && ${condition});
    })(hollarvineDesktop.localWorkspace)`;
    // The limit of 1200 pauses of 100 ms gives the host at least two minutes. After that, the
    // assertion fails and names the condition, which a plain timeout wouldn't do.
    for (let tries = 0; !(await lawyer.page.evaluate(expression)); tries += 1) {
      assert.ok(tries < 1200, `This never became true: ${condition}`);
      await pause(100);
    }
  };
  // The host and the page can disagree for a moment, so both are checked: first the id of the open
  // case in the host, then the selected option in the page. An option in a closed list doesn't
  // count as visible, hence `attached`.
  const waitForOpenCase = async (name: string) => {
    await waitForCase(name, 'one.id === active');
    await cases().getByRole('option', { name, selected: true }).waitFor({ state: 'attached' });
  };

  test('clicking a busy button again does nothing, unless another button was clicked in between', async () => {
    const { page } = lawyer;
    /** Clicks all these buttons at once, so that none of them has finished its work before the next click. */
    const clickInstantly = (...names: string[]) =>
      page.evaluate(`for (const name of ${JSON.stringify(names)})
        [...document.querySelectorAll('button')].find(({ textContent }) => textContent === name).click()`);
    await lawyer.button(/采购合同.txt/).click();
    await lawyer.button('导出副本').waitFor();
    // The late answer keeps 导出副本 busy long enough for all five clicks below to fall into its busy
    // time.
    await lawyer.answerLate({ 'local-workspace:export-document': 3000 });
    const busyButton = page.locator('[aria-busy=true]', { hasText: '导出副本' });
    // The wait starts before the clicks and is awaited after them, so that the busy state can't
    // come and go unnoticed.
    const untilBusy = busyButton.waitFor();
    await clickInstantly('导出副本', '导出副本', '附到对话', '导出副本', '导出副本');
    await untilBusy;
    await busyButton.waitFor({ state: 'detached' });
    const dialogs = await lawyer.application.run(({ desk }) => desk.dialogs.map(({ kind }) => kind));
    // The first 'open' was there before this test, from the setup. Of the four clicks on 导出副本, the
    // first opens a save dialog and the second is ignored. The click on 附到对话 comes in between, so
    // the next one counts again, and the last is ignored. That makes two 'save' entries.
    assert.deepEqual(dialogs, ['open', 'save', 'save']);

    await clickInstantly('删除', '删除');
    await lawyer.button('撤销').click();
    await lawyer.button(/^采购合同.txt/).waitFor();
  });

  test('a double click counts as one click', async () => {
    const dialogs = () => lawyer.application.run(({ desk }) => desk.dialogs.length);
    // The list of dialogs keeps growing through all tests, so only the difference counts. Inside
    // this test, `before` is a number and hides the imported hook.
    const before = await dialogs();
    await lawyer.button('导入').dblclick();
    // Each round asks the page for the version, so the loop goes on only after the application has
    // had a turn to handle the clicks.
    while ((await dialogs()) === before) await lawyer.page.evaluate('desktop.getVersion()');
    assert.equal(await dialogs(), before + 1);
  });

  test('if Enter is held down while the focus moves, it does nothing in the newly focused field', async () => {
    const { page } = lawyer;
    // The first `down` acts on the pressed element. Once the focus has reached the labelled field,
    // the further `down` calls count as repeats, because the key hasn't been released. The field
    // needs an `aria-label` of its own, since `ariaLabel` doesn't see the text of a label element.
    const holdEnter = async (pressed: Locator, label: string) => {
      await pressed.focus();
      await page.keyboard.down('Enter');
      await page.waitForFunction(`document.activeElement.ariaLabel === ${JSON.stringify(label)}`);
      for (let repeats = 0; repeats < 3; repeats += 1) await page.keyboard.down('Enter');
      await page.keyboard.up('Enter');
      return page.getByLabel(label, { exact: true }).inputValue();
    };
    // While the model is held, the answer stays unfinished, so 停止 is there to be pressed.
    lawyer.backend.models.hold();
    await lawyer.ask('怎样举证？');
    await lawyer.turn('怎样举证').getByText('关于“').waitFor();
    await page.getByLabel('问题').fill('还没写完');
    // If the repeated Enter reached the question box, this draft would be sent or get line breaks.
    assert.equal(await holdEnter(lawyer.button('停止'), '问题'), '还没写完');
    lawyer.backend.models.letGo();

    const testimony = lawyer.button(/证言.txt/);
    assert.equal(await holdEnter(testimony, '证言.txt'), '货已收到');
    // Here the focus doesn't move, so Enter must keep working. The first press and three repeats
    // make four line breaks, at the start of the text because the cursor is there.
    assert.equal(await holdEnter(page.getByLabel('证言.txt'), '证言.txt'), '\n\n\n\n货已收到');
    await lawyer.button('返回').click();
  });

  test('a conversation can’t be opened while it is being deleted, but it can if the deletion has failed', async () => {
    await lawyer.button('新对话').click();
    await lawyer.ask('谁来举证？');
    await lawyer.turn('谁来举证').getByText(LAST_WORDS).waitFor();
    const entry = await lawyer.chooseFor('谁来举证', '永久删除');
    // The fault makes the first deletion fail. The entry must then open as before, which the last
    // words of the answer prove.
    await lawyer.engineFault('answer-500');
    await confirm('永久删除');
    await waitForNotice('这次没有删干净');
    await entry.getByText('谁来举证').click();
    await lawyer.turn('谁来举证').getByText(LAST_WORDS).waitFor();

    // This delay is longer than the 8000 ms that the page waits for an element. The notice must
    // therefore appear while the deletion is still running, or the test fails.
    await lawyer.answerLate({ 'dsh.purgeSession': 20_000 });
    await lawyer.chooseFor('谁来举证', '永久删除');
    await confirm('永久删除');
    await entry.getByText('谁来举证').click();
    await waitForNotice('正在移除，打不开');
    await lawyer.answerLate();
  });

  test('a renamed folder can be opened again, and a slow folder doesn’t replace the case that was chosen since', async () => {
    const folder = await lawyer.openFolder('河川案', { '遗嘱.txt': '第一稿' });
    const editor = lawyer.page.getByRole('textbox', { name: '遗嘱.txt' });
    await lawyer.button('遗嘱.txt').click();
    await editor.fill('第二稿');
    // Nothing has waited for 第二稿 to be saved when the folder moves. The text must still end up in
    // the file at the new place, which is checked after the folder is opened again.
    renameSync(folder, `${folder}（改名）`);
    const chooseFolder = async (chosen: string) => {
      await lawyer.answerDialog({ canceled: false, filePaths: [chosen] });
      // Wait until the host has the chosen folder. Before that, a user couldn't open another case, because the file
      // dialog would still be open.
      const untilChosen = lawyer.application.run(
        ({ lateAnswers }) =>
          new Promise<void>((resolve) => {
            // `get` is taken off its object, so it must be called with `lateAnswers` as `this`. A
            // second call of `chooseFolder` wraps the first wrapper, which does no harm, because
            // resolving a promise again has no effect.
            const { get } = lateAnswers;
            lateAnswers.get = (channel) => {
              if (channel === 'local-workspace:create-workspace-at') resolve();
              return get.call(lateAnswers, channel);
            };
          }),
      );
      // The wrapper is requested before this click. Otherwise the host could ask for the channel
      // before anyone listens, and the wait would never end.
      await lawyer.button('选择另一个文件夹').click();
      await untilChosen;
    };
    await chooseFolder(`${folder}（改名）`);
    await lawyer.button('遗嘱.txt').click();
    await editor.waitFor();
    assert.equal(readFileSync(path.join(`${folder}（改名）`, '遗嘱.txt'), 'utf8'), '第二稿');

    // The folder arrives after 2000 and the pause below takes 4000, so its late answer is in
    // before the open case is checked.
    await lawyer.answerLate({ 'local-workspace:create-workspace-at': 2000 });
    await chooseFolder(path.join(lawyer.folder, '远山案'));
    await cases().selectOption('默认工作空间');
    // A faulty page would open the slow folder during this pause. On a very slow machine, the test may miss the fault.
    await pause(4000);
    await waitForOpenCase('默认工作空间');
    await lawyer.answerLate();
    // This also leaves 河川案 open for the next test, which shares whichever case is open.
    await cases().selectOption('河川案');
    await lawyer.button('遗嘱.txt').waitFor();
  });

  test('sharing doesn’t start again after the user has ended it, and the slow removal of a case doesn’t close the next one', async () => {
    const share = async () => {
      await lawyer.chooseForCase('与云端同步');
      await confirm('同步');
      await lawyer.page.locator('.row input:checked').waitFor({ state: 'attached' });
    };
    await share();
    await waitForCase('河川案', 'one.conversation_workspace_id');
    // For a shared case, the same menu entry ends the sharing, and no confirmation is needed.
    await lawyer.chooseForCase('与云端同步');
    await waitForNotice('不再同步');
    // The case was deleted on the web, so sharing it again takes two attempts. The user ends the sharing during the
    // first attempt.
    const state = lawyer.backend.stateOf(ACCOUNTS[0]);
    for (const workspace of Object.values(workspacesOf(state))) deleteWorkspace(state, workspace);
    // The first attempt to register can't finish until this promise resolves. So the user's second
    // choice is sure to fall into it, however fast the machine is.
    const registered = Promise.withResolvers<void>();
    lawyer.backend.faults.set(REGISTER_SERVICE, { answerAfter: registered.promise });
    await share();
    await lawyer.chooseForCase('与云端同步');
    await waitForNotice('不再同步');
    registered.resolve();
    await waitForCase('河川案', '!one.conversation_workspace_id');
    // The second attempt would start only after the first has been answered. This pause gives it
    // time to show up, because the checks that follow would otherwise pass too early: `count`
    // doesn't wait.
    await pause(2000);
    await waitForCase('河川案', '!one.shared');
    assert.equal(await notices().getByText('现在与云端同步').count(), 0);

    await share();
    await waitForNotice('现在与云端同步');
    await waitForCase('河川案', 'one.conversation_workspace_id');
    // The removal of 河川案 hangs until this promise resolves. By then 远山案 is open and shows its
    // file, and it must still be open after 河川案 has left the list.
    const unlinked = Promise.withResolvers<void>();
    lawyer.backend.faults.set(UNLINK_SERVICE, { answerAfter: unlinked.promise });
    await lawyer.chooseForCase('移出列表');
    await confirm('移出');
    await cases().selectOption('远山案');
    await lawyer.button('证言.txt').waitFor();
    unlinked.resolve();
    await cases().getByRole('option', { name: '河川案' }).waitFor({ state: 'detached' });
    await waitForOpenCase('远山案');
  });

  test('a file is attached to the right question, even if the user opens another conversation or case meanwhile', async () => {
    const attached = lawyer.button('不附上 证言.txt');
    await lawyer.ask('几天内付款');
    await lawyer.turn('几天内付款').getByText(LAST_WORDS).waitFor();
    const entry = lawyer.button('几天内付款');
    const goToOtherCase = async () => {
      await cases().selectOption('默认工作空间');
      await entry.waitFor({ state: 'detached' });
    };
    // Each pair holds a way to leave the conversation and the way back. The first pair stays in
    // the case and the second changes to another one.
    for (const [goAway, comeBack] of [
      [() => lawyer.button('新对话').click(), () => lawyer.button('返回').click()],
      [goToOtherCase, () => cases().selectOption('远山案')],
    ] as const) {
      await entry.click();
      await lawyer.button(/证言/).click();
      const editor = lawyer.page.getByRole('textbox', { name: '证言.txt' });
      // The typed character leaves the text unsaved, so the file can't be attached before the save
      // below has been answered. The user leaves during that time.
      await editor.pressSequentially('又');
      await lawyer.answerLate({ 'local-workspace:update-document-by-id': 1500 });
      await lawyer.button('附到对话').click();
      await goAway();
      await lawyer.answerLate();
      // During this pause, the page saves the text and attaches the file.
      await pause(2000);
      await comeBack();
      await entry.click();
      // The click proves that the file is attached to this conversation, and it also removes the
      // file, so that the next round starts without it.
      await attached.click();
    }
  });

  // The wait for the last words ensures that the backend has received the question. A regenerated
  // question is sent more than once, so the last turn and the last matching message count. The
  // text must fill a whole line of the message. It becomes part of a regular expression, so it
  // must not contain special characters.
  const assertSentWith = async (question: string, text: string) => {
    await lawyer.turn(question).last().getByText(LAST_WORDS).waitFor();
    const sentQuestions = lawyer.backend.models.received.map(({ body }) =>
      String(body.messages.at(-1)!.content),
    );
    assert.match(
      sentQuestions.findLast((content) => content.startsWith(question))!,
      new RegExp(`\n${text}\n`),
    );
  };

  test('a question is sent with a file that is still being attached, and both return to the question box if it is stopped', async () => {
    const drop = (name: string) =>
      lawyer.drop(lawyer.page.getByLabel('对话', { exact: true }), { [name]: '三月开庭' });
    await lawyer.answerLate({ 'local-workspace:import-session-attachment': 1000 });
    await lawyer.button('新对话').click();
    await drop('传票.txt');
    // This opens the same question box again: all new conversations of a case share one box.
    await lawyer.button('新对话').click();
    await lawyer.ask('何时开庭');
    // This is typed while the first question still waits for its file. Sending that question must
    // not clear the new text, and the file must leave the box along with the question.
    await lawyer.page.getByLabel('问题').fill('下一个问题');
    await assertSentWith('何时开庭', '三月开庭');
    await lawyer.holds('下一个问题');
    assert.equal(await lawyer.button(/^不附上/).count(), 0);

    await drop('通知.txt');
    await lawyer.ask('在哪里开庭');
    // The import is still slow, so the question is stopped while 通知.txt is being attached.
    await lawyer.button('停止').click();
    await lawyer.holds('在哪里开庭');
    await lawyer.button('不附上 通知.txt').waitFor();
    await lawyer.answerLate();

    // The user sends the question before he can have read that the picture was refused.
    await lawyer.page.getByLabel('问题').fill('照片上是谁');
    await drop('照片.png');
    await lawyer.button('发送').click();
    await lawyer.page.getByRole('alert').getByText('图片不能附在问题上').waitFor();
    await lawyer.holds('照片上是谁');
  });

  test('an attached text is sent with the user’s corrections, but not if another program has changed it', async () => {
    const send = () => lawyer.button('发送').click();
    // The correction is only typed, not saved. Whatever the caller does next meets an editor with
    // unsaved text.
    const correctTestimony = async (text: string) => {
      await lawyer.button(/^证言/).click();
      await lawyer.page.getByRole('textbox', { name: '证言.txt' }).fill(text);
    };
    await lawyer.button('新对话').click();
    await lawyer.attach('证言');
    await lawyer.page.getByLabel('问题').fill('货到了吗');
    await correctTestimony('货未收到');
    await lawyer.answerLate({ 'local-workspace:update-document-by-id': 500 });
    await send();
    // The save is answered 500 late, so a question that didn't wait for it would carry the old
    // text 货已收到.
    await assertSentWith('货到了吗', '货未收到');
    await lawyer.answerLate();
    await lawyer.button('返回').click();

    await lawyer.attach('证言');
    await lawyer.page.getByLabel('问题').fill('谁签收的');
    await lawyer.button('新对话').click();
    // A file that was missing for a moment gets a new id.
    const testimony = path.join(lawyer.folder, '远山案', '证言.txt');
    renameSync(testimony, `${testimony}.away`);
    // The page must have noticed that the file is gone before it comes back. If both renames
    // happened at once, the file might keep its id and the test would prove nothing.
    await lawyer.button(/^证言/).waitFor({ state: 'detached' });
    renameSync(`${testimony}.away`, testimony);
    await correctTestimony('王五签收');
    // The page saves this text while it closes, so it never gets the response.
    await lawyer.page.reload();
    await lawyer.button(/王五签收/).waitFor();
    await lawyer.restart();
    await lawyer.button('货到了吗').click();
    // The draft and its attachment must survive the reload and the restart. The attachment was
    // made under the old id, yet the question must go out with the text saved under the new one.
    await lawyer.holds('谁签收的');
    await send();
    await assertSentWith('谁签收的', '王五签收');

    const writeElsewhere = async (text: string) => {
      writeFileSync(testimony, text);
      await lawyer.button(new RegExp(text)).waitFor();
    };
    await writeElsewhere('赵六签收');
    await lawyer.attach('证言');
    // Another program brings back the text that the user has saved before, as a synchronised drive may do.
    await writeElsewhere('王五签收');
    await lawyer.ask('何时签收');
    // The attached version was 赵六签收. That 王五签收 is the user's own earlier text doesn't matter: he
    // hasn't attached it this time, so the question is refused.
    await lawyer.page.getByText('文件内容已发生变化').waitFor();
    await lawyer.holds('何时签收');
    // The user now sees the changed text and corrects it. His correction is still being saved when the agent is ready.
    await lawyer.answerLate({
      'dsh.bootstrapGatewaySession': 2000,
      'local-workspace:update-document-by-id': 3000,
    });
    // The save takes longer than the start of the session. A question sent as soon as the agent is
    // ready would carry 王五签收 instead of the correction.
    await send();
    await correctTestimony('赵六三月签收');
    await lawyer.button('返回').click();
    await assertSentWith('何时签收', '赵六三月签收');

    // If another program overwrites the file while the user writes, his text is saved in a copy. The copy is attached.
    await correctTestimony('钱七拒收');
    writeFileSync(testimony, '别人的证言');
    await lawyer.button('附到对话').click();
    await lawyer.page.locator('.composer').getByText('证言 2.txt').waitFor();
    await lawyer.ask('谁拒收');
    await assertSentWith('谁拒收', '钱七拒收');
    await lawyer.button('返回').click();
  });

  test('a file that another program has changed is sent only if the user confirms it', async () => {
    const file = path.join(lawyer.folder, '远山案', '采购合同.txt');
    // The same notice can be on the page more than once, and a locator that matches several
    // elements would throw, hence `last`.
    const changeNotice = lawyer.page.getByText('《采购合同.txt》：文件内容已发生变化').last();
    await lawyer.button('新对话').click();
    await lawyer.button(/^采购合同/).click();
    await lawyer.page.getByRole('textbox', { name: '采购合同.txt' }).waitFor();
    // The scan that finds changed files is slow, so the page attaches the file before it knows of the change.
    await lawyer.answerLate({ 'local-workspace:scan': 1000 });
    writeFileSync(file, '款到发货');
    await lawyer.button('附到对话').click();
    await lawyer.answerLate();
    await lawyer.button('返回').click();
    await lawyer.attach('^证言');
    await lawyer.ask('先付款吗');
    await changeNotice.waitFor();
    await lawyer.holds('先付款吗');
    // Attaching the file again is the user's consent to its new text, so the question now goes
    // out.
    await lawyer.attach('^采购合同');
    // The held answer is stopped to bring up 重新生成. The file changes again afterwards, so
    // regenerating needs a consent of its own.
    lawyer.backend.models.hold();
    await lawyer.button('发送').click();
    await lawyer.turn('先付款吗').getByText('关于“').waitFor();
    await lawyer.button('停止').click();
    await lawyer.button('重新生成').waitFor();
    lawyer.backend.models.letGo();
    writeFileSync(file, '先付一半');
    await lawyer.button('重新生成').click();
    await changeNotice.waitFor();
    await lawyer.button('仍要重新生成').click();
    await assertSentWith('先付款吗', '先付一半');
  });

  test('regenerating an answer uses the current files, and is refused if all of them are gone', async () => {
    const fileOf = (name: string) => path.join(lawyer.folder, '远山案', `${name}陈述.txt`);
    // The anchor excludes 仍要重新生成, the button that confirms.
    const regenerateButton = lawyer.button(/^重新生成/);
    const askAndStop = async (question: string, ...attached: string[]) => {
      await lawyer.button('新对话').click();
      for (const name of attached) await lawyer.attach(`^${name}陈述`);
      lawyer.backend.models.hold();
      await lawyer.ask(question);
      await lawyer.turn(question).getByText('关于“').waitFor();
      await lawyer.button('停止').click();
      await regenerateButton.waitFor();
      // The model is released only after the answer has been stopped. Released earlier, it could
      // finish the answer, and there would be nothing to regenerate.
      lawyer.backend.models.letGo();
    };
    const names = ['甲', '乙', '丙', '丁'];
    for (const name of names) writeFileSync(fileOf(name), '三月到货');
    await askAndStop('何时到货', ...names);
    for (const name of names) writeFileSync(fileOf(name), '四月到货');
    rmSync(fileOf('丁'));
    await lawyer.answerLate({ 'dsh.prompt': 1500 });
    await regenerateButton.click();
    // The user opens another conversation before the notice appears.
    await lawyer.button('新对话').click();
    // All four files differ from what was sent. The notice names three and counts the rest, so the
    // deleted 丁陈述.txt is the one in 另外 1 份.
    await waitForNotice('《甲陈述.txt》《乙陈述.txt》《丙陈述.txt》和另外 1 份：文件内容已发生变化');
    await lawyer.answerLate({ 'local-workspace:read-file-bytes-by-id': 3000, 'dsh.createSession': 3000 });
    await confirm('仍要重新生成');
    await lawyer.button('何时到货').click();
    await lawyer.turn('何时到货').first().waitFor();
    // `count` looks only once, so the wait for the turn comes first. Without it, the count could
    // be 0 just because the conversation isn't shown yet.
    assert.equal(await regenerateButton.count(), 0, 'the question could be sent twice');
    await lawyer.turn('何时到货').nth(1).waitFor();
    // During this pause, the host reads the attached files. If a file changes after that, the user must be asked again.
    await pause(1000);
    writeFileSync(fileOf('甲'), '五月到货');
    await lawyer.answerLate();
    // Only 甲陈述.txt is named now, because the user has already accepted the other changes.
    await waitForNotice('《甲陈述.txt》：文件内容已发生变化');
    await confirm('仍要重新生成');
    await waitForNotice('没有附上《丁陈述.txt》：已不在原处');
    await assertSentWith('何时到货', '五月到货');
    // The two turns are the stopped one and the regenerated one. The second confirmation must not
    // add a third.
    assert.deepEqual([await lawyer.turn('何时到货').count(), await regenerateButton.count()], [2, 0]);

    await askAndStop('谁收的货', '乙');
    rmSync(fileOf('乙'));
    await regenerateButton.click();
    await confirm('仍要重新生成');
    await waitForNotice('都已不在原处');
    await regenerateButton.waitFor();
    // With its only file gone, the question isn't sent again, so the stopped turn stays alone and
    // its button returns.
    assert.equal(await lawyer.turn('谁收的货').count(), 1);
  });

  test('a question without files doesn’t wait until a file is saved', async () => {
    await lawyer.button(/^采购合同/).click();
    await lawyer.page.getByRole('textbox', { name: '采购合同.txt' }).fill('先付三成');
    await lawyer.answerLate({ 'local-workspace:update-document-by-id': 6000 });
    const savingButton = lawyer.page.locator('[aria-busy=true]', { hasText: '保存' });
    await Promise.all([savingButton.waitFor(), lawyer.button('保存').click()]);
    await lawyer.ask('定金是多少');
    await lawyer.turn('定金是多少').getByText(LAST_WORDS).waitFor();
    // The answer is complete while the save is still running. If the question had waited for the
    // save, the button would no longer be busy here.
    assert.equal(await savingButton.count(), 1);
    await lawyer.answerLate();
    await lawyer.button('返回').click();
  });

  test('an attached file that was missing for a moment is sent with the text that was typed meanwhile, and the user is told which files have changed', async () => {
    const contract = path.join(lawyer.folder, '远山案', '采购合同.txt');
    const editor = lawyer.page.getByRole('textbox', { name: '采购合同.txt' });
    const send = lawyer.button('发送');
    // This asks the host, not the page. The comparison ends in `true` for 'back' and in `false`
    // for 'away'.
    const untilContractIs = (where: 'away' | 'back') =>
      lawyer.page.waitForFunction(`(async ({ getBootstrapState, listFiles }) => {
        const { activeWorkspaceId: workspaceId } = await getBootstrapState();
        const files = await listFiles({ workspaceId, area: 'my_file' });
        return files.some(({ name }) => name === '采购合同.txt') === ${where === 'back'};
      })(hollarvineDesktop.localWorkspace)`);
    await lawyer.button('新对话').click();
    await lawyer.button(/^采购合同/).click();
    await lawyer.button('附到对话').click();
    await lawyer.button('不附上 采购合同.txt').waitFor();
    renameSync(contract, `${contract}.away`);
    await untilContractIs('away');
    await editor.fill('先付四成');
    await lawyer.page.getByLabel('问题').fill('定金付几成');
    await waitForNotice('文件已不在原处');
    renameSync(`${contract}.away`, contract);
    await untilContractIs('back');
    // The page learns a little later than the host that the file is back.
    await pause(1000);
    // A click can still be refused while the page believes that the file is missing, so it is
    // repeated until the question appears. The count is checked before each click, so that the
    // question isn't sent twice.
    for (const asked = lawyer.turn('定金付几成'); (await asked.count()) === 0; await pause(100))
      await send.click();
    await assertSentWith('定金付几成', '先付四成');

    await lawyer.button('返回').click();
    for (const name of ['证言', '甲陈述']) await lawyer.attach(`^${name}.txt`);
    await lawyer.button(/^采购合同/).click();
    await lawyer.button('附到对话').click();
    await lawyer.page.getByLabel('问题').fill('余款何时付');
    await lawyer.answerLate({ 'local-workspace:scan': 2000 });
    writeFileSync(contract, '先付五成');
    writeFileSync(path.join(path.dirname(contract), '证言.txt'), '货未收到');
    await send.click();
    const refusal = lawyer.page.getByRole('alert');
    await refusal.getByText('文件内容已发生变化').waitFor();
    // The editor must show the other program's text before the user adds to it. Otherwise his
    // addition would be based on the old text.
    await lawyer.page.waitForFunction(`document.querySelector('.document textarea').value === '先付五成'`);
    // Another program brings back the attached text, so the user's addition is saved in a copy. The file lacks the
    // addition, so it can't be sent with the question.
    await editor.fill('先付五成，余款十天内付');
    writeFileSync(contract, '先付四成');
    await lawyer.page.getByLabel('问题').fill('余款几天内付');
    await send.click();
    await refusal.getByText('《采购合同.txt》').waitFor();
    for (const name of ['甲陈述', '采购合同']) await lawyer.button(`不附上 ${name}.txt`).click();
    // 甲陈述.txt never changed. With 采购合同.txt removed too, the notice must start with the one changed
    // file that is left, and it disappears once that file is removed as well.
    await refusal.getByText(/^《证言.txt》：文件内容已发生变化/).waitFor();
    await lawyer.button('不附上 证言.txt').click();
    await refusal.waitFor({ state: 'detached' });
    await lawyer.answerLate();

    await lawyer.button('附到对话').click();
    const folder = path.dirname(contract);
    // Now the whole folder is gone, not just one file, and the refusal must say so. The folder is
    // moved back afterwards.
    renameSync(folder, `${folder}.away`);
    await send.click();
    await refusal.getByText('文件夹可能已改名').waitFor();
    renameSync(`${folder}.away`, folder);
    await lawyer.button('返回').click();
  });
});
