/*
 * Tests `movedCursor` for its result, with pairs of texts in which a mark shows the old and the
 * expected place of the cursor, and for its running time, with long texts made of one repeated
 * piece.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../../host/common/testSpeed.ts';
import { movedCursor } from './movedCursor.ts';

test('when another program changes the text above and below the cursor, the cursor stays in its line', (t) => {
  // Without a running clock, a comparison never takes too long, even on a busy machine.
  t.mock.timers.enable({ apis: ['Date'] });
  // The character | marks the cursor.
  for (const [what, before, after] of [
    [
      'blank line, with changed neighbours',
      '原告：张三\n\n货已交付\n|\n款未付\n\n此致',
      '原告：张三丰\n\n新的一段\n\n货已全部交付\n|\n款项未付\n\n此致敬礼',
    ],
    [
      'blank line, with new paragraphs beside it',
      '起诉状\n\n货已交付\n|\n款未付\n\n此致',
      '起诉状（二稿）\n\n货已交付\n|\n已经催款\n\n款未付\n\n此致\n\n附：合同',
    ],
    [
      'line that occurs several times',
      '甲方\n日期：\n乙方\n日期：|\n丙方\n日期：',
      '合同\n\n甲方\n日期：\n乙方\n日期：|\n丙方（章）\n日期：\n完',
    ],
    [
      'line that has changed before and after the cursor',
      '原告张三\n张三交货后，|张三催款\n此致',
      '原告李四\n\n李四交货后，|李四催款\n此致法院',
    ],
    [
      'line that was split',
      '原告\n约定原告向被告供应钢材。原告交付了货物，|被告未付款。\n此致',
      '原告张三\n约定原告向被告供应钢材。\n\n原告交付了货物，|被告未付款。\n此致法院',
    ],
    ['all lines are indented', '交货\n付|款\n验收', '　　交货\n　　付|款\n　　验收'],
    ['new text after the last line', '交货\n付款|', '第一条\n交货\n付款|\n验收'],
    ['new line above the first line', '|交货\n付款', '第一条\n|交货\n付款完毕'],
    [
      'polished sentence',
      '原告把货都送了，|被告就是不给钱。\n催了几次，都没用。',
      '原告依约交付全部货物，|被告至今未支付货款。\n原告多次催告，均未果。',
    ],
    [
      'article with a new number, after a new article',
      '第一条 标的\n钢材。\n第二条 价款\n总价50万元，|分两期支付。',
      '第一条 标的\n钢材。\n第二条 质量\n符合国标。\n第三条 价款\n总价50万元，|分两期支付。',
    ],
    [
      'article that was moved',
      '一、原告主体不适格。|\n二、合同未成立。\n三、时效已过。',
      '一、合同未成立。\n二、时效已过。\n三、原告主体不适格。|',
    ],
    ['blank that was filled in', '甲方：____|，乙方：____。', '甲方：远山公司|，乙方：大海公司。'],
    ['empty line that was filled in', '## 请求\n|\n\n## 事实', '## 请求\n|判令被告付款。\n\n## 事实'],
  ] as const) {
    // Each text has one mark, so its index is the cursor's place in the text without it. In the
    // case with indented lines, the cursor at 4 must move to 8, as two spaces were added to both
    // lines up to there.
    const text = after.replace('|', '');
    const cursor = movedCursor(text, before.replace('|', ''), before.indexOf('|'));
    assert.equal(`${text.slice(0, cursor)}|${text.slice(cursor)}`, after, what);
  }
});

// The texts differ at both ends, and the cursor is in the middle of the repeats. No phrase there
// can be followed as a unique one, so the comparison has to run. With '答', the old text is a
// single phrase beginning with 始, which the new text lacks, so its characters are compared as
// well.
test('the time to find the cursor grows only linearly with the text, even if all lines are the same', () =>
  assertLinearForRepeats(['\n', '答：是。\n', '答'], 400_000, (run) =>
    movedCursor(`${run}完`, `始${run}`, run.length / 2),
  ));
