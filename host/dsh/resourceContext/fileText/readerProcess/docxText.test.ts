import assert from 'node:assert/strict';
import { test } from 'node:test';
import { docx } from '../../../../common/testDocuments.ts';
import { createTestExtraction } from '../testExtraction.ts';

test('what Word hides is not read, in whichever way it is hidden, and what it shows is', async (t) => {
  const { extract } = createTestExtraction(t);
  const style = (id: string, more: string) => `<w:style w:styleId="${id}">${more}</w:style>`;
  const styles =
    '<w:styles xmlns:w="urn:w">' +
    style('Hint', '<w:rPr><w:vanish/></w:rPr>') +
    style('Note', '<w:basedOn w:val="Hint"/>') +
    '</w:styles>';
  const run = (looks: string, text: string) => `<w:r><w:rPr>${looks}</w:rPr><w:t>${text}</w:t></w:r>`;
  const note = `<w:footnotes xmlns:w="urn:w"><w:footnote w:id="2"><w:p>${run('<w:vanish/>', '年')}${run('', '月')}</w:p></w:footnote></w:footnotes>`;
  const reference = '<w:footnoteReference w:id="2"/>';
  const box = `<w:pict><v:textbox><w:txbxContent><w:p>${run('<w:vanish w:val="0"/>', '框')}</w:p></w:txbxContent></v:textbox></w:pict>`;
  const paragraphs = [
    `<w:p><w:pPr><w:rPr><w:rStyle w:val="Note"/><w:vanish/></w:rPr></w:pPr>${run('', '利率为')}${run('<w:b/><w:vanish></w:vanish>', '百分之三十')}${run('<w:vanish w:val="0"/>', '百分之三')}` +
      `${run('<w:rStyle w:val="Note"/>', '另计')}<w:r>${reference}</w:r><w:r><w:rPr><w:vanish/></w:rPr>${reference}${box}</w:r></w:p>`,
    `<w:p><w:pPr><w:pStyle w:val="Hint"/></w:pPr><w:r><w:t>填写说明</w:t></w:r>${run('<w:vanish w:val="0"/>', '违约金为')}` +
      `${run('<w:rPrChange><w:rPr><w:vanish w:val="0"/></w:rPr></w:rPrChange>', '百分之九')}${run('<w:rStyle w:val="Note"/>', '百分之一')}</w:p>`,
  ];
  const parts = { 'word/styles.xml': styles, 'word/footnotes.xml': note };
  const read = await extract('docx', docx([{ xml: paragraphs.join('') }], parts));
  assert.equal(read.ok && read.text, '利率为百分之三［注：月］\n\n违约金为百分之一');
});

test('a text that lies in a Word file as a web page is told of', async (t) => {
  const { extract } = createTestExtraction(t);
  const page = { xml: '<w:altChunk r:id="page"><w:altChunkPr/></w:altChunk>' };
  assert.deepEqual(await extract('docx', docx([page])), { ok: false, reason: 'embedded-text' });
  const read = await extract('docx', docx(['合同', page]));
  assert.match(read.ok ? read.text : '', /^合同\s+［此处嵌入的内容未读取/);
});
