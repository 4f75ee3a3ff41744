/*
 * Puts questions to letterFor and compares the content of the letter with whole lines or patterns.
 * A table holds the single questions, which a helper turns into the input that letterFor takes.
 * After it come a follow-up that names no kind of letter itself, and turns with an attached file.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letterFor } from './letters.ts';

test('a letter is of the kind that was asked for, and tells the parties and facts of its question alone', () => {
  // The task is the last line of the question, as when facts stand above the request. Without a
  // letter the result is one empty line, so a row's expected lines all count as missing.
  const lines = (question: string, ...earlier: readonly string[]) => {
    const [task = ''] = question.split('\n').slice(-1);
    const { content = '' } = letterFor({ task, question, earlier, files: [], results: [] }) ?? {};
    return content.split('\n');
  };
  const blank = '＿＿＿＿';
  // Each row is a question and then lines that must occur somewhere in the letter; their order and
  // the letter's other lines aren't checked.
  for (const [question, ...expected] of [
    [
      '起草一份答辩状，原告张三，被告李四，借款5万元已还清',
      ...['# 答辩状', '答辩人：李四', '被答辩人：张三', '借款5万元已还清。'],
    ],
    ['对方的起诉状说我们没付款，请写一份答辩状', '# 答辩状', '对方的起诉状说我们没付款。'],
    [
      '原告王小明与被告远山公司签订了合同。\n被告不还钱。\n请根据以上事实写一份起诉状',
      ...['# 起诉状', '原告：王小明', '被告：远山公司', '被告不还钱。'],
    ],
    ['原告没有证据，被告不还钱，写起诉状', '# 起诉状', `原告：${blank}`, `被告：${blank}`],
    ['给远山公司发一份律师函，要求赔偿', '# 律师函', '致：远山公司', '要求赔偿。'],
    ['催款函', '# 催款函', `致：${blank}`, blank],
    ['催款函写成Word', '# 催款函', `致：${blank}`, blank],
    ['起草一份律师函，写成Word，要求赔偿', '# 律师函', '要求赔偿。'],
    ['对方欠货款8万元能不能帮我再写一份催款函，谢谢', '# 催款函', '对方欠货款8万元。'],
    ['起草一份要求远山公司退还押金的律师函', '# 律师函', `致：${blank}`, '要求远山公司退还押金。'],
    ['被告张伟、王芳还欠原告李梅5万元，写起诉状', '原告：李梅', '被告：张伟、王芳'],
    ['原告通过银行转账，被告陈述与事实不符，写起诉状', `原告：${blank}`, `被告：${blank}`],
    ['货款已付给江北公司，写律师函给中国银行股份有限公司江州分行', '致：中国银行股份有限公司江州分行'],
  ]) {
    const written = lines(question!);
    // Comparing the missing lines with an empty list makes a failure show which ones they are.
    assert.deepEqual(
      expected.filter((line) => !written.includes(line)),
      [],
      question,
    );
  }
  // 再起草一次 names no kind, so 催款函 comes from the earlier question, but its party and facts must not
  // come along.
  const again = lines('再起草一次', '给张三写一份催款函，货款未付');
  assert.equal(again[0], '# 催款函');
  assert.doesNotMatch(again.join(), /张三|货款未付/);

  const task = '根据案情说明写一份律师函';
  const files = [{ id: 'lf_1', name: '案情说明.txt' }];
  const fromFile = letterFor({ task, question: task, files, results: [] }, '原告张三，被告李四。');
  assert.match(fromFile!.content, /^致：李四\n\n.*受张三委托.*\n\n原告张三，被告李四。$/m);
  const several =
    '【材料1：购销合同.txt】\n[段1] 第一条\n\n【材料2：案情说明.txt】\n[段1] 货款未付。\n[段2] 已催要。';
  const fromBoth = letterFor({ task, question: task, files, results: [] }, several);
  assert.match(fromBoth!.content, /\n\n依据《购销合同.txt》。\n\n货款未付。\n已催要。\n\n/);
});
