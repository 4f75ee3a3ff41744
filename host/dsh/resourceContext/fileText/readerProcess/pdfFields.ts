// What was typed, ticked or chosen in the fields of a PDF form, which is no part of the text on its pages.
import { decodeText } from '../extractedText.ts';
import type { PdfDocument } from './pdfPages.ts';

/** What the engine tells of a field. Its types leave that open. */
interface FormField {
  /** Absent for what else lies on a page, such as links and notes. */
  readonly fieldType?: 'Tx' | 'Btn' | 'Ch' | 'Sig' | null;
  readonly fieldName: string;
  /** The name that the form shows to people; often empty. */
  readonly alternativeText: string;
  readonly fieldValue: string | readonly string[] | null;
  /** Of a radio button: the value that its group has when this one is chosen. */
  readonly buttonValue?: string | null;
  readonly options?: readonly { readonly exportValue: string; readonly displayValue: string }[];
  readonly hidden: boolean;
  readonly password: boolean;
  /** Whether the file holds a picture of the field, or asks its readers to draw one. */
  readonly hasAppearance: boolean;
  /** What the picture in the file says; only of text fields. */
  readonly textContent?: readonly string[];
}

/** A line with name and value for each. */
export interface PageFields {
  readonly filled: string;
  /** Those among them that a drawn page doesn't show. */
  readonly undrawn: string;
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
    const filled = new Map<string, { readonly line: string; readonly isDrawn: boolean }>();
    for (const field of (await page.getAnnotations()) as FormField[]) {
      const value = field.fieldType && !field.hidden && !field.password ? filledValue(field) : '';
      if (value === '') continue;
      const line = `${field.alternativeText || field.fieldName}：${value}`;
      filled.set(`${field.fieldName}：${value}`, { line, isDrawn: isDrawn(field) });
      size += Buffer.byteLength(line);
      if (size >= byteBudget) break;
    }
    const fields = [...filled.values()];
    const undrawn = fields.filter(({ isDrawn }) => !isDrawn);
    pages.push({ filled: linesOf(fields), undrawn: linesOf(undrawn) });
    page.cleanup();
  }
  return pages;
}

const linesOf = (fields: readonly { readonly line: string }[]) => fields.map(({ line }) => line).join('\n');

function filledValue({ fieldType, fieldValue, buttonValue, options = [] }: FormField): string {
  if (typeof fieldValue === 'string') {
    if (fieldType !== 'Btn') return fieldValue.replace(/\r\n?/g, '\n').trim();
    const isChosen = fieldValue !== 'Off' && (buttonValue ?? fieldValue) === fieldValue;
    return isChosen ? stateText(fieldValue) : '';
  }
  const shown = new Map(options.map(({ exportValue, displayValue }) => [exportValue, displayValue]));
  return (fieldValue ?? []).map((value) => shown.get(value) ?? value).join('、');
}

/** What the engine itself has to draw lacks the Chinese characters, so a text counts only where the file holds its picture. */
const isDrawn = ({ fieldType, hasAppearance, textContent }: FormField): boolean =>
  fieldType === 'Tx' ? textContent !== undefined : hasAppearance;

/** The states of boxes and buttons are bytes to the engine, and "是" is a common one. */
function stateText(state: string): string {
  const isBytes = /[\x80-\xff]/.test(state) && !/[^\x00-\xff]/.test(state);
  return isBytes ? decodeText(Buffer.from(state, 'latin1')) : state;
}
