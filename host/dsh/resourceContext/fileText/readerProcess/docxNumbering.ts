// The automatic numbers of a Word file: "第三条" and "8.2" stand nowhere in its text, Word counts them whenever it shows the
// document. Here they are counted in the same way and written into the document's XML. A wrong number would have somebody
// cite the wrong clause, so where it isn't certain what Word shows, there is none.
import { countParagraph, currentLabel, type List, readLists } from './docxNumbering/lists.ts';
import { paragraphsWithProperties } from './docxNumbering/paragraphs.ts';
import { elementValue, wholeNumber } from './docxNumbering/properties.ts';
import { xmlAttrValue, xmlElements } from './officePackage.ts';

export interface DocxParts {
  readonly document: string;
  readonly numbering: string;
  readonly styles: string;
}

/** A style is based on another, and that one again: real ones on a handful, a broken one on itself. */
const MAX_STYLE_DEPTH = 20;

/** The document's XML with the number of each paragraph as a text in front of its own. */
export function withNumbers({ document, numbering, styles }: DocxParts): string {
  const lists = readLists(numbering);
  // Such a field is a number within a line, and the lists may go on counting from it.
  if (lists.size === 0 || document.includes('LISTNUM')) return document;
  const findPlace = createPlaceFinder(lists, readStyles(styles));
  const pieces: string[] = [];
  let copied = 0;
  for (const { properties, textStart, mayBeHidden } of paragraphsWithProperties(document)) {
    const { list, depth = 0 } = findPlace(properties);
    if (!list?.levels[depth]) continue;
    countParagraph(list, depth, !mayBeHidden);
    const label = currentLabel(list, depth).replaceAll('&', '&amp;').replaceAll('<', '&lt;');
    if (label === '') continue;
    pieces.push(document.slice(copied, textStart), `<w:t xml:space="preserve">${label}</w:t>`);
    copied = textStart;
  }
  return pieces.join('') + document.slice(copied);
}

interface Place {
  readonly list?: List;
  readonly depth?: number;
}

/** Finds where a paragraph with these properties stands: they name the list and the level, or their style does. */
function createPlaceFinder(lists: ReadonlyMap<string, List>, styles: ReadonlyMap<string, Style>) {
  const placesOfStyles = new Map<string, Place>();

  return (properties: string): Place => {
    const styleId = elementValue(properties, 'w:pStyle') ?? '';
    const inherited = placesOfStyles.get(styleId) ?? placeOfStyle(styleId);
    placesOfStyles.set(styleId, inherited);
    const { listId, depth = inherited.depth } = readListReference(properties);
    return { list: listId === undefined ? inherited.list : lists.get(listId), depth };
  };

  function placeOfStyle(styleId: string): Place {
    const family: Style[] = [];
    let style = styles.get(styleId);
    while (style && family.length < MAX_STYLE_DEPTH) {
      family.push(style);
      style = styles.get(style.basedOn);
    }
    const { listId = '' } = family.find(({ listId }) => listId !== undefined) ?? {};
    const list = lists.get(listId);
    if (!list) return {};
    // Levels can name their styles; else a style names its level.
    const depths = family.map(({ id, depth }) => {
      const named = list.levels.findIndex((level) => level?.styleId === id);
      return named === -1 ? depth : named;
    });
    return { list, depth: depths.find((depth) => depth !== undefined) };
  }
}

interface ListReference {
  /** "0" takes an inherited number away: no list has this id. */
  readonly listId: string | undefined;
  readonly depth: number | undefined;
}

function readListReference(properties: string): ListReference {
  const [{ content } = { content: '' }] = xmlElements(properties, 'w:numPr');
  const depth = elementValue(content, 'w:ilvl');
  return {
    listId: elementValue(content, 'w:numId'),
    depth: depth === undefined ? undefined : wholeNumber(depth),
  };
}

interface Style extends ListReference {
  readonly id: string;
  readonly basedOn: string;
}

function readStyles(xml: string): ReadonlyMap<string, Style> {
  const styles = new Map<string, Style>();
  for (const { tag, content } of xmlElements(xml, 'w:style')) {
    // Were this one numbered, all the lines without a style would count.
    if (xmlAttrValue(tag, 'w:default') === '1') continue;
    const id = xmlAttrValue(tag, 'w:styleId') ?? '';
    const basedOn = elementValue(content, 'w:basedOn') ?? '';
    const [properties] = content.split('<w:pPrChange', 1);
    styles.set(id, { id, basedOn, ...readListReference(properties) });
  }
  return styles;
}
