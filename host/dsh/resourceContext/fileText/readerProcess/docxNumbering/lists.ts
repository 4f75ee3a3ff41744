// Reads the numbered lists that a Word file defines, and counts their paragraphs.
import { elementValue, isSwitchedOn, parseWholeNumber } from '../docxElements.ts';
import { xmlAttrValue, xmlElements } from '../officeXml.ts';
import { writeListNumber } from './numberFormats.ts';

export interface List {
  /** The levels of the list, the outermost first. In a broken file, some may be missing. */
  readonly levels: readonly (ListLevel | undefined)[];
  readonly definitionId: string;
  /**
   * The current numbers. Lists with the same definition share this object, because each continues the count of the
   * others. Lists with copies of a definition, as in merged documents, share it too, but it isn't certain whether they
   * continue the count.
   */
  readonly progress: Progress;
  /** New start numbers by depth. They apply only to the first paragraph of this list. */
  readonly newStartByDepth: Map<number, number>;
}

interface Definition extends Pick<List, 'levels' | 'progress'> {
  /** If set, this definition is empty. The definition that belongs to this list style is used instead. */
  readonly listStyle: string | undefined;
}

interface Progress {
  /** One count for each level, the outermost first. Empty before the first paragraph. */
  counts: readonly Count[];
  /** The definition of the list whose paragraph was counted last. */
  definitionId?: string;
}

/** The count of one level. NaN means that it isn't certain which number Word uses. */
interface Count {
  /** The current number of this level. Labels of deeper levels can include it, such as the 2 in 2.1. */
  readonly shownNumber: number;
  /** The number of the next paragraph on this level. */
  readonly nextNumber: number;
}

interface ListLevel {
  readonly start: number;
  readonly format: string;
  /** The label, such as "第%1条" or "%1.%2 ". %1 to %9 stand for the numbers of the levels. */
  readonly text: string;
  /** True if the label shows the numbers of all levels as digits, such as "2.1" below "第二条". */
  readonly hasArabicNumerals: boolean;
  /** The level restarts after a paragraph on a level whose depth is less than this number. */
  readonly restartLevel: number;
  /** Paragraphs with this style belong to this level. */
  readonly styleId: string | undefined;
}

const LEVEL_COUNT = 9;
const MAX_LABEL_LENGTH = 100;
const UNCERTAIN_COUNT: Count = { shownNumber: Number.NaN, nextNumber: Number.NaN };

/** Returns the lists by the id with which paragraphs and styles refer to them. */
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
      // If the level restarts later, it isn't certain which of the two start numbers Word uses.
      if (start !== level.start) levels[depth] = { ...level, start: Number.NaN };
    }
    lists.set(id, { definitionId, levels, progress: definition.progress, newStartByDepth });
  }
  return lists;
}

/** Returns the levels by depth. The array has gaps for levels that aren't defined. */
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

/**
 * Updates the counts for the next paragraph of the list. If the paragraph may be hidden, the counts become uncertain,
 * because Word may not count it.
 */
export function countParagraph(list: List, depth: number, isPossiblyHidden: boolean): void {
  const { definitionId, levels, progress, newStartByDepth } = list;
  const isFirst = progress.definitionId === undefined;
  // True if the last counted paragraph had another definition with the same list style or origin. It isn't certain
  // whether Word continues that count.
  const isOtherDefinition = !isFirst && progress.definitionId !== definitionId;
  let counts = isFirst ? levels.map(createInitialCount) : progress.counts;
  if (isOtherDefinition) counts = levels.map(() => UNCERTAIN_COUNT);

  progress.counts = counts.map((count, level) => {
    const newStart = newStartByDepth.get(level);
    if (level < depth) {
      // The list begins on an inner level, for example because the outer number was typed by hand. The label then shows
      // the start number of the outer level, such as the 8 in 8.1.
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

/** Returns the label of the paragraph that was just counted. Empty if there is no label, or if it isn't certain. */
export function currentLabel({ levels, progress }: List, depth: number): string {
  const level = levels[depth];
  if (!level || level.text.trim() === '' || level.text.length > MAX_LABEL_LENGTH) return '';
  // The bullet in the file often exists only in a special font, so a common one replaces it.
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
