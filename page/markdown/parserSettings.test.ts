/*
 * Checks how marked reads Chinese legal text with the options from `textReading`, and how
 * `numbersIn` numbers list items. Most tests pass short texts through `render` and compare the
 * exact HTML, so a changed pattern in the settings shows up as a different tag or a lost star.
 * Each call of `render` builds new options, so no test depends on another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { lexer, parse, parseInline, type Tokens } from 'marked';
import { numbersIn, textReading } from './parserSettings.ts';

const render = (text: string) => parseInline(text, textReading());

test('stars and tildes in calculations and ranges are shown as written', () => {
  const sums = [
    '赔偿3~5万元，利息10~20万元',
    '1,000*12*3',
    '本金*年利率*天数',
    '（本金+利息）*3%*12',
    '本金*（1+利率）*年数',
  ];
  for (const sum of sums) assert.equal(render(sum), sum);
  assert.equal(render('**违约金=本金*3%*12**'), '<strong>违约金=本金*3%*12</strong>');
  assert.equal(render('**2*（3+4）*5=70**'), '<strong>2*（3+4）*5=70</strong>');
  assert.equal(render('*注：本金*利率*天数*'), '<em>注：本金*利率*天数</em>');
  // The star before （ is a multiplication sign because the brackets contain a sum, 1+利率. In
  // *注*（见下） further down, the brackets contain no operator, so the star there closes the italics.
  assert.equal(render('*注：本金*（1+利率）*天数*'), '<em>注：本金*（1+利率）*天数</em>');
});

test('masked names, masked numbers and blanks to fill in are shown as written', () => {
  const texts = [
    '张**，男；李**，女',
    '原告张**、李**和王**均到庭',
    '张**（男）与李**（女）系夫妻',
    '原告**、被告**，均到庭',
    '138****5678、139****1234',
    '京A***88、京B***99',
    '甲方：____，乙方：____。',
    '甲方代表：__、乙方代表：__',
  ];
  for (const text of texts) assert.equal(render(text), text);
  assert.equal(render('手机138**5678，**微信**同号'), '手机138**5678，<strong>微信</strong>同号');
  // Two stars are hidden only if they have digits on both sides, as in 138**5678. Here each pair
  // has a digit on one side.
  assert.equal(render('共**3**项，**2024**年'), '共<strong>3</strong>项，<strong>2024</strong>年');
  assert.equal(render('**原告张*，被告李*。**'), '<strong>原告张*，被告李*。</strong>');
  assert.equal(
    render('**张**诉李****，判决**已生效**'),
    '<strong>张**诉李**</strong>，判决<strong>已生效</strong>',
  );
});

test('two stars after a surname either end bold text or belong to a masked name', () => {
  // With the letters of `BOLD_STAR_KINDS`, 张**与**师傅**签约 gives SWW: the S is hidden and the two W
  // become bold. 原告高**诉被告李**离婚 gives RS: once the S is hidden, the R has no partner and stays
  // plain.
  const cases: [string, string][] = [
    ['**王师傅**取走**行李**', '<strong>王师傅</strong>取走<strong>行李</strong>'],
    ['原告**李杨**与被告**张伟**', '原告<strong>李杨</strong>与被告<strong>张伟</strong>'],
    ['**陈**律师与**李**律师', '<strong>陈</strong>律师与<strong>李</strong>律师'],
    ['***证人高黄***到庭', '<em><strong>证人高黄</strong></em>到庭'],
    ['李杨**应当**付款', '李杨<strong>应当</strong>付款'],
    ['**王师傅**与李**签约', '<strong>王师傅</strong>与李**签约'],
    ['张**与**师傅**签约', '张**与<strong>师傅</strong>签约'],
    ['**张**与李**的合同**有效', '<strong>张**与李**的合同</strong>有效'],
    // Some surnames, such as 高 and 林, are also the last character of many other words.
    ['原告高**诉被告李**离婚', '原告高**诉被告李**离婚'],
    ['高**（男）与李**（女）', '高**（男）与李**（女）'],
    ['原告林**要求被告王**付款', '原告林**要求被告王**付款'],
    ['提高**违约金**', '提高<strong>违约金</strong>'],
    ['甲**和**乙', '甲<strong>和</strong>乙'],
  ];
  for (const [text, html] of cases) assert.equal(render(text), html);
});

test('bold, italic and struck-out text needs no spaces around it in Chinese', () => {
  const cases: [string, string][] = [
    ['**原告：**张三', '<strong>原告：</strong>张三'],
    ['根据**《民法典》**和**“甲”**说', '根据<strong>《民法典》</strong>和<strong>“甲”</strong>说'],
    ['**甲（下称“甲”）**与**乙**', '<strong>甲（下称“甲”）</strong>与<strong>乙</strong>'],
    ['主张LPR**4倍**的利息', '主张LPR<strong>4倍</strong>的利息'],
    ['凭两张**借条**主张**违约金**', '凭两张<strong>借条</strong>主张<strong>违约金</strong>'],
    ['***甲：***乙，*丙*。', '<em><strong>甲：</strong></em>乙，<em>丙</em>。'],
    ['**“*甲*”**', '<strong>“<em>甲</em>”</strong>'],
    ['*注*（见下）', '<em>注</em>（见下）'],
    ['*年利率*（3%/年）', '<em>年利率</em>（3%/年）'],
    ['~~三十日。~~六十日', '<del>三十日。</del>六十日'],
  ];
  for (const [text, html] of cases) assert.equal(render(text), html);
});

test('HTML tags are shown as written, except <br>', () => {
  const cases: [string, string][] = [
    ['签字日期：<YYYY>年', '<p>签字日期：&lt;YYYY&gt;年</p>\n'],
    ['<YYYY>\n**甲方**', '<p>&lt;YYYY&gt;\n<strong>甲方</strong></p>\n'],
    ['甲\n<td>乙</td>\n丙', '<p>甲\n&lt;td&gt;乙&lt;/td&gt;\n丙</p>\n'],
    ['<script>1 <b', '<p>&lt;script&gt;1 &lt;b</p>\n'],
    ['甲<br>乙<BR />\n丙', '<p>甲<br>乙<br>丙</p>\n'],
  ];
  // This needs `parse`, because `parseInline` reads no blocks, and the rule that a line such as
  // <td> doesn't end a paragraph is about blocks. The newline after <BR /> is taken together with
  // the tag.
  for (const [text, html] of cases) assert.equal(parse(text, textReading()), html);
});

test('list items keep the numbers that are written, unless all of them are 1', () => {
  const numbersOf = (text: string) => numbersIn(lexer(text)[0] as Tokens.List);
  assert.deepEqual(numbersOf('3. 甲\n\n   续\n7. 乙\n12. 丙'), [3, 7, 12]);
  assert.deepEqual(numbersOf('1. 甲\n1. 乙\n1. 丙'), [1, 2, 3]);
  // The number ends at the first dot, so the date 2024. 5. 1 gives 2024. Repeated numbers other
  // than 1 are kept.
  assert.deepEqual(numbersOf('2024. 5. 1 付款\n2024. 6. 1 付款'), [2024, 2024]);
});

test('a link whose text looks like the number of a source is shown as plain text', () => {
  // ³ becomes 3 through NFKC. In the last text, nothing is left once the character references are
  // removed, and that counts as a source number, too.
  for (const words of ['3', '\\[3\\]', '**【12】**', '³', '&lsqb;&#51;&rsqb;']) {
    assert.doesNotMatch(render(`[${words}](https://a.example)`) as string, /<a/, words);
  }
  // These stay links: 第3条 has letters, 2024 has more than three digits, and → has neither a digit
  // nor an &.
  for (const words of ['第3条', '2024', '→'])
    assert.match(render(`[${words}](https://a.example)`) as string, /<a/);
});
