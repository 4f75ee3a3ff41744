/*
 * Runs short answers through the citation gate and checks what it reports, which repairs it asks
 * for, and what the user and the log get to see. Most tests go through `runGate`, which stands
 * between the pipeline and the repairs of a case and records each request. Other tests call the
 * verifier, the query builder or the web source check directly. The last test feeds long repeated
 * texts to the whole path to catch patterns that backtrack.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../../../../host/common/testSpeed.ts';
import { citationGatePartialNotice } from './copy.ts';
import {
  buildCitationRepairQueries,
  type CitationGateInput,
  runCitationGatePipeline,
} from './orchestrator.ts';
import { redactReportForLog } from './reportForLog.ts';
import { verifyCitations } from './verifier.ts';
import { verifyWebSources } from './webSourceGate.ts';

/**
 * The default id starts with 'lc-', the prefix by which `isLegalCitation` recognizes a legal
 * passage.
 */
const legalCitation = (title: string, chunk = '', id = 'lc-1') => ({
  citation_id: id,
  document_title: title,
  chunk_text: chunk,
});

/** Runs the citation gate and records which repairs it requests. */
async function runGate(answerText: string, repairs: Partial<CitationGateInput> = {}) {
  const requestedRepairs: string[] = [];
  const { rewrite, supplementRetrieval } = repairs;
  const result = await runCitationGatePipeline({
    turnId: 't1',
    answerText,
    retrieved: [],
    ...repairs,
    // Both callbacks must come after `...repairs`, or those of the case would replace them and
    // nothing would be recorded. They record the request first, so a repair that throws is listed
    // too. A repair that the case doesn't define returns null.
    rewrite: async (report) => {
      requestedRepairs.push('rewrite');
      return rewrite ? rewrite(report) : null;
    },
    supplementRetrieval: async (request) => {
      // Each query becomes an entry of its own, so the list shows the queries and 'rewrite' in the
      // order in which they were requested.
      requestedRepairs.push(...request.queries);
      return supplementRetrieval ? supplementRetrieval(request) : null;
    },
  });
  const { outcome, terminalState, unverifiableCount, report } = result;
  return { requestedRepairs, result: [outcome, terminalState, unverifiableCount, report.attempts], report };
}

test('citations are checked at most twice, and a search is tried before a rewrite', async () => {
  const fail = async () => {
    throw new Error('offline');
  };
  const query = '《民法典》 第5条';
  // Each case holds its name, the answer, the repairs, the expected requests and the expected
  // result: outcome, terminal state, number of unverifiable citations, and checks made. If the
  // search returns only article 6, the second check is used up and no rewrite follows. If both
  // repairs throw, there is no new text or source to check, so the count stays at 1.
  const cases: [string, string, Partial<CitationGateInput>, string[], unknown[]][] = [
    ['nothing cited', '您好', {}, [], ['pass', 'completed', 0, 1]],
    [
      'the search finds the article',
      '《民法典》第五条',
      { supplementRetrieval: async () => [legalCitation('民法典第5条')] },
      [query],
      ['fixed', 'completed', 0, 2],
    ],
    [
      'the search finds another article',
      '《民法典》第五条',
      { supplementRetrieval: async () => [legalCitation('民法典第6条')] },
      [query],
      ['fail', 'partial', 1, 2],
    ],
    [
      'the search finds nothing, so the answer is rewritten',
      '《民法典》第五条',
      { supplementRetrieval: async () => [], rewrite: async () => '没有引用' },
      [query, 'rewrite'],
      ['fixed', 'completed', 0, 2],
    ],
    [
      'both repairs fail',
      '《民法典》第五条',
      { supplementRetrieval: fail, rewrite: fail },
      [query, 'rewrite'],
      ['fail', 'partial', 1, 1],
    ],
    ['no article to search for', '据公开报道，如此', {}, ['rewrite'], ['fail', 'partial', 1, 1]],
  ];
  for (const [name, answer, repairs, asked, result] of cases) {
    const run = await runGate(answer, repairs);
    assert.deepEqual([run.requestedRepairs, run.result], [asked, result], name);
  }
});

test('unverified articles are searched with one query for each law, and at most four queries', () => {
  const answerText =
    '《民法典》第五条“甲，乙”，《中华人民共和国民法典》第六条之一。《刑法》第1百条、第二十条。《公司法》第1条《证券法》第2条《票据法》第3条';
  // Both spellings of 民法典 normalize to the same key, so articles 5 and 6之1 share a query. 第1百条
  // mixes two kinds of numerals, has no valid number and is left out. 票据法 is the fifth law and
  // falls to the limit of four queries.
  const report = verifyCitations({ turnId: 't1', answerText, retrieved: [], attempts: 1 });
  assert.deepEqual(buildCitationRepairQueries(report), [
    '《民法典》 第5条 第6条之1',
    '《刑法》 第20条',
    '《公司法》 第1条',
    '《证券法》 第2条',
  ]);
});

test('titles of case documents are not sent to the legal search', async () => {
  const title = '最高人民法院关于适用《民法典》的解释（二）（2020修正）';
  const { requestedRepairs } = await runGate(
    `《张三借款确认函》第三条“李四欠款”，《张三还款计划》第二条“分期”，《${title}》第一条`,
  );
  // The name inside the title is now in 〈〉, while the remarks in brackets are kept. The search
  // returns null here, so a rewrite is requested next.
  assert.deepEqual(requestedRepairs, [
    '《最高人民法院关于适用〈民法典〉的解释（二）（2020修正）》 第1条',
    'rewrite',
  ]);

  const laws = [
    '融资担保公司监督管理条例',
    '关于适用〈中华人民共和国公司法〉若干问题的规定',
    '工伤认定办法',
    '全国法院民商事审判工作会议纪要',
  ];
  const ownRules = [
    '远山公司奖惩办法',
    '关于远山集团考勤的规定',
    '远山证券公司行为规则',
    '奖惩规定（远山医院）',
    '最高人民法院关于远山公司破产的批复',
    '最高人民法院关于张三诉李四案的裁定',
  ];
  // The organizations' own rules come first and the laws fill the limit of four queries exactly.
  // If one of these rules were searched, it would push a law out of the list.
  const { requestedRepairs: searches } = await runGate(
    [...ownRules, ...laws].map((name) => `《${name}》第一条`).join('，'),
  );
  assert.deepEqual(searches, [...laws.map((name) => `《${name}》 第1条`), 'rewrite']);
});

test('an answer fails if it refers to web sources that its turn did not find', () => {
  const source = { citation_id: 'wc-1', source_url: 'https://example.com/A?b=1' };
  // Each case holds the answer, the web sources found, the URLs expected to be unmatched, and
  // whether the check passes. The first URL differs from its source in letter case and is followed
  // by a full stop, but still matches. 媒体报道称 names no URL, so it fails with an empty list if the
  // turn found no web source.
  const cases: [string, object[], string[], boolean][] = [
    ['见 https://example.com/a?b=1.', [source], [], true],
    [
      '见（https://example.com/a?b=1）和 https://other.example/x，',
      [source],
      ['https://other.example/x'],
      false,
    ],
    ['见 HTTPS://other.example', [], [], true],
    ['媒体报道称', [], [], false],
    ['媒体报道称', [source], [], true],
  ];
  for (const [answerText, webCitations, unmatched, isOk] of cases) {
    const check = verifyWebSources({ answerText, webCitations, legalCitations: [] });
    assert.deepEqual([check.unmatched_urls, check.ok], [unmatched, isOk], answerText);
  }
});

test('the notice says whether sources are missing or contradict the answer', async () => {
  // Article 5 is found with the text 甲, so quoting 乙 from it is a difference. Nothing was
  // retrieved for 刑法, so its source is missing. A failed retrieval changes the notice only in the
  // second situation.
  const retrieved = [legalCitation('民法典第5条', '甲')];
  const mismatched = '《民法典》第五条“乙”';
  const unmatched = '《刑法》第一条';
  const cases: [string, boolean, string][] = [
    [mismatched, true, '有 1 处法条引用与权威检索结果不一致，已按未通过处理'],
    [unmatched, false, '有 1 处法条引用未能在本轮检索结果中核验，回答仅供参考，可重新生成获取更完整检索'],
    [unmatched, true, '法条检索本次未成功，回答基于联网等其它资料，法条引用未能核验，可点击重新生成重试'],
    [
      `${mismatched}${unmatched}`,
      false,
      '有 1 处法条引用与权威检索结果不一致，另有 1 处未能在本轮检索结果中核验，回答仅供参考，可重新生成获取更完整检索',
    ],
    ['据公开报道', false, '本轮有 1 处引用未通过核验，请谨慎参考'],
  ];
  for (const [answer, legalRetrievalFailed, notice] of cases) {
    const { report } = await runGate(answer, { retrieved });
    assert.equal(citationGatePartialNotice({ report, legalRetrievalFailed }), notice);
  }
});

test('the log contains no laws, quotations or URLs of the answer', async () => {
  const { report } = await runGate('《刑法》第三条“张三”见 https://example.com/secret');
  const logged = JSON.stringify(redactReportForLog(report));
  assert.doesNotMatch(logged, /刑法|张三|example/);
  // Article number, verdict and the number of unmatched URLs remain in the log, so a failure can
  // still be traced without the answer's text.
  assert.match(logged, /"article_no":3,.*"verdict":"fail".*"unmatched_urls":1/);
});

test('checking a long answer takes only linear time', async () => {
  // Many of these pieces begin something that `extract.ts` looks for and break off before its end,
  // such as '《甲》（简称', where a short name of at least two characters would have to follow.
  const runs = [
    '字',
    'a',
    '第',
    '《',
    '（',
    '.',
    ' ',
    '"',
    '一',
    '《民法典》第一条“一”',
    '\n- 民法典第一条“一”原则',
    '第 一 ',
    'https://',
    '合同（',
    '合同-',
    '第一条规定，',
    '\n第一',
    '\n ',
    '《甲《乙》',
    '《甲》（',
    '《甲》（简称',
    '修改',
  ];
  await assertLinearForRepeats(runs, 100_000, async (answer) => {
    // The long text is also the title and the content of the retrieved passage, so parsing titles
    // and comparing quotations are timed too. The second run puts it inside a law's name and a
    // URL.
    await runGate(`《民法典》第${answer}`, { retrieved: [legalCitation(`民法典${answer}`, answer)] });
    await runGate(`《${answer}法》第一条 https://${answer}x`);
  });
});
