// The types of the services that read the text of documents, scanned pages and images. The host registers the service
// for documents here. Until then, every document counts as an unsupported type.
import type { Clock } from '../../../common/clock.ts';
import { createSlot } from '../../../common/sharedSlot.ts';
import type { WorkspaceFileEntry } from './workspaceStoreAdapter.ts';

export type ExtractionFailureReason =
  | 'unsupported-type'
  | 'magic-mismatch'
  | 'encrypted'
  | 'corrupt'
  /** The unpacked content is too large. */
  | 'too-large'
  /** The text is embedded in the file as another document, such as a web page. */
  | 'embedded-text'
  | 'no-text'
  | 'ocr-failed';

export interface ExtractedText {
  readonly text: string;
  /** A notice that a model should read before the text. Leave it out of documents that are created from the text. */
  readonly preface?: string;
  /** True if the text doesn't cover the whole document. */
  readonly stoppedEarly: boolean;
  readonly pagesProcessed: number;
  readonly pageCount: number;
}

export type DocumentTextExtraction =
  ({ readonly ok: true } & ExtractedText) | { readonly ok: false; readonly reason: ExtractionFailureReason };

export interface DocumentTextExtractionInput {
  readonly bytes: Uint8Array;
  readonly extension: string;
  /** Reading stops when the text has this many bytes in UTF-8. Word files are always read completely. */
  readonly byteBudget: number;
  /** At most this many pages, sheets or slides are read. Word files are always read completely. */
  readonly maxPages: number;
  /** For PDF files: how to recognise the text of scanned pages. If missing, these pages aren't read. */
  readonly pdfOcrFallback?: PdfOcrFallbackOptions;
  /** For PDF files: the folders with the PDF engine's data, if they aren't the application's own. */
  readonly pdfResourcePaths?: PdfResourcePaths;
}

/** Folders of the PDF engine's data, as paths that end in "/". */
export interface PdfResourcePaths {
  /** Tables of the character codes in Chinese, Japanese and Korean fonts. Many files can't be read without them. */
  readonly cMapUrl?: string;
  readonly standardFontDataUrl?: string;
  /** Decoders for the image formats that copiers use for scans. */
  readonly wasmUrl?: string;
}

export interface PdfOcrFallbackOptions {
  readonly recognizePage: PageRecognizer;
  readonly maxOcrPages: number;
  readonly timeoutMs: number;
  readonly cache?: PdfOcrCache | null;
  readonly cacheKey?: string;
  /** Measures the time for `timeoutMs`. By default, this is a clock that stops while the computer sleeps. */
  readonly clock?: Clock;
}

export type PageRecognizer = (page: {
  readonly pngBytes: Uint8Array;
  /** Counted from 1. */
  readonly pageNumber: number;
}) => Promise<
  | { readonly ok: true; readonly text: string }
  | { readonly ok: false; readonly kind: 'unavailable' | 'failed' }
>;

export interface PdfOcrCache {
  get(key: string): ExtractedText | null;
  put(key: string, outcome: ExtractedText): void;
}

export interface DocumentExtraction {
  /** Never throws. If reading fails, the result contains the reason. */
  extractDocumentText(input: DocumentTextExtractionInput): Promise<DocumentTextExtraction>;
  /**
   * Returns a copy of an Excel file without its hidden sheets, columns and rows. Returns null if nothing is hidden, or if
   * the file has another format. Throws if the file can't be read.
   */
  removeHiddenParts(bytes: Uint8Array): Promise<Uint8Array | null>;
}

const NO_EXTRACTION: DocumentExtraction = {
  extractDocumentText: async () => ({ ok: false, reason: 'unsupported-type' }),
  removeHiddenParts: async () => null,
};

const extractionSlot = createSlot<DocumentExtraction>('last');
export const registerDocumentExtraction = extractionSlot.register;
export const getDocumentExtraction = (): DocumentExtraction => extractionSlot.get() ?? NO_EXTRACTION;

/**
 * What is needed to read scanned pages: the recognition itself, and its limits for one file and for all files of a
 * prompt.
 */
export interface PromptOcrContext {
  createPageRecognizer(file: {
    readonly workspaceId: string;
    readonly fileId: string;
    readonly entry: WorkspaceFileEntry;
  }): PageRecognizer;
  readonly maxOcrPages: number;
  readonly timeoutMs: number;
  readonly budgetMsPerTurn: number;
  readonly cache: PdfOcrCache | null;
  /** Measures both time limits. It should stop while the computer sleeps. */
  readonly clock?: Clock;
  /**
   * Returns who is signed in. If another user signs in while a file is being read, the file isn't sent to the cloud.
   */
  readonly ownerScope?: () => string | null;
  /**
   * Lets the cloud read the whole file. Returns null if that fails, and never throws. Missing if no backend is
   * configured.
   */
  readonly cloudOcrFallback?: (file: {
    readonly bytes: Uint8Array;
    readonly filename: string;
  }) => Promise<string | null>;
}

export interface ImageToRead {
  readonly workspaceId: string;
  readonly fileId: string;
  readonly entry: WorkspaceFileEntry;
  readonly bytes: Uint8Array;
  readonly requestId: string;
}

export type ImageOcrFailure =
  | 'unsupported-format'
  | 'too-large'
  | 'unavailable'
  /** Unavailable until the application is restarted. */
  | 'needs-restart'
  | 'not-found'
  | 'unsupported'
  | 'internal';

export type ImageOcrReader = (image: ImageToRead) => Promise<
  | {
      readonly ok: true;
      readonly text: string;
      readonly parser: string;
      readonly blockCount: number;
      readonly tableCount: number;
    }
  | { readonly ok: false; readonly kind: ImageOcrFailure }
>;
