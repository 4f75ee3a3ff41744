// The tool with which the agent reads a document, converts it to PDF or creates a new one. The document worker does the
// work on this computer. New files are saved in the workspace of the conversation.
import { hash } from 'node:crypto';
import type { WorkspaceFileRef } from '#shared/workspaceResourceRef.ts';
import { errorText } from '../../common/errorText.ts';
import { ownerScopeOf } from '../../localWorkspace/access.ts';
import { type CallScope, callScopeOf, type DocumentToolDeps } from '../documentWorker/documentTool.ts';
import { READ_IMAGE_FORMATS, READ_IMAGE_MAX_BYTES } from '../documentWorker/fileFormats.ts';
import { documentToolsLogger } from '../documentWorker/logger.ts';
import { type SavedDocument, saveAsNewFile } from '../documentWorker/saveDocument.ts';
import {
  createDocumentWorkerSource,
  type DocumentWorkerSource,
  type WorkerLocations,
} from '../documentWorker/sharedManager.ts';
import { renderSnapshotText } from '../documentWorker/snapshotText.ts';
import { resolveTurnResource } from '../documentWorker/turnResource.ts';
import {
  fileIdForReadingOn,
  invokeWorker,
  limitToSignedInUser,
  prepareForOthers,
  readWorkspaceFileBytes,
  registerWorkerFile,
  type SourceForOthers,
  setWorkerScope,
  toolErrorForWorkerCode,
  type WorkerFile,
  workerFileOf,
} from '../documentWorker/workerFiles.ts';
import { workerGoneCode } from '../documentWorker/workerProcess.ts';
import type { ApprovalChannel } from '../permissionBroker/approvalChannel.ts';
import { DOCUMENT_CAPABILITY_TOOL_ID } from '../permissionBroker/permissionBroker.ts';
import {
  createDefaultWorkspaceResourceStoreAdapter,
  hasPlaceholder,
  withNameForModel,
} from '../resourceContext/index.ts';
import { targetOfRef } from '../tools/fileTarget.ts';
import { authorizeFileCall } from '../tools/guardedFiles.ts';
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';
import {
  NO_ROOM_FOR_TEXT,
  readToolCall,
  registerAnswer,
  runOrJoinCall,
  storedAnswer,
} from '../tools/toolCall.ts';
import type { ToolEndpointOutcome, ToolEndpointRequest } from '../tools/toolServices.ts';
import { convertTargetName, desiredGenerateName, readConverted, readGenerated } from './outputs.ts';
import { type DocumentRequest, readDocumentRequest, refuse } from './request.ts';
import { formatConvertInjection, formatGenerateInjection, formatReadInjection } from './resultFrames.ts';

/**
 * What an action returns when it has succeeded. `injection` is the text for the model, which goes
 * into the marker store. `logLine` holds counts and flags but no name or text of the document, so
 * keep it that way when adding to it.
 */
interface DocumentResult {
  readonly injection: string;
  readonly displayName: string;
  readonly logLine: string;
}

/**
 * `getWorker` is taken out of the inherited type because it's declared again here as optional.
 */
interface DocumentServiceDeps extends Omit<DocumentToolDeps, 'getWorker'>, WorkerLocations {
  readonly channel: Pick<ApprovalChannel, 'askLocal' | 'pendingCount'>;
  /** If given, used instead of the shared document worker. */
  readonly getWorker?: DocumentWorkerSource;
  /**
   * Called when the model gets a document's text. The document may be about another client than the documents before.
   */
  noteRead?(sessionId: string): void;
}

const { documentTool } = MARKER_TOKENS;

/**
 * The worker's manager is fetched through `getWorker` for each call and not kept. The store is the
 * shared one, because whoever replaces a marker by its text must find the entries that are made
 * here.
 */
export function createDocumentToolService(deps: DocumentServiceDeps) {
  const { getWorker = createDocumentWorkerSource(deps) } = deps;
  const logger = documentToolsLogger(deps.logger, 'service');
  const store = documentTool.getSharedStore();

  // Takes a checked request through permission, loading, the worker and the marker store, in that
  // order. Each helper returns either its value or a finished refusal, told apart by the field
  // `status`. A type returned on success must therefore not have a field of that name.
  async function handleRequest(
    request: DocumentRequest,
    isAbandonedByAll: () => boolean,
  ): Promise<ToolEndpointOutcome> {
    const { call, action, resourceId } = request;
    const { sessionId, requestId } = call;
    const scope = callScopeOf(deps, sessionId);
    if (scope === null) return refuse('UNAVAILABLE');
    const { ownerScope, workspaceId } = scope;
    // An empty id means that the request names no file, as when a document is generated from text.
    const ref =
      resourceId === '' ? null : resolveTurnResource(deps.resourceContextStore, sessionId, resourceId);
    if (resourceId !== '' && ref === null) return refuse('NOT_FOUND');
    // The id is looked up by conversation, so the file it leads to could lie in another workspace
    // than the one the conversation uses now.
    if (ref && ref.workspaceId !== workspaceId) return refuse('FORBIDDEN');

    const authorization = await authorize(request, ref);
    if ('status' in authorization) return authorization;
    // The user may take a long time to answer the card. If someone else has signed in meanwhile,
    // the permission doesn't count for them.
    if (ownerScopeOf(deps) !== ownerScope) return refuse('UNAVAILABLE');

    // The file is read after the permission, so nothing is loaded for a refused call and the
    // worker gets the file's present bytes.
    const file = ref ? await loadFile(ref, action) : fileFromText(request.content, workspaceId);
    if ('status' in file) return file;
    const result = await processFile(request, scope, file, isAbandonedByAll);
    if ('status' in result) return result;

    const { injection, displayName, logLine } = result;
    // The caller gets just the marker. The text stays in the store under the marker's token until
    // it's looked up.
    const entry = {
      sessionId,
      requestId,
      marker: documentTool.formatMarker(documentTool.createToken()),
      injection,
      action,
      displayName,
      grantedVia: authorization.via,
      registeredAt: Date.now(),
    };
    const answer = registerAnswer(store, entry);
    // Reported once the text is really in the store. A read that found no room gave the model
    // nothing.
    if (answer && action === 'read') deps.noteRead?.(sessionId);
    if (answer) logger.info(`document ${logLine} via=${authorization.via}`);
    // The store can be full after the work is done. A read may be repeated, but repeating the
    // other actions would do finished work again, so the model is told that the file is already
    // written.
    const message = action === 'read' ? NO_ROOM_FOR_TEXT : '文件已写入工作空间，不要重做';
    return answer ?? refuse('UNAVAILABLE', { message });
  }

  // Asks for permission and returns how it was granted, or a refusal. A refusal by the user
  // becomes `REJECTED`. Any other reason is logged and becomes `DENIED`, so the model can tell the
  // two apart.
  async function authorize(
    { call, action, resourceId, format, fileName }: DocumentRequest,
    ref: WorkspaceFileRef | null,
  ): Promise<{ readonly via: string } | ToolEndpointOutcome> {
    const isGenerate = action === 'generate';
    const request = {
      ...call,
      arguments: { action, ...(resourceId && { resourceId }), ...(isGenerate && { format }) },
      capabilityVersion: 'morvelin-document-tools/v1',
      // Only `read` sends the file's text to the model. The other actions create a file on this computer.
      ...(action === 'read' && {
        dataEgress: { destination: 'morvelin-cloud', contentClass: 'full-content' } as const,
      }),
    };
    // For a new document the card shows the name the model asked for, if any. The saved name may
    // differ, because it's chosen after the work.
    const card = isGenerate
      ? {
          reason: '助手请求在本机生成一个文档并写入本地工作空间',
          action,
          ...(fileName && { target: fileName }),
        }
      : {
          reason: '助手请求在本机处理一个本地工作空间文档',
          ...(ref && {
            // A function, so the file's name needn't be looked up before the card asks for it.
            target: async () => targetOfRef(await createDefaultWorkspaceResourceStoreAdapter(), ref),
          }),
        };
    const authorization = await authorizeFileCall(deps, request, card, { fileIds: ref ? [ref.fileId] : [] });
    if (authorization.ok) return authorization;
    if (authorization.refusal === 'rejected') return refuse('REJECTED');
    logger.warn(`document tool denied by broker (${authorization.reason})`);
    return refuse('DENIED');
  }

  // Runs one action in the worker. The worker needs three requests in a fixed order: the scope,
  // the file, then the action on that file. Everything after the start sits in one `try`, so a
  // worker that dies at any step is answered in the same way.
  async function processFile(
    request: DocumentRequest,
    scope: CallScope,
    sourceFile: WorkerFile,
    isAbandonedByAll: () => boolean,
  ): Promise<DocumentResult | ToolEndpointOutcome> {
    const { requestId } = request.call;
    const manager = getWorker();
    // A failed start becomes null and is treated like a missing manager. If the manager knows that
    // a restart is needed, its message goes into the refusal.
    const unguardedWorker = await manager?.ensure().catch(() => null);
    if (!manager || !unguardedWorker) return refuse('UNAVAILABLE', { message: manager?.needsRestart?.() });
    // Starting the worker takes time too. This wrapper blocks requests once another user has
    // signed in, so the file isn't handed over in the wrong user's name.
    const worker = limitToSignedInUser(unguardedWorker, () => ownerScopeOf(deps) !== scope.ownerScope);
    try {
      // A file made by converting or generating may be passed on, so its source is prepared first:
      // hidden sheets are removed, for example, and `notes` tells the model about it. A read uses
      // the file unchanged.
      const { file, notes } =
        request.action === 'read' ? { file: sourceFile, notes: [] } : await prepareForOthers(sourceFile);
      await setWorkerScope(worker, scope);
      await registerWorkerFile(worker, file);
      // The last point at which giving up spares the worker the actual work. Several callers can
      // share one run, so it stops when all of them have gone, not just the first.
      if (isAbandonedByAll()) {
        manager.cancel(requestId);
        return refuse('CANCELLED');
      }
      // Must get the same `file` that was registered. The prepared copy has another hash than the
      // source.
      const outcome = await invokeWorker(worker, WORKER_CAPABILITY_BY_ACTION[request.action], file, {
        request_id: requestId,
        ...(request.action === 'generate' && { output_format: request.format }),
      });
      if (!outcome.ok) {
        const [status, reason] = toolErrorForWorkerCode(outcome.code);
        return refuse(reason, { status });
      }
      // The wrapper guards the requests, not the time the worker needs for its answer. Without
      // this check, a result could be saved for a user who has signed out.
      if (ownerScopeOf(deps) !== scope.ownerScope) return refuse('UNAVAILABLE');
      return request.action === 'read'
        ? buildReadResult(file, outcome.result)
        : await writeFile(request, scope, { file, notes }, outcome.result, isAbandonedByAll);
    } catch (error) {
      // A worker that is gone gives 503, anything else 500. The text of other errors is cut to 120
      // characters for the log.
      const goneCode = workerGoneCode(error);
      logger.warn(
        goneCode
          ? `document tool worker failure (${goneCode})`
          : `document tool failed: ${errorText(error).slice(0, 120) || 'unknown'}`,
      );
      return goneCode ? refuse('WORKER_FAILED', { status: 503 }) : refuse('INTERNAL');
    }
  }

  // Checks the worker's bytes, saves them as a new file and writes the text for the model. The
  // checks come first, so a damaged result leaves nothing in the workspace.
  async function writeFile(
    { call, action, format, fileName, resourceId }: DocumentRequest,
    scope: CallScope,
    { file: source, notes }: SourceForOthers,
    result: Readonly<Record<string, unknown>>,
    isAbandonedByAll: () => boolean,
  ): Promise<DocumentResult | ToolEndpointOutcome> {
    const isGenerate = action === 'generate';
    const bytes = isGenerate ? readGenerated(result, format) : readConverted(result);
    if (bytes === null) return refuse('WRITE_FAILED');
    if (isAbandonedByAll()) return refuse('CANCELLED');
    const name = isGenerate
      ? desiredGenerateName(fileName, resourceId ? source.name : '', format)
      : convertTargetName(source.name);
    let saved: SavedDocument;
    try {
      // Passed for generated documents alone, so a converted PDF isn't recorded as written by the
      // conversation.
      const sessionId = isGenerate ? call.sessionId : undefined;
      // With `mayReuse`, an existing file with the same bytes is used instead of a second copy. If
      // the name is taken by other content, a numbered one is chosen. The code below therefore
      // uses the returned name and not `name`.
      saved = await saveAsNewFile({ ...scope, sessionId, name, bytes, mayReuse: true });
    } catch {
      return refuse('WRITE_FAILED');
    }
    const { fileId, fileName: displayName, reused } = saved;
    const { workspaceId } = scope;
    const size = bytes.length;
    // Also called when an existing file was reused.
    deps.onFileWritten?.({ sessionId: call.sessionId, workspaceId, fileId, fileName: displayName, size });
    const createdFile = { displayName, byteLength: size, sha256: hash('sha256', bytes) };
    return {
      displayName,
      injection: isGenerate
        ? formatGenerateInjection(createdFile, { hasGaps: hasPlaceholder(Buffer.from(source.bytes)), notes })
        : formatConvertInjection(createdFile, notes),
      logLine: `${isGenerate ? 'generate' : 'convert'} ok: bytes=${size} reused=${reused ? 'yes' : 'no'}`,
    };
  }

  return {
    async handleDocumentTool({
      authOk,
      body,
      isAbandoned,
    }: ToolEndpointRequest): Promise<ToolEndpointOutcome> {
      if (!authOk) return refuse('UNAUTHENTICATED');
      const call = readToolCall(body, { toolId: DOCUMENT_CAPABILITY_TOOL_ID, maxRequestIdLength: 128 });
      if (call === null) return refuse('BAD_REQUEST');
      const request = readDocumentRequest(call);
      if ('status' in request) return request;
      // A finished request is answered from the store, a running one is joined, and just a new one
      // starts work. A repeated request therefore doesn't ask the user again or save a second
      // file.
      return (
        storedAnswer(store, call) ??
        runOrJoinCall(call, isAbandoned, (isAbandonedByAll) => handleRequest(request, isAbandonedByAll))
      );
    },
    pendingApprovals: () => deps.channel.pendingCount(),
    cancelActive: (requestId: string) => getWorker()?.cancel(requestId),
  };
}

/**
 * The worker's own names for the actions. They differ for `convert_to_pdf`, which the worker knows
 * as `convert`.
 */
const WORKER_CAPABILITY_BY_ACTION = {
  read: 'read',
  convert_to_pdf: 'convert',
  generate: 'generate',
} as const;

/**
 * Finds the file in the workspace and reads it whole. A missing store gives `UNAVAILABLE`, a lack
 * of access `FORBIDDEN`, and any other failure, including a failed read, `NOT_FOUND`.
 */
async function loadFile(
  ref: Pick<WorkerFile, 'workspaceId' | 'fileId'>,
  action: DocumentRequest['action'],
): Promise<WorkerFile | ToolEndpointOutcome> {
  const adapter = await createDefaultWorkspaceResourceStoreAdapter();
  if (adapter === null) return refuse('UNAVAILABLE');
  const found = await adapter.lookupFile(ref);
  if (!found.ok) {
    if (found.reason === 'store-unavailable') return refuse('UNAVAILABLE');
    return refuse(['forbidden', 'workspace-not-found'].includes(found.reason) ? 'FORBIDDEN' : 'NOT_FOUND');
  }
  const readResult = await readWorkspaceFileBytes(found.entry, adapter);
  if (!readResult.ok) return refuse('NOT_FOUND');
  // A read shows the file's name to the model, so the name is adapted for that. A conversion keeps
  // the real name, from which the name of the PDF is made.
  const file = workerFileOf(
    action === 'read' ? withNameForModel(found.entry) : found.entry,
    readResult.bytes,
  );
  // The limit applies to images that are to be read. Larger ones can still be converted.
  const isTooLarge = READ_IMAGE_FORMATS.includes(file.format) && file.sizeBytes > READ_IMAGE_MAX_BYTES;
  return action === 'read' && isTooLarge ? refuse('TOO_LARGE') : file;
}

/** The worker only accepts files, so this wraps the model's text as a Markdown file. Nothing is written to the disk. */
function fileFromText(content: string, workspaceId: string): WorkerFile {
  // The id, the name and the content hash all come from the same digest, so the same text gives
  // the same file. The id takes the first 32 of the 64 hex digits, the name the first 8.
  const bytes = Buffer.from(content);
  const contentHash = hash('sha256', bytes);
  return {
    workspaceId,
    fileId: `lf_${contentHash.slice(0, 32)}`,
    name: `生成素材-${contentHash.slice(0, 8)}.md`,
    mediaType: 'text/markdown',
    extension: 'md',
    format: 'md',
    contentHash,
    sizeBytes: bytes.length,
    bytes,
  };
}

/**
 * Turns the worker's snapshot into the text for the model. The file id is passed along so that a
 * shortened text can say how to read on, where the format allows it.
 */
function buildReadResult(file: WorkerFile, { snapshot }: Readonly<Record<string, unknown>>): DocumentResult {
  const { name } = file;
  const snapshotText = renderSnapshotText(snapshot);
  return {
    displayName: name,
    injection: formatReadInjection({ ...snapshotText, name, ...fileIdForReadingOn(file) }),
    logLine: `read ok: action=read blocks=${snapshotText.blockCount}`,
  };
}
