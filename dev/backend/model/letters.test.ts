/*
 * Checks the drafted letters line by line, from a table of questions and the lines that each must
 * produce. The cases cover the choice of the letter's kind and the parties' names, which become
 * blanks when the wording is ambiguous.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letterFor } from './letters.ts';

test('a letter has the requested kind, and names a party only if the question names it clearly', () => {
  const letterLines = (question: string, ...fileNames: readonly string[]) => {
    // The task is the last line of the question, so labels on earlier lines, such as 原告：王小明, reach
    // letterFor only through the question.
    const [task = ''] = question.split('\n').slice(-1);
    const files = fileNames.map((name) => ({ id: name, name }));
    // Gives 再起草一次 a kind to fall back on, hence its expected 催款函. It also keeps letterFor from
    // returning null here.
    const earlierQuestions = ['给张三写一份催款函，货款未付'];
    return letterFor({ task, question, earlierQuestions, files, results: [] })!.content.split('\n');
  };
  const blank = '＿＿＿＿';
  const quotedWords = (words: string) => `【您的原话，请改写】${words}`;
  for (const [question, ...expected] of [
    ['起草一份答辩状，原告张三，被告李四', '# 答辩状', '答辩人：李四', '被答辩人：张三'],
    [
      '对方的起诉状说我们没付款，请写一份答辩状',
      '# 答辩状',
      quotedWords('对方的起诉状说我们没付款，请写一份答辩状'),
    ],
    ['原告：王小明\n被告：远山公司\n请写一份起诉状', '# 起诉状', '原告：王小明', '被告：远山公司'],
    ['原告没有证据，被告不还钱，写起诉状', `原告：${blank}`, `被告：${blank}`],
    ['被告何时还，被告欠我公司，写起诉状', `被告：${blank}`],
    ['被告张伟、王芳，写起诉状', '被告：张伟、王芳'],
    ['被告张伟，被告王芳，写起诉状', `被告：${blank}`],
    // Either party to a lawsuit may send a 律师函, so 原告 doesn't say who the recipient is.
    ['委托人李四，原告张三，写律师函', `致：${blank}`, `${blank}律师事务所受李四委托，就以下事项致函：`],
    ['给远山公司发一份律师函，要求赔偿', `致：${blank}`, quotedWords('给远山公司发一份律师函，要求赔偿')],
    ['起草一份针对甲公司的律师函', '# 律师函'],
    ['写一份针对起诉状的答辩状', '# 答辩状'],
    ['写一份针对对方催款函的律师函', '# 律师函'],
    ['原告离开公司，写起诉状', `原告：${blank}`],
    ['再起草一次', '# 催款函', `致：${blank}`],
  ]) {
    const written = letterLines(question!);
    // Lists the expected lines that are missing. Further lines in the letter are allowed, so a
    // case names only what it is about.
    assert.deepEqual(
      expected.filter((line) => !written.includes(line)),
      [],
      question,
    );
  }
  assert.ok(letterLines('写一份律师函', '借条.txt', '说明.txt').includes('依据《借条.txt》、《说明.txt》。'));
});
