// Tests how the agent finds and reads the files of a case. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import { startTestModel } from '../dev/testModel.ts';
import { docx, pdf, pptx, xlsx } from '../host/common/testDocuments.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

/**
 * Contains a telephone number, so each document with this clause also shows whether personal data
 * is masked.
 */
const CLAUSE = '甲方应当在验收合格后三十日内付清货款，联系电话 13812345678。';
/**
 * One line has 120 characters and a line break. Repeated 900 times, this gives 108,900 characters,
 * too much to be read in one piece.
 */
const GREETINGS = `${'早上好'.repeat(40)}\n`;

// The tests share one window and build on each other: the first opens 远山案, and the later ones use
// its files and its conversation.
describe('reading the files of a case', () => {
  let lawyer: ClickedPage;
  before(async () => {
    lawyer = await ClickedPage.open('林律师');
  });
  after(() => lawyer.close());

  const button = (name: string | RegExp) => lawyer.button(name);
  const ask = (question: string) => lawyer.ask(question);
  const waitForAnswer = (question: string, words: string) => lawyer.turn(question).getByText(words).waitFor();

  /** Returns the text of all messages in the last model call for this question. */
  function modelInputFor(question: string): string {
    // Searches backwards, so that among several calls for one question the last is found, which
    // also contains the results of the tools. A call belongs to a question if its last message
    // from the user starts with it.
    const call = lawyer.backend.models.received.findLast(({ body }) => {
      const lastQuestion = body.messages.findLast(({ role }) => role === 'user');
      return String(lastQuestion?.content).startsWith(question);
    });
    // Throws if the model was never called for this question, so a wrong question can't pass as an
    // empty text.
    return call!.body.messages.map(({ content }) => content).join('\n');
  }

  test('the model gets the texts of attached documents, with personal data masked', async () => {
    const documents = {
      '合同.docx': docx([CLAUSE]),
      '合同.pdf': pdf([CLAUSE]),
      '付款.xlsx': xlsx([{ name: '付款', rows: [['一期', 100.5, CLAUSE]] }]),
      '汇报.pptx': pptx([['争议焦点', CLAUSE]]),
      // This PDF contains so little text that the host takes it for a scan and lets the cloud read it.
      '附件.pdf': pdf(['见原件']),
    };
    await lawyer.openFolder('远山案', { ...documents, '聊天记录.txt': `${GREETINGS.repeat(900)}最后一行` });
    // Only the documents are attached. The long chat file stays in the folder for a later test.
    for (const name of Object.keys(documents)) {
      await button(new RegExp(name)).click();
      await button('附到对话').click();
      await button('返回').click();
    }
    await ask('货款何时付清？');
    await waitForAnswer('货款何时付清？', LAST_WORDS);
    const text = modelInputFor('货款何时付清？');
    // One sample for each special form: cells of a table joined by a bar, a slide with its number,
    // and the heading above text recognised in the cloud.
    for (const words of ['一期 | 100.5', '## Slide 1\n争议焦点', '《附件.pdf》云端识别全文'])
      assert.ok(text.includes(words), words);
    // Four of the five documents contain the clause. Exactly four matches mean that none is
    // missing, none is sent twice, and the number is masked in each.
    assert.equal(text.match(/三十日内付清货款，联系电话 \[已脱敏:手机号\]/g)?.length, 4);
  });

  test('an attached file is masked for the model, and is sent only with its own question', async () => {
    const { models } = lawyer.backend;
    await lawyer.drop(lawyer.page.getByRole('complementary', { name: '文件' }), {
      '证言.txt': '货已收到，电话 13812345678',
      '现场.zip': '',
    });
    // Matches the opening mark, the name, the masked text on the next line and the closing mark
    // directly after it. [^【]* prevents a match that starts in the block of another file.
    const testimony =
      /【用户提供的文件资料开始】[^【]*name="证言.txt".*\n货已收到，电话 \[已脱敏:手机号\]\n<<<\/morvelin/;

    await lawyer.attach('证言');
    await ask('证人说了什么？');
    await waitForAnswer('证人说了什么', LAST_WORDS);
    assert.match(modelInputFor('证人说了什么'), testimony);

    // Holds the model back, so that the first answer has begun but can't finish while the second
    // question is sent.
    models.hold();
    await ask('先说管辖');
    await waitForAnswer('先说管辖', '关于“');
    await lawyer.attach('证言');
    await lawyer.attach('现场');
    await ask('再看证言');
    // This notice appears when the engine has received the second question. The engine answers it only after the first
    // question.
    await lawyer.page.getByText('没有附上《现场.zip》：该文件类型暂不支持发送').waitFor();
    // Proves that the first turn is still running when the second question has already been
    // accepted with its file.
    assert.equal(await lawyer.turn('先说管辖').getByText(LAST_WORDS).count(), 0);
    models.letGo();
    await waitForAnswer('再看证言', LAST_WORDS);
    // The file was attached while the first question was open. It must not slip into that
    // question's input.
    assert.doesNotMatch(modelInputFor('先说管辖'), /货已收到/);
    assert.match(modelInputFor('再看证言'), testimony);
  });

  test('the agent finds a file that is only named in the question, and reads a long file to its last line', async () => {
    // Nothing is attached here. The agent has only the name in the question to find the file.
    await ask('《合同.pdf》怎么约定付款？');
    await waitForAnswer('怎么约定付款', '联系电话 [已脱敏:手机号]');
    await ask('《聊天记录.txt》最后说了什么？');
    await waitForAnswer('最后说了什么', '一共 5 段。最后写的是：');
    // The last line comes after 900 lines of greetings, so it can be quoted only if the agent has
    // read every part.
    await waitForAnswer('最后说了什么', '最后一行');

    await button(/聊天记录/).click();
    await button('只附开头').click();
    await button('返回').click();
    await ask('聊天从哪一天开始？');
    await waitForAnswer('聊天从哪一天开始', LAST_WORDS);
    // With only the beginning attached, the model must be told that the text is incomplete. The
    // content starts with the first greeting.
    assert.match(modelInputFor('聊天从哪一天开始？'), /name="聊天记录\.txt".* truncated=true.*\n.+\n早上好/);
  });

  test('the agent finds a file that another program has added to a subfolder', async () => {
    const folder = path.join(lawyer.folder, '远山案/证据');
    mkdirSync(folder);
    writeFileSync(path.join(folder, '起诉状.txt'), '');
    // Waits until the page lists the first file, so the new subfolder is known. The second file is
    // then added and asked for without such a wait.
    await button(/起诉状/).waitFor();
    writeFileSync(path.join(folder, '送达回证.txt'), '签收于三月一日');
    await ask('《送达回证.txt》写了什么？');
    await waitForAnswer('《送达回证.txt》', '签收于三月一日');
  });

  test('the agent reads files of the case in which it was asked, even if the user opens another case', async () => {
    const { options } = lawyer.backend.models;
    // Slows the model down, so that the turn is still running while the user changes to another
    // case.
    options.paceMs = 300;
    await ask('再看《付款.xlsx》');
    // The stop button shows that the turn has started. Changing the case earlier would test
    // something else.
    await button('停止').waitFor();
    await lawyer.openFolder('另一案', { '无关.txt': '' });
    options.paceMs = 0;
    await lawyer.page.getByLabel('工作空间').selectOption({ label: '远山案' });
    await button('货款何时付清').click();
    // 付款.xlsx exists only in the first case. Its cells can appear only if the agent kept reading
    // there.
    await waitForAnswer('再看《付款.xlsx》', '一期 | 100.5');
  });

  test('if the agent may not read files, the model never gets their text, even if the user allows the tool calls', async () => {
    await lawyer.page.getByLabel('可读文件').uncheck();
    const question = '《汇报.pptx》讲了什么？';
    await ask(question);
    // The agent first searches for the file and then tries to read it. The user allows both calls,
    // yet the switched-off setting must prevail.
    for (const reason of ['按名称搜索工作空间文件', '读取一个本地工作空间文件']) {
      await lawyer.page.getByText(reason).waitFor();
      await button('允许').first().click();
    }
    await waitForAnswer(question, '勾选“可读文件”就允许它读取');
    assert.doesNotMatch(modelInputFor(question), /争议焦点/);
  });
});

test('for follow-up questions, the agent reads the attached file again, even after a restart and in its new version', async (t) => {
  // The model's steps for a follow-up question: first it takes the file's identifier from the
  // messages and reads the file, then it answers with what the last message says about the
  // penalty.
  const readAgain = [
    (messages: readonly { readonly content?: string | null }[]) => {
      // Skips the full match and takes the first group. If the messages don't mention the file
      // with its identifier, the match is null and the step throws.
      const [, fileId] = /《合同\.docx》.*fileId 为 (\w+)/.exec(
        messages.map(({ content }) => content).join('\n'),
      )!;
      return { calls: [['workspace_read', { fileId }] as const] };
    },
    (messages: readonly { readonly content?: string | null }[]) => ({
      text: /违约金为.*/.exec(messages.at(-1)?.content ?? '')?.[0] ?? '没有读到',
    }),
  ];
  // Both follow-up questions use the same steps, so different answers can come only from the
  // content of the file.
  const model = await startTestModel({ 那违约金呢: readAgain, 现在呢: readAgain });
  t.after(() => model.close());
  const lawyer = await ClickedPage.open('林律师', { realModel: model.realModel });
  t.after(() => lawyer.close());
  const folder = await lawyer.openFolder('远山案', { '合同.docx': docx(['违约金为百分之五']) });
  await lawyer.attach('合同');
  await lawyer.ask('审查一下');
  await lawyer.turn('审查一下').getByText('好的。').waitFor();
  // Nothing is attached this time. The file must be found through the earlier turn.
  await lawyer.ask('那违约金呢？');
  await lawyer.turn('那违约金呢').getByText('违约金为百分之五').waitFor();

  await lawyer.restart();
  // The file changes after the restart and before the question. An answer with 百分之五 would come
  // from an old copy.
  writeFileSync(path.join(folder, '合同.docx'), docx(['违约金为百分之八']));
  await lawyer.button('审查一下').click();
  await lawyer.ask('现在呢？');
  await lawyer.turn('现在呢').getByText('违约金为百分之八').waitFor();
});
