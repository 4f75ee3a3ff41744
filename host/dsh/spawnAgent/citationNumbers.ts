// Numbers of sources. A sub-agent counts its sources from 1 and lists them at the end of its conclusion; here its numbers
// become those under which the page shows the same sources.
import { isLegalCitation } from '../../../src/services/dsh/citationGate/gateCitation.ts';
import {
  ARTICLE_NO_PATTERN,
  type Article,
  articleOf,
  normalizeLawName,
  parseArticleNumber,
  parseCitationTitle,
} from '../../../src/services/dsh/citationGate/normalize.ts';

export const SPAWN_CONCLUSION_BIBLIOGRAPHY_HEADING = '【引用清单】';
const KEYED_EXCERPT_LENGTH = 80;

export interface NumberedCitation {
  readonly document_title: string;
  readonly chunk_text?: string;
}

export interface SubAgentCitation extends NumberedCitation {
  readonly citation_id: string;
  readonly category?: string;
  readonly source_url?: string;
}

export interface SubCitationBatch {
  readonly callId: string;
  readonly citations: readonly SubAgentCitation[];
}

/** By this key the page tells whether it shows a source already. */
export { passageKey as rendererCitationRawKey } from '../../../src/services/dsh/citationGate/gateCitation.ts';

function citationContentKey({ document_title, chunk_text = '' }: NumberedCitation): string {
  const excerpt = chunk_text.slice(0, KEYED_EXCERPT_LENGTH);
  return `${normalizeCitationText(document_title)}|${normalizeCitationText(excerpt)}`;
}

function normalizeCitationText(text: string): string {
  return text.replace(/[\s《》「」『』"']/g, '').toLowerCase();
}

export type CitationNumberingRegistry = ReturnType<typeof createCitationNumberingRegistry>;

export function createCitationNumberingRegistry(start = 0) {
  let cursor = start;
  const numbers = new Map<string, number>();
  function allocateFor(citation: NumberedCitation): number {
    cursor += 1;
    numbers.set(citationContentKey(citation), cursor);
    return cursor;
  }
  return {
    /** Always a new number. */
    allocateFor,
    numberFor: (citation: NumberedCitation): number =>
      numbers.get(citationContentKey(citation)) ?? allocateFor(citation),
  };
}

/** The conclusion with the registry's numbers and without its list of sources, and all sources by their number. */
export function normalizeConclusionCitations(
  text: string,
  batches: readonly SubCitationBatch[],
  numbering: CitationNumberingRegistry = createCitationNumberingRegistry(),
): { readonly text: string; readonly citations: readonly SubAgentCitation[] } {
  const found = batches.flatMap(({ citations }) => citations);
  const numbers = found.map(numbering.numberFor);
  const byNumber = new Map<number, SubAgentCitation>();
  for (const [index, number] of numbers.entries())
    if (!byNumber.has(number)) byNumber.set(number, found[index]);
  const citations = [...byNumber].sort(([one], [other]) => one - other).map(([, citation]) => citation);

  const heading = text.lastIndexOf(SPAWN_CONCLUSION_BIBLIOGRAPHY_HEADING);
  if (heading === -1) return { text, citations };
  const sources = found.map(sourceToMatch);
  const newNumbers = new Map<number, number>();
  for (const { marker, description } of bibliographyIn(
    text.slice(heading + SPAWN_CONCLUSION_BIBLIOGRAPHY_HEADING.length),
  )) {
    const place = bestMatch(description, sources);
    if (place !== -1) newNumbers.set(marker, numbers[place]);
  }
  const body = text
    .slice(0, heading)
    .trimEnd()
    .replace(/\[(\d{1,3})\]( ?)/g, (_, marker: string, blank: string) => {
      const number = newNumbers.get(Number(marker));
      return number === undefined ? '' : `[${number}]${blank}`;
    })
    .replace(/<sup>\s*<\/sup>/gi, '');
  return { text: body, citations };
}

interface BibliographyEntry {
  readonly marker: number;
  readonly description: string;
}

function bibliographyIn(text: string): BibliographyEntry[] {
  return text.split(/\r?\n/).flatMap((line) => {
    const [, marker, description = ''] = /^\[(\d{1,3})\](.*)$/s.exec(line.trim()) ?? [];
    const entry = { marker: Number(marker), description: description.trimStart() };
    return entry.marker > 0 && entry.description !== '' ? [entry] : [];
  });
}

/**
 * An entry may be set in bold, or begin with words such as 参见. Those with 关于 belong to the name: 关于适用《民法典》……
 */
const BEFORE_NAME = /^(?:(?:(?!关于)[^《])*(?=《)|[^\p{L}《]+)/u;
/** A name in marks that doesn't go on behind them, as that of 《劳动合同法》实施条例 does. */
const WHOLE_NAME =
  /^《(?:[^《》]|《[^《》]*》)*》(?![^第\P{L}]*(?:解释|条例|规定|细则|办法|意见|修正案)[一二三四五]?(?:第|\P{L}|$))/u;

/** 民法典合同编, 民法典第三编合同; but not …关于刑法第九章……的解释. */
const PART_OF_LAW = /^((?:(?!关于).)+?)(?:第[\d一二三四五六七八九十]{1,3}[编章].*|(?<=法典).{2,8}编)$/;
/** With its issuers and the names inside, no law's name is longer. Of other texts, some would take seconds to compare. */
const MAX_NAME_LENGTH = 500;

/** The parts of the Civil Code, and the article with which each begins. */
const PARTS_OF_CODE: readonly (readonly [name: string, firstArticle: number])[] = [
  ['总则', 1],
  ['物权', 205],
  ['合同', 463],
  ['人格权', 989],
  ['婚姻家庭', 1040],
  ['继承', 1119],
  ['侵权责任', 1164],
];

const partOfArticle = (number: number) => PARTS_OF_CODE.findLastIndex(([, first]) => number >= first);

/** The part that a text names, 人格权编 or 第四编; -1 for none. */
function partOfCodeIn(text: string): number {
  const normalized = canonicalizeArticleNumbers(normalizeCitationText(text));
  return PARTS_OF_CODE.findIndex(
    ([name], index) => normalized.includes(`${name}编`) || normalized.includes(`第${index + 1}编`),
  );
}

/** What the entries are compared with. */
function sourceToMatch(citation: SubAgentCitation) {
  const { document_title, chunk_text = '' } = citation;
  const title = normalizeCitationText(document_title);
  const text = canonicalizeArticleNumbers(`${normalizeCitationText(chunk_text)}|${title}`);
  const isStatute = isLegalCitation(citation);
  const articles = new Set(Array.from(text.matchAll(/第([0-9]+)条/g), ([, number]) => Number(number)));
  const part = partOfCodeIn(document_title);
  return {
    title,
    isStatute,
    own: isStatute
      ? statuteIn(document_title)
      : { ...parseCitationTitle(document_title.slice(0, MAX_NAME_LENGTH)), partKey: '' },
    articles,
    /** Of the Civil Code, by the title or else by the articles; empty where neither tells. */
    parts: part === -1 ? Array.from(articles, partOfArticle) : [part],
  };
}

type SourceToMatch = ReturnType<typeof sourceToMatch>;

/**
 * The source that the entry means: of those with its title the one that has its articles, and of these the one that is the
 * same part of the law. -1 where there is none.
 */
function bestMatch(description: string, sources: readonly SourceToMatch[]): number {
  const title = normalizeCitationText(/《([^》]{1,80})》/.exec(description)?.[1] ?? description);
  const { lawKey, partKey } = statuteIn(description.replace(BEFORE_NAME, ''));
  const articles = articleNumbersIn(description);
  const named = [...description.matchAll(ARTICLE_NO_PATTERN)].map(articleOf);
  const part = lawKey === '民法典' ? partOfCodeIn(description) : -1;
  let best = -1;
  let mostHits = 0;
  for (const [index, source] of sources.entries()) {
    const isSame = source.isStatute ? isSameLaw(lawKey, source) : isSameTitle(title, source);
    if (!isSame || isAnotherArticle(named, source)) continue;
    // Where the entry has a wrong name for the part of its article, the article counts.
    const hasArticle = named.some(({ articleNo }) => articleNo !== null && source.articles.has(articleNo));
    if (part !== -1 && !hasArticle && source.parts.length > 0 && !source.parts.includes(part)) continue;
    const isAnotherPart = source.isStatute && source.own.partKey !== partKey;
    const hits = articles.filter((number) => source.articles.has(number)).length - (isAnotherPart ? 0.5 : 0);
    if (best !== -1 && hits <= mostHits) continue;
    best = index;
    mostHits = hits;
  }
  return best;
}

/** The name of a law is part of those of its regulations and interpretations. */
function isSameLaw(lawKey: string, { own }: SourceToMatch): boolean {
  return lawKey !== '' && lawKey === own.lawKey;
}

function isSameTitle(title: string, { title: own }: SourceToMatch): boolean {
  return title !== '' && own !== '' && (own.includes(title) || title.includes(own));
}

/** A source that is one article is none of the others that an entry may name. */
function isAnotherArticle(
  named: readonly Article[],
  { own: { articleNo, articleBranch } }: SourceToMatch,
): boolean {
  if (articleNo === null || named.length === 0) return false;
  return !named.some((one) => one.articleNo === articleNo && one.articleBranch === articleBranch);
}

/**
 * The law with which a title or an entry begins, and its article. Its name may hold that of another law, and even an
 * article of that: 关于《刑法》第三十条的解释. Few name the court that gave an interpretation.
 */
function statuteIn(wholeText: string): Article & { readonly lawKey: string; readonly partKey: string } {
  const text = wholeText.slice(0, MAX_NAME_LENGTH);
  const [quoted = ''] = WHOLE_NAME.exec(text) ?? [];
  const isOwn = ({ 0: article, index }: RegExpExecArray) =>
    index > 0 && (index === quoted.length || /^(?:第|\P{L}|$)/u.test(text.slice(index + article.length)));
  const own = text.matchAll(ARTICLE_NO_PATTERN).find(isOwn);
  const isQuoted = quoted !== '' && !(own && own.index < quoted.length);
  const name = isQuoted ? quoted : text.slice(0, own?.index);
  const partKey = normalizeLawName(name.replaceAll('中华人民共和国', ''))
    // A notice counts as what it issues.
    .replace(/^.*?印发(?:修.后的)?(.+)的通知$/, '$1')
    .replace(/^最高.*?(?=关于)/, '');
  return {
    lawKey: partKey.replace(PART_OF_LAW, '$1'),
    partKey,
    ...(own ? articleOf(own) : { articleNo: null }),
  };
}

/** 第十二条 and 第 12 条 both become 第12条. */
function canonicalizeArticleNumbers(text: string): string {
  const numbered = /第\s*([0-9一二三四五六七八九十百千零两]+)\s*([条款项目章节编])/g;
  return text.replace(numbered, (whole, numeral: string, unit: string) => {
    const number = parseArticleNumber(numeral);
    return number ? `第${number}${unit}` : whole;
  });
}

function articleNumbersIn(description: string): number[] {
  const numbered = /第\s*([0-9]{1,4})\s*[条款项目章节编]/g;
  return [...canonicalizeArticleNumbers(description).matchAll(numbered)].map(([, digits]) => Number(digits));
}
