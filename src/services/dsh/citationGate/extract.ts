// Finds the articles of laws that an answer cites, each with the passage that it quotes from there.
import { hasWhiteSpace } from '../text.ts';
import { ARTICLE_NO_PATTERN, articleOf, normalizeLawName, withInnerMarks } from './normalize.ts';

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
const CASE_PAPERS = ['合同', '协议', '协议书', '章程', '判决书', '裁定书', '调解书'];
const OPENING_BRACKETS = '（(【［[〔';
const CLOSING_BRACKETS = '）)】］]〕';

/** Counted from the reference itself. */
const QUOTE_WINDOW_LENGTH = 120;
const QUOTE_PATTERN = /[“"]([^“”"]{1,200})[”"]/;

export function extractCitedArticles(answerText: unknown): CitedArticleRef[] {
  if (typeof answerText !== 'string') return [];
  const sources = namedSources(answerText);
  const refs = new Map<string, CitedArticleRef>();
  let passed = 0;
  for (const match of answerText.matchAll(ARTICLE_NO_PATTERN)) {
    while (passed < sources.length && sources[passed].position < match.index) passed += 1;
    const source = sources[passed - 1];
    if (!source?.isLaw) continue;
    const ref = citedArticle(source.name, match);
    const key = [ref.law_name, ref.article_no_raw, ref.quote ?? ''].join('|');
    if (!refs.has(key)) refs.set(key, ref);
  }
  return [...refs.values()];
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

function isCasePaper(name: string): boolean {
  const bareName = withoutBracketed(name)
    .trimEnd()
    .replace(/\.[0-9A-Za-z]{1,5}$/, '')
    .trimEnd();
  return CASE_PAPERS.some((paper) => bareName.endsWith(paper));
}

function withoutBracketed(name: string): string {
  let kept = '';
  let depth = 0;
  for (const character of name) {
    if (OPENING_BRACKETS.includes(character)) depth += 1;
    else if (CLOSING_BRACKETS.includes(character)) depth = Math.max(0, depth - 1);
    else if (depth === 0) kept += character;
  }
  return kept;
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
