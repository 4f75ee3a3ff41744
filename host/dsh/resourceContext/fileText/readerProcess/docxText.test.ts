import assert from 'node:assert/strict';
import { test } from 'node:test';
import { docx } from '../../../../common/testDocuments.ts';
import { createTestExtraction } from '../testExtraction.ts';

test('text that Word hides is left out, however it is hidden, and visible text is read', async (t) => {
  const { extract } = createTestExtraction(t);
  const style = (id: string, more: string) => `<w:style w:styleId="${id}">${more}</w:style>`;
  const styles =
    '<w:styles xmlns:w="urn:w">' +
    style('Hint', '<w:rPr><w:vanish/></w:rPr>') +
    style('Note', '<w:basedOn w:val="Hint"/>') +
    '</w:styles>';
  const run = (runProperties: string, text: string) =>
    `<w:r><w:rPr>${runProperties}</w:rPr><w:t>${text}</w:t></w:r>`;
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

test('struck-through words are marked with ~~, whether a style or the text itself is struck through', async (t) => {
  const { extract } = createTestExtraction(t);
  const run = (runProperties: string, text: string) =>
    `<w:r><w:rPr>${runProperties}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
  const struck = (text: string) => run('<w:strike/>', text);
  const style = (id: string, more: string) => `<w:style w:styleId="${id}">${more}</w:style>`;
  const styles = `<w:styles xmlns:w="urn:w">${style('Old', '<w:rPr><w:dstrike/></w:rPr>')}${style('Older', '<w:basedOn w:val="Old"/>')}</w:styles>`;
  const note = `<w:footnotes xmlns:w="urn:w"><w:footnote w:id="2"><w:p>${struck('年')}${run('', '月')}</w:p></w:footnote></w:footnotes>`;
  const box = `<w:pict><v:textbox xmlns:v="urn:schemas-microsoft-com:vml"><w:txbxContent><w:p>${run('', '框')}</w:p></w:txbxContent></v:textbox></w:pict>`;
  const cases: [xml: string, read: string][] = [
    [
      run('', '每日') + struck('千分') + run('<w:b/><w:strike/>', '之五') + run('', '万分之五'),
      '每日~~千分之五~~万分之五',
    ],
    [run('<w:strike/><w:dstrike w:val="0"/>', '三') + run('<w:rStyle w:val="Older"/>', '十'), '~~三十~~'],
    [
      ['0', 'false', 'off', 'none'].map((value) => run(`<w:strike w:val="${value}"/>`, '日')).join('') +
        run('<w:rStyle w:val="Older"/><w:dstrike w:val="0"/>', '内') +
        run('<w:rPrChange><w:rPr><w:strike/></w:rPr></w:rPrChange>', '付'),
      '日日日日内付',
    ],
    [
      `<w:pPr><w:pStyle w:val="Old"/></w:pPr>${run('', '作废')}${run('<w:dstrike w:val="0"/>', '有效')}`,
      '~~作废~~有效',
    ],
    [`<w:pPr><w:rPr><w:strike/></w:rPr></w:pPr>${run('', '有效')}`, '有效'],
    // Spaces and line breaks stay outside the marks. Marks that the author has typed are kept.
    [run('', '在') + struck(' 三日') + struck(' ') + struck('内 ') + run('', '付'), '在 ~~三日 内~~ 付'],
    [`${run('', '甲')}<w:r><w:rPr><w:strike/></w:rPr><w:tab/></w:r>${run('', '乙')}`, '甲\t乙'],
    [
      '<w:r><w:rPr><w:strike/></w:rPr><w:t>一</w:t><w:noBreakHyphen/><w:t>二</w:t><w:br/><w:t>三</w:t></w:r>',
      '~~一‑二~~\n~~三~~',
    ],
    [run('', '好的~~~~') + struck('好'), '好的~~~~~~好~~'],
    [
      `<w:r><w:rPr><w:strike/></w:rPr><w:t>利息</w:t><w:footnoteReference w:id="2"/></w:r>`,
      '~~利息~~［注：~~年~~月］',
    ],
    [`<w:r><w:rPr><w:strike/></w:rPr><w:t>图</w:t>${box}</w:r>`, '~~图~~\n\n框'],
    [
      '<m:oMath xmlns:m="urn:m"><m:r><w:rPr><w:strike/></w:rPr><m:t>本金×5%</m:t></m:r></m:oMath>',
      '~~本金×5%~~',
    ],
    [struck('甲'), '~~甲~~'],
    [struck('乙'), '~~乙~~'],
  ];
  const document = docx([{ xml: cases.map(([xml]) => `<w:p>${xml}</w:p>`).join('') }], {
    'word/styles.xml': styles,
    'word/footnotes.xml': note,
  });
  const read = await extract('docx', document);
  assert.deepEqual(
    read.ok && read.text.split('\n\n'),
    cases.flatMap(([, text]) => text.split('\n\n')),
  );
});

test('checkboxes that are letters in a symbol font are read as ☑ and □', async (t) => {
  const { extract } = createTestExtraction(t);
  const inFont = (font: string, text: string, more = '') =>
    `<w:r><w:rPr><w:rFonts w:ascii="${font}" w:hAnsi="${font}"/>${more}</w:rPr><w:t>${text}</w:t></w:r>`;
  const formerFont = (font: string) =>
    `<w:rPrChange><w:rPr><w:rFonts w:ascii="${font}"/></w:rPr></w:rPrChange>`;
  const endOfParagraph = '<w:pPr><w:rPr><w:rFonts w:ascii="Wingdings 2"/></w:rPr></w:pPr>';
  const cases: [xml: string, read: string][] = [
    [inFont('Wingdings 2', 'R是£否T无P\uf052\uf0a3'), '☑是□否☒无✓☑□'],
    [inFont('Wingdings', 'þ是¨否ý无o另ü&#xF0FE;', formerFont('Arial')), '☑是□否☒无□另✓☑'],
    [`${endOfParagraph}<w:r><w:t>R&amp;D £1</w:t></w:r>`, 'R&D £1'],
    [inFont('Arial', 'R&amp;D £1', formerFont('Wingdings 2')), 'R&D £1'],
    [`<w:r><w:rPr>${formerFont('Wingdings 2')}</w:rPr><w:t>£1</w:t></w:r>`, '£1'],
  ];
  const read = await extract('docx', docx([{ xml: cases.map(([xml]) => `<w:p>${xml}</w:p>`).join('') }]));
  assert.deepEqual(
    read.ok && read.text.split('\n\n'),
    cases.map(([, text]) => text),
  );
});

test('text that is embedded in a Word file as a web page is reported as unread', async (t) => {
  const { extract } = createTestExtraction(t);
  const page = { xml: '<w:altChunk r:id="page"><w:altChunkPr/></w:altChunk>' };
  assert.deepEqual(await extract('docx', docx([page])), { ok: false, reason: 'embedded-text' });
  const read = await extract('docx', docx(['合同', page]));
  assert.match(read.ok ? read.text : '', /^合同\s+［此处嵌入的内容未读取/);
});

test('tracked changes and comments are reported, but not comments without a place in the text', async (t) => {
  const { extract } = createTestExtraction(t);
  const run = '<w:r><w:t>甲方</w:t></w:r>';
  const change = 'w:id="1" w:author="乙方"';
  const reference = '<w:r><w:footnoteReference w:id="2"/></w:r>';
  const note = `<w:footnotes xmlns:w="urn:w"><w:footnote w:id="2"><w:p><w:ins ${change}>${run}</w:ins></w:p></w:footnote></w:footnotes>`;
  const comments = `<w:comments xmlns:w="urn:w"><w:comment ${change}><w:p>${run}</w:p></w:comment></w:comments>`;
  const cases: [xml: string, isTold: boolean, parts?: Record<string, string>][] = [
    [`${run}<w:ins ${change}>${run}</w:ins>`, true],
    [`${run}<w:del ${change}><w:r><w:delText>乙方</w:delText></w:r></w:del>`, true],
    [`<w:pPr><w:rPr><w:del ${change}/></w:rPr></w:pPr>${run}</w:p><w:p>${run}`, true],
    [`<w:pPr><w:pPrChange ${change}><w:pPr/></w:pPrChange></w:pPr>${run}`, true],
    [`${run}<w:r><w:commentReference w:id="1"/></w:r>`, true, { 'word/comments.xml': comments }],
    [run + reference, true, { 'word/footnotes.xml': note }],
    [run, false, { 'word/comments.xml': comments }],
    ['<w:r><w:instrText>PAGE</w:instrText><w:t>&lt;w:ins &lt;w:comment</w:t></w:r>', false],
  ];
  for (const [xml, isReported, parts] of cases) {
    const read = await extract('docx', docx([{ xml: `<w:p>${xml}</w:p>` }], parts));
    assert.equal(read.ok && read.preface !== undefined, isReported, xml);
  }
});
