/*
 * Builds small workbooks in memory, reads them with `extractXlsxText` and compares the lines that
 * come out. Details of a format, such as styles, shared strings, hidden columns or drawings, are
 * written as raw XML parts passed to `xlsx`; plain tables are passed as arrays of values. The
 * first line of a sheet's text is its heading, so most tests skip it before they compare rows. Two
 * tests also pass the result on to the masking of sensitive data and to `readRow`, because the
 * text has to work for both.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Parts, xlsx } from '../../../../common/testDocuments.ts';
import { assertLinear } from '../../../../common/testSpeed.ts';
import { redactSensitiveContent } from '../../modelCalls/contentRedaction.ts';
import { readRow, writeRow } from '../tableRows.ts';
import { extractXlsxText } from './xlsxText.ts';

/**
 * Asserts success, so that callers can use `text` and `preface` directly. A test that expects a
 * failure has to call `extractXlsxText` itself.
 */
async function read(file: Uint8Array) {
  const extraction = await extractXlsxText({ bytes: file, byteBudget: 1_000_000, maxPages: 100 });
  assert.ok(extraction.ok);
  return extraction;
}

/**
 * The format goes into an attribute in double quotes, which a plain quote would end early.
 * Ampersands aren't escaped, so a format passed here must not contain one.
 */
const escapeQuotes = (format: string) => format.replaceAll('"', '&quot;').replaceAll('>', '&gt;');

/** Returns the texts of cells with these number formats. A format can also be the id of a built-in one. */
async function readFormatted(
  cells: readonly (readonly [format: string | number, value: number | string])[],
  workbook = '<workbook/>',
): Promise<string[]> {
  const formats = cells.map(([format], index) =>
    typeof format === 'string'
      ? `<numFmt numFmtId="${200 + index}" formatCode="${escapeQuotes(format)}"/>`
      : '',
  );
  // One index ties everything together: cell 3 has the style `s="3"`, which is the fourth `xf`,
  // which names format 203 unless the case gives a built-in id.
  const styles = cells.map(
    ([format], index) => `<xf numFmtId="${typeof format === 'number' ? format : 200 + index}"/>`,
  );
  const rows = cells.map(([, value], style) => {
    // A string of digits counts as a number too. This way 451159.13999999999 gets into the file
    // with all its digits, whereas JavaScript would write the number as 451159.14.
    const isText = Number.isNaN(Number(value));
    const content = isText ? `t="inlineStr"><is><t>${value}</t></is>` : `><v>${value}</v>`;
    // The second cell keeps the row from being empty. Without it, a value that is shown as
    // nothing, such as 0 in the format `0;-0;;@`, would lose its line, and all later results would
    // move up by one.
    return `<row><c s="${style}" ${content}</c><c t="inlineStr"><is><t>。</t></is></c></row>`;
  });
  // The `xf` in `cellStyleXfs` is a trap: cells refer to `cellXfs` only, so a reader that counted
  // both lists would give each cell the format of its neighbour.
  const parts: Parts = {
    'xl/workbook.xml': workbook,
    'xl/styles.xml': `<styleSheet><numFmts>${formats.join('')}</numFmts><cellStyleXfs><xf numFmtId="9"/></cellStyleXfs><cellXfs>${styles.join('')}</cellXfs></styleSheet>`,
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>${rows.join('')}</sheetData></worksheet>`,
  };
  const { text } = await read(xlsx([], parts));
  return text
    .split('\n')
    .slice(1)
    .map((line) => line.replace(/ \| 。$/, ''));
}

test('numbers, dates and texts are read as Excel shows them', async () => {
  // The four sections are for positive numbers, negative numbers, zero and text. An underscore
  // leaves a gap and an asterisk fills the cell with the next character; neither may leave spaces
  // in the result.
  const accounting = '_ ¥* #,##0.00_ ;_ ¥* \\-#,##0.00_ ;_ ¥* "-"??_ ;_ @_ ';
  // Some results need arithmetic. In `0!.0,` the comma divides 1776000 by 1000, and the literal
  // point goes before the last digit of 1776: 177.6. In `[h]:mm`, 70.3125 days are 1687.5 hours,
  // so 1687:30.
  const cases: [format: string | number, value: number | string, shown: string][] = [
    ['General', '451159.13999999999', '451159.14'],
    ['#,##0.00', '451159.13999999999', '451,159.14'],
    ['0.00"万元"', 177.6, '177.60万元'],
    ['0!.0,"万元"', 1776000, '177.6万元'],
    ['[$US$-409]#,##0.00', 58000, 'US$58,000.00'],
    ['#,##0 [$€-407]', 12500, '12,500 €'],
    ['[$-407]#,##0.00', 12500, '12,500.00'],
    [10, 0.15, '15.00%'],
    [accounting, -1234.5, '¥-1,234.50'],
    [accounting, 0, '¥-'],
    [accounting, '张三', '张三'],
    ['@"公司"', '盛达', '盛达公司'],
    ['G/通用格式"元";[红色]G/通用格式"元"', -5, '-5元'],
    ['[Blue]0"笔";[Color10]-0"笔"', 3, '3笔'],
    ['0;-0;;@', 0, ''],
    // The amount is negative, but Excel shows this only by the colour.
    ['0.00;[Red]0.00', -5, '-5.00'],
    ['0.00;[Red]\\(0.00\\)', -5, '(5.00)'],
    ['yyyy-mm-dd', 45351, '2024-02-29'],
    ['[$-804]yyyy"年"m"月"d"日";@', 45351, '2024年2月29日'],
    ['[$-F800]dddd\\,\\ mmmm\\ dd\\,\\ yyyy', 45351, '2024年2月29日'],
    ['[$-409]d\\-mmm\\-yy', 45351, '29-Feb-24'],
    ['aaaa', 45351, '星期四'],
    ['上午/下午h"时"mm"分"', 0.75, '下午6时00分'],
    ['[h]:mm', 70.3125, '1687:30'],
    [14, 45351, '2024-02-29'],
    [22, 45293.6458333333, '2024-01-02 15:30'],
    [31, 45351, '2024年2月29日'],
    [57, 45351, '2024年2月'],
    [20, 0.375, '9:00'],
    // Formats that Excel wouldn't accept
    ['[', 45351, '45351'],
    ['0'.repeat(300), 1.5, '1.5'],
  ];
  const shown = await readFormatted(cases.map(([format, value]) => [format, value]));
  assert.deepEqual(
    shown,
    cases.map(([, , text]) => text),
  );

  // Day numbers that count from 1904 lie 1462 days later: 45293 is 2024-01-02 in the cases above,
  // but 2028-01-03 here. Durations and plain numbers must not move.
  const withDatesFrom1904 = await readFormatted(
    [
      [14, 45293],
      ['[h]:mm', 1.5],
      ['0', 45293],
    ],
    '<workbook><workbookPr date1904="1"/></workbook>',
  );
  assert.deepEqual(withDatesFrom1904, ['2028-01-03', '36:00', '45293']);
});

test('long numbers are read in full: account numbers stay whole, and amounts keep their cents', async () => {
  // Has 16 digits but is below 2^53, so a JavaScript number holds it exactly. The set below has a
  // single element only if all four formats, even the scientific one, give the same digits.
  const account = 6222021234567894;
  const accounts = await readFormatted(['General', '@', '0', '0.00E+00'].map((format) => [format, account]));
  assert.deepEqual(new Set(accounts), new Set([String(account)]));
  const amounts = await readFormatted([
    ['General', '451159.13999999999'],
    ['General', 1234567890.12],
    ['General"元"', -123456789.12],
    ['#,##0.00', 13812345678.9],
  ]);
  assert.deepEqual(amounts, ['451159.14', '1234567890.12', '-123456789.12元', '13,812,345,678.90']);
  // Long amounts must not be mistaken for phone or account numbers, while a phone number must
  // still be masked when its format puts spaces between the digits.
  assert.equal(redactSensitiveContent(amounts.join('\n')).applied, false);
  const [phone = ''] = await readFormatted([['000 0000 0000', 13800138000]]);
  assert.equal(redactSensitiveContent(phone).text, '[已脱敏:手机号]');
});

test('each value stays in its column', async () => {
  // Only columns 0 and 21 have a value, so 20 empty cells lie between them. They are written as
  // one short note, which `readRow` has to turn back into 20 empty strings.
  const distant = Array.from({ length: 22 }, (_, index) => (index === 0 || index === 21 ? index : null));
  const rows = [
    ['日期', '支出', '收入', '余额'],
    ['1月', null, 500, 900, null],
    [null, 100],
    ['一 \n\n 二', ' ', '甲 | | 乙'],
    distant,
  ];
  const { text } = await read(xlsx([{ name: '流水', rows }]));
  const lines = text.split('\n').slice(1);
  assert.deepEqual(lines, [
    '日期 | 支出 | 收入 | 余额',
    '1月 |  | 500 | 900',
    ' | 100',
    '一 二 |  | 甲 ｜ ｜ 乙',
    '0 | （20格空） | 21',
  ]);
  assert.deepEqual(
    readRow(lines.at(-1) ?? ''),
    distant.map((value) => String(value ?? '')),
  );
  // A long run of spaces inside a value is where a backtracking pattern would take quadratic time.
  await assertLinear((size) => writeRow([{ column: 0, value: `一${' '.repeat(size)}二` }]), 100_000);
});

test('a notice names the hidden sheets and columns that contain something, and hidden rows are marked', async () => {
  const row = (number: number, values: readonly string[], attributes = '') => {
    // The cells don't name their column, so the reader has to count from the previous cell.
    const cells = values.map((value) => `<c t="inlineStr"><is><t>${value}</t></is></c>`);
    return `<row r="${number}" ${attributes}>${cells.join('')}</row>`;
  };
  // Columns are hidden in three ways: by `hidden="1"`, by `width="0"` and by `hidden="true"`. The
  // last range goes up to column 16384, but only D contains something. Rows 3, 4 and 9 count as
  // hidden, row 4 because of its height; row 5 is empty and doesn't count.
  const sheet = [
    '<cols><col min="2" max="2" hidden="1"/><col min="3" max="3" width="0"/><col min="4" max="16384" hidden="true"/></cols>',
    // The last text is too long to be quoted.
    row(1, ['项目', '内部意见', '底价', '长'.repeat(40)]),
    row(3, ['一期', '同意', '80'], 'hidden="1"'),
    row(4, ['二期'], 'ht="0"'),
    row(5, [], 'hidden="1"'),
    row(6, ['三期'], 'hidden="0" ht="15"'),
    row(9, ['四期'], 'hidden="1"'),
  ];
  // The rows of the first sheet come from the XML below. The last sheet is hidden but empty, so
  // the notice must not name it.
  const sheets = [
    { name: '费用', rows: [] },
    { name: '谈判底线', hidden: true, rows: [['最低', 150]] },
    { name: '空', hidden: true, rows: [] },
  ];
  const file = xlsx(sheets, { 'xl/worksheets/sheet1.xml': `<worksheet>${sheet.join('')}</worksheet>` });
  const { preface, text } = await read(file);
  assert.equal(
    preface,
    '（原文件有隐藏的内容，在 Excel 里看不到，但下文里有：工作表“费用”的 B 列“内部意见”、C 列“底价”、D 列、3 行（行首标有“[隐藏行]”）；工作表“谈判底线”。）\n',
  );
  // The row of the hidden sheet has no mark, because the notice already names the whole sheet.
  assert.match(
    text,
    /\n\[隐藏行\] 一期 \| 同意 \| 80\n\[隐藏行\] 二期\n三期\n\[隐藏行\] 四期\n.*\n最低 \| 150$/,
  );
  assert.equal((await read(xlsx([{ name: '付款', rows: [['一期']] }]))).preface, undefined);
});

test('struck-through text is marked, and letters that a symbol font shows as boxes are read as boxes', async () => {
  const font = (content: string) => `<font><sz val="11"/>${content}</font>`;
  // The position in this list is both the font id and the style id: 1 is struck through, 2 is a
  // symbol font, and 3 turns striking off explicitly.
  const fonts = [font(''), font('<strike/>'), font('<name val="Wingdings 2"/>'), font('<strike val="0"/>')];
  const styles = fonts.map((_, id) => `<xf numFmtId="0" fontId="${id}"/>`);
  const part = (text: string, properties = '') => `<r>${properties}<t>${text}</t></r>`;
  const struck = '<rPr><strike/></rPr>';
  // Cells refer to these by index. The two struck parts next to each other must share one pair of
  // marks, or the number 1,200 would be torn apart. A part without properties, such as 旧, takes
  // the font of its cell.
  const texts = [
    '<t>撤回</t>',
    part('单价 ') + part('1,2', struck) + part('00', struck) + part(' 1,000', '<rPr><b/></rPr>'),
    part('旧') + part('新', '<rPr><b/></rPr>'),
    part('R', '<rPr><rFont val="Wingdings 2"/></rPr>') + part(' Room', '<rPr><rFont val="Arial"/></rPr>'),
    '<t>R£</t>',
  ];
  const cell = (text: number, style: number) => `<c t="s" s="${style}"><v>${text}</v></c>`;
  const cells = [
    cell(0, 1),
    cell(0, 3),
    '<c s="1"><v>50</v></c>',
    cell(1, 0),
    cell(2, 1),
    cell(3, 2),
    cell(4, 2),
  ];
  const { text } = await read(
    xlsx([], {
      'xl/workbook.xml': '<workbook/>',
      'xl/styles.xml': `<styleSheet><fonts>${fonts.join('')}</fonts><cellXfs>${styles.join('')}</cellXfs></styleSheet>`,
      'xl/sharedStrings.xml': `<sst>${texts.map((content) => `<si>${content}</si>`).join('')}</sst>`,
      'xl/worksheets/sheet1.xml': `<worksheet><sheetData><row>${cells.join('')}</row></sheetData></worksheet>`,
    }),
  );
  assert.equal(
    text.split('\n')[1],
    '~~撤回~~ | 撤回 | ~~50~~ | 单价 ~~1,200~~ 1,000 | ~~旧~~新 | ☑ Room | ☑□',
  );
});

test('text boxes and notes on large pictures follow the rows, but hidden drawings and logos are left out', async () => {
  const drawing = (content: string, name = '<xdr:cNvPr id="1" name="1"/>') =>
    `<xdr:twoCellAnchor><xdr:from><xdr:row>1</xdr:row></xdr:from>${name}${content}</xdr:twoCellAnchor>`;
  // The first `a:ext` is an extension without a size, so the reader must not stop there. One
  // centimetre is 360,000 units: 14 cm are 5,040,000.
  const picture = (widthCm: number, heightCm: number) =>
    `<xdr:pic><a:ext uri="{28A0}"/><a:ext cx="${widthCm * 360_000}" cy="${heightCm * 360_000}"/></xdr:pic>`;
  const textBox = '<xdr:sp><a:p><a:r><a:t>价格含税</a:t></a:r></a:p></xdr:sp>';
  const hidden = '<xdr:cNvPr id="1" name="1" hidden="1"/>';
  const note = '［图片，内容未读取］';
  // Doesn't use `read`, because one of the calls below has to fail.
  const readDrawings = (rows: readonly string[][], drawings: string) =>
    extractXlsxText({
      bytes: xlsx([{ name: '报价', rows }], {
        'xl/worksheets/_rels/sheet1.xml.rels':
          '<Relationships><Relationship Id="rId1" Type="urn:relationships/drawing" Target="../drawings/drawing1.xml"/></Relationships>',
        'xl/drawings/drawing1.xml': `<xdr:wsDr>${drawings}</xdr:wsDr>`,
      }),
      byteBudget: 1_000_000,
      maxPages: 100,
    });
  const cases: [drawings: string, lines: string][] = [
    [drawing(picture(14, 5)), `\n${note}`],
    [drawing(picture(3, 2)), ''],
    [drawing(textBox) + drawing(picture(14, 5)), `\n价格含税\n${note}`],
    [drawing(textBox, hidden) + drawing(picture(14, 5), hidden), ''],
    // Python's libraries write the size in front of the picture, and use other prefixes.
    [
      '<oneCellAnchor xmlns="http://schemas.openxmlformats.org/drawingml/2006/spreadsheetDrawing"><from><row>1</row></from><ext cx="5000000" cy="2000000"/><pic></pic></oneCellAnchor>',
      `\n${note}`,
    ],
  ];
  for (const [drawings, lines] of cases) {
    const extraction = await readDrawings([['见图']], drawings);
    assert.equal(extraction.ok && extraction.text, `## Sheet: 报价\n见图${lines}`, drawings);
  }
  // Without rows, the text would consist of the heading and a note on a picture, which counts as
  // no text.
  assert.deepEqual(await readDrawings([], drawing(picture(14, 5))), { ok: false, reason: 'no-text' });

  // WPS puts pictures into cells.
  const cell = '<c t="str"><f>_xlfn.DISPIMG("ID_1",1)</f><v>=DISPIMG("ID_1",1)</v></c>';
  // The 1 beside the picture is needed: if the note were the only content of the line, the file
  // would count as containing only pictures, and `read` would fail.
  const { text } = await read(
    xlsx([{ name: '截图', rows: [] }], {
      'xl/worksheets/sheet1.xml': `<worksheet><row><c><v>1</v></c>${cell}</row></worksheet>`,
    }),
  );
  assert.equal(text, `## Sheet: 截图\n1 | ${note}`);
});
