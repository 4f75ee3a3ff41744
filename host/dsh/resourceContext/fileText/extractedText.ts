// The form in which every document's text leaves the extraction, whatever format it comes from.
import { isFilled } from '../../../../src/services/dsh/text.ts';
import type { DocumentTextExtraction, ExtractedText } from './documentExtraction.ts';

/** Stands above the text of a Word file with tracked changes or comments. */
export const REVIEWED_NOTICE = '（原文件有修订或批注：以下是接受全部修订后的正文，不含批注。）';

/** Without the white space and NUL characters at either end. Looks at each of them once, however many there are. */
export function normalizeExtractedText(text: string): string {
  let start = 0;
  let end = text.length;
  while (start < end && isPadding(text[start])) start += 1;
  while (end > start && isPadding(text[end - 1])) end -= 1;
  return text.slice(start, end);
}

const isPadding = (character: string) => /[\s\0]/.test(character);

/** A document that holds nothing but white space has no text. */
export function toExtractionResult({ text, ...counts }: ExtractedText): DocumentTextExtraction {
  const normalized = normalizeExtractedText(text);
  return normalized === '' ? { ok: false, reason: 'no-text' } : { ok: true, text: normalized, ...counts };
}

/** The text of a page, followed by what its form fields hold. */
export const appendFields = (text: string, fields = ''): string => [text, fields].filter(isFilled).join('\n');

/** Older Chinese programs write their texts in the national encoding. */
export function decodeText(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gb18030').decode(bytes);
  }
}

/** With this message the reading of a document fails that is small as a file only. */
export const UNPACKS_TO_TOO_MUCH = 'unpacks to too much';

/** A limit as a whole number of at least `minimum`. */
export const toWholeNumber = (value: number, minimum: number): number =>
  Math.max(minimum, Math.trunc(value) || 0);

/** What a sheet or a slide says. One without lines is left out, its heading too. */
export interface Section {
  readonly heading: string;
  /** Read only as far as there is room for them. */
  readonly lines: Iterable<string>;
}

/**
 * Writes sheets or slides one after the other until the text holds `byteBudget` bytes or `maxPages` of them are done. One in
 * which the budget ran out doesn't count as processed, unless nothing at all was left.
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
  /** False when something is left that there was no room for. */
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
