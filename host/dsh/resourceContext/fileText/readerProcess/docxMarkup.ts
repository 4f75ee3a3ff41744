// Simplifies a Word file's XML for the converter, which drops some texts and takes most of its time for how the others look.
import { contentEnd, textElement } from './docxElements.ts';
import { BOX_OR_TICK, plainForm, signOf } from './docxSigns.ts';
import { xmlAttrValue } from './officeXml.ts';

/** Stands where something was that no plain text can show. */
export const FORMULA = '［公式］';
/** Web systems put the whole text into the file as a web page, which Word makes its own when it saves the file. */
export const EMBEDDED_TEXT = '［此处嵌入的内容未读取，用 Word 打开并重新保存后才能读取］';

/** Each would join the last word of a line with the first of the next. */
const LINE_BREAK = /<w:(?:br|cr)(?=[\s/>])[^<>]*\/>/g;
const SIGN = /<w:sym(?=\s)[^<>]*\/>/g;
/**
 * A text that has its pronunciation above it, what a simple field such as a merged name shows, the sign of a box to tick, a
 * text with a direction of its own, as copied telephone numbers have it, a formula, and what stands in an ellipse or in a shape
 * that has no form for older programs. As plain groups they are read, and the pronunciation still isn't.
 */
const DROPPED_GROUPS =
  /(<\/?)(?:w:ruby(?:Base)?|w:fldSimple|w14:checkbox|w:dir|w:bdo|m:oMath(?:Para)?|v:oval|wp:inline|wp:anchor|a:graphic(?:Data)?|wpc:wpc|wpg:(?:wgp|grpSp)|wps:(?:wsp|txbx))(?=[\s/>])/g;
/** The text in a shape follows its paragraph, as it does for shapes of older programs. */
const DRAWING = /(<\/?)w:drawing(?=[\s/>])/g;
/** The runs and texts of formulas. */
const FORMULA_PIECES = /(<\/?)m:(?=[rt][\s/>])/g;

/** Each holds a drawing in several forms, for newer and older programs. */
const DRAWING_FORMS = /<(mc:AlternateContent)(?=[\s>])[^<>]*>/g;
const LOOKS_AND_FORMULAS = /<(w:pPr|w:rPr|m:oMath|o:OLEObject|w:altChunk)(?=[\s/>])[^<>]*>/g;

export const withPlainMarkup = (document: string): string =>
  replaceElements(replaceElements(document, DRAWING_FORMS, readableDrawing), LOOKS_AND_FORMULAS, plainElement)
    .replace(LINE_BREAK, textElement('\n'))
    .replace(SIGN, plainSign)
    .replace(BOX_OR_TICK, plainForm)
    .replace(DRAWING, '$1w:pict')
    .replace(DROPPED_GROUPS, '$1w:smartTag')
    .replace(FORMULA_PIECES, '$1w:');

/** Not every sign comes from a symbol font. */
function plainSign(tag: string): string {
  const code = Number.parseInt(xmlAttrValue(tag, 'w:char') ?? '', 16);
  const ownSign = code > 0xff && code < 0xd800 ? String.fromCharCode(code) : '';
  return textElement(signOf(xmlAttrValue(tag, 'w:font') ?? '', code) ?? ownSign);
}

/** Replaces the elements that begin with such a tag, each with all that stands within it. */
function replaceElements(
  document: string,
  tags: RegExp,
  replace: (element: string, name: string) => string,
): string {
  const places = new RegExp(tags);
  const pieces: string[] = [];
  let copied = 0;
  for (let found = places.exec(document); found; found = places.exec(document)) {
    const [tag, name = ''] = found;
    if (!tag.endsWith('/>')) {
      const endTag = contentEnd(document, name, places.lastIndex);
      places.lastIndex = document.indexOf('>', endTag) + 1 || document.length;
    }
    const element = document.slice(found.index, places.lastIndex);
    const replacement = replace(element, name);
    if (replacement === element) continue;
    pieces.push(document.slice(copied, found.index), replacement);
    copied = places.lastIndex;
  }
  return pieces.join('') + document.slice(copied);
}

const DRAWN_TEXT = '<w:txbxContent';
const CHOICES = /(<\/?)mc:(?:AlternateContent|Choice)(?=[\s>])/g;

/** The converter reads only the form for older programs, for which some write a picture or nothing. */
function readableDrawing(drawing: string): string {
  const olderForm = drawing.slice(drawing.lastIndexOf('<mc:Fallback'));
  const isLost = drawing.includes(DRAWN_TEXT) && !olderForm.includes(DRAWN_TEXT);
  return isLost ? drawing.replace(CHOICES, '$1w:smartTag') : drawing;
}

function plainElement(element: string, name: string): string {
  switch (name) {
    case 'm:oMath': {
      // Whatever doesn't stand in one line, such as a fraction, has its pieces in these.
      const isPlain = !/<m:(?:e|num)[\s/>]/.test(element);
      return isPlain ? element : `<w:r>${textElement(FORMULA)}</w:r>`;
    }
    case 'o:OLEObject':
      return /ProgID="Equation\./.test(element) ? textElement(FORMULA) : '';
    case 'w:altChunk':
      return `<w:p><w:r>${textElement(EMBEDDED_TEXT)}</w:r></w:p>`;
    default:
      // Of the looks only what was deleted matters.
      return /<w:del[\s/>]/.test(element) ? element : '';
  }
}
