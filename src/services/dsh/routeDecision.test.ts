/*
 * Checks prompt recognition and capability lookup on real Chinese phrases, calling the tables and
 * functions directly. A prompt counts as recognised when one pattern of a list is found in it, so
 * the cases sit close to the limits of gaps, word order and sentence ends. The last test runs the
 * pattern lists over repeated text to check how the matching time grows.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../../../host/common/testSpeed.ts';
import {
  DSH_AGENT_LEGAL_INTENT_PATTERNS,
  DSH_CAPABILITY_RULES,
  DSH_LEGAL_DOMAIN_PATTERNS,
  DSH_WEB_SEARCH_INTENT_PATTERNS,
  DSH_WORKSPACE_LIST_INTENT_PATTERNS,
  DSH_WORKSPACE_READ_INTENT_PATTERNS,
  DSH_WORKSPACE_SYNTHESIS_INTENT_PATTERNS,
  dshCapabilityNameOf,
  dshCapabilityRiskOf,
} from './routeDecision.ts';

/**
 * The patterns are compiled without the g flag, so test() keeps no position between calls and the
 * same RegExp can be reused for each prompt.
 */
const matchesAny = (patterns: readonly RegExp[], prompt: string) =>
  patterns.some((pattern) => pattern.test(prompt));

test('capabilities are looked up by their exact id', () => {
  // Case and spaces count. "constructor" shows that a name inherited by plain objects isn't taken
  // for a capability.
  assert.deepEqual(
    [
      'legal.contract.review',
      'legal.general.qa',
      'Legal.contract.review',
      'legal.contract.review ',
      'constructor',
    ].map((id) => [dshCapabilityNameOf(id), dshCapabilityRiskOf(id)]),
    [
      ['合同审核', 'high'],
      ['通用问答', 'low'],
      ['', null],
      ['', null],
      ['', null],
    ],
  );
});

test('a prompt matches the capabilities whose keywords it contains', () => {
  // The first two prompts have 8 and 9 characters between 合同 and 审核, and the rule allows 8. In
  // 查一下民法典和类案 the gap after 查 is 6, over the limit of 4, but the alternative 查一下 leaves 民法典和,
  // which is exactly 4.
  const cases: [prompt: string, capabilities: string[]][] = [
    ['合同一二三四五六七八审核', ['legal.contract.review']],
    ['合同一二三四五六七八九审核', []],
    ['合同\n审核', []],
    ['帮我起草一份催款的法律文书', ['legal.document.write']],
    ['这案复盘一下', ['legal.case.retrospective']],
    ['诉讼风排查', ['legal.lawsuit.due-diligence']],
    ['查一下民法典和类案', ['legal.law.search', 'legal.case.search']],
    ['把这份材料匿名化', ['legal.file.desensitization']],
    ['今天天气如何', []],
  ];
  for (const [prompt, capabilities] of cases) {
    // filter keeps the order of the table, so expected ids must be listed in that order, too.
    const found = DSH_CAPABILITY_RULES.filter((rule) => matchesAny(rule.patterns, prompt));
    assert.deepEqual(
      found.map((rule) => rule.capabilityId),
      capabilities,
      prompt,
    );
  }
});

test('what the user wants is recognised from his words, but not if they are in different sentences', () => {
  const cases: [patterns: readonly RegExp[], recognised: string[], others: string[]][] = [
    [
      DSH_LEGAL_DOMAIN_PATTERNS,
      ['诉讼时效', '时效多久', '交通事故责任', '物业费', '拒不执行'],
      ['时效性', '交通事故', '执行'],
    ],
    [DSH_AGENT_LEGAL_INTENT_PATTERNS, ['法律风险', '行政处罚法', '搜一些判例'], ['法律', '行政处罚']],
    [
      DSH_WORKSPACE_LIST_INTENT_PATTERNS,
      ['工作空间里有哪些文件', '给我文件清单'],
      ['工作空间。有哪些？文件'],
    ],
    [
      DSH_WORKSPACE_READ_INTENT_PATTERNS,
      ['帮我看看工作空间里的那份合同', '总结一下这份判决书'],
      ['总结！合同'],
    ],
    [DSH_WORKSPACE_SYNTHESIS_INTENT_PATTERNS, ['结合工作空间的资料写报告'], ['结合工作空间写报告']],
    [DSH_WEB_SEARCH_INTENT_PATTERNS, ['最近的立法动态', '上网查资料'], ['目前的政策', '现在的规定']],
  ];
  for (const [patterns, recognised, others] of cases) {
    for (const prompt of recognised) assert.equal(matchesAny(patterns, prompt), true, prompt);
    for (const prompt of others) assert.equal(matchesAny(patterns, prompt), false, prompt);
  }
});

test('the time for matching a prompt grows only linearly with its length', async () => {
  const tables = [
    DSH_AGENT_LEGAL_INTENT_PATTERNS,
    DSH_WORKSPACE_READ_INTENT_PATTERNS,
    DSH_LEGAL_DOMAIN_PATTERNS,
  ];
  // The repeated text has beginnings such as 读一下 and 查 but no word for a file, so the read
  // patterns find no early match and must scan all of it.
  await assertLinearForRepeats(['读一下这个工作空间里的法律查写合'], 96_000, (prompt) => {
    for (const patterns of [...tables, ...DSH_CAPABILITY_RULES.map((rule) => rule.patterns)])
      matchesAny(patterns, prompt);
  });
});
