/*
 * Checks which text comes out of Word files that are put together from small pieces of XML. Local
 * helpers write runs, styles, notes and cells as strings, `docx` packs them together with extra
 * parts such as styles, and `extract` returns either the text or a reason why there is none. The
 * tests for struck text and checkboxes make each case a paragraph of one document and split the
 * result at blank lines, so the order of the cases matters. Tables, pictures and tracked changes
 * get a new document for each case, so one case can't affect the result of another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type DocxBlock, docx } from '../../../../common/testDocuments.ts';
import { createTestExtraction } from '../testExtraction.ts';

test('text that Word hides is left out, however it is hidden, and visible text is read', async (t) => {
  const { extract } = createTestExtraction(t);
  const style = (id: string, more: string) => `<w:style w:styleId="${id}">${more}</w:style>`;
  // "Note" doesn't hide text itself but inherits this from "Hint", so the test also covers looking
  // up `w:basedOn`.
  const styles =
    '<w:styles xmlns:w="urn:w">' +
    style('Hint', '<w:rPr><w:vanish/></w:rPr>') +
    style('Note', '<w:basedOn w:val="Hint"/>') +
    '</w:styles>';
  const run = (runProperties: string, text: string) =>
    `<w:r><w:rPr>${runProperties}</w:rPr><w:t>${text}</w:t></w:r>`;
  // Half of the note is hidden, so a visible reference must give ［注：月］ without 年.
  const note = `<w:footnotes xmlns:w="urn:w"><w:footnote w:id="2"><w:p>${run('<w:vanish/>', '年')}${run('', '月')}</w:p></w:footnote></w:footnotes>`;
  const reference = '<w:footnoteReference w:id="2"/>';
  // The text in the box turns hiding off for itself, but the box sits in a hidden run below. It
  // must stay out all the same.
  const box = `<w:pict><v:textbox><w:txbxContent><w:p>${run('<w:vanish w:val="0"/>', '框')}</w:p></w:txbxContent></v:textbox></w:pict>`;
  // In the first paragraph, the hidden formatting in `w:pPr` belongs to the paragraph mark, so 利率为
  // stays visible. In the second, the paragraph style hides the text. 违约金为 turns that off
  // directly, while 百分之九 does so only in its formatting from before a tracked change, which
  // doesn't count. 百分之一 is visible because hiding is a toggle: the paragraph style and the
  // character style both set it, and the two cancel out.
  const paragraphs = [
    `<w:p><w:pPr><w:rPr><w:rStyle w:val="Note"/><w:vanish/></w:rPr></w:pPr>${run('', '利率为')}${run('<w:b/><w:vanish></w:vanish>', '百分之三十')}${run('<w:vanish w:val="0"/>', '百分之三')}` +
      `${run('<w:rStyle w:val="Note"/>', '另计')}<w:r>${reference}</w:r><w:r><w:rPr><w:vanish/></w:rPr>${reference}${box}</w:r></w:p>`,
    `<w:p><w:pPr><w:pStyle w:val="Hint"/></w:pPr><w:r><w:t>填写说明</w:t></w:r>${run('<w:vanish w:val="0"/>', '违约金为')}` +
      `${run('<w:rPrChange><w:rPr><w:vanish w:val="0"/></w:rPr></w:rPrChange>', '百分之九')}${run('<w:rStyle w:val="Note"/>', '百分之一')}</w:p>`,
  ];
  const parts = { 'word/styles.xml': styles, 'word/footnotes.xml': note };
  const read = await extract('docx', docx([{ xml: paragraphs.join('') }], parts));
  // The note appears once, although the first paragraph refers to it twice: the second reference
  // is in a hidden run.
  assert.equal(read.ok && read.text, '利率为百分之三［注：月］\n\n违约金为百分之一');
});

test('struck-through words are marked with ~~, whether a style or the text itself is struck through', async (t) => {
  const { extract } = createTestExtraction(t);
  // The spaces are preserved because some cases check on which side of the marks a space ends up.
  const run = (runProperties: string, text: string) =>
    `<w:r><w:rPr>${runProperties}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
  const struck = (text: string) => run('<w:strike/>', text);
  const style = (id: string, more: string) => `<w:style w:styleId="${id}">${more}</w:style>`;
  const styles = `<w:styles xmlns:w="urn:w">${style('Old', '<w:rPr><w:dstrike/></w:rPr>')}${style('Older', '<w:basedOn w:val="Old"/>')}</w:styles>`;
  const note = `<w:footnotes xmlns:w="urn:w"><w:footnote w:id="2"><w:p>${struck('年')}${run('', '月')}</w:p></w:footnote></w:footnotes>`;
  const box = `<w:pict><v:textbox xmlns:v="urn:schemas-microsoft-com:vml"><w:txbxContent><w:p>${run('', '框')}</w:p></w:txbxContent></v:textbox></w:pict>`;
  // Neighbouring struck runs share one pair of marks, even if one is struck by a style and the
  // other directly, as in ~~三十~~. The values 0, false, off and none all turn the line off, and
  // formatting from before a tracked change or on the paragraph mark doesn't strike the text.
  // Marks don't reach over a line break, into a note or into a text box. The last two cases show
  // that struck paragraphs in a row keep separate marks.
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
  // The expected texts are split as well, because the case with the text box gives two blocks,
  // ~~图~~ and 框.
  assert.deepEqual(
    read.ok && read.text.split('\n\n'),
    cases.flatMap(([, text]) => text.split('\n\n')),
  );
});

test('checkboxes that are letters in a symbol font are read as ☑ and □', async (t) => {
  const { extract } = createTestExtraction(t);
  const inFont = (font: string, text: string, more = '') =>
    `<w:r><w:rPr><w:rFonts w:ascii="${font}" w:hAnsi="${font}"/>${more}</w:rPr><w:t>${text}</w:t></w:r>`;
  // Gives the font from before a tracked change. It comes after the current font in the run, and
  // must not decide how the letters are read.
  const formerFont = (font: string) =>
    `<w:rPrChange><w:rPr><w:rFonts w:ascii="${font}"/></w:rPr></w:rPrChange>`;
  // This font belongs to the paragraph mark. It stands before the first run, so it would turn the
  // R of "R&D" into a box if it carried over into that run.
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

test('each row of a table becomes one line, in which every value is in its column', async (t) => {
  const { extract } = createTestExtraction(t);
  const cell = (text: string, properties = '') =>
    `<w:tc><w:tcPr>${properties}</w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`;
  const wide = (columns: number) => `<w:gridSpan w:val="${columns}"/>`;
  const row = (...cells: string[]) => `<w:tr>${cells.join('')}</w:tr>`;
  // Leaves one grid column empty before the first cell of the row, with a width of 60 twentieths
  // of a point, which is 3 points.
  const indent = '<w:trPr><w:gridBefore w:val="1"/><w:wBefore w:w="60"/></w:trPr>';
  const table = (...rows: string[]) => ({ xml: `<w:tbl>${rows.join('')}</w:tbl>` });
  const longText = '长'.repeat(1001);
  // The first value begins a vertically merged cell, and the second marks a cell below that
  // belongs to it.
  const [top, covered] = ['<w:vMerge w:val="restart"/>', '<w:vMerge/>'];
  // Empty cells keep their place before a later value but are dropped at the end of a row: 运费 |  |
  // √ | 12,000, but 税费 | √. A merged cell fills further columns only where other rows need them,
  // so 合计 is followed by an empty column, while 姓名 is not. The span of 999,999,999 must not turn
  // into that many columns. Tables that only arrange text keep the line breaks in their cells,
  // which become spaces in a real table.
  const cases: [block: DocxBlock, text: string][] = [
    [
      {
        table: [
          ['费用', '甲方', '乙方', '金额'],
          ['运费', '', '√', '12,000'],
          ['税费', '√', '', ''],
        ],
      },
      '费用 | 甲方 | 乙方 | 金额\n\n运费 |  | √ | 12,000\n\n税费 | √',
    ],
    [{ table: [['第一款\n第二款', '违约金']] }, '第一款 第二款 | 违约金'],
    // Merged cells: a title, a cell over two rows, and a sum below several columns.
    [
      table(
        row(cell('付款表', wide(3))),
        row(cell('首付', top), cell('一月'), cell('100')),
        row(cell('', covered), cell('二月'), cell('200')),
        row(cell('合计', wide(2)), cell('300')),
      ),
      '付款表\n\n首付 | 一月 | 100\n\n | 二月 | 200\n\n合计 |  | 300',
    ],
    // The edges of the two rows don't quite meet, so each row has a cell that covers two columns.
    [
      table(row(cell('姓名', wide(2)), cell('张三')), row(cell('年龄'), cell('四十', wide(2)))),
      '姓名 | 张三\n\n年龄 | 四十',
    ],
    // A row that begins in the second column, and one that begins a little further to the right than the others.
    [
      table(row(cell('费用'), cell('甲方'), cell('乙方')), row(indent, cell('8'), cell('9'))),
      '费用 | 甲方 | 乙方\n\n | 8 | 9',
    ],
    [
      table(row(cell('费用', wide(2)), cell('甲方')), row(indent, cell('运费'), cell('8'))),
      '费用 | 甲方\n\n运费 | 8',
    ],
    // These tables only arrange text on the page.
    [{ table: [['甲方：\n张三'], ['乙方']] }, '甲方：\n张三\n\n乙方'],
    [{ table: [['一\n二', longText]] }, `一\n二\n\n${longText}`],
    [
      table(row(cell('附表'), `<w:tc>${table(row(cell('本金'), cell('5'))).xml}<w:p/></w:tc>`)),
      '附表\n\n本金 | 5',
    ],
    [table(row(cell('甲', wide(999_999_999)), cell('乙'))), '甲 | 乙'],
  ];
  for (const [block, text] of cases) {
    const read = await extract('docx', docx(['表', block, '完']));
    // Longer gaps are reduced to one blank line, so the test doesn't fix how many line breaks
    // surround a table.
    assert.equal(read.ok && read.text.replace(/\n{3,}/g, '\n\n'), `表\n\n${text}\n\n完`);
  }
});

test('a note replaces a picture that is large enough to be read, but not a logo, a line or a hidden picture', async (t) => {
  const { extract } = createTestExtraction(t);
  // Word measures drawings in units of which 360,000 make a centimetre, so a width of 14 becomes
  // 5,040,000.
  const drawing = (widthCm: number, heightCm: number, content = '<a:blip r:embed="rId9"/>') =>
    `<w:drawing><wp:inline><wp:extent cx="${widthCm * 360_000}" cy="${heightCm * 360_000}"/>` +
    `<a:graphic><a:graphicData>${content}</a:graphicData></a:graphic></wp:inline></w:drawing>`;
  // The older format gives the size as CSS lengths, so the unit has to be converted: 400pt is
  // about 14.1 cm, and 1in is 2.54 cm.
  const oldPicture = (width: string, height: string) =>
    `<w:pict><v:shape style="width:${width};height:${height}"><v:imagedata r:id="rId9"/></v:shape></w:pict>`;
  const priceList = drawing(14, 5);
  // The alternate content holds the same picture in a new and an old form, but must give only one
  // note. Size alone isn't enough: the 16 by 10 cm drawing contains a shape and no picture, so it
  // gets none.
  const cases: [picture: string, isNoted: boolean][] = [
    [priceList, true],
    [drawing(5, 10), true],
    [drawing(12, 8, '<c:chart r:id="rId9"/>'), true],
    [oldPicture('400pt', '200pt'), true],
    [
      `<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice>${priceList}</mc:Choice><mc:Fallback>${oldPicture('14cm', '5cm')}</mc:Fallback></mc:AlternateContent>`,
      true,
    ],
    [drawing(5, 2), false],
    [drawing(4.2, 4.2), false],
    [drawing(16, 0.1), false],
    [drawing(16, 10, '<wps:wsp/>'), false],
    [oldPicture('60pt', '1in'), false],
    [`<w:rPr><w:vanish/></w:rPr>${priceList}`, false],
  ];
  const note = '［图片，内容未读取］';
  for (const [picture, isNoted] of cases) {
    const paragraph = { xml: `<w:p><w:r>${picture}</w:r></w:p>` };
    const read = await extract('docx', docx(['报价：', paragraph]));
    assert.equal(read.ok && read.text, isNoted ? `报价：\n\n${note}` : '报价：', picture);
    // A document with nothing but a picture counts as having no text, even if the picture gets a
    // note, because the extraction ignores its own placeholders when it looks for text.
    assert.deepEqual(await extract('docx', docx([paragraph])), { ok: false, reason: 'no-text' });
  }
});

test('text that is embedded in a Word file as a web page is reported as unread', async (t) => {
  const { extract } = createTestExtraction(t);
  const page = { xml: '<w:altChunk r:id="page"><w:altChunkPr/></w:altChunk>' };
  // The reason differs from "no-text", so a caller can tell unread content from an empty document.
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
  // The third case closes the paragraph and opens another, to fit into the `w:p` that the loop
  // puts around it. A comment counts only through its reference in the text, so the comments part
  // alone reports nothing. The last case has the tag names as escaped text, which must not be
  // mistaken for markup.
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
