/*
 * Runs `findArticles` on the library's own text files with a table of queries, and compares the
 * best title and, where given, the number of results.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findArticles } from './statutes.ts';

test('articles are found by number or by subject, and nothing is found for an unknown article or law', () => {
  // The query about 第47条 also contains 违法, 依法, 合法 and 方法, none of which may pass for another law.
  const cases: [query: string, best: string | undefined, count?: number][] = [
    ['违约金过高，民法典第585条怎么规定？', '中华人民共和国民法典第五百八十五条', 1],
    ['《劳动合同法》第三十九条、第四十条', '中华人民共和国劳动合同法第三十九条', 2],
    ['违约金过高，法律规定怎么调整？', '中华人民共和国民法典第五百八十五条'],
    ['公司违法解除，不依法赔偿，劳动合同法第47条的计算方法合法吗', '中华人民共和国劳动合同法第四十七条', 1],
    ['试用期最长多久', '中华人民共和国劳动合同法第十九条'],
    ['《民法典》 第1300条 违约金', undefined, 0],
    ['民法典第585条之一', undefined, 0],
    ['公司法第39条', undefined, 0],
    ['《劳动合同法实施条例》第7条', undefined, 0],
    ['民法典担保制度解释第3条', undefined, 0],
    ['公司法怎么规定违约责任', undefined, 0],
    ['管理办法怎么规定违约责任', undefined, 0],
    ['离婚财产分割的法律规定', undefined, 0],
  ];
  for (const [query, best, count] of cases) {
    const found = findArticles(query, 5);
    // With no result, the title is undefined, as in the table.
    assert.equal(found[0]?.title, best, query);
    if (count !== undefined) assert.equal(found.length, count, query);
  }
});
