// The stand-in's library of statutes. It reads the articles from the text files in this folder.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { ARTICLE_NO_PATTERN, type Article, articleOf } from '#shared/citationGate/normalize.ts';

interface LibraryArticle extends Article {
  /** The law's full title and the article's number: 中华人民共和国民法典第一百八十八条. */
  readonly title: string;
  readonly text: string;
}

interface Law {
  /** The short name that people use, such as 民法典. */
  readonly name: string;
  readonly articles: readonly LibraryArticle[];
}

const LAWS = [readLaw('民法典', 'civilCode.txt'), readLaw('劳动合同法', 'labourContractLaw.txt')];

/** Reads a file that begins with the law's title. An empty line separates the articles. */
function readLaw(name: string, file: string): Law {
  const [title, ...articles] = readFileSync(path.join(import.meta.dirname, file), 'utf8')
    .trim()
    .split('\n\n');
  return {
    name,
    articles: articles.map((article) => {
      const [number] = article.split('\n', 1);
      const [match] = number.matchAll(ARTICLE_NO_PATTERN);
      return { ...articleOf(match), title: title + number, text: article.slice(number.length + 1) };
    }),
  };
}

/**
 * The articles for queries without an article number. The results keep this order, so more specific subjects come
 * first.
 */
const ARTICLES_BY_SUBJECT = {
  违约金: '民法典第585条',
  定金: '民法典第587条',
  违约责任: '民法典第577条',
  解除合同: '民法典第563条',
  时效中断: '民法典第195条',
  诉讼时效: '民法典第188条',
  不可抗力: '民法典第590条',
  格式条款: '民法典第496条',
  试用期工资: '劳动合同法第20条',
  试用期: '劳动合同法第19条',
  书面劳动合同: '劳动合同法第82条',
  经济补偿: '劳动合同法第47条',
};
/**
 * Matches the names of laws, such as 公司法, but not words such as 违法, 方法 and 法院. By mistake, it also matches 没有办法. Then
 * nothing is found, which is better than the wrong law.
 */
const OTHER_LAW = /(?<![违依合非无方])法(?![律条院])|条例|解释/;

/**
 * Finds articles by law and number or, if the query has no number, by subject. Returns nothing if the query names a law
 * that isn't in the library.
 */
export function findArticles(query: string, limit: number): readonly LibraryArticle[] {
  const namedLaws = LAWS.filter(({ name }) => query.includes(name));
  if (OTHER_LAW.test(query.replace(/民法典|劳动合同法/g, ''))) return [];
  const requestedArticles = [...query.matchAll(ARTICLE_NO_PATTERN)].map(articleOf);
  if (requestedArticles.length === 0)
    return Object.entries(ARTICLES_BY_SUBJECT)
      .filter(
        ([subject, article]) =>
          query.includes(subject) && namedLaws.every(({ name }) => article.includes(name)),
      )
      .flatMap(([, article]) => findArticles(article, limit))
      .slice(0, limit);
  const isRequested = (article: LibraryArticle) =>
    requestedArticles.some(
      ({ articleNo, articleBranch }) =>
        article.articleNo === articleNo && article.articleBranch === articleBranch,
    );
  return namedLaws.flatMap((law) => law.articles.filter(isRequested)).slice(0, limit);
}
