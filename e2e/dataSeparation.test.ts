// Tests that the answers, files and notices for one client contain no data of another client, and that users of the same
// computer don't see each other's data. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import mammoth from 'mammoth';
import { startTestModel } from '../dev/testModel.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

/**
 * The name appears three times, so an answer that mixes up the clients is easy to notice. An empty
 * `sex` leaves a blank line, and that client's pleading then lacks a required value.
 */
const caseTextOf = (name: string, sex: string) => `原告姓名：${name}
${sex}
被告名称：远山公司
被告公司类型：有限责任公司
被告所有制：民营
需要公安机关协助：否
诉讼请求：${name}的货款
事实与理由：${name}没有收到货款
`;

/**
 * Both directions are listed because a leak could go from the first question to the second or the
 * other way round.
 */
const CLIENT_PAIRS = [
  ['张三', '李四'],
  ['李四', '张三'],
] as const;

// One application and one folder serve these tests in order. Files written by one test stay there
// for the next, and the last test signs the user out, so a test that needs the first user must
// come before it.
describe('data of one client or user doesn’t get to another', () => {
  let lawyer: ClickedPage;
  let folder: string;

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    folder = await lawyer.openFolder('货款', {
      '张三案情.txt': caseTextOf('张三', '原告性别：男'),
      '李四案情.txt': caseTextOf('李四', ''),
      '收据.txt': '收到货款',
    });
    await lawyer.page.getByLabel('可读文件').check();
  });
  after(() => lawyer.close());

  /** Asks the same question for both clients. The second question is sent while the first is being answered. */
  async function askForBoth(words: string, choose = async (_client: string) => {}): Promise<void> {
    // The pause slows the model down, so the first answer is still running when the second
    // question arrives. The setting stays in force until a test changes it.
    lawyer.backend.models.options.paceMs = 200;
    for (const client of ['张三', '李四']) {
      await lawyer.attach(`${client}案情`);
      // Runs after attaching and before asking, so whatever it sets belongs to this client's
      // question.
      await choose(client);
      await lawyer.ask(`${client}：${words}`);
    }
  }

  test('a review for one client doesn’t name the other', async () => {
    await askForBoth('审核合同');
    await lawyer.allow();
    await lawyer.allow();
    for (const [client, other] of CLIENT_PAIRS) {
      const answer = lawyer.turn(`${client}：审核合同`);
      // Waits for the client's own name first, since an answer that is still empty would pass the
      // check for the other name.
      await answer.getByText(`原告姓名：${client}`).waitFor();
      assert.doesNotMatch(await answer.innerText(), new RegExp(other));
    }
  });

  test('a list of evidence for one client doesn’t name the other', async () => {
    await askForBoth('梳理证据');
    await lawyer.allow();
    await lawyer.allow();
    for (const [client, other] of CLIENT_PAIRS) {
      const answer = lawyer.turn(`${client}：梳理证据`);
      // The client's own file must be listed before the text is checked, otherwise a list still
      // being written could pass.
      await answer.getByRole('listitem').getByText(`《${client}案情.txt》`).waitFor();
      assert.doesNotMatch(await answer.innerText(), new RegExp(other));
    }
  });

  test('a pleading contains only values of its own client', async () => {
    await askForBoth('起诉状，原告证件号码：110101199003070011');
    // The user allows three things: reading and writing for the first client, and reading for the second.
    for (let cards = 0; cards < 3; cards += 1) await lawyer.allow();
    await lawyer.turn('张三：起诉状').getByText('起诉状已写好').waitFor();
    // The question gives the identity number to both clients, but only 张三's file states the sex.
    // 李四's pleading must therefore stop and ask, not borrow 男 from the other file.
    await lawyer.turn('李四：起诉状').getByText('还缺这些内容，请告诉我：原告性别。').waitFor();
    const written = readdirSync(folder).filter((name) => name.endsWith('.docx'));
    const { value } = await mammoth.extractRawText({ path: path.join(folder, written[0]) });
    assert.match(value, /张三没有收到/);
    // No earlier step puts a .docx file in the folder, so exactly one means that nothing was
    // written for 李四.
    assert.equal(written.length, 1);

    // A file that the agent has read since the last save may belong to another client. So the host saves no more values
    // in the pleading until the model names the parties. This also applies to files of an earlier question.
    lawyer.backend.models.options.paceMs = 0;
    // Returns the last message the model received, which after a tool call is the tool's result.
    // Waiting for the closing words ensures that the answer is complete. Requests without tools
    // are skipped, as they don't belong to the agent's steps.
    const ask = async (question: string) => {
      await lawyer.ask(question);
      await lawyer.turn(question).getByText(LAST_WORDS).waitFor();
      return `${lawyer.backend.models.received.findLast(({ body }) => body.tools)?.body.messages.at(-1)?.content}`;
    };
    const call = (tool: string, input: object) => ask(`调用 ${tool} ${JSON.stringify(input)}`);
    const save = (values: object) =>
      call('element_indictment', { action: 'save', templateId: 'sales-contract-complaint', values });
    // The id comes from the search result. If there is none, `fileId` is undefined and the
    // following steps fail.
    const [fileId] = /lf_\w+/.exec(await call('workspace_search', { query: '收据' })) ?? [];
    await call('workspace_read', { fileId });
    assert.match(await save({ facts: '欠款' }), /读取了新的材料/);
    // The same action succeeds once both parties are named, which shows that the refusal depended
    // on the missing names and not on the template.
    assert.match(await save({ plaintiff_name: '李四', defendant_name: '远山公司' }), /"saved"/);
    await lawyer.attach('张三案情');
    // An ordinary question with an attachment counts as reading too, so the permission gained by
    // the last save is lost again.
    await ask('先看看材料');
    assert.match(await save({ facts: '货款' }), /读取了新的材料/);
  });

  test('masking a file uses the words and the file name that were chosen for its own client', async () => {
    // Only 李四 gets a chosen name for the copy. 张三's copy takes the name of its source with the
    // masked word replaced: 张三案情.txt becomes □□案情_脱敏.txt, one square for each character.
    await askForBoth('请脱敏', async (client) => {
      await lawyer.page.locator('.composer').getByRole('button', { name: '更多' }).click();
      await lawyer.page.getByLabel('专业能力').selectOption('文件脱敏');
      await lawyer.page.getByLabel('另外遮盖的词').fill(client);
      if (client === '李四') await lawyer.page.getByLabel('副本名称').fill('李四借款合同');
      await lawyer.page.keyboard.press('Escape');
    });
    await lawyer.turn('张三：请脱敏').getByText('《□□案情_脱敏.txt》').waitFor();
    await lawyer.turn('李四：请脱敏').getByText('《李四借款合同_脱敏.txt》').waitFor();
    const textOf = (name: string) => readFileSync(path.join(folder, name), 'utf8');
    // The line about the sex occurs only in 张三's file, so it tells which source a copy was made
    // from, even with the names masked.
    assert.match(textOf('□□案情_脱敏.txt'), /原告性别：男/);
    assert.doesNotMatch(textOf('李四借款合同_脱敏.txt'), /原告性别|李四/);
  });

  test('each conversation has its own words to mask', async () => {
    const wordsToMask = lawyer.page.getByLabel('另外遮盖的词');
    const firstConversation = lawyer.page.locator('.entry').first().getByRole('button').first();
    const openMenu = () => lawyer.page.locator('.composer').getByRole('button', { name: '更多' }).click();
    // Neither conversation gets a question here, so the order of the list doesn't change and
    // `first()` finds the same entry in both loops.
    const conversations = [
      { client: '张三', open: () => firstConversation.click() },
      { client: '李四', open: () => lawyer.button('新对话').click() },
    ];
    for (const { client, open } of conversations) {
      await open();
      await openMenu();
      await lawyer.page.getByLabel('专业能力').selectOption('文件脱敏');
      await wordsToMask.fill(client);
      await lawyer.page.keyboard.press('Escape');
    }
    // A second loop is needed because the words must survive a switch away and back. Checking
    // right after filling would pass even if both conversations shared one field.
    for (const { client, open } of conversations) {
      await open();
      await openMenu();
      assert.equal(await wordsToMask.inputValue(), client);
      await lawyer.page.keyboard.press('Escape');
    }
  });

  test('after a switch to another case, the notice about refused files doesn’t name them', async () => {
    const { page } = lawyer;
    const notice = page.locator('.notice');
    const choice = page.getByLabel('工作空间');
    const chat = page.getByLabel('对话', { exact: true });
    const photos = { '张三病历1.jpg': '', '张三病历2.jpg': '' };
    await lawyer.openFolder('李四', { '欠条.txt': '欠十万' });
    await choice.selectOption('货款');
    await lawyer.button(/收据/).waitFor();
    await lawyer.drop(chat, photos);
    // While the case stays open, the notice may name the files. This is the counterpart to the
    // checks after the switch.
    const words = '《张三病历1.jpg》《张三病历2.jpg》：图片不能附在问题上。在问题里写上文件名，助手就会去读';
    await notice.getByText(words, { exact: true }).waitFor();

    // The files are refused while the page still shows their own case. Then the other case opens.
    await lawyer.answerLate({
      'local-workspace:import-session-attachment': 200,
      'local-workspace:import-file-bytes': 200,
      'local-workspace:set-active-workspace': 1500,
    });
    // The two places use different imports: the chat attaches files to a question, while the list
    // adds them to the case. Both need the check.
    for (const [place, dropped] of [
      [chat, photos],
      [page.getByRole('complementary', { name: '文件' }), { '张三录音.mp3': '' }],
    ] as const) {
      await lawyer.drop(place, dropped);
      await choice.selectOption('李四');
      await notice.getByText('刚才拖入的文件有些没有附上，请回到那个工作空间查看').waitFor();
      assert.doesNotMatch(await notice.innerText(), /张三/);
      // Returns to the first case and waits for its files, so the next round starts from the same
      // state.
      await choice.selectOption('货款');
      await lawyer.button(/收据/).waitFor();
    }
    await lawyer.answerLate();
  });

  test('after a switch to another case, the notice about a refused question doesn’t name its files', async () => {
    const { page } = lawyer;
    const choice = page.getByLabel('工作空间');
    await lawyer.button('新对话').click();
    await lawyer.attach('张三案情');
    // The file changes after it was attached, so the question is refused because of this file.
    writeFileSync(path.join(folder, '张三案情.txt'), '张三撤诉');
    const untilPrompted = lawyer.application.run(({ lateAnswers }) => {
      const { promise, resolve } = Promise.withResolvers<void>();
      // Shadows the map's `get`, which the host asks for the delay of a channel. Other channels
      // get 0. The first `dsh.prompt` restores the normal method, reports that the question has
      // arrived and is delayed by 2000, which leaves time to switch cases.
      lateAnswers.get = (channel) => {
        if (channel !== 'dsh.prompt') return 0;
        lateAnswers.get = Map.prototype.get;
        resolve();
        return 2000;
      };
      return promise;
    });
    await lawyer.ask('会怎么判？');
    // Switching before the host has the question would test a different case, so this wait must
    // come first.
    await untilPrompted;
    await choice.selectOption('李四');
    const notice = page.locator('.notice').getByText('问题没有发出');
    await notice.waitFor();
    assert.doesNotMatch(await notice.innerText(), /张三/);
    await choice.selectOption('货款');
    // Back in its own case, the message may name the file, so the user still learns which
    // attachment caused the refusal.
    await page.locator('.composer').getByText('《张三案情.txt》：').waitFor();
  });

  test('another user doesn’t see the first user’s conversations and cases', async () => {
    const { page } = lawyer;
    await lawyer.button('退出登录').click();
    await lawyer.signIn('周助理');
    // The counts below don't wait, so the new user's empty page must be shown first.
    await page.locator('main').getByText('把文件拖到这里').waitFor();
    assert.equal(await page.getByRole('navigation', { name: '对话列表' }).getByRole('button').count(), 0);
    // The first user had opened both 货款 and 李四, so a leaked case would make this more than one.
    assert.equal(await page.getByLabel('工作空间').getByRole('option').count(), 1);
  });
});

test('asked about its draft, the agent reads its own and not another client’s with the same name', async (t) => {
  // One entry for each step of the model: write the draft, present it, then finish with text. Both
  // clients use the same path, which causes the name conflict.
  const writeDraft = (client: string) => [
    { calls: [['write', { path: '草稿.md', content: `${client}的律师函` }]] as const },
    { calls: [['present', { files: [{ path: '草稿.md' }] }]] as const },
    { text: '写好了' },
  ];
  // Each key is a part of the question that selects the script. Functions build their step from
  // the messages so far, for example by taking the file id out of the last search result.
  const model = await startTestModel({
    替张三写: writeDraft('张三'),
    替李四写: writeDraft('李四'),
    你的草稿: [
      { calls: [['workspace_search', { query: '草稿.md' }]] },
      (messages) => ({
        calls: [['workspace_read', { fileId: /lf_\w+/.exec(messages.at(-1)?.content ?? '')?.[0] }]],
      }),
      (messages) => ({ text: `草稿：${messages.at(-1)?.content}` }),
    ],
    附件: [(messages) => ({ text: `附件：${messages.at(-1)?.content}` })],
  });
  t.after(() => model.close());
  const lawyer = await ClickedPage.open('林律师', { realModel: model.realModel });
  t.after(() => lawyer.close());
  const { page } = lawyer;
  const folder = await lawyer.openFolder('债权', { '说明.txt': '两位债权人' });
  await page.getByLabel('权限').selectOption('workspace-write');
  await page.getByLabel('可读文件').check();
  // The second draft must not overwrite the first, so it appears as 草稿 (2).md, although the model
  // asked for 草稿.md.
  for (const [client, name] of [
    ['张三', '草稿.md'],
    ['李四', '草稿 (2).md'],
  ] as const) {
    await lawyer.button('新对话').click();
    await lawyer.ask(`替${client}写律师函`);
    await lawyer.turn(`替${client}写`).getByRole('button', { name }).waitFor();
  }
  await lawyer.restart();
  // Now 草稿.md on disk is 张三's, and 李四's draft has a name the model never used. A search by name
  // alone would find the wrong file. The restart before this means the link can't come from
  // memory.
  renameSync(path.join(folder, '草稿 (2).md'), path.join(folder, '定稿.md'));
  await lawyer.button('替李四写律师函').click();
  await lawyer.ask('你的草稿写了什么');
  const answer = lawyer.turn('你的草稿写了什么');
  await answer.getByText('草稿：').waitFor();
  assert.match(await answer.innerText(), /李四的律师函/);

  // An explicit attachment means the file the user picked, so here 张三's text is right, even in
  // 李四's conversation.
  await lawyer.attach('草稿.md');
  await lawyer.ask('附件写了什么');
  await lawyer.turn('附件写了什么').getByText('张三的律师函').waitFor();
});
