/*
 * Tests the path from an answer's text to its verified citations, first in parts and then as a
 * whole. Tables of cases cover the reading of numerals, of passage titles and of the articles and
 * quotations in an answer. The other tests run `verifyCitations` on small answers with hand-made
 * passages, and look at the item for the first cited article. The strict assert module is used, so
 * null, undefined and a missing key all count as different.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { extractCitedArticles } from './extract.ts';
import type { GateCitation } from './gateCitation.ts';
import { parseArticleNumber, parseCitationTitle } from './normalize.ts';
import { verifyCitations } from './verifier.ts';

/**
 * With the default empty text and no `source_url`, a passage can verify an article that is cited
 * without a quotation, but the item is not openable.
 */
const legalCitation = (title: string, chunk = '', id = 'lc-1'): GateCitation => ({
  citation_id: id,
  document_title: title,
  chunk_text: chunk,
});

/**
 * Returns just the items. The verdict is dropped, and `attempts` is merely copied into the report,
 * so 1 is as good as 2 here.
 */
function verifyAnswer(answerText: string, ...retrieved: GateCitation[]) {
  return verifyCitations({ turnId: 't1', answerText, retrieved, attempts: 1 }).citations;
}

test('Chinese and Arabic article numbers are read correctly', () => {
  // Null means that the numeral is invalid; the verifier then reports -1 and matches no passage.
  // Digits with units are added up, as in 贰佰叁拾 = 2×100 + 3×10 = 230, while 一〇三 is read digit by
  // digit. Five Arabic digits are accepted and six are not.
  const cases: [string, number | null][] = [
    [' 一百零三 ', 103],
    ['一〇三', 103],
    ['十五', 15],
    ['两千', 2000],
    ['贰佰叁拾', 230],
    ['0', 0],
    ['99999', 99999],
    ['123456', null],
    ['零', null],
    ['1百', null],
    ['九九九九九', null],
    ['', null],
  ];
  for (const [numeral, value] of cases) assert.equal(parseArticleNumber(numeral), value, numeral);
});

test('the law and the article are read from the title of a retrieved passage', () => {
  // Each row holds the title, the key of the law, the article and, for an inserted article, its
  // branch. A commentary (释义) keeps its whole title as the key, so it can't verify an article of
  // the law itself. The number of an interpretation stays in the key, which keeps （一） and （二）
  // apart. In 第三条之一般规定 the 一 belongs to 一般 and is no branch.
  const cases: [string, string, number | null, number?][] = [
    ['《中华人民共和国民法典》 第一百零三条 书面形式', '民法典', 103],
    ['民法典（2020年）第5条', '民法典', 5],
    ['《民法典第五条》', '民法典', 5],
    ['刑法第二章第二十条', '刑法第二章', 20],
    ['刑法第一百二十条之一', '刑法', 120, 1],
    ['刑法第三条之一般规定', '刑法', 3],
    ['中华人民共和国民法典', '民法典', null],
    ['《民法典》释义第五条', '民法典释义第五条', null],
    ['关于适用《民法典》的解释（二）第五条', '关于适用民法典的解释二', 5],
    ['《关于适用《民法典》的解释(一)》第五条', '关于适用民法典的解释一', 5],
  ];
  for (const [title, lawKey, articleNo, articleBranch] of cases) {
    // The strict comparison treats `articleBranch: undefined` as different from a missing key, so
    // the key is left out of the expected value.
    const expected =
      articleBranch === undefined ? { lawKey, articleNo } : { lawKey, articleNo, articleBranch };
    assert.deepEqual(parseCitationTitle(title), expected, title);
  }
});

test('an article belongs to the law named before it, and clauses of contracts are left out', () => {
  // Articles are expected in order of appearance, and a repeated one just once. What is left out
  // here is never verified, so a contract clause can't make the verdict fail; an answer without
  // any extracted article passes. A law's name without 《》 counts once the answer has named that
  // law in 《》: 民法典第五条 alone gives nothing, but 民法典第六条 after 《民法典》第五条 is found.
  const cases: [string, string[]][] = [
    ['依据民法典第五条', []],
    ['《民法典》第五条、第六条，又见第五条', ['民法典第五条', '民法典第六条']],
    ['《民法典》规定……《公司法》第 二十 条', ['公司法第二十条']],
    ['《刑法》第120条之一和第120条', ['刑法第120条之一', '刑法第120条']],
    ['《民法典》第五条和《房屋租赁合同》第三条', ['民法典第五条']],
    ['《民法典》和《甲 公司与乙公司关于丙项目的协议书（2023年（修订）版）.docx》第三条', []],
    ['《民法典》和《（2023）京01民初1号民事判决书》第三条', []],
    [
      '《民法典》第一条。《公司法.pdf》第三条，《采购合同终稿v3》第三条，《协议-签署版》第三条，《员工手册2024版》第三条，《起诉状送审稿》第三条，《补充协议二》第三条',
      ['民法典第一条'],
    ],
    [
      '《采购合同已盖章》第三条，《采购合同模板》第三条，[《民法典》](https://example.com/law.pdf)第一条，《民法典单行本》第三条',
      ['民法典第一条', '民法典单行本第三条'],
    ],
    [
      '《民法典》第一条，员工奖惩办法.docx第三条，**采购合同终稿v3**第三条，`劳动合同-张三.pdf`第三条，[民法典](https://example.com/民法典.pdf)第二条，合同成立要件第四百九十条',
      ['民法典第一条', '民法典第四百九十条'],
    ],
    [
      '《民法典》第五百条。采购合同-第三十条，采购合同-终稿v2第三十条，采购合同-终稿v2-第十条',
      ['民法典第五百条'],
    ],
    [
      '《劳动合同法2012修正版》第三条，《合同示范文本》第三条，《国税函〔2009〕98号》第三条',
      ['劳动合同法2012修正版第三条', '合同示范文本第三条', '国税函〔2009〕98号第三条'],
    ],
    ['《中华人民共和国合同法》第三条', ['中华人民共和国合同法第三条']],
    ['《关于适用《民法典》的解释（二）》第三条', ['关于适用〈民法典〉的解释（二）第三条']],
    [
      '《民法典》和《最高人民法院关于适用《中华人民共和国企业破产法》若干问题的规定（二）（2020修正）》第三条',
      ['最高人民法院关于适用〈中华人民共和国企业破产法〉若干问题的规定（二）（2020修正）第三条'],
    ],
    ['《民法典 第五条，《公司法》第三条', ['公司法第三条']],
    ['《民法典》和《带 空格的书名》第三条', ['民法典第三条']],
    ['《民法典》第五条，合同第八条、第九条，民法典第六条', ['民法典第五条', '民法典第六条']],
    ['《民法典》第五条，《租赁合同》中**第八条**，双方的协议中第九条', ['民法典第五条']],
    ['合同第八条约定……《民法典》第五百条。第九条约定……，见第六百条', ['民法典第五百条', '民法典第六百条']],
    ['《民法典》第五百条。未按《买卖合同》付款（第二条），依第六百条', ['民法典第五百条', '民法典第六百条']],
    ['《民法典第五百条》、第六百条', ['民法典第五百条', '民法典第六百条']],
    ['《民法典》第六百条；保证合同（第六百八十一条）', ['民法典第六百条', '民法典第六百八十一条']],
    [
      '《民法典》第五条，《公司法》第三条，民法典第六条，刑法第七条，《刑法》第八条，同法第九条',
      ['民法典第五条', '公司法第三条', '民法典第六条', '刑法第八条', '刑法第九条'],
    ],
    [
      '《劳动合同法》第三条，劳动法第四条，该法第五条；《旅馆业治安管理办法》第六条，该办法第七条，同一办法第八条',
      [
        '劳动合同法第三条',
        '劳动合同法第五条',
        ...['六', '七', '八'].map((no) => `旅馆业治安管理办法第${no}条`),
      ],
    ],
    [
      '《甲规定》（2020年修正）（以下简称《乙规定》）第五十条。《民法典》第六十条。《乙规定》第七十条，乙规定第八十条',
      ['甲规定第五十条', '民法典第六十条', '甲规定第七十条', '甲规定第八十条'],
    ],
    ['《民法典》第五百条，《甲项目之合作》（下称“框架协议”）第五十条', ['民法典第五百条']],
    ['《民法典》第五百条，担保制度解释（一）第五十条', ['民法典第五百条']],
    [
      '《建设工程解释（一）》第四十三条。《民法典》第八百零七条，上述解释第三十五条',
      ['建设工程解释（一）第四十三条', '民法典第八百零七条', '建设工程解释（一）第三十五条'],
    ],
    [
      '《民间借贷规定》第五十条，《民法典》第六百条，该司法解释第七十条',
      ['民间借贷规定第五十条', '民法典第六百条'],
    ],
    ['《民法典》第五百条，该司法解释第五十条', ['民法典第五百条']],
    ['《公司法》第十条。本条例第三十条另有规定。第二十一条', ['公司法第十条', '公司法第二十一条']],
    [
      '《民法典》第五百条。建工解释一第四十三条，公司法规定（二）第十八条，九民纪要第五条，证据规定（2019修正）第十条',
      ['民法典第五百条'],
    ],
    [
      '《民法典》第五百条。民法典对此有明确规定（第五百七十七条），《民法典》总则第六条',
      ['民法典第五百条', '民法典第五百七十七条', '民法典第六条'],
    ],
    [
      '《销售公约》第三十九条。《民法典》第六百条，该公约第二十五条，根据公约第七十四条，纽约公约第五条',
      ['销售公约第三十九条', '民法典第六百条', '销售公约第二十五条', '销售公约第七十四条'],
    ],
    [
      '《劳动合同法》第三条，劳动争议解释一第四十四条。第四十五条，第一百零一条。《劳动合同法》第五条，第六条',
      ['三', '四十五', '一百零一', '五', '六'].map((no) => `劳动合同法第${no}条`),
    ],
    [
      '依据《民法典》第五百条起草如下：\n\n**第一条 标的**\n**第二条** 依《民法典》第六百条……',
      ['民法典第五百条', '民法典第六百条'],
    ],
    [
      '依据《公司法》第三条起草如下：\n第一条 名称\n第二条 依《公司法》的规定……\n第三条 依《公司法》第四条……\n第四条 股东',
      ['公司法第三条', '公司法第四条'],
    ],
    [
      '《劳动合同法》第十四条：在本单位连续工作满十年。可以将第三人追加为被告。\n第四十二条：……',
      ['劳动合同法第十四条', '劳动合同法第四十二条'],
    ],
    // A law that is quoted from 第一条 on looks like a contract, so these articles are left out.
    ['《仲裁法》第四条。相关条文如下：\n\n**第一条** 为保证……\n**第二条** 平等主体……', ['仲裁法第四条']],
    [
      '根据《民法典》，甲乙双方订立本合同：\n\n第二条 租期\n有《民法典》第五百六十三条、第七条所列情形的，按第五条处理。',
      ['民法典第五百六十三条', '民法典第七条'],
    ],
    ['《民法典》第五百条允许修改。建议将第六条改为……，删除第七条', ['民法典第五百条']],
    ['依据《合伙企业法》草拟：\n| 第一条 目的 | 餐饮 |\n| 第二条 出资 | 现金 |', []],
    ['《民法典》第五百条。合同中的相关条文如下：\n第一条 标的\n第二条 价款', ['民法典第五百条']],
    ['《民法典》第五百条。《章程》第三条无效，相关条文如下：\n第一条 名称', ['民法典第五百条']],
    ['《公司法》第五条。《员工手册》相关规定如下：\n第一条 考勤\n第二条 加班', ['公司法第五条']],
    ['《公司法》第五条\n《民法典》\n第二条\n第三条', ['公司法第五条', '民法典第二条', '民法典第三条']],
    ['《民法典》\n**买卖合同**\n第五百九十五条', ['民法典第五百九十五条']],
    [
      '### 1. 第三条 付款\n依《民法典》第五百条。将第三条改为……\n\n### 2. 第四条 验收\n\n### 3. 争议解决（第八条）',
      ['民法典第五百条'],
    ],
    [
      '第5.2条 付款：《民法典》第五百条\n第6条 验收：《民法典》第六百条',
      ['民法典第五百条', '民法典第六百条'],
    ],
    [
      '合同第九条\n| 第三条 | 《民法典》第五百条、第六百条 |\n| 第四条 | 第七百条 |',
      ['民法典第五百条', '民法典第六百条', '民法典第七百条'],
    ],
    [
      '依据：\n1. 《民法典》第五百条：……\n2. 第六百条：……\n   - **第九千条**\n\n| 《公司法》 | 第三条 |',
      ['民法典第五百条', '民法典第六百条', '民法典第九千条', '公司法第三条'],
    ],
  ];
  for (const [answer, expected] of cases) {
    // Joins the name and the article as written in the answer, so the parsed number and the
    // quotation are not compared here.
    const found = extractCitedArticles(answer).map((ref) => ref.law_name + ref.article_no_raw);
    assert.deepEqual(found, expected, answer);
  }
});

test('a cited article is verified if its text was retrieved and contains the quotation', () => {
  // The space and the 、 in this text differ from the quotation below. Both sides are normalized
  // before the comparison, so 采用书面形式口头形式 is found in the passage.
  const chunk = '当事人订立合同，可以采用 书面形式、口头形式。';
  const answer = '根据《中华人民共和国民法典》第 一百零三 条“采用书面形式，口头形式”';
  // Both passages have the same title and text, and the verifier takes the first match. The result
  // lc-2 therefore shows that wc-1 was filtered out as not being a legal citation.
  const [item] = verifyAnswer(
    answer,
    legalCitation('民法典第103条', chunk, 'wc-1'),
    legalCitation('民法典第103条', chunk, 'lc-2'),
  );
  assert.deepEqual(item, {
    citation_id: 'lc-2',
    law_name: '中华人民共和国民法典',
    article_no: 103,
    quote_normalized: '采用书面形式口头形式',
    source_matched: true,
    openable: true,
  });

  // Each row ends with the expected `citation_id`: lc-1 if the article was found but the quotation
  // failed, null if no passage matched. The quotation of punctuation becomes an empty string,
  // which every text contains, so the verifier has to reject it explicitly.
  const failing: [string, string, string | null][] = [
    ['a quotation that the article does not contain', '《民法典》第103条“电子形式”', 'lc-1'],
    ['a quotation of punctuation only', '《民法典》第103条“……”', 'lc-1'],
    ['another article', '《民法典》第104条', null],
    ['another law, whose name differs only in its number', '《民法典（二）》第103条', null],
    ['an article that was inserted after the retrieved one', '《民法典》第103条之一', null],
    ['an invalid number', '《民法典》第1百条', null],
  ];
  for (const [name, text, citationId] of failing) {
    const [failed] = verifyAnswer(text, legalCitation('民法典第103条', chunk));
    assert.deepEqual(
      [failed.citation_id, failed.source_matched, failed.openable],
      [citationId, false, false],
      name,
    );
  }
});

test("only a quotation in the article's own sentence is compared with the law", () => {
  // Null means that no quotation is compared, so the article needs only to have been retrieved.
  // This keeps a party's words, such as 店家说“甲”, from being checked against the law. In 和第六条“甲” the
  // quotation counts for 第五条 as well.
  const cases: [string, string | null][] = [
    ['规定：“甲。乙”', '甲。乙'],
    ['规定：\n\n> “甲”', '甲'],
    ['和第六条“甲”', '甲'],
    ['第二款写明，“甲”', '甲'],
    ['规定，提供格式条款的，应当“甲”', '甲'],
    ['的规定，应当退款，店家说“甲”', null],
    ['，商场张贴的“甲”无效', null],
    ['对此有规定。张三说“甲”', null],
    ['\n张三：“甲”', null],
    ['和合同第八条“甲”', null],
    ['无效”的抗辩与“甲”不符', null],
    [' | “甲”', null],
    ['确立了“甲”原则', null],
    ['确立了“甲”原则：“乙”', '乙'],
  ];
  // If no article were extracted, `?.` would give undefined, which is not equal to null, so the
  // rows with null can't pass by accident.
  for (const [rest, quote] of cases)
    assert.equal(extractCitedArticles(`《民法典》第五条${rest}`)[0]?.quote, quote, rest);
});

test('an inserted article (第一百二十条之一) is not mistaken for the article before it (第一百二十条)', () => {
  // The passage for 第120条 comes first and has the same law and number, so just the comparison of
  // branches makes the search go on to lc-2. 之一 and 之1 both give branch 1.
  const [item] = verifyAnswer(
    '《刑法》第一百二十条之一',
    legalCitation('刑法第120条'),
    legalCitation('刑法第120条之1', '', 'lc-2'),
  );
  assert.deepEqual([item.citation_id, item.article_no, item.article_branch], ['lc-2', 120, 1]);
});

test('retrieved passages with values of the wrong type cause no error', () => {
  const oddCitation = {
    citation_id: 'lc-1',
    document_title: '民法典第5条',
    chunk_text: { a: 1 },
    source_url: 7,
  };
  // The first passage has neither a title nor a usable id and must be passed over without an
  // exception.
  const [item] = verifyAnswer('《民法典》第5条', { citation_id: null }, oddCitation);
  // The article matches by its title, as nothing is quoted. Neither the object nor the number
  // counts as text or a link to show, so the item is not openable.
  assert.deepEqual([item.source_matched, item.openable], [true, false]);
});
