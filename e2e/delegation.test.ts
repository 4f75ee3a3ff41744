// Tests the work that the agent hands to the cloud agent or to sub-agents. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { docx } from '../host/common/testDocuments.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

/**
 * The only sentence of 采购合同.docx. The first test looks for it in the cloud's answer, which shows
 * that the text of the attached file reached the cloud. It contains no characters with a special
 * meaning in a regular expression, so it can be passed to RegExp as it is.
 */
const CLAUSE = '逾期付款的，每日按货款的百分之一支付违约金。';
/**
 * These names select calls in the backend's record, and this one is also the key for delaying
 * responses. The record keeps the placeholder {task} instead of a task's id, so one name matches
 * the calls for different tasks.
 */
const DELEGATE_SERVICE = 'POST /morvelin/api/cloud-agent/delegate';
const CANCEL_SERVICE = 'POST /morvelin/api/cloud-agent/tasks/{task}/cancel';

describe('work for the cloud agent and sub-agents', () => {
  // All tests share this one application and run in order. Some need what earlier ones left
  // behind: the test with the confirmation uses the conversation 合同二 of the test before it, and
  // the last test uses 分头查. So a single test may not work alone.
  let lawyer: ClickedPage;

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    await lawyer.openFolder('远山案', { '采购合同.docx': docx([CLAUSE]) });
    // Later tests rely on this permission being on. The test that switches it off must switch it
    // on again.
    await lawyer.page.getByLabel('可读文件').check();
  });
  after(() => lawyer.close());

  /**
   * Returns how many tasks were ordered from the cloud. Repeated requests with the same id cost nothing, so they count
   * once.
   */
  const countDelegations = () => {
    // The record contains repeated requests too, for example when an order is sent again after a
    // crash. Three calls with the ids a, a and b count as 2.
    const calls = lawyer.backend.calls.filter(({ service }) => service === DELEGATE_SERVICE);
    return new Set(calls.map(({ body }) => body.request_id)).size;
  };

  /**
   * Delays the cloud's responses to one kind of request. The cloud still handles these requests immediately. Returns a
   * function that ends the delay.
   */
  function hold(service: string): () => void {
    const { faults } = lawyer.backend;
    const { promise, resolve } = Promise.withResolvers<void>();
    // Requests wait on the same promise, and the infinite count keeps the delay in force when a
    // request is repeated. A test that doesn't end its delay would therefore also block the tests
    // after it.
    faults.set(service, { answerAfter: promise }, Number.POSITIVE_INFINITY);
    // Clearing the entry lets new requests through, and resolving the promise releases those that
    // already wait. Call this once: a second call would also clear a delay that a later hold() has
    // set for the same service.
    return () => {
      faults.clear(service);
      resolve();
    };
  }
  /**
   * Delays the cloud's reports about its tasks, so that no task seems to end. Returns a function that ends the delay.
   */
  const holdWork = () => hold('GET /morvelin/api/cloud-agent/tasks/{task}/events');

  /**
   * Holds back the messages that tell the page about work in the cloud, as on a slow computer. Returns a function that
   * sends these messages.
   */
  async function holdNews(): Promise<() => Promise<void>> {
    // This function runs in the application's main process, so it can't use variables of the test.
    // What it keeps, such as the held messages, lives there until the application ends.
    await lawyer.application.run(({ BrowserWindow }) => {
      const { webContents } = BrowserWindow.getAllWindows()[0];
      const { send } = webContents;
      const held: Parameters<typeof send>[] = [];
      // Only messages about the cloud's progress are queued. Others pass at once and so overtake
      // them, which is how the page can learn that a turn has ended before it learns that its work
      // still runs.
      webContents.send = (...news) => {
        if (JSON.stringify(news).includes('"cloud.progress"')) held.push(news);
        else send.apply(webContents, news);
      };
      // The function that releases the messages is a separate call into the main process and can't
      // reach `held`. An event on webContents connects the two. The cast is needed because
      // Electron's types don't know this event name.
      webContents.once('held-news' as 'focus', () => {
        // Puts the real method back before sending, so later messages aren't queued again. The
        // held ones go out in the order in which they arrived.
        webContents.send = send;
        for (const news of held) send.apply(webContents, news);
      });
    });
    // The listeners of an event run before emit returns, so all held messages have been sent when
    // this promise resolves.
    return () =>
      lawyer.application.run(({ BrowserWindow }) => {
        BrowserWindow.getAllWindows()[0].webContents.emit('held-news');
      });
  }

  /**
   * Works only if 现场.zip is attached to the question. The page reports this unreadable file when the engine has
   * received the question.
   */
  const waitUntilEngineHasPrompt = () => lawyer.page.getByText('没有附上《现场.zip》').waitFor();

  // The choice holds for one question only, so tests call this again before each question that
  // needs the review. A question that is asked without it doesn't get one.
  async function chooseReview(): Promise<void> {
    await lawyer.page.locator('.composer').getByRole('button', { name: '更多' }).click();
    await lawyer.page.getByLabel('专业能力').selectOption('合同审核');
    await lawyer.page.keyboard.press('Escape');
  }

  test('an opinion from the cloud is shown completely, and its file can be saved', async () => {
    await lawyer.attach('采购合同');
    await chooseReview();
    await lawyer.ask('请给一份正式意见');
    const answer = lawyer.turn('正式意见');
    // The text is read only once below, without waiting. So the opinion must be there first.
    await answer.getByText('保留履行记录').waitFor();
    assert.match(await answer.innerText(), new RegExp(CLAUSE));
    await answer.getByRole('button', { name: '保存到工作空间' }).click();
    await answer.getByRole('button', { name: '合同审核意见.docx' }).click();
    await lawyer.page.getByRole('heading', { name: '合同审核意见.docx' }).waitFor();
    // Leaves the opened file, because the next test continues in this conversation.
    await lawyer.button('返回').click();
  });

  test('if the model answers without the chosen cloud agent, the cloud does the work afterwards and adds its file', async () => {
    const { options } = lawyer.backend.models;
    // Slows the model, so that an answer takes long enough for the previous question's file to
    // arrive meanwhile. The option belongs to the shared backend and must go back to 0 for the
    // later tests.
    options.paceMs = 20;
    for (const question of ['违约金高不高？', '管辖怎么约定？']) {
      await chooseReview();
      await lawyer.ask(question);
      const answer = lawyer.turn(question);
      await answer.getByText(LAST_WORDS).waitFor();
      // The file arrives later, while the next question is answered.
      await answer.locator('.work li').filter({ hasText: '合同审核' }).waitFor({ state: 'attached' });
    }
    // Leaves the conversation and opens it again by its first question. The files must then come
    // from what was stored, not from what the page still showed.
    await lawyer.button('新对话').click();
    options.paceMs = 0;
    await lawyer.button('请给一份正式意见').click();
    for (const question of ['违约金高不高？', '管辖怎么约定？'])
      await lawyer.turn(question).getByText('合同审核意见').waitFor();
  });

  test('a slow download appears under its own question, even if the user asks other questions meanwhile', async () => {
    const letDownload = hold('GET /morvelin/api/cloud-agent/tasks/{task}/artifacts/{artifact}/download');
    const questions = ['甲约的正式意见', '乙约的正式意见', '把催款要点整理成文件'];
    // Locators look for their element only when they are used, so they can be made before the
    // questions are asked.
    const [first, second, third] = questions.map((question) => lawyer.turn(question));
    await lawyer.button('新对话').click();
    for (const question of questions.slice(0, 2)) {
      await lawyer.ask(question);
      await lawyer.turn(question).getByText('保留履行记录').waitFor();
    }
    // Saves in the opposite order of the questions. If files were simply placed in the order of
    // their downloads, they would end up under the wrong answers.
    for (const answer of [second!, first!])
      await answer.getByRole('button', { name: '保存到工作空间' }).click();
    // For a moment after an answer, the page keeps the conversation open in the background. This test needs the
    // conversation closed.
    await pause(1500);
    await lawyer.button('新对话').click();
    await first!.waitFor({ state: 'detached' });
    await lawyer.button(questions[0]).click();
    // While both downloads still wait, this question produces a third file, one that the agent
    // writes itself after the user allows it. The late downloads must not land under this newest
    // question.
    await lawyer.ask(questions[2]);
    await lawyer.allow();
    await third!.getByRole('button', { name: '催款要点.md' }).waitFor();
    letDownload();
    // Both opinions have the same file name, so the pattern accepts extra characters before the
    // ending. The total of three shows that no file is listed twice. The check runs again after a
    // reload, when the page has to rebuild the list from stored data.
    const assertFilesInPlace = async () => {
      for (const answer of [first!, second!])
        await answer.getByRole('button', { name: /^合同审核意见.*docx$/ }).waitFor();
      await third!.getByRole('button', { name: '催款要点.md' }).waitFor();
      assert.equal(await lawyer.page.locator('.answer-files > li').count(), 3);
    };
    await assertFilesInPlace();
    await lawyer.page.reload();
    await lawyer.button(questions[0]).click();
    await assertFilesInPlace();
  });

  test('a file that arrives while no page follows the conversation appears under the question that ordered it', async () => {
    const { models } = lawyer.backend;
    // The empty archive can't be read, which is what waitUntilEngineHasPrompt needs. It stays in
    // the folder for later tests that attach 现场 as well.
    await lawyer.drop(lawyer.page.getByRole('complementary', { name: '文件' }), { '现场.zip': '' });
    await lawyer.button('新对话').click();
    // The session's folder is found by comparison: it is the one that didn't exist before the
    // first question.
    const known = lawyer.sessionFolders();
    await lawyer.ask('先说说催款');
    await lawyer.turn('先说说催款').getByText(LAST_WORDS).waitFor();
    const [folder] = lawyer.sessionFolders().filter((file) => !known.includes(file));
    const record = () => readFileSync(path.join(lawyer.folder, folder!, 'events.jsonl'), 'utf8');
    // The model is held so that all three questions are waiting before the page reloads. The first
    // two have the review chosen and the third has not.
    models.hold();
    await chooseReview();
    await lawyer.ask('定金能退吗？');
    await chooseReview();
    await lawyer.ask('缺少信息也能审吗？');
    await lawyer.attach('采购合同');
    await lawyer.attach('现场');
    await lawyer.ask('利息怎么算？');
    await waitUntilEngineHasPrompt();
    // Runs as the old page goes away, after its last chance to save something. So the new page
    // starts without the old one's session storage and doesn't follow the conversation.
    await lawyer.page.evaluate(`addEventListener('pagehide', () => sessionStorage.clear())`);
    await lawyer.page.reload();
    models.letGo();
    // Splitting gives one piece more than there are matches. The loop ends with five pieces, which
    // means four finished turns: the opening question and the three that were waiting.
    while (record().split('"turn/end"').length <= 4) await pause(10);
    await lawyer.button('先说说催款').click();
    await lawyer.turn('定金能退吗').getByText('合同审核意见').waitFor();
    // The words 缺少信息 in the question make the cloud report that the contract's text is missing. So
    // one conversation has a file, a failure and an answer without work, each to be shown in its
    // own place.
    await lawyer.turn('缺少信息').getByText('合同审核没有完成：还缺少合同正文').waitFor();
    assert.equal(await lawyer.turn('利息怎么算').getByText('合同审核意见').count(), 0);
  });

  test('if the page reloads just as a file arrives, the file is offered under its question until it is saved', async () => {
    await lawyer.button('新对话').click();
    // The page reloads just when the host tells it about the file. So the message is lost, and the host can't notice
    // that.
    await lawyer.application.run(({ BrowserWindow }) => {
      const { webContents } = BrowserWindow.getAllWindows()[0];
      const { send } = webContents;
      webContents.send = (channel, ...news) => {
        const text = JSON.stringify(news);
        // Messages about progress are dropped as well, so the page doesn't learn of the work in
        // another way. They leave the replacement in place. Only the message with the file goes on
        // to the lines below.
        if (!/cloud\.progress|cloud-artifact:/.test(text)) send.call(webContents, channel, ...news);
        if (!text.includes('cloud-artifact:')) return;
        // Restores the method before reloading, so the new page gets its messages and a later file
        // doesn't cause another reload.
        webContents.send = send;
        webContents.reload();
      };
    });
    // Keeps the work from being accepted until the second question is waiting too. Otherwise the
    // file could arrive, and the page reload, before that question was sent.
    const accept = hold(DELEGATE_SERVICE);
    // Makes the reloaded page forget that this conversation was being answered. So the page gets no events of the
    // conversation until the user opens it.
    await lawyer.page.evaluate(`addEventListener('pagehide', () => sessionStorage.clear())`);
    // Starts listening before anything can cause the reload. The event would be missed if the test
    // began to wait only after accept().
    const reloaded = lawyer.page.waitForEvent('load');
    const known = lawyer.sessionFolders();
    await lawyer.ask('租约的正式意见');
    await lawyer.attach('采购合同');
    await lawyer.attach('现场');
    await lawyer.ask('租金怎么付？');
    await waitUntilEngineHasPrompt();
    accept();
    await reloaded;
    const [folder] = lawyer.sessionFolders().filter((file) => !known.includes(file));
    const record = () => readFileSync(path.join(lawyer.folder, folder!, 'events.jsonl'), 'utf8');
    // Three pieces mean two finished turns, one for each question.
    while (record().split('"turn/end"').length <= 2) await pause(10);
    const conversation = lawyer.button('租约的正式意见').first();
    await conversation.click();
    await lawyer.turn('租金怎么付').getByText(LAST_WORDS).waitFor();
    const save = lawyer.turn('租约的正式意见').getByRole('button', { name: '保存到工作空间' });
    await save.click();
    // The button disappears once the file is saved. Reloading earlier could interrupt the saving.
    await save.waitFor({ state: 'detached' });
    await lawyer.page.reload();
    await conversation.click();
    await lawyer.turn('租约的正式意见').getByRole('button', { name: '合同审核意见' }).waitFor();
    // The saved file must not be offered a second time. This counts the buttons on the whole page,
    // not just under the question.
    assert.equal(await lawyer.button('保存到工作空间').count(), 0);
  });

  test('a failed answer can’t be repeated while the cloud is still accepting its work', async () => {
    const { models } = lawyer.backend;
    const accept = hold(DELEGATE_SERVICE);
    // Queues one refusal, which makes the model's answer fail while the order for the chosen work
    // is still waiting for the cloud's response.
    models.options.refusals.push(400);
    await chooseReview();
    await lawyer.ask('押金能抵租金吗？');
    const answer = lawyer.turn('押金能抵租金吗');
    await answer.getByText('云端还在处理').waitFor();
    // A count doesn't wait, so it means something only after the text above has appeared.
    assert.equal(await answer.getByRole('button', { name: '重新生成' }).count(), 0);
    accept();
    await answer.getByText('合同审核意见').waitFor();
  });

  test('if the model fails after the cloud has finished, the answer shows the file and can be repeated', async () => {
    const before = countDelegations();
    const endWork = holdWork();
    await lawyer.button('新对话').click();
    await lawyer.ask('转租的正式意见');
    // The refusal must hit the request that follows the cloud's work. If it were queued before the
    // order was placed, it would fail the request in which the model asks for the work.
    while (countDelegations() === before) await pause(20);
    lawyer.backend.models.options.refusals.push(400);
    endWork();
    const answer = lawyer.turn('转租的正式意见');
    // The exact match is needed because 合同审核 is also the beginning of 合同审核意见.
    await answer.getByText('合同审核', { exact: true }).waitFor();
    await answer.getByRole('button', { name: '重新生成' }).waitFor();
  });

  test('if the agent may not read files, an attached file goes to the cloud only for work that the user has chosen', async () => {
    const tasks = () => lawyer.backend.calls.filter(({ service }) => service === DELEGATE_SERVICE);
    const before = tasks().length;
    await lawyer.page.getByLabel('可读文件').uncheck();
    // The first question leaves it to the model to ask for the cloud's opinion. The second has the
    // review chosen by the user, which the branch below recognizes by its first two characters.
    for (const question of ['附件的正式意见', '审核附件的正式意见']) {
      await lawyer.button('新对话').click();
      await lawyer.attach('采购合同');
      if (question.startsWith('审核')) await chooseReview();
      await lawyer.ask(question);
      // Either outcome ends the waiting: the request to tick the box, or the opinion. Which
      // question really reached the cloud is decided by the comparison at the end.
      await lawyer
        .turn(question)
        .getByText(/请勾选后附上文件，再问一次|保留履行记录/)
        .waitFor();
    }
    // Restores the permission before the assertion, so a failure here doesn't spread to the later
    // tests.
    await lawyer.page.getByLabel('可读文件').check();
    // Only the first line of each order is compared, because more text can follow the question.
    // The list must have exactly one entry.
    assert.deepEqual(
      tasks()
        .slice(before)
        .map(({ body }) => String((body as { question: string }).question).split('\n')[0]),
      ['审核附件的正式意见'],
    );
  });

  test('before paid work, the page shows its price and warns of missing or too long files, and the work uses the chosen knowledge bases', async () => {
    const menu = lawyer.page.locator('.composer').getByRole('button', { name: '更多' });
    const nothingAttached = lawyer.page.getByText('没有附上文件，云端只会收到这段话');
    const tasks = () => lawyer.backend.calls.filter(({ service }) => service === DELEGATE_SERVICE);
    const before = tasks().length;
    await lawyer.button('新对话').click();
    await chooseReview();
    await nothingAttached.waitFor();
    // The price can also be in the page without being visible, so hidden copies are left out.
    const price = lawyer.page.getByText('预计 0-20 积分').filter({ visible: true });
    await price.waitFor();
    await menu.click();
    await lawyer.page.getByLabel('专业能力').selectOption('文件脱敏');
    // Waits until the page has reacted to the new choice. The count of prices below doesn't wait
    // and could otherwise still see the old state.
    await nothingAttached.waitFor({ state: 'detached' });
    assert.equal(await price.count(), 0, 'masking is done on this computer');
    await lawyer.page.getByLabel('专业能力').selectOption('合同审核');
    await lawyer.page.getByLabel('合同审查要点').check();
    await lawyer.page.keyboard.press('Escape');
    await nothingAttached.waitFor();
    // Slows the import so that the state in between can be checked: the warning about missing
    // files is already gone, but the file can't be removed yet.
    await lawyer.answerLate({ 'local-workspace:import-session-attachment': 1500 });
    await lawyer.drop(lawyer.page.locator('.chat'), { '往来函件.txt': '函'.repeat(110_000) });
    await nothingAttached.waitFor({ state: 'detached' });
    await lawyer.page.getByText('附件原文会上传云端').waitFor();
    assert.equal(await lawyer.button('不附上 往来函件.txt').count(), 0, 'the file is still being imported');
    // Without arguments, this ends the delay.
    await lawyer.answerLate();

    const question = '往来函件的正式意见';
    await lawyer.ask(question);
    // The file has 110,000 characters, which is too long for the cloud. The question isn't sent,
    // so the user can remove the file and ask again.
    await lawyer.page.getByText('《往来函件.txt》太长，云端读不到全文，请分成几份再附上').waitFor();
    await lawyer.holds(question);
    await lawyer.button('不附上 往来函件.txt').click();
    await lawyer.ask(question);
    await lawyer.turn(question).getByText('保留履行记录').waitFor();
    const selections = tasks()
      .slice(before)
      .map(({ body }) => body.selection as Record<string, unknown>);
    // One entry shows two things: the rejected attempt ordered nothing, and the second one carried
    // the knowledge base that was ticked in the menu.
    assert.deepEqual(
      selections.map(({ knowledge_base_ids }) => knowledge_base_ids),
      [['kb-contracts']],
    );
  });

  test('failed work is reported under its own answer, and no work is ordered if the user quits during an answer', async () => {
    const { models } = lawyer.backend;
    await lawyer.button('新对话').click();
    await chooseReview();
    await lawyer.ask('条款写全了吗？缺少信息');
    // Used twice, because the reason for the failure must still be shown after the restart.
    const waitForReason = () =>
      lawyer.turn('条款写全了吗').getByText('合同审核没有完成：还缺少合同正文，请上传后再试。').waitFor();
    await waitForReason();
    assert.equal(await lawyer.turn('条款写全了吗').getByRole('listitem').getByText('保存').count(), 0);

    const before = countDelegations();
    models.hold();
    await chooseReview();
    await lawyer.ask('还有哪些风险？');
    // The answer has begun but can't finish, because the model is held. The chosen work would be
    // ordered only afterwards, so quitting now must leave the number of orders unchanged.
    await lawyer.turn('还有哪些风险').getByText('关于“').waitFor();
    await lawyer.restart();
    models.letGo();
    await lawyer.button('条款写全了吗？缺少信息').click();
    await lawyer.turn('还有哪些风险').getByRole('button', { name: '重新生成' }).waitFor();
    await waitForReason();
    assert.equal(countDelegations(), before);
  });

  test('work that the user stops before the cloud has accepted it is cancelled, even if he quits at once', async () => {
    const before = countDelegations();
    const accept = hold(DELEGATE_SERVICE);
    await lawyer.button('新对话').click();
    await lawyer.ask('担保的正式意见');
    // From here the cloud has the order, but the application doesn't have its response. It can't
    // cancel the task before that response arrives.
    while (countDelegations() === before) await pause(20);
    await lawyer.button('停止').click();
    // Not awaited here, because the restart can't finish until accept() is called below.
    const restarted = lawyer.restart();
    // If the application didn't wait for the cloud's response, it would have ended by now.
    await pause(1500);
    accept();
    await restarted;
    // This looks at the whole record, so it also requires that no earlier test has cancelled a
    // task.
    const cancelled = lawyer.backend.calls.filter(({ service }) => service === CANCEL_SERVICE);
    assert.deepEqual(
      cancelled.map(({ userId }) => userId),
      ['lawyer-lin'],
    );
  });

  test('a paid review continues after a crash, isn’t ordered again, and its file appears under its answer', async () => {
    const { models } = lawyer.backend;
    const before = countDelegations();
    // Slows the answer, so that the application is killed while the answer is still being written.
    models.options.paceMs = 100;
    await lawyer.button('新对话').click();
    await lawyer.ask('合同二的正式意见');
    await lawyer.turn('合同二').getByText('阅读材料').waitFor({ state: 'attached' });
    // The process id is read inside the application, because that process must be killed. SIGKILL
    // leaves it no time to save or to tell the cloud anything.
    process.kill(await lawyer.application.run(() => process.pid), 'SIGKILL');
    await lawyer.application[Symbol.asyncDispose]();
    models.options.paceMs = 0;
    // Set before the restart, so that the application finds its task still running when it asks
    // the cloud again.
    const endWork = holdWork();
    await lawyer.start();
    // Without this news the page doesn't know that the work goes on, so it still offers to repeat
    // the answer. The click then shows that the host refuses by itself.
    const letNews = await holdNews();
    await lawyer.button('合同二的正式意见').click();
    const answer = lawyer.turn('合同二');
    await answer.getByRole('button', { name: '重新生成' }).click();
    await lawyer.page.getByRole('status').getByText('所以没有再问一次').waitFor();
    // Now the page learns of the running work and must take the button away.
    await letNews();
    await answer.getByText('云端还在处理').waitFor();
    assert.equal(
      await answer.getByRole('button', { name: '重新生成' }).count(),
      0,
      'there is no button to order the running work again',
    );
    endWork();
    // The file arrives after a newer question and must still appear under the old one.
    await lawyer.ask('管辖怎么约定？');
    await answer.getByText('合同审核', { exact: true }).waitFor();
    assert.equal(countDelegations(), before + 1);
  });

  test('a finished review is ordered again only if the user confirms it', async () => {
    const before = countDelegations();
    // This is the original turn of the previous test. A confirmed repetition adds a second turn
    // with the same question, which is why the end of this test uses last().
    const failed = lawyer.turn('合同二').first();
    const regenerateButton = failed.getByRole('button', { name: '重新生成' });
    const confirmButton = lawyer.button('仍要重新生成');
    await regenerateButton.click();
    await confirmButton.waitFor();
    // Saves both files to show that saving changes nothing: the next click must ask for
    // confirmation again, and nothing may be ordered before that.
    for (const title of ['合同审核意见', '合同审核']) {
      const file = failed
        .getByRole('listitem')
        .filter({ has: lawyer.page.getByText(title, { exact: true }) });
      const save = file.getByRole('button', { name: '保存到工作空间' });
      await save.click();
      await save.waitFor({ state: 'detached' });
    }
    await regenerateButton.click();
    await confirmButton.waitFor();
    assert.equal(countDelegations(), before);
    await confirmButton.click();
    await lawyer.turn('合同二').last().getByText('保留履行记录').waitFor();
    // The original turn loses its button once it has been repeated, and exactly one order was
    // added.
    assert.deepEqual([countDelegations(), await regenerateButton.count()], [before + 1, 0]);
  });

  test('files and answers appear under their own questions even if the cloud is faster than the engine', async () => {
    const { models } = lawyer.backend;
    const before = countDelegations();
    const endWork = holdWork();
    await lawyer.button('新对话').click();
    // This turn ends before the model is held, so the conversation already has a finished answer
    // when the next two questions wait.
    await lawyer.ask('先说说仓储');
    await lawyer.turn('先说说仓储').getByText(LAST_WORDS).waitFor();
    models.hold();
    await chooseReview();
    await lawyer.ask('仓储费高不高？');
    await lawyer.attach('采购合同');
    await lawyer.attach('现场');
    await lawyer.ask('货损谁来赔？');
    await waitUntilEngineHasPrompt();
    // Makes the reloaded page forget that this conversation was being answered. So the page gets no events of its next
    // turns.
    await lawyer.page.evaluate(`addEventListener('pagehide', () => sessionStorage.clear())`);
    await lawyer.page.reload();
    models.letGo();
    // Kills the application only after the chosen work has been ordered. After the restart, the
    // cloud's task and the engine's waiting turns have to be matched again.
    while (countDelegations() === before) await pause(20);
    process.kill(await lawyer.application.run(() => process.pid), 'SIGKILL');
    await lawyer.application[Symbol.asyncDispose]();
    await lawyer.start();
    // The engine must be running before it can be given a fault.
    while (!lawyer.application.output().includes('dsh web: ')) await pause(20);
    await lawyer.engineFault('tell-late');
    await lawyer.button('先说说仓储').first().click();
    await lawyer.ask('仓单能转让吗？');
    await pause(300);
    endWork();
    await lawyer.turn('仓单能转让吗').getByText('关于“仓单能转让吗').waitFor();
    await lawyer.turn('仓储费高不高').getByText('关于“仓储费高不高').waitFor();
    await lawyer.turn('仓储费高不高').getByText('合同审核意见').waitFor();
    // The work was ordered before the crash, and the restart must not order it again.
    assert.equal(countDelegations(), before + 1);
  });

  test('a chosen review that the cloud continues after the engine has crashed isn’t ordered again', async () => {
    const { models } = lawyer.backend;
    const before = countDelegations();
    const endWork = holdWork();
    await lawyer.button('新对话').click();
    await chooseReview();
    models.hold();
    await lawyer.ask('保证期间多长？');
    const answer = lawyer.turn('保证期间多长');
    await answer.getByText('关于“').waitFor();
    // Delays the end of the engine's connections. So the host first notices that the engine's process has ended, and
    // then gives the chosen work to the cloud.
    await lawyer.application.run(
      (_shell, port) => {
        // The function runs in the main process without this file's imports, so it gets the module
        // from `process`.
        const { prototype } = process.getBuiltinModule('node:net').Socket;
        const { emit } = prototype;
        // This has to be a normal function, not an arrow function, because `this` is the socket
        // that emits the event.
        const emitLate = function (this: typeof prototype, ...event: Parameters<typeof emit>) {
          // Only connections to the engine's port are affected, and only the events that report
          // their end. Data still arrives on time.
          const isLate = this.remotePort === port && ['end', 'error', 'close'].includes(String(event[0]));
          if (isLate) globalThis.setTimeout(() => emit.apply(this, event), 1000);
          // For a delayed event, returns true as if a listener had received it. Other events go
          // straight to the original method.
          return isLate || emit.apply(this, event);
        };
        // Sockets inherit `emit`. Giving their own prototype a new one changes sockets only and
        // leaves other event emitters alone.
        Object.assign(prototype, { emit: emitLate });
      },
      Number(new URL(lawyer.engineAddress()).port),
    );
    await lawyer.engineFault('die');
    models.letGo();
    await answer.getByRole('button', { name: '重新生成' }).click();
    await lawyer.page.getByRole('status').getByText('所以没有再问一次').waitFor();
    await answer.getByText('云端还在处理').waitFor();
    // Compares both numbers at once: the question still has one turn, so the click added none, and
    // the work was ordered once.
    assert.deepEqual([await answer.count(), countDelegations()], [1, before + 1]);
    endWork();
    await answer.getByText('合同审核意见').waitFor();
  });

  test('a reloaded page that doesn’t know of running work in the cloud doesn’t order it again', async () => {
    const before = countDelegations();
    const endWork = holdWork();
    await lawyer.button('新对话').click();
    await lawyer.ask('合同三的正式意见');
    const answer = lawyer.turn('合同三');
    while (countDelegations() === before) await pause(20);
    await lawyer.engineFault('die');
    await answer.getByText('云端还在处理').waitFor();
    // Waits until the page has saved that the turn has ended.
    await pause(1500);
    // Delays the session's creation, so that the user can click before the page has learned of the
    // running work. The refusal must come from the host.
    await lawyer.answerLate({ 'dsh.createSession': 3000 });
    await lawyer.page.reload();
    await lawyer.button('合同三的正式意见').click();
    await answer.getByRole('button', { name: '重新生成' }).click();
    await lawyer.page.getByRole('status').getByText('所以没有再问一次').waitFor();
    await lawyer.answerLate();
    assert.equal(countDelegations(), before + 1);
    endWork();
    await answer.getByText('合同审核意见').waitFor();
  });

  test('work that was ordered just before the engine crashed isn’t ordered again', async () => {
    const before = countDelegations();
    // Two delays act together: the host has no response from the cloud, and the page gets no news
    // of the order. So the repetition has to be refused on the basis of the order alone.
    const accept = hold(DELEGATE_SERVICE);
    const letNews = await holdNews();
    await lawyer.button('新对话').click();
    await lawyer.ask('合同四的正式意见');
    while (countDelegations() === before) await pause(20);
    await lawyer.engineFault('die');
    const answer = lawyer.turn('合同四');
    await answer.getByRole('button', { name: '重新生成' }).click();
    await lawyer.page.getByRole('status').getByText('所以没有再问一次').waitFor();
    await letNews();
    accept();
    await answer.getByText('合同审核意见').waitFor();
    assert.equal(countDelegations(), before + 1);
  });

  test('the page shows the result of paid work even if the host doesn’t restart the crashed engine by itself', async () => {
    const before = countDelegations();
    const endWork = holdWork();
    await lawyer.button('新对话').click();
    await lawyer.ask('合同五的正式意见');
    while (countDelegations() === before) await pause(20);
    // The host has restarted the engine by itself after an earlier crash, so it doesn't do this again now.
    await lawyer.engineFault('die');
    // Nothing is clicked or reloaded after the crash, so the result has to reach the open page
    // without help from the user.
    endWork();
    await lawyer.turn('合同五').getByText('合同审核', { exact: true }).waitFor();
  });

  test('a conversation that is opened after an engine crash shows the result of its paid work', async () => {
    const before = countDelegations();
    const endWork = holdWork();
    await lawyer.button('新对话').click();
    await chooseReview();
    await lawyer.ask('合同六的违约金高不高？');
    while (countDelegations() === before) await pause(20);
    // After the reload, the page gets no events of this conversation until the user opens it.
    await lawyer.page.reload();
    await lawyer.button('合同六').waitFor();
    await pause(500);
    await lawyer.engineFault('die');
    await pause(500);
    await lawyer.button('合同六').click();
    // The task ends only after the conversation has been opened, so its result arrives while the
    // engine is gone.
    endWork();
    await lawyer.turn('合同六').getByText('合同审核意见').waitFor();
  });

  test('sub-agents answer the parts of a question, and each source link opens the right statute', async () => {
    await lawyer.button('新对话').click();
    await lawyer.ask('分头查：违约金过高怎么调整；试用期最长多久；没签书面劳动合同怎么赔');
    const answer = lawyer.turn('分头查');
    // Waits for the third link, as nth counts from zero. Each of the three parts needs at least
    // one source before the text is read.
    await answer
      .getByRole('link', { name: /^\[\d\]$/ })
      .nth(2)
      .waitFor();
    // Finds each quoted article with the number of its source. For example, 第十九条规定：“…” [2] gives
    // 第十九条 and 2.
    const passages = (await answer.innerText()).matchAll(
      /(第[一二三四五六七八九十百]+条)规定：“[^”]*”\s*\[(\d)\]/g,
    );
    const places = Array.from(passages, ([, article, place]) => [article, place]);
    assert.equal(places.length, 3);
    // Link numbers can occur more than once in the answer, so the first link with the number is
    // used. The passage marked as current must have the article's name in its heading.
    for (const [article, place] of places) {
      await answer
        .getByRole('link', { name: `[${place}]` })
        .first()
        .click();
      await lawyer.page.locator('[aria-current=true] h3').getByText(article!).waitFor();
    }
  });

  test('the steps of a sub-agent are shown, and its session is deleted with the conversation', async () => {
    const answer = lawyer.turn('分头查');
    await answer.locator('.work > summary').click();
    await answer.getByText('拆分子任务处理').first().click();
    await answer.getByText('法条检索').first().waitFor();

    // Imitates engines that use the ids of tool calls again in the next turn.
    const untilAllReported = lawyer.page.evaluate(`new Promise((resolve) => {
      const { receive } = shellSide;
      shellSide.receive = (messages) => {
        for (const { value } of messages) {
          const runs = value?.value?.runs ?? [];
          if (runs.filter((run) => run.subSessionId).length === 5) resolve();
          runs.forEach((run, index) => { run.callId = runs[index % 3].callId; });
        }
        receive(messages);
      };
    })`);
    // This question has two parts and the earlier one had three. With five runs, the replacement
    // above gives the fourth and fifth the ids of the first and second, so ids repeat across the
    // two turns.
    await lawyer.ask('再分头查：定金能不能退；押金能不能扣');
    await lawyer.turn('再分头查').getByText('固定格式').waitFor();
    // All five sub-agents must have a session before the folders are counted. Otherwise the number
    // below would be too small.
    await untilAllReported;
    const before = lawyer.sessionFolders().length;

    await lawyer.restart();
    await lawyer.deleteConversation('分头查');
    // Six folders disappear: the conversation's own, three from the first question and two from
    // the second. The restart shows that the link between them is stored.
    assert.equal(lawyer.sessionFolders().length, before - 6);
  });
});
