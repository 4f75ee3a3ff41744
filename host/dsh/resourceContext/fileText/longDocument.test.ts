/*
 * Checks where a long text is cut and what a later segment repeats. The first test calls
 * planUtf8Segments with tiny limits, so the expected cuts can be counted by hand. The others call
 * buildSegment, whose segment size is fixed, and therefore need very long texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { redactSensitiveContent } from '../modelCalls/contentRedaction.ts';
import { buildSegment, planUtf8Segments } from './longDocument.ts';

test('a segment ends before a number or address that would be cut in two', () => {
  // Each row lists the expected segments; joined, they are the text. In the first row, 24 bytes
  // have room for six characters (18 bytes) and six digits, so the cut moves back to before the
  // number. The last row is one long word, which is cut at exactly 24 bytes.
  for (const segments of [
    ['张三的电话是', '13800138000。'],
    ['卡号为', '6222 0212 3456 7890'],
    ['他的邮箱', 'zhang@example.com'],
    ['本金合计共', '1,200,000.00元'],
    ['本金合计共计', '1,200,000元'],
    ['账户余额为', '-3,829,348.10'],
    ['合计5,000.00 ', '13800138000元'],
    ['110101199001011234,', '13800138000'],
    ['110101199001011234 ', '13800138000'],
    ['13800 ', '6222 0212 3456 7890'],
    ['138 0013 8000 ', '139 0013 8000'],
    ['甲方合同', '89,166 2773 4400,3'],
    ['甲方,1\n', '乙方,13800138000'],
    ['1000 2000 3000 4000 ', '5000000'],
    ['甲方应当按期付款', '，逾期另计'],
    ['a'.repeat(24), 'aaaaaa'],
  ]) {
    const text = segments.join('');
    const plannedSegments = planUtf8Segments(text, 24).map(({ start, end }) => text.slice(start, end));
    assert.deepEqual(plannedSegments, segments);
  }
  // Each number takes 24 bytes with its space, so 128 bytes hold five of them (120) and would cut
  // the sixth.
  const cardNumber = '6222 0212 3456 7890 123 ';
  assert.deepEqual(planUtf8Segments(cardNumber.repeat(6), 128)[0], { start: 0, end: cardNumber.length * 5 });
});

test('a segment inside a long table begins with the names of the columns, and contains only whole rows', () => {
  const head = '## Sheet: 流水\n户名：张三\n日期 | 支出 | 收入';
  const row = `2024-01-02 |  | 500.00 | ${'备注'.repeat(80)}`;
  const text = `## Sheet: 说明\n略\n${head}\n${`${row}\n`.repeat(300)}`;
  assert.equal(buildSegment(text, 1)?.content.indexOf('## Sheet: 说明'), '【分段 1/3】\n'.length);
  // The repeated lines must come from the last sheet that begins before the cut, not from the
  // first sheet of the text.
  for (const segment of [2, 3]) {
    const { content = '' } = buildSegment(text, segment) ?? {};
    assert.ok(content.includes(`请勿重复计入：\n${head}\n2024-01-02`));
    assert.ok(content.includes(`重复到此为止。）\n${row}\n`) && content.endsWith(`${row}\n`));
  }
  assert.doesNotMatch(buildSegment('长'.repeat(60_000), 2)?.content ?? '', /重复/);
});

test('a long remark above a table is shortened in later segments, but the names of the columns stay', () => {
  // The number starts at index 471 to 496. Up to a length of 480 it ends before the limit of 500;
  // from 485 on, the limit falls inside it.
  for (let length = 470; length < 500; length += 5) {
    const remark = `${'长'.repeat(length)} 110101199003070038 ${'长'.repeat(800)}`;
    const text = `## Sheet: 表\n${remark}\n支出 | 收入\n${'备注 | 转账\n'.repeat(6000)}`;
    const { content = '' } = buildSegment(text, 2) ?? {};
    assert.match(content, /长{470}.*\n支出 \| 收入\n备注/);
    // If the remark were cut inside the number, the rest of the number wouldn't be masked.
    assert.doesNotMatch(redactSensitiveContent(content).text, /\d{3}/);
  }
});
