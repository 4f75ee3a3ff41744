// Extracts the text of a PDF file. If recognition is available, this includes pages that are only a picture.
import type { DocumentTextExtraction, DocumentTextExtractionInput } from './documentExtraction.ts';
import type { RunReaderTask } from './documentReaders.ts';
import { appendFields, normalizeExtractedText, toExtractionResult } from './extractedText.ts';
import { findStampedScans } from './pdfStamps.ts';
import { runPdfOcrFallback } from './scannedPages.ts';

/** Returns null if the reader process ended before it had read the pages. */
export async function extractPdfText(
  runTask: RunReaderTask,
  { bytes, byteBudget, maxPages, pdfResourcePaths, pdfOcrFallback }: DocumentTextExtractionInput,
): Promise<DocumentTextExtraction | null> {
  // This task must run first. It is the only one that gets the bytes, and the later tasks name
  // just pages of the file it has read.
  const readResult = await runTask('pdf', { bytes, byteBudget, maxPages, pdfResourcePaths });
  if (!readResult?.ok) return readResult;
  const { texts, pageCount, canBeDrawn } = readResult;
  const pagesProcessed = texts.length;
  const fields = await runTask('pdfFields', { pageCount: pagesProcessed, byteBudget }).catch(() => null);
  // Missing fields also make the result incomplete: with 10 of 10 pages read but fields for only
  // 7, this is true. If the fields task fails, the page texts are still used.
  const stoppedEarly = pagesProcessed < pageCount || (fields?.length ?? 0) < pagesProcessed;
  if (pdfOcrFallback) {
    const pageTexts = texts.map(normalizeExtractedText);
    // A failed check counts as no picture, so the page keeps its own text.
    const hasLargePicture = async (pageNumber: number) =>
      (await runTask('pdfPictures', pageNumber).catch(() => null)) === true;
    const stampedScans = await findStampedScans(pageTexts, hasLargePicture);
    // A null text marks a page for recognition. The stamp of a scanned page is dropped here, but
    // its form fields are passed on.
    const entries = pageTexts.map((text, index) => ({
      pageNumber: index + 1,
      text: text === '' || stampedScans.has(index + 1) ? null : text,
      fields: fields?.[index],
    }));
    const plan = { entries, pageCount, textLayerStoppedEarly: stoppedEarly };
    const drawPage = canBeDrawn ? (pageNumber: number) => runTask('pdfPage', pageNumber) : null;
    // Without such a page, the plain text below is returned, as if recognition weren't available.
    if (entries.some(({ text }) => text === null))
      return runPdfOcrFallback(drawPage, pdfOcrFallback, byteBudget, plan);
  }
  const text = texts.map((text, index) => appendFields(text, fields?.[index]?.filledText)).join('\n');
  return toExtractionResult({ text, stoppedEarly, pagesProcessed, pageCount });
}
