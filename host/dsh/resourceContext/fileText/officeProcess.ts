// A process's entry: reads one Word, Excel or PowerPoint file. It may take seconds, or more memory than there is: a file of
// 100 KB can unpack to a text at which the whole process ends. A thread would take the application along.
import type { DocumentTextExtraction } from './documentExtraction.ts';
import { extractDocxText } from './docxText.ts';
import type { OfficeDocument } from './officePackage.ts';
import { extractPptxText } from './pptxText.ts';
import { extractXlsxText } from './xlsxText.ts';

export type OfficeFormat = keyof typeof FORMATS;

const FORMATS = { docx: extractDocxText, xlsx: extractXlsxText, pptx: extractPptxText };

process.once('message', async (given) => {
  const { format, ...document } = given as OfficeDocument & { readonly format: OfficeFormat };
  const extraction = await FORMATS[format](document).catch(
    (): DocumentTextExtraction => ({ ok: false, reason: 'corrupt' }),
  );
  process.send?.(extraction, () => process.disconnect());
});
