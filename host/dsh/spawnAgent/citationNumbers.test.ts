/*
 * Tests how the numbers in a sub-agent's conclusion are matched to the sources that were found.
 * `convertConclusion` runs one batch of sources through the numbering, so a case needs only a
 * text, the sources and the expected result. Distinct sources count from `start` + 1 in the order
 * of the array; with the default start, an expected `[3]` means the third source. An empty
 * expected text means that no source matched and the number was removed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createCitationNumberingRegistry, normalizeConclusionCitations } from './citationNumbers.ts';
import { createTurnCitations } from './turnCitations.ts';

const source = (document_title: string, chunk_text = '') => ({
  citation_id: 'lc-1',
  document_title,
  ...(chunk_text ? { chunk_text } : {}),
});

/**
 * Returns the conclusion with its new source numbers, followed by the titles of all sources. `citations` are the
 * sources that the sub-agent has found.
 */
function convertConclusion(text: string, citations: ReturnType<typeof source>[], start = 0) {
  const batches = [{ callId: 'c', citations }];
  const result = normalizeConclusionCitations(text, batches, createCitationNumberingRegistry(start));
  return [result.text, ...result.citations.map(({ document_title }) => document_title)];
}

test('source numbers in a conclusion are changed, or removed if the source wasn’t found', () => {
  const code = '中华人民共和国民法典';
  const found = [
    source(code, '第五百八十四条 损失赔偿额'),
    source(code, '第一千一百六十五条 行为人因过错'),
    source(`${code}第五百八十五条`, '违约金'),
  ];
  // The sources have the numbers 11, 12 and 13 here. In the first case, article 1165 begins the
  // excerpt of source 12, and article 585 is in the title of source 13. In the second, `[7]` has
  // no entry and disappears with the blank after it, while `[2024]` stays because it has more than
  // three digits. In the fourth, 第三款 is tried as article 3; no source has it, so the law's name
  // leads to 11.
  const cases: [string, string][] = [
    [
      '依据[1]，应赔偿[2]。\n\n【引用清单】\n[1] 《民法典》第一千一百六十五条\n [2] 《民法典》第 585 条',
      '依据[12]，应赔偿[13]。',
    ],
    [
      '依据[1] 与[7] 赔偿，见[2024]。<sup>[8]</sup>\n【引用清单】\n[1] 《民法典》第584条',
      '依据[11] 与赔偿，见[2024]。',
    ],
    ['依据[1]。【引用清单】\n[1] 《刑法》第一条\n[0] 《民法典》', '依据。'],
    ['依据[1]。【引用清单】\n[1] 《民法典》第三款', '依据[11]。'],
    ['没有清单的[1]保持原样。', '没有清单的[1]保持原样。'],
  ];
  for (const [text, expected] of cases) assert.equal(convertConclusion(text, found, 10)[0], expected);
  // The only source names article 585 itself, so the matching name of the law isn't enough.
  const otherArticle = convertConclusion('见[1]。【引用清单】\n[1] 《民法典》第五百七十七条', [found[2]]);
  assert.equal(otherArticle[0], '见。', 'an entry for article 577 must not lead to article 585');
});

test('a law in a sub-agent’s list of sources isn’t mistaken for a law with a longer name', () => {
  const interpretation = '最高人民法院关于适用《中华人民共和国民法典》合同编通则若干问题的解释';
  const found = [
    source('中华人民共和国劳动合同法实施条例第十条'),
    source(`${interpretation}第六十条`, '民法典第五百八十四条'),
    source('中华人民共和国劳动合同法第十条'),
    source('《中华人民共和国民法典》第五百八十四条'),
  ];
  // Words after 》 decide some cases: 损失赔偿 is a topic and is dropped, but 担保制度解释 ends in 解释 and so
  // makes the name a different one.
  const cases: [string, string][] = [
    ['《劳动合同法》第十条', '[3]'],
    ['《劳动合同法》第十条规定的书面合同', '[3]'],
    ['**《劳动合同法》第十条**', '[3]'],
    ['劳动合同法实施条例第10条/书面合同', '[1]'],
    ['《民法典》第五百八十四条', '[4]'],
    ['《民法典》损失赔偿', '[4]'],
    ['《民法典》合同编第五百八十四条', '[4]'],
    ['参见《民法典》第五百八十四条', '[4]'],
    ['《民法典》担保制度解释第五百八十四条', ''],
    ['《劳动合同法》实施条例第十条', '[1]'],
    ['《关于适用〈民法典〉合同编通则若干问题的解释》第六十条', '[2]'],
    [`《${interpretation}》第六十条`, '[2]'],
    [`《${interpretation}》第六十一条`, ''],
    ['《合同法》第十条', ''],
  ];
  for (const [entry, expected] of cases)
    assert.equal(convertConclusion(`[1]\n【引用清单】\n[1] ${entry}`, found)[0], expected, entry);
});

test('a law in a sub-agent’s list of sources also matches a part of the law, and a document the notice that publishes it', () => {
  const meetingMinutes = '全国法院民商事审判工作会议纪要';
  // In the first case, the only source is the part 合同. The entry names no part, so this one is
  // accepted although its title has no article.
  const cases: [title: string, entry: string, expected: string][] = [
    ['中华人民共和国民法典·合同编', '《民法典》第五百八十四条', '[1]'],
    ['民法典 第三编 合同', '《民法典》合同编第五百八十四条', '[1]'],
    ['中华人民共和国民法典', '民法典合同编第584条', '[1]'],
    [`最高人民法院关于印发《${meetingMinutes}》的通知`, `《${meetingMinutes}》第50条`, '[1]'],
    ['最高人民法院关于印发修改后的《民事案件案由规定》的通知', '《民事案件案由规定》', '[1]'],
    ['民法典总则编解释', '《民法典》总则编第二条', ''],
    ['全国人民代表大会常务委员会关于《中华人民共和国刑法》第九章渎职罪主体适用问题的解释', '《刑法》', ''],
  ];
  for (const [title, entry, expected] of cases)
    assert.equal(convertConclusion(`[1]\n【引用清单】\n[1] ${entry}`, [source(title)])[0], expected, title);
  const parts = ['侵权责任编', '合同编'].map((part) => source(`民法典·${part}`));
  assert.equal(convertConclusion('[1]\n【引用清单】\n[1] 《民法典·合同编》违约金', parts)[0], '[2]');
});

test('a part of the civil code in a sub-agent’s list of sources doesn’t match another part', () => {
  const [article, ...parts] = ['民法典第一百一十条', '民法典合同编', '民法典·人格权编'].map((title) =>
    source(title),
  );
  const code = source('中华人民共和国民法典', '第一百一十条');
  // In the first case, both the whole code and 人格权编 fit the entry, and the longer name wins. In
  // the fourth, the shared article 110 outweighs the part that the entry names.
  const cases: [entry: string, found: ReturnType<typeof source>[], expected: string][] = [
    ['《民法典》人格权编', [article, code, ...parts], '[4]'],
    ['《民法典》第四编 人格权/隐私权', [article, ...parts], '[3]'],
    ['《民法典》人格权编第九百九十条', [code, ...parts], '[3]'],
    ['《民法典》人格权编第一百一十条', [...parts, article], '[3]'],
    ['《民法典》人格权编第九百九十条', parts.slice(0, 1), ''],
    ['《民法典》第五百八十五条', parts.slice(0, 1), '[1]'],
    ['《民法典》侵权责任编', [article, ...parts], ''],
    ['《民法典》', [...parts, article], ''],
    ['《民法典》合同编/违约责任', [article, source('民法典第五百七十七条')], ''],
  ];
  for (const [entry, found, expected] of cases)
    assert.equal(convertConclusion(`[1]\n【引用清单】\n[1] ${entry}`, found)[0], expected, entry);
});

test('a source in a sub-agent’s list doesn’t match another article, version, court or case', () => {
  const guidance = '高级人民法院关于审理劳动争议案件若干问题的解答';
  // The two handbooks have the same title but get the numbers 8 and 9, because the key of a source
  // also contains the start of its excerpt.
  const found = [
    source('中华人民共和国公司法（2018修正）', '第四十七条 董事会会议由董事长召集'),
    source('中华人民共和国公司法（2023修订）', '第四十七条 注册资本\n第四十八条 出资。依照本法第八十八条'),
    source(`上海市${guidance}`),
    source(`江苏省高级人民法院关于印发《江苏省${guidance}》的通知`),
    source('（2024）苏05执异118号'),
    source('中华人民共和国民法典第五百八十四条'),
    source('中华人民共和国民法典第五百八十五条'),
    { ...source('员工手册（2024版）.docx', '第三条 迟到'), citation_id: 'kb-1' },
    { ...source('员工手册（2024版）.docx', '第九条 加班'), citation_id: 'kb-2' },
  ];
  // Article 88 finds nothing, because it stands in the middle of a sentence in source 2 and so
  // counts as a mere reference. 上海高院 fits 上海市高级人民法院 because all its characters occur there; 浙
  // occurs in neither issuer.
  const cases: [entry: string, expected: string][] = [
    ['《公司法》（2018年修正）第四十七条', '[1]'],
    ['《公司法》（2023年修订）第四十七条/出资', '[2]'],
    ['《公司法》第八十八条', ''],
    [`《江苏省${guidance}》`, '[4]'],
    [`上海高院《${guidance.slice('高级人民法院'.length)}》`, '[3]'],
    [`《浙江省${guidance}》`, ''],
    ['（2024）苏05执异118号执行裁定书', '[5]'],
    ['（2023）苏05执异118号', ''],
    ['《民法典》违约金', ''],
    ['《员工手册》第九条', '[9]'],
    ['《员工手册》第十条', ''],
  ];
  for (const [entry, expected] of cases)
    assert.equal(convertConclusion(`[1]\n【引用清单】\n[1] ${entry}`, found)[0], expected, entry);
});

test('documents are told apart even if their names begin with the same words', () => {
  const names = ['采购合同补充协议.docx', '采购合同.docx', '采购合同-附件一.docx', '采购合同-附件二.docx'];
  const found = names.map((name) => ({ ...source(name, '第三条 价款'), citation_id: 'kb-1' }));
  for (const [entry, expected] of [
    ['《采购合同补充协议》第三条', '[1]'],
    ['《采购合同》第三条', '[2]'],
    ['采购合同-附件二.docx', '[4]'],
  ] as const)
    assert.equal(convertConclusion(`[1]\n【引用清单】\n[1] ${entry}`, found)[0], expected, entry);
});

test('a long conclusion full of spaces or accents is processed in under two seconds', () => {
  const blanks = `${' '.repeat(200_000)}[1]\n【引用清单】\n${' '.repeat(200_000)}x\n[1]${' '.repeat(200_000)}《民法典》第${' '.repeat(200_000)}`;
  // U+0316 belongs before U+0301 in Unicode's canonical order, so normalizing such a run means
  // reordering the marks. Names are cut to 500 characters before that.
  const accents = '\u0301\u0316'.repeat(50_000);
  const page = { ...source(`网页${accents}`), citation_id: 'wc-1' };
  // Measures CPU time, in microseconds, so that waiting for other processes isn't counted.
  const started = process.cpuUsage();
  convertConclusion(`${blanks}\n[2] 民法典${accents}`, [source('民法典'), page]);
  const { user, system } = process.cpuUsage(started);
  assert.ok(user + system < 2_000_000);
});

test('a sub-agent’s sources continue the page’s numbers, and only new sources are added to the page', () => {
  const windows = createTurnCitations(() => 0);
  const shown = [source('甲'), source(' 甲'), source('乙'), source(' '), source('丙')];
  // Both 甲 are one source once the blank is trimmed, and a blank title gets no number.
  assert.deepEqual(windows.notePanelCitations('p', shown), [1, 1, 2, null, 3]);
  // 《乙》 is already shown as 2, because the key ignores 《》. 丁 and 戊 become 4 and 5, and the title
  // that isn't a string is dropped.
  windows.recordSubCitations('s', 'c', [
    source(' 丁 '),
    source('《乙》'),
    source('戊'),
    { document_title: 5 },
  ]);
  const text = '[1][2][3]【引用清单】\n[1] 丁\n[2] 乙\n[3] 戊';
  const { text: conclusion, added } = windows.renumberConclusion('p', 's', text);
  assert.equal(conclusion, '[4][2][5]');
  assert.deepEqual(
    added.map(({ document_title }) => document_title),
    ['丁', '戊'],
  );
  assert.deepEqual(windows.renumberConclusion('p', 's', text).added, [], 'sources are returned only once');

  windows.clearShownCitations('p');
  const many = Array.from({ length: 130 }, (_, index) => source(`第${index}号`));
  windows.recordSubCitations('s', 'c', many.slice(0, 100));
  // Only 20 of these 30 sources are still accepted, since the limit of 120 counts all batches of a
  // sub-session together.
  windows.recordSubCitations('s', 'd', many.slice(100));
  assert.equal(windows.renumberConclusion('p', 's', '').added.length, 120);
});
