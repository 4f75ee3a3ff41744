// A thread's entry: reads one Word, Excel or PowerPoint file. A thread of its own, because such a file can take seconds,
// or more memory than there is; then only the thread ends.
import { parentPort, workerData } from 'node:worker_threads';
import type { DocumentTextExtraction } from './documentExtraction.ts';
import { extractDocxText } from './docxText.ts';
import type { OfficeDocument } from './officePackage.ts';
import { extractPptxText } from './pptxText.ts';
import { extractXlsxText } from './xlsxText.ts';

export type OfficeFormat = keyof typeof FORMATS;

const FORMATS = { docx: extractDocxText, xlsx: extractXlsxText, pptx: extractPptxText };

const { format, ...document } = workerData as OfficeDocument & { readonly format: OfficeFormat };
FORMATS[format](document)
  .catch((): DocumentTextExtraction => ({ ok: false, reason: 'corrupt' }))
  .then((extraction) => parentPort?.postMessage(extraction));
