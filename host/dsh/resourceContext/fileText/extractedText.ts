// Cleans up extracted text and builds the result of an extraction, for all types of documents.
import { isFilled } from '#shared/simpleValues.ts';
import type { DocumentTextExtraction, ExtractedText } from './documentExtraction.ts';

/** Shown before the text of a Word file with tracked changes or comments. */
export const TRACKED_CHANGES_NOTICE = '（原文件有修订或批注：以下是接受全部修订后的正文，不含批注。）';

/** The beginning of the notice that names the hidden sheets, columns and rows of an Excel file. */
export const HIDDEN_PARTS_NOTICE_START = '（原文件有隐藏的内容，在 Excel 里看不到，但下文里有：';

/** True for a line that isn't part of the file: the notice before the text of a Word or Excel file. */
export const isFileNotice = (line: string): boolean =>
  line === TRACKED_CHANGES_NOTICE || line.startsWith(HIDDEN_PARTS_NOTICE_START);

/** Removes white space and NUL characters from both ends. Unlike a regular expression, this takes only linear time. */
export function normalizeExtractedText(text: string): string {
  let start = 0;
  let end = text.length;
  while (start < end && isPadding(text[start])) start += 1;
  while (end > start && isPadding(text[end - 1])) end -= 1;
  return text.slice(start, end);
}

const isPadding = (character: string) => /[\s\0]/.test(character);

/** Returns the failure "no-text" if the text is only white space. */
export function toExtractionResult({ text, ...counts }: ExtractedText): DocumentTextExtraction {
  const normalized = normalizeExtractedText(text);
  return normalized === '' ? { ok: false, reason: 'no-text' } : { ok: true, text: normalized, ...counts };
}

/** Returns the text of a page, followed by the contents of its form fields. */
export const appendFields = (text: string, fields = ''): string => [text, fields].filter(isFilled).join('\n');

/** Decodes text as UTF-8 or, if that fails, as GB 18030, which older Chinese programs use. */
export function decodeText(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gb18030').decode(bytes);
  }
}

/** The message of the error that is thrown if a document is too large once it is unpacked. */
export const UNPACKS_TO_TOO_MUCH = 'unpacks to too much';

/** Returns the number without its fraction, but at least `minimum`. */
export const toWholeNumber = (value: number, minimum: number): number =>
  Math.max(minimum, Math.trunc(value) || 0);

/** The text of a sheet or slide. If there are no lines, the heading is left out, too. */
export interface Section {
  readonly heading: string;
  /** The lines are read one by one, and reading stops when the text has reached its maximum size. */
  readonly lines: Iterable<string>;
}

/**
 * Joins the texts of sheets or slides. Stops after `maxPages` sheets or slides, or when the text has `byteBudget`
 * bytes. The sheet or slide that reaches `byteBudget` counts as processed only if it is complete and the last one.
 */
export async function joinSections<T>(
  sources: readonly T[],
  readSection: (source: T, index: number) => Promise<Section>,
  { byteBudget, maxPages }: { readonly byteBudget: number; readonly maxPages: number },
): Promise<DocumentTextExtraction> {
  const writtenLines: string[] = [];
  let size = 0;
  const isFull = () => size >= byteBudget;
  function addLine(line: string): void {
    writtenLines.push(line);
    size += Buffer.byteLength(line) + 1;
  }
  /** Returns false if the text has reached its maximum size before the end of the document. */
  function addSection({ heading, lines }: Section, isLast: boolean): boolean {
    let hasHeading = false;
    for (const line of lines) {
      if (!hasHeading) addLine(heading);
      hasHeading = true;
      if (isFull()) return false;
      addLine(line);
    }
    return isLast || !hasHeading || !isFull();
  }

  const pageCount = sources.length;
  let pagesProcessed = 0;
  for (const [index, source] of sources.slice(0, maxPages).entries()) {
    if (!addSection(await readSection(source, index), index === pageCount - 1)) break;
    pagesProcessed += 1;
  }
  const stoppedEarly = pagesProcessed < pageCount;
  return toExtractionResult({ text: writtenLines.join('\n'), stoppedEarly, pagesProcessed, pageCount });
}
