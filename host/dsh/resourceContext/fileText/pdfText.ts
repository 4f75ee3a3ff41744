// The text of a PDF file, page by page. Pages that are only a picture go to the recognition, where there is one.
import type { DocumentTextExtraction, DocumentTextExtractionInput } from './documentExtraction.ts';
import type { AskReader } from './documentReaders.ts';
import { normalizeExtractedText, textOrNoText, withFields } from './extractedText.ts';
import { runPdfOcrFallback } from './scannedPages.ts';

/** Null when the file can't be read to its end. */
export async function extractPdfText(
  ask: AskReader,
  { bytes, byteBudget, maxPages, pdfResourcePaths, pdfOcrFallback }: DocumentTextExtractionInput,
): Promise<DocumentTextExtraction | null> {
  const pages = await ask('pdf', { bytes, byteBudget, maxPages, pdfResourcePaths });
  if (!pages?.ok) return pages;
  const { texts, pageCount, canBeDrawn } = pages;
  const pagesProcessed = texts.length;
  const fields = await ask('pdfFields', { pageCount: pagesProcessed, byteBudget }).catch(() => null);
  const stoppedEarly = pagesProcessed < pageCount || (fields?.length ?? 0) < pagesProcessed;
  if (pdfOcrFallback) {
    const entries = texts.map((text, index) => ({
      pageNumber: index + 1,
      text: normalizeExtractedText(text) || null,
      fields: fields?.[index],
    }));
    const plan = { entries, pageCount, textLayerStoppedEarly: stoppedEarly };
    const drawPage = canBeDrawn ? (pageNumber: number) => ask('pdfPage', pageNumber) : null;
    if (entries.some(({ text }) => text === null))
      return runPdfOcrFallback(drawPage, pdfOcrFallback, byteBudget, plan);
  }
  const text = texts.map((text, index) => withFields(text, fields?.[index]?.filled)).join('\n');
  return textOrNoText({ text, stoppedEarly, pagesProcessed, pageCount });
}
