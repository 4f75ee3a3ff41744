import assert from 'node:assert/strict';
import { test } from 'node:test';
import { docx } from '../../../../common/testDocuments.ts';
import { createTestExtraction } from '../testExtraction.ts';

test('what Word hides is not read, in whichever way it is hidden', async (t) => {
  const { extract } = createTestExtraction(t);
  const style = (id: string, more: string) => `<w:style w:styleId="${id}">${more}</w:style>`;
  const styles =
    '<w:styles xmlns:w="urn:w">' +
    style('Hint', '<w:rPr><w:vanish/></w:rPr>') +
    style('Note', '<w:basedOn w:val="Hint"/>') +
    '</w:styles>';
  const run = (looks: string, text: string) => `<w:r><w:rPr>${looks}</w:rPr><w:t>${text}</w:t></w:r>`;
  const note = `<w:footnotes xmlns:w="urn:w"><w:footnote w:id="2"><w:p>${run('<w:vanish/>', '年')}${run('', '月')}</w:p></w:footnote></w:footnotes>`;
  const paragraphs = [
    `<w:p><w:pPr><w:rPr><w:vanish/></w:rPr></w:pPr>${run('', '利率为')}${run('<w:b/><w:vanish/>', '百分之三十')}${run('<w:vanish w:val="0"/>', '百分之三')}` +
      `${run('<w:rStyle w:val="Note"/>', '另计')}<w:r><w:footnoteReference w:id="2"/></w:r></w:p>`,
    `<w:p><w:pPr><w:pStyle w:val="Hint"/></w:pPr><w:r><w:t>填写说明</w:t></w:r></w:p>`,
  ];
  const parts = { 'word/styles.xml': styles, 'word/footnotes.xml': note };
  const read = await extract('docx', docx([{ xml: paragraphs.join('') }], parts));
  assert.equal(read.ok && read.text, '利率为百分之三［注：月］');
});

test('a text that lies in a Word file as a web page is told of', async (t) => {
  const { extract } = createTestExtraction(t);
  const page = { xml: '<w:altChunk r:id="page"><w:altChunkPr/></w:altChunk>' };
  assert.deepEqual(await extract('docx', docx([page])), { ok: false, reason: 'embedded-text' });
  const read = await extract('docx', docx(['合同', page]));
  assert.match(read.ok ? read.text : '', /^合同\s+［此处嵌入的内容未读取/);
});
