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
    [
      '用人单位（盖章）：远山中心（有限合伙）（以下简称“甲方”、“公司”）\n被告（反诉原告）一：张三（曾用名：李三）（被告二）',
      '远山中心（有限合伙）',
      '张三',
      '李三',
    ],
    [
      '原告：孙立人（电话：138）、远山公司（原名：长河（北京）有限公司）（原告）、王五（曾用名：无）、李四（被告1）',
      '孙立人',
      '（电话：138）',
      '远山公司',
      '长河（北京）有限公司',
      '王五',
      '（曾用名：无）',
      '李四',
    ],
    // Neither 甲方 nor 合同, 公司 or 等 may go from the whole text.
    [
      '甲方（身份证号：110）、合同（编号：1）\n公司（负责人：张三）、张三丰（身份证号：110）\n远山公司（以下简称“甲方”）等',
      '甲方（身份证号：110）',
      '合同（编号：1）',
      '张三',
      '张三丰',
      '（身份证号：110）',
      '远山公司（以下简称“甲方”）等',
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
    [
      '张 ',
      '1.',
      '“',
      '"',
      '-"',
      '000,',
      ' ',
      '（1）',
      '1',
      '张：',
      '原告：',
      '张三（',
      '（人）',
      '告： 1',
      '（以下：',
      '公司（人：',
    ],
    100_000,
    (run) => [wordsOf(run), wordsOf([run])],
  ));
