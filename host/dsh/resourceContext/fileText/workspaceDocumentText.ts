// Reads the text of Word, PDF, Excel and PowerPoint files in the workspace, including scanned PDF pages.
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { utf8Size } from '#shared/simpleValues.ts';
import {
  WORKSPACE_FILE_MAX_BYTES,
  WORKSPACE_SCANNED_PDF_NOTICE,
  WORKSPACE_SCANNED_PDF_OCR_FAILED_NOTICE,
} from '#shared/workspaceResourceRef.ts';
import {
  type DocumentTextExtraction,
  type ExtractionFailureReason,
  getDocumentExtraction,
} from './documentExtraction.ts';
import {
  type CallOcrState,
  hasNoTimeLeft,
  ocrCacheKey,
  tryCloudOcrReplacement,
  wrapPageRecognizerWithTurnBudget,
} from './pdfOcr.ts';
import { SCANNED_OCR_MARKER_ANCHOR, UNREAD_SCANS_ANCHOR } from './scannedPages.ts';
import {
  type FileText,
  MAX_FILE_TEXT_BYTES,
  REFUSAL_BY_STORE_FAILURE,
  type Refusal,
  refuse,
} from './workspaceFileText.ts';
import type { WorkspaceFileEntry, WorkspaceResourceStoreAdapter } from './workspaceStoreAdapter.ts';

/**
 * Used twice: it limits how many pages are extracted, and a PDF with more pages can't count as
 * complete, even if it begins with a notice about scanned pages.
 */
const MAX_PAGES = DSH_BRIDGE_LIMITS.maxWorkspaceResourceExtractPages;
const WORKSPACE_OCR_TURN_BUDGET_EXHAUSTED_NOTICE = '本轮识别时长已达上限，该文件未识别';

/**
 * Problems that the store or the extraction reports are returned as a `Refusal` with a message for
 * the user. `ocr` matters only for PDFs, and null means that scanned pages can't be recognised in
 * this call.
 */
export async function readDocumentFile(
  entry: WorkspaceFileEntry,
  adapter: WorkspaceResourceStoreAdapter,
  ocr: CallOcrState | null,
): Promise<FileText | Refusal> {
  const { extension } = entry;
  // An adapter may lack `readBinaryFile`. The result is then undefined, which is refused below
  // like a missing answer.
  const readResult = await adapter.readBinaryFile?.(entry);
  if (!readResult)
    return refuse('resource-unsupported', '本地文件库二进制读取通道暂不可用，无法提取文字内容');
  if (!readResult.ok)
    return readResult.reason === 'unsupported'
      ? refuse('resource-unsupported', `本地文件库二进制读取通道暂未覆盖 ${extension} 文件，无法提取文字内容`)
      : REFUSAL_BY_STORE_FAILURE[readResult.reason];

  const extractionResult = await (extension === 'pdf'
    ? extractPdf(entry, readResult.bytes, ocr)
    : getDocumentExtraction().extractDocumentText(buildExtractionInput(entry, readResult.bytes)));
  if (!extractionResult.ok) {
    const { reason } = extractionResult;
    const code = reason === 'too-large' ? 'resource-too-large' : 'resource-unsupported';
    return refuse(code, messageForFailure(reason, extension));
  }
  const { preface = '', stoppedEarly, pagesProcessed, pageCount } = extractionResult;
  // The preface must come first, because the tests below look at how the text begins.
  // `UNREAD_SCANS_ANCHOR` itself begins with `SCANNED_OCR_MARKER_ANCHOR`, so a text with either
  // notice passes the test for `hasGapNotice`.
  const text = preface + extractionResult.text;
  if (text.includes('\0')) return refuse('resource-unsupported', '提取出的文字内容包含异常字节，无法发送');
  // Decoders put U+FFFD in place of bytes they can't read. A single one is enough to refuse the
  // whole file.
  if (text.includes('\ufffd'))
    return refuse('resource-unsupported', '提取出的文字内容不是有效文本，无法发送');
  // If the first line says which pages are missing, the text counts as complete. Otherwise a short contract with an
  // empty last page would be treated as a long document.
  const hasGapNotice = text.startsWith(SCANNED_OCR_MARKER_ANCHOR) && pageCount <= MAX_PAGES;
  const isIncomplete = (stoppedEarly && !hasGapNotice) || utf8Size(text) > WORKSPACE_FILE_MAX_BYTES;
  const hasUnreadRest = pagesProcessed < pageCount;
  // Both tests are needed. If a PDF has 20 pages, 12 of them scanned, and 10 scans are allowed,
  // `pagesProcessed` is 20, so `hasUnreadRest` is false and only the preface shows that two scans
  // are missing.
  const hasUnreadScans = text.startsWith(UNREAD_SCANS_ANCHOR) || (hasGapNotice && hasUnreadRest);
  return { ok: true, text, isIncomplete, hasUnreadRest, hasUnreadScans };
}

const buildExtractionInput = ({ extension }: WorkspaceFileEntry, bytes: Uint8Array) => ({
  bytes,
  extension,
  byteBudget: MAX_FILE_TEXT_BYTES,
  maxPages: MAX_PAGES,
});

/**
 * Runs the local extraction first and offers its result for replacement only if it succeeded. The
 * extra failure reason exists only here, so `messageForFailure` must know it too.
 */
async function extractPdf(
  entry: WorkspaceFileEntry,
  bytes: Uint8Array,
  ocr: CallOcrState | null,
): Promise<DocumentTextExtraction | { readonly ok: false; readonly reason: 'ocr-budget-exhausted' }> {
  const { extractDocumentText } = getDocumentExtraction();
  const input = buildExtractionInput(entry, bytes);
  if (!ocr) {
    console.warn(
      `[pdf-ocr] fallback context missing for ${entry.fileId}; scanned pdf will resolve as no-text`,
    );
    return extractDocumentText(input);
  }
  const { timeoutMs, cache } = ocr.context;
  // If no time is left, one page is enough to find out that the file has scanned pages.
  const maxOcrPages = hasNoTimeLeft(ocr) ? 1 : ocr.context.maxOcrPages;
  const { recognizePage, isExhausted } = wrapPageRecognizerWithTurnBudget(ocr, entry);
  // Made from the content, not from the name or ID of the file. The local extraction and the
  // replacement step get the same key.
  const cacheKey = ocrCacheKey(bytes);
  const pdfOcrFallback = { recognizePage, maxOcrPages, timeoutMs, cache, cacheKey, clock: ocr.clock };
  const localResult = await extractDocumentText({ ...input, pdfOcrFallback });
  // Must come after the extraction, which uses up the time, and before the test of `ok`. If every
  // scan was unavailable and there is no other text, the local result is just `no-text`, and the
  // user wouldn't learn that the time ran out.
  if (isExhausted()) return { ok: false, reason: 'ocr-budget-exhausted' };
  if (!localResult.ok) return localResult;
  // Without a replacement, the local result stands.
  const replacement = await tryCloudOcrReplacement(localResult, ocr, { entry, bytes, cacheKey });
  return replacement ? { ok: true, ...replacement } : localResult;
}

const NO_TEXT_MESSAGES: Readonly<Record<string, string>> = {
  pdf: WORKSPACE_SCANNED_PDF_NOTICE,
  docx: '该 Word 文档未提取到文字内容（可能为空文档或仅含图片）',
  xlsx: '该 Excel 表格未提取到文字内容（可能为空表格或仅含图片/图表）',
  pptx: '该 PPT 演示文稿未提取到文字内容（可能为空文稿或仅含图片）',
};

/**
 * `satisfies` makes the compiler demand a message for each known reason, and keeps the exact keys
 * for `messageForFailure`.
 */
const FAILURE_MESSAGES = {
  'no-text': '该文档未提取到文字内容',
  'ocr-failed': WORKSPACE_SCANNED_PDF_OCR_FAILED_NOTICE,
  'ocr-budget-exhausted': WORKSPACE_OCR_TURN_BUDGET_EXHAUSTED_NOTICE,
  'magic-mismatch': '文件内容与扩展名不符（docx/pdf/xlsx/pptx），无法提取文字内容',
  'unsupported-type': '该文件类型暂不支持提取文字内容',
  encrypted:
    '该文档已加密或为旧版二进制 Office 格式（doc/xls/ppt），暂不支持读取，请另存为 docx/pdf/xlsx/pptx 后重试',
  corrupt: '文件无法解析（可能已损坏），无法提取文字内容',
  'too-large': '文件展开后的内容过大，无法提取文字内容，请拆分为几个较小的文件后重试',
  'embedded-text': '该 Word 文档的正文是嵌入的网页内容，无法直接提取，请用 Word 打开并重新保存后重试',
} satisfies Record<ExtractionFailureReason | 'ocr-budget-exhausted', string>;

function messageForFailure(reason: keyof typeof FAILURE_MESSAGES, extension: string): string {
  // For `no-text`, a message for the file type wins: `pptx` gets its own, while an extension that
  // isn't in the table gets the general one. Other reasons skip that table.
  const message = (reason === 'no-text' && NO_TEXT_MESSAGES[extension]) || FAILURE_MESSAGES[reason];
  // A registered extraction may return reasons that aren't listed here.
  return message ?? '无法提取该文件的文字内容';
}
