// The stand-in's public library of statutes: the articles that the text files hold, in their exact words.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import {
  ARTICLE_NO_PATTERN,
  type Article,
  articleOf,
} from '../../../src/services/dsh/citationGate/normalize.ts';
import { bestMatches } from './find.ts';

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

/** Whoever asks for articles by number gets these and no others, be there such articles or not. */
export function findArticles(query: string, limit: number): readonly LibraryArticle[] {
  const named = LAWS.filter(({ name }) => query.includes(name));
  const articles = (named.length > 0 ? named : LAWS).flatMap((law) => law.articles);
  const numbers = [...query.matchAll(ARTICLE_NO_PATTERN)].map(articleOf);
  if (numbers.length === 0) return bestMatches(query, articles, limit);
  const isAskedFor = (article: LibraryArticle) =>
    numbers.some(
      ({ articleNo, articleBranch }) =>
        article.articleNo === articleNo && article.articleBranch === articleBranch,
    );
  return articles.filter(isAskedFor).slice(0, limit);
}
