/*
 * Runs tables of examples through `wordsOf`: the first element of a row goes in, and the others
 * must come back in the same order, with nothing added or missing. The rows cover typed lists,
 * copied passages about parties, titles of cases and names of organisations, and a last test
 * checks the running time. The replacements in `wordsOf` run one after another on the same text,
 * so a word added to one table can change rows in several tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../../../host/common/testSpeed.ts';
import { wordsOf } from './wordLists.ts';

test('a list is split into words, and the same words result if they are joined by commas and split again', () => {
  // In the row with tabs, the row numbers 1 and 2 are dropped because numbers of one or two digits
  // count as common, while 360 has three digits and stays.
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
    ['马建和与李四、孙立及\n张三（男）和远山公司', '马建和', '李四', '孙立及', '张三', '远山公司'],
    ['上海与德贸易公司、北京和信贸易公司、许可', '上海与德贸易公司', '北京和信贸易公司', '许可'],
  ] as const) {
    // A single character such as 甲 is returned only if it is a whole entry, and entries end only
    // at ， and not at 、.
    assert.deepEqual(wordsOf(list), words);
    assert.deepEqual(wordsOf(words), words);
    // The comma must be the Chinese one: `wordsOf` makes entries only at that character, and an
    // ASCII comma can be part of a word, as in 50,000元.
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
    ['申请执行人：马建和\n案外人（异议人）：李建设\n用工单位：远山公司', '马建和', '李建设', '远山公司'],
    ['首席仲裁员张三、反诉被告李四、收货人王五、第三方赵六', '张三', '李四', '王五', '赵六'],
    ['远山公司和实际控制人马建和诉云栖公司', '远山公司', '马建和', '云栖公司'],
    ['上诉人张三因与被上诉人云栖公司（下称云栖）房屋租赁合同纠纷一案', '张三', '云栖公司', '云栖'],
    ['人民陪审员 张三\n车辆所有人：李四、王五夫妇及其母赵六', '张三', '李四', '王五', '赵六'],
    ['原告张先生与被告李女士离婚纠纷一案。法定代理人：孙子涵', '张先生', '李女士', '孙子涵'],
    ['委托诉讼代理人马建和律师，\n张代表', '马建和', '张代表'],
    ['云栖公司联系人：李远山\n李东方：欠30万', '云栖公司', '李远山', '李东方', '欠30万'],
    ['甲方（盖章）：远山公司（以下简称“远山”或“公司”）', '远山公司', '远山'],
    ['被告北京市第三人民医院、被告建设银行、工程款、合同', '北京市第三人民医院', '建设银行', '工程款'],
  ] as const)
    assert.deepEqual(wordsOf(text), words);
  // Both 甲 and 男 are entries of their own, but common words are removed before the length is
  // checked, so only 甲 is left.
  assert.deepEqual(wordsOf(['甲', '李四', '男']), ['甲', '李四']);
});

// In 生命权、健康权纠纷, the 、 must be matched as part of the cause of action. If the match began behind
// it, 李四生命权 would be left as one word.
test('names in the titles of cases are separated from each other, from causes of action and from crimes', () => {
  for (const [text, ...words] of [
    ['张三和远山公司、远山银行与张三', '张三', '远山公司', '远山银行'],
    ['远山科技和云栖集团、欧阳小明与云栖公司', '远山科技', '云栖集团', '欧阳小明', '云栖公司'],
    ['江苏和顺公司、马建和与李四', '江苏和顺公司', '马建和', '李四'],
    ['张三、李四等与远山公司委托理财合同纠纷', '张三', '李四', '远山公司'],
    ['张三与李四信用卡纠纷', '张三', '李四'],
    ['张三诉李四生命权、健康权纠纷一案', '张三', '李四'],
    ['张三因与李健康机动车交通事故责任纠纷二审民事判决书', '张三', '李健康'],
    ['关于张三与远山公司劳动争议的代理意见', '张三', '远山公司'],
    ['原告关于飞与李四离婚纠纷', '关于飞', '李四'],
    ['（2023）鲁01民终1234号张三盗窃罪、诈骗罪一审刑事判决书', '（2023）鲁01民终1234号', '张三'],
    ['云栖公司张经理、远山公司法人张三', '云栖公司', '张经理', '远山公司', '张三'],
    ['陈奶奶、刘其律师、其姐姐李四', '陈奶奶', '刘其', '李四'],
  ] as const)
    assert.deepEqual(wordsOf(text), words);
});

// Lookaheads protect these names: 合同 doesn't end a case before 能源, and 律师 isn't a title before 协会.
test('titles and common words inside the name of an organisation are part of the name', () => {
  for (const name of [
    '大海市劳动人事争议仲裁委员会',
    '劳动争议仲裁院',
    '大海市妇女儿童医院',
    '北京合同能源管理有限公司',
    '人民保险公司',
    '律师协会',
    '业主委员会',
  ])
    assert.deepEqual(wordsOf(`张三诉${name}`), ['张三', name]);
});

// A crime is removed only behind at least two letters, as in 张三盗窃罪. In 非法持有毒品罪, 持有 could begin a
// crime too, but not directly behind 非法 at the start of a word.
test('a crime or an illness in a list is masked: the user may want to hide it', () => {
  const words = ['盗窃罪', '非法持有毒品罪', '强奸', '工伤', '艾滋病'];
  assert.deepEqual(wordsOf(words), words);
});

// The repeated fragments make the patterns start a match again and again. Limits such as the 15
// characters for the rest of a cause keep each attempt short; without them, the time could grow
// with the square of the length.
test('the time to find words grows only linearly with the text', () =>
  assertLinearForRepeats(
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
      '张三和',
      '申请执行',
      '张三诉',
      '张三因与',
      '远山公司和',
      '犯罪所得',
      '生命权、',
    ],
    100_000,
    (run) => wordsOf(run),
  ));
