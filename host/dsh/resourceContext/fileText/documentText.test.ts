/*
 * Builds small Word, Excel, PowerPoint and PDF files in memory, reads them back, and compares the
 * text, the counts or the reason for a failure. Each test creates its own extraction with
 * createTestExtraction, whose extract function takes the extension, the bytes and sometimes
 * limits. Where the helpers from testDocuments.ts aren't enough, a test passes raw XML parts or
 * edits the source of a finished PDF. The last test sets small limits for the reader process, and
 * also calls extractPdfText with a fake task runner to imitate a process that ends halfway.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deflateSync } from 'node:zlib';
import { docx, type Parts, pdf, pdfText, pptx, xlsx, zip } from '../../../common/testDocuments.ts';
import type { RunReaderTask } from './documentReaders.ts';
import { extractPdfText } from './pdfText.ts';
import { createTestExtraction } from './testExtraction.ts';

/**
 * Creates a PDF like those that browsers print. It has a table with the character for each code. Browsers write some
 * characters there as radicals, such as ⼈ instead of 人.
 */
function createPrintedPdf(text: string): Buffer {
  // Each code is mapped to itself: ⼈ becomes <2f08><2f08>. So the PDF really yields the radical,
  // and the reader has to replace it. Use only characters up to U+FFFF, because charCodeAt(0)
  // returns a single 16-bit unit.
  const characterMappings = [...text].map((character) => {
    const code = character.charCodeAt(0).toString(16).padStart(4, '0');
    return `<${code}><${code}>`;
  });
  const map =
    'begincmap 1 begincodespacerange <0000><ffff> endcodespacerange ' +
    `${characterMappings.length} beginbfchar ${characterMappings.join('\n')} endbfchar endcmap`;
  // With Identity-H, the codes no longer say which characters they stand for, so the reader
  // depends on the table in object 9. The table is plain ASCII, so map.length is also its length
  // in bytes.
  const file = pdf([text])
    .toString()
    .replace('/Encoding/UniGB-UCS2-H', '/Encoding/Identity-H/ToUnicode 9 0 R')
    .replace('xref', `9 0 obj<</Length ${map.length}>>stream\n${map}\nendstream\nendobj\nxref`);
  return Buffer.from(file);
}

/**
 * Word files have no pages that could be counted, so both counts are 0 even when the whole text
 * was read.
 */
const WHOLE_DOCUMENT = { stoppedEarly: false, pagesProcessed: 0, pageCount: 0 };

test('Word, PDF, Excel and PowerPoint files are read, including line breaks and tables', async (t) => {
  const { extract } = createTestExtraction(t);
  assert.deepEqual(
    await extract('DOCX', docx(['甲方：张三\n乙方：李四', { table: [['本金', '一百万元']] }])),
    { ok: true, text: '甲方：张三\n乙方：李四\n\n本金 | 一百万元', ...WHOLE_DOCUMENT },
  );
  // Unicode's compatibility normalisation alone wouldn't pass here: it has no mapping for ⺠ and ⻓,
  // and it turns ⼾ into 戶 instead of 户.
  assert.deepEqual(await extract('pdf', createPrintedPdf('⼈⺠法院⼾籍⻓')), {
    ok: true,
    text: '人民法院户籍长',
    ...{ stoppedEarly: false, pagesProcessed: 1, pageCount: 1 },
  });
  assert.deepEqual(await extract('pdf', pdf(['北京市\n原告', '第二页'])), {
    ok: true,
    text: '北京市\n原告\n第二页',
    ...{ stoppedEarly: false, pagesProcessed: 2, pageCount: 2 },
  });
  // The null keeps its place as an empty cell, so that later values stay in their columns. The
  // empty row leaves no line, and the empty sheet leaves no heading, but that sheet still counts
  // as processed.
  const rows = [['款项', 100.5, null, true], [], ['A & B <C>']];
  assert.deepEqual(
    await extract(
      'xlsx',
      xlsx([
        { name: '付款', rows },
        { name: '空', rows: [] },
      ]),
    ),
    {
      ok: true,
      text: '## Sheet: 付款\n款项 | 100.5 |  | TRUE\nA & B <C>',
      ...{ stoppedEarly: false, pagesProcessed: 2, pageCount: 2 },
    },
  );
  // Some servers add a line break to the files that they send.
  const presentation = Buffer.concat([pptx([[], ['争议焦点', '一\n二']]), Buffer.from('\r\n')]);
  // The first slide is empty and gets no heading, but the second one keeps its number 2. The line
  // break after the end of the ZIP data must not make the file unreadable.
  assert.deepEqual(await extract('pptx', presentation), {
    ok: true,
    text: '## Slide 2\n争议焦点\n一\n二',
    ...{ stoppedEarly: false, pagesProcessed: 2, pageCount: 2 },
  });
});

test('Excel cells are read according to their type, and unlisted sheets in the order of their numbers', async (t) => {
  const { extract } = createTestExtraction(t);
  const sheet = (cells: string) => `<worksheet><cols/><sheetData><row>${cells}</row></sheetData></worksheet>`;
  // The workbook lists no sheets, so they are found by their file names. Sheet 2 must come before
  // sheet 10, although "sheet10" comes first in alphabetical order. Without a list there are no
  // names either, so the headings end after the colon.
  const parts: Parts = {
    'xl/workbook.xml': '<workbook/>',
    'xl/sharedStrings.xml':
      '<sst><si/><si><r><t/></r><r><t>甲</t></r><r><t xml:space="preserve"> &amp;lt;&#x4E2D;&nbsp;&#0;</t></r><rPh><t>jiǎ</t></rPh></si></sst>',
    'xl/worksheets/sheet10.xml': sheet('<c t="inlineStr"><is><t>十_x000D_\n月</t></is></c>'),
    'xl/worksheets/sheet2.xml': sheet(
      '<c t="s"><v>1</v></c><c t="e"><v>#REF!</v></c><c/><c t="s"><v>9</v></c><c t="b"><v> 1 </v></c>' +
        '<c t="b"><v>true</v></c><c t="str"><f>A1</f><v> 和 </v></c><c r="H1"><v>45000.5</v></c>',
    ),
  };
  // The empty <si/> counts as string 0, so index 1 is the formatted string, read without its
  // phonetic text jiǎ. Index 9 doesn't exist and gives an empty cell, as does the error value.
  // Entities are decoded only once: &amp;lt; becomes &lt;, not <. Of the two Boolean cells, only
  // the one with 1 is TRUE.
  const read = await extract('xlsx', xlsx([], parts));
  assert.equal(
    read.ok && read.text,
    '## Sheet: \n甲 &lt;中&nbsp;&#0; |  |  |  | TRUE | FALSE | 和 | 45000.5\n## Sheet: \n十 月',
  );
  // Some programs write only the formula of a total, and Excel computes the result later.
  const totalCell = (result: string) => `<c><f>SUM(A1:A9)</f>${result}</c>`;
  // The row has four formula cells: without a result, with an empty result, with 0 and with 900.
  // The last cell is a plain 0 without a formula.
  const totalsRow = `<row>${totalCell('')}${totalCell('<v></v>')}${totalCell('<v>0</v>')}${totalCell('<v>900</v>')}<c><v>0</v></c></row>`;
  // A stored 0 is normally a real result. With fullCalcOnLoad, it may only be a placeholder until
  // Excel calculates, so the formula is shown instead. The 900 and the plain 0 stay as they are in
  // both cases.
  for (const [settings, row] of [
    ['', '=SUM(A1:A9) | =SUM(A1:A9) | 0 | 900 | 0'],
    ['<calcPr fullCalcOnLoad="1"/>', '=SUM(A1:A9) | =SUM(A1:A9) | =SUM(A1:A9) | 900 | 0'],
  ] as const) {
    const parts = {
      'xl/workbook.xml': `<workbook>${settings}</workbook>`,
      'xl/worksheets/sheet1.xml': totalsRow,
    };
    const read = await extract('xlsx', xlsx([], parts));
    assert.equal(read.ok && read.text, `## Sheet: \n${row}`);
  }
});

test('Excel rows are read with any XML prefix, but elements of other programs are ignored', async (t) => {
  const { extract } = createTestExtraction(t);
  const namespaces = [
    'http://schemas.openxmlformats.org/spreadsheetml/2006/main',
    'http://purl.oclc.org/ooxml/spreadsheetml/main',
  ];
  // The same workbook is read with both namespaces of the spreadsheet format, the transitional and
  // the strict one.
  for (const namespace of namespaces) {
    const wrapContent = (element: string, content: string) =>
      `<x:${element} xmlns:r="urn:r" xmlns:other="urn:o" xmlns:x="${namespace}" xmlns:y="${namespace}">${content}</x:${element}>`;
    // The prefixes x and y stand for the same namespace, so the cells of both are read. The cell
    // with the prefix other belongs to a different namespace, so its 1 must not appear. The
    // sheet's file has no number in its name and is found through the relationship rId1.
    const reportWorkbook = xlsx([], {
      'xl/workbook.xml': wrapContent('workbook', '<x:sheets><x:sheet name="付款" r:id="rId1"/></x:sheets>'),
      'xl/_rels/workbook.xml.rels': '<Relationship Id="rId1" Target="worksheets/report.xml"/>',
      'xl/sharedStrings.xml': wrapContent('sst', '<x:si><x:t>一期</x:t></x:si>'),
      'xl/worksheets/report.xml': wrapContent(
        'worksheet',
        '<x:row><x:c t="s"><x:v>0</x:v></x:c><other:c><other:v>1</other:v></other:c><y:c><y:v>100</y:v></y:c></x:row>',
      ),
    });
    const read = await extract('xlsx', reportWorkbook);
    assert.equal(read.ok && read.text, '## Sheet: 付款\n一期 | 100');
  }
});

test('Word and PowerPoint files are read with any XML prefix, without hidden text', async (t) => {
  const { extract } = createTestExtraction(t);
  const wordNamespace = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
  // The attribute prefix is separate because a default namespace applies to elements but not to
  // attributes. In the third document, the elements have no prefix, but val still needs "w:".
  const writeDocument = (namespaces: string, prefix: string, attributePrefix = prefix) => {
    const run = (text: string, format = '') =>
      `<${prefix}r><${prefix}rPr>${format}</${prefix}rPr><${prefix}t>${text}</${prefix}t></${prefix}r>`;
    // The first text looks like a prefixed attribute and must come out unchanged. Struck-out text
    // is kept between tildes, and hidden text is dropped.
    const runs = [
      run('本金 ns0:t="1" '),
      run('100', `<${prefix}strike/>`),
      run('底线', `<${prefix}vanish ${attributePrefix}val="1"/>`),
    ];
    return `<${prefix}document ${namespaces}><${prefix}body><${prefix}p>${runs.join('')}</${prefix}p></${prefix}body></${prefix}document>`;
  };
  for (const xml of [
    writeDocument(`xmlns:ns0="${wordNamespace}"`, 'ns0:'),
    // The usual prefix of one namespace stands for another.
    writeDocument(
      `xmlns:a='${wordNamespace}' xmlns:w="http://schemas.openxmlformats.org/drawingml/2006/main"`,
      'a:',
    ),
    writeDocument(`xmlns="${wordNamespace}" xmlns:w="${wordNamespace}"`, '', 'w:'),
  ]) {
    const read = await extract('docx', docx([], { 'word/document.xml': xml }));
    assert.equal(read.ok && read.text, '本金 ns0:t="1" ~~100~~', xml);
  }

  const slide =
    '<x:sld xmlns:x="http://schemas.openxmlformats.org/presentationml/2006/main" xmlns:y="http://schemas.openxmlformats.org/drawingml/2006/main">' +
    '<y:p><y:r><y:t>争议</y:t></y:r></y:p></x:sld>';
  const slides = await extract('pptx', pptx([[]], { 'ppt/slides/slide1.xml': slide }));
  assert.equal(slides.ok && slides.text, '## Slide 1\n争议');
});

test('Word fields, checkboxes, formulas, notes and text boxes are read, and slides keep their line breaks', async (t) => {
  const { extract } = createTestExtraction(t);
  const run = (content: string) => `<w:r><w:rPr><w:b/></w:rPr>${content}</w:r>`;
  const text = (text: string) => run(`<w:t>${text}</w:t>`);
  // Only the base text 张 should be read. The pronunciation above it would otherwise end up in the
  // middle of the name.
  const ruby = `<w:ruby><w:rubyPr/><w:rt>${text('zhāng')}</w:rt><w:rubyBase>${text('张')}</w:rubyBase></w:ruby>`;
  const mergeField = `<w:fldSimple w:instr=" MERGEFIELD 名 ">${text('三')}</w:fldSimple>`;
  const checkboxControl =
    '<w:sdt><w:sdtPr><w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml">' +
    `<w14:checked w14:val="1"/></w14:checkbox></w:sdtPr><w:sdtContent>${text('☒')}</w:sdtContent></w:sdt>`;
  // Word may split an instruction over several runs, so the pieces have to be joined before they
  // are interpreted: "eq \o\ac(□,", "√" and ")" together make a ticked box.
  const field = (instructions: string[], form = '', result = '') =>
    run(`<w:fldChar w:fldCharType="begin"><w:ffData>${form}</w:ffData></w:fldChar>`) +
    instructions.map((piece) => run(`<w:instrText>${piece}</w:instrText>`)).join('') +
    run('<w:fldChar w:fldCharType="separate"/>') +
    result +
    run('<w:fldChar w:fldCharType="end"/>');
  const checkboxField = (settings: string) =>
    field([' FORMCHECKBOX '], `<w:checkBox>${settings}</w:checkBox>`);
  // The result counts from 0, so 1 selects the second entry, A&B.
  const dropDownEntries =
    '<w:ddList><w:result w:val="1"/><w:listEntry w:val="男"/><w:listEntry w:val="A&amp;B"/></w:ddList>';
  const math = (content: string) => `<m:oMathPara><m:oMath>${content}</m:oMath></m:oMathPara>`;
  const formulaRun = (text: string) => `<m:r><m:rPr/><m:t>${text}</m:t></m:r>`;
  const textBoxContent = (text: string) =>
    `<w:txbxContent><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:txbxContent>`;
  const shape = (text: string) =>
    `<w:drawing><wp:inline><a:graphic><a:graphicData><wps:wsp><wps:txbx>${textBoxContent(text)}</wps:txbx></wps:wsp></a:graphicData></a:graphic></wp:inline></w:drawing>`;
  // Both forms show the same drawing, one for newer and one for older programs. Its text must be
  // read exactly once, whether or not the older form contains it too.
  const drawing = (newerForm: string, olderForm: string) =>
    `<mc:AlternateContent><mc:Choice>${newerForm}</mc:Choice><mc:Fallback>${olderForm}</mc:Fallback></mc:AlternateContent>`;
  const symbol = (font: string, code: string) => run(`<w:sym w:font="${font}" w:char="${code}"/>`);
  // Each case is the XML of one paragraph with its expected text. A stored field result takes
  // precedence over the instruction, a deleted field gives nothing, and a SET field shows nothing
  // even if it has a result. For checkboxes, w:checked overrides w:default, and either one without
  // a value means ticked. A formula that can't be written in one line becomes ［公式］, because a
  // fraction read as "ab" would be wrong.
  const cases: [xml: string, read: string][] = [
    [`${text('原告')}${run(ruby)}${mergeField}${checkboxControl}${text('男')}`, '原告张三☒男'],
    [
      `<w:dir w:val="ltr">${text('138')}<w:bdo w:val="ltr">${text('0013')}</w:bdo></w:dir>${text('8000')}`,
      '13800138000',
    ],
    [field(['eq \\o\\ac(□,', '√', ')']) + text('是'), '☑是'],
    [field(['EQ \\o(□,√) \\* MERGEFORMAT ']) + text('是'), '☑是'],
    [field(['eq \\o\\ac(○,12)']), '⑫'],
    [field(['EQ \\* jc2 \\o\\ad(\\s\\up 9(zhāng),张)']) + text('三'), '张三'],
    [field(['eq \\f(1,2)']), '［公式］'],
    [field(['eq \\o\\ac(□,√)'], '', text('☑')), '☑'],
    [`<w:del>${field(['eq \\o\\ac(□,√)'])}</w:del>${text('无')}`, '无'],
    [run('<w:sym w:char="2612" w:font="MS Gothic"/><w:sym w:char="F0FE" w:font="Wingdings"/>'), '☒☑'],
    [
      text('利息') + run('<w:footnoteReference w:id="2"/>') + text('。'),
      '利息［注：按年计算，见 2‑1\t☑含税□不含税≥1］。',
    ],
    [
      checkboxField('<w:default w:val="0"/><w:checked/>') +
        checkboxField('<w:default/><w:checked w:val="0"/>') +
        checkboxField('<w:default/>'),
      '☑☐☑',
    ],
    [field([' FORMDROPDOWN '], dropDownEntries), 'A&B'],
    [math(formulaRun('违约金=') + formulaRun('a×b')), '违约金=a×b'],
    [math(`<m:f><m:num>${formulaRun('a')}</m:num><m:den>${formulaRun('b')}</m:den></m:f>`), '［公式］'],
    [run('<w:object><o:OLEObject ProgID="Equation.3"/></w:object>'), '［公式］'],
    [field([' SET 甲方 "张三" '], '', text('张三')) + text('甲方'), '甲方'],
    [
      run(`<w:t>图</w:t><w:pict><v:oval><v:textbox>${textBoxContent('圆')}</v:textbox></v:oval></w:pict>`),
      '图\n\n圆',
    ],
    [run(shape('框')) + text('图'), '图\n\n框'],
    [run(drawing(shape('框'), '<w:pict/>')) + text('图'), '图\n\n框'],
    [run(drawing(shape('框'), `<w:pict>${textBoxContent('框')}</w:pict>`)) + text('图'), '图\n\n框'],
  ];
  const namespaces = ['a', 'm', 'o', 'wp', 'wps']
    .map((prefix) => `xmlns:${prefix}="urn:${prefix}"`)
    .concat('xmlns:v="urn:schemas-microsoft-com:vml"')
    .concat('xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"')
    .join(' ');
  const paragraphs = cases.map(([xml]) => `<w:p ${namespaces}>${xml}</w:p>`);
  // The text in moveFrom has been moved elsewhere, so 按月 must not appear. Symbol fonts may give a
  // character's code with or without the offset F000, so 0052 and F0A3 cover both forms.
  const noteContent =
    `<w:moveFrom w:id="1">${text('按月')}</w:moveFrom>${text('按年计算，见 2')}${run('<w:noBreakHyphen/>')}${text('1')}${run('<w:tab/>')}` +
    `${symbol('Wingdings 2', '0052')}${text('含税')}${symbol('Wingdings 2', 'F0A3')}${text('不含税')}${symbol('Symbol', 'F0B3')}${text('1')}`;
  // The id 2 matches the footnoteReference in the cases above, where the note's text is inserted
  // in brackets.
  const notes = `<w:footnotes xmlns:w="urn:w"><w:footnote w:id="2"><w:p>${noteContent}</w:p></w:footnote></w:footnotes>`;
  const read = await extract('docx', docx([{ xml: paragraphs.join('') }], { 'word/footnotes.xml': notes }));
  assert.ok(read.ok);
  // Paragraphs are separated by a blank line, and a text box follows its paragraph as a separate
  // piece. So a case with a text box gives two entries in the list. If one case yields too many or
  // too few pieces, all later entries shift.
  assert.deepEqual(
    read.text.split('\n\n'),
    cases.flatMap(([, text]) => text.split('\n\n')),
  );

  // Without the line break, the two amounts would run together as 100200.
  const lines = '<a:r><a:t>本金 100</a:t></a:r><a:br><a:rPr/></a:br><a:r><a:t>200 元利息</a:t></a:r>';
  const slide = `<p:sld><a:p><a:br/></a:p><a:p>${lines}</a:p></p:sld>`;
  const slides = await extract('pptx', pptx([[]], { 'ppt/slides/slide1.xml': slide }));
  assert.equal(slides.ok && slides.text, '## Slide 1\n本金 100\n200 元利息');
});

test('the text of a PDF page is followed by its filled form fields, except hidden fields and passwords', async (t) => {
  const { extract } = createTestExtraction(t);
  const options = `[[(1)${pdfText('北京')}][(2)${pdfText('上海')}]]`;
  // The label is the description in TU if there is one, otherwise the name in T. A choice field
  // stores the export value 2, but its visible text 上海 is expected. Empty fields and the button
  // with the value Off are left out.
  const fields = [
    `/FT/Tx/T${pdfText('原告')}/V${pdfText('张三\r李四')}`,
    '/FT/Tx/T(empty)/V()',
    '/FT/Tx/T(hidden)/V(secret)/F 2',
    '/FT/Tx/T(password)/V(secret)/Ff 8192',
    `/FT/Ch/T(Text1)/TU${pdfText('法院')}/V(2)/Opt${options}`,
    '/FT/Btn/T(agreed)/V/#CA#C7/AS/#CA#C7',
    '/FT/Btn/T(refused)/V/Off/AS/Off',
    '/FT/Tx/T(#E5#90#8D)/V(1)',
    `/FT/Tx/T(row1)/TU${pdfText('数量')}/V(1)`,
    `/FT/Tx/T(row2)/TU${pdfText('数量')}/V(1)`,
    // Text that was typed onto the page, not into a field. The PDF engine lists it before the fields.
    `/Subtype/FreeText/Contents${pdfText('王五\r男')}`,
    '/Subtype/FreeText/Contents(1)',
    '/Subtype/FreeText/Contents(1)',
    '/Subtype/FreeText/Contents(hidden)/F 2',
  ];
  // Equal lines aren't merged: two fields with the same label and value are two entries of the
  // form.
  const filled = '王五\n男\n1\n1\n原告：张三\n李四\n法院：上海\nagreed：是\n名：1\n数量：1\n数量：1';
  const read = await extract('pdf', pdf(['起诉状', '第二页'], fields));
  assert.equal(read.ok && read.text, `起诉状\n${filled}\n第二页\n${filled}`);

  // A PDF can store a long value outside its field. Here, the field's value is the same object as the text of the page.
  const pdfWithLongField = pdf(['事实与理由'], ['/FT/Tx/T(facts)/V 6 0 R/AP<</N 6 0 R>>'])
    .toString()
    .replace('<</Length', '<</Resources<</Font<</F1 3 0 R>>>>/BBox[0 0 595 842]/Length');
  // The replacement gives object 6 the font and the bounding box that a field's appearance needs.
  // The expected value is the text that the object draws, not its drawing instructions.
  const resultOfLongField = await extract('pdf', Buffer.from(pdfWithLongField));
  assert.equal(resultOfLongField.ok && resultOfLongField.text, '事实与理由\nfacts：事实与理由');
});

test('reading stops at the maximum size or number of pages, and the result says so', async (t) => {
  const { extract } = createTestExtraction(t);
  const row = ['一二三四五'];
  // A whole sheet takes 14 + 16 + 16 = 46 bytes. A budget of 46 is used up at the end of the first
  // sheet, which then doesn't count as processed. With 47, one byte is left, so the next heading
  // is still added. 138 is 3 × 46, so nothing remains unread.
  const sheets = ['甲', '乙', '丙'].map((name) => ({ name, rows: [row, row] }));
  // A heading takes 14 bytes with its line break, a row 16.
  const cases = [
    [{ byteBudget: 14 }, 0, 1],
    [{ byteBudget: 30 }, 0, 2],
    [{ byteBudget: 46 }, 0, 3],
    [{ byteBudget: 47 }, 1, 4],
    [{ byteBudget: 138 }, 3, 9],
    [{ maxPages: 2 }, 2, 6],
  ] as const;
  for (const [limits, pagesProcessed, lines] of cases) {
    const read = await extract('xlsx', xlsx(sheets), limits);
    assert.ok(read.ok);
    const { text, ...counts } = read;
    assert.deepEqual(
      [text.split('\n').length, counts],
      [lines, { ok: true, stoppedEarly: pagesProcessed < 3, pagesProcessed, pageCount: 3 }],
    );
  }
  const pages = pdf(['一', '二', '三']);
  // After the first page, the text has 3 bytes, fewer than 4, so the second page is still read,
  // and as a whole. The text may therefore exceed the budget.
  for (const limits of [{ maxPages: 2 }, { byteBudget: 4 }])
    assert.deepEqual(await extract('pdf', pages, limits), {
      ok: true,
      text: '一\n二',
      ...{ stoppedEarly: true, pagesProcessed: 2, pageCount: 3 },
    });
});

test('if a file has no readable text, the result says why, for example that it unpacks to too much', async (t) => {
  const { extract } = createTestExtraction(t);
  // The signature of the container format that older Office files use. Newer Office files are also
  // wrapped in it when they are encrypted.
  const oleHeader = Buffer.from('d0cf11e0a1b11ae1', 'hex');
  const document = docx(['正文']);
  const blankDocument = (size: number) => [{ name: 'word/document.xml', content: Buffer.alloc(size, 0x20) }];
  // A Word file in this container counts as encrypted only if the name EncryptionInfo occurs in
  // it, while an Excel file needs only the signature. The PDF signature must be at the very first
  // byte. An xlsx file with slides is a valid ZIP file, so its parts decide. In the last case, the
  // part unpacks to 10 bytes but claims 5.
  const cases: [string, Uint8Array, string][] = [
    ['doc', oleHeader, 'unsupported-type'],
    ['docx', oleHeader, 'magic-mismatch'],
    ['docx', Buffer.concat([oleHeader, Buffer.from('EncryptionInfo', 'utf16le')]), 'encrypted'],
    ['xlsx', oleHeader, 'encrypted'],
    ['pptx', new Uint8Array(), 'magic-mismatch'],
    ['pdf', Buffer.concat([Buffer.from('\n'), pdf(['一'])]), 'magic-mismatch'],
    ['xlsx', pptx([['一']]), 'magic-mismatch'],
    ['docx', docx([]), 'no-text'],
    ['pdf', pdf(['', '']), 'no-text'],
    ['pptx', pptx([]), 'no-text'],
    ['docx', document.subarray(0, document.length / 2), 'corrupt'],
    ['pdf', Buffer.from('%PDF-1.7 nothing'), 'corrupt'],
    ['docx', docx([], { 'word/document.xml': Buffer.alloc(129 << 20, 0x20) }), 'too-large'],
    ['xlsx', xlsx([], { 'xl/sharedStrings.xml': Buffer.alloc(129 << 20, 0x20) }), 'too-large'],
    ['docx', zip(blankDocument(10).map((part) => ({ ...part, claimedSize: 5 }))), 'corrupt'],
  ];
  for (const [extension, bytes, reason] of cases)
    assert.deepEqual(await extract(extension, bytes), { ok: false, reason });
  // Most of a long Word file is formatting: 40 MB of it don't make the file too large.
  const formatted = `<w:p><w:pPr>${'<w:keepNext/>'.repeat(50_000)}</w:pPr><w:r><w:t>正文</w:t></w:r></w:p>`;
  // The formatting has 13 × 50,000 × 60 = 39 million characters, for only 60 paragraphs of two
  // characters each.
  assert.ok((await extract('docx', docx([{ xml: formatted.repeat(60) }]))).ok);
});

test('a document that needs too much memory or time ends only its reader process, not the application', async (t) => {
  const corruptResult = { ok: false, reason: 'corrupt' };
  const withLittleMemory = createTestExtraction(t, { maxHeapMb: 100 });
  // Decoding two million character codes at once takes more memory than the process may use.
  const cell = `<sst><si><t>${'&#x4E2D;'.repeat(2_000_000)}</t></si></sst>`;
  const hugeWorkbook = xlsx([], { 'xl/sharedStrings.xml': cell });
  // The caller can't tell a reader process that ended from a damaged file: both give the reason
  // "corrupt".
  assert.deepEqual(await withLittleMemory.extract('xlsx', hugeWorkbook), corruptResult);
  // A long document with much formatting can be read with the same small limit.
  const formatting = `<w:rPr>${'<w:lang w:val="zh-CN" w:eastAsia="zh-CN"/>'.repeat(50)}</w:rPr>`;
  const formatted = `<w:p><w:pPr>${formatting}</w:pPr><w:r>${formatting}<w:t>正文</w:t></w:r></w:p>`.repeat(
    2000,
  );
  // This also shows that the extraction still works after its process has ended, because the next
  // document gets a new one.
  const nextResult = await withLittleMemory.extract('docx', docx([{ xml: formatted }]));
  assert.ok(nextResult.ok);
  // `maxHeapMb` doesn't limit the memory of buffers, but `maxTotalMb` does.
  const withSmallBuffers = createTestExtraction(t, { maxTotalMb: 400 });
  // The page refers to the same stream 32 times, so a small file unpacks to 32 × 32 MB = 1 GB, far
  // above the limit of 400 MB. Latin-1 keeps each compressed byte as one character, whereas UTF-8
  // would change the data. The replacement is a function so that a "$" in the data isn't taken as
  // a pattern.
  const deflatedBlanks = deflateSync(Buffer.alloc(32 * 1024 * 1024, ' ')).toString('latin1');
  const expandingPdf = pdf(['一'])
    .toString('latin1')
    .replace('/Contents 6 0 R', `/Contents[${'6 0 R '.repeat(32)}]`)
    .replace(
      /<<\/Length.*endstream/s,
      () => `<</Filter/FlateDecode/Length ${deflatedBlanks.length}>>stream\n${deflatedBlanks}\nendstream`,
    );
  assert.deepEqual(await withSmallBuffers.extract('pdf', Buffer.from(expandingPdf, 'latin1')), corruptResult);
  assert.ok((await withSmallBuffers.extract('pdf', pdf(['一']))).ok);

  const withLittleTime = createTestExtraction(t, { timeLimitMs: 500 });
  const drawingSteps = 'q Q '.repeat(20_000_000);
  // Saving and restoring the graphics state 20 million times draws nothing, but keeps the process
  // busy for longer than 500 ms. It is then killed from outside.
  const endlessPdf = pdf(['一']).toString('latin1').replace('BT', `${drawingSteps}BT`);
  assert.deepEqual(await withLittleTime.extract('pdf', Buffer.from(endlessPdf, 'latin1')), corruptResult);
  // If the reader process ends while it reads the form fields, the text of the page is still returned.
  const runTask = async (task: string) =>
    task === 'pdf' ? { ok: true, texts: ['正文'], pageCount: 1, canBeDrawn: true } : null;
  // The fake runner ignores this input and answers null to every task except "pdf", as if the
  // process had ended. The only page and the 6 bytes of text are within the limits, so
  // stoppedEarly can only come from the form fields that weren't read.
  const input = { bytes: pdf([]), extension: 'pdf', byteBudget: 1000, maxPages: 1 };
  assert.partialDeepStrictEqual(await extractPdfText(runTask as RunReaderTask, input), {
    text: '正文',
    stoppedEarly: true,
  });
});
