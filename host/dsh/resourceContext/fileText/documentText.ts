// Extracts the text of Word, PDF, Excel and PowerPoint files. If that fails, returns the reason.
import { ownValue } from '#shared/simpleValues.ts';
import type { ExtractableKind } from '#shared/workspaceResourceRef.ts';
import { errorText } from '../../../common/errorText.ts';
import type {
  DocumentExtraction,
  DocumentTextExtraction,
  DocumentTextExtractionInput,
} from './documentExtraction.ts';
import { createReaderPool, type DocumentReadersDeps, type RunReaderTask } from './documentReaders.ts';
import { toWholeNumber, UNPACKS_TO_TOO_MUCH } from './extractedText.ts';
import { extractPdfText } from './pdfText.ts';

/**
 * Word, Excel and PowerPoint files of the newer kind are all zip archives, so these bytes can't
 * tell the three apart; the extension decides which reader gets the file.
 */
const ZIP_LOCAL_FILE_HEADER = [0x50, 0x4b, 0x03, 0x04];
const PDF_MAGIC = [0x25, 0x50, 0x44, 0x46];
/** The first bytes of old Office files (.doc, .xls, .ppt), and of new ones that are encrypted with a password. */
const OLE2_COMPOUND_MAGIC = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1];
/** Encrypted Office files contain this name. Old Office files, which begin with the same bytes, don't. */
const ENCRYPTED_PART_NAME = Buffer.from('EncryptionInfo', 'utf16le');

export function createDocumentExtraction(deps: DocumentReadersDeps): DocumentExtraction {
  const withReader = createReaderPool(deps);
  return {
    async extractDocumentText(rawInput) {
      // The code below relies on these values: " PDF " becomes "pdf", a page limit of 2.7 becomes
      // 2, and a page limit of NaN or 0 becomes 1. A negative byte budget becomes 0.
      const input: DocumentTextExtractionInput = {
        ...rawInput,
        extension: rawInput.extension.trim().toLowerCase(),
        byteBudget: toWholeNumber(rawInput.byteBudget, 0),
        maxPages: toWholeNumber(rawInput.maxPages, 1),
      };
      const taskOrFailure = ownValue(TASK_CREATORS, input.extension)?.(input) ?? UNSUPPORTED;
      // A failure that the extension or the first bytes already show is returned here, so no
      // reader is asked.
      if (typeof taskOrFailure !== 'function') return taskOrFailure;
      // A reader that throws and one that answers null both end as a failure result, so the caller
      // needn't catch the reader's errors.
      return (await withReader(taskOrFailure).catch(toFailure)) ?? CORRUPT;
    },
    async removeHiddenParts(bytes) {
      if (!hasMagicPrefix(bytes, ZIP_LOCAL_FILE_HEADER)) return null;
      const answer = await withReader((runTask) => runTask('hiddenParts', bytes));
      // Null already means that the bytes aren't a zip archive, so a reader without an answer must
      // be an error; the caller couldn't tell the two cases apart otherwise. Errors of the reader
      // aren't caught here either.
      if (answer === null) throw new Error('The hidden parts of the file can’t be removed.');
      return answer.visibleFile;
    },
  };
}

const UNSUPPORTED: DocumentTextExtraction = { ok: false, reason: 'unsupported-type' };
const MISMATCH: DocumentTextExtraction = { ok: false, reason: 'magic-mismatch' };
const ENCRYPTED: DocumentTextExtraction = { ok: false, reason: 'encrypted' };
const CORRUPT: DocumentTextExtraction = { ok: false, reason: 'corrupt' };

const toFailure = (error: unknown): DocumentTextExtraction =>
  errorText(error) === UNPACKS_TO_TOO_MUCH ? { ok: false, reason: 'too-large' } : CORRUPT;

/**
 * In a file shorter than the prefix, the absent bytes are undefined and don't match, so its length
 * needs no check.
 */
const hasMagicPrefix = (bytes: Uint8Array, prefix: readonly number[]): boolean =>
  prefix.every((byte, index) => bytes[index] === byte);

/** A function that reads the document, or a failure that is known without reading the document. */
type ReadTaskOrFailure =
  ((runTask: RunReaderTask) => Promise<DocumentTextExtraction | null>) | DocumentTextExtraction;

const TASK_CREATORS: Readonly<
  Record<ExtractableKind, (input: DocumentTextExtractionInput) => ReadTaskOrFailure>
> = {
  docx: (input) => createOfficeTask('docx', input),
  pdf: (input) =>
    hasMagicPrefix(input.bytes, PDF_MAGIC) ? (runTask) => extractPdfText(runTask, input) : MISMATCH,
  xlsx: (input) => createOfficeTask('xlsx', input),
  pptx: (input) => createOfficeTask('pptx', input),
};

function createOfficeTask(
  kind: 'docx' | 'xlsx' | 'pptx',
  { bytes, byteBudget, maxPages }: DocumentTextExtractionInput,
): ReadTaskOrFailure {
  if (hasMagicPrefix(bytes, ZIP_LOCAL_FILE_HEADER))
    return (runTask) => runTask(kind, { bytes, byteBudget, maxPages });
  if (!hasMagicPrefix(bytes, OLE2_COMPOUND_MAGIC)) return MISMATCH;
  // For docx the whole file is searched, so a .doc renamed to .docx is a mismatch. An xlsx or pptx
  // with these first bytes is reported as encrypted without a search.
  return kind === 'docx' && !Buffer.from(bytes).includes(ENCRYPTED_PART_NAME) ? MISMATCH : ENCRYPTED;
}
