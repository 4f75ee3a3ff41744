/*
 * Checks which numbers the list paragraphs of a Word file get in the extracted text, using small
 * pieces of XML built here. The helpers write definitions, lists, styles, paragraphs and table
 * rows as strings, and `NUMBERING` and `STYLES` gather the shared ones into the two parts that the
 * paragraphs refer to. The first test joins its samples into one document and extracts it, so a
 * sample's number depends on the samples before it. The other two tests call `insertNumbers` and
 * `writeListNumber` directly, for markup without end tags and for single numbers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { docx } from '../../../../common/testDocuments.ts';
import { createTestExtraction } from '../testExtraction.ts';
import { writeListNumber } from './docxNumbering/numberFormats.ts';
import { insertNumbers } from './docxNumbering.ts';

const WORD = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';

/** Builds a list definition. Each level has a format, a label, and maybe further elements. */
const createDefinition = (
  id: number,
  levels: readonly (readonly [format: string, text: string, more?: string])[],
) => {
  // The position in the array becomes the level, counted from 0, while labels count from 1: `%1`
  // stands for level 0, `%2` for level 1.
  const levelElements = levels.map(
    ([format, text, more = ''], depth) =>
      `<w:lvl w:ilvl="${depth}"><w:start w:val="1"/><w:numFmt w:val="${format}"/>${more}<w:lvlText w:val="${text}"/></w:lvl>`,
  );
  return `<w:abstractNum w:abstractNumId="${id}">${levelElements.join('')}</w:abstractNum>`;
};
/**
 * Paragraphs refer to a list, never directly to a definition. Several lists can share one
 * definition, which is what lets them continue each other's count.
 */
const createList = (id: number, definition: number, overrides = '') =>
  `<w:num w:numId="${id}"><w:abstractNumId w:val="${definition}"/>${overrides}</w:num>`;
/**
 * A start can be a string because a number literal with twenty nines would be rounded and written
 * as 1 followed by twenty zeros.
 */
const startAt = (depth: number, start: number | string) =>
  `<w:lvlOverride w:ilvl="${depth}"><w:startOverride w:val="${start}"/></w:lvlOverride>`;

const style = (id: string, basedOn: string, properties = '') =>
  `<w:style w:type="paragraph" w:styleId="${id}"><w:basedOn w:val="${basedOn}"/><w:pPr>${properties}</w:pPr></w:style>`;
const styled = (id: string, more = '') => `<w:pStyle w:val="${id}"/>${more}`;
/**
 * Without a depth, no level is written, and the sample `numbered(2)` expects the outermost level.
 * The list id 0 belongs to no list: it switches off numbering that a style would bring.
 */
const numbered = (id: number, depth?: number) =>
  `<w:numPr>${depth === undefined ? '' : `<w:ilvl w:val="${depth}"/>`}<w:numId w:val="${id}"/></w:numPr>`;

const paragraph = (text: string, properties: string) =>
  `<w:p><w:pPr>${properties}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
/**
 * An empty `w:vMerge` among the cell properties makes the cell a covered one, which continues the
 * cell above it.
 */
const row = (properties: string, cellProperties: string, content: string) =>
  `<w:tr><w:trPr>${properties}</w:trPr><w:tc><w:tcPr>${cellProperties}</w:tcPr>${content}</w:tc></w:tr>`;
/**
 * Where it stands decides what is deleted: in a paragraph's `w:rPr` it is the paragraph's end
 * mark, so the text joins the next paragraph; in `w:trPr` it is the whole row.
 */
const DELETED = '<w:del w:id="1" w:author="A"/>';

/**
 * In definition 1, `w:lvlRestart` with 0 keeps the clauses counting across chapters, so 第三条
 * follows 第二章. `w:isLgl` turns outer numbers into digits, which gives 2.1 rather than 二.1.
 * `w:suff` with `nothing` leaves no space between the label and the text.
 */
const NUMBERING = `<w:numbering ${WORD}>${[
  createDefinition(1, [
    ['chineseCountingThousand', '第%1章', '<w:pStyle w:val="Chapter"/>'],
    [
      'chineseCountingThousand',
      '第%2条',
      '<w:lvlRestart w:val="0"/><w:pStyle w:val="Clause"/><w:suff w:val="nothing"/>',
    ],
    ['decimal', '%2.%3', '<w:isLgl/>'],
    ['chineseCounting', '（%4）'],
  ]),
  createDefinition(2, [
    ['decimal', '%1.'],
    ['lowerLetter', '%1.%2)'],
    ['decimal', '%1.%2.%3'],
  ]),
  createDefinition(3, [['bullet', '\uf0b7']]),
  createDefinition(4, [['hebrew1', '%1.']]),
  createDefinition(5, [
    ['decimal', '%1.'],
    ['decimal', '%1.%2'],
  ]),
  // Definition 6 belongs to the list style "Firm", which is missing in the styles. Definition 7 only refers to this
  // style, and has single quotes, which some programs write.
  createDefinition(6, [
    ['japaneseCounting', '第%1款　', '<w:suff w:val="nothing"/>'],
    ['decimal', '(%2)'],
  ]).replace('<w:lvl ', '<w:styleLink w:val="Firm"/><w:lvl '),
  "<w:abstractNum w:abstractNumId='7'><w:numStyleLink w:val='Firm'/></w:abstractNum>",
  ...[8, 9].map((id) =>
    createDefinition(id, [['decimal', '%1)']]).replace('<w:lvl ', '<w:nsid w:val="5A1F"/><w:lvl '),
  ),
  createList(1, 1),
  createList(2, 2),
  createList(3, 2),
  createList(4, 2, startAt(0, 1)),
  createList(5, 2, startAt(0, 8)),
  createList(6, 3),
  createList(7, 4),
  createList(8, 2, startAt(0, '99999999999999999999')),
  createList(9, 5, startAt(0, 8)),
  createList(10, 5, startAt(0, 9)),
  createList(11, 6),
  createList(12, 7),
  createList(13, 8),
  createList(14, 9),
  createList(15, 9, startAt(0, 1)),
].join('')}</w:numbering>`;

/**
 * `Clause` states only its level and has to take list 1 from `Chapter`; `Special` inherits both.
 * `One` and `Other` are based on each other, so following parents must come to an end without
 * finding a list.
 */
const STYLES = `<w:styles ${WORD}>${[
  style('Chapter', 'Normal', numbered(1)),
  style('Clause', 'Chapter', '<w:numPr><w:ilvl w:val="1"/></w:numPr>'),
  style('Plain', 'Clause', numbered(0)),
  style('Special', 'Clause'),
  style('One', 'Other'),
  style('Other', 'One'),
].join('')}</w:styles>`;

test('paragraphs get the numbers that Word shows, but no number if the right one isn’t certain', async (t) => {
  const { extract } = createTestExtraction(t);
  // The outer paragraph has no number. The inner one is in list 2 but must neither show a number
  // nor use one up: the samples around it get 10 and 11.
  const textBox = `<w:p><w:r><w:pict><w:txbxContent>${paragraph('框', numbered(2, 0))}</w:txbxContent></w:pict></w:r></w:p>`;
  // The order matters, as counts carry over. List 5 starts at 8, so the next paragraph of list 2,
  // which shares its definition, gets 9. An inserted or moved sample can change the numbers
  // expected after it. An empty text means that the sample adds no line.
  const document: [xml: string, text: string][] = [
    // Numbers can come from the paragraph's style. The clauses (条) are numbered through all chapters (章).
    [paragraph('总则', styled('Chapter')), '第一章 总则'],
    [paragraph('目的', styled('Clause')), '第一条目的'],
    [paragraph('定义', styled('Special')), '第二条定义'],
    [paragraph('甲方', numbered(1, 2)), '2.1 甲方'],
    [paragraph('乙方', numbered(1, 2)), '2.2 乙方'],
    [paragraph('住所', numbered(1, 3)), '（一） 住所'],
    [paragraph('说明', styled('Plain')), '说明'],
    [paragraph('无', styled('Clause', numbered(0, 0))), '无'],
    [paragraph('价款', styled('Chapter')), '第二章 价款'],
    [paragraph('支付', styled('Clause')), '第三条支付'],
    [paragraph('期限', numbered(1, 2)), '3.1 期限'],
    // Lists with the same definition continue each other's count. A list can have a new start number, which applies
    // only to its first paragraph.
    [paragraph('一', numbered(2, 0)), '1. 一'],
    [paragraph('二', numbered(3, 0)), '2. 二'],
    [paragraph('甲', numbered(3, 1)), '2.a) 甲'],
    [paragraph('一', numbered(4, 0)), '1. 一'],
    [paragraph('二', numbered(4, 0)), '2. 二'],
    [paragraph('甲', numbered(4, 1)), '2.a) 甲'],
    [paragraph('八', numbered(5, 0)), '8. 八'],
    [paragraph('九', numbered(2)), '9. 九'],
    // Deleted paragraphs and text boxes aren't counted. Formatting from before a tracked change is ignored.
    [paragraph('', numbered(2, 0) + `<w:rPr>${DELETED}</w:rPr>`), ''],
    [
      paragraph('付款', numbered(2, 0) + `<w:rPr>${DELETED}</w:rPr>`) + paragraph('与交货', numbered(2, 0)),
      '10. 付款与交货',
    ],
    [`<w:tbl>${row(DELETED, '', paragraph('旧', numbered(2, 0)))}</w:tbl>`, ''],
    [textBox, '框'],
    [
      paragraph('验收', `${numbered(2, 0)}<w:pPrChange><w:pPr>${numbered(1, 0)}</w:pPr></w:pPrChange>`),
      '11. 验收',
    ],
    [paragraph('原', `<w:pPrChange><w:pPr>${numbered(2, 0)}</w:pPr></w:pPrChange>`), '原'],
    // If the outer number was typed by hand, the list begins on its second level.
    [paragraph('通知', numbered(9, 1)), '8.1 通知'],
    [paragraph('送达', numbered(9, 1)), '8.2 送达'],
    [paragraph('另起', numbered(10, 1)), '另起'],
    [paragraph('外层', numbered(9, 0)), '外层'],
    // List 12 gets its levels from a list style. It isn't certain whether list 11, which defines this style, continues
    // its count.
    [paragraph('保密', numbered(12, 0)), '第一款 保密'],
    [paragraph('例外', numbered(12, 1)), '(1) 例外'],
    [`<w:tbl>${row('', '<w:vMerge/>', paragraph('并', numbered(12, 0)))}</w:tbl>`, '并'],
    [paragraph('其后', numbered(12, 1)), '其后'],
    [paragraph('自身', numbered(11, 0)), '自身'],
    // Merged documents can contain copies of a definition. It isn't certain whether their lists continue each other's
    // count.
    [paragraph('原件', numbered(14, 0)), '1) 原件'],
    [paragraph('副本', numbered(13, 0)), '副本'],
    [paragraph('重新', numbered(15, 0)), '1) 重新'],
    // Numbers aren't certain after a skipped level, from a covered table cell on, or if the start number or format is
    // unknown.
    [paragraph('越级', numbered(2, 2)), '越级'],
    [paragraph('不明', numbered(2, 1)), '不明'],
    [paragraph('违约', numbered(2, 0)), '12. 违约'],
    [paragraph('利息', numbered(2, 1)), '12.a) 利息'],
    [`<w:tbl>${row('', '<w:vMerge/>', paragraph('并', numbered(2, 0)))}</w:tbl>`, '并'],
    [paragraph('其后', numbered(2, 0)), '其后'],
    [paragraph('重起', numbered(8, 0)), '重起'],
    [paragraph('其他', numbered(7, 0)), '其他'],
    [paragraph('循环', styled('One')), '循环'],
    [paragraph('要点', numbered(6, 0)), '• 要点'],
  ];
  const read = await extract(
    'docx',
    docx([{ xml: document.map(([xml]) => xml).join('') }], {
      'word/numbering.xml': NUMBERING,
      'word/styles.xml': STYLES,
    }),
  );
  assert.ok(read.ok);
  // Runs of line breaks count as one separator, so blank lines between paragraphs don't matter. A
  // deleted sample that left any text behind would add a line and fail the comparison.
  assert.deepEqual(
    read.text.split(/\n+/),
    document.map(([, text]) => text).filter((text) => text !== ''),
  );
});

// No time is measured. If every opening tag searched the rest of the document for its end, 200,000
// repeats would need about 20 billion steps, and the test would visibly hang.
test('numbering a document without end tags takes only linear time', () => {
  // The first piece lacks even the closing bracket of its tag. The others leave a paragraph's
  // formatting, a deleted row and a covered cell open, so a search for any of these ends finds
  // nothing.
  const endless = [
    '<w:p ',
    '<w:pPr>',
    '<w:tr><w:trPr><w:del/></w:trPr>',
    '<w:tc><w:tcPr><w:vMerge/></w:tcPr>',
  ];
  for (const xml of endless) {
    const document = xml.repeat(200_000);
    // No piece contains a complete paragraph, so there is nothing to number, although lists and
    // styles are given. The document must come back unchanged.
    assert.equal(insertNumbers({ document, numbering: NUMBERING, styles: STYLES }), document);
  }
});

test('numbers are written in the format of their list', () => {
  // Undefined means that the number can't be written in this format, so none is shown. Letters
  // repeat after Z: 28 is 26 + 2, so B is written twice, not AB. Circled numbers behave
  // differently: past 20 they fall back to plain digits.
  const expectedTexts: [format: string, numbers: Record<number, string | undefined>][] = [
    ['decimalZero', { 0: '00', 9: '09', 10: '10' }],
    ['decimalFullWidth', { 12: '１２' }],
    ['decimalEnclosedCircleChinese', { 1: '①', 20: '⑳', 21: '21' }],
    ['upperLetter', { 0: undefined, 1: 'A', 26: 'Z', 28: 'BB', 53: undefined }],
    ['lowerRoman', { 4: 'iv', 39: 'xxxix', 40: undefined }],
    [
      'chineseCountingThousand',
      { 10: '十', 12: '十二', 20: '二十', 101: '一百零一', 110: '一百一十', 1001: '一千零一' },
    ],
    ['japaneseCounting', { 99: '九十九', 100: undefined }],
    ['chineseLegalSimplified', { 10: '壹拾', 205: '贰佰零伍' }],
    ['ideographDigital', { 10: '一〇' }],
    ['ideographTraditional', { 3: '丙', 10: '癸', 11: undefined }],
  ];
  // Object keys are strings, so they are converted back to numbers. The message names the format
  // and number, since one loop covers all cases.
  for (const [format, numbers] of expectedTexts)
    for (const [number, text] of Object.entries(numbers))
      assert.equal(writeListNumber(Number(number), format), text, `${format} ${number}`);
});
