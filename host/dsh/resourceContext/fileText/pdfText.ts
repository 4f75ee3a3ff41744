// The text of a PDF file, page by page. Pages that are only a picture go to the recognition, where there is one.
import type { DocumentTextExtraction, DocumentTextExtractionInput } from './documentExtraction.ts';
import { normalizeExtractedText, textOrNoText } from './extractedText.ts';
import type { PdfEngine } from './pdfEngine.ts';
import { runPdfOcrFallback } from './scannedPages.ts';

type LoadingTask = ReturnType<Awaited<ReturnType<PdfEngine['load']>>['getDocument']>;
export type PdfDocument = Awaited<LoadingTask['promise']>;

export async function extractPdfText(
  engine: PdfEngine,
  input: DocumentTextExtractionInput,
): Promise<DocumentTextExtraction> {
  let task: LoadingTask | undefined;
  try {
    const { getDocument, options } = await engine.load(input.pdfResourcePaths);
    // The engine takes the bytes away from whoever hands them over.
    task = getDocument({ ...options, data: new Uint8Array(input.bytes) });
    return await readPages(engine, await task.promise, input);
  } catch (error) {
    return { ok: false, reason: isPdfPasswordError(error) ? 'encrypted' : 'corrupt' };
  } finally {
    task?.destroy().catch(() => {});
  }
}

async function readPages(
  engine: PdfEngine,
  document: PdfDocument,
  { byteBudget, maxPages, pdfOcrFallback }: DocumentTextExtractionInput,
): Promise<DocumentTextExtraction> {
  const pageCount = document.numPages;
  const texts: string[] = [];
  let size = -1;
  while (texts.length < Math.min(pageCount, maxPages) && (texts.length === 0 || size < byteBudget)) {
    const page = await document.getPage(texts.length + 1);
    let text = '';
    // Piece by piece: a small file can hold a page of so many texts that all of them at once take the host's memory.
    for await (const { items } of page.streamTextContent({}) as AsyncIterable<TextLayer>)
      text += textLayerToString(items);
    texts.push(text);
    size += Buffer.byteLength(text) + 1;
    page.cleanup();
    // The engine never lets go of the event loop by itself.
    await new Promise((resolve) => setImmediate(resolve));
  }
  const pagesProcessed = texts.length;
  const stoppedEarly = pagesProcessed < pageCount;
  if (pdfOcrFallback) {
    const entries = texts.map((text, index) => ({
      pageNumber: index + 1,
      text: normalizeExtractedText(text) || null,
    }));
    const plan = { entries, pageCount, textLayerStoppedEarly: stoppedEarly };
    if (entries.some(({ text }) => text === null))
      return runPdfOcrFallback(document, pdfOcrFallback, byteBudget, plan, engine.loadNativeCanvas());
  }
  return textOrNoText({ text: texts.join('\n'), stoppedEarly, pagesProcessed, pageCount });
}

type TextLayer = Awaited<ReturnType<Awaited<ReturnType<PdfDocument['getPage']>>['getTextContent']>>;

function textLayerToString(items: TextLayer['items']): string {
  let text = '';
  for (const item of items) if ('str' in item) text += item.hasEOL ? `${item.str}\n` : item.str;
  return text.replace(RADICALS, (radical) => SIMPLIFIED_RADICALS.get(radical) ?? radical.normalize('NFKC'));
}

/**
 * Browsers print "人民" with the signs of the radicals, which look the same and are other characters: no search, quotation
 * or law title would match them.
 */
const SIMPLIFIED_RADICALS: ReadonlyMap<string, string> = new Map(
  Array.from('⼾⺒⺓⺟⺠⻁⻄⻅⻆⻉⻋⻓⻔⻘⻙⻚⻛⻜⻝⻢⻣⻤⻥⻦⻧⻨⻩⻬⻮⻰⻳', (radical, index) => [
    radical,
    '户巳幺母民虎西见角贝车长门青韦页风飞食马骨鬼鱼鸟卤麦黄齐齿龙龟'[index]!,
  ]),
);
const RADICALS = new RegExp(`[\\u2f00-\\u2fd5${[...SIMPLIFIED_RADICALS.keys()].join('')}]`, 'g');

function isPdfPasswordError(error: unknown): boolean {
  const { name, message } = error as Partial<Error>;
  return name === 'PasswordException' || /password/i.test(`${message}`);
}
