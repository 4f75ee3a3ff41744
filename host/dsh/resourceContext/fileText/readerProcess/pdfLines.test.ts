import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pdf, pdfText } from '../../../../common/testDocuments.ts';
import { createTestExtraction } from '../testExtraction.ts';

const SECOND_FONT =
  '/F2<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UTF16-H/DescendantFonts[4 0 R]>>';

/**
 * Creates a PDF from lines such as "0:甲方 40:男 / 30:玥". They contain the texts in the order in which they are drawn,
 * each with its x position. "/" changes the font. "~" instead of ":" slants the text.
 */
function createDrawnPdf(lines: readonly string[]): Buffer {
  const texts = lines.flatMap((line, index) =>
    line.split(' / ').flatMap((drawn, run) =>
      drawn.split(' ').map((piece) => {
        const [place, text = ''] = piece.split(/[:~]/);
        const position = `1 0 ${piece.includes('~') ? 0.3 : 0} 1 ${60 + Number(place)} ${780 - 20 * index} Tm`;
        return `/F${1 + (run % 2)} 10 Tf ${position} ${pdfText(text).replace('feff', '')} Tj`;
      }),
    ),
  );
  return createPdfWith(texts);
}

function createPdfWith(texts: readonly string[], firstFont = 'UniGB-UCS2-H'): Buffer {
  const content = `BT ${texts.join(' ')} ET`;
  const file = pdf(['一'])
    .toString()
    .replace('/F1 3 0 R', `/F1 3 0 R${SECOND_FONT}`)
    .replace('UniGB-UCS2-H', firstFont)
    .replace(
      /<<\/Length \d+>>stream.*endstream/s,
      `<</Length ${content.length}>>stream\n${content}\nendstream`,
    );
  return Buffer.from(file);
}

/** Builds the PDF commands that draw each text with this size at this position. */
const placeTexts = (...texts: readonly (readonly [size: number, x: number, y: number, text: string])[]) =>
  texts.map(
    ([size, x, y, text]) => `/F1 ${size} Tf 1 0 0 1 ${x} ${y} Tm ${pdfText(text).replace('feff', '')} Tj`,
  );

test('a character that was drawn after its line is moved into the gap that was left for it', async (t) => {
  const cases = [
    ['0:原告陶 40:、王 70:，男 / 30:玥 60:堃', '原告陶玥、王堃，男'],
    ['0:是 30:否 / 10:甲 40:乙 / 60:完', '是甲 否乙 完'],
    // The engine returns a narrow gap as a space inside a text, not as a separate text.
    ['0:买买提 35:吐尔逊 / 30:-', '买买提-吐尔逊'],
    ['10:，女 / 0:玥', '玥，女'],
    // A PDF may draw the cells of a table from right to left.
    ['200:序 100:2024 / 120:年 / 130:5 / 135:月', '序2024年5月'],
    // The engine wrongly reports a line break in slanted text.
    ['0~原告陶 40~，男 / 30~玥', '原告陶玥，男'],
    // The recognised words of a scan can overlap.
    ['0:向 18:原告 50:元 36:借款', '向 原告 元借款'],
    // The last word is drawn twice to look bold.
    ['0:甲方 40:乙方 40.2:乙方', '甲方 乙方乙方'],
  ] as const;
  const read = await createTestExtraction(t).extract('pdf', createDrawnPdf(cases.map(([drawn]) => drawn)));
  assert.deepEqual(
    read.ok && read.text.split('\n'),
    cases.map(([, text]) => text),
  );
});

test('raised characters stay in their line, but text below a heading and vertical columns get their own', async (t) => {
  const { extract } = createTestExtraction(t);
  const textOf = async (file: Buffer) => {
    const read = await extract('pdf', file);
    return read.ok && read.text;
  };
  const lines = placeTexts(
    ...([
      [28, 60, 780, '借款合同'],
      [9, 60, 770, '编号八'],
      [24, 60, 740, '租赁'],
      [7, 108, 749, '①'],
      [24, 115, 740, '合同'],
      [12, 60, 700, '共五米'],
      [7, 96, 705, '2'],
      [12, 99.5, 700, '，二层'],
    ] as const),
  );
  assert.equal(await textOf(createPdfWith(lines)), '借款合同\n编号八\n租赁①合同\n共五米2，二层');
  const columns = placeTexts([12, 500, 780, '起诉状'], [12, 480, 780, '原告张三'], [12, 480, 710, '男']);
  assert.equal(await textOf(createPdfWith(columns, 'UniGB-UCS2-V')), '起诉状\n原告张三 男');
});
