// Simplifies a Word file's XML for the converter, which drops some texts and takes most of its time for how the others look.
import { contentEnd, textElement } from './docxElements.ts';

/** Stands where something was that no plain text can show. */
export const FORMULA = '［公式］';

/** Each would join the last word of a line with the first of the next. */
const LINE_BREAK = /<w:(?:br|cr)(?=[\s/>])[^<>]*\/>/g;
/**
 * A text that has its pronunciation above it, what a simple field such as a merged name shows, the sign of a box to tick, a
 * text with a direction of its own, as copied telephone numbers have it, and a formula. As plain groups they are read, and the
 * pronunciation still isn't.
 */
const DROPPED_GROUPS =
  /(<\/?)(?:w:ruby(?:Base)?|w:fldSimple|w14:checkbox|w:dir|w:bdo|m:oMath(?:Para)?)(?=[\s/>])/g;
/** The runs and texts of formulas. */
const FORMULA_PIECES = /(<\/?)m:(?=[rt][\s/>])/g;

export const withPlainMarkup = (document: string): string =>
  withPlainElements(document)
    .replace(LINE_BREAK, textElement('\n'))
    .replace(DROPPED_GROUPS, '$1w:smartTag')
    .replace(FORMULA_PIECES, '$1w:');

const ELEMENTS = /<(w:pPr|w:rPr|m:oMath|o:OLEObject)(?=[\s/>])[^<>]*>/g;

function withPlainElements(document: string): string {
  const elements = new RegExp(ELEMENTS);
  const pieces: string[] = [];
  let copied = 0;
  for (let found = elements.exec(document); found; found = elements.exec(document)) {
    const [tag, name = ''] = found;
    if (!tag.endsWith('/>')) {
      const endTag = contentEnd(document, name, elements.lastIndex);
      elements.lastIndex = document.indexOf('>', endTag) + 1 || document.length;
    }
    const element = document.slice(found.index, elements.lastIndex);
    const plain = plainElement(name, element);
    if (plain === element) continue;
    pieces.push(document.slice(copied, found.index), plain);
    copied = elements.lastIndex;
  }
  return pieces.join('') + document.slice(copied);
}

function plainElement(name: string, element: string): string {
  switch (name) {
    case 'm:oMath': {
      // Whatever doesn't stand in one line, such as a fraction, has its pieces in these.
      const isPlain = !/<m:(?:e|num)[\s/>]/.test(element);
      return isPlain ? element : `<w:r>${textElement(FORMULA)}</w:r>`;
    }
    case 'o:OLEObject':
      return /ProgID="Equation\./.test(element) ? textElement(FORMULA) : '';
    default:
      // Of the looks only what was deleted matters.
      return /<w:del[\s/>]/.test(element) ? element : '';
  }
}
