// The paragraphs of a Word file that may have an automatic number, found in its XML.
import { findContentEnd, isSwitchedOn } from '../docxElements.ts';
import { xmlAttrValue, xmlElements } from '../officeXml.ts';

interface DocxParagraph {
  readonly properties: string;
  /** Where its number belongs. */
  readonly textStart: number;
  /** Word may leave it out of the count, because it isn't seen. */
  readonly isPossiblyHidden: boolean;
}

/**
 * Nothing in the last two counts: text boxes have their own lists, and a choice is followed by the same content in a plainer
 * form.
 */
const RELEVANT_TAGS = /<(w:p|w:pPr|w:tcPr|w:trPr|w:txbxContent|mc:Choice)(?=[\s/>])[^<>]*>/g;

/** In their order, as the document stands once its tracked changes are accepted. Only those with properties have numbers. */
export function* paragraphsWithProperties(document: string): Generator<DocxParagraph> {
  const tagPattern = new RegExp(RELEVANT_TAGS);
  let coveredCellEnd = 0;
  // Where the end of a paragraph was deleted, its text begins the next one.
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
    // What follows there is from before a tracked change.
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

/** By the cell above, with which it was merged. */
function isCoveredCell(cellProperties: string): boolean {
  const [merged] = xmlElements(cellProperties, 'w:vMerge');
  return merged !== undefined && xmlAttrValue(merged.tag, 'w:val') !== 'restart';
}

/** Not one that only lets the next paragraph go on in the same line. */
function hasHiddenEnd(properties: string): boolean {
  return isSwitchedOn(properties, 'w:vanish') && !isSwitchedOn(properties, 'w:specVanish');
}
