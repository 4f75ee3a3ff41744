// Reads what was entered in the fields of a PDF form, and text that was typed onto a page without fields. The normal
// text of a page includes neither.
import { decodeText } from '../extractedText.ts';
import type { PdfDocument } from './pdfPages.ts';

/** A field or other annotation on a page, as the PDF engine returns it. The engine's types don't describe it. */
interface FormField {
  readonly id: string;
  /** "FreeText" means text that was typed onto the page, not into a field. */
  readonly subtype: string;
  readonly annotationFlags: number;
  readonly contentsObj: { readonly str: string };
  /** `fieldType` and `fieldName` are missing for annotations that aren't fields, such as links and notes. */
  readonly fieldType?: 'Tx' | 'Btn' | 'Ch' | 'Sig' | null;
  readonly fieldName?: string;
  /** The name that the form shows to people; often empty. */
  readonly alternativeText: string;
  readonly fieldValue?: string | readonly string[] | null;
  /** For a radio button: the value of its group if this button is chosen. */
  readonly buttonValue?: string | null;
  readonly options?: readonly { readonly exportValue: string; readonly displayValue: string }[];
  /** `hidden` and `password` are missing for annotations that aren't fields. */
  readonly hidden?: boolean;
  readonly password?: boolean;
  /** True if the file contains a picture of the field, or asks the program that shows the page to draw one. */
  readonly hasAppearance: boolean;
  /** The text in the picture that the file contains. Set only for text fields and typed text. */
  readonly textContent?: readonly string[];
}

const HIDDEN_FLAG = 2;

/** The filled fields of a page as text, each with its name if it has one. */
export interface PageFields {
  readonly filledText: string;
  /** Like `filledText`, but only with the fields that aren't visible when the page is drawn. */
  readonly undrawnText: string;
}

/**
 * Returns the filled fields of each page. Stops when their text has `byteBudget` bytes, so the last pages may be
 * missing. This limit is needed because many fields can share one long value.
 */
export async function readFilledFields(
  document: PdfDocument,
  { pageCount, byteBudget }: { readonly pageCount: number; readonly byteBudget: number },
): Promise<PageFields[]> {
  const pages: PageFields[] = [];
  let size = -1;
  while (pages.length < pageCount && size < byteBudget) {
    const page = await document.getPage(pages.length + 1);
    // A field that is on the page twice is listed only once. The key contains the field's internal name, because
    // different fields can have the same visible name.
    const filledFields = new Map<string, { readonly line: string; readonly isDrawn: boolean }>();
    for (const field of (await page.getAnnotations()) as FormField[]) {
      const { id, fieldName = '', alternativeText } = field;
      const value = isVisible(field) ? readFilledValue(field) : '';
      if (value === '') continue;
      const line = isTypedOntoPage(field)
        ? value
        : `${alternativeText || decodeFieldName(fieldName)}：${value}`;
      filledFields.set(isTypedOntoPage(field) ? id : `${fieldName}：${value}`, {
        line,
        isDrawn: isDrawn(field),
      });
      size += Buffer.byteLength(line);
      if (size >= byteBudget) break;
    }
    const fields = [...filledFields.values()];
    const undrawnFields = fields.filter(({ isDrawn }) => !isDrawn);
    pages.push({ filledText: joinLines(fields), undrawnText: joinLines(undrawnFields) });
    page.cleanup();
  }
  return pages;
}

const joinLines = (fields: readonly { readonly line: string }[]) => fields.map(({ line }) => line).join('\n');

const isTypedOntoPage = ({ subtype }: FormField): boolean => subtype === 'FreeText';

const isVisible = ({ annotationFlags, hidden, password }: FormField): boolean =>
  (annotationFlags & HIDDEN_FLAG) === 0 && !hidden && !password;

function readFilledValue(field: FormField): string {
  const drawnText = (field.textContent ?? []).join('\n');
  if (isTypedOntoPage(field)) return normalizeLineBreaks(field.contentsObj.str || drawnText);
  const { fieldType, fieldValue, buttonValue, options = [] } = field;
  if (!fieldType) return '';
  if (typeof fieldValue === 'string') {
    // The PDF library doesn't read values that are stored as streams, as long texts may be. Use the text that is drawn
    // in the field instead.
    if (fieldType !== 'Btn') return normalizeLineBreaks(fieldValue || drawnText);
    const isChosen = fieldValue !== 'Off' && (buttonValue ?? fieldValue) === fieldValue;
    return isChosen ? decodeButtonValue(fieldValue) : '';
  }
  const displayValues = new Map(options.map(({ exportValue, displayValue }) => [exportValue, displayValue]));
  return (fieldValue ?? []).map((value) => displayValues.get(value) ?? value).join('、');
}

const normalizeLineBreaks = (text: string) => text.replace(/\r\n?/g, '\n').trim();

/** LibreOffice writes the bytes of a Chinese name as #E5#90#8D. */
const decodeFieldName = (name: string) =>
  name.replace(/(?:#[89A-F][\dA-F]){2,}/g, (codes) =>
    decodeText(Buffer.from(codes.replaceAll('#', ''), 'hex')),
  );

/**
 * Returns whether the field is visible when the page is drawn. A text field counts only if the file contains a picture
 * of the field. Without a picture, the engine draws the text itself, but leaves out Chinese characters.
 */
const isDrawn = ({ fieldType, hasAppearance, textContent }: FormField): boolean =>
  fieldType === 'Tx' ? textContent !== undefined : hasAppearance;

/** Decodes the value of a checkbox or radio button. The engine returns Chinese values, such as 是, as single bytes. */
function decodeButtonValue(state: string): string {
  const isBytes = /[\x80-\xff]/.test(state) && !/[^\x00-\xff]/.test(state);
  return isBytes ? decodeText(Buffer.from(state, 'latin1')) : state;
}
