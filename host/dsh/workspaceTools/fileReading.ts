// Handles `workspace_read`: reads the text of one file for the model. Long texts are read in segments. The text of
// images is recognized by OCR.
import { isWholeNumber, textOrEmpty, utf8Size } from '#shared/simpleValues.ts';
import {
  hasReadableText,
  isWorkspaceReadableImageExtension,
  LF_ID_PATTERN,
  WORKSPACE_FILE_MAX_BYTES,
} from '#shared/workspaceResourceRef.ts';
import { dropOldest } from '../../common/dropOldest.ts';
import { errorText } from '../../common/errorText.ts';
import { isWorkerExtension } from '../documentWorker/fileFormats.ts';
import { RESTART_MESSAGE } from '../documentWorker/manager.ts';
import { buildSegment } from '../resourceContext/fileText/longDocument.ts';
import {
  createDefaultWorkspaceResourceStoreAdapter,
  type ImageOcrFailure,
  type ImageOcrReader,
  type PromptOcrContext,
  resolveWorkspaceResourceRefs,
  type WorkspaceFileEntry,
  type WorkspaceResourceResolution,
  type WorkspaceResourceStoreAdapter,
  withNameForModel,
} from '../resourceContext/index.ts';
import type { ApprovalCardText } from '../tools/authorizeToolCall.ts';
import { targetOfRef } from '../tools/fileTarget.ts';
import { includesFileToMask, isReadingRefused } from '../tools/guardedFiles.ts';
import { formatWorkspaceReadInjection, type LocalFileText } from '../tools/injectionFrame.ts';
import { type FamilyEntry, MARKER_TOKENS } from '../tools/markerTokenStore.ts';
import { NO_ROOM_FOR_TEXT, refuseCall, registerAnswer, storedAnswer } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import type { WorkspaceCall, WorkspaceToolDeps } from './service.ts';

export interface ReadDeps {
  /** Returns the workspace that the session's question is about. Null if no workspace is open. */
  activeWorkspaceId(sessionId: string): string | null;
  readonly getAdapter?: () => Promise<WorkspaceResourceStoreAdapter | null>;
  /** Loads what is needed to recognize the text of scanned pages. */
  readonly getOcrContext?: () => Promise<PromptOcrContext | null>;
  readonly imageOcr?: ImageOcrReader;
  /** Returns the request id of the prompt that the session is answering. */
  runningPrompt?(sessionId: string): string | undefined;
  /** Called for each file that the model gets to read. */
  noteRead?(sessionId: string, fileId: string): void;
}

const MAX_SEGMENT_NUMBER = 10_000;
/** How many long texts are kept in memory. */
const ON_DEMAND_CACHE_MAX = 4;
/**
 * Long texts by file and question. Further segments are returned from here without reading the file again. The next
 * question reads the file again: the user may have changed it, and in a large case, the file index learns of this late.
 */
const onDemandExtractionCache = new Map<string, string>();

const { workspaceRead } = MARKER_TOKENS;
const answerOf = ({ marker }: FamilyEntry<'workspaceRead'>) => ({ marker });

export async function handleReadCall(
  call: WorkspaceCall,
  deps: WorkspaceToolDeps,
): Promise<ToolEndpointOutcome> {
  const { sessionId, requestId, input } = call;
  const fileId = textOrEmpty(input.fileId);
  if (!LF_ID_PATTERN.test(fileId)) return refuseCall(400, 'WORKSPACE_READ_BAD_FILE_ID');
  const store = workspaceRead.getSharedStore();
  const storedReply = storedAnswer(store, call, answerOf);
  if (storedReply) return storedReply;

  if (!call.hasConsent) call.audit('ai-read-consent-required', { fileId });
  const { activeWorkspaceId, getAdapter = createDefaultWorkspaceResourceStoreAdapter } = deps;
  const target = async () =>
    targetOfRef(await getAdapter(), { workspaceId: activeWorkspaceId(sessionId) ?? '', fileId });
  const card: ApprovalCardText = {
    reason: '助手请求读取一个本地工作空间文件',
    target,
    // Without consent, the text won't be sent to the model, so the question to the user doesn't mention sending.
    ...(call.hasConsent && { dataEgress: { contentClass: 'full-content' } }),
  };
  const authorization = await call.authorize({ fileId }, card);
  if ('refusal' in authorization) {
    const isDenied = authorization.refusal === 'denied';
    call.audit(isDenied ? 'broker-denied' : 'approval-rejected', { fileId });
    return refuseCall(403, isDenied ? 'WORKSPACE_READ_DENIED' : 'WORKSPACE_READ_REJECTED');
  }

  const file = await readFile(call, fileId, deps);
  if ('status' in file) {
    call.audit('read-failed', { fileId });
    return file;
  }
  const { displayName, contentVersion, truncated, content } = file;
  const byteLength = utf8Size(content);
  const answer = registerAnswer(
    store,
    {
      sessionId,
      requestId,
      marker: workspaceRead.formatMarker(workspaceRead.createToken()),
      injection: formatWorkspaceReadInjection(file),
      displayName,
      contentVersion,
      byteLength,
      truncated,
      grantedVia: authorization.via,
      registeredAt: Date.now(),
      // Called before the text is sent: by then, the user may have refused the file to another tool.
      isWithheld: () => authorization.via !== 'approval' && isReadingRefused(sessionId, fileId),
    },
    answerOf,
  );
  if (answer === null) {
    call.audit('register-limit', { fileId });
    return refuseCall(503, 'WORKSPACE_READ_UNAVAILABLE', NO_ROOM_FOR_TEXT);
  }
  deps.noteRead?.(sessionId, fileId);
  deps.logger?.info(
    `workspace read issued: bytes=${byteLength} truncated=${truncated} via=${authorization.via}`,
  );
  call.audit(`broker=${authorization.via}`, { fileId, truncated });
  return answer;
}

type ReadResult = LocalFileText | ToolEndpointOutcome;

async function readFile(call: WorkspaceCall, fileId: string, deps: WorkspaceToolDeps): Promise<ReadResult> {
  const { getAdapter = createDefaultWorkspaceResourceStoreAdapter } = deps;
  const workspaceId = deps.activeWorkspaceId(call.sessionId);
  const adapter = workspaceId ? await getAdapter() : null;
  if (!workspaceId || adapter === null) return refuseCall(503, 'WORKSPACE_READ_UNAVAILABLE');
  const found = await adapter.lookupFile({ workspaceId, fileId });
  if (!found.ok) {
    if (found.reason === 'store-unavailable') return refuseCall(503, 'WORKSPACE_READ_UNAVAILABLE');
    // All other failures have the same code, so that the agent can't find out which files other users have.
    return refuseCall(403, 'WORKSPACE_FILE_ID_INVALID');
  }
  const entry = withNameForModel(found.entry);
  const { extension } = entry;
  if (isWorkspaceReadableImageExtension(extension))
    return readImage(entry, adapter, call.requestId, deps.imageOcr);
  // Only the document worker can read these files, for example old Word files (.doc).
  if (isWorkerExtension(extension) && !hasReadableText(extension))
    return refuseCall(
      404,
      'WORKSPACE_READ_UNSUPPORTED',
      `${extension} 文件请改用 document_reading(resources=["${fileId}"]) 读取`,
    );
  return readText(entry, adapter, call, deps);
}

async function loadOcr(
  call: WorkspaceCall,
  fileId: string,
  { getOcrContext, logger }: WorkspaceToolDeps,
): Promise<PromptOcrContext | null> {
  let ocr: PromptOcrContext | null = null;
  try {
    ocr = (await getOcrContext?.()) ?? null;
  } catch (error) {
    const detail = errorText(error).slice(0, 120) || 'unknown';
    logger?.warn(`workspace_read ocr context load failed: ${detail}`);
  }
  if (ocr === null)
    logger?.warn(
      `workspace_read ocr fallback unavailable: loadOcrContextDep=${getOcrContext ? 'wired' : 'missing'}`,
    );
  const { cloudOcrFallback } = ocr ?? {};
  if (!ocr || !cloudOcrFallback) return ocr;
  // Don't upload the file if the model may not get its text.
  const mayUpload = () => call.hasConsent && !includesFileToMask(call.sessionId, [fileId]);
  return { ...ocr, cloudOcrFallback: async (file) => (mayUpload() ? cloudOcrFallback(file) : null) };
}

/** The latest read of each file, by the keys of `onDemandExtractionCache`. The next read with this key waits for it. */
const latestReadByKey = new Map<string, Promise<ReadResult>>();

/**
 * Reads the text of a file after earlier reads of the same file for the same question have ended. If the agent requests
 * several segments at once, the first read stores the text and the others use it.
 */
function readText(
  entry: WorkspaceFileEntry,
  adapter: WorkspaceResourceStoreAdapter,
  call: WorkspaceCall,
  deps: WorkspaceToolDeps,
): Promise<ReadResult> {
  const { workspaceId, fileId } = entry;
  const version = entry.contentHash.trim().toLowerCase();
  const runningPrompt = () => deps.runningPrompt?.(call.sessionId);
  const prompt = runningPrompt();
  const key = `${workspaceId}/${fileId}/${prompt ?? version}`;
  const isStopped = () => runningPrompt() !== prompt;
  const read = () => readWholeOrSegment(entry, { key, version, isStopped }, adapter, call, deps);
  const thisRead = (latestReadByKey.get(key) ?? Promise.resolve()).then(read, read);
  latestReadByKey.set(key, thisRead);
  const removeRead = () => void (latestReadByKey.get(key) === thisRead && latestReadByKey.delete(key));
  thisRead.then(removeRead, removeRead);
  return thisRead;
}

async function readWholeOrSegment(
  entry: WorkspaceFileEntry,
  {
    key,
    version,
    isStopped,
  }: { readonly key: string; readonly version: string; readonly isStopped: () => boolean },
  adapter: WorkspaceResourceStoreAdapter,
  call: WorkspaceCall,
  deps: WorkspaceToolDeps,
): Promise<ReadResult> {
  const wantedSegment = call.input.segment;
  const segment =
    isWholeNumber(wantedSegment, 1) && wantedSegment <= MAX_SEGMENT_NUMBER ? wantedSegment : undefined;
  if (segment !== undefined) {
    const cachedSegment = buildSegment(onDemandExtractionCache.get(key) ?? '', segment);
    if (cachedSegment) return toFileText(entry, cachedSegment.content);
  }

  const uri = `local://${entry.workspaceId}/${entry.fileId}`;
  const ref = { kind: 'workspace-file', origin: 'local', uri, version } as const;
  const ocr = await loadOcr(call, entry.fileId, deps);
  const resolution = await resolveWorkspaceResourceRefs([ref], adapter, ocr, { segment, isStopped });
  if (!resolution.ok) return REFUSAL_BY_CODE[resolution.code] ?? UNSUPPORTED;
  const [file] = resolution.files;
  if (!file) return refuseCall(500, 'WORKSPACE_READ_INTERNAL');
  if (file.onDemandFullText !== undefined) {
    onDemandExtractionCache.set(key, file.onDemandFullText);
    dropOldest(onDemandExtractionCache, ON_DEMAND_CACHE_MAX);
  }
  return file;
}

const UNSUPPORTED = refuseCall(404, 'WORKSPACE_READ_UNSUPPORTED');

type ResolverCode = Extract<WorkspaceResourceResolution, { ok: false }>['code'];
const REFUSAL_BY_CODE: Readonly<Partial<Record<ResolverCode, ToolEndpointOutcome>>> = {
  'resource-not-found': refuseCall(404, 'WORKSPACE_READ_NOT_FOUND'),
  'resource-forbidden': refuseCall(404, 'WORKSPACE_READ_FORBIDDEN'),
  'resource-too-large': refuseCall(413, 'WORKSPACE_READ_TOO_LARGE'),
  'resource-version-mismatch': refuseCall(404, 'WORKSPACE_READ_VERSION_MISMATCH'),
};

const toFileText = (entry: WorkspaceFileEntry, content: string): LocalFileText => ({
  displayName: entry.name,
  contentVersion: `sha256:${entry.contentHash.toLowerCase()}`,
  truncated: false,
  content,
});

const WORKSPACE_IMAGE_OCR_MESSAGES = {
  UNWIRED: '图片识别通道未就绪，无法读取该图片',
  UNAVAILABLE: '本地图片识别暂不可用，请稍后重试',
  TOO_LARGE: '图片超出本地识别大小上限（20 MiB），无法读取',
  FORMAT_UNSUPPORTED:
    '该图片格式暂不支持本地文字识别（当前支持 PNG/JPG/JPEG/JFIF/WEBP/BMP/GIF/TIF/TIFF 图片）',
  NO_TEXT: '该图片未识别到文字内容',
  EXTRACTED_TOO_LARGE: `图片识别出的文字超出单文件读取上限（${WORKSPACE_FILE_MAX_BYTES / 1024} KiB），无法完整读取`,
  BINARY_CHANNEL_UNSUPPORTED: '本地文件库二进制读取通道暂未覆盖该图片，无法识别文字内容',
};

const refuseImage = (message: keyof typeof WORKSPACE_IMAGE_OCR_MESSAGES) =>
  refuseCall(404, 'WORKSPACE_READ_UNSUPPORTED', WORKSPACE_IMAGE_OCR_MESSAGES[message]);

const REFUSAL_BY_OCR_FAILURE: Readonly<Record<ImageOcrFailure, ToolEndpointOutcome>> = {
  'too-large': refuseCall(413, 'WORKSPACE_READ_TOO_LARGE', WORKSPACE_IMAGE_OCR_MESSAGES.TOO_LARGE),
  unavailable: refuseCall(503, 'WORKSPACE_READ_UNAVAILABLE', WORKSPACE_IMAGE_OCR_MESSAGES.UNAVAILABLE),
  'needs-restart': refuseCall(503, 'WORKSPACE_READ_UNAVAILABLE', RESTART_MESSAGE),
  'unsupported-format': refuseImage('FORMAT_UNSUPPORTED'),
  'not-found': refuseCall(404, 'WORKSPACE_READ_NOT_FOUND'),
  unsupported: refuseImage('NO_TEXT'),
  internal: refuseCall(500, 'WORKSPACE_READ_INTERNAL'),
};

async function readImage(
  entry: WorkspaceFileEntry,
  adapter: WorkspaceResourceStoreAdapter,
  requestId: string,
  imageOcr: ImageOcrReader | undefined,
): Promise<ReadResult> {
  if (!imageOcr) return refuseImage('UNWIRED');
  const read = await adapter.readBinaryFile?.(entry);
  if (!read) return refuseImage('BINARY_CHANNEL_UNSUPPORTED');
  if (!read.ok) {
    if (read.reason === 'store-unavailable') return refuseCall(503, 'WORKSPACE_READ_UNAVAILABLE');
    if (read.reason === 'unsupported') return refuseImage('BINARY_CHANNEL_UNSUPPORTED');
    return read.reason === 'too-large'
      ? refuseCall(413, 'WORKSPACE_READ_TOO_LARGE')
      : refuseCall(404, 'WORKSPACE_READ_NOT_FOUND');
  }
  const { workspaceId, fileId } = entry;
  const answer = await imageOcr({ workspaceId, fileId, entry, bytes: read.bytes, requestId });
  if (!answer.ok) return REFUSAL_BY_OCR_FAILURE[answer.kind] ?? REFUSAL_BY_OCR_FAILURE.internal;
  if (/[\0\ufffd]/.test(answer.text)) return refuseImage('NO_TEXT');
  if (utf8Size(answer.text) > WORKSPACE_FILE_MAX_BYTES)
    return refuseCall(413, 'WORKSPACE_READ_TOO_LARGE', WORKSPACE_IMAGE_OCR_MESSAGES.EXTRACTED_TOO_LARGE);
  return toFileText(entry, answer.text);
}
