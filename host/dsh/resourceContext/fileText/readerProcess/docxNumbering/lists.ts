// The numbered lists that a Word file defines, and the counting in them.
import { elementValue, isSwitchedOn, parseWholeNumber } from '../docxElements.ts';
import { xmlAttrValue, xmlElements } from '../officeXml.ts';
import { writeListNumber } from './numberFormats.ts';

export interface List {
  /** By depth, the outermost first; a broken file may lack some. */
  readonly levels: readonly (ListLevel | undefined)[];
  readonly definitionId: string;
  /**
   * Lists of one definition share this: they count on from each other. Those of its copies, which merged documents have, may
   * do so.
   */
  readonly progress: Progress;
  /** By depth. With these numbers the first paragraph of this list starts anew. */
  readonly newStartByDepth: Map<number, number>;
}

interface Definition extends Pick<List, 'levels' | 'progress'> {
  /** The definition of this list style holds in place of this one, which is empty. */
  readonly listStyle: string | undefined;
}

interface Progress {
  /** By depth; empty before the first paragraph. */
  counts: readonly Count[];
  /** Of the list that counted last. */
  definitionId?: string;
}

/** NaN where it isn't certain what Word counts. */
interface Count {
  /** What deeper levels show of this one. */
  readonly shownNumber: number;
  /** What the next paragraph on this level gets. */
  readonly nextNumber: number;
}

interface ListLevel {
  readonly start: number;
  readonly format: string;
  /** With %1 to %9 for the numbers of the levels, such as "第%1条" or "%1.%2 ". */
  readonly text: string;
  /** "2.1" below "第二条". */
  readonly hasArabicNumerals: boolean;
  /** Begins anew after a paragraph of any level before this one. */
  readonly restartLevel: number;
  /** Paragraphs of this style stand on this level. */
  readonly styleId: string | undefined;
}

const LEVEL_COUNT = 9;
const MAX_TEXT_LENGTH = 100;
const UNCERTAIN_COUNT: Count = { shownNumber: Number.NaN, nextNumber: Number.NaN };

/** By the id that paragraphs and styles name. */
export function readLists(numbering: string): ReadonlyMap<string, List> {
  const definitionById = new Map<string, Definition>();
  const definitionByListStyle = new Map<string | undefined, Definition>();
  const progressByOrigin = new Map<string, Progress>();
  for (const { tag, content } of xmlElements(numbering, 'w:abstractNum')) {
    const levels = readLevels(content);
    const listStyle = elementValue(content, 'w:numStyleLink');
    const origin = elementValue(content, 'w:nsid');
    const progress: Progress = progressByOrigin.get(origin ?? '') ?? { counts: [] };
    if (origin !== undefined) progressByOrigin.set(origin, progress);
    const definition = { levels, listStyle, progress };
    definitionById.set(xmlAttrValue(tag, 'w:abstractNumId') ?? '', definition);
    const definedListStyle = elementValue(content, 'w:styleLink');
    if (definedListStyle !== undefined) definitionByListStyle.set(definedListStyle, definition);
  }

  const lists = new Map<string, List>();
  for (const { tag, content } of xmlElements(numbering, 'w:num')) {
    const id = xmlAttrValue(tag, 'w:numId');
    const definitionId = elementValue(content, 'w:abstractNumId') ?? '';
    const namedDefinition = definitionById.get(definitionId);
    const definition = definitionByListStyle.get(namedDefinition?.listStyle) ?? namedDefinition;
    if (id === undefined || !definition) continue;
    const levels = [...definition.levels];
    const newStartByDepth = new Map<number, number>();
    for (const override of xmlElements(content, 'w:lvlOverride')) {
      Object.assign(levels, readLevels(override.content));
      const depth = parseWholeNumber(xmlAttrValue(override.tag, 'w:ilvl'));
      const newStart = elementValue(override.content, 'w:startOverride');
      const level = levels[depth];
      if (newStart === undefined || !level) continue;
      const start = parseWholeNumber(newStart);
      newStartByDepth.set(depth, start);
      // Which of two numbers the level begins with later on isn't certain.
      if (start !== level.start) levels[depth] = { ...level, start: Number.NaN };
    }
    lists.set(id, { definitionId, levels, progress: definition.progress, newStartByDepth });
  }
  return lists;
}

/** With gaps where a level isn't defined. */
function readLevels(xml: string): ListLevel[] {
  const levels: ListLevel[] = [];
  for (const { tag, content } of xmlElements(xml, 'w:lvl')) {
    const depth = parseWholeNumber(xmlAttrValue(tag, 'w:ilvl'));
    if (!(depth < LEVEL_COUNT)) continue;
    const gap = elementValue(content, 'w:suff') === 'nothing' ? '' : ' ';
    levels[depth] = {
      start: parseWholeNumber(elementValue(content, 'w:start')),
      format: elementValue(content, 'w:numFmt') ?? 'decimal',
      text: `${elementValue(content, 'w:lvlText') ?? ''}${gap}`.replace(/\s+/g, ' '),
      hasArabicNumerals: isSwitchedOn(content, 'w:isLgl'),
      restartLevel: parseWholeNumber(elementValue(content, 'w:lvlRestart') ?? String(LEVEL_COUNT)),
      styleId: elementValue(content, 'w:pStyle'),
    };
  }
  return levels;
}

function createInitialCount(level: ListLevel | undefined): Count {
  return { shownNumber: Number.NaN, nextNumber: level?.start ?? Number.NaN };
}

/** Word may leave a hidden paragraph out of the count. */
export function countParagraph(list: List, depth: number, isPossiblyHidden: boolean): void {
  const { definitionId, levels, progress, newStartByDepth } = list;
  const isFirst = progress.definitionId === undefined;
  // Whether Word counts on from another definition with the same list style or origin isn't certain.
  const isOtherDefinition = !isFirst && progress.definitionId !== definitionId;
  let counts = isFirst ? levels.map(createInitialCount) : progress.counts;
  if (isOtherDefinition) counts = levels.map(() => UNCERTAIN_COUNT);

  progress.counts = counts.map((count, level) => {
    const newStart = newStartByDepth.get(level);
    if (level < depth) {
      // After an "8." typed by hand, the list begins with 8.1 on its second level, and starts at 8 on its first.
      if (isFirst) return { shownNumber: newStart ?? count.nextNumber, nextNumber: Number.NaN };
      const wasLeftOut = Number.isNaN(count.shownNumber);
      return wasLeftOut || newStart !== undefined ? UNCERTAIN_COUNT : count;
    }
    if (isPossiblyHidden) return UNCERTAIN_COUNT;
    if (level === depth) {
      const number = newStart ?? count.nextNumber;
      return { shownNumber: number, nextNumber: number + 1 };
    }
    if (depth < (levels[level]?.restartLevel ?? 0)) return createInitialCount(levels[level]);
    return newStart === undefined || newStart === count.nextNumber ? count : UNCERTAIN_COUNT;
  });
  progress.definitionId = definitionId;
  newStartByDepth.clear();
}

/** What stands in front of the paragraph that was just counted; empty where nothing does, or it isn't certain what. */
export function currentLabel({ levels, progress }: List, depth: number): string {
  const level = levels[depth];
  if (!level || level.text.trim() === '' || level.text.length > MAX_TEXT_LENGTH) return '';
  // The sign itself is often one that only its font has.
  if (level.format === 'bullet') return '• ';
  let isCertain = true;
  const label = level.text.replace(/%([1-9])/g, (_, digit: string) => {
    const levelIndex = Number(digit) - 1;
    const count = progress.counts[levelIndex]?.shownNumber ?? Number.NaN;
    const format = levels[levelIndex]?.format ?? '';
    const number = writeListNumber(count, format);
    isCertain &&= number !== undefined;
    return level.hasArabicNumerals && format !== 'decimalZero' ? String(count) : (number ?? '');
  });
  return isCertain ? label : '';
}
