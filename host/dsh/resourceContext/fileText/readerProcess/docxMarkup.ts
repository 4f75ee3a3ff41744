// Simplifies a Word file's XML for the converter, which drops some texts and takes most of its time for how the others look.
import { buildTextElement, findContentEnd } from './docxElements.ts';
import { BOX_OR_TICK, commonVariantOf, symbolOf } from './docxSigns.ts';
import { xmlAttrValue } from './officeXml.ts';

/** Stands where something was that no plain text can show. */
export const FORMULA_PLACEHOLDER = '［公式］';
/** Web systems put the whole text into the file as a web page, which Word makes its own when it saves the file. */
export const EMBEDDED_TEXT_PLACEHOLDER = '［此处嵌入的内容未读取，用 Word 打开并重新保存后才能读取］';

/** Each would join the last word of a line with the first of the next. */
const LINE_BREAK_TAG = /<w:(?:br|cr)(?=[\s/>])[^<>]*\/>/g;
const SYMBOL_TAG = /<w:sym(?=\s)[^<>]*\/>/g;
/**
 * A text that has its pronunciation above it, what a simple field such as a merged name shows, the sign of a box to tick, a
 * text with a direction of its own, as copied telephone numbers have it, a formula, and what stands in an ellipse or in a shape
 * that has no form for older programs. As plain groups they are read, and the pronunciation still isn't.
 */
const DROPPED_GROUPS =
  /(<\/?)(?:w:ruby(?:Base)?|w:fldSimple|w14:checkbox|w:dir|w:bdo|m:oMath(?:Para)?|v:oval|wp:inline|wp:anchor|a:graphic(?:Data)?|wpc:wpc|wpg:(?:wgp|grpSp)|wps:(?:wsp|txbx))(?=[\s/>])/g;
/** The text in a shape follows its paragraph, as it does for shapes of older programs. */
const DRAWING_TAG = /(<\/?)w:drawing(?=[\s/>])/g;
/** The runs and texts of formulas. */
const FORMULA_TAG_PREFIX = /(<\/?)m:(?=[rt][\s/>])/g;

/** Each holds a drawing in several forms, for newer and older programs. */
const DRAWING_ALTERNATIVES = /<(mc:AlternateContent)(?=[\s>])[^<>]*>/g;
const FORMATTING_AND_FORMULAS = /<(w:pPr|w:rPr|m:oMath|o:OLEObject|w:altChunk)(?=[\s/>])[^<>]*>/g;

export const simplifyMarkup = (document: string): string =>
  replaceElements(
    replaceElements(document, DRAWING_ALTERNATIVES, keepDrawnText),
    FORMATTING_AND_FORMULAS,
    simplifyElement,
  )
    .replace(LINE_BREAK_TAG, buildTextElement('\n'))
    .replace(SYMBOL_TAG, replaceSymbolTag)
    .replace(BOX_OR_TICK, commonVariantOf)
    .replace(DRAWING_TAG, '$1w:pict')
    .replace(DROPPED_GROUPS, '$1w:smartTag')
    .replace(FORMULA_TAG_PREFIX, '$1w:');

/** Not every sign comes from a symbol font. */
function replaceSymbolTag(tag: string): string {
  const code = Number.parseInt(xmlAttrValue(tag, 'w:char') ?? '', 16);
  const ownCharacter = code > 0xff && code < 0xd800 ? String.fromCharCode(code) : '';
  return buildTextElement(symbolOf(xmlAttrValue(tag, 'w:font') ?? '', code) ?? ownCharacter);
}

/** Replaces the elements that begin with such a tag, each with all that stands within it. */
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

/** The converter reads only the form for older programs, for which some write a picture or nothing. */
function keepDrawnText(drawing: string): string {
  const olderForm = drawing.slice(drawing.lastIndexOf('<mc:Fallback'));
  const isTextLost = drawing.includes(TEXT_BOX_TAG) && !olderForm.includes(TEXT_BOX_TAG);
  return isTextLost ? drawing.replace(CHOICE_TAGS, '$1w:smartTag') : drawing;
}

function simplifyElement(element: string, name: string): string {
  switch (name) {
    case 'm:oMath': {
      // Whatever doesn't stand in one line, such as a fraction, has its pieces in these.
      const isPlain = !/<m:(?:e|num)[\s/>]/.test(element);
      return isPlain ? element : `<w:r>${buildTextElement(FORMULA_PLACEHOLDER)}</w:r>`;
    }
    case 'o:OLEObject':
      return /ProgID="Equation\./.test(element) ? buildTextElement(FORMULA_PLACEHOLDER) : '';
    case 'w:altChunk':
      return `<w:p><w:r>${buildTextElement(EMBEDDED_TEXT_PLACEHOLDER)}</w:r></w:p>`;
    default:
      // Of the looks only what was deleted matters.
      return /<w:del[\s/>]/.test(element) ? element : '';
  }
}
