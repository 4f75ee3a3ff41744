// Turns the bytes of a Word, PDF, Excel or PowerPoint file into text, or says why there is none.
import { ownValue } from '../../../../src/services/dsh/text.ts';
import type { ExtractableKind } from '../../../../src/services/dsh/workspaceResourceRef.ts';
import { errorText } from '../../../common/errorText.ts';
import type {
  DocumentExtraction,
  DocumentTextExtraction,
  DocumentTextExtractionInput,
} from './documentExtraction.ts';
import { type AskReader, createDocumentReaders, type DocumentReadersDeps } from './documentReaders.ts';
import { UNPACKS_TO_TOO_MUCH, wholeNumber } from './extractedText.ts';
import { extractPdfText } from './pdfText.ts';

const ZIP_LOCAL_FILE_HEADER = [0x50, 0x4b, 0x03, 0x04];
const PDF_MAGIC = [0x25, 0x50, 0x44, 0x46];
/** Old Office files, and new ones that are sealed with a password. */
const OLE2_COMPOUND_MAGIC = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1];
/** Only the latter have a part of this name. */
const SEALED_PART = Buffer.from('EncryptionInfo', 'utf16le');

export function createDocumentExtraction(deps: DocumentReadersDeps): DocumentExtraction {
  const withReader = createDocumentReaders(deps);
  return {
    async extractDocumentText(given) {
      const input: DocumentTextExtractionInput = {
        ...given,
        extension: given.extension.trim().toLowerCase(),
        byteBudget: wholeNumber(given.byteBudget, 0),
        maxPages: wholeNumber(given.maxPages, 1),
      };
      const reading = ownValue(READERS, input.extension)?.(input) ?? UNSUPPORTED;
      if (typeof reading !== 'function') return reading;
      return (await withReader(reading).catch(failed)) ?? CORRUPT;
    },
  };
}

const UNSUPPORTED: DocumentTextExtraction = { ok: false, reason: 'unsupported-type' };
const MISMATCH: DocumentTextExtraction = { ok: false, reason: 'magic-mismatch' };
const ENCRYPTED: DocumentTextExtraction = { ok: false, reason: 'encrypted' };
const CORRUPT: DocumentTextExtraction = { ok: false, reason: 'corrupt' };

const failed = (error: unknown): DocumentTextExtraction =>
  errorText(error) === UNPACKS_TO_TOO_MUCH ? { ok: false, reason: 'too-large' } : CORRUPT;

const hasMagicPrefix = (bytes: Uint8Array, prefix: readonly number[]): boolean =>
  prefix.every((byte, index) => bytes[index] === byte);

/** What has the document read, or why that isn't even tried. */
type Reading = ((ask: AskReader) => Promise<DocumentTextExtraction | null>) | DocumentTextExtraction;

const READERS: Readonly<Record<ExtractableKind, (input: DocumentTextExtractionInput) => Reading>> = {
  docx: (input) => readOffice('docx', input),
  pdf: (input) => (hasMagicPrefix(input.bytes, PDF_MAGIC) ? (ask) => extractPdfText(ask, input) : MISMATCH),
  xlsx: (input) => readOffice('xlsx', input),
  pptx: (input) => readOffice('pptx', input),
};

function readOffice(
  kind: 'docx' | 'xlsx' | 'pptx',
  { bytes, byteBudget, maxPages, keepsColumns }: DocumentTextExtractionInput,
): Reading {
  if (hasMagicPrefix(bytes, ZIP_LOCAL_FILE_HEADER))
    return (ask) => ask(kind, { bytes, byteBudget, maxPages, keepsColumns });
  if (!hasMagicPrefix(bytes, OLE2_COMPOUND_MAGIC)) return MISMATCH;
  return kind === 'docx' && !Buffer.from(bytes).includes(SEALED_PART) ? MISMATCH : ENCRYPTED;
}
