// The paragraphs of a Word file that may have an automatic number, found in its XML.
import { contentEnd, isSwitchedOn } from '../docxElements.ts';
import { xmlAttrValue, xmlElements } from '../officeXml.ts';

interface DocxParagraph {
  readonly properties: string;
  /** Where its number belongs. */
  readonly textStart: number;
  /** Word may leave it out of the count, because it isn't seen. */
  readonly mayBeHidden: boolean;
}

/**
 * Nothing in the last two counts: text boxes have their own lists, and a choice is followed by the same content in a plainer
 * form.
 */
const PLACES = /<(w:p|w:pPr|w:tcPr|w:trPr|w:txbxContent|mc:Choice)(?=[\s/>])[^<>]*>/g;

/** In their order, as the document stands once its tracked changes are accepted. Only those with properties have numbers. */
export function* paragraphsWithProperties(document: string): Generator<DocxParagraph> {
  const places = new RegExp(PLACES);
  let coveredCellEnd = 0;
  // Where the end of a paragraph was deleted, its text begins the next one.
  let joinedStart: number | undefined;
  let nextJoinedStart: number | undefined;

  for (let place = places.exec(document); place; place = places.exec(document)) {
    const [tag, name] = place;
    if (name === 'w:p') {
      joinedStart = nextJoinedStart;
      nextJoinedStart = undefined;
    }
    if (name === 'w:p' || tag.endsWith('/>')) continue;

    const contentStart = places.lastIndex;
    const end = contentEnd(document, name, contentStart);
    places.lastIndex = end;
    if (!name.endsWith('Pr')) continue;
    // What follows there is from before a tracked change.
    const [properties] = document.slice(contentStart, end).split(`<${name}Change`, 1);
    const isDeleted = /<w:del[\s/>]/.test(properties);
    if (name === 'w:trPr') {
      if (isDeleted) places.lastIndex = contentEnd(document, 'w:tr', end);
    } else if (name === 'w:tcPr') {
      if (end > coveredCellEnd && isCovered(properties)) coveredCellEnd = contentEnd(document, 'w:tc', end);
    } else if (isDeleted) {
      nextJoinedStart = joinedStart ?? place.index;
    } else if (!/<w:moveFrom[\s/>]/.test(properties)) {
      const isOnlySectionBreak =
        properties.includes('<w:sectPr') && document.startsWith('</w:pPr></w:p>', end);
      yield {
        properties,
        textStart: joinedStart ?? place.index,
        mayBeHidden: end < coveredCellEnd || isOnlySectionBreak || hasHiddenEnd(properties),
      };
    }
  }
}

/** By the cell above, with which it was merged. */
function isCovered(cellProperties: string): boolean {
  const [merged] = xmlElements(cellProperties, 'w:vMerge');
  return merged !== undefined && xmlAttrValue(merged.tag, 'w:val') !== 'restart';
}

/** Not one that only lets the next paragraph go on in the same line. */
function hasHiddenEnd(properties: string): boolean {
  return isSwitchedOn(properties, 'w:vanish') && !isSwitchedOn(properties, 'w:specVanish');
}
