// A sub-agent counts its sources from 1 and lists them at the end of its conclusion. Here its numbers become those
// under which the page shows the same sources.
import { isLegalCitation } from '../../../src/services/dsh/citationGate/gateCitation.ts';
import {
  ARTICLE_NO_PATTERN,
  articleOf,
  normalizeLawName,
} from '../../../src/services/dsh/citationGate/normalize.ts';

export const SPAWN_CONCLUSION_BIBLIOGRAPHY_HEADING = '【引用清单】';
const KEYED_EXCERPT_LENGTH = 80;
/** At most this much of a title or an entry is read: some longer texts would take seconds to normalise. */
const MAX_NAME_LENGTH = 500;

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
  let lastNumber = start;
  const numberByKey = new Map<string, number>();
  function allocateFor(citation: NumberedCitation): number {
    lastNumber += 1;
    numberByKey.set(citationContentKey(citation), lastNumber);
    return lastNumber;
  }
  return {
    /** Always a new number. */
    allocateFor,
    numberFor: (citation: NumberedCitation): number =>
      numberByKey.get(citationContentKey(citation)) ?? allocateFor(citation),
  };
}

/** The conclusion with the registry's numbers and without its list of sources, and all sources by their number. */
export function normalizeConclusionCitations(
  text: string,
  batches: readonly SubCitationBatch[],
  numbering: CitationNumberingRegistry = createCitationNumberingRegistry(),
): { readonly text: string; readonly citations: readonly SubAgentCitation[] } {
  const citationByNumber = new Map<number, SubAgentCitation>();
  for (const citation of batches.flatMap(({ citations }) => citations)) {
    const number = numbering.numberFor(citation);
    if (!citationByNumber.has(number)) citationByNumber.set(number, citation);
  }
  const citations = [...citationByNumber]
    .sort(([one], [other]) => one - other)
    .map(([, citation]) => citation);

  const headingIndex = text.lastIndexOf(SPAWN_CONCLUSION_BIBLIOGRAPHY_HEADING);
  if (headingIndex === -1) return { text, citations };
  const sources = Array.from(citationByNumber, ([number, citation]) => ({ number, ...readSource(citation) }));
  const newNumbers = new Map<number, number>();
  for (const line of text.slice(headingIndex + SPAWN_CONCLUSION_BIBLIOGRAPHY_HEADING.length).split(/\r?\n/)) {
    const [, oldNumber, entry = ''] = /^\[(\d{1,3})\](.+)$/s.exec(line.trim()) ?? [];
    const source = findSource(entry.trimStart().slice(0, MAX_NAME_LENGTH), sources);
    if (source && Number(oldNumber) > 0) newNumbers.set(Number(oldNumber), source.number);
  }
  const body = text
    .slice(0, headingIndex)
    .trimEnd()
    .replace(/\[(\d{1,3})\]( ?)/g, (_, oldNumber: string, blank: string) => {
      const number = newNumbers.get(Number(oldNumber));
      return number === undefined ? '' : `[${number}]${blank}`;
    })
    .replace(/<sup>\s*<\/sup>/gi, '');
  return { text: body, citations };
}

/**
 * Returns the source with the entry's name that has most of its articles, never one that has only other articles. A
 * source that is only a piece of what the entry names, such as one article, must be the only one found of that law.
 */
function findSource<S extends Source>(entryText: string, sources: readonly S[]): S | undefined {
  const entry = readName(entryText);
  const similar = sources.filter((source) => hasSameName(entry, source));
  // 采购合同 doesn't mean 采购合同补充协议 if both were found.
  const versions = filterIfAny(similar, ({ law }) => law === entry.law);
  // Of two versions of a law, the entry means the one of its year.
  const [year = ''] = /(?:19|20)\d\d/.exec(entryText) ?? [];
  const candidates = filterIfAny(versions, ({ title }) => title.includes(year));
  // Some entries write 第3款 for an article.
  const wantedArticles =
    entry.articles.length > 0 ? entry.articles : articlesIn(entryText.replaceAll('款', '条'));
  const sharedCounts = candidates.map(
    ({ articles }) => wantedArticles.filter((one) => articles.includes(one)).length,
  );
  const maxShared = Math.max(...sharedCounts);
  if (maxShared > 0) return candidates[sharedCounts.indexOf(maxShared)];

  const possible = candidates.filter(({ articles }) => entry.articles.length === 0 || articles.length === 0);
  const text = normalizeName(entryText);
  const [fullMatch] = possible
    .filter(({ issuer, law, piece }) => text.includes(issuer + law) && text.includes(piece))
    .sort((one, other) => (other.law + other.piece).length - (one.law + one.piece).length);
  const isOnlyPiece = possible.length === 1 && (entry.part === '' || possible[0].piece === '');
  return fullMatch ?? (isOnlyPiece ? possible[0] : undefined);
}

/** Returns the items that pass the test, or all items if none does. */
function filterIfAny<T>(items: readonly T[], test: (item: T) => boolean): readonly T[] {
  const passing = items.filter(test);
  return passing.length > 0 ? passing : items;
}

/**
 * A law must have exactly the entry's name, because its regulations' names contain that name, too. Pages, documents and
 * judgments are often cited by a part of their title.
 */
function hasSameName({ issuer, law }: Name, source: Source): boolean {
  if (law === '' || source.law === '') return false;
  if (!source.isLaw) return law.includes(source.law) || source.law.includes(law);
  // An entry may omit or shorten the issuer: 人社部 is 人力资源社会保障部. Two provinces may issue guidance of the same name.
  const [shorter, longer] = [issuer, source.issuer].sort((one, other) => one.length - other.length);
  return law === source.law && [...shorter].every((character) => longer.includes(character));
}

/** An article begins a line or a sentence of its law. Elsewhere, the text only refers to the article. */
const ARTICLE_AT_SENTENCE_START = new RegExp(`(?<![^\\s。])${ARTICLE_NO_PATTERN.source}`, 'g');
const EXTENSION = /\.\w+$/;

type Source = ReturnType<typeof readSource>;

/** Reads what a source is. Its `piece` is the article or the part of the law that the title names. */
function readSource(citation: SubAgentCitation) {
  const { document_title, chunk_text = '' } = citation;
  const title = document_title.slice(0, MAX_NAME_LENGTH);
  const name = readName(title);
  const isLaw = isLegalCitation(citation) && !/[案书号]$/.test(name.law);
  const pageName = { issuer: '', law: normalizeName(title.replace(EXTENSION, '')), part: '' };
  const { issuer, law, part } = isLaw ? name : pageName;
  const excerptArticles = (chunk_text.match(ARTICLE_AT_SENTENCE_START) ?? []).flatMap(articlesIn);
  const articles = name.articles.length > 0 ? name.articles : excerptArticles;
  return { title, isLaw, issuer, law, piece: name.articles[0] ?? part, articles };
}

/** Words before a name in marks that don't belong to it: 参见, 国务院. In 江苏省实施《工会法》办法, they do. */
const BEFORE_MARKS = /^(?:(?!关于|实施)[^《])*(?=《(?!关于))/;
/** The name of a law ends before its article or its topic: 《民法典》第585条/违约金. */
const END_OF_NAME = new RegExp(`${ARTICLE_NO_PATTERN.source}|/`);
/** A name in marks, with what precedes it. The name may contain another law's name in marks. */
const NAME_IN_MARKS = /^[^《》]*《(?:[^《》]|《[^《》]*》)*》/;
/** Words behind the marks that belong to the name: 《劳动合同法》实施条例, 《民法典》合同编. Other words are a topic. */
const REST_OF_NAME = /(?:^|解释|条例|规定|细则|办法|意见|决定|编)[一二三四五六七八九十]*$/;
/** The issuer ends before 关于. A part is named as in 民法典合同编 or 民法典第三编合同. */
const ISSUER_LAW_PART = /^(.*?(?=关于))?(.*?)(?:第.编(.+)|(?<=法典|法(?!典))(.{2,4})编)?$/;

type Name = ReturnType<typeof readName>;

/** Reads the title of a source, or an entry of the list. */
function readName(text: string) {
  const [beforeArticle] = text.replace(BEFORE_MARKS, '').split(END_OF_NAME, 1);
  const [markedName = ''] = NAME_IN_MARKS.exec(beforeArticle) ?? [];
  const rest = normalizeName(beforeArticle.slice(markedName.length));
  const name = normalizeName(markedName) + (markedName === '' || REST_OF_NAME.test(rest) ? rest : '');
  const [, issuer = '', law = '', namedPart = '', part = namedPart] = ISSUER_LAW_PART.exec(name) ?? [];
  return { issuer, law, part, articles: articlesIn(text) };
}

/** Returns a name without the country, the year and the like. A case number keeps its year: （2024）苏05执异118号. */
function normalizeName(text: string): string {
  return (
    normalizeLawName(text.replace(/^[（(]/, ''))
      .replaceAll('中华人民共和国', '')
      .replace(/^两高(一部)?/, (_, ministry) => `最高人民法院最高人民检察院${ministry ? '公安部' : ''}`)
      // A notice counts as what it issues. If that begins with 关于, the notice's issuer belongs to its name.
      .replace(/关于印发(?=关于)/, '')
      .replace(/^.*关于印发(?:修.后的)?|的通知$/g, '')
  );
}

/** Returns the articles that a text names, in a form that is the same for 第五条 and 第 5 条. */
function articlesIn(text: string): string[] {
  return Array.from(text.matchAll(ARTICLE_NO_PATTERN), articleOf).flatMap(
    ({ articleNo, articleBranch = 0 }) =>
      articleNo !== null && articleNo < 10_000 ? [`${articleNo}-${articleBranch}`] : [],
  );
}
