// Tests that questions and drafts aren't lost when the user changes conversations, signs out or restarts, or when the
// host is killed. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import { pdf } from '../host/common/testDocuments.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

/**
 * While this service doesn't reply, the agent can't start, so questions stay unsent. The tests
 * below use this to choose the moment at which the host is stopped.
 */
const CREDENTIAL_SERVICE = 'POST /morvelin/api/models/gateway/credentials/issue';
/**
 * Reads scanned documents. Holding back its reply keeps a question with a PDF in the state of
 * being sent.
 */
const SCAN_READING_SERVICE = 'POST /morvelin/api/bank/agents/element-documents/materials/extract';

describe('unsent questions and drafts', () => {
  let lawyer: ClickedPage;
  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    await lawyer.openFolder('远山案', { '采购合同.txt': '货到付款', '证言.txt': '货已收到' });
  });
  after(() => lawyer.close());

  const questionBox = () => lawyer.page.getByLabel('问题');

  /**
   * Opens a new conversation and waits until it is shown. A file that is dropped before that goes into the previous
   * conversation.
   */
  async function beginConversation(): Promise<void> {
    await lawyer.button('新对话').click();
    await lawyer.page.getByText('从哪里开始？').waitFor();
  }

  // Imitates a slow computer: callbacks for the next frame are collected until `drawNow` is
  // called. It first puts the real function back, so that a callback that requests another frame
  // gets a real one.
  const delayDrawing = () =>
    lawyer.page.evaluate(`{
      const draw = requestAnimationFrame;
      const late = [];
      window.requestAnimationFrame = (callback) => late.push(callback);
      window.drawNow = () => {
        window.requestAnimationFrame = draw;
        for (const callback of late) callback(performance.now());
      };
    }`);

  test('after a restart, each unsent question is back in its conversation', async () => {
    await lawyer.page.getByLabel('查找文件').fill('采购');
    await lawyer.button(/采购合同/).click();
    const editor = lawyer.page.getByRole('textbox', { name: '采购合同.txt' });
    await editor.fill('货到七日内付款');
    // The file is attached after it has been edited, so the conversation has both a changed file
    // and, further below, questions about it.
    await lawyer.button('附到对话').click();
    await lawyer.button('不附上 采购合同.txt').waitFor();

    lawyer.backend.models.hold();
    // The agent may still be starting when these questions are sent.
    await lawyer.ask('付款期限写清楚了吗？');
    await lawyer.ask('违约责任呢？');
    // The beginning of the first answer shows that the engine is at work on it. The second
    // question therefore has to wait behind it.
    await lawyer.turn('付款期限').getByText('关于“').waitFor();
    await beginConversation();
    await questionBox().fill('还没写完的新问题');
    await lawyer.drop(lawyer.page.getByLabel('对话', { exact: true }), { '签收单.txt': '三月八日' });
    await lawyer.button('不附上 签收单.txt').waitFor();
    await lawyer.button('付款期限写清楚了吗？').click();
    // The draft and the dropped file belong to the new conversation, so the box of this one has to
    // be empty.
    await lawyer.holds('');
    // The second question is still waiting in the engine. It mustn't be shown as interrupted.
    await new Promise((resolve) => setTimeout(resolve, 1500));
    assert.equal(await lawyer.turn('违约责任').getByText('本轮回答中断').count(), 0);
    lawyer.backend.models.letGo();
    await lawyer.turn('违约责任').getByText(LAST_WORDS).waitFor();
    await questionBox().fill('接着问');
    // Longer than the second after which drafts are saved, so that the restart finds this draft on
    // the disk.
    await new Promise((resolve) => setTimeout(resolve, 1500));

    await lawyer.restart();
    await lawyer.holds('还没写完的新问题');
    await lawyer.button('不附上 签收单.txt').waitFor();
    await lawyer.button('付款期限写清楚了吗？').click();
    await lawyer.holds('接着问');
    await lawyer.turn('付款期限').getByText('《采购合同.txt》', { exact: true }).waitFor();
  });

  test('a question that was sent while the agent was starting isn’t lost if the host is killed', async () => {
    lawyer.backend.faults.set(CREDENTIAL_SERVICE, 'silence', Infinity);
    await lawyer.restart();
    await lawyer.button('付款期限写清楚了吗？').click();
    await lawyer.holds('接着问');
    await lawyer.ask('刚刚问的');
    // Drafts are saved after a second. This pause is shorter, so the question must have been saved when it was sent.
    await new Promise((resolve) => setTimeout(resolve, 300));
    // SIGKILL gives the host no chance to save anything while it ends, unlike `restart`.
    process.kill(await lawyer.application.run(() => process.pid), 'SIGKILL');
    await lawyer.application[Symbol.asyncDispose]();
    await lawyer.start();
    await lawyer.button('付款期限写清楚了吗？').click();
    // The sent question is back in the box in place of the earlier draft. That draft is typed
    // again below, because later tests expect it.
    await lawyer.holds('刚刚问的');
    await questionBox().fill('接着问');
    await lawyer.button('新对话').click();
    await lawyer.ask('谁来举证');
    await lawyer.turn('谁来举证').waitFor();
    await lawyer.button('付款期限写清楚了吗？').click();
    // Gives the page time to save the question that is waiting in the other conversation, before
    // the host is restarted.
    await new Promise((resolve) => setTimeout(resolve, 1500));
    lawyer.backend.faults.clear();
    await lawyer.restart();
    await lawyer.holds('谁来举证');
    // Takes the file off the question and attaches it again from the list of attachments. A later
    // test sends this question together with the file.
    await lawyer.button('不附上 签收单.txt').click();
    await lawyer.button('附件').click();
    await lawyer.button('附到问题').click();
    await lawyer.button('最近').first().click();
    await lawyer.button('付款期限写清楚了吗？').click();
    await lawyer.holds('接着问');
  });

  test('a question that couldn’t be sent before a restart is in the question box, and not in the conversation', async () => {
    lawyer.backend.faults.set(CREDENTIAL_SERVICE, 'silence', Infinity);
    await lawyer.restart();
    await lawyer.button('付款期限写清楚了吗？').click();
    await lawyer.holds('接着问');
    await questionBox().press('Enter');
    await lawyer.turn('接着问').waitFor();
    lawyer.backend.faults.clear();
    await lawyer.restart();
    await lawyer.button('付款期限写清楚了吗？').click();
    await lawyer.holds('接着问');
    // Waits until the conversation is shown. Otherwise, the count below could be 0 just because
    // nothing has been loaded yet.
    await lawyer.turn('付款期限').waitFor();
    assert.equal(await lawyer.turn('接着问').count(), 0);
  });

  // Relies on the draft 谁来举证 and the attached file that earlier tests have left in the new
  // conversation.
  test('deleting a conversation also deletes the copy of a file that was dropped into it', async () => {
    await lawyer.button('新对话').click();
    await lawyer.button('不附上 签收单.txt').waitFor();
    await questionBox().press('Enter');
    await lawyer.turn('谁来举证').getByText('附件《签收单.txt》').waitFor();
    // Searches all subfolders, so that a copy is found wherever the application keeps it.
    const copies = () =>
      readdirSync(lawyer.folder, { recursive: true, encoding: 'utf8' }).filter((file) =>
        file.endsWith('签收单.txt'),
      );
    assert.equal(copies().length, 1);
    await lawyer.deleteConversation('谁来举证');
    assert.deepEqual(copies(), []);
  });

  test('a dropped file stays in its conversation, even if the agent starts after the user has left it', async () => {
    const { promise, resolve: startAgent } = Promise.withResolvers<void>();
    const answerAfter = { answerAfter: promise };
    lawyer.backend.faults.set(CREDENTIAL_SERVICE, answerAfter);
    await lawyer.restart();
    await lawyer.button(/证言/).waitFor();
    await beginConversation();
    await lawyer.drop(lawyer.page.getByLabel('对话', { exact: true }), { '收条.txt': '三月九日' });
    // The user leaves the conversation while the file is still waiting for the agent. After the
    // start, the file must go to the conversation into which it was dropped, and not to the one
    // that is open by then.
    await lawyer.button('付款期限写清楚了吗？').click();
    startAgent();
    await lawyer.ask('收到了吗？');
    await lawyer.turn('收到了吗？').getByText(LAST_WORDS).waitFor();
    assert.equal(await lawyer.button('不附上 收条.txt').count(), 0);
    await lawyer.button('新对话').click();
    await lawyer.button('不附上 收条.txt').click();
  });

  test('a question that is too long returns to the question box, with advice on what to do', async () => {
    const long = '长'.repeat(20_001);
    await questionBox().fill(long);
    await lawyer.page.keyboard.press('Enter');
    await lawyer.page.getByText('长的材料请存成文件').waitFor();
    // The whole text has to come back, as the user may have no other copy of it.
    assert.equal(await questionBox().inputValue(), long);
  });

  test('unsaved text in a file and in the question box isn’t lost in a reload', async () => {
    // The file is dropped on the list of files and not on the conversation, so it becomes a file
    // of the folder that can be edited.
    await lawyer.drop(lawyer.page.getByRole('complementary', { name: '文件' }), { '笔记.txt': '开庭前' });
    await lawyer.button(/笔记/).click();
    const editor = lawyer.page.getByRole('textbox', { name: '笔记.txt' });
    await editor.fill('开庭前核对原件');
    await lawyer.button('新对话').click();
    await questionBox().fill('原件在谁手里');
    await lawyer.page.reload();
    await lawyer.holds('原件在谁手里');
    await lawyer.button(/笔记/).click();
    await editor.waitFor();
    assert.equal(await editor.inputValue(), '开庭前核对原件');
    await lawyer.button('返回').click();
  });

  test('on a slow computer, an old draft doesn’t mix with a new question, and the question box keeps the focus', async () => {
    await lawyer.button('新对话').click();
    await questionBox().fill('旧草稿');
    await lawyer.button('付款期限写清楚了吗？').click();
    await lawyer.holds('');
    const hostPid = await lawyer.application.run(() => process.pid);
    // Pauses the host, so that the page can't get the saved draft of the new conversation yet.
    process.kill(hostPid, 'SIGSTOP');
    try {
      await lawyer.button('新对话').click();
      // The host continues after half a second by means of a timer, because `fill` waits until the
      // box can be written in, which may need the host's reply.
      setTimeout(() => process.kill(hostPid, 'SIGCONT'), 500);
      await questionBox().fill('新问题');
      await lawyer.application.run(() => {});
    } finally {
      // Also continues the host if a step above has failed, since a paused process couldn't be
      // closed in `after`. A second signal to a running process does no harm.
      process.kill(hostPid, 'SIGCONT');
    }
    // Each call goes to the host and back. After five of them, a late reply with the old draft
    // would have arrived and replaced the new question.
    for (let answers = 0; answers < 5; answers += 1) await lawyer.page.evaluate('desktop.getVersion()');
    assert.equal(await questionBox().inputValue(), '新问题');
    await delayDrawing();
    await lawyer.button('付款期限写清楚了吗？').click();
    // Returns what the box contains at the first moment when the user could write in it. It looks
    // again with `setTimeout`, because frames are held back here. The text of the previous
    // conversation must be gone by then.
    const firstWritable = await lawyer.page.evaluate(`new Promise((found) => {
      const box = document.querySelector('[aria-label=问题]');
      const look = () => (box.readOnly ? setTimeout(look) : found(box.value));
      look();
    })`);
    assert.equal(firstWritable, '');
    await lawyer.page.evaluate('drawNow()');

    await lawyer.button(/证言/).click();
    await lawyer.page.getByRole('textbox', { name: '证言.txt' }).waitFor();
    await delayDrawing();
    await lawyer.button('返回').click();
    await questionBox().fill('证人在场吗');
    await lawyer.page.evaluate('drawNow()');
    // The key goes to the element with the focus. The question is sent only if the delayed drawing
    // hasn't taken the focus from the question box.
    await lawyer.page.keyboard.press('Enter');
    await lawyer.page.getByRole('heading', { name: '证人在场吗' }).waitFor();
  });

  test('a question that is being sent is shown only in its conversation, even after a reload', async () => {
    const list = lawyer.page.getByRole('navigation', { name: '对话列表' });
    const entry = list.getByText('上面写了什么');
    const { promise, resolve: readScan } = Promise.withResolvers<void>();
    lawyer.backend.faults.set(SCAN_READING_SERVICE, { answerAfter: promise }, Infinity);
    writeFileSync(path.join(lawyer.folder, '远山案', '扫描件.pdf'), pdf(['回执']));
    await lawyer.button('新对话').click();
    await lawyer.attach('扫描件');
    await questionBox().fill('上面写了什么');
    await questionBox().press('Enter');
    await entry.waitFor();
    // Stopping the question while its file is still being read brings it back to the box, and its
    // conversation disappears from the list.
    await lawyer.button('停止').click();
    await lawyer.holds('上面写了什么');
    await entry.waitFor({ state: 'detached' });

    await questionBox().press('Enter');
    await lawyer.ask('日期呢');
    await lawyer.ask('谁签的字');
    await entry.waitFor();
    // Gives the page time to save the state of the three questions before it changes the
    // conversation and is reloaded.
    await new Promise((resolve) => setTimeout(resolve, 1500));
    await lawyer.button('新对话').click();
    await lawyer.holds('');
    await entry.click();
    await lawyer.holds('');
    await lawyer.page.reload();
    await entry.click();
    // Before the reload, the host hadn't received these two questions yet. So they return to the question box.
    await lawyer.holds('日期呢\n\n谁签的字');
    await new Promise((resolve) => setTimeout(resolve, 2500));
    // The first question is still being sent after the reload. A button to generate the answer
    // again would start a second one beside it.
    assert.equal(await lawyer.button('重新生成').count(), 0, 'the user could pay twice for the same answer');
    readScan();
    lawyer.backend.faults.clear(SCAN_READING_SERVICE);
    await lawyer.turn('上面写了什么').getByText(LAST_WORDS).waitFor();
  });

  test('if the first question of a conversation is refused, the conversation stays in the list for the second one', async () => {
    const { promise, resolve: readScan } = Promise.withResolvers<void>();
    lawyer.backend.faults.set(SCAN_READING_SERVICE, { answerAfter: promise });
    const list = lawyer.page.getByRole('navigation', { name: '对话列表' });
    const largeFiles = { '背面.pdf': pdf(['背面']), '卷一.txt': '', '卷二.txt': '', '卷三.txt': '' };
    await lawyer.button('新对话').click();
    for (const [name, content] of Object.entries(largeFiles)) {
      // The files without content of their own are filled with their repeated name. 卷一.txt has 6
      // characters, which makes 150,000 characters for each of the three.
      writeFileSync(path.join(lawyer.folder, '远山案', name), content || name.repeat(25_000));
      await lawyer.attach(name);
    }
    await lawyer.ask('一共几卷');
    await list.getByText('一共几卷').waitFor();
    // The reading of the PDF is still held back, so the second question is asked before the first
    // one is refused.
    await lawyer.ask('证据够不够');
    readScan();
    await lawyer.turn('证据够不够').getByText(LAST_WORDS).waitFor();
    await lawyer.holds('一共几卷');
    await lawyer.button('新对话').click();
    // The box is read-only until its draft has been loaded. Reading it earlier could miss a
    // question that was returned to the wrong conversation.
    await lawyer.page.waitForFunction('!document.querySelector("[aria-label=问题]").readOnly');
    assert.equal(await questionBox().inputValue(), '', 'the question has returned to two question boxes');
    await list.getByText('证据够不够').click();
    await lawyer.holds('一共几卷');
    await questionBox().fill('');
    for (const name of Object.keys(largeFiles)) await lawyer.button(`不附上 ${name}`).click();
  });

  test('questions that are being sent when the user signs out return to the question box', async () => {
    const { promise, resolve: readScan } = Promise.withResolvers<void>();
    lawyer.backend.faults.set(SCAN_READING_SERVICE, { answerAfter: promise });
    writeFileSync(path.join(lawyer.folder, '远山案', '回单.pdf'), pdf(['回单']));
    const entry = lawyer.page.getByRole('navigation', { name: '对话列表' }).getByText('哪天付的款');
    await lawyer.button('新对话').click();
    await lawyer.attach('回单');
    await lawyer.ask('哪天付的款');
    await lawyer.ask('付给了谁');
    await entry.waitFor();
    await lawyer.button('退出登录').click();
    await lawyer.signIn('林律师');
    // The reply arrives only after the user has signed in again. It mustn't send a question that
    // has already returned to the box.
    readScan();
    await lawyer.holds('哪天付的款\n\n付给了谁');
    assert.equal(await entry.count(), 0);
    await lawyer.button('不附上 回单.pdf').click();
  });

  test('a question that reaches the agent just before the user signs out stays in its conversation', async () => {
    lawyer.backend.models.hold();
    await lawyer.button('付款期限写清楚了吗？').click();
    await lawyer.ask('违约金多少');
    await lawyer.turn('违约金多少').getByText('关于“').waitFor();
    await lawyer.answerLate({ 'dsh.prompt': 1000 });
    await lawyer.ask('定金退不退');
    await lawyer.turn('定金退不退').waitFor();
    // Shorter than the delay of one second, so the user signs out after the question has been
    // passed on, but before the page has heard about it.
    await new Promise((resolve) => setTimeout(resolve, 300));
    await lawyer.answerLate({ 'dsh.prompt': 1000, 'conversation-cache:write': 1000 });
    await lawyer.button('退出登录').click();
    await lawyer.signIn('林律师');
    lawyer.backend.models.letGo();
    await lawyer.button('付款期限写清楚了吗？').click();
    await lawyer.turn('定金退不退').waitFor();
  });

  test('questions that couldn’t be sent return to the question box in their order', async () => {
    lawyer.backend.faults.set(CREDENTIAL_SERVICE, { status: 400 }, Infinity);
    await lawyer.restart();
    // Right after the restart, the box may not exist yet. The result is then undefined and not
    // false, so this goes on waiting.
    await lawyer.page.waitForFunction('document.querySelector("[aria-label=问题]")?.readOnly === false');
    // The host is paused until all questions have been sent, so that no question returns earlier.
    const hostPid = await lawyer.application.run(() => process.pid);
    process.kill(hostPid, 'SIGSTOP');
    for (const question of ['谁来举证', '管辖在哪里', '时效多长']) await lawyer.ask(question);
    process.kill(hostPid, 'SIGCONT');
    await lawyer.holds('谁来举证\n\n管辖在哪里\n\n时效多长');
    process.kill(hostPid, 'SIGSTOP');
    await lawyer.ask('能否上诉');
    // This draft is written while the question is still on its way. When the question is refused,
    // it has to be placed before the draft and mustn't replace it.
    await questionBox().fill('请说明谁来举证，并列出法条');
    process.kill(hostPid, 'SIGCONT');
    await lawyer.holds('能否上诉\n\n请说明谁来举证，并列出法条');
    lawyer.backend.faults.clear();
    await questionBox().fill('');
  });
});

test('a question that is stopped or interrupted returns to the question box, unless the host already has it', async () => {
  const lawyer = await ClickedPage.open('林律师');
  const { page } = lawyer;
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const questionTurn = lawyer.turn('能不能撤回');
  try {
    await lawyer.openFolder('远山案', { '证言.txt': '货已收到' });
    await lawyer.ask('谁来举证');
    await lawyer.turn('谁来举证').getByText(LAST_WORDS).waitFor();
    await lawyer.attach('证言');
    await page.locator('.composer').getByRole('button', { name: '更多' }).click();
    await page.getByLabel('专业能力').selectOption('合同审核');
    await page.keyboard.press('Escape');
    await lawyer.answerLate({ 'dsh.bootstrapGatewaySession': 3000 });
    await lawyer.ask('能不能撤回');
    await questionTurn.waitFor();
    await lawyer.button(/^停止$/).click();
    await lawyer.holds('能不能撤回');
    await lawyer.button('不附上 证言.txt').waitFor();
    await lawyer.button('不用 合同审核').click();
    // Longer than the delay of 3 seconds, so the session is ready by now. The stopped question
    // mustn't be sent after all.
    await pause(4000);
    assert.equal(await questionTurn.count(), 0);

    // The agent is waiting for the user's reply, so the user's next question could wait forever. After a reload, this
    // question must be back in the question box.
    await lawyer.answerLate();
    await page.getByLabel('问题').fill('');
    await lawyer.ask('先问我再答');
    await page.getByText('助手想问您').first().waitFor();
    await lawyer.answerLate({ 'dsh.bootstrapGatewaySession': 60_000 });
    await lawyer.ask('能不能撤回');
    await questionTurn.waitFor();
    await page.reload();
    await lawyer.button('谁来举证').click();
    await lawyer.holds('能不能撤回');
    await lawyer.turn('先问我再答').waitFor();
    assert.equal(await questionTurn.count(), 0);

    // When the question is sent, an earlier draft is still being saved, and the page has no access to the model yet.
    await lawyer.answerLate({ 'conversation-cache:write': 60_000, 'dsh.bootstrapGatewaySession': 60_000 });
    await page.getByLabel('问题').fill('能不能');
    // After this pause, the page has begun to save the draft 能不能, but gets no reply about it. The
    // question sent next must still win over this older text after the reload.
    await pause(1500);
    await lawyer.ask('能不能反悔');
    await lawyer.answerLate();
    await page.reload();
    await lawyer.button('谁来举证').click();
    await lawyer.holds('能不能反悔');

    // The disk is so slow that the page is reloaded before it learns that its data is saved.
    await lawyer.answerLate({ 'conversation-cache:write': 60_000, 'conversation-cache:delete': 60_000 });
    await page.getByLabel('问题').fill('');
    await pause(1500);
    await lawyer.ask('能不能撤回');
    await pause(1500);
    await lawyer.answerLate();
    await page.reload();
    await lawyer.button('谁来举证').click();
    // The host has the question already, so it is shown in the conversation and not in the box.
    // Stopping it now must neither return nor repeat it.
    await questionTurn.getByText('正在准备…').waitFor();
    assert.equal(await page.getByLabel('问题').inputValue(), '');
    await lawyer.button(/^停止$/).click();
    await questionTurn.getByText(LAST_WORDS).waitFor();
    assert.equal(await questionTurn.count(), 1);
  } finally {
    await lawyer.close();
  }
});

test('if the host is killed while a question is sent, the question is either in its box or in its conversation', async () => {
  const lawyer = await ClickedPage.open('林律师');
  // A function and not a locator as in the test above, because each restart brings a new page and
  // a locator belongs to the page that it was made for.
  const questionTurn = lawyer.turn.bind(lawyer, '能不能撤回');
  /**
   * Kills the host after it has run an SQL statement that contains `statement`, with a value that begins with `key`.
   */
  const killHostAfter = (statement: string, key: string) =>
    lawyer.application.run(
      (_shell, trigger) => {
        const { prototype } = process.getBuiltinModule('node:sqlite').StatementSync;
        const { run } = prototype;
        const runAndKill = function (this: typeof prototype, ...values: Parameters<typeof run>) {
          // The statement runs before the process is killed, so its effect is on the disk and the
          // next step is the first one that is missing.
          const done = run.apply(this, values);
          const isLast = values.some((value) => String(value).startsWith(trigger.key));
          if (isLast && this.sourceSQL.includes(trigger.statement)) process.kill(process.pid, 'SIGKILL');
          return done;
        };
        Object.assign(prototype, { run: runAndKill });
      },
      { statement, key },
    );
  // The changed `run` is lost with the killed process. Each case therefore has to call
  // `killHostAfter` again after the restart.
  const restartAfterKill = async () => {
    await lawyer.application.exited;
    await lawyer.application[Symbol.asyncDispose]();
    await lawyer.start();
    await lawyer.button('谁来举证').click();
  };
  const isInBox = `document.querySelector('[aria-label=问题]').value === '能不能撤回'`;
  try {
    await lawyer.openFolder('远山案', { '证言.txt': '货已收到' });
    await lawyer.ask('谁来举证');
    await lawyer.turn('谁来举证').getByText(LAST_WORDS).waitFor();
    // Wait until the page has saved the answer. Otherwise, the host would be killed when the answer is saved.
    await new Promise((resolve) => setTimeout(resolve, 1500));
    // Set only now, because any matching statement would trigger it. Here the messages are
    // written, but the steps after that are missing, so the question has to be in the box only.
    await killHostAfter('INSERT INTO conversation_cache', 'messages:');
    await lawyer.ask('能不能撤回');
    await restartAfterKill();
    await lawyer.page.waitForFunction(isInBox);
    await lawyer.turn('谁来举证').waitFor();
    assert.equal(await questionTurn().count(), 0);

    // Here the kill comes after the files of the draft have been deleted. At this point the
    // question counts as sent, so it has to be in the conversation only.
    await killHostAfter('DELETE FROM conversation_cache', 'files:draft:dshs_');
    await lawyer.page.keyboard.press('Enter');
    await restartAfterKill();
    await questionTurn().waitFor();
    await lawyer.page.waitForFunction('!document.querySelector("[aria-label=问题]").readOnly');
    assert.equal(await lawyer.page.getByLabel('问题').inputValue(), '');

    // The host is killed when two questions return to the question box at once.
    await lawyer.answerLate({ 'dsh.bootstrapGatewaySession': 60_000 });
    for (const question of ['管辖在哪里', '时效多长']) await lawyer.ask(question);
    // The two questions have to be saved before the trigger is set, so that it fires when they
    // return to the box and not earlier.
    await new Promise((resolve) => setTimeout(resolve, 1500));
    await killHostAfter('INSERT INTO conversation_cache', 'files:draft:dshs_');
    await lawyer.button(/^停止$/).click();
    await restartAfterKill();
    await lawyer.page.waitForFunction(
      `document.querySelector('[aria-label=问题]').value === '管辖在哪里\\n\\n时效多长'`,
    );
  } finally {
    await lawyer.close();
  }
});

test('an interrupted question with a file stays in its conversation when the user types the same words without the file', async () => {
  const lawyer = await ClickedPage.open('林律师');
  try {
    await lawyer.openFolder('远山案', { '扫描件.pdf': pdf(['回执']) });
    await lawyer.ask('谁来举证');
    await lawyer.turn('谁来举证').getByText(LAST_WORDS).waitFor();
    // The file is never read, so the question is still unanswered when the host is killed, and it
    // is shown as interrupted after the start.
    lawyer.backend.faults.set(SCAN_READING_SERVICE, 'silence', Infinity);
    await lawyer.attach('扫描件');
    await lawyer.ask('上面写了什么');
    await new Promise((resolve) => setTimeout(resolve, 1500));
    process.kill(await lawyer.application.run(() => process.pid), 'SIGKILL');
    await lawyer.application[Symbol.asyncDispose]();
    await lawyer.start();
    await lawyer.button('谁来举证').click();
    const interrupted = lawyer.turn('上面写了什么').getByText('本轮回答中断');
    await interrupted.waitFor({ timeout: 30_000 });
    // The same words, but without the file, so this is a different question. The page mustn't take
    // it for the interrupted one and remove that from the conversation.
    await lawyer.page.getByLabel('问题').fill('上面写了什么');
    await lawyer.button('新对话').click();
    await interrupted.waitFor({ state: 'detached' });
    await lawyer.button('谁来举证').click();
    await interrupted.waitFor({ timeout: 30_000 });
    // Leaves the page time to remove the question by mistake after it has been shown, which a
    // count made at once would miss.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    assert.equal(await interrupted.count(), 1);
  } finally {
    await lawyer.close();
  }
});
