import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pdf, pdfText } from '../../../../common/testDocuments.ts';
import { createTestExtraction } from '../testExtraction.ts';

const SECOND_FONT =
  '/F2<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UTF16-H/DescendantFonts[4 0 R]>>';

/** Each line tells its texts of 10 points as drawn, with their places; "~" slants one. Each stroke changes the font. */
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

/** Each text with its size and place. */
const placeTexts = (...texts: readonly (readonly [size: number, x: number, y: number, text: string])[]) =>
  texts.map(
    ([size, x, y, text]) => `/F1 ${size} Tf 1 0 0 1 ${x} ${y} Tm ${pdfText(text).replace('feff', '')} Tj`,
  );

test('a sign that was drawn after its line stands in the blank that was left for it', async (t) => {
  const cases = [
    ['0:原告陶 40:、王 70:，男 / 30:玥 60:堃', '原告陶玥、王堃，男'],
    ['0:是 30:否 / 10:甲 40:乙 / 60:完', '是甲 否乙 完'],
    // A narrow blank is a part of the text.
    ['0:买买提 35:吐尔逊 / 30:-', '买买提-吐尔逊'],
    ['10:，女 / 0:玥', '玥，女'],
    // Browsers print the cells of some tables from right to left.
    ['200:序 100:2024 / 120:年 / 130:5 / 135:月', '序2024年5月'],
    // The engine takes it for a new line.
    ['0~原告陶 40~，男 / 30~玥', '原告陶玥，男'],
    // What recognition puts behind a scan overlaps.
    ['0:向 18:原告 50:元 36:借款', '向 原告 元借款'],
    // Drawn twice to look bold.
    ['0:甲方 40:乙方 40.2:乙方', '甲方 乙方乙方'],
  ] as const;
  const read = await createTestExtraction(t).extract('pdf', createDrawnPdf(cases.map(([drawn]) => drawn)));
  assert.deepEqual(
    read.ok && read.text.split('\n'),
    cases.map(([, text]) => text),
  );
});

test('small signs stay in their line, small texts below a heading and columns written downwards apart', async (t) => {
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
