// Adds the automatic numbers of a Word file, such as 第三条 or 8.2, to its XML. The file doesn't contain them: Word counts
// the paragraphs whenever it shows the document. The code here counts in the same way. With a wrong number, somebody
// might cite the wrong clause. So if it isn't certain which number Word shows, no number is added.
import { buildTextElement, elementValue, parseWholeNumber } from './docxElements.ts';
import { countParagraph, currentLabel, type List, readLists } from './docxNumbering/lists.ts';
import { paragraphsWithProperties } from './docxNumbering/paragraphs.ts';
import { xmlAttrValue, xmlElements } from './officeXml.ts';

interface DocxParts {
  readonly document: string;
  readonly numbering: string;
  readonly styles: string;
}

/** Returns the document's XML with the automatic numbers, each in front of its paragraph's text. */
export function insertNumbers({ document, numbering, styles }: DocxParts): string {
  const lists = readLists(numbering);
  // A LISTNUM field is a number inside a line, and lists may continue from it. Such fields aren't supported, so the
  // whole document gets no numbers.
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

/**
 * The numbering of a style or of a single paragraph. A paragraph has an empty id, and is based on its style. Undefined
 * values are inherited.
 */
interface Style {
  readonly id: string;
  readonly basedOn: string | undefined;
  /** "0" removes an inherited number: no list has this id. */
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
    // Ignores the numbering of the default style. It also applies to paragraphs that name neither a style nor a list,
    // but these aren't counted here.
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

/**
 * At most this many parent styles are followed. Real styles have only a few, but in a broken file a style can be its
 * own parent.
 */
const MAX_STYLE_DEPTH = 20;

function createListPositionFinder(
  lists: ReadonlyMap<string, List>,
  styles: ReadonlyMap<string | undefined, Style>,
) {
  return function listPositionOf({ id, basedOn, listId, depth }: Style, generation = 0): ListPosition {
    const parent = styles.get(basedOn);
    const inherited = parent && generation < MAX_STYLE_DEPTH ? listPositionOf(parent, generation + 1) : {};
    const list = listId === undefined ? inherited.list : lists.get(listId);
    // If a list level names this style, the style belongs to that level. If not, the style names its level itself or
    // inherits the level.
    const levelOfStyle = list?.levels.findIndex((level) => level?.styleId === id) ?? -1;
    return { list, depth: levelOfStyle === -1 ? (depth ?? inherited.depth) : levelOfStyle };
  };
}
