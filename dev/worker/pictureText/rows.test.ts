/*
 * Checks `textInRows` with lines placed by hand, so neither a picture nor a model is needed.
 * `lineAt` supplies the corners of tilted lines, while the watermarks and the column of digits get
 * theirs directly. The expected texts depend on these positions together with the limits in
 * `rows.ts`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Line, textInRows } from './rows.ts';

/**
 * At x = 900 a line lies 900 × 0.045 = 40.5 pixels lower, almost a whole row of 45. Without
 * allowance for the tilt, an amount would land beside the next name.
 */
const TILT = 0.045;

/** Creates a line of text on a tilted sheet. Each character is 20 pixels wide and 30 pixels high. */
function lineAt(x: number, y: number, text: string): Line {
  const cornerAt = (right: number, down: number) => ({ x: right - TILT * down, y: down + TILT * right });
  const end = x + 20 * text.length;
  return { text, corners: [cornerAt(x, y), cornerAt(end, y), cornerAt(end, y + 30), cornerAt(x, y + 30)] };
}

test('on a tilted sheet, each amount stays in the row of its account', () => {
  // The amount comes first, so the test also needs the sorting from left to right.
  const rows = ['李静', '张伟', '王芳'].map((name, row) => [
    lineAt(900, 45 * row, `${row + 1},000.00`),
    lineAt(0, 45 * row, name),
    lineAt(300, 45 * row, '6217000010012345678'),
  ]);
  const text = [0, 1, 2].map(
    (row) => `${['李静', '张伟', '王芳'][row]} 6217000010012345678 ${row + 1},000.00`,
  );
  assert.equal(textInRows(rows.flat()), text.join('\n'));
});

test('slanted watermarks over a list don’t mix up its rows, even if the entries are short', () => {
  const list = ['李小静', '张小伟', '王小芳'].flatMap((name, row) => [
    lineAt(0, 45 * row, name),
    lineAt(900, 45 * row, `${row + 1},000`),
  ]);
  // Each rises 100 pixels over 200, a tilt of -0.5. That is beyond the limit of 0.3, so the median
  // ignores it.
  const watermarks = [300, 500, 700, 900, 1100, 1300, 1500].map((y) => ({
    text: '仅供诉讼使用',
    corners: [0, 1, 2, 3].map((at) => ({
      x: at % 3 ? 200 : 0,
      y: y + (at % 3 ? -100 : 0) + (at < 2 ? 0 : 30),
    })),
  }));
  const text = textInRows([...list, ...(watermarks as unknown as Line[])]);
  assert.match(text, /^李小静 1,000\n张小伟 2,000\n王小芳 3,000\n/);
});

test('if a column of digits was recognised as one line, each digit goes to its own row', () => {
  const places = [0, 45, 90];
  // Three digits share 120 pixels, so their middles lie at 20, 60 and 100, near those of the
  // goods.
  const column = {
    text: '3１2',
    corners: [0, 1, 2, 3].map((at) => ({ x: at % 3 ? 320 : 300, y: at < 2 ? 0 : 120 })),
  };
  const goods = places.map((y) => lineAt(0, y, '苹果'));
  assert.equal(textInRows([...goods, column as unknown as Line]), '苹果 3\n苹果 1\n苹果 2');
});

test('amounts get commas between thousands and one point before the cents, but dates and IP addresses keep their points', () => {
  for (const [recognised, corrected] of [
    ['42，334.60', '42,334.60'],
    ['¥15.478.24元', '¥15,478.24元'],
    ['1,234..50', '1,234.50'],
    ['2026.12.30', '2026.12.30'],
    ['2026-12-3009:15', '2026-12-30 09:15'],
    ['附件1......12', '附件1......12'],
    ['192.168.100.25', '192.168.100.25'],
    ['223.104.38.112', '223.104.38.112'],
  ])
    assert.equal(textInRows([lineAt(0, 0, recognised)]), corrected);
});
