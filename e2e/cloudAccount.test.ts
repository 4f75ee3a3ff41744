// Tests the exchange between a PC and the user's cloud account. The tests click in the application, and send forms on
// the web side of the account. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import { ACCOUNTS } from '../dev/backend/accounts.ts';
import { addMessage, conversationsOf } from '../dev/backend/sync/conversations.ts';
import { cacheKeyOf, cachePlaceOf } from '../page/conversation/cacheKeys.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

const LIST_COPIES_SERVICE = 'GET /morvelin/api/bank/agents/conversation-workspaces/{workspace}/files';
const UPLOAD_SERVICE = LIST_COPIES_SERVICE.replace('GET', 'POST');
const ASK_ON_WEB_SERVICE = 'POST /morvelin/api/bank/agents/conversations/{conversation}/messages';
/**
 * Changes both the method and the end of the path, which gives `POST
 * /morvelin/api/bank/agents/conversation-workspaces/local/register`.
 */
const REGISTER_SERVICE = LIST_COPIES_SERVICE.replace('GET', 'POST').replace(
  '{workspace}/files',
  'local/register',
);
const CREDENTIAL_SERVICE = 'POST /morvelin/api/models/gateway/credentials/issue';
const RECORD_TURN_SERVICE = 'POST /morvelin/api/bank/agents/conversations/{conversation}/recorded-turns';

// The tests share one application, one backend and one case folder, and they build on each other.
// For example, the conversation 违约金怎么算？ from the first test is used until a later test deletes its
// copy on the web, and 付款记录.txt is needed up to the last test. So the order matters, and a test
// can't simply be moved or run alone.
describe('the cloud account', () => {
  let lawyer: ClickedPage;
  let folder: string;

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    folder = await lawyer.openFolder('远山案', { '付款记录.txt': '甲方付款 100 元' });
  });
  after(() => lawyer.close());

  const webUrl = () => `${lawyer.backend.origin}/web/${ACCOUNTS[0].userId}`;
  const readWebPage = async () => (await fetch(webUrl())).text();
  // Reads the page up to 1200 times with pauses of 100 ms, so it waits for at least two minutes
  // before it fails. It returns the very page that met the condition. Callers can therefore check
  // on the same snapshot that something else is absent, without a change in between.
  async function waitForWebPage(condition: (page: string) => boolean): Promise<string> {
    for (let attempts = 0; attempts < 1200; attempts += 1) {
      const page = await readWebPage();
      if (condition(page)) return page;
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
    throw new Error(`The web page has not changed as expected:\n${await readWebPage()}`);
  }
  /**
   * Sends a form from the user's web page. Looks in the section with this title for the last form whose address
   * matches.
   */
  async function submit(
    title: string,
    addressEnd: RegExp,
    fields: Record<string, string | File> = {},
  ): Promise<void> {
    // After the split, each piece begins right behind its `<section>` tag, so the title is
    // compared with the start of the heading: 违约金 finds the section 违约金怎么算？. If no section
    // matches, the empty string contains no form, and the assertion below fails.
    const sections = (await readWebPage()).split('<section>');
    const section = sections.find((one) => one.startsWith(`<h3>${title}`)) ?? '';
    const actions = Array.from(section.matchAll(/action="([^"]+)"/g), ([, found]) => found!);
    const action = actions.findLast((one) => addressEnd.test(one));
    assert.ok(action, section);
    const body = new FormData();
    for (const [name, value] of Object.entries(fields)) body.append(name, value);
    // `fetch` doesn't reject when the service answers with an error status. The tests learn
    // whether the form had an effect by waiting for a change on the web or on the PC.
    await fetch(lawyer.backend.origin + action, { method: 'POST', body });
  }
  async function findLocalWorkspace(): Promise<{ id: string }> {
    const workspaces = await lawyer.page.evaluate<{ id: string; name: string }[]>(
      'hollarvineDesktop.localWorkspace.listWorkspaces()',
    );
    // The workspace must still be in the list. Otherwise this is undefined, and the callers fail
    // when they read `id`.
    return workspaces.find(({ name }) => name === '远山案')!;
  }
  // The same menu item turns sharing on and off. To turn it on, the test must also confirm with
  // the button 同步; until then, nothing is sent.
  const toggleSharing = () => lawyer.chooseForCase('与云端同步');

  test('files, questions and answers are sent to the cloud only after the workspace is shared', async () => {
    await lawyer.ask('还没有共享的问题');
    await lawyer.turn('还没有共享').getByText(LAST_WORDS).waitFor();
    await toggleSharing();
    await lawyer.page.getByText('列出的 1 份文件传到云端？').waitFor();
    assert.doesNotMatch(await readWebPage(), /付款记录/);
    await lawyer.button('同步').click();
    await waitForWebPage((text) => text.includes('付款记录'));
    await lawyer.ask('共享后的问题');
    // This question continues a conversation that began before the sharing. Its copy on the web
    // starts with the first question asked after the sharing, and so has that question as its
    // title.
    assert.match(await waitForWebPage((text) => text.includes(LAST_WORDS)), /<h3>共享后的问题/);
    await lawyer.button('新对话').click();
    await lawyer.ask('违约金怎么算？');
    await lawyer.turn('违约金怎么算').getByText(LAST_WORDS).waitFor();
    // Text that occurs n times splits a page into n + 1 pieces. More than 2 pieces therefore means
    // that both answers have arrived.
    const page = await waitForWebPage((text) => text.split(LAST_WORDS).length > 2);
    assert.match(page, /违约金怎么算？/);
    assert.doesNotMatch(page, /还没有共享/);
    await lawyer.ask('怎样举证？');
    await waitForWebPage((text) => text.includes('怎样举证'));
    // Exactly 2 pieces mean one heading: the second question was added to the existing copy and
    // didn't create another conversation on the web.
    assert.equal((await readWebPage()).split('<h3>违约金').length, 2);
  });

  test('a message from the web appears in the conversation, until it is deleted on the web', async () => {
    await submit('违约金', /\/messages$/, { text: '请补充付款凭证' });
    await lawyer.button('新对话').click();
    await lawyer.button('违约金怎么算？').click();
    await lawyer.page.getByText('请补充付款凭证').waitFor();
    // The message from the web must be merged into the conversation without showing the PC's own
    // question a second time.
    assert.equal(await lawyer.turn('违约金怎么算').count(), 1);
    await submit('违约金', /messages\/[^/]+\/delete$/);
    await lawyer.button('设置').click();
    await lawyer.button('立即同步').click();
    await lawyer.page.getByText('请补充付款凭证').waitFor({ state: 'detached' });
    await lawyer.button('关闭').click();
  });

  test('files are copied to the web, and a deleted copy returns only when its file changes', async () => {
    await waitForWebPage((text) => text.includes('付款记录.txt'));
    await submit('远山案', /files\/[^/]+\/delete$/);
    // The new file gives the PC a reason to copy files again. When it has arrived on the web, the
    // deleted copy had its chance to return, so its absence from the same page means something.
    writeFileSync(path.join(folder, '证据目录.txt'), '一、合同');
    const page = await waitForWebPage((text) => text.includes('证据目录.txt'));
    assert.doesNotMatch(page, /付款记录.txt/);
    // A locator is evaluated each time it is used, so this one serves to wait for the mark here
    // and for its disappearance below.
    const deleted = lawyer.button(/付款记录.txt/).getByText('网页端已删除');
    await deleted.waitFor();
    writeFileSync(path.join(folder, '付款记录.txt'), '甲方付款 200 元');
    await waitForWebPage((text) => text.includes('付款记录.txt'));
    await deleted.waitFor({ state: 'detached' });
  });

  test('a file that the cloud refuses is sent again only after it has changed', async () => {
    // The infinite count keeps the refusal in place until `clear`. With a single refusal, a wrong
    // second attempt would succeed, and only the count of uploads would reveal it.
    lawyer.backend.faults.set(UPLOAD_SERVICE, { status: 422 }, Number.POSITIVE_INFINITY);
    const countUploads = () =>
      lawyer.backend.calls.filter(({ service }) => service === UPLOAD_SERVICE).length;
    const before = countUploads();
    writeFileSync(path.join(folder, '录音.txt'), '内容一');
    await lawyer.button(/录音.txt/).waitFor();
    const countListings = () =>
      lawyer.backend.calls.filter(({ service }) => service === LIST_COPIES_SERVICE).length;
    // Opening a conversation makes the PC list the copies in the cloud again. Each round waits for
    // a new listing, so the PC gets three occasions to send the refused file again.
    for (const conversation of ['违约金怎么算？', '还没有共享的问题', '违约金怎么算？']) {
      const listingsBefore = countListings();
      await lawyer.button(conversation).click();
      while (countListings() === listingsBefore) await new Promise((resolve) => setTimeout(resolve, 50));
    }
    // Refused uploads are counted too. So the total is one higher after the refusal, and two
    // higher once the changed file has been accepted.
    assert.equal(countUploads(), before + 1);
    lawyer.backend.faults.clear(UPLOAD_SERVICE);
    writeFileSync(path.join(folder, '录音.txt'), '内容二');
    await waitForWebPage((text) => text.includes('录音.txt'));
    assert.equal(countUploads(), before + 2);
  });

  test('when a file is renamed, on the page or in its folder, its copy gets the new name', async () => {
    renameSync(path.join(folder, '证据目录.txt'), path.join(folder, '证据清单.txt'));
    // The new name must appear and the old one must be missing in the same snapshot. A second copy
    // under the new name would leave the old one there.
    assert.doesNotMatch(await waitForWebPage((text) => text.includes('证据清单.txt')), /证据目录.txt/);
    await lawyer.button(/证据清单.txt/).click();
    const document = lawyer.page.getByRole('complementary', { name: '文件' });
    await document.getByRole('button', { name: '更多' }).click();
    // The field takes the name without its extension: 证据一览 becomes 证据一览.txt.
    await document.getByLabel('名称').fill('证据一览');
    await lawyer.page.keyboard.press('Enter');
    assert.doesNotMatch(await waitForWebPage((text) => text.includes('证据一览.txt')), /证据清单.txt/);
    await lawyer.button('返回').click();

    // Another file gets the old name before the cloud learns of the change.
    lawyer.backend.faults.set(LIST_COPIES_SERVICE, { status: 503 }, Number.POSITIVE_INFINITY);
    renameSync(path.join(folder, '录音.txt'), path.join(folder, '通话.txt'));
    // Waits until the PC has noticed the renaming. If the old name were taken again before that,
    // the two steps could look like a change to 录音.txt and a new file 通话.txt.
    await lawyer.button(/通话.txt/).waitFor();
    writeFileSync(path.join(folder, '录音.txt'), '内容三');
    await lawyer.button(/录音.txt/).waitFor();
    lawyer.backend.faults.clear(LIST_COPIES_SERVICE);
    // Opening the conversation starts a new exchange now that listings work again. Both names must
    // then be on the web: the renamed copy and a separate one for the new file.
    await lawyer.button('违约金怎么算？').click();
    await waitForWebPage((text) => text.includes('录音.txt') && text.includes('通话.txt'));
  });

  test('when a file is deleted, the page says whether its copy stays on the web', async () => {
    // The match must be exact, because 已删除《清单.txt》 is also the beginning of the longer notice
    // which says that the copy is still on the web.
    const waitForNotice = (text: string) =>
      lawyer.page.getByRole('status').getByText(text, { exact: true }).waitFor();
    const deleteFile = async (name: string) => {
      await lawyer.button(new RegExp(name)).click();
      await lawyer.button(/^删除$/).click();
    };
    await deleteFile('证据一览.txt');
    await waitForNotice('已删除《证据一览.txt》，网页端的副本还在');
    const { promise: uploadAnswered, resolve: answerUpload } = Promise.withResolvers<void>();
    // The cloud stores the file but holds back its response. So the copy is already on the web
    // while the PC still waits for the upload to finish. If the file is deleted at this moment,
    // the notice must still mention the copy.
    lawyer.backend.faults.set(UPLOAD_SERVICE, { answerAfter: uploadAnswered });
    writeFileSync(path.join(folder, '底稿.txt'), '');
    await waitForWebPage((text) => text.includes('底稿.txt'));
    await deleteFile('底稿.txt');
    await waitForNotice('已删除《底稿.txt》，网页端的副本还在');
    answerUpload();
    writeFileSync(path.join(folder, '目录.txt'), '');
    await waitForWebPage((text) => text.includes('目录.txt'));
    assert.match(await readWebPage(), /证据一览.txt/);
    await submit('远山案', /files\/[^/]+\/delete$/);
    // Opening another conversation lets the PC learn that the copy of 目录.txt was deleted. The mark
    // must then follow the file to its new name.
    await lawyer.button('还没有共享的问题').click();
    const waitForDeletedMark = (name: string) =>
      lawyer.button(new RegExp(name)).getByText('网页端已删除').waitFor();
    await waitForDeletedMark('目录.txt');
    renameSync(path.join(folder, '目录.txt'), path.join(folder, '清单.txt'));
    await waitForDeletedMark('清单.txt');
    // The deleted copy must not return when other files are copied, even if one of them has the old name.
    for (const name of ['目录.txt', '附件.txt']) {
      writeFileSync(path.join(folder, name), name);
      await waitForWebPage((text) => text.includes(name));
    }
    await waitForDeletedMark('清单.txt');
    await deleteFile('清单.txt');
    // The copy was already deleted on the web, so this notice must not claim that one remains.
    await waitForNotice('已删除《清单.txt》');
  });

  test('a task from the web is done on the PC, and the web shows its question only once', async () => {
    const before = readFileSync(path.join(folder, '付款记录.txt'), 'utf8');
    const file = new File(['乙方付款 7 元'], '付款记录.txt');
    await submit('远山案', /\/tasks$/, { text: '核对付款金额', file });
    await lawyer.button(/核对付款金额/).click();
    await lawyer.turn('核对付款金额').getByText(LAST_WORDS).waitFor();
    const page = await waitForWebPage((text) => text.split('核对付款金额').length > 3);
    // The answer quotes the question, so the plain text occurs several times. Only a message that
    // consists of nothing but the question matches with its tags, and there must be one.
    assert.equal(page.split('<pre>核对付款金额</pre>').length, 2);
    assert.equal(readFileSync(path.join(folder, '付款记录.txt'), 'utf8'), before);
    // The case already has a file with this name. The file from the web is saved with a number,
    // and the lawyer's own file stays as it was.
    assert.equal(readFileSync(path.join(folder, '付款记录 (2).txt'), 'utf8'), '乙方付款 7 元');
    // `[^"]*` can't pass a quotation mark, so the question and the note about the numbered file
    // must stand in the same JSON string. The note keeps the model from reading the older file of
    // the same name.
    assert.match(JSON.stringify(lawyer.backend.models.received), /核对付款金额[^"]*不是没有编号的同名文件/);

    // Pictures can't be attached to a question on the PC, so the assistant in the cloud answers.
    await submit('远山案', /\/tasks$/, { text: '照片上有什么', file: new File(['png'], '现场.png') });
    await waitForWebPage((text) => text.includes('关于“照片上有什么'));
    await lawyer.button(/照片上有什么/).waitFor({ state: 'detached' });
  });

  test('tasks from one web conversation that arrive together appear in one conversation on the PC', async () => {
    const { id } = await findLocalWorkspace();
    const tasks = ['列出时间线', '再核对签名'].map((text) => ({
      task_id: text,
      conversation_id: 'web-1',
      conversation_workspace_id: '',
      local_workspace_id: id,
      instruction: { text },
      required_file_refs: [],
    }));
    // Sends both tasks straight from the application's main process to the page, without the
    // cloud. This way they arrive directly after each other, before the first one can be finished.
    // They differ in `task_id` but share `conversation_id`, which is what must bring them
    // together.
    await lawyer.application.run(({ BrowserWindow }, claimedTasks) => {
      const { webContents } = BrowserWindow.getAllWindows()[0];
      for (const task of claimedTasks) webContents.send('local-workspace:task-claimed-execute', task);
    }, tasks);
    await lawyer.button(/列出时间线/).click();
    for (const { task_id: question } of tasks) await lawyer.turn(question).getByText(LAST_WORDS).waitFor();
    assert.equal(await lawyer.button(/再核对签名/).count(), 0);
  });

  test('if the cloud refuses the copy of an answer, the PC sends only its text, and neither the web nor the PC shows the answer twice', async () => {
    lawyer.backend.faults.set(RECORD_TURN_SERVICE, { status: 422 });
    await submit('远山案', /\/tasks$/, { text: '核对违约天数' });
    await lawyer.button(/核对违约天数/).click();
    await waitForWebPage((text) => text.includes('<pre>关于“核对违约天数'));
    await submit('核对违约天数', /\/messages$/, { text: '收到，谢谢' });
    await lawyer.button('设置').click();
    await lawyer.button('立即同步').click();
    await lawyer.page.keyboard.press('Escape');
    await lawyer.turn('核对违约天数').getByText('收到，谢谢').waitFor();
    // The reply 收到，谢谢 has just appeared, so the messages from the web are already merged. Only now
    // does the count show whether the text copy of the answer was recognised as the PC's own.
    assert.equal(await lawyer.turn('核对违约天数').getByText(LAST_WORDS).count(), 1);
  });

  test('a warning about citations also appears on the web, and the PC doesn’t show the answer twice', async () => {
    const warning = '未能在本轮检索结果中核验';
    const question = '凭记忆核对民法典第1300条';
    lawyer.backend.faults.set(RECORD_TURN_SERVICE, { status: 422 });
    await submit('远山案', /\/tasks$/, { text: question });
    await lawyer.button(question).click();
    await waitForWebPage((text) => text.includes(warning));
    await lawyer.ask('凭记忆说说民法典第1301条');
    await waitForWebPage((text) => text.split(warning).length > 2);

    // Adds the answer without its warning. Earlier versions of the application sent answers in this way.
    const conversations = Object.values(conversationsOf(lawyer.backend.stateOf(ACCOUNTS[0])));
    const conversation = conversations.find(({ title }) => title === question)!;
    const { content } = conversation.messages.find(({ role }) => role === 'assistant')!;
    // Cuts the content where the appended warning begins and keeps the part before it. The PC must
    // recognise this shorter text as the same answer.
    addMessage(conversation, 'assistant', content.split('\n\n（有')[0]);
    await submit(question, /\/messages$/, { text: '已经知道' });
    await lawyer.button('设置').click();
    await lawyer.button('立即同步').click();
    await lawyer.page.keyboard.press('Escape');
    await lawyer.page.getByText('已经知道').waitFor();
    // There are two answers from memory in this conversation, one for each question. If the copy
    // without the warning were taken for a new answer, there would be a third match.
    assert.equal(await lawyer.page.getByText('凭记忆回答').count(), 2);
  });

  test('if a conversation is deleted on the web, only later questions appear there again', async () => {
    await lawyer.button('违约金怎么算？').click();
    await submit('违约金', /conversations\/[^/]+\/delete$/);
    for (const question of ['第一个后续', '第二个后续', '第三个后续']) {
      await lawyer.ask(question);
      await lawyer.turn(question).getByText(LAST_WORDS).waitFor();
      // Only the second question is followed by a wait and another synchronisation. The new copy
      // then exists already, and the third question shows whether it survived.
      if (question !== '第二个后续') continue;
      await waitForWebPage((text) => text.includes(question));
      // The synchronisation may report the deletion again. By now, the conversation has a new copy on the web, which
      // must stay.
      await lawyer.button('设置').click();
      await lawyer.button('立即同步').click();
      await lawyer.page.keyboard.press('Escape');
    }
    const page = await waitForWebPage((text) => text.includes('第三个后续'));
    assert.doesNotMatch(page, /怎样举证|违约金怎么算/);
    // All later questions must share one new conversation on the web. A second heading would mean
    // that the new copy was dropped or ignored and yet another one was created.
    assert.equal(page.match(/<h3>第.个后续/g)?.length, 1);
  });

  test('if a sign-out interrupts a task from the web, the web says so', async () => {
    lawyer.backend.models.hold();
    await submit('远山案', /\/tasks$/, { text: '核对交货日期' });
    await lawyer.button(/核对交货日期/).click();
    await lawyer.turn('核对交货日期').getByText('关于“').waitFor();
    await lawyer.button('退出登录').click();
    await lawyer.signIn('周助理');
    // The model may finish only while the other user is signed in. The rest of the answer must not
    // end up in that user's account, which is checked at the end.
    lawyer.backend.models.letGo();
    await lawyer.button('退出登录').click();
    await lawyer.signIn('林律师');
    await waitForWebPage((text) => text.includes('本轮回答中断'));
    assert.doesNotMatch(
      await (await fetch(`${lawyer.backend.origin}/web/${ACCOUNTS[1].userId}`)).text(),
      /核对/,
    );
  });

  test('if an answer takes long, the web shows a message about the delay, and later the answer', async () => {
    lawyer.backend.models.hold();
    await submit('远山案', /\/tasks$/, { text: '核对交货地点' });
    // The clock must be installed before the task's conversation is opened, because timers that
    // the page sets earlier keep running on real time. Afterwards, `fastForward` skips 290 seconds
    // without a real wait.
    await lawyer.page.clock.install();
    await lawyer.button(/核对交货地点/).click();
    await lawyer.turn('核对交货地点').getByText('关于“').waitFor();
    await lawyer.page.clock.fastForward(290_000);
    await waitForWebPage((text) => text.includes('电脑还在处理'));
    lawyer.backend.models.letGo();
    const page = await waitForWebPage((text) => text.includes('关于“核对交货地点'));
    assert.equal(page.split('<pre>核对交货地点</pre>').length, 2);
    await submit('核对交货地点', /\/messages$/, { text: '知道了' });
    await lawyer.button('设置').click();
    await lawyer.button('立即同步').click();
    await lawyer.page.keyboard.press('Escape');
    await lawyer.turn('核对交货地点').getByText('知道了').waitFor();
    // The message about the delay is meant for the web. When the PC fetches the later reply, it
    // must leave that message out of its own conversation.
    assert.equal(await lawyer.turn('核对交货地点').getByText('电脑还在处理').count(), 0);

    // Without this permission, the agent has to ask before it reads the file. The delay then has
    // another cause, and the web must show another message. The box is checked again at the end
    // for the tests that follow.
    await lawyer.page.getByLabel('可读文件').uncheck();
    await submit('远山案', /\/tasks$/, { text: '《付款记录.txt》写了什么？' });
    await lawyer.button(/《付款记录.txt》写了什么/).click();
    await lawyer.button('允许').first().waitFor();
    await lawyer.page.clock.fastForward(290_000);
    await waitForWebPage((text) => text.includes('在等您确认'));
    await lawyer.button('停止').click();
    await waitForWebPage((text) => text.includes('已取消'));
    await lawyer.page.getByLabel('可读文件').check();
  });

  test('for a case that is not open, the assistant on the web gets only texts that the user allows', async () => {
    writeFileSync(path.join(folder, '证人.txt'), '张三 13800138000，欠款五万元');
    await waitForWebPage((text) => text.includes('证人.txt'));
    await lawyer.openFolder('另一案', { '说明.txt': '与此无关' });
    // Returns what the assistant on the web was given for this question. Its answer must be on the
    // web first, because only then is the last recorded call certain to belong to this question.
    const assistantInputFor = async (question: string) => {
      await submit('远山案', /\/tasks$/, { text: question });
      await waitForWebPage((text) => text.includes(`关于“${question}`));
      return JSON.stringify(
        lawyer.backend.calls.findLast(({ service }) => service === ASK_ON_WEB_SERVICE)!.body,
      );
    };
    // With reading allowed, the text is passed on, but the phone number is replaced by a mark.
    // With the box unchecked, neither the number nor the amount may appear.
    assert.match(await assistantInputFor('总结证人.txt'), /张三 \[已脱敏:手机号\]，欠款五万元/);
    await lawyer.page.getByLabel('可读文件').uncheck();
    assert.doesNotMatch(await assistantInputFor('再总结证人.txt'), /13800138000|五万元/);
    await lawyer.page.getByLabel('工作空间').selectOption('远山案');
    await lawyer.button(/证人.txt/).waitFor();
  });

  test('a task from the web isn’t sent to another case that the user opens while the agent starts', async () => {
    const agentStarts = Promise.withResolvers<void>();
    lawyer.backend.faults.set(
      CREDENTIAL_SERVICE,
      { answerAfter: agentStarts.promise },
      Number.POSITIVE_INFINITY,
    );
    await submit('远山案', /\/tasks$/, { text: '核对签收日期' });
    await lawyer.restart();
    await waitForWebPage((text) => /<h3>核对签收日期.*正在本机本地会话执行/s.test(text));
    await lawyer.page.getByLabel('工作空间').selectOption('另一案');
    await lawyer.button(/说明.txt/).waitFor();
    // Clearing the fault affects later requests. Those that already wait for an answer are
    // released by `resolve`, so both steps are needed for the agent to start.
    lawyer.backend.faults.clear(CREDENTIAL_SERVICE);
    agentStarts.resolve();
    await waitForWebPage((text) => text.includes('关于“核对签收日期'));
    assert.equal(await lawyer.button(/核对签收日期/).count(), 0);
    await lawyer.page.getByLabel('工作空间').selectOption('远山案');
    await lawyer.button(/证人.txt/).waitFor();
  });

  test('a workspace that is deleted on the web keeps its conversations on the PC, and can be shared again', async () => {
    await submit('远山案', /workspaces\/[^/]+\/delete$/);
    await lawyer.restart();
    await lawyer.button('违约金怎么算？').click();
    await lawyer.turn('第三个后续').getByText(LAST_WORDS).waitFor();
    const sharingBox = lawyer.page.getByLabel('与云端同步');
    // The box stays checked until the PC has learned of the deletion, so this repeats the event
    // until the page has reacted.
    while (await sharingBox.first().isChecked()) {
      // The page looks for changes when the user returns to its window.
      await lawyer.page.evaluate('dispatchEvent(new Event("focus"))');
      await new Promise((resolve) => setTimeout(resolve, 200));
    }
    const shareAgain = async () => {
      await toggleSharing();
      await lawyer.button('同步').click();
      await waitForWebPage((text) => text.includes('付款记录.txt'));
    };
    // The first attempt to register the workspace again meets an unavailable service. Sharing must
    // succeed all the same, without another click by the user.
    lawyer.backend.faults.set(REGISTER_SERVICE, { status: 503 });
    await shareAgain();
    await submit('远山案', /workspaces\/[^/]+\/delete$/);
    // At this point, the PC doesn't know of the deletion yet.
    await toggleSharing();
    await lawyer.page.getByText('不再同步').waitFor();
    await shareAgain();
    await lawyer.button('新对话').click();
    await lawyer.ask('再次共享后的问题');
    await waitForWebPage((text) => text.includes('再次共享后的问题'));
  });

  test('a shared workspace can be removed from the list, and its copies stay on the web', async () => {
    // Reads the id before the removal, because the workspace can't be found in the list
    // afterwards.
    const { id } = await findLocalWorkspace();
    await lawyer.chooseForCase('移出列表');
    await lawyer.page.getByRole('status').getByRole('button', { name: '移出' }).click();
    const page = await waitForWebPage((text) => text.includes('没有电脑提供它'));
    assert.match(page, /付款记录.txt[\s\S]*再次共享后的问题/);
    await lawyer.page
      .getByLabel('工作空间')
      .getByRole('option', { name: '远山案' })
      .waitFor({ state: 'detached' });
    const cacheEntry = JSON.stringify({
      ...cachePlaceOf(id),
      cacheKey: cacheKeyOf('history', 'conversations'),
    });
    // Removing the case must also remove its stored list of conversations from the PC, although
    // the copies on the web stay.
    assert.equal(await lawyer.page.evaluate(`hollarvineDesktop.conversationCache.read(${cacheEntry})`), null);
  });
});
