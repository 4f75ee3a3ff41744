// The automatic numbers of a Word file: "第三条" and "8.2" stand nowhere in its text, Word counts them whenever it shows the
// document. Here they are counted in the same way and written into the document's XML. A wrong number would have somebody
// cite the wrong clause, so where it isn't certain what Word shows, there is none.
import { buildTextElement, elementValue, parseWholeNumber } from './docxElements.ts';
import { countParagraph, currentLabel, type List, readLists } from './docxNumbering/lists.ts';
import { paragraphsWithProperties } from './docxNumbering/paragraphs.ts';
import { xmlAttrValue, xmlElements } from './officeXml.ts';

interface DocxParts {
  readonly document: string;
  readonly numbering: string;
  readonly styles: string;
}

/** The document's XML with the number of each paragraph as a text in front of its own. */
export function insertNumbers({ document, numbering, styles }: DocxParts): string {
  const lists = readLists(numbering);
  // Such a field is a number within a line, and the lists may go on counting from it.
  if (lists.size === 0 || document.includes('LISTNUM')) return document;
  const listPositionOf = createListPositionFinder(lists, readStyles(styles));
  const pieces: string[] = [];
  let copiedUpTo = 0;
  for (const { properties, textStart, isPossiblyHidden } of paragraphsWithProperties(document)) {
    const { list, depth = 0 } = listPositionOf(
      readStyle('', elementValue(properties, 'w:pStyle'), properties),
    );
    if (!list?.levels[depth]) continue;
    countParagraph(list, depth, isPossiblyHidden);
    const label = currentLabel(list, depth);
    if (label === '') continue;
    pieces.push(document.slice(copiedUpTo, textStart), buildTextElement(label));
    copiedUpTo = textStart;
  }
  return pieces.join('') + document.slice(copiedUpTo);
}

/** Of a paragraph too: it has no id, and is based on its style. What isn't told here is inherited. */
interface Style {
  readonly id: string;
  readonly basedOn: string | undefined;
  /** "0" takes an inherited number away: no list has this id. */
  readonly listId: string | undefined;
  readonly depth: number | undefined;
}

function readStyle(id: string, basedOn: string | undefined, properties: string): Style {
  const [{ content } = { content: '' }] = xmlElements(properties, 'w:numPr');
  const depth = elementValue(content, 'w:ilvl');
  return {
    id,
    basedOn,
    listId: elementValue(content, 'w:numId'),
    depth: depth === undefined ? undefined : parseWholeNumber(depth),
  };
}

function readStyles(xml: string): ReadonlyMap<string | undefined, Style> {
  const styles = new Map<string, Style>();
  for (const { tag, content } of xmlElements(xml, 'w:style')) {
    // Were this one numbered, all the lines without a style would count.
    if (xmlAttrValue(tag, 'w:default') === '1') continue;
    const id = xmlAttrValue(tag, 'w:styleId') ?? '';
    const [properties] = content.split('<w:pPrChange', 1);
    styles.set(id, readStyle(id, elementValue(content, 'w:basedOn'), properties));
  }
  return styles;
}

interface ListPosition {
  readonly list?: List | undefined;
  readonly depth?: number | undefined;
}

/** Real styles are based on a handful of others, a broken one on itself. */
const MAX_STYLE_DEPTH = 20;

function createListPositionFinder(
  lists: ReadonlyMap<string, List>,
  styles: ReadonlyMap<string | undefined, Style>,
) {
  return function listPositionOf({ id, basedOn, listId, depth }: Style, generation = 0): ListPosition {
    const parent = styles.get(basedOn);
    const inherited = parent && generation < MAX_STYLE_DEPTH ? listPositionOf(parent, generation + 1) : {};
    const list = listId === undefined ? inherited.list : lists.get(listId);
    // A level can name its style; else the style names its level.
    const levelOfStyle = list?.levels.findIndex((level) => level?.styleId === id) ?? -1;
    return { list, depth: levelOfStyle === -1 ? (depth ?? inherited.depth) : levelOfStyle };
  };
}
