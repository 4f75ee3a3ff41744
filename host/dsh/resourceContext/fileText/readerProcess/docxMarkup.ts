// Simplifies a Word file's XML for the converter that extracts the text. Without this, the converter would drop some
// texts, and spend most of its time on formatting.
import { buildTextElement, findContentEnd } from './docxElements.ts';
import { BOX_OR_TICK, commonVariantOf, symbolOf } from './docxSymbols.ts';
import { xmlAttrValue } from './officeXml.ts';

/** Replaces a formula that can't be written as plain text. */
export const FORMULA_PLACEHOLDER = '［公式］';
/**
 * Replaces another document that is embedded in the file, such as a web page. Some web systems create such files. Word
 * turns the embedded document into normal text when it saves the file.
 */
export const EMBEDDED_TEXT_PLACEHOLDER = '［此处嵌入的内容未读取，用 Word 打开并重新保存后才能读取］';

/** Without a replacement, the converter would drop these tags and join the words before and after. */
const LINE_BREAK_TAG = /<w:(?:br|cr)(?=[\s/>])[^<>]*\/>/g;
/** How many columns a table's row leaves free before its first cell. The converter would move the row to the left. */
const ROW_INDENT = /<w:gridBefore\s+w:val="(\d+)"\s*\/>(.{0,1000}?<\/w:trPr>)/gs;
const SYMBOL_TAG = /<w:sym(?=\s)[^<>]*\/>/g;
/**
 * Elements whose text the converter would drop: words with their pronunciation above, simple fields such as merged
 * names, checkboxes, text with its own direction (as in copied phone numbers), formulas, and text in ellipses and some
 * other shapes. They are renamed to a plain group, whose text is read. The pronunciation is still dropped.
 */
const GROUPS_TO_KEEP =
  /(<\/?)(?:w:ruby(?:Base)?|w:fldSimple|w14:checkbox|w:dir|w:bdo|m:oMath(?:Para)?|v:oval|wp:inline|wp:anchor|a:graphic(?:Data)?|wpc:wpc|wpg:(?:wgp|grpSp)|wps:(?:wsp|txbx))(?=[\s/>])/g;
/**
 * Drawings of newer programs. They are renamed to the older element, so that the converter puts the text of a shape
 * after the paragraph.
 */
const DRAWING_TAG = /(<\/?)w:drawing(?=[\s/>])/g;
/** The beginning of the tags for runs and texts in formulas. */
const FORMULA_TAG_PREFIX = /(<\/?)m:(?=[rt][\s/>])/g;

/** Matches an element that contains the same drawing in two versions: for newer and for older programs. */
const DRAWING_ALTERNATIVES = /<(mc:AlternateContent)(?=[\s>])[^<>]*>/g;
const FORMATTING_AND_FORMULAS = /<(w:pPr|w:rPr|m:oMath|o:OLEObject|w:altChunk)(?=[\s/>])[^<>]*>/g;

export const simplifyMarkup = (document: string): string =>
  replaceElements(
    replaceElements(document, DRAWING_ALTERNATIVES, keepDrawnText),
    FORMATTING_AND_FORMULAS,
    simplifyElement,
  )
    .replace(ROW_INDENT, '$2<w:tc><w:tcPr><w:gridSpan w:val="$1"/></w:tcPr></w:tc>')
    .replace(LINE_BREAK_TAG, buildTextElement('\n'))
    .replace(SYMBOL_TAG, replaceSymbolTag)
    .replace(BOX_OR_TICK, commonVariantOf)
    .replace(DRAWING_TAG, '$1w:pict')
    .replace(GROUPS_TO_KEEP, '$1w:smartTag')
    .replace(FORMULA_TAG_PREFIX, '$1w:');

/** Returns the text for a symbol. If the font isn't a known symbol font, the code stands for a normal character. */
function replaceSymbolTag(tag: string): string {
  const code = Number.parseInt(xmlAttrValue(tag, 'w:char') ?? '', 16);
  const ownCharacter = code > 0xff && code < 0xd800 ? String.fromCharCode(code) : '';
  return buildTextElement(symbolOf(xmlAttrValue(tag, 'w:font') ?? '', code) ?? ownCharacter);
}

/** Replaces each element that begins with one of the tags, including its content. */
function replaceElements(
  document: string,
  tags: RegExp,
  replace: (element: string, name: string) => string,
): string {
  const tagPattern = new RegExp(tags);
  const pieces: string[] = [];
  let copiedUpTo = 0;
  for (let tagMatch = tagPattern.exec(document); tagMatch; tagMatch = tagPattern.exec(document)) {
    const [tag, name = ''] = tagMatch;
    if (!tag.endsWith('/>')) {
      const endTagStart = findContentEnd(document, name, tagPattern.lastIndex);
      tagPattern.lastIndex = document.indexOf('>', endTagStart) + 1 || document.length;
    }
    const element = document.slice(tagMatch.index, tagPattern.lastIndex);
    const replacement = replace(element, name);
    if (replacement === element) continue;
    pieces.push(document.slice(copiedUpTo, tagMatch.index), replacement);
    copiedUpTo = tagPattern.lastIndex;
  }
  return pieces.join('') + document.slice(copiedUpTo);
}

const TEXT_BOX_TAG = '<w:txbxContent';
const CHOICE_TAGS = /(<\/?)mc:(?:AlternateContent|Choice)(?=[\s>])/g;

/**
 * Makes sure that the converter reads the text in a drawing. The converter reads only the version for older programs,
 * which may be empty or only a picture. In that case, the tags are changed so that the converter reads the newer
 * version.
 */
function keepDrawnText(drawing: string): string {
  const olderForm = drawing.slice(drawing.lastIndexOf('<mc:Fallback'));
  const isTextLost = drawing.includes(TEXT_BOX_TAG) && !olderForm.includes(TEXT_BOX_TAG);
  return isTextLost ? drawing.replace(CHOICE_TAGS, '$1w:smartTag') : drawing;
}

function simplifyElement(element: string, name: string): string {
  switch (name) {
    case 'm:oMath': {
      // Formulas with these elements, such as fractions, can't be written in one line of text.
      const isPlain = !/<m:(?:e|num)[\s/>]/.test(element);
      return isPlain ? element : `<w:r>${buildTextElement(FORMULA_PLACEHOLDER)}</w:r>`;
    }
    case 'o:OLEObject':
      return /ProgID="Equation\./.test(element) ? buildTextElement(FORMULA_PLACEHOLDER) : '';
    case 'w:altChunk':
      return `<w:p><w:r>${buildTextElement(EMBEDDED_TEXT_PLACEHOLDER)}</w:r></w:p>`;
    default:
      // Formatting is removed, unless it marks a deletion.
      return /<w:del[\s/>]/.test(element) ? element : '';
  }
}
