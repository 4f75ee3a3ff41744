// The places of what turns documents into text: the extraction from Word, PDF, Excel and PowerPoint files, and the
// recognition of scanned pages. Until something is registered, such a document counts as a type without extraction,
// and a scanned page as one without text.
import { createSlot } from '../../../common/sharedSlot.ts';
import type { WorkspaceFileEntry } from './workspaceStoreAdapter.ts';

export type ExtractionFailureReason =
  | 'unsupported-type'
  | 'magic-mismatch'
  | 'encrypted'
  | 'corrupt'
  /** Once it is unpacked. */
  | 'too-large'
  /** The text lies in the file as a document of its own, such as a web page. */
  | 'embedded-text'
  | 'no-text'
  | 'ocr-failed';

export interface ExtractedText {
  readonly text: string;
  /** The line before it where the model reads the text. What is made of the file goes without. */
  readonly preface?: string;
  /** True when the text doesn't cover the whole document. */
  readonly stoppedEarly: boolean;
  readonly pagesProcessed: number;
  readonly pageCount: number;
}

export type DocumentTextExtraction =
  ({ readonly ok: true } & ExtractedText) | { readonly ok: false; readonly reason: ExtractionFailureReason };

export interface DocumentTextExtractionInput {
  readonly bytes: Uint8Array;
  readonly extension: string;
  /** In UTF-8. */
  readonly byteBudget: number;
  /** Counts sheets and slides, too. */
  readonly maxPages: number;
  /** For spreadsheets: keeps empty cells, so that each value stands under its heading, and puts each row on one line. */
  readonly shouldKeepColumns?: boolean;
  /** For PDF files: reads the pages that hold no text. */
  readonly pdfOcrFallback?: PdfOcrFallbackOptions;
  /** For PDF files: in place of the application's own. */
  readonly pdfResourcePaths?: PdfResourcePaths;
}

/** Folders of the PDF engine's data, as paths that end in "/". */
export interface PdfResourcePaths {
  /** What the codes of Chinese, Japanese and Korean fonts mean. Without it many such files give no text. */
  readonly cMapUrl?: string;
  readonly standardFontDataUrl?: string;
  /** The decoders of the formats in which copiers pack their scans. */
  readonly wasmUrl?: string;
}

export interface PdfOcrFallbackOptions {
  readonly recognizePage: PageRecognizer;
  readonly maxOcrPages: number;
  readonly timeoutMs: number;
  readonly cache?: PdfOcrCache | null;
  readonly cacheKey?: string;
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
  /** Never fails by exception. */
  extractDocumentText(input: DocumentTextExtractionInput): Promise<DocumentTextExtraction>;
}

const NO_EXTRACTION: DocumentExtraction = {
  extractDocumentText: async () => ({ ok: false, reason: 'unsupported-type' }),
};

const extractionSlot = createSlot<DocumentExtraction>('last');
export const registerDocumentExtraction = extractionSlot.register;
export const getDocumentExtraction = (): DocumentExtraction => extractionSlot.get() ?? NO_EXTRACTION;

/** What reads scanned pages, with its limits for one file and for all files of one prompt. */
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
  /** Who is signed in: no file goes to the cloud in another user's name than it was read in. */
  readonly ownerScope?: () => string | null;
  /** Gives the text of the whole file, or null; never fails. Absent where no backend is configured. */
  readonly cloudOcrFallback?: (file: {
    readonly bytes: Uint8Array;
    readonly filename: string;
  }) => Promise<string | null>;
}

const ocrContextLoaderSlot = createSlot<() => Promise<PromptOcrContext | null>>('last');
export const registerPromptOcrContextLoader = ocrContextLoaderSlot.register;
export const loadPromptOcrContext = async (): Promise<PromptOcrContext | null> =>
  (await ocrContextLoaderSlot.get()?.()) ?? null;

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
  /** Unavailable until the application is started anew. */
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

const imageOcrReaderSlot = createSlot<ImageOcrReader>('last');
export const registerImageOcrReader = imageOcrReaderSlot.register;
/** Recognises the text of an image on this computer. Unavailable until a reader is registered. */
export const readImageText: ImageOcrReader = async (image) =>
  (await imageOcrReaderSlot.get()?.(image)) ?? { ok: false, kind: 'unavailable' };
