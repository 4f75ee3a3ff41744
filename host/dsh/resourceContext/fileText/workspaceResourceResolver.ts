// Turns references to workspace files into text for the model. If a file can't be read, it is left out, and the user is
// told why. The whole call fails, for example, if no file is left, if the files are too long in total, or if a file
// that the question needs has changed.
import type { OmittedFile, PromptFileRef } from '#shared/protocol/agentRequests.ts';
import { cutText, textOrEmpty, toOneLine, utf8Size } from '#shared/simpleValues.ts';
import {
  ATTACH_AGAIN_ADVICE,
  parseWorkspaceFileRefUri,
  truncateToUtf8ByteBudget,
  WORKSPACE_EXTRACTABLE_BINARY_EXTENSIONS,
  WORKSPACE_FILE_MAX_BYTES,
  WORKSPACE_READABLE_TEXT_EXTENSIONS,
  WORKSPACE_TURN_MAX_FILES,
  WORKSPACE_TURN_MAX_TOTAL_BYTES,
} from '#shared/workspaceResourceRef.ts';
import { realClock } from '../../../common/clock.ts';
import { extensionOf } from '../../../localWorkspace/store/fileKinds.ts';
import type { AttachedFile, PromptFileResolution } from '../attachedFiles.ts';
import type { PromptOcrContext } from './documentExtraction.ts';
import { buildLongDocument, type LongDocument, UNREAD_REST_NOTICE } from './longDocument.ts';
import type { CallOcrState } from './pdfOcr.ts';
import { findSafeEnd } from './safeCuts.ts';
import { readDocumentFile } from './workspaceDocumentText.ts';
import {
  MAX_FILE_TEXT_BYTES,
  REFUSAL_BY_LOOKUP_FAILURE,
  REFUSAL_BY_STORE_FAILURE,
  type Refusal,
  readTextFile,
  refuse,
} from './workspaceFileText.ts';
import {
  type WorkspaceFileEntry,
  type WorkspaceResourceStoreAdapter,
  withNameForModel,
} from './workspaceStoreAdapter.ts';

export interface WorkspaceResourceRef
  extends Pick<PromptFileRef, 'kind' | 'origin' | 'uri' | 'version' | 'truncationLimit' | 'isNeeded'> {
  readonly displayName?: string;
}

/**
 * If the text is too long for a prompt, `content` is the beginning of the text, one segment of it, or a note about the
 * file.
 */
export interface ResolvedWorkspaceFile
  extends AttachedFile,
    Partial<Omit<LongDocument, 'content' | 'byteLength'>> {
  readonly originalSizeBytes: number;
}

interface ResolvedFiles extends Extract<PromptFileResolution, { ok: true }> {
  readonly files: readonly ResolvedWorkspaceFile[];
}
type RefusedCall = Extract<PromptFileResolution, { ok: false }>;
export type WorkspaceResourceResolution = ResolvedFiles | RefusedCall;

export interface ResolveOptions {
  /** The requested segment of a long document, counted from 1. */
  readonly segment?: number;
  /** If true, the files aren't read. Instead of their text, the model gets a note that they should only be masked. */
  readonly namesOnly?: boolean;
  /**
   * Refuses the call if the text of a file isn't complete: it is too long for a prompt, or scanned pages weren't read.
   * The cloud can't read the rest from this computer. A long text is allowed if the user has agreed that it is cut.
   */
  readonly isForCloud?: boolean;
  /** Returns true if the user has stopped the request. Then no further page is recognised, here or in the cloud. */
  readonly isStopped?: () => boolean;
}

/** If several files have changed, the message names at most this many of them, so that it doesn't get too long. */
const MAX_NAMED_FILES = 3;
const ONLY_TO_BE_MASKED_NOTICE =
  '（用户只要求在本机对该文件脱敏，正文不发送。请用 file_desensitization 处理，不要读取或虚构其内容。）';

const PDF_SLOWNESS_RANK = 2;
/** Returns 0 for text files, 1 for Office files and 2 for PDF files, which may have scanned pages. */
function slownessRankOf({ displayName }: WorkspaceResourceRef): number {
  const extension = extensionOf(textOrEmpty(displayName)).slice(1);
  return extension === 'pdf'
    ? PDF_SLOWNESS_RANK
    : Number(WORKSPACE_EXTRACTABLE_BINARY_EXTENSIONS.has(extension));
}

/**
 * Reads the files one after the other, because they share the time for recognising scanned pages. This can take
 * minutes, in which the user may change the other files. So text files are read first and PDF files last.
 */
export async function resolveWorkspaceResourceRefs(
  refs: readonly WorkspaceResourceRef[],
  adapter: WorkspaceResourceStoreAdapter | null,
  ocrContext: PromptOcrContext | null = null,
  options: ResolveOptions = {},
): Promise<WorkspaceResourceResolution> {
  if (refs.length === 0) return { ok: true, files: [], droppedFiles: [] };
  if (refs.length > WORKSPACE_TURN_MAX_FILES)
    return createRefusedCall(refuse('resource-too-large', '单轮文件数超过上限'), 0);
  if (adapter === null) return createRefusedCall(REFUSAL_BY_STORE_FAILURE['store-unavailable'], 0);

  const { isStopped = () => false } = options;
  const ocr = ocrContext && {
    context: ocrContext,
    ownerScope: ocrContext.ownerScope?.(),
    isStopped,
    clock: ocrContext.clock ?? realClock,
    elapsedMs: 0,
  };
  const changedRefs: WorkspaceResourceRef[] = [];
  for (const ref of refs) if (await isNeededAndChanged(ref, adapter)) changedRefs.push(ref);
  if (changedRefs.length > 0)
    return createRefusedCall(refuseChanged(changedRefs), refs.indexOf(changedRefs[0]));

  const readRef = (ref: WorkspaceResourceRef, fileIndex: number) =>
    resolveOne(ref, fileIndex + 1, { ...options, adapter, ocr });
  const outcomeByFileIndex = new Map<number, FileOutcome>();
  const quickestFirst = [...refs.entries()].toSorted(
    ([, one], [, other]) => slownessRankOf(one) - slownessRankOf(other),
  );
  for (const [fileIndex, ref] of quickestFirst) {
    if (slownessRankOf(ref) === PDF_SLOWNESS_RANK) break;
    const file = await readRef(ref, fileIndex);
    // Returns before any scanned page is recognised, because the question is refused anyway.
    if (!file.outcome.ok && file.outcome.isFatal) return createRefusedCall(file.outcome, fileIndex);
    outcomeByFileIndex.set(fileIndex, file);
  }

  const files: ResolvedWorkspaceFile[] = [];
  const droppedFiles: OmittedFile[] = [];
  let firstFailure: RefusedCall | null = null;
  let totalBytes = 0;
  for (const [fileIndex, ref] of refs.entries()) {
    const { displayName, outcome } = outcomeByFileIndex.get(fileIndex) ?? (await readRef(ref, fileIndex));
    if (outcome.ok) {
      files.push(outcome.file);
      totalBytes += outcome.file.byteLength;
      if (totalBytes <= WORKSPACE_TURN_MAX_TOTAL_BYTES) continue;
      const message = `《${displayName}》：加入后本轮文件合计超过 ${WORKSPACE_TURN_MAX_TOTAL_BYTES / 1024} KB 上限`;
      return createRefusedCall(refuse('resource-too-large', message), fileIndex);
    }
    if (outcome.isFatal) return createRefusedCall(outcome, fileIndex);
    const { code, message } = outcome;
    const name = displayName || `文件 ${fileIndex + 1}`;
    droppedFiles.push({ displayName: name, message });
    firstFailure ??= createRefusedCall(refuse(code, `《${name}》：${message}`), fileIndex);
  }
  return firstFailure && files.length === 0 ? firstFailure : { ok: true, files, droppedFiles };
}

function createRefusedCall({ code, message }: Refusal, fileIndex: number): RefusedCall {
  return { ok: false, code, message, fileIndex };
}

/**
 * Returns true if the question needs the file and the file has changed. Compares the file on the disk, because the file
 * index may be outdated.
 */
async function isNeededAndChanged(
  { isNeeded, uri, version }: WorkspaceResourceRef,
  adapter: WorkspaceResourceStoreAdapter,
): Promise<boolean> {
  const fileRef = isNeeded ? parseWorkspaceFileRefUri(uri) : null;
  return fileRef !== null && adapter.isChanged(fileRef, textOrEmpty(version).toLowerCase());
}

/** Creates one refusal for all changed files, because the user has to attach each of them again. */
function refuseChanged(refs: readonly WorkspaceResourceRef[]): Refusal {
  const names = refs.slice(0, MAX_NAMED_FILES).map((ref) => `《${nameOf(ref)}》`);
  const othersNote = refs.length > MAX_NAMED_FILES ? `和另外 ${refs.length - MAX_NAMED_FILES} 份` : '';
  const message = `${names.join('')}${othersNote}：文件内容已发生变化，或已不在原处${ATTACH_AGAIN_ADVICE}`;
  return { ...refuse('resource-version-mismatch', message), isFatal: true };
}

interface CallContext extends ResolveOptions {
  readonly adapter: WorkspaceResourceStoreAdapter;
  readonly ocr: CallOcrState | null;
}

interface FileOutcome {
  /** The name that the model sees or, after some failures, the name in the reference. */
  readonly displayName: string;
  readonly outcome: { readonly ok: true; readonly file: ResolvedWorkspaceFile } | Refusal;
}

const nameOf = ({ displayName }: WorkspaceResourceRef): string =>
  cutText(toOneLine(textOrEmpty(displayName)), 64);

async function resolveOne(
  ref: WorkspaceResourceRef,
  resourceIndex: number,
  call: CallContext,
): Promise<FileOutcome> {
  const displayName = nameOf(ref);
  if (ref.kind !== 'workspace-file' || ref.origin !== 'local') {
    const outcome = refuse('resource-unsupported', '该引用不是本地工作区文件，无法读取内容');
    return { displayName, outcome };
  }
  const fileRef = parseWorkspaceFileRefUri(ref.uri);
  if (fileRef === null)
    return { displayName, outcome: refuse('resource-not-found', '文件引用格式无效，无法读取内容') };
  const lookup = await call.adapter.lookupFile(fileRef);
  // Checks again just before reading, because reading the previous files may have taken minutes.
  if (await isNeededAndChanged(ref, call.adapter)) return { displayName, outcome: refuseChanged([ref]) };
  if (!lookup.ok) return { displayName, outcome: REFUSAL_BY_LOOKUP_FAILURE[lookup.reason] };
  const entry = withNameForModel(lookup.entry);
  return { displayName: entry.name, outcome: await readFile(ref, resourceIndex, entry, call) };
}

async function readFile(
  { uri, version, truncationLimit, isNeeded }: WorkspaceResourceRef,
  resourceIndex: number,
  entry: WorkspaceFileEntry,
  { adapter, ocr, segment, namesOnly, isForCloud }: CallContext,
): Promise<FileOutcome['outcome']> {
  const contentHash = textOrEmpty(version).toLowerCase();
  if (!isNeeded && contentHash !== entry.contentHash.toLowerCase())
    return refuse('resource-version-mismatch', `文件内容已发生变化${ATTACH_AGAIN_ADVICE}`);

  const file = {
    resourceIndex,
    uri,
    displayName: entry.name,
    mediaType: entry.mediaType,
    contentVersion: `sha256:${contentHash}`,
    originalSizeBytes: entry.sizeBytes,
  };
  if (namesOnly) {
    const byteLength = utf8Size(ONLY_TO_BE_MASKED_NOTICE);
    return { ok: true, file: { ...file, content: ONLY_TO_BE_MASKED_NOTICE, byteLength, truncated: false } };
  }

  const { extension, canReadText } = entry;
  const isExtracted = WORKSPACE_EXTRACTABLE_BINARY_EXTENSIONS.has(extension);
  if (!isExtracted && !(canReadText && WORKSPACE_READABLE_TEXT_EXTENSIONS.has(extension)))
    return refuse(
      'resource-unsupported',
      '该文件类型暂不支持发送：支持文本文档（txt/md/csv/json 等）与 Word（.docx）/PDF 的文字内容',
    );
  const canBeCut = truncationLimit === WORKSPACE_FILE_MAX_BYTES;
  const readResult = await (isExtracted
    ? readDocumentFile(entry, adapter, ocr)
    : readTextFile(entry, adapter, canBeCut ? WORKSPACE_FILE_MAX_BYTES : MAX_FILE_TEXT_BYTES));
  if (!readResult.ok) {
    if (!isForCloud || extension !== 'pdf') return readResult;
    // Without this scan, the user would pay for work on a part of his files.
    return { ...readResult, message: `《${entry.name}》：${readResult.message}`, isFatal: true };
  }

  const { text, isIncomplete, hasUnreadRest, hasUnreadScans } = readResult;
  if (isForCloud && hasUnreadScans) {
    const message = `《${entry.name}》有扫描页没有读取，云端看不到全文。请拆成每份不超过 ${ocr?.context.maxOcrPages} 页，或稍后重试`;
    return { ...refuse('resource-too-large', message), isFatal: true };
  }
  if (isIncomplete && !canBeCut) {
    if (isForCloud) {
      const message = `《${entry.name}》太长，云端读不到全文，请分成几份再附上`;
      return { ...refuse('resource-too-large', message), isFatal: true };
    }
    const longDocument = buildLongDocument(text, entry, { isExtracted, hasUnreadRest, segment });
    return { ok: true, file: { ...file, ...longDocument, truncated: false } };
  }
  const { text: fittingText } = truncateToUtf8ByteBudget(text, WORKSPACE_FILE_MAX_BYTES);
  const shortenedText = text.slice(0, findSafeEnd(text, 0, fittingText.length));
  const content = hasUnreadRest && !isIncomplete ? shortenedText + UNREAD_REST_NOTICE : shortenedText;
  return { ok: true, file: { ...file, content, byteLength: utf8Size(content), truncated: isIncomplete } };
}
