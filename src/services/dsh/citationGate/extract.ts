// Finds the articles of laws that an answer cites, each with the passage that it quotes from there.
import { hasWhiteSpace } from '../text.ts';
import { ARTICLE_NO_PATTERN, articleOf, normalizeLawName, withInnerMarks } from './normalize.ts';
import { CASE_PAPER, CASE_PAPER_DRAFT, isCasePaper } from './sourceTitles.ts';

export interface CitedArticleRef {
  /** As written between the book-title marks, but with 〈〉 around a name inside, and without an article at the end. */
  readonly law_name: string;
  /** Null where the numeral is none that a law could have. */
  readonly article_no: number | null;
  /** The 1 of 第一百二十条之一. */
  readonly article_branch?: number;
  readonly article_no_raw: string;
  readonly quote: string | null;
}

interface Law {
  readonly name: string;
  readonly key: string;
}

/** Clauses of a paper of the case are no articles. Those of a law that never stood between marks are left out. */
type Owner = Law | 'paper' | 'other law';

/** A law's short name counts as a second one: 《……规定》（以下简称《民间借贷规定》）. */
interface NamedSource {
  readonly position: number;
  readonly key: string;
  readonly owner: Law | 'paper';
}

/** Only papers number like this: 第5.2条. */
const NUMBERED = new RegExp(`${ARTICLE_NO_PATTERN.source}|第\\s*(\\d+)(?:\\.\\d+)+\\s*条`, 'g');
/** The name may hold another between marks of its own, and a short name may follow in brackets. */
const NAMED_SOURCE_PATTERN =
  /《((?:[^《》]|《[^《》]*》)+)》(?:[（(](?:[^《》（）()]|[）)][（(]){0,40}?[简下]称[为：]?[《“"]*([^《》“”"）)]{2,40}))?/g;
/** 《民法典第五百条》 */
const ARTICLE_AT_END = new RegExp(`${ARTICLE_NO_PATTERN.source}$`);
const MIN_LAW_NAME_LENGTH = 2;
/** Without a name inside: explanations of laws have the whole name of the law in theirs. */
const MAX_LAW_NAME_LENGTH = 40;
/** A longer one is no law's name, and a text of nothing but accents would take seconds to compare. */
const INNER_NAME = /〈[^〈〉]{0,100}〉/g;
const BARE_NAME_LENGTH = 20;
/** What may stand between a source and its article: 合同中的**第八条**, （下称《手册》）第八条. */
const BEFORE_ARTICLE = /[ \u3000*`”）)的中里]+$/;
/** Only clauses of a draft are changed: 将第八条改为…… */
const BARE_PAPER = new RegExp(`(?:${CASE_PAPER_DRAFT}|将|把|修改|删除)$`);
/** 员工奖惩办法v2.docx, but not the address to which a law is linked. */
const BARE_FILE = /^[^/]*[\u4e00-\u9fff）][-\w ()]{0,12}\.[A-Za-z]\w{1,7}$/;
/** 担保制度解释（一）, without its last bracket. */
const BARE_LAW = /(?:法典?|条例|细则|办法|纪要|解释[（(]?[一二三四五]?)$/;
/** 该司法解释. Its title may end with 规定 or 批复 just as well. */
const SAID_INTERPRETATION = /[该本此述]司法解释$/;
const STATUTE = /(?:法典?|条例|细则|办法)$/;
/** 相关条文如下：, behind which the law's own text begins; but not 合同的相关条文如下： or 公司相关规定如下： */
const LAW_FOLLOWS = new RegExp(
  `(?<!(?:${CASE_PAPER}|司|修改|增加)[的中里内后]*|起草.*)` +
    '[相有]关(?:法律)?(?:条文|法条|规定)(?:内容)?如下\\**[：:][\\s>#*-]*$',
);
const LINE_START = /\n[\s>#-]*$/;
const MAX_CLAUSE_STEP = 20;
/** Hardly any contract has more. */
const MAX_CLAUSES = 100;

/** Counted from the reference itself. */
const QUOTE_WINDOW_LENGTH = 120;
/** “买卖不破租赁”原则 is no passage, but a term of the trade. */
const QUOTATION = /[“"]([^“”"]+)[”"](原则|制度|规则)?/g;
/** Also where a party's words end that name the article: 称“违反第五条”的“甲”…… */
const OTHER_SENTENCE = new RegExp(`[。！？!?；;《|]|(?<![：:]\\s*)\\n|${CASE_PAPER}第|^[^“]*”`);
/** No comma, except one right before the quotation or that of 规定，. */
const UP_TO_OWN_QUOTE = /^[^，,]*(?:[，,]|(?<!的)规定[，,].*)?$/s;

export function extractCitedArticles(answerText: unknown): CitedArticleRef[] {
  if (typeof answerText !== 'string') return [];
  const refs = new Map<string, CitedArticleRef>();
  const ownerOf = createOwnerSearch(namedSources(answerText));
  for (const match of answerText.matchAll(NUMBERED)) {
    const owner = ownerOf(match);
    if (typeof owner === 'string' || owner.key === '') continue;
    const ref = citedArticle(owner.name, match);
    const key = [ref.law_name, ref.article_no_raw, ref.quote ?? ''].join('|');
    if (!refs.has(key)) refs.set(key, ref);
  }
  return [...refs.values()];
}

/**
 * An article belongs to what is named right before it, or to a law named since the article before it. Any other belongs
 * to the law named last, unless it is near the last clause of a paper, and nearer than to the law's last article, or is
 * a 第一条 that begins a line, and with it a draft. Behind 相关条文如下： stands the text of the law whose article was
 * the last one, and a line that begins with its next article goes on with it. So does one with the draft's next clause,
 * whatever law was named in between.
 */
function createOwnerSearch(sources: readonly NamedSource[]) {
  const laws = new Map<string, Law>();
  let passed = 0;
  /** Before any law is named, an answer speaks of a paper. */
  let lawNamedLast: Law | 'paper' = 'paper';
  let interpretationNamedLast: Owner = 'other law';
  let lastArticle = Number.POSITIVE_INFINITY;
  let lastClause = Number.POSITIVE_INFINITY;
  let lastOwner: Owner = 'paper';
  /** With which a line began. */
  let draftedClause = Number.POSITIVE_INFINITY;
  /** Behind 相关条文如下： */
  let quotedArticle = Number.POSITIVE_INFINITY;

  function noteNamed(law: Law): void {
    lawNamedLast = law;
    if (!STATUTE.test(law.key)) interpretationNamedLast = law;
  }

  /** To be asked about each number of the answer in turn. */
  return (match: RegExpExecArray): Owner => {
    const before = match.input
      .slice(Math.max(0, match.index - BARE_NAME_LENGTH), match.index)
      .replace(BEFORE_ARTICLE, '');
    let named: Law | 'paper' | null = null;
    for (; passed < sources.length && sources[passed].position < match.index; passed += 1) {
      const { key, owner } = sources[passed];
      named = owner;
      if (owner === 'paper') lastClause = 0;
      else {
        noteNamed(owner);
        lastArticle = Number.POSITIVE_INFINITY;
        laws.set(key, owner);
      }
    }
    const isAboutLaw = typeof (named ?? lastOwner) === 'object';
    // 未按《买卖合同》付款的，根据第五百七十七条……
    if (named === 'paper' && !before.endsWith('》')) named = null;
    const clause = match[3];
    const number = clause ? Number(clause) : (articleOf(match).articleNo ?? Number.NaN);
    const step = Math.abs(number - lastClause);
    const isNextClause = step <= MAX_CLAUSE_STEP && step < Math.abs(number - lastArticle);
    const beginsLine = LINE_START.test(before);
    const beginsDraft = beginsLine && number === 1;
    const continuesDraft = beginsLine && number === draftedClause + 1;
    const continuesText = beginsLine && number === quotedArticle + 1;
    const isLawText = isAboutLaw && (continuesText || LAW_FOLLOWS.test(before));
    const bare = SAID_INTERPRETATION.test(before)
      ? interpretationNamedLast
      : bareSource(before, laws, lawNamedLast);
    // Behind a stroke the number tells: 采购合同-第八条, but 关于解除合同-第五百六十三条.
    const isHeading = bare === 'paper' && before.endsWith('-') && number > MAX_CLAUSES;
    const owner = clause
      ? 'paper'
      : ((isHeading ? null : bare) ??
        (isLawText ? lawNamedLast : null) ??
        (continuesDraft ? 'paper' : named) ??
        (isNextClause || beginsDraft ? 'paper' : lawNamedLast));
    lastOwner = owner;
    if (isLawText) quotedArticle = number;
    if (owner === 'paper' && beginsLine) draftedClause = number;
    if (owner === 'paper') lastClause = number;
    else if (owner !== 'other law') {
      noteNamed(owner);
      lastArticle = number;
    }
    return owner;
  };
}

/** What `text` names at its end without marks: 合同, 民法典, 该法. */
function bareSource(text: string, laws: ReadonlyMap<string, Law>, lawNamedLast: Law | 'paper'): Owner | null {
  if (BARE_PAPER.test(text) || BARE_FILE.test(text)) return 'paper';
  const key = normalizeLawName(text);
  for (let start = 0; start < key.length; start += 1) {
    const law = laws.get(key.slice(start));
    if (law) return law;
  }
  const [kind] = BARE_LAW.exec(text) ?? [];
  if (!kind) return null;
  return lawNamedLast !== 'paper' && isShortFor(text, kind, lawNamedLast.key) ? lawNamedLast : 'other law';
}

/**
 * 该法, 办法, and 消法 or 民诉法, which leave out the second letter: 劳动法 is another law than 劳动合同法, and so is 刑法
 * than 刑事诉讼法.
 */
function isShortFor(text: string, kind: string, lawKey: string): boolean {
  if (kind !== '法') return lawKey.includes(normalizeLawName(kind));
  if (/(?:[该本此述]|(?<!合)同)法$/.test(text)) return true;
  const shortName = text.slice(text.lastIndexOf(lawKey[0]));
  return shortName.length > 1 && shortName !== '刑法' && lawKey.slice(2).includes(shortName[1]);
}

/** What stands between book-title marks and may own the articles named after it, in order. */
function namedSources(answerText: string): NamedSource[] {
  const sources: NamedSource[] = [];
  const shortNames = new Map<string, Law>();
  for (const { 1: writtenName, 2: shortName, index: position } of answerText.matchAll(NAMED_SOURCE_PATTERN)) {
    const name = withInnerMarks(writtenName).replace(ARTICLE_AT_END, '');
    if (isCasePaper(name) || isCasePaper(shortName ?? ''))
      sources.push({ position, key: '', owner: 'paper' });
    else if (
      name.length >= MIN_LAW_NAME_LENGTH &&
      name.replace(INNER_NAME, '').length <= MAX_LAW_NAME_LENGTH &&
      !hasWhiteSpace(name)
    ) {
      const key = normalizeLawName(name);
      const owner = shortNames.get(key) ?? { name, key };
      sources.push({ position, key, owner });
      if (!shortName) continue;
      const shortKey = normalizeLawName(shortName);
      shortNames.set(shortKey, owner);
      sources.push({ position, key: shortKey, owner });
    }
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
    quote: ownQuote(window),
  };
}

/** The passage that stands in the article's own sentence, which may go on below its colon. */
function ownQuote(text: string): string | null {
  const quotation = text.matchAll(QUOTATION).find(([, , term]) => !term);
  if (!quotation) return null;
  const between = text.slice(0, quotation.index);
  return !OTHER_SENTENCE.test(between) && UP_TO_OWN_QUOTE.test(between) ? quotation[1] : null;
}
