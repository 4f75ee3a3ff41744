// Finds the articles of laws that an answer cites, each with the passage that it quotes from there.
import { hasWhiteSpace } from '../text.ts';
import { ARTICLE_NO_PATTERN, articleOf, normalizeLawName, withInnerMarks } from './normalize.ts';
import { CASE_PAPER, isCasePaper, isLawTitle } from './sourceTitles.ts';

export interface CitedArticleRef {
  /** As written between the book-title marks, but with 〈〉 around a name inside. */
  readonly law_name: string;
  /** Null where the numeral is none that a law could have. */
  readonly article_no: number | null;
  /** The 1 of 第一百二十条之一. */
  readonly article_branch?: number;
  readonly article_no_raw: string;
  readonly quote: string | null;
}

interface NamedSource {
  readonly position: number;
  readonly name: string;
  /** False for papers of the case itself, whose clauses are no articles of a law. */
  readonly isLaw: boolean;
}

/** The name may hold another between marks of its own. */
const NAMED_SOURCE_PATTERN = /《((?:[^《》]|《[^《》]*》)+)》/g;
const MIN_LAW_NAME_LENGTH = 2;
/** Without a name inside: explanations of laws have the whole name of the law in theirs. */
const MAX_LAW_NAME_LENGTH = 40;
const BARE_NAME_LENGTH = 20;

/** Counted from the reference itself. */
const QUOTE_WINDOW_LENGTH = 120;
/** Introduces what a contract or a party says. */
const OTHER_SPEAKER = `(?:${CASE_PAPER}\\s*第|(?:约定|主张|称|说).{0,2}[“"])`;
/** In the article's own sentence, which may go on below its colon, and before another source is named. */
const QUOTE_PATTERN = new RegExp(
  `^(?:(?!${OTHER_SPEAKER})(?:[^。！？!?；;《\\n]|(?<=[：:]\\s*)\\n))*?[“"]([^“”"]{1,200})[”"]`,
);

export function extractCitedArticles(answerText: unknown): CitedArticleRef[] {
  if (typeof answerText !== 'string') return [];
  const sources = namedSources(answerText);
  const refs = new Map<string, CitedArticleRef>();
  let passed = 0;
  let owner: NamedSource | null = null;
  let lastLaw: NamedSource | null = null;
  for (const match of answerText.matchAll(ARTICLE_NO_PATTERN)) {
    for (; passed < sources.length && sources[passed].position < match.index; passed += 1) {
      owner = sources[passed];
      if (owner.isLaw) lastLaw = owner;
    }
    const bareName = bareNameBefore(match);
    if (isCasePaper(bareName)) owner = null;
    else if (isLawTitle(bareName)) owner = lastLaw;
    if (!owner?.isLaw) continue;
    const ref = citedArticle(owner.name, match);
    const key = [ref.law_name, ref.article_no_raw, ref.quote ?? ''].join('|');
    if (!refs.has(key)) refs.set(key, ref);
  }
  return [...refs.values()];
}

/** Ends with the source that is named without marks: 合同第八条, 民法典的第五条. */
function bareNameBefore({ input, index }: RegExpExecArray): string {
  return input.slice(Math.max(0, index - BARE_NAME_LENGTH), index).replace(/[\s*的中]+$/, '');
}

/** What stands between book-title marks and may own the articles named after it, in order. */
function namedSources(answerText: string): NamedSource[] {
  const sources: NamedSource[] = [];
  for (const { 1: writtenName, index: position } of answerText.matchAll(NAMED_SOURCE_PATTERN)) {
    const name = withInnerMarks(writtenName);
    if (isCasePaper(name)) sources.push({ position, name, isLaw: false });
    else if (
      name.length >= MIN_LAW_NAME_LENGTH &&
      name.replace(/〈[^〈〉]*〉/g, '').length <= MAX_LAW_NAME_LENGTH &&
      !hasWhiteSpace(name)
    )
      sources.push({ position, name, isLaw: normalizeLawName(name) !== '' });
  }
  return sources;
}

function citedArticle(lawName: string, match: RegExpExecArray): CitedArticleRef {
  const [, numeral, branchNumeral] = match;
  const { articleNo, articleBranch } = articleOf(match);
  const quoteFrom = match.index + numeral.length;
  const window = match.input.slice(quoteFrom, quoteFrom + QUOTE_WINDOW_LENGTH);
  return {
    law_name: lawName,
    article_no: articleNo,
    ...(articleBranch !== undefined && { article_branch: articleBranch }),
    article_no_raw: `第${numeral}条${branchNumeral === undefined ? '' : `之${branchNumeral}`}`,
    quote: QUOTE_PATTERN.exec(window)?.[1] ?? null,
  };
}
