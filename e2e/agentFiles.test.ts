// Tests the files that the agent creates, and the deletion of conversations. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import { startTestModel } from '../dev/testModel.ts';
import { cacheKeyOf, cachePlaceOf } from '../page/conversation/cacheKeys.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

// Operates the client as a user would and compares what the page shows with the files on disk. The
// first suite uses the standard test backend of ClickedPage; the second gives the client a model
// with scripted answers. Within a suite the tests share one client and run in order: files, cases
// and rows that one test leaves behind are the starting point of later ones. Delays set with
// `answerLate` are removed by calling it without arguments, and tests that open another case
// generally return to `own`.
describe('files of the agent', () => {
  let lawyer: ClickedPage;
  /** The id of the user's first case. After a quick switch, the list may still show the other case for a moment. */
  let own = '';
  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    await lawyer.page.getByLabel('权限').selectOption('workspace-write');
    // Read before a test opens another case, while the first case is still the selected one.
    own = await lawyer.page.getByLabel('工作空间', { exact: true }).inputValue();
  });
  after(() => lawyer.close());

  const button = (name: string | RegExp) => lawyer.button(name);
  const turn = (question: string) => lawyer.turn(question);
  const ask = (question: string) => lawyer.ask(question);

  test('a file of the agent appears under its answer and in the file list, and can be opened', async () => {
    await ask('把催款要点整理成文件');
    await turn('把催款要点').getByRole('button', { name: '催款要点.md' }).click();
    await lawyer.page.getByLabel('催款要点.md').waitFor();
    assert.match(await lawyer.page.getByLabel('催款要点.md').inputValue(), /合同约定的付款日/);
    await lawyer.page.keyboard.press('Escape');
    await lawyer.page.getByRole('complementary', { name: '文件' }).getByText('催款要点.md').waitFor();
  });

  test('three of five files are saved immediately, and the user decides about the others', async () => {
    await ask('把材料整理成5份文件');
    const answer = turn('把材料整理成5份文件');
    const waitingFile = (name: string) => answer.getByRole('listitem').filter({ hasText: name });
    // The previous test already saved “催款要点.md” in this case, so the new file gets a number
    // instead of replacing it.
    await answer.getByRole('button', { name: '催款要点 (2).md' }).waitFor();
    await waitingFile('诉讼请求.md').getByRole('button', { name: '保存' }).click();
    await waitingFile('下一步安排.md').getByRole('button', { name: '不要' }).click();
    await answer.getByRole('button', { name: '诉讼请求.md' }).waitFor();
    await waitingFile('下一步安排.md').waitFor({ state: 'detached' });
    // Three files were saved at once and one by the user. The fifth was declined and its row is
    // gone, which leaves 4.
    assert.equal(await answer.getByRole('listitem').count(), 4);

    await ask('再整理成5份文件');
    const repeatedFile = turn('再整理成5份文件').getByRole('listitem').filter({ hasText: '诉讼请求' });
    await turn('再整理成5份文件').getByRole('button', { name: /md$/ }).nth(2).waitFor();
    // The page scrolls down by itself to show the files below the answer.
    await repeatedFile.getByRole('button', { name: '保存' }).waitFor();
    // Nothing in the test scrolls. The page must have moved (`scrollTop > 0`) and be at its end;
    // the tolerance of 2 pixels allows for fractional positions.
    await lawyer.page.waitForFunction(`{
      const { clientHeight, scrollHeight, scrollTop } = document.querySelector('.paper');
      scrollTop > 0 && scrollHeight - scrollTop - clientHeight < 2;
    }`);
    const [workspace = ''] = readdirSync(path.join(lawyer.folder, 'user/workspaces'));
    const folder = path.join(lawyer.folder, 'user/workspaces', workspace);
    // Takes the folder away while the client is running. The save must fail with a notice, and the
    // row must stay so that saving works once the folder is back.
    renameSync(folder, `${folder} renamed`);
    await repeatedFile.getByRole('button', { name: '保存' }).click();
    await lawyer.page.getByText('找不到工作空间的文件夹，改了名或移走的请用左上角的＋选它').waitFor();
    renameSync(`${folder} renamed`, folder);
    await repeatedFile.getByRole('button', { name: '保存' }).click();
    // “诉讼请求.md” was saved from the first answer, so saving now offers a choice between a numbered
    // name and replacing the old file.
    await repeatedFile.getByRole('button', { name: '存为《诉讼请求 (2).md》' }).waitFor();

    // The user renames the file to keep it. Then another program creates a new file with the old name.
    const files = lawyer.page.getByRole('complementary', { name: '文件' });
    await files.getByRole('button', { name: '诉讼请求.md' }).click();
    await files.getByRole('button', { name: '更多' }).click();
    await files.getByLabel('名称').fill('第一稿');
    await lawyer.page.keyboard.press('Enter');
    await files.getByRole('heading', { name: '第一稿.md' }).waitFor();
    await button('返回').click();
    const kept = readFileSync(path.join(folder, '第一稿.md'), 'utf8');
    writeFileSync(path.join(folder, '诉讼请求.md'), '当事人的意见');
    await files.getByRole('button', { name: '诉讼请求.md' }).waitFor();
    // The choice was offered for the earlier file, which now has another name. The file with that
    // name today holds someone else's text, so replacing it must be refused.
    await repeatedFile.getByRole('button', { name: '替换原文件' }).click();
    await lawyer.page.getByText('原文件刚有改动，没有替换').waitFor();
    // Saving again offers the choice anew, this time for the file that is there now. Only then
    // does replacing go through.
    await repeatedFile.getByRole('button', { name: '保存' }).click();
    await repeatedFile.getByRole('button', { name: '替换原文件' }).click();
    await repeatedFile.getByRole('button', { name: '诉讼请求.md' }).waitFor();
    const texts = ['第一稿.md', '诉讼请求.md'].map((name) => readFileSync(path.join(folder, name), 'utf8'));
    // The renamed file is untouched, and the agent's text has replaced “当事人的意见”. Both are equal to
    // `kept` because the agent wrote the same text in both answers.
    assert.deepEqual(texts, [kept, kept]);
  });

  test('a draft stays unchanged even if the agent writes a draft with the same name in another case', async () => {
    const cases = lawyer.page.getByLabel('工作空间', { exact: true });
    const draft = { path: '答辩状.md' };
    const folders: string[] = [];
    for (const name of ['甲案', '乙案']) {
      folders.push(await lawyer.openFolder(name, { [`${name}.txt`]: '' }));
      // The second line of the question tells the test model which tool to call, for example
      // `write` with the path “答辩状.md” and the content “甲案”.
      await ask(`${name}答辩\n调用 write ${JSON.stringify({ ...draft, content: name })}`);
      await turn(`${name}答辩`).getByText('已写入').waitFor();
    }
    await cases.selectOption({ label: '甲案' });
    await button('甲案答辩').click();
    await ask(`交付\n调用 present ${JSON.stringify({ files: [draft] })}`);
    await turn('交付').getByRole('button', { name: draft.path }).waitFor();
    // 乙案 wrote its draft of the same name later. If drafts were looked up by name alone, “乙案”
    // could be delivered here.
    assert.equal(readFileSync(path.join(folders[0], draft.path), 'utf8'), '甲案');
    await cases.selectOption(own);
    await button('把催款要点整理成文件').waitFor();
  });

  test('a question isn’t sent if the user switches to another case first', async () => {
    const cases = lawyer.page.getByLabel('工作空间', { exact: true });
    const folder = await lawyer.openFolder('另案', { '另案.md': '别人的材料' });
    await cases.selectOption(own);
    await button('把催款要点整理成文件').waitFor();
    await button('新对话').click();
    await lawyer.page.getByLabel('问题').fill('先别整理成文件');
    // Sends the question and switches the case in one script, so nothing can happen between the
    // two. Setting `selectedIndex` fires no event, so `change` is dispatched by hand.
    await lawyer.page.evaluate(`{
      document.querySelector('.composer').requestSubmit();
      const cases = document.querySelector('select[aria-label="工作空间"]');
      cases.selectedIndex = [...cases.options].findIndex(({ text }) => text === '另案');
      cases.dispatchEvent(new Event('change', { bubbles: true }));
    }`);
    await lawyer.page.getByRole('status').getByText('它留在原来工作空间的输入框里').waitFor();
    await cases.selectOption(own);
    await button('把催款要点整理成文件').click();
    // The question contains “整理成文件”, the words that made the agent write a file in the first test.
    // An extra file here would mean that it was sent in the wrong case.
    assert.deepEqual(readdirSync(folder), ['另案.md']);
  });

  test('a file that is saved while another case opens is saved in its own case', async () => {
    const cases = lawyer.page.getByLabel('工作空间', { exact: true });
    // This row is still waiting because the earlier test saved only “诉讼请求.md” from that answer.
    const file = turn('再整理成5份文件').getByRole('listitem').filter({ hasText: '下一步安排.md' });
    // Delays the host's answer to the switch by 1.5 seconds, so that the switch back and the save
    // fall into the time when the other case is still being opened.
    await lawyer.answerLate({ 'local-workspace:set-active-workspace': 1500 });
    await cases.selectOption({ label: '另案' });
    // The user returns to his own case while the host may still be opening the other case.
    await cases.selectOption(own);
    await file.getByRole('button', { name: '保存' }).click();
    await file.getByRole('button', { name: '下一步安排.md' }).waitFor();
    await lawyer.answerLate();
    assert.deepEqual(readdirSync(path.join(lawyer.folder, '另案')), ['另案.md']);
  });

  test('a conversation is exported as a Word file, and another case doesn’t show the file’s name', async () => {
    const filePath = path.join(lawyer.folder, '对话.docx');
    await lawyer.answerDialog({ canceled: false, filePath });
    await lawyer.chooseFor('把催款要点整理成文件', '导出为 Word');
    await lawyer.page.getByText('《对话.docx》已存好').waitFor();
    // A Word file is a ZIP archive, and those begin with the letters “PK”.
    assert.equal(readFileSync(filePath).toString('latin1', 0, 2), 'PK');

    // If the user has switched to another case, the notice doesn't name the file: another client may see the screen.
    const cases = lawyer.page.getByLabel('工作空间', { exact: true });
    // The export has to finish after the switch to the other case, so its answer is held back for
    // 1.5 seconds.
    await lawyer.answerLate({ 'dsh.exportConversation': 1500 });
    await lawyer.answerDialog({ canceled: false, filePath });
    await lawyer.chooseFor('把催款要点整理成文件', '导出为 Word');
    await cases.selectOption({ label: '另案' });
    await lawyer.page.getByText('文件已存好').waitFor();
    await lawyer.answerLate();
    await cases.selectOption(own);
  });

  test('after a restart, saved files appear under their answers, and files that were never saved are named there', async () => {
    await button('把催款要点整理成文件').click();
    await ask('最后整理成5份文件');
    // Two of the five files wait for a decision. The second save button shows that both rows are
    // there before the client is closed.
    await turn('最后整理').getByRole('button', { name: '保存' }).nth(1).waitFor();
    await lawyer.application[Symbol.asyncDispose]();
    await lawyer.start();
    await button('把催款要点整理成文件').click();
    await turn('再整理成5份文件').getByText('诉讼请求.md').waitFor();
    await turn('最后整理').getByText('没有交付《诉讼请求.md》、《下一步安排.md》').waitFor();
    const counts = ['把催款要点', '把材料', '再整理'].map((words) =>
      turn(words).getByRole('list', { name: '助手生成的文件' }).getByRole('listitem').count(),
    );
    // One file from the first answer; four from the second, where one was declined; five from the
    // third, where both waiting files were saved later.
    assert.deepEqual(await Promise.all(counts), [1, 4, 5]);
  });

  test('a question isn’t sent if its conversation is deleted first', async () => {
    // Taken before the new conversation exists. Equality at the end shows that its folder is gone
    // and that the late question didn't create another.
    const before = lawyer.sessionFolders();
    await button('新对话').click();
    await ask('这事问过就删');
    await turn('这事问过就删').getByText(LAST_WORDS).waitFor();
    // Leaves 2 seconds between sending the question and the host's answer, in which the
    // conversation is deleted.
    await lawyer.answerLate({ 'dsh.bootstrapGatewaySession': 2000 });
    await ask('再问一句');
    await turn('再问一句').waitFor();
    await lawyer.deleteConversation('这事问过就删');
    await lawyer.page.getByRole('status').getByText('已取消发送').waitFor();
    await lawyer.answerLate();
    assert.deepEqual(lawyer.sessionFolders(), before);
  });

  test('a conversation that is deleted during its first answer leaves no files or cached texts', async () => {
    const before = lawyer.sessionFolders();
    await button('新对话').click();
    lawyer.backend.models.hold();
    await ask('这件事别留下记录');
    await turn('这件事别留下记录').getByText('关于“').waitFor();
    // The folder that wasn't there before belongs to the new conversation. Its name is needed
    // below to build the cache key.
    const [folder] = lawyer.sessionFolders().filter((file) => !before.includes(file));
    assert.ok(folder);
    await lawyer.deleteConversation('这件事别留下');
    lawyer.backend.models.letGo();
    // Quits in the regular way and waits for the exit, so that anything still written on closing
    // is on disk before the folders are compared.
    await lawyer.application.run(({ app }) => app.quit());
    assert.equal(await lawyer.application.exited, 0);
    assert.deepEqual(lawyer.sessionFolders(), before);

    await lawyer.start();
    const [workspace] = await lawyer.page.evaluate<{ id: string }[]>(
      'hollarvineDesktop.localWorkspace.listWorkspaces()',
    );
    // Builds the key with the page's own functions, so the lookup asks for the same entry that the
    // page would have used.
    const cacheKey = cacheKeyOf('messages', path.basename(folder));
    const entry = JSON.stringify({ ...cachePlaceOf(workspace!.id), cacheKey });
    assert.equal(await lawyer.page.evaluate(`hollarvineDesktop.conversationCache.read(${entry})`), null);
  });
});

describe('files of a model that makes mistakes', () => {
  const writeCall = (file: string, content: string) => ['write', { path: file, content }] as const;
  const presentCall = (...files: string[]) =>
    ['present', { files: files.map((file) => ({ path: file })) }] as const;
  const pleadingCall = (action: string, values?: object) =>
    ['element_indictment', { action, templateId: 'sales-contract-complaint', values }] as const;
  const letterNames = [...'甲乙丙丁戊'].map((party) => `律师函${party}.md`);
  // The three steps of a sub-agent: write the draft, present it, answer. Both sub-agents use the
  // same path, and only the content tells their files apart.
  const subAgentSteps = (party: string) => [
    { calls: [writeCall('答辩状.md', party)] },
    { calls: [presentCall('答辩状.md')] },
    { text: '写好了' },
  ];
  let model: Awaited<ReturnType<typeof startTestModel>>;
  let lawyer: ClickedPage;
  before(async () => {
    // Each key is a text that is asked or given to a sub-agent as its task, and its list holds the
    // model's answers in order. In 改金额 the second `save` passes the amount as a number and not as
    // text; `render` follows all the same.
    model = await startTestModel({
      各写一份: [
        { calls: [['spawn_agent', { task: '替甲方写' }]] },
        { calls: [['spawn_agent', { task: '替乙方写' }]] },
        { text: '各有一份' },
      ],
      替甲方写: subAgentSteps('甲方'),
      替乙方写: subAgentSteps('乙方'),
      改金额: [
        { calls: [pleadingCall('save', { plaintiff_name: '张三', claim: '十万元' })] },
        { calls: [pleadingCall('save', { claim: 120000 })] },
        { calls: [pleadingCall('render')] },
        { text: '金额没有改' },
      ],
      写五份: [
        { calls: letterNames.map((name) => writeCall(name, name)) },
        { calls: [presentCall(...letterNames)] },
        { text: '五份都在' },
      ],
    });
    // The scripted model must be running first, because the client gets its `realModel` on
    // opening.
    lawyer = await ClickedPage.open('林律师', { realModel: model.realModel });
    await lawyer.page.getByLabel('权限').selectOption('workspace-write');
  });
  after(async () => {
    await lawyer.close();
    model.close();
  });

  test('if two sub-agents create files with the same name, both files are saved and appear once under the answer', async () => {
    const answer = lawyer.turn('各写一份');
    const saved = answer.getByRole('list', { name: '助手生成的文件' }).getByRole('listitem');
    await lawyer.ask('各写一份');
    await answer.getByText('各有一份').waitFor();
    await answer.getByText('思考过程').click();
    await answer.getByText('拆分子任务处理').first().click();
    await answer.getByText('写好了').waitFor();
    await saved.filter({ hasText: '答辩状 (2).md' }).waitFor();
    assert.deepEqual((await saved.allInnerTexts()).sort(), ['答辩状 (2).md', '答辩状.md']);
    const [workspace = ''] = readdirSync(path.join(lawyer.folder, 'user/workspaces'));
    const texts = ['答辩状.md', '答辩状 (2).md'].map((name) =>
      readFileSync(path.join(lawyer.folder, 'user/workspaces', workspace, name), 'utf8'),
    );
    // Sorted because it isn't fixed which sub-agent finishes first and gets the name without a
    // number. What counts is that neither text has overwritten the other.
    assert.deepEqual(texts.sort(), ['乙方', '甲方']);
  });

  test('a pleading is created even after one of its values was refused', async () => {
    await lawyer.ask('改金额');
    await lawyer.turn('改金额').getByText('金额没有改').waitFor();
    const [workspace = ''] = readdirSync(path.join(lawyer.folder, 'user/workspaces'));
    const names = readdirSync(path.join(lawyer.folder, 'user/workspaces', workspace));
    // Exactly one document: the refused amount neither prevented the pleading nor led to a second
    // one. The test before this one created only .md files.
    assert.equal(names.filter((name) => name.endsWith('.docx')).length, 1);
  });

  test('a file that has waited for more than 30 minutes can’t be saved, and the user is told when he tries', async () => {
    const answer = lawyer.turn('写五份');
    const row = (party: string) => answer.getByRole('listitem').filter({ hasText: `律师函${party}` });
    await lawyer.ask('写五份');
    await row('戊').getByRole('button', { name: '保存' }).waitFor();
    // Moves the clock of the application's main process forward by 31 minutes, just past the
    // limit. The original `now` is still called, so time goes on running.
    await lawyer.application.run(() => {
      const { now } = Date;
      Date.now = () => now() + 31 * 60_000;
    });
    await lawyer.ask('还有别的吗');
    await lawyer.turn('还有别的吗').getByText('好的。').waitFor();
    await row('丁').getByRole('button', { name: '保存' }).click();
    await lawyer.page.getByText('已经不能保存了。可以请助手再交付一次').waitFor();
    // Only the row that the user tried to save disappears. 戊 has expired as well but stays until
    // the page is reloaded, after which both files are named as not delivered.
    await row('丁').waitFor({ state: 'detached' });
    await row('戊').waitFor();
    await lawyer.page.reload();
    // The questions of this suite are all in one conversation, which is listed under the first of
    // them, “各写一份”.
    await lawyer.button('各写一份').click();
    await answer.getByText('没有交付《律师函丁.md》、《律师函戊.md》').waitFor();
    await row('戊').waitFor({ state: 'detached' });
  });
});
