// Turns the bytes of a Word, PDF, Excel or PowerPoint file into text, or says why there is none.
import { fork } from 'node:child_process';
import type {
  DocumentExtraction,
  DocumentTextExtraction,
  DocumentTextExtractionInput,
} from './documentExtraction.ts';
import { wholeNumber } from './extractedText.ts';
import type { OfficeDocument } from './officePackage.ts';
import type { OfficeFormat } from './officeProcess.ts';
import { createPdfEngine } from './pdfEngine.ts';
import { extractPdfText } from './pdfText.ts';

const ZIP_LOCAL_FILE_HEADER = [0x50, 0x4b, 0x03, 0x04];
const PDF_MAGIC = [0x25, 0x50, 0x44, 0x46];
/** Old Office files, and new ones that are sealed with a password. */
const OLE2_COMPOUND_MAGIC = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1];

export interface DocumentExtractionDeps {
  /** The folder of the application's package.json. */
  appPath(): string;
  /** The script of the process that reads Office files. */
  readonly officeProcess: string;
  /** The process ends when it needs more. */
  readonly officeMemoryMb?: number;
}

export function createDocumentExtraction(deps: DocumentExtractionDeps): DocumentExtraction {
  const engine = createPdfEngine(deps.appPath);
  return {
    async extractDocumentText(given) {
      const input: DocumentTextExtractionInput = {
        ...given,
        extension: given.extension.trim().toLowerCase(),
        byteBudget: wholeNumber(given.byteBudget, 0),
        maxPages: wholeNumber(given.maxPages, 1),
      };
      const { bytes, extension } = input;
      switch (extension) {
        case 'pdf':
          return hasMagicPrefix(bytes, PDF_MAGIC) ? extractPdfText(engine, input) : MISMATCH;
        case 'xlsx':
        case 'pptx':
          if (hasMagicPrefix(bytes, OLE2_COMPOUND_MAGIC)) return { ok: false, reason: 'encrypted' };
          break;
        case 'docx':
          break;
        default:
          return { ok: false, reason: 'unsupported-type' };
      }
      if (!hasMagicPrefix(bytes, ZIP_LOCAL_FILE_HEADER)) return MISMATCH;
      return readInProcess(deps, extension, input);
    },
  };
}

const MISMATCH: DocumentTextExtraction = { ok: false, reason: 'magic-mismatch' };
const CORRUPT: DocumentTextExtraction = { ok: false, reason: 'corrupt' };

const hasMagicPrefix = (bytes: Uint8Array, prefix: readonly number[]): boolean =>
  prefix.every((byte, index) => bytes[index] === byte);

function readInProcess(
  { officeProcess, officeMemoryMb = 1536 }: DocumentExtractionDeps,
  format: OfficeFormat,
  { bytes, byteBudget, maxPages }: OfficeDocument,
): Promise<DocumentTextExtraction> {
  return new Promise((resolve) => {
    const reader = fork(officeProcess, {
      execArgv: [`--max-old-space-size=${officeMemoryMb}`],
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    });
    reader.once('message', (extraction) => resolve(extraction as DocumentTextExtraction));
    // Comes after the answer, however long that is; the end of the process may come before.
    reader.once('disconnect', () => resolve(CORRUPT));
    reader.once('error', () => resolve(CORRUPT));
    reader.send({ format, bytes, byteBudget, maxPages }, (error) => error && resolve(CORRUPT));
  });
}
