// The numbered lists that a Word file defines, and the counting in them.
import { toOneLine } from '../../../../../../src/services/dsh/text.ts';
import { xmlAttrValue, xmlElements } from '../officePackage.ts';
import { writeListNumber } from './numberFormats.ts';
import { elementValue, isSwitchedOn, wholeNumber } from './properties.ts';

export interface List {
  /** By depth, the outermost first; a broken file may lack some. */
  readonly levels: readonly (ListLevel | undefined)[];
  /** Lists of one definition share this: they count on from each other. */
  readonly progress: Progress;
  /** Levels at which this list's first paragraph starts anew, with the number. */
  readonly newStarts: Map<number, number>;
}

interface Progress {
  /** The last number of each level. None before the level begins, or begins anew; NaN where it isn't certain what Word counts. */
  readonly counts: (number | undefined)[];
  /**
   * Levels whose numbers somebody typed: after an "8." typed by hand, the list begins with 8.1 on its second level, and starts
   * at 8 on its first. How Word would count on there isn't certain.
   */
  readonly typed: Set<number>;
}

interface ListLevel {
  readonly start: number;
  readonly format: string;
  /** With %1 to %9 for the numbers of the levels, such as "第%1条" or "%1.%2". */
  readonly text: string;
  readonly gap: string;
  /** "2.1" below "第二条". */
  readonly inFigures: boolean;
  /** Begins anew after a paragraph of any level before this one. */
  readonly restartLevel: number;
  /** Paragraphs of this style stand on this level. */
  readonly styleId: string | undefined;
}

const LEVEL_COUNT = 9;
const MAX_LABEL_LENGTH = 100;

/** By the id that paragraphs and styles name. */
export function readLists(numbering: string): ReadonlyMap<string, List> {
  const definitions = new Map<string | undefined, Pick<List, 'levels' | 'progress'>>();
  for (const { tag, content } of xmlElements(numbering, 'w:abstractNum'))
    definitions.set(xmlAttrValue(tag, 'w:abstractNumId'), {
      levels: readLevels(content),
      progress: { counts: [], typed: new Set() },
    });

  const lists = new Map<string, List>();
  for (const { tag, content } of xmlElements(numbering, 'w:num')) {
    const id = xmlAttrValue(tag, 'w:numId');
    const definition = definitions.get(elementValue(content, 'w:abstractNumId'));
    if (id === undefined || !definition) continue;
    const levels = [...definition.levels];
    const newStarts = new Map<number, number>();
    for (const override of xmlElements(content, 'w:lvlOverride')) {
      Object.assign(levels, readLevels(override.content));
      const depth = wholeNumber(xmlAttrValue(override.tag, 'w:ilvl'));
      const start = elementValue(override.content, 'w:startOverride');
      const level = levels[depth];
      if (start === undefined || !level) continue;
      levels[depth] = { ...level, start: wholeNumber(start) };
      newStarts.set(depth, wholeNumber(start));
    }
    lists.set(id, { levels, progress: definition.progress, newStarts });
  }
  return lists;
}

/** With gaps where a level isn't defined. */
function readLevels(xml: string): ListLevel[] {
  const levels: ListLevel[] = [];
  for (const { tag, content } of xmlElements(xml, 'w:lvl')) {
    const depth = wholeNumber(xmlAttrValue(tag, 'w:ilvl'));
    if (!(depth < LEVEL_COUNT)) continue;
    levels[depth] = {
      start: wholeNumber(elementValue(content, 'w:start')),
      format: elementValue(content, 'w:numFmt') ?? 'decimal',
      text: toOneLine(elementValue(content, 'w:lvlText') ?? ''),
      gap: elementValue(content, 'w:suff') === 'nothing' ? '' : ' ',
      inFigures: isSwitchedOn(content, 'w:isLgl'),
      restartLevel: wholeNumber(elementValue(content, 'w:lvlRestart') ?? String(LEVEL_COUNT)),
      styleId: elementValue(content, 'w:pStyle'),
    };
  }
  return levels;
}

/** Counts a paragraph on this level. `isCertain` tells whether Word does so too. */
export function countParagraph(
  { levels, progress, newStarts }: List,
  depth: number,
  isCertain: boolean,
): void {
  const { counts, typed } = progress;
  const isFirst = counts.length === 0;
  const startOf = (level: number) => levels[level]?.start ?? Number.NaN;
  const last = typed.has(depth) ? Number.NaN : counts[depth];
  const next = newStarts.get(depth) ?? (last === undefined ? startOf(depth) : last + 1);
  counts[depth] = isCertain ? next : Number.NaN;
  newStarts.delete(depth);
  typed.delete(depth);

  for (let above = 0; above < depth; above++) {
    if (isFirst) typed.add(above);
    // What Word shows for a level that was left out later on isn't certain.
    counts[above] ??= isFirst ? startOf(above) : Number.NaN;
  }
  for (let below = depth + 1; below < LEVEL_COUNT; below++) {
    if (depth >= (levels[below]?.restartLevel ?? LEVEL_COUNT)) continue;
    counts[below] = undefined;
    typed.delete(below);
  }
}

/** What stands in front of the paragraph that was just counted; empty where nothing does, or it isn't certain what. */
export function currentLabel(list: List, depth: number): string {
  const level = list.levels[depth];
  if (!level || level.text === '' || level.text.length > MAX_LABEL_LENGTH) return '';
  // The sign itself is often one that only its font has.
  if (level.format === 'bullet') return '• ';
  let isCertain = true;
  const label = level.text.replace(/%([1-9])/g, (_, digit: string) => {
    const place = Number(digit) - 1;
    const count = currentCount(list, place);
    const format = list.levels[place]?.format ?? '';
    const number = writeListNumber(count, format);
    isCertain &&= number !== undefined;
    return level.inFigures && format !== 'decimalZero' ? String(count) : (number ?? '');
  });
  return isCertain && label.length <= MAX_LABEL_LENGTH ? label + level.gap : '';
}

function currentCount({ progress, newStarts }: List, depth: number): number {
  const count = progress.counts[depth] ?? Number.NaN;
  // A new start that has yet to come may already show on deeper levels.
  return (newStarts.get(depth) ?? count) === count ? count : Number.NaN;
}
