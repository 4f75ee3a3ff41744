// Finds the paragraphs of a Word file that may have an automatic number.
import { findContentEnd, isSwitchedOn } from '../docxElements.ts';
import { xmlAttrValue, xmlElements } from '../officeXml.ts';

interface DocxParagraph {
  readonly properties: string;
  /** The position in the XML at which the number is inserted. */
  readonly textStart: number;
  /** True if the paragraph may be invisible. It isn't certain whether Word counts it. */
  readonly isPossiblyHidden: boolean;
}

/**
 * The content of the last two elements is skipped: paragraphs in text boxes aren't counted, and after `mc:Choice` the
 * same content follows in a simpler version.
 */
const RELEVANT_TAGS = /<(w:p|w:pPr|w:tcPr|w:trPr|w:txbxContent|mc:Choice)(?=[\s/>])[^<>]*>/g;

/**
 * Returns the paragraphs in order, as if all tracked changes were accepted. Paragraphs without properties are left out,
 * because they name neither a list nor a style.
 */
export function* paragraphsWithProperties(document: string): Generator<DocxParagraph> {
  const tagPattern = new RegExp(RELEVANT_TAGS);
  let coveredCellEnd = 0;
  // If the end of a paragraph was deleted, its text belongs to the next paragraph. These variables contain the
  // positions at which such joined paragraphs begin.
  let joinedStart: number | undefined;
  let nextJoinedStart: number | undefined;

  for (let tagMatch = tagPattern.exec(document); tagMatch; tagMatch = tagPattern.exec(document)) {
    const [tag, name] = tagMatch;
    if (name === 'w:p') {
      joinedStart = nextJoinedStart;
      nextJoinedStart = undefined;
    }
    if (name === 'w:p' || tag.endsWith('/>')) continue;

    const contentStart = tagPattern.lastIndex;
    const end = findContentEnd(document, name, contentStart);
    tagPattern.lastIndex = end;
    if (!name.endsWith('Pr')) continue;
    // Leaves out the properties from before a tracked change.
    const [properties] = document.slice(contentStart, end).split(`<${name}Change`, 1);
    const isDeleted = /<w:del[\s/>]/.test(properties);
    if (name === 'w:trPr') {
      if (isDeleted) tagPattern.lastIndex = findContentEnd(document, 'w:tr', end);
    } else if (name === 'w:tcPr') {
      if (end > coveredCellEnd && isCoveredCell(properties))
        coveredCellEnd = findContentEnd(document, 'w:tc', end);
    } else if (isDeleted) {
      nextJoinedStart = joinedStart ?? tagMatch.index;
    } else if (!/<w:moveFrom[\s/>]/.test(properties)) {
      const isOnlySectionBreak =
        properties.includes('<w:sectPr') && document.startsWith('</w:pPr></w:p>', end);
      yield {
        properties,
        textStart: joinedStart ?? tagMatch.index,
        isPossiblyHidden: end < coveredCellEnd || isOnlySectionBreak || hasHiddenEnd(properties),
      };
    }
  }
}

/** Returns true if the cell was merged with the cell above, which covers it. */
function isCoveredCell(cellProperties: string): boolean {
  const [merged] = xmlElements(cellProperties, 'w:vMerge');
  return merged !== undefined && xmlAttrValue(merged.tag, 'w:val') !== 'restart';
}

/**
 * Returns whether the end of the paragraph is hidden. An end with `specVanish` doesn't count as hidden: it only lets
 * the next paragraph continue in the same line.
 */
function hasHiddenEnd(properties: string): boolean {
  return isSwitchedOn(properties, 'w:vanish') && !isSwitchedOn(properties, 'w:specVanish');
}
