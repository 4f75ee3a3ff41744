// Tests the agent's work on the user's files: reviews, masked copies and pleadings. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import { docx, pdf } from '../host/common/testDocuments.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

/**
 * One test expects this notice and another expects that it is missing, so both must use the same
 * words.
 */
const NO_COPY = '这次没有生成脱敏副本';
const CLAUSE = '逾期付款的，每日按货款的百分之一支付违约金。';
/**
 * Contains names, an identity card number and words that later tests mask. The sentence 收货后没有付款
 * contains none of the masked words, so it shows whether the text itself has been sent.
 */
const CASE = `原告姓名：张三
原告性别：男
原告证件号码：110101199003070011
被告名称：远山公司
被告公司类型：有限责任公司
被告所有制：民营
需要公安机关协助：否
翻译：Li Na，证人：Lin Nan

诉讼请求：支付货款十万元
事实与理由：远山公司收货后没有付款
`;

// The tests share one case and one conversation, which is found again under its first question,
// 审核合同. Files that one test writes stay in the folder for the next.
describe('reviews, masked copies and pleadings', () => {
  let lawyer: ClickedPage;
  let folder: string;

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    // The last file consists of four bytes that are not valid UTF-8. The list of evidence must
    // name it as a file without recognisable text and not leave it out.
    folder = await lawyer.openFolder('远山案', {
      '采购合同.docx': docx([CLAUSE]),
      '案情.txt': CASE,
      '旧档.txt': Buffer.from([0xbc, 0xd7, 0xd2, 0xd2]),
    });
    await lawyer.page.getByLabel('可读文件').check();
  });
  after(() => lawyer.close());

  test('a review quotes the contract, and a list of evidence names files that can’t be read', async () => {
    await lawyer.attach('采购合同');
    await lawyer.ask('审核合同');
    await lawyer.allow();
    // The first twelve characters, 逾期付款的，每日按货款的, are enough to recognise the quotation.
    await lawyer.turn('审核合同').getByText(CLAUSE.slice(0, 12)).waitFor();
    await lawyer.ask('梳理证据');
    await lawyer.allow();
    await lawyer.turn('梳理证据').getByText('旧档.txt——未提取到可识别文字').waitFor();
  });

  test('masked copies follow the user’s settings, and are saved in the case of the original', async () => {
    await lawyer.attach('采购合同');
    await lawyer.attach('案情');
    await lawyer.page.locator('.composer').getByRole('button', { name: '更多' }).click();
    await lawyer.page.getByLabel('专业能力').selectOption('文件脱敏');
    const wordsToMask = lawyer.page.getByLabel('另外遮盖的词');
    await wordsToMask.waitFor();
    // Enter more words than the host accepts, and an additional request that is too long.
    const manyWords = Array.from({ length: 60 }, (_, index) => `词${index}`);
    // 60 words exceed the limit of 50. The request below has 501 characters, one more than
    // allowed. The two mistakes are reported one after the other.
    await wordsToMask.fill(manyWords.join('，'));
    await lawyer.page.getByLabel('补充要求').fill('要'.repeat(501));
    await lawyer.page.keyboard.press('Escape');
    const refusal = lawyer.page.locator('.composer [role=alert]');
    await lawyer.ask('请脱敏');
    await refusal.getByText('另外遮盖的词最多 50 个，这里有 60 个').waitFor();
    await lawyer.page.locator('.composer').getByRole('button', { name: '更多' }).click();
    // Leaving out the first ten words gives exactly 50, which must be accepted. Only then can the
    // second refusal appear.
    await wordsToMask.fill(manyWords.slice(10).join('，'));
    await lawyer.page.keyboard.press('Escape');
    // The refused question is still in the field, so Enter sends it again without typing.
    await lawyer.page.getByLabel('问题').press('Enter');
    await refusal.getByText('补充要求最多 500 字，这里有 501 字').waitFor();
    await lawyer.holds('请脱敏');
    await lawyer.page.locator('.composer').getByRole('button', { name: '更多' }).click();
    // Fills in the words to mask and the additional request, without drawing the page in between.
    await lawyer.page.evaluate(`{
      const fields = document.querySelectorAll('.composer fieldset input');
      for (const [index, text] of ['张三', '保留法院名称'].entries()) {
        fields[index].value = text;
        fields[index].dispatchEvent(new Event('change'));
      }
    }`);
    // The user is still typing in this field when the page is drawn again. His words must stay.
    await wordsToMask.fill('远山；张三 货款 Li Na');
    // Pastes two cells as a spreadsheet writes them. The first is in quotation marks because it
    // contains a line break. The words already in the field must be kept, and Lin Nan must be
    // recognised as a name inside the cell.
    await lawyer.page.evaluate(`{
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', '"Lin Nan\\n(HK)"\\r\\nJohn Smith\\r\\n');
      document.activeElement.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }));
    }`);
    // Changing the sign draws the page again while the other field has the focus. The promise is
    // fulfilled after the next frame, so the following steps meet the new page.
    await lawyer.page.evaluate(`new Promise((drawn) => {
      const sign = document.querySelector('.composer fieldset select');
      sign.value = '□';
      sign.dispatchEvent(new Event('change'));
      requestAnimationFrame(() => setTimeout(drawn));
    })`);
    await lawyer.page.keyboard.press('Escape');
    const { options, received } = lawyer.backend.models;
    // Remembers how many calls there were, because earlier tests have already sent text from other
    // files.
    const callsBefore = received.length;
    // Slows the model down, so that the other case is opened while the masking is still running.
    // The copy must nevertheless be saved in the first case.
    options.paceMs = 300;
    await lawyer.ask('请脱敏');
    await lawyer.turn('请脱敏').getByText('文件脱敏').waitFor({ state: 'attached' });
    await lawyer.openFolder('另一案', { '空.txt': '一' });
    options.paceMs = 0;
    await lawyer.page.getByLabel('工作空间').selectOption('远山案');
    await lawyer.button('审核合同').click();
    await lawyer.turn('请脱敏').getByText('《案情_脱敏.txt》').waitFor();
    // The additional request 保留法院名称 isn't carried out, and the user must be told so.
    await lawyer.turn('请脱敏').getByText('没有做到：用户填写的补充要求').waitFor();
    await lawyer.button('停止').waitFor({ state: 'detached' });
    assert.equal(await lawyer.turn('请脱敏').getByText(NO_COPY).count(), 0);
    const sent = JSON.stringify(received.slice(callsBefore));
    // The model may learn the name of the file, but not its content.
    assert.deepEqual(
      ['案情.txt', '收货后没有付款'].map((words) => sent.includes(words)),
      [true, false],
    );
    const copy = readFileSync(path.join(folder, '案情_脱敏.txt'), 'utf8');
    // Replaces each match by as many signs as it has characters: 张三 becomes □□, and the identity
    // card number becomes 18 signs, although the user didn't list it. Li Na gives five signs
    // including the space, so the name must count as one term and not as two words.
    const masked = CASE.replace(/远山|张三|货款|Li Na|Lin Nan|\d{18}/g, ({ length }) => '□'.repeat(length));
    // The copy begins with a byte order mark, which the original doesn't have.
    assert.equal(copy, `\ufeff${masked}`);
    assert.equal(readFileSync(path.join(folder, '案情.txt'), 'utf8'), CASE);
  });

  test('phone and identity card numbers in texts and file names don’t leave the computer', async () => {
    const { models, calls } = lawyer.backend;
    // Both lists grow during all tests. Their lengths at this point separate what this test sends
    // from what was sent before.
    const countsBefore = [models.received.length, calls.length];
    // The number stands without spaces in the file name and with spaces in the text, so both ways
    // of writing have to be recognised.
    writeFileSync(path.join(folder, '13800138000借条.txt'), '张三：138 0013 8000，110101 19900307 0011');
    await lawyer.button('新对话').click();
    await lawyer.attach('借条');
    // The lines after the question name tools with their arguments, so that the content and the
    // name of the file pass through several tools in one turn.
    await lawyer.ask(`看看借条
调用 workspace_list {}
调用 contract_review {"resources":["r1"]}
调用 document_capability {"action":"read","resourceId":"r1"}
调用 file_desensitization {"resources":["r1"]}`);
    await lawyer.allow();
    await lawyer.allow();
    await lawyer.turn('看看借条').getByText(LAST_WORDS).waitFor();
    await lawyer.ask('《借条.txt》写了什么');
    await lawyer.turn('写了什么').getByText('张三：[已脱敏:手机号]，[已脱敏:身份证]').waitFor();
    // Looks at the messages to the model as well as at the other calls to the backend, since a
    // number could leave the computer either way.
    const sent = [models.received.slice(countsBefore[0]), calls.slice(countsBefore[1])];
    // The engine's messages contain a marker for each attached file, with the file's name in base64. If the host sends a
    // marker, this decodes it.
    const inClear = JSON.stringify(sent).replace(/(?<=:v2 )[\w-]+/g, (code) =>
      Buffer.from(code, 'base64url').toString(),
    );
    // Makes sure that the name was sent at all, in masked form. Without this, the next check would
    // also succeed if nothing had been sent.
    assert.match(inClear, /用户在此附上了文件《\[已脱敏:手机号\]\s?借条\.txt》/);
    assert.doesNotMatch(inClear, /138 ?0013 ?8000|110101 ?19900307/);
  });

  test('a file’s text isn’t sent if it is only to be masked, or if the agent may not read it', async () => {
    const { models, calls } = lawyer.backend;
    const countsBefore = [models.received.length, calls.length];
    // A function and not a value, because the list of messages keeps growing and each check must
    // see its current state.
    const sent = () => JSON.stringify(models.received.slice(countsBefore[0]));
    writeFileSync(path.join(folder, '欠条.txt'), '欧阳青鸾欠款');
    // This file has so little text that the host would send it to the cloud for text recognition.
    writeFileSync(path.join(folder, '扫描.pdf'), pdf(['欠款']));
    await lawyer.button('新对话').click();
    await lawyer.button(/欠条.txt/).waitFor();
    // A search by name gives the agent the file's identifier without its text. The identifier is
    // needed below for the attempts to read the file.
    await lawyer.ask('找文件\n调用 workspace_search {"query":"欠条"}');
    await lawyer.turn('找文件').getByText(LAST_WORDS).waitFor();
    const [fileId] = /lf_\w+/.exec(sent()) ?? [];

    await lawyer.attach('欠条.txt');
    await lawyer.attach('扫描.pdf');
    await lawyer.page.locator('.composer').getByRole('button', { name: '更多' }).click();
    await lawyer.page.getByLabel('专业能力').selectOption('文件脱敏');
    await lawyer.page.keyboard.press('Escape');
    // Three ways to withhold the text: the file is attached only for masking, the user refuses,
    // and the user allows the calls after the general permission has been withdrawn.
    for (const [question, answer] of [
      ['只遮盖', '拒绝'],
      ['不许读', '拒绝'],
      ['不再许读', '允许'],
    ] as const) {
      await lawyer.ask(`${question}
调用 contract_review {"resources":["${fileId}"]}
调用 workspace_read {"fileId":"${fileId}"}`);
      for (const operation of ['读取合同', '读取文件']) {
        // Filters by the operation, because the card for the first call mustn't be mistaken for
        // the card for the second.
        const card = lawyer.page.getByRole('region', { name: '需要您同意' }).filter({ hasText: operation });
        await card.waitFor();
        // The setting is switched off while the card is already waiting. So it has to be checked
        // again after the click, not only when the request is made.
        if (answer === '允许') await lawyer.page.getByLabel('可读文件').uncheck();
        await card.getByRole('button', { name: answer, exact: true }).click();
      }
      await lawyer.turn(question).getByText(LAST_WORDS).waitFor();
      // The name occurs only in the text of the file, not in its file name, so finding it would
      // mean that the content was sent.
      assert.ok(!sent().includes('欧阳青鸾'), question);
    }
    await lawyer.turn('只遮盖').getByText(NO_COPY).waitFor();
    const isRecognitionRequested = () =>
      calls.slice(countsBefore[1]).some(({ path }) => path.endsWith('/extract'));
    // The scan was attached for masking only, so it must not have been sent to the cloud for
    // recognition.
    assert.ok(!isRecognitionRequested());

    // The counter-check: with the permission restored, the same files do reach the model and the
    // cloud. This shows that the checks above look in the right place.
    await lawyer.page.getByLabel('可读文件').check();
    await lawyer.attach('欠条.txt');
    await lawyer.attach('扫描.pdf');
    await lawyer.ask('现在可以读');
    await lawyer.turn('现在可以读').getByText(LAST_WORDS).waitFor();
    assert.ok(sent().includes('欧阳青鸾') && isRecognitionRequested());
  });

  test('the agent asks for an identity card number that is masked for the model, and then writes the pleading', async () => {
    await lawyer.attach('案情.txt');
    await lawyer.ask('写一份起诉状');
    await lawyer.allow();
    // The number is in the attached file, but the model sees only a masked form. So the agent must
    // ask for it, although the user has it in the file.
    await lawyer.turn('写一份起诉状').getByText('还缺这些内容，请告诉我：原告证件号码。').waitFor();

    // Ends the application and starts it again, so the second attempt can't rely on anything that
    // was kept only in memory.
    await lawyer.application[Symbol.asyncDispose]();
    await lawyer.start();
    await lawyer.button('审核合同').click();
    await lawyer.attach('案情.txt');
    // This time the user types the number into the question itself, so that the pleading can be
    // completed.
    await lawyer.ask('起诉状，原告证件号码：110101199003070011');
    await lawyer.allow();
    // Waits for the request to create the document before allowing again. Otherwise the second
    // permission could go to the card that has just been answered.
    await lawyer.page.getByText('生成要素式文书').waitFor();
    await lawyer.allow();
    await lawyer.turn('起诉状，原告证件').getByText('起诉状已写好').waitFor();
  });
});
