// The stand-in's public library of statutes: the articles that the text files hold, in their exact words.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import {
  ARTICLE_NO_PATTERN,
  type Article,
  articleOf,
} from '../../../src/services/dsh/citationGate/normalize.ts';

interface LibraryArticle extends Article {
  /** The law with the article's number, as the article calls itself. */
  readonly title: string;
  readonly text: string;
}

interface Law {
  /** How people call it. */
  readonly name: string;
  readonly articles: readonly LibraryArticle[];
}

const LAWS = [readLaw('民法典', 'civilCode.txt'), readLaw('劳动合同法', 'labourContractLaw.txt')];

/** A file begins with the law's title; a blank line stands before each article. */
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

/** What the library has articles on. The more special comes first. */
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
/** 公司法, and 没有办法 as well: rather nothing than the wrong law. 违法, 计算方法 and 法院 name none. */
const OTHER_LAW = /(?<![违依合非无方])法(?![律条院])|条例|解释/;

/** By number from the law that is named, else on the subjects; nothing where another law is named. */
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
