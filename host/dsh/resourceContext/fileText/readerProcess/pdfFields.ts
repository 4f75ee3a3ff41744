// What was typed, ticked or chosen in the fields of a PDF form, or typed onto one that has no fields. It is no part of the
// text on its pages.
import { decodeText } from '../extractedText.ts';
import type { PdfDocument } from './pdfPages.ts';

/** What the engine tells of a field. Its types leave that open. */
interface FormField {
  readonly id: string;
  /** "FreeText" is one that was typed onto the page. */
  readonly subtype: string;
  readonly annotationFlags: number;
  readonly contentsObj: { readonly str: string };
  /** This and the name are absent for what else lies on a page, such as links and notes. */
  readonly fieldType?: 'Tx' | 'Btn' | 'Ch' | 'Sig' | null;
  readonly fieldName?: string;
  /** The name that the form shows to people; often empty. */
  readonly alternativeText: string;
  readonly fieldValue?: string | readonly string[] | null;
  /** Of a radio button: the value that its group has when this one is chosen. */
  readonly buttonValue?: string | null;
  readonly options?: readonly { readonly exportValue: string; readonly displayValue: string }[];
  /** Told of fields only. */
  readonly hidden?: boolean;
  readonly password?: boolean;
  /** Whether the file holds a picture of the field, or asks its readers to draw one. */
  readonly hasAppearance: boolean;
  /** What the picture in the file says; only of texts. */
  readonly textContent?: readonly string[];
}

const HIDDEN_FLAG = 2;

/** A line for each, with its name where it has one. */
export interface PageFields {
  readonly filledText: string;
  /** Those among them that a drawn page doesn't show. */
  readonly undrawnText: string;
}

/** Page by page. Stops at `byteBudget`, maybe before the last page: many fields can share one long value. */
export async function readFilledFields(
  document: PdfDocument,
  { pageCount, byteBudget }: { readonly pageCount: number; readonly byteBudget: number },
): Promise<PageFields[]> {
  const pages: PageFields[] = [];
  let size = -1;
  while (pages.length < pageCount && size < byteBudget) {
    const page = await document.getPage(pages.length + 1);
    // By name, because a field can stand on a page twice, while two fields may be shown under one name.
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
    // The engine doesn't read a long text, which the file holds as a stream.
    if (fieldType !== 'Btn') return normalizeLineBreaks(fieldValue || drawnText);
    const isChosen = fieldValue !== 'Off' && (buttonValue ?? fieldValue) === fieldValue;
    return isChosen ? decodeState(fieldValue) : '';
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

/** What the engine itself has to draw lacks the Chinese characters, so a text counts only where the file holds its picture. */
const isDrawn = ({ fieldType, hasAppearance, textContent }: FormField): boolean =>
  fieldType === 'Tx' ? textContent !== undefined : hasAppearance;

/** The states of boxes and buttons are bytes to the engine, and "是" is a common one. */
function decodeState(state: string): string {
  const isBytes = /[\x80-\xff]/.test(state) && !/[^\x00-\xff]/.test(state);
  return isBytes ? decodeText(Buffer.from(state, 'latin1')) : state;
}
