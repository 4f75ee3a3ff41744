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
  /** Empty for papers of the case itself, whose clauses are no articles of a law. */
  readonly lawKey: string;
}

/** The name may hold another between marks of its own. */
const NAMED_SOURCE_PATTERN = /《((?:[^《》]|《[^《》]*》)+)》/g;
const MIN_LAW_NAME_LENGTH = 2;
/** Without a name inside: explanations of laws have the whole name of the law in theirs. */
const MAX_LAW_NAME_LENGTH = 40;
/** A longer one is no law's name, and a text of nothing but accents would take seconds to compare. */
const INNER_NAME = /〈[^〈〉]{0,100}〉/g;
const BARE_NAME_LENGTH = 20;
/** Without marks: 刑法, but not 该法, 同法 or 该办法, which mean the law that was named last. */
const OTHER_LAW = /(?<![该本此述办]|(?<!合)同)(?:法典?|条例)$/;
/** Only clauses of a draft are changed: 将第八条改为…… */
const DRAFTING = /(?:将|把|修改|删除)$/;
const ITEM_MARKS = '#>*+()（）.、\\d一二三四五六七八九十-';
/** Up to an article that opens an item of a list, a heading or a table's cell, or stands there in brackets. */
const ITEM_START = new RegExp(`(?:\\||\\n\\s*[${ITEM_MARKS}])(?:[${ITEM_MARKS}\\s]*|[^\\n|《]*[(（])$`);

/** Counted from the reference itself. */
const QUOTE_WINDOW_LENGTH = 120;
/** Introduces what a contract or a party says, or a term of the trade. */
const SPEAKING = '约定|载|写|改为|主张|认为|表示|承认|出具|称|说|所谓';
const OTHER_SPEAKER = `(?:${CASE_PAPER}[\\s*的中]*第|(?:${CASE_PAPER}|${SPEAKING}).{0,2}[“"])`;
/** The article itself speaks: 第五百八十五条第二款写明：“…… */
const OWN_WORDS = '.?条(?:之.)?(?:第.{1,3}[款项])?(?:明确|也|还)?[写载][明有道]?[：:，,]?(?=[“"])';
/** Stands behind a term: “买卖不破租赁”原则. */
const TERM_END = '(?:原则|制度|规则)';
/** In the article's own sentence, which may go on below its colon, and before another source is named. */
const QUOTE_PATTERN = new RegExp(
  `^(?:${OWN_WORDS})?(?:(?!${OTHER_SPEAKER})(?:[^。！？!?；;《|\\n“”"]|[“"][^“”"]+[”"]${TERM_END}|(?<=[：:]\\s*)\\n))*?` +
    `[“"]([^“”"]{1,200})[”"](?!${TERM_END})`,
);

export function extractCitedArticles(answerText: unknown): CitedArticleRef[] {
  if (typeof answerText !== 'string') return [];
  const sources = namedSources(answerText);
  const refs = new Map<string, CitedArticleRef>();
  const laws = new Map<string, NamedSource>();
  let passed = 0;
  let owner: NamedSource | null = null;
  let lastLaw: NamedSource | null = null;
  /** Whether the owner's articles stand in a list below its name. The first one tells. */
  let isListed: boolean | null = null;
  for (const match of answerText.matchAll(ARTICLE_NO_PATTERN)) {
    for (; passed < sources.length && sources[passed].position < match.index; passed += 1) {
      owner = sources[passed];
      isListed = null;
      if (owner.lawKey === '') continue;
      lastLaw = owner;
      laws.set(owner.lawKey, owner);
    }
    const before = match.input.slice(Math.max(0, match.index - BARE_NAME_LENGTH), match.index);
    // Ends with the source that is named without marks: 合同第八条, 民法典的第五条.
    const bareName = before.replace(/[\s*的中]+$/, '');
    const opensItem = ITEM_START.test(before);
    if (isCasePaper(bareName) || DRAFTING.test(bareName)) owner = null;
    else if (isLawTitle(bareName)) {
      owner = lawAtEnd(bareName, laws) ?? (OTHER_LAW.test(bareName) ? null : lastLaw);
      isListed = false;
    }
    // After a law that was cited in passing, the next item is about the next clause of the contract.
    else if (opensItem && isListed === false) owner = null;
    isListed ??= opensItem;
    if (!owner?.lawKey) continue;
    const ref = citedArticle(owner.name, match);
    const key = [ref.law_name, ref.article_no_raw, ref.quote ?? ''].join('|');
    if (!refs.has(key)) refs.set(key, ref);
  }
  return [...refs.values()];
}

function lawAtEnd(bareName: string, laws: ReadonlyMap<string, NamedSource>): NamedSource | undefined {
  const key = normalizeLawName(bareName);
  for (let start = 0; start < key.length; start += 1) {
    const law = laws.get(key.slice(start));
    if (law) return law;
  }
}

/** What stands between book-title marks and may own the articles named after it, in order. */
function namedSources(answerText: string): NamedSource[] {
  const sources: NamedSource[] = [];
  for (const { 1: writtenName, index: position } of answerText.matchAll(NAMED_SOURCE_PATTERN)) {
    const name = withInnerMarks(writtenName);
    if (isCasePaper(name)) sources.push({ position, name, lawKey: '' });
    else if (
      name.length >= MIN_LAW_NAME_LENGTH &&
      name.replace(INNER_NAME, '').length <= MAX_LAW_NAME_LENGTH &&
      !hasWhiteSpace(name)
    )
      sources.push({ position, name, lawKey: normalizeLawName(name) });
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
