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
}

/**
 * A line with name and value for each filled field, page by page. Stops at `byteBudget`: many fields can share one long value.
 */
export async function readFilledFields(
  document: PdfDocument,
  { pageCount, byteBudget }: { readonly pageCount: number; readonly byteBudget: number },
): Promise<string[]> {
  const pages: string[] = [];
  let size = 0;
  while (pages.length < pageCount && size < byteBudget) {
    const page = await document.getPage(pages.length + 1);
    const lines = new Set<string>();
    for (const field of (await page.getAnnotations()) as FormField[]) {
      const value = field.fieldType && !field.hidden && !field.password ? filledValue(field) : '';
      if (value === '') continue;
      const line = `${field.alternativeText || field.fieldName}：${value}`;
      lines.add(line);
      size += Buffer.byteLength(line);
      if (size >= byteBudget) break;
    }
    pages.push([...lines].join('\n'));
    page.cleanup();
  }
  return pages;
}

function filledValue({ fieldType, fieldValue, buttonValue, options = [] }: FormField): string {
  if (typeof fieldValue === 'string') {
    if (fieldType !== 'Btn') return fieldValue.replace(/\r\n?/g, '\n').trim();
    const isChosen = fieldValue !== 'Off' && (buttonValue ?? fieldValue) === fieldValue;
    return isChosen ? stateText(fieldValue) : '';
  }
  const shown = new Map(options.map(({ exportValue, displayValue }) => [exportValue, displayValue]));
  return (fieldValue ?? []).map((value) => shown.get(value) ?? value).join('、');
}

/** The states of boxes and buttons are bytes to the engine, and "是" is a common one. */
function stateText(state: string): string {
  const isBytes = /[\x80-\xff]/.test(state) && !/[^\x00-\xff]/.test(state);
  return isBytes ? decodeText(Buffer.from(state, 'latin1')) : state;
}
