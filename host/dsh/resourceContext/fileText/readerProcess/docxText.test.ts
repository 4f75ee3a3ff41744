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

test('a box to tick is read where a symbol font makes it of a letter', async (t) => {
  const { extract } = createTestExtraction(t);
  const inFont = (font: string, text: string, more = '') =>
    `<w:r><w:rPr><w:rFonts w:ascii="${font}" w:hAnsi="${font}"/>${more}</w:rPr><w:t>${text}</w:t></w:r>`;
  const former = (font: string) => `<w:rPrChange><w:rPr><w:rFonts w:ascii="${font}"/></w:rPr></w:rPrChange>`;
  const endOfParagraph = '<w:pPr><w:rPr><w:rFonts w:ascii="Wingdings 2"/></w:rPr></w:pPr>';
  const cases: [xml: string, read: string][] = [
    [inFont('Wingdings 2', 'R是£否T无P\uf052\uf0a3'), '☑是□否☒无✓☑□'],
    [inFont('Wingdings', 'þ是¨否ý无o另ü&#xF0FE;', former('Arial')), '☑是□否☒无□另✓☑'],
    [`${endOfParagraph}<w:r><w:t>R&amp;D £1</w:t></w:r>`, 'R&D £1'],
    [inFont('Arial', 'R&amp;D £1', former('Wingdings 2')), 'R&D £1'],
    [`<w:r><w:rPr>${former('Wingdings 2')}</w:rPr><w:t>£1</w:t></w:r>`, '£1'],
  ];
  const read = await extract('docx', docx([{ xml: cases.map(([xml]) => `<w:p>${xml}</w:p>`).join('') }]));
  assert.deepEqual(
    read.ok && read.text.split('\n\n'),
    cases.map(([, text]) => text),
  );
});

test('a text that lies in a Word file as a web page is told of', async (t) => {
  const { extract } = createTestExtraction(t);
  const page = { xml: '<w:altChunk r:id="page"><w:altChunkPr/></w:altChunk>' };
  assert.deepEqual(await extract('docx', docx([page])), { ok: false, reason: 'embedded-text' });
  const read = await extract('docx', docx(['合同', page]));
  assert.match(read.ok ? read.text : '', /^合同\s+［此处嵌入的内容未读取/);
});
