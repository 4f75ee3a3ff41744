// Changes the source numbers in a sub-agent's conclusion. The sub-agent counts its sources from 1, but the page may
// already show other sources under these numbers.
import { isLegalCitation } from '#shared/citationGate/gateCitation.ts';
import { ARTICLE_NO_PATTERN, articleOf, normalizeLawName } from '#shared/citationGate/normalize.ts';

export const SPAWN_CONCLUSION_BIBLIOGRAPHY_HEADING = '【引用清单】';
const KEYED_EXCERPT_LENGTH = 80;
/** Titles and list entries are cut to this length: normalising some longer texts would take seconds. */
const MAX_NAME_LENGTH = 500;

export interface CitedPassage {
  readonly document_title: string;
  readonly chunk_text?: string;
}

export interface SubAgentCitation extends CitedPassage {
  readonly citation_id: string;
  readonly category?: string;
  readonly source_url?: string;
}

export interface SubCitationBatch {
  readonly callId: string;
  readonly citations: readonly SubAgentCitation[];
}

/** Returns the key by which the page recognises a source that it already shows. */
export { passageKey as rendererCitationRawKey } from '#shared/citationGate/gateCitation.ts';

function citationContentKey({ document_title, chunk_text = '' }: CitedPassage): string {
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
  function allocateFor(citation: CitedPassage): number {
    lastNumber += 1;
    numberByKey.set(citationContentKey(citation), lastNumber);
    return lastNumber;
  }
  return {
    /** Returns a new number, even if the citation already has one. */
    allocateFor,
    numberFor: (citation: CitedPassage): number =>
      numberByKey.get(citationContentKey(citation)) ?? allocateFor(citation),
  };
}

/**
 * Replaces the source numbers in the conclusion by those of `numbering`, and removes the list of sources at the end of
 * the text. Without such a list, the text stays unchanged. Also returns all sources, sorted by number.
 */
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
 * Returns the source that an entry in the conclusion's list of sources means. If several sources have the entry's name,
 * prefers the source with most of the entry's articles. Sources that contain only other articles are ignored. If the
 * entry names no part of the law, and only parts of the law were found, a part is returned only if exactly one was
 * found.
 */
function findSource<S extends Source>(entryText: string, sources: readonly S[]): S | undefined {
  const entry = readName(entryText);
  const similarSources = sources.filter((source) => hasMatchingName(entry, source));
  // If a source has exactly the entry's name, ignore sources with longer names: 采购合同 isn't 采购合同补充协议.
  const versions = filterIfAny(similarSources, ({ law }) => law === entry.law);
  // If several versions of a law were found, choose the version whose year the entry names.
  const [year = ''] = /(?:19|20)\d\d/.exec(entryText) ?? [];
  const candidates = filterIfAny(versions, ({ title }) => title.includes(year));
  // Some entries write 第3款 when they mean article 3 (第3条).
  const wantedArticles =
    entry.articles.length > 0 ? entry.articles : articlesIn(entryText.replaceAll('款', '条'));
  const sharedCounts = candidates.map(
    ({ articles }) => wantedArticles.filter((one) => articles.includes(one)).length,
  );
  const maxShared = Math.max(...sharedCounts);
  if (maxShared > 0) return candidates[sharedCounts.indexOf(maxShared)];

  const possibleSources = candidates.filter(
    ({ articles }) => entry.articles.length === 0 || articles.length === 0,
  );
  const text = normalizeName(entryText);
  const [fullMatch] = possibleSources
    .filter(({ issuer, law, piece }) => text.includes(issuer + law) && text.includes(piece))
    .sort((one, other) => (other.law + other.piece).length - (one.law + one.piece).length);
  const isOnlyPiece = possibleSources.length === 1 && (entry.part === '' || possibleSources[0].piece === '');
  return fullMatch ?? (isOnlyPiece ? possibleSources[0] : undefined);
}

/** Returns the items that pass the test, or all items if none does. */
function filterIfAny<T>(items: readonly T[], test: (item: T) => boolean): readonly T[] {
  const passing = items.filter(test);
  return passing.length > 0 ? passing : items;
}

/**
 * Checks whether the entry may mean this source. A law must have exactly the entry's name, because the names of its
 * regulations contain the law's name, too. For pages, documents and judgments, a part of the title is enough.
 */
function hasMatchingName({ issuer, law }: SourceName, source: Source): boolean {
  if (law === '' || source.law === '') return false;
  if (!source.isLaw) return law.includes(source.law) || source.law.includes(law);
  // An entry may omit the issuer or shorten it: 人社部 is 人力资源社会保障部. But it must not name another issuer: two provinces
  // may publish guidance with the same name.
  const [shorter, longer] = [issuer, source.issuer].sort((one, other) => one.length - other.length);
  return law === source.law && [...shorter].every((character) => longer.includes(character));
}

/** Finds article numbers at the start of a line or sentence. Elsewhere in a law, they only refer to other articles. */
const ARTICLE_AT_SENTENCE_START = new RegExp(`(?<![^\\s。])${ARTICLE_NO_PATTERN.source}`, 'g');
const EXTENSION = /\.\w+$/;

type Source = ReturnType<typeof readSource>;

/** Reads the name and the articles of a source. `piece` is the article or the part of the law that the title names. */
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

/** Words before 《 that don't belong to the name, such as 参见 or 国务院. But in 江苏省实施《工会法》办法, they belong to it. */
const BEFORE_MARKS = /^(?:(?!关于|实施)[^《])*(?=《(?!关于))/;
/** The name of a law ends before its article or its topic: 《民法典》第585条/违约金. */
const END_OF_NAME = new RegExp(`${ARTICLE_NO_PATTERN.source}|/`);
/** A name in 《》, with the words before it. The name may contain another name in 《》. */
const NAME_IN_MARKS = /^[^《》]*《(?:[^《》]|《[^《》]*》)*》/;
/** Words after 》 that belong to the name, as in 《劳动合同法》实施条例 or 《民法典》合同编. Other words are a topic. */
const REST_OF_NAME = /(?:^|解释|条例|规定|细则|办法|意见|决定|编)[一二三四五六七八九十]*$/;
/** Splits a name into issuer, law and part. The issuer ends before 关于. In 民法典合同编 and 民法典第三编合同, the part is 合同. */
const ISSUER_LAW_PART = /^(.*?(?=关于))?(.*?)(?:第.编(.+)|(?<=法典|法(?!典))(.{2,4})编)?$/;

type SourceName = ReturnType<typeof readName>;

/** Reads the name and the articles from the title of a source or from an entry of the list. */
function readName(text: string) {
  const [beforeArticle] = text.replace(BEFORE_MARKS, '').split(END_OF_NAME, 1);
  const [markedName = ''] = NAME_IN_MARKS.exec(beforeArticle) ?? [];
  const rest = normalizeName(beforeArticle.slice(markedName.length));
  const name = normalizeName(markedName) + (markedName === '' || REST_OF_NAME.test(rest) ? rest : '');
  const [, issuer = '', law = '', namedPart = '', part = namedPart] = ISSUER_LAW_PART.exec(name) ?? [];
  return { issuer, law, part, articles: articlesIn(text) };
}

/**
 * Simplifies a name for comparison, for example by removing the year. A case number keeps its year: （2024）苏05执异118号.
 */
function normalizeName(text: string): string {
  return (
    normalizeLawName(text.replace(/^[（(]/, ''))
      .replaceAll('中华人民共和国', '')
      .replace(/^两高(一部)?/, (_, ministry) => `最高人民法院最高人民检察院${ministry ? '公安部' : ''}`)
      // Treat a notice that publishes a document like the document: 关于印发《X》的通知 becomes X. If X begins with 关于, keep the
      // issuer before it as part of the name.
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
