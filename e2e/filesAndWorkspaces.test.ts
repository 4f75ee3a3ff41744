// Tests how the user manages files and workspaces, and what happens if they are changed, moved or deleted outside the
// application. Needs `npm run build` first.
import assert from 'node:assert/strict';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { Locator } from 'playwright-core';
import { pdf } from '../host/common/testDocuments.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

// The tests share one application and build on each other, so they can't be reordered or run
// singly without care. For example, the question 怎么交付的, asked in the test of dropped files, later
// proves that conversations have survived a restart, a move to another folder and a refused
// removal. `folder` is where the first case lies on the disk at the moment. It gets a new value
// when that case moves to a copy.
describe('files and workspaces', () => {
  let lawyer: ClickedPage;
  let folder: string;
  const button = (name: string | RegExp) => lawyer.button(name);
  const files = () => lawyer.page.getByRole('complementary', { name: '文件' });
  // A string matches part of a button's name. So '起诉状' also finds the entry of 起诉状.txt, and text
  // that the entry shows beside the file name does no harm.
  const listedFile = (name: string) => files().getByRole('button', { name });
  const waitForText = (place: Locator, text: string) => place.getByText(text).waitFor();
  const waitForNotice = (text: string) => waitForText(lawyer.page.getByRole('status'), text);

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    folder = await lawyer.openFolder('远山案', { '起诉状.txt': '第一稿', '证言.txt': '货已收到' });
  });
  after(() => lawyer.close());

  test('a new text file can be renamed, deleted, restored, and deleted permanently', async () => {
    await button('新建文本').click();
    // `keyboard.type` sends keys to whatever has the focus, so the new text box must have it
    // first.
    await files().locator('textarea:focus').waitFor();
    await lawyer.page.keyboard.type('七日内付款');
    await files().getByRole('button', { name: '更多' }).click();
    await files().getByLabel('名称').fill('催款函');
    await lawyer.page.keyboard.press('Enter');
    await files().getByRole('heading', { name: '催款函.txt' }).waitFor();
    // The test never saves explicitly. The typed text must be in the renamed file by the time the
    // heading shows the new name, and the extension .txt is there although only 催款函 was entered.
    assert.equal(readFileSync(path.join(folder, '催款函.txt'), 'utf8'), '七日内付款');

    await button(/^删除$/).click();
    await button('最近删除').click();
    const deleted = files().getByRole('listitem').filter({ hasText: '催款函.txt' });
    await waitForText(deleted, '远山案');
    // Read before the restore, because the notice must name the same time as the list did.
    const deletedAt = await deleted.getByRole('time').innerText();
    await button('恢复').click();
    await waitForNotice(`已恢复《催款函.txt》在 ${deletedAt} 之前的内容`);
    assert.equal(readFileSync(path.join(folder, '催款函.txt'), 'utf8'), '七日内付款');

    // '最近' is also a part of '最近删除', so the first match is taken.
    await button('最近').first().click();
    await listedFile('催款函.txt').click();
    await button(/^删除$/).click();
    await button('最近删除').click();
    await button('清除').first().click();
    // The first click only asks for confirmation. The confirming button has the same name, so it
    // is looked up within the status area.
    await lawyer.page.getByRole('status').getByRole('button', { name: '清除' }).click();
    await waitForText(files(), '删除的文件最多在这里留 7 天');
  });

  test('a restored file gets a new name if the old name is taken, and the page says if there is no copy to restore', async () => {
    // Puts an empty receipt into the folder and deletes it through the page. Waiting for the
    // notice matters: the callers write a new 收据.txt straight afterwards, and a deletion that was
    // still running could hit that one.
    const deleteReceipt = async () => {
      writeFileSync(path.join(folder, '收据.txt'), '');
      await button('最近').first().click();
      await listedFile('收据.txt').click();
      await button(/^删除$/).click();
      await waitForNotice('已删除《收据.txt》');
    };
    await deleteReceipt();
    writeFileSync(path.join(folder, '收据.txt'), '');
    await button('撤销').click();
    await waitForNotice('已有新的《收据.txt》，恢复的文件存成了《收据(恢复).txt》');

    await deleteReceipt();
    // Now both 收据.txt and 收据(恢复).txt exist, so the next restored file has to become 收据(恢复2).txt.
    writeFileSync(path.join(folder, '收据.txt'), '');
    await button('最近删除').click();
    await button(/^恢复$/).click();
    await waitForNotice('之前的内容，存成了《收据(恢复2).txt》');

    await deleteReceipt();
    await button('最近删除').click();
    await button(/^恢复$/).waitFor();
    // With a maximum age of 0, the cleanup takes even the copy that was made a moment ago. The
    // list still shows the entry, so the click asks for a copy that is gone.
    await lawyer.page.evaluate(`(async ({ localWorkspace }) => {
      const { activeWorkspaceId: workspaceId } = await localWorkspace.getBootstrapState();
      await localWorkspace.cleanupDocumentBackups({ workspaceId, maxAgeMs: 0 });
      // Clicks at once, because the button disappears as soon as the page has noticed the change in the folder.
      [...document.querySelectorAll('button')].find(({ textContent }) => textContent === '恢复').click();
    })(hollarvineDesktop)`);
    await waitForNotice('这份文件的副本已不在了，无法恢复');
    // The test of dropped files compares the whole content of the folder, so nothing may be left
    // over here.
    for (const name of ['收据(恢复).txt', '收据(恢复2).txt']) rmSync(path.join(folder, name));
  });

  test('unsaved text is saved after a restart, without overwriting changes by others', async () => {
    await button('最近').first().click();
    await listedFile('起诉状.txt').click();
    const editor = () => files().getByRole('textbox', { name: '起诉状.txt' });
    await editor().fill('第二稿');
    await new Promise((resolve) => setTimeout(resolve, 1500));
    // From here on there are two versions: this one on the disk and 第二稿 in the editor. Neither may
    // be lost, so after the restart the user's text has to end up in a file of its own, 起诉状 2.txt.
    writeFileSync(path.join(folder, '起诉状.txt'), '助理改过的第一稿');
    // Delays this response, so that the page can't save the text as a second file before the application ends.
    await lawyer.answerLate({ 'local-workspace:read-file-bytes-by-id': 60_000 });
    await lawyer.restart();

    await files().getByText('《起诉状.txt》已在别处改动，您写的文字存成了《起诉状 2.txt》').waitFor();
    assert.equal(readFileSync(path.join(folder, '起诉状.txt'), 'utf8'), '助理改过的第一稿');
    assert.equal(readFileSync(path.join(folder, '起诉状 2.txt'), 'utf8'), '第二稿');
    rmSync(path.join(folder, '起诉状 2.txt'));
    await button('返回').click();
    await listedFile('起诉状.txt').waitFor();
  });

  test('the page shows what other programs change in the case files', async () => {
    const subfolder = path.join(folder, '卷一');
    // What a text box holds is its `value`, which isn't part of the page's text, so `getByText`
    // wouldn't follow it. The expected text is pasted between single quotes and mustn't contain
    // one.
    const waitForEditorText = (text: string) =>
      lawyer.page.waitForFunction(`document.querySelector('.document textarea')?.value === '${text}'`);
    mkdirSync(subfolder);
    await listedFile('证言.txt').click();
    await waitForEditorText('货已收到');
    // Writes UTF-16 with a byte order mark. The page must decode and show it, but not let the user
    // edit it.
    writeFileSync(path.join(folder, '证言.txt'), Buffer.from('\ufeff货未收到', 'utf16le'));
    await waitForEditorText('货未收到');
    await waitForText(files(), '不是 UTF-8 编码，在这里改不了');
    // Saves the file as UTF-8, as the page has advised.
    writeFileSync(path.join(folder, '证言.txt'), '货未收到');
    await files().getByText('不是 UTF-8 编码').waitFor({ state: 'detached' });
    writeFileSync(path.join(folder, '证言.txt'), '货已收到');
    await waitForEditorText('货已收到');
    await files().locator('textarea').fill('货已收到，未验收');
    // The file moves away while the editor holds unsaved text. Closing the editor must neither
    // drop this text nor follow the file: the old path is free again, so a new 证言.txt appears
    // there.
    renameSync(path.join(folder, '证言.txt'), path.join(subfolder, '证言.txt'));
    await lawyer.page.keyboard.press('Escape');
    await waitForNotice('《证言.txt》已不在原处，您写的文字存成了《证言.txt》');
    assert.equal(readFileSync(path.join(folder, '证言.txt'), 'utf8'), '货已收到，未验收');

    writeFileSync(path.join(subfolder, '补充协议.txt'), '每日万分之七');
    // Stands for the user's return to the window, after which the file in the subfolder must be
    // listed.
    await lawyer.page.evaluate("dispatchEvent(new Event('focus'))");
    await listedFile('补充协议.txt').click();
    await button(/^删除$/).click();
    await waitForNotice('已删除《补充协议.txt》');
    // Undo would have to put the file back into this folder, so it fails and names the folder.
    // This also removes the moved 证言.txt, which later checks of the folder don't expect.
    rmSync(subfolder, { recursive: true });
    await button('撤销').click();
    await waitForNotice(`找不到 ${subfolder}`);
  });

  test('dropped files are imported even if others are refused, and files that weren’t sent are named under the question', async () => {
    // The byte c0 can't occur in UTF-8, so this file can't be sent as text.
    writeFileSync(path.join(folder, '来函.txt'), Buffer.from('c0b4baaf', 'hex'));
    await lawyer.page.evaluate("dispatchEvent(new Event('focus'))");
    await lawyer.attach('来函');
    await lawyer.ask('怎么交付的？');
    const encodingAdvice = '《来函.txt》：不是 UTF-8 编码，请在记事本里另存';
    await waitForText(lawyer.page.locator('.composer'), encodingAdvice);
    // One drop covers several outcomes: the recording is refused, the picture becomes an
    // attachment of the conversation but can't go with a question, and the other three go with it.
    // The dropped 来函.txt has the same name as the unreadable one in the case folder, so the two
    // must be told apart below.
    await lawyer.drop(lawyer.page.getByLabel('对话', { exact: true }), {
      '录音.mp3': '',
      '说明.txt': '当面交付',
      '来函.txt': '补发的来函',
      '照片.png': '',
      '现场.zip': '',
    });
    await waitForNotice('《录音.mp3》：不支持这种格式的文件；《照片.png》：图片不能附在问题上');
    await lawyer.ask('怎么交付的？');
    await waitForNotice(encodingAdvice);
    // The file is gone before the restart. So the reason shown under the question afterwards must
    // come from what was recorded with the question, not from a new look at the file.
    rmSync(path.join(folder, '来函.txt'));
    await waitForText(lawyer.turn('怎么交付的'), LAST_WORDS);
    await lawyer.restart();
    await button('怎么交付的').click();
    for (const reason of ['《来函.txt》：不是 UTF-8 编码', '《现场.zip》：该文件类型暂不支持发送'])
      await waitForText(lawyer.turn('怎么交付的'), `未发送${reason}`);
    await lawyer
      .turn('怎么交付的')
      .getByText('《说明.txt》 《来函.txt（对话附件）》', { exact: true })
      .waitFor();
    assert.equal(await lawyer.turn('怎么交付的').getByText('本轮未打开文件核对').count(), 0);

    await button('附件').click();
    const attachment = (name: string) => files().getByRole('listitem').filter({ hasText: name });
    await attachment('说明.txt').getByText('存入工作空间').click();
    await waitForNotice('《说明.txt》已存入工作空间');
    // 照片.png is in this list too, although it couldn't be attached to the question. 录音.mp3 isn't,
    // because it was never imported.
    for (const name of ['来函.txt', '照片.png', '现场.zip']) {
      await attachment(name).getByText('移除').click();
      await lawyer.page.getByRole('status').getByRole('button', { name: '移除' }).click();
      await attachment(name).waitFor({ state: 'detached' });
    }
    await waitForText(files(), '拖进对话的文件只属于那个对话');
    // Both sides are sorted, since the order of names on the disk needn't be the order written
    // here. Only 说明.txt was added, by the click on 存入工作空间.
    assert.deepEqual(readdirSync(folder).sort(), ['证言.txt', '说明.txt', '起诉状.txt'].sort());
  });

  test('if the folder of the last workspace is missing at the start, the user is told', async () => {
    const elsewhere = `${folder} elsewhere`;
    // The folder moves before the restart, so the application can't open its last workspace and
    // has to fall back to the default one. Once the folder is back, choosing the workspace is
    // enough to open it again.
    renameSync(folder, elsewhere);
    await lawyer.restart();
    await waitForNotice(`找不到“远山案”的文件夹，先打开了“默认工作空间”。它原来在 ${folder}`);
    renameSync(elsewhere, folder);
    await lawyer.page.getByLabel('工作空间').selectOption({ label: '远山案' });
    await listedFile('证言.txt').waitFor();
  });

  test('a workspace whose folder is missing can continue in a copy or in a new folder, with its conversations', async () => {
    const closedCase = await lawyer.openFolder('旧案', { '判决书.txt': '驳回' });
    rmSync(closedCase, { recursive: true });
    // The copy has another parent folder and another name, so the page can't recognise the case by
    // its path. Later tests go on with this copy, which is why `folder` is set to it.
    const otherDisk = path.join(lawyer.folder, '另一个磁盘', `${path.basename(folder)}-备份`);
    cpSync(folder, otherDisk, { recursive: true });
    rmSync(folder, { recursive: true });
    folder = otherDisk;
    await lawyer.restart();
    await lawyer.page.getByText('2 个工作空间找不到文件夹').click();
    const lostWorkspace = (name: string) =>
      lawyer.page.getByRole('listitem').filter({ hasText: `“${name}”原来在` });
    await lostWorkspace('旧案').getByText(closedCase).waitFor();

    // The answer has to be prepared before the click that opens the dialog.
    await lawyer.answerDialog({ canceled: false, filePaths: [folder] });
    await button('选择另一个文件夹').click();
    await waitForNotice('对话都还在，例如“怎么交付的');
    await button('是，接着用').click();
    await button('怎么交付的').click();
    await waitForText(lawyer.turn('怎么交付的'), LAST_WORDS);
    await listedFile('证言.txt').waitFor();
    const choice = lawyer.page.getByLabel('工作空间');
    // The workspace that was just created for this folder is removed, because the old workspace uses the folder now.
    await lawyer.page.waitForFunction(
      'document.querySelectorAll("[aria-label=工作空间] option").length === 3',
    );

    await lostWorkspace('旧案').getByRole('button').click();
    await lawyer.page.getByRole('status').getByRole('button', { name: '继续' }).click();
    await waitForText(files(), '把文件拖到这里');
    // `readdirSync` throws if the folder doesn't exist. So an empty list shows that the folder was
    // made again at its old place, without the lost 判决书.txt.
    assert.deepEqual(readdirSync(closedCase), []);
    await lostWorkspace('旧案').waitFor({ state: 'detached' });
    await choice.selectOption({ label: '远山案' });
  });

  test('files that no longer fit into the file list are found in the folder view', async () => {
    // Three years with 400 receipts each make 1200 files. With the three files already in the
    // folder and the one with the long name below, that gives the 1204 of the message.
    for (const year of ['2023', '2024', '2025']) {
      mkdirSync(path.join(folder, '证据', year), { recursive: true });
      for (let number = 1; number <= 400; number += 1)
        writeFileSync(path.join(folder, '证据', year, `收据${number}.txt`), year);
    }
    for (const [name, year] of [
      ['收据400.txt', 2023],
      ['收据399.txt', 2093],
    ] as const) {
      // Months count from 0, so 4 is May and the list must show 5月12日. One date lies in the past
      // and one far in the future, and both must appear with their year.
      const changed = new Date(year, 4, 12);
      utimesSync(path.join(folder, '证据/2023', name), changed, changed);
    }
    writeFileSync(path.join(folder, '远山公司与李四公司二〇二三年度买卖合同修改稿第五版.txt'), '');
    await button('最近').first().click();
    await waitForText(files(), '共 1204 份，这里只列出和查找 500 份');
    // No file has this name. The message must admit that only the 500 listed files were searched,
    // or the user would take the file for missing.
    await lawyer.page.getByLabel('查找文件').fill('授权委托书');
    await waitForText(files(), '在列出的 500 份的名称和开头里没有找到');
    await button(/^文件夹$/).click();
    await files().getByText('证据', { exact: true }).click();
    await files().getByText('2023', { exact: true }).click();
    await waitForText(listedFile('收据400.txt'), '2023年5月12日');
    await waitForText(listedFile('收据399.txt'), '2093年5月12日');
    // An element whose content is wider than its box has a larger `scrollWidth` than
    // `clientWidth`. A single such entry makes this true.
    const isCut = `[...document.querySelectorAll('.tree button')].some((one) => one.scrollWidth > one.clientWidth)`;
    assert.equal(
      await lawyer.page.evaluate(isCut),
      false,
      'long file names aren’t cut off, because versions often differ only at the end',
    );
  });

  test('the confirmation for removing a workspace stays visible when a subfolder that is open in the file list is deleted', async () => {
    const question = lawyer.page.getByRole('status').getByText('移出“远山案”？');
    await lawyer.page.locator('.sidebar').getByRole('button', { name: '更多' }).first().click();
    await button('移出列表').click();
    await question.waitFor();
    rmSync(path.join(folder, '证据'), { recursive: true });
    // The subfolder must have vanished from the list first. `isVisible` doesn't wait, so any
    // earlier it would look at the page before the update that could remove the question.
    await files().getByText('证据', { exact: true }).waitFor({ state: 'detached' });
    assert.ok(await question.isVisible());
    // Drops the question without removing the workspace, which the next test renames.
    await lawyer.page.keyboard.press('Escape');
  });

  test('a workspace can be renamed and removed with its conversations, and its folder stays on the disk', async () => {
    const menu = lawyer.page.locator('.sidebar').getByRole('button', { name: '更多' }).first();
    const choice = lawyer.page.getByLabel('工作空间');
    await menu.click();
    await lawyer.page.locator('.sidebar').getByLabel('名称').fill('远山买卖案');
    await lawyer.page.keyboard.press('Enter');
    await choice.getByRole('option', { name: '远山买卖案' }).waitFor({ state: 'attached' });
    const removeFromList = async () => {
      await menu.click();
      await button('移出列表').click();
      await lawyer.page.getByRole('status').getByRole('button', { name: '移出' }).click();
    };
    // Switches from the folder view to the list of recent files: without the folder, the folder view would be empty.
    await button('最近').first().click();
    renameSync(folder, `${folder} away`);
    // The first attempt must change nothing, because the folder is missing. That is checked once
    // the folder is back: the old conversation still opens with its full answer.
    await removeFromList();
    await waitForNotice('找不到“远山买卖案”的文件夹，还没有移出');
    renameSync(`${folder} away`, folder);
    await button('怎么交付的').click();
    await waitForText(lawyer.turn('怎么交付的'), LAST_WORDS);

    // The default workspace can't be opened, because its folder is missing. So another workspace opens.
    const managed = path.join(lawyer.folder, 'user/workspaces');
    // Unlike the case folder above, this one isn't moved back. The tests below therefore work in
    // workspaces that they open themselves.
    renameSync(managed, `${managed} away`);
    await removeFromList();
    await choice.getByRole('option', { name: '远山买卖案' }).waitFor({ state: 'detached' });
    assert.deepEqual(lawyer.sessionFolders(), []);
    await waitForText(files(), '把文件拖到这里');
    // Looks for a file of the case, not just for the folder, because removing the workspace
    // mustn't touch the content either.
    assert.ok(existsSync(path.join(folder, '起诉状.txt')));
  });

  test('a question that isn’t sent stays in its own case if the user opens another one', async () => {
    const choice = lawyer.page.getByLabel('工作空间');
    await lawyer.openFolder('张三案', { '借条.txt': '' });
    await lawyer.openFolder('李四案', { '收条.txt': '' });
    // The first delay keeps the question from being sent before the user changes the case. The
    // second, longer one leaves time to type while the new case is still opening.
    await lawyer.answerLate({
      'dsh.bootstrapGatewaySession': 2000,
      'local-workspace:set-active-workspace': 3000,
    });
    await lawyer.ask('对方是谁？');
    await lawyer.turn('对方是谁？').waitFor();
    await choice.selectOption({ label: '张三案' });
    // Text that the user types before the new case has opened belongs to the old case.
    await lawyer.page.getByLabel('问题').fill('他欠多少？');
    await listedFile('借条.txt').waitFor();
    await lawyer.answerLate();
    await waitForNotice('问题没有发出。它留在原来工作空间的输入框里');
    await choice.selectOption({ label: '李四案' });
    // The unsent question and the text typed after it come back together in the order in which
    // they were written, with a blank line between them.
    await lawyer.holds('对方是谁？\n\n他欠多少？');

    // Two questions return to the question box, and the page is reloaded before the first one has been saved.
    await lawyer.answerLate({ 'dsh.bootstrapGatewaySession': 60_000 });
    for (const question of ['何时还？', '利息多少？']) await lawyer.ask(question);
    await lawyer.turn('利息多少？').waitFor();
    await lawyer.answerLate({ 'dsh.bootstrapGatewaySession': 60_000, 'conversation-cache:write': 60_000 });
    await choice.selectOption({ label: '张三案' });
    await waitForNotice('问题没有发出。它留在原来工作空间的输入框里');
    await lawyer.answerLate();
    await lawyer.page.reload();
    await listedFile('借条.txt').waitFor();
    await choice.selectOption({ label: '李四案' });
    await lawyer.holds('何时还？\n\n利息多少？');
  });

  test('a question stays in the workspace where it was written, even if another workspace takes over the folder', async () => {
    const choice = lawyer.page.getByLabel('工作空间');
    const write = (question: string) => lawyer.page.getByLabel('问题').fill(question);
    const ask = async (question: string) => {
      await lawyer.ask(question);
      await lawyer.turn(question).waitFor();
    };
    // Runs the same steps with text that is only typed and with a question that was submitted but
    // not sent, since the session doesn't answer for 60 seconds. The name of the case is part of
    // the file name, so a wait for the file also shows which case is open.
    for (const [name, leaveQuestion] of Object.entries({ 钱七案: write, 孙八案: ask })) {
      const lost = await lawyer.openFolder(name, { [`${name}欠条.txt`]: '' });
      await choice.selectOption({ label: '李四案' });
      await listedFile('收条.txt').waitFor();
      // The new workspace is called after the copied folder, for example 钱七案-备份. When the old
      // workspace takes over the folder, the new one stays in the list, because it holds the
      // question.
      const copy = `${lost}-备份`;
      cpSync(lost, copy, { recursive: true });
      rmSync(lost, { recursive: true });
      await lawyer.answerDialog({ canceled: false, filePaths: [copy] });
      // Delays these responses, so that the user writes something before the page asks whether the folder belongs to a
      // workspace whose own folder is missing.
      await lawyer.answerLate({
        'dsh.bootstrapGatewaySession': 60_000,
        'local-workspace:get-management-details': 500,
      });
      await button('选择另一个文件夹').click();
      await listedFile(`${name}欠条.txt`).waitFor();
      await leaveQuestion('何时到期？');
      await button('是，接着用').click();
      await lawyer.answerLate();
      await waitForNotice(`留在另一个工作空间“${name}-备份”里`);
      await lawyer.page.reload();
      await listedFile(`${name}欠条.txt`).waitFor();
      // The reload must open the old workspace, which uses the folder now. The question must not
      // have moved there with the folder.
      assert.equal(await choice.locator('option:checked').innerText(), name);
      await choice.selectOption({ label: `${name}-备份` });
      await lawyer.holds('何时到期？');
    }
  });

  test('after the user has opened a case with a missing folder by mistake, questions in the next case are answered', async () => {
    const choice = lawyer.page.getByLabel('工作空间');
    const lost = await lawyer.openFolder('失联案', { '判决书.txt': '' });
    await choice.selectOption({ label: '李四案' });
    await listedFile('收条.txt').waitFor();
    // Simulates a file server that fails only after a few seconds. The simulation ends when the folder is deleted.
    await lawyer.application.run((_shell, gone) => {
      // This function runs in the host's process, not in the test's. So it can't use the imports
      // above and gets the folder as an argument.
      const { existsSync, promises } = process.getBuiltinModule('node:fs');
      const { access } = promises;
      // Replaces the function on the shared `promises` object. Paths other than the lost folder go
      // on to the original one, so the rest of the host works as before.
      promises.access = async (place, ...more) => {
        if (place !== gone || !existsSync(gone)) return access(place, ...more);
        await new Promise((resolve) => setTimeout(resolve, 3000));
        throw new Error('EHOSTDOWN');
      };
    }, lost);
    await choice.selectOption({ label: '失联案' });
    // Chosen while the first choice still waits for its 3 seconds. The late failure must not
    // disturb the case that has opened meanwhile.
    await choice.selectOption({ label: '张三案' });
    await listedFile('借条.txt').waitFor();
    await lawyer.ask('怎样举证？');
    await waitForNotice(lost);
    // One question is asked before the failure is reported and one after it. Both must be
    // answered.
    await lawyer.ask('何时起诉？');
    for (const question of ['怎样举证', '何时起诉']) await waitForText(lawyer.turn(question), LAST_WORDS);
    rmSync(lost, { recursive: true });
  });

  test('unsaved text reappears when the renamed folder of its case is opened', async () => {
    const choice = lawyer.page.getByLabel('工作空间');
    const textBox = () => files().getByRole('textbox', { name: '遗嘱.txt' });
    const renamed = path.join(lawyer.folder, '王五继承案');
    await lawyer.openFolder('赵六案', { '收据.txt': '' });
    const originalFolder = await lawyer.openFolder('王五案', { '遗嘱.txt': '第一稿' });
    await listedFile('遗嘱.txt').click();
    await textBox().fill('第二稿');
    renameSync(originalFolder, renamed);
    // The user closes the dialog without choosing a folder. His text must still be in the editor
    // afterwards, although its file can't be found.
    await lawyer.answerDialog({ canceled: true, filePaths: [] });
    await button('选择另一个文件夹').click();
    await waitForNotice('找不到工作空间的文件夹');
    assert.equal(await textBox().inputValue(), '第二稿');

    await choice.selectOption({ label: '赵六案' });
    await waitForNotice('《遗嘱.txt》还没有保存，您写的文字留在它的工作空间里');
    // Opens another file, so the editor no longer holds 第二稿. When the text reappears, it must come
    // from what was kept for its own workspace.
    await listedFile('收据.txt').click();
    await files().getByRole('textbox', { name: '收据.txt' }).waitFor();
    await lawyer.answerDialog({ canceled: false, filePaths: [renamed] });
    await button('选择另一个文件夹').click();
    await textBox().waitFor();
    assert.equal(await textBox().inputValue(), '第二稿');

    // The user quits right after typing. The text is saved when he opens the case's folder again.
    renameSync(renamed, originalFolder);
    await textBox().fill('第三稿');
    await lawyer.restart();
    await lawyer.answerDialog({ canceled: false, filePaths: [originalFolder] });
    await button('选择另一个文件夹').click();
    await textBox().waitFor();
    // Leaves the editor and waits for the list before the file is read, so that the text has had
    // its chance to reach the disk.
    await button('返回').click();
    await listedFile('遗嘱.txt').waitFor();
    assert.equal(readFileSync(path.join(originalFolder, '遗嘱.txt'), 'utf8'), '第三稿');
  });

  test('documents can be imported, found, changed, restored, exported and deleted', async () => {
    const { page } = lawyer;
    const caseFolder = await lawyer.openFolder('河川案', { '起诉状.txt': '请求判令被告支付货款' });
    writeFileSync(path.join(caseFolder, '证据目录.md'), '付款凭证三份');
    await waitForText(files(), '证据目录.md');

    await lawyer.drop(files(), {
      '催款函.txt': '第一稿\r\n请于三日内付款',
      '旧稿.txt': '作废',
      '买买提·吐尔逊.txt': '',
    });
    // The search text has another dot character than the file name, and must find it all the same.
    // The wait for 起诉状 to disappear makes sure that the filter has been applied.
    await page.getByLabel('查找文件').fill('买买提‧吐');
    await listedFile('起诉状').waitFor({ state: 'detached' });
    await button(/买买提/).waitFor();
    // These words are only in the text of 催款函.txt, not in its name, so the search must cover
    // contents as well.
    await page.getByLabel('查找文件').fill('三日内');
    await button(/催款函/).click();
    assert.equal(await listedFile('起诉状').count(), 0);
    const editor = page.getByLabel('催款函.txt');
    await editor.fill('第二稿\n请立即付款');
    await page.keyboard.press('ControlOrMeta+s');
    await waitForNotice('已保存');
    // A text box has only \n as a line break, whereas the imported file uses \r\n. Saving must
    // bring the file's own line breaks back, here and in the restored version.
    assert.equal(readFileSync(path.join(caseFolder, '催款函.txt'), 'utf8'), '第二稿\r\n请立即付款');
    await page.getByText('早先的版本').click();
    await button('恢复').click();
    await waitForNotice('已恢复到');
    assert.equal(await editor.inputValue(), '第一稿\n请于三日内付款');

    await files().getByRole('button', { name: '更多' }).click();
    await files().getByLabel('名称').fill('律师函');
    await page.keyboard.press('Enter');
    await files().getByRole('heading', { name: '律师函.txt' }).waitFor();
    // The earlier version dates from before the renaming and belongs to the name 催款函.txt, which is
    // free now. So 第二稿 becomes a file of that name, while 律师函.txt keeps 第一稿.
    await button('恢复').click();
    await waitForNotice('被替换的版本存成了《催款函.txt》');
    assert.equal(readFileSync(path.join(caseFolder, '催款函.txt'), 'utf8'), '第二稿\r\n请立即付款');
    assert.equal(readFileSync(path.join(caseFolder, '律师函.txt'), 'utf8'), '第一稿\r\n请于三日内付款');

    const copy = path.join(lawyer.folder, '副本.txt');
    await lawyer.answerDialog({ canceled: false, filePath: copy });
    await button('导出副本').click();
    await waitForNotice('副本已存好');
    assert.equal(readFileSync(copy, 'utf8'), '第一稿\r\n请于三日内付款');
    await button(/^删除$/).click();
    await button('撤销').click();
    await button(/律师函/).waitFor();
  });

  test('a dropped folder is refused with advice, and dropped files are imported without being read by the page', async () => {
    const { page } = lawyer;
    await lawyer.openFolder('甲案', { '买买提•吐尔逊.txt': '欠条', '合同.txt': '货到付款' });
    const droppedFolder = path.join(lawyer.folder, '证据原件');
    const largeFile = path.join(lawyer.folder, '录像.zip');
    mkdirSync(droppedFolder);
    writeFileSync(largeFile, '');
    // Extends the empty file to 101 MB without writing any data from here. That is just above the
    // limit of 100 MB for files other than text.
    truncateSync(largeFile, 101 * 1024 * 1024);
    // Wraps the method with which a page reads a whole file, and leaves a mark when it is called.
    // The mark is still undefined at the end if no dropped file was read this way.
    await page.evaluate(`{
      const read = File.prototype.arrayBuffer;
      File.prototype.arrayBuffer = function () {
        window.isRead = true;
        return read.call(this);
      };
    }`);
    // The browser's debugging protocol takes paths on the disk, so the page gets real files and
    // folders, as from a file manager. `lawyer.drop` is given names and contents instead.
    const cdpSession = await page.context().newCDPSession(page);
    const drop = async (place: Locator, ...dropped: string[]) => {
      const data = { items: [], files: dropped, dragOperationsMask: 1 };
      const { x, y, width, height } = (await place.boundingBox())!;
      // The events must come in this order: a page accepts a drop only where it has already
      // accepted the drag. The point is the centre of the element.
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
        await cdpSession.send('Input.dispatchDragEvent', { type, x: x + width / 2, y: y + height / 2, data });
    };
    await drop(files(), droppedFolder, largeFile);
    await waitForNotice(
      '《证据原件》：文件夹不能拖进来，请点左上角的“＋”选择它；《录像.zip》：文件太大（文本最多 5 MB，其他最多 100 MB）',
    );
    // The host copies the file directly from its folder, so the page doesn't have to read it.
    const scan = path.join(lawyer.folder, '病历.pdf');
    writeFileSync(scan, pdf(['诊断']));
    await drop(files(), scan);
    await button(/病历/).waitFor();
    assert.equal(await page.evaluate('window.isRead'), undefined);

    // The user can go on typing and dropping files while the host is busy.
    const untilFree = lawyer.application.run(() => {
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
    await waitForText(lawyer.turn('欠多少'), '附件《借条.txt》、《收据.txt》已收到');
  });

  test('a file is found even if its name is typed with another kind of dot', async () => {
    const searchBox = lawyer.page.getByLabel('查找文件');
    await searchBox.fill('买买提·吐尔逊');
    // This entry shows the beginning of 合同.txt. Once it has disappeared, the filter is in effect,
    // and finding 欠条 then means that the search matched and not that the list was still complete.
    await button(/货到付款/).waitFor({ state: 'detached' });
    await button(/欠条/).waitFor();
    // Clears the filter, because the next test needs 合同.txt in the list.
    await searchBox.fill('');
    await button(/货到付款/).waitFor();
  });

  test('two attached files with the same name have different labels', async () => {
    await lawyer.attach('合同.txt');
    await lawyer.drop(lawyer.page.getByLabel('对话', { exact: true }), { '合同.txt': '另一份' });
    await button('不附上 合同.txt（对话附件）').click();
    // The pattern covers the whole label. The file of the workspace keeps its plain name, and only
    // the dropped one carries the addition 对话附件.
    await button(/^不附上 合同.txt$/).click();
  });

  test('if a case can’t be opened because the disk is full, the page shows exactly this reason', async () => {
    await lawyer.application.run(() => {
      const { prototype } = process.getBuiltinModule('node:sqlite').StatementSync;
      const { run } = prototype;
      // An ordinary function, not an arrow function, because `this` must be the statement that is
      // run. Only statements that mention this one table fail, and the rest of the database keeps
      // working.
      const runUnlessFull = function (this: typeof prototype, ...values: Parameters<typeof run>) {
        if (this.sourceSQL.includes('workspace_runtime_state')) throw new Error('database or disk is full');
        return run.apply(this, values);
      };
      Object.assign(prototype, { run: runUnlessFull });
    });
    await lawyer.page.getByLabel('工作空间').selectOption({ label: '李四案' });
    // The exact match fails if the page adds anything to the reason, such as a technical message.
    await lawyer.page.getByText('磁盘已满，请先腾出空间', { exact: true }).waitFor();
  });

  test('files can be opened without a network', async () => {
    // The application ends before the backend closes, so the new start has no server from its
    // first moment. The restart also removes the simulated full disk. 合同.txt belongs to 甲案, the
    // case that was open before the failed change.
    await lawyer.application[Symbol.asyncDispose]();
    await lawyer.backend.close();
    await lawyer.start();
    await listedFile('合同.txt').click();
    await files().getByRole('textbox', { name: '合同.txt' }).waitFor();
  });
});
