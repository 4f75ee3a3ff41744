import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearInRuns } from '../../../host/common/testSpeed.ts';
import { wordsOf } from './wordLists.ts';

test('a list is split into words, and the same words result if they are joined by commas and split again', () => {
  for (const [list, ...words] of [
    ['王五 李四　王　五,Li Na；张 三 John Smith', '王五', '李四', 'Li Na', '张三', 'John Smith'],
    [
      '张三/李四|王五 13800138000，赵六13900139000',
      '张三',
      '李四',
      '王五',
      '13800138000',
      '赵六',
      '13900139000',
    ],
    ['张三和李四、李和平、赵六等5人', '张三', '李四', '李和平', '赵六'],
    ['1\t张三\t50,000元\r\n2\t360\t1.5万元\r\n', '张三', '50,000元', '360', '1.5万元'],
    ['一、三一\n二、十堰公司；三、1号店。', '三一', '十堰公司', '1号店'],
    [
      '1.张三 2． 360公司\n（3）李四\n5）赵六\n⑥钱七\n·孙八',
      '张三',
      '360公司',
      '李四',
      '赵六',
      '钱七',
      '孙八',
    ],
    ['“王五”“李四”、"Lin Nan\n(HK)"、O\'Neill', '王五', '李四', 'Lin Nan', 'HK', "O'Neill"],
    [
      '建国路 88 号、3.5平方米、a_b@163.com、58.com，甲',
      '建国路 88 号',
      '3.5平方米',
      'a_b@163.com',
      '58.com',
      '甲',
    ],
    [
      'ABC Co., Ltd.、Siemens (China) Ltd.、138 0013 8000',
      'ABC Co., Ltd.',
      'Siemens (China) Ltd.',
      '138 0013 8000',
    ],
    [
      '远山（北京）有限公司、远山中心（有限合伙）、（2023）京0105民初12号、买买提·吐尔逊',
      '远山（北京）有限公司',
      '远山中心（有限合伙）',
      '（2023）京0105民初12号',
      '买买提·吐尔逊',
    ],
    ['王经理、陈律师，张先生；浙A·12345', '王经理', '陈律师', '张先生', '浙A·12345'],
  ] as const) {
    assert.deepEqual(wordsOf(list), words);
    assert.deepEqual(wordsOf(words), words);
    assert.deepEqual(wordsOf(words.join('，')), words);
  }
});

test('from copied text about the parties, names and data are taken, but not titles and common words', () => {
  for (const [text, ...words] of [
    ['原告张三诉被告一李四民间借贷纠纷一案', '张三', '李四'],
    [
      '上诉人（原审被告）：张三，男，汉族。\n委托诉讼代理人：孙立人，远山律师事务所律师',
      '张三',
      '孙立人',
      '远山律师事务所',
    ],
    ['姓名\t性别\t联系电话\t案由\n张三\t男\t13800138000\t买卖合同纠纷', '张三', '13800138000'],
    ['法 定 代 表 人：李 小 四（身份证号：110101199001011234）', '李小四', '110101199001011234'],
    ['总经理张三，1975年3月12日出生，护照号E12345678', '张三', '1975年3月12日', 'E12345678'],
    ['甲方（盖章）：远山公司（以下简称“远山”或“公司”）', '远山公司', '远山'],
    ['被告北京市第三人民医院、被告建设银行、工程款、合同', '北京市第三人民医院', '建设银行', '工程款'],
  ] as const)
    assert.deepEqual(wordsOf(text), words);
  assert.deepEqual(wordsOf(['甲', '李四', '男']), ['甲', '李四']);
});

test('the time to find words grows only linearly with the text', () =>
  assertLinearInRuns(
    [
      '张 ',
      '1.',
      '"',
      '000,',
      ' ',
      '（1）',
      '1',
      '张',
      '张（',
      '原告：',
      '委托',
      '合同',
      '借款人',
      'a ',
      'a (',
      '1 ',
      '甲 1 号',
      '张和李四',
    ],
    100_000,
    (run) => wordsOf(run),
  ));
