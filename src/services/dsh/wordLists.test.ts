import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearInRuns } from '../../../host/common/testSpeed.ts';
import { wordsOf } from './wordLists.ts';

test('a list gives its words, without what only numbers or surrounds them, and joined again the same', () => {
  for (const [list, ...words] of [
    [
      '王五 李四　王　五,Li Na；张 三 Limited Liability',
      '王五',
      '李四',
      'Li Na',
      '张三',
      'Limited Liability',
    ],
    ['1、张三', '张三'],
    ['1\t张三\t50,000元\r\n2\t360\t1.5万元\r\n', '张三', '50,000元', '360', '1.5万元'],
    ['一、三一\n二、十堰公司；三、1号店。', '三一', '十堰公司', '1号店'],
    ['三一、360、7，张三', '三一', '360', '7', '张三'],
    ['3.5平方米、100,000', '3.5平方米', '100,000'],
    [
      '1.张三 2． 360公司\n（3）李四\n（四）王五\n5）赵六\n⑥钱七',
      '张三',
      '360公司',
      '李四',
      '王五',
      '赵六',
      '钱七',
    ],
    ['(1) Li Na (2) John Smith\n3.\t58.com\n- 张三', 'Li Na', 'John Smith', '58.com', '张三'],
    ['“王五”“李四”、"Lin Nan\n(HK)"、‘张三、赵六’', '王五', '李四', 'Lin Nan', '(HK)', '张三', '赵六'],
    ["王府井“大观园”饭店、“大观园”饭店、O'Neill", '王府井“大观园”饭店', '“大观园”饭店', "O'Neill"],
    ["['张三', '李四']", '张三', '李四'],
    [
      '原告：张三\n2. 被告一: “李四”\n王五(第三人)、远山（北京）有限公司（甲方）、钱七（钱小七）\n赵六：13800138000、孙八：北京市朝阳区',
      '张三',
      '李四',
      '王五',
      '远山（北京）有限公司',
      '钱七（钱小七）',
      '赵六：13800138000',
      '孙八：北京市朝阳区',
    ],
    ['（2023）京0105民初12号、a.b@163.com', '（2023）京0105民初12号', 'a.b@163.com'],
  ] as const) {
    assert.deepEqual(wordsOf(list), words);
    assert.deepEqual(wordsOf(words.join('，')), words);
  }
});

test('an entry of a list is parted only where it is a list itself', () => {
  const whole = ['北京 ABC 公司', 'ABC Co., Ltd.', '138 0013 8000', '50,000'];
  assert.deepEqual(wordsOf(whole), whole);
  assert.deepEqual(wordsOf(['1、张三', '2、ABC Co., Ltd.；李四', '王五,赵　六']), [
    '张三',
    'ABC Co., Ltd.',
    '李四',
    '王五',
    '赵六',
  ]);
});

test('long texts stay linear', () =>
  assertLinearInRuns(
    ['张 ', '1.', '“', '"', '-"', '000,', ' ', '（1）', '1', '张：', '原告：', '张三（', '（人）'],
    100_000,
    wordsOf,
  ));
