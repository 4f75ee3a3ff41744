// Finds the articles of laws that an answer cites, with the text that it quotes from each article.
import { hasWhiteSpace } from '../simpleValues.ts';
import { ARTICLE_NO_PATTERN, articleOf, normalizeLawName, withInnerMarks } from './normalize.ts';
import { CASE_PAPER_ENDING, isCasePaper } from './sourceTitles.ts';

export interface CitedArticleRef {
  /** The law's name as written in 《》, without an article at its end. A name inside it is put in 〈〉. */
  readonly law_name: string;
  /** Null if the number isn't valid, such as 第1百条. */
  readonly article_no: number | null;
  /** The number after 之: 1 in 第一百二十条之一. */
  readonly article_branch?: number;
  readonly article_no_raw: string;
  readonly quote: string | null;
}

interface Law {
  readonly name: string;
  readonly key: string;
}

/**
 * The law or document to which an article belongs. An "unknown law" is one that the answer hasn't named in 《》: its
 * articles are left out.
 */
type LawOrDocument = Law | 'document' | 'unknown law';

/** A name in 《》. It may contain another name in 《》. A short name may follow it: （以下简称《…》）. */
const MARKED_NAME =
  '《(?<name>(?:[^《》\\n]|《[^《》\\n]*》)+?)' +
  // The name ends at 》, or before an article inside the marks: 《民法典第五百条》.
  `(?:(?=${ARTICLE_NO_PATTERN.source}》)|》` +
  '(?:[（(](?:[^《》（）()]|[）)][（(]){0,40}?[简下]称[为：]?[《“"]*(?<shortName>[^《》“”"）)]{2,40}))?)';
/** A sign that the answer is about the clauses of a contract: 甲方, 本合同, 将第八条改为, 第5.2条. */
const CONTRACT_HINT =
  '(?<contractHint>[甲乙]方|本(?:合同|协议|章程)|' +
  `(?:[把将]|修改|删除)(?=${ARTICLE_NO_PATTERN.source})|第\\s*\\d+(?:\\.\\d+)+\\s*条)`;
/** The end of a phrase. The characters 、 and ； don't end a phrase, because they separate the articles of one law. */
const PHRASE_END = '(?<phraseEnd>[，。！？!?|\\n])';
/** A line or table cell that begins with 第一条 is taken for the start of a contract. */
const CONTRACT_START = '(?=(?<=[|\\n])[^\u4e00-\u9fff]{0,9}(?<firstClause>第\\s*[一1]\\s*条)|)';
const TOKEN = new RegExp(
  [ARTICLE_NO_PATTERN.source, MARKED_NAME, CONTRACT_HINT, PHRASE_END + CONTRACT_START].join('|'),
  'g',
);
/** Numbers up to this one are "low": contracts and judicial interpretations seldom have more articles. */
const MAX_LOW_ARTICLE_NUMBER = 100;

const MIN_LAW_NAME_LENGTH = 2;
/**
 * Counted without names in 〈〉: a judicial interpretation's title may contain the full name of the law that it explains.
 */
const MAX_LAW_NAME_LENGTH = 40;
const INNER_NAME = /〈[^〈〉]*〉/g;
/** Including names in 〈〉. Longer texts in 《》 aren't titles, and normalizing them could take minutes. */
const MAX_TITLE_LENGTH = 200;

const MAX_UNMARKED_NAME_LENGTH = 20;
/** Characters that may stand between a name and its article: 合同中的**第八条**. */
const BEFORE_ARTICLE = /[- \u3000*`”的中里]+$/;
/** The end of a document's name that isn't in 《》: 采购合同, 采购合同终稿, 采购合同v3, 员工奖惩办法.docx. */
const UNMARKED_DOCUMENT = new RegExp(`(?:${CASE_PAPER_ENDING}|[稿版]|[A-Za-z]\\w*)$`);
const LAW_KINDS =
  '法|条例|细则|办法|规定|解释|规则|(?<=民法)[通总]则|纪要|公约|意见|决定|通知|批复|指引|修正案|草案';
/** The end of a law's name: its kind, with numbers or remarks after it, such as 解释一, 规定（二）, 规定（二）（2020修正）. */
const LAW_ENDING = new RegExp(`(${LAW_KINDS})典?(?:[一二三四五]|[（(][^（）()]*[）)])*$`);
/** Words that refer to the law of this kind that was named last: 该法, 同法, 该办法, 上述解释, or 公约 without a name. */
const BACK_REFERENCE = new RegExp(
  `(?:本(?=法)|[该述]|(?<!合)同一?|^|[\\s*、；：（(]|根据|违反|[依按和与及见][据照]?)(${LAW_KINDS})$`,
);

/** A quotation must end within this many characters, counted from its article's number. */
const QUOTE_WINDOW_LENGTH = 120;
/** “买卖不破租赁”原则 is a term and not a quotation from the law. */
const QUOTED_TERM = /[“"][^“”"]+[”"](?=原则|制度|规则)/g;
const FIRST_QUOTATION = /^([^“”"]*)[“"]+([^“”"]+)[”"]/;
/**
 * The end of the sentence about an article. A line break after a colon isn't an end: the quotation may follow on its
 * own line.
 */
const SENTENCE_END = new RegExp(`[。！？!?；;《|]|(?<![：:]\\s*)\\n|${CASE_PAPER_ENDING}第`);
/**
 * The text between an article and the quotation from it. It has no comma except as its last character. But after 规定，
 * (not after 的规定，), any text may follow.
 */
const BETWEEN_ARTICLE_AND_QUOTE = /^[^，,]*(?:[，,]|(?<!的)规定[，,].*)?$/s;

/**
 * Returns the articles that an answer cites, each with its law: the law named before the article in the same phrase, or
 * else the law that the answer named last. Laws that the answer hasn't named in 《》 are left out.
 *
 * After the first sign of a contract, an article with a low number may be a clause. It is then also left out if its
 * phrase names no law.
 */
export function extractCitedArticles(answerText: unknown): CitedArticleRef[] {
  if (typeof answerText !== 'string') return [];
  const refs = new Map<string, CitedArticleRef>();
  const laws = new Map<string, Law>();
  const lastLawByKind = new Map<string | undefined, Law>();
  let lawNamedLast: Law | undefined;
  let namedInPhrase: LawOrDocument | undefined;
  let isAboutContract = false;
  let lastTokenEnd = 0;

  for (const match of answerText.matchAll(TOKEN)) {
    const { name, shortName, contractHint, phraseEnd, firstClause } = match.groups ?? {};
    const textBefore = answerText.slice(lastTokenEnd, match.index);
    lastTokenEnd = match.index + match[0].length;
    if (contractHint || firstClause) isAboutContract = true;
    if (phraseEnd) namedInPhrase = undefined;
    else if (name) namedInPhrase = resolveNameInTitleMarks(name, shortName, laws) ?? namedInPhrase;
    else if (!contractHint) {
      namedInPhrase = resolveUnmarkedName(textBefore, laws, lastLawByKind) ?? namedInPhrase;
      const isLow = (articleOf(match).articleNo ?? 0) <= MAX_LOW_ARTICLE_NUMBER;
      const source = namedInPhrase ?? (isLow && isAboutContract ? 'document' : lawNamedLast);
      if (typeof source === 'object') {
        const ref = citedArticle(source.name, match);
        const key = [ref.law_name, ref.article_no_raw, ref.quote ?? ''].join('|');
        if (!refs.has(key)) refs.set(key, ref);
      } else if (isLow && source !== 'unknown law') isAboutContract = true;
    }
    if (typeof namedInPhrase === 'object') {
      lawNamedLast = namedInPhrase;
      lastLawByKind.set(LAW_ENDING.exec(namedInPhrase.name)?.[1], namedInPhrase);
    }
  }
  return [...refs.values()];
}

/** Returns the law or document that a name in 《》 refers to, or undefined if the text can't be such a name. */
function resolveNameInTitleMarks(
  writtenName: string,
  shortName: string | undefined,
  laws: Map<string, Law>,
): LawOrDocument | undefined {
  if (writtenName.length > MAX_TITLE_LENGTH) return undefined;
  const name = withInnerMarks(writtenName);
  if (isCasePaper(name) || isCasePaper(shortName ?? '')) return 'document';
  if (name.replace(INNER_NAME, '').length > MAX_LAW_NAME_LENGTH || hasWhiteSpace(name)) return undefined;
  const key = normalizeLawName(name);
  if (key.length < MIN_LAW_NAME_LENGTH) return undefined;
  const known = laws.get(key);
  // If this is the short name of a known law, the law keeps its full name.
  const law = known && known.key !== key ? known : { name, key };
  laws.set(key, law);
  if (shortName) laws.set(normalizeLawName(shortName), law);
  return law;
}

/** Returns the law or document that `text` names at its end without 《》, such as 民法典, 该法 or 合同. */
function resolveUnmarkedName(
  text: string,
  laws: ReadonlyMap<string, Law>,
  lastLawByKind: ReadonlyMap<string | undefined, Law>,
): LawOrDocument | undefined {
  const name = text.slice(-MAX_UNMARKED_NAME_LENGTH).replace(BEFORE_ARTICLE, '');
  if (UNMARKED_DOCUMENT.test(name)) return 'document';
  const reference = BACK_REFERENCE.exec(name);
  if (reference) return lastLawByKind.get(reference[1]) ?? 'unknown law';
  const key = normalizeLawName(name);
  for (let start = 0; start < key.length; start += 1) {
    const law = laws.get(key.slice(start));
    if (law) return law;
  }
  return LAW_ENDING.test(name) ? 'unknown law' : undefined;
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
    quote: findArticleQuote(window),
  };
}

/** Returns the first quotation in `text`, or null if it isn't in the article's own sentence. */
function findArticleQuote(text: string): string | null {
  const [, between, quote] = FIRST_QUOTATION.exec(text.replace(QUOTED_TERM, '')) ?? [];
  return quote && !SENTENCE_END.test(between) && BETWEEN_ARTICLE_AND_QUOTE.test(between) ? quote : null;
}
