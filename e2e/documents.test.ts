// Tests how documents are created and converted, and how text in pictures is read. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import { photoOf } from '../dev/worker/testPhoto.ts';
import { docx } from '../host/common/testDocuments.ts';
import { ClickedPage } from './clickedPage.ts';

// The tests share one application and one case folder, and run in order: the last one exports the
// conversation by the question 转成PDF看看, which the first one asked.
describe('documents', () => {
  let lawyer: ClickedPage;
  let folder: string;
  const button = (name: string | RegExp) => lawyer.button(name);
  const waitForAnswer = (question: string, answer: string) =>
    lawyer.turn(question).getByText(answer).waitFor();
  // The match is exact, so a longer text that merely contains the file name, such as an answer
  // about it, isn't taken for the file.
  const listedFile = (name: string) =>
    lawyer.page.getByRole('complementary', { name: '文件' }).getByText(name, { exact: true });

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    folder = await lawyer.openFolder('远山案', {
      '合同.docx': docx([{ heading: 1, text: '买卖合同' }, { table: [['期次', '金额']] }]),
      '来函.png': photoOf(['贵司尚欠货款', '请于七日内付清']),
    });
  });
  after(() => lawyer.close());

  async function askAboutContract(question: string): Promise<void> {
    await lawyer.attach('合同.docx');
    await lawyer.ask(question);
  }

  test('a contract is converted to PDF only if the user allows it', async () => {
    await askAboutContract('转成PDF看看');
    await button('拒绝').click();
    await waitForAnswer('转成PDF看看', '文件没有生成');
    // `count()` doesn't wait. It proves something here only because the answer to the refusal is
    // already on the page.
    assert.equal(await listedFile('合同.pdf').count(), 0);
    await askAboutContract('现在转成PDF');
    await button(/^允许$/).click();
    await waitForAnswer('现在转成PDF', '已生成《合同.pdf》');
    await listedFile('合同.pdf').waitFor();
    // Decoding as latin1 turns each byte into one character, so this compares the first four bytes
    // with the signature of a PDF.
    assert.equal(readFileSync(path.join(folder, '合同.pdf'), 'latin1').slice(0, 4), '%PDF');
  });

  test('a second letter with the same name is saved under a new name and doesn’t change the first', async () => {
    await lawyer.ask('催款函写成Word');
    await button(/^允许$/).click();
    await waitForAnswer('催款函写成Word', '已生成《催款函.docx》');
    const first = readFileSync(path.join(folder, '催款函.docx'));
    await lawyer.ask('再写成Word一份');
    await button(/^允许$/).click();
    // The first letter is compared only after the second one is listed. Any earlier, an overwrite
    // could still be to come.
    await listedFile('催款函 (2).docx').waitFor();
    assert.deepEqual(readFileSync(path.join(folder, '催款函.docx')), first);
  });

  test('the agent reads the text in a photo', async () => {
    await button(/来函/).click();
    await button('附到对话').click();
    await lawyer.page.getByText('在问题里写上文件名').waitFor();
    await lawyer.ask('《来函.png》说了什么？');
    await waitForAnswer('《来函.png》', '请于七日内付清');
  });

  test('a conversation is exported as a Word file', async () => {
    const filePath = path.join(lawyer.folder, '对话.docx');
    await lawyer.answerDialog({ canceled: false, filePath });
    // Starts listening before the export is chosen, and isn't awaited yet. Otherwise the event
    // could fire before anyone listens, and `await saved` would hang.
    const saved = lawyer.page.evaluate(
      'new Promise((resolve) => hollarvineDesktop.onDownloadSaved(resolve))',
    );
    await lawyer.chooseFor('转成PDF看看', '导出为 Word');
    await saved;
    // A Word file is a ZIP archive, which begins with the bytes PK.
    assert.equal(readFileSync(filePath, 'latin1').slice(0, 2), 'PK');
  });
});
