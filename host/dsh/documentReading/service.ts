// Runs the tools that read files, mask files or fill in court forms. Files are read with the user's permission. The
// engine gets only a marker for a file's text: the host inserts the text into the model calls.
import { isBlank, textOrEmpty } from '#shared/simpleValues.ts';
import type { WorkspaceFileRef } from '#shared/workspaceResourceRef.ts';
import { realClock } from '../../common/clock.ts';
import { type CallScope, callScopeOf } from '../documentWorker/documentTool.ts';
import { documentToolsLogger } from '../documentWorker/logger.ts';
import {
  createDefaultWorkspaceResourceStoreAdapter,
  type WorkspaceFileEntry,
  withNameForModel,
} from '../resourceContext/index.ts';
import { targetOfFiles } from '../tools/fileTarget.ts';
import { authorizeFileCall } from '../tools/guardedFiles.ts';
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';
import { NO_ROOM_FOR_TEXT, registerAnswer, runOrJoinCall, storedAnswer } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome, ToolEndpointRequest } from '../tools/toolServices.ts';
import { createDesensitizeAction } from './masking.ts';
import { type ReadingResult, readMaterials, type StoreAdapter } from './materials.ts';
import {
  formatCaseRetrospectiveInjection,
  formatDocumentReadingInjection,
  type MaterialInjection,
} from './materialTexts.ts';
import { type MaterialToolDeps, resolveFileRef } from './materialTools.ts';
import { createPleadingActions } from './pleading.ts';
import { readingToolOf } from './readingTools.ts';
import { type ReadingRequest, readMaterialCall, readReadingRequest, refuse } from './request.ts';

/**
 * Taken from the shared marker table, so the token, the marker format and the store used below
 * belong to the same kind of marker.
 */
const { documentReading } = MARKER_TOKENS;

/**
 * The adapter travels with the entries, so that the later reading step uses the same store in
 * which the files were looked up.
 */
interface FoundFiles {
  readonly adapter: StoreAdapter;
  readonly files: readonly WorkspaceFileEntry[];
}

/**
 * The three helpers are created once per service and shared by its calls. Reading answers go into
 * one shared store, where a repeated call can find them again.
 */
export function createDocumentReadingToolService(deps: MaterialToolDeps) {
  const logger = documentToolsLogger(deps.logger, 'reading');
  const store = documentReading.getSharedStore();
  const desensitize = createDesensitizeAction(deps, logger);
  const elementActions = createPleadingActions(deps);

  // The order matters: files are resolved first, because the permission request needs their ids
  // and a target built from them, and no content is read before permission is given. Each step
  // returns either its result or a finished refusal, told apart by the `status` key, and the first
  // refusal ends the call. The answer is registered last, so a call that fails halfway leaves
  // nothing in the store.
  async function handleReading(
    request: ReadingRequest,
    isAbandonedByAll: () => boolean,
  ): Promise<ToolEndpointOutcome> {
    const { call } = request;
    const { sessionId, requestId, toolId } = call;
    const scope = callScopeOf(deps, sessionId);
    if (scope === null) return refuse('UNAVAILABLE');
    const found = await findFiles(request, scope);
    if ('status' in found) return found;
    const { adapter, files } = found;
    const fileIds = files.map(({ fileId }) => fileId);
    const authorization = await authorize(request, { fileIds, target: targetOfFiles(files) });
    if ('status' in authorization) return authorization;

    // A function rather than a value, because the owner can change during any await. It compares
    // the current owner with the one captured in `scope` at the start.
    const hasUserChanged = () => deps.ownerScope() !== scope.ownerScope;
    const { getWorker, clock = realClock } = deps;
    const context = {
      call,
      scope,
      adapter,
      getWorker,
      clock,
      warn: logger.warn,
      isAbandonedByAll,
      hasUserChanged,
    };
    const readResult = await readMaterials(context, files);
    if ('status' in readResult) return readResult;
    const composed = await buildInjection(request, readResult);
    if ('status' in composed) return composed;
    // The last check comes after the final await. From here to `registerAnswer` the code runs
    // without a pause, so one user's text can't be registered after another user has taken over.
    if (hasUserChanged()) return refuse('UNAVAILABLE');
    // Runs for each reading tool, not just `element_indictment`, and can still refuse the call
    // before anything is stored.
    const refusal = elementActions.markReading(call);
    if (refusal) return refusal;

    const { injection, parser, extractedChars, truncated, truncatedMaterials, displayName } = composed;
    const { via } = authorization;
    const answer = registerAnswer(store, {
      sessionId,
      requestId,
      marker: documentReading.formatMarker(documentReading.createToken()),
      injection,
      displayName,
      parser,
      extractedChars,
      truncated,
      grantedVia: via,
      registeredAt: Date.now(),
    });
    const truncatedNote =
      toolId === 'element_indictment' || truncatedMaterials.length === 0
        ? ''
        : ` truncatedMaterials=${truncatedMaterials.length}`;
    // Logs sizes and flags only, never the text or the file names.
    if (answer)
      logger.info(
        `document reading extracted: parser=${parser} chars=${extractedChars} truncated=${truncated ? 'yes' : 'no'}${truncatedNote} via=${via}`,
      );
    // Without a registered answer there is no text behind the marker, so the model gets a refusal
    // instead.
    return answer ?? refuse('UNAVAILABLE', { message: NO_ROOM_FOR_TEXT });
  }

  // Works in two passes: all references are resolved and checked before the store is opened. A
  // single bad resource refuses the whole call, so the model never gets an answer that silently
  // lacks a file.
  async function findFiles(
    { call, resources }: ReadingRequest,
    { workspaceId }: CallScope,
  ): Promise<FoundFiles | ToolEndpointOutcome> {
    const { sessionId, toolId } = call;
    const refs: WorkspaceFileRef[] = [];
    for (const resource of resources) {
      const ref = resolveFileRef(deps, sessionId, workspaceId, resource);
      if (ref === null) {
        const details = `tool=${toolId} session=${sessionId} resource=${resource}`;
        logger.warn(`document reading resource resolve failed: ${details}`);
        return refuse('NOT_FOUND');
      }
      // A reference can resolve and still point to another workspace. Files outside the session's
      // active workspace are refused before they are looked up.
      if (ref.workspaceId !== workspaceId) {
        const details = `resolved=${ref.workspaceId} active=${workspaceId}`;
        logger.warn(`document reading workspace mismatch: tool=${toolId} ${details}`);
        return refuse('FORBIDDEN');
      }
      refs.push(ref);
    }
    const adapter = await createDefaultWorkspaceResourceStoreAdapter();
    if (adapter === null) return refuse('UNAVAILABLE');
    const files: WorkspaceFileEntry[] = [];
    // Lookups run one after another, which keeps `files` in the order of the requested resources.
    for (const ref of refs) {
      const found = await adapter.lookupFile(ref);
      if (!found.ok) {
        // A store that can't be reached says nothing about the file, so this must not be reported
        // as NOT_FOUND.
        if (found.reason === 'store-unavailable') return refuse('UNAVAILABLE');
        const details = `workspace=${workspaceId} file=${ref.fileId}`;
        logger.warn(`document reading lookup failed: tool=${toolId} reason=${found.reason} ${details}`);
        return refuse('NOT_FOUND');
      }
      files.push(withNameForModel(found.entry));
    }
    return { adapter, files };
  }

  async function authorize(
    { call, details }: ReadingRequest,
    { fileIds, target }: { readonly fileIds: readonly string[]; readonly target: string },
  ): Promise<{ readonly via: string } | ToolEndpointOutcome> {
    // `arguments` comes after the spread, so `details` replaces a field of that name in the call.
    // The egress entry declares that the full content leaves the device, which the permission
    // decision has to cover.
    const request = {
      ...call,
      arguments: details,
      capabilityVersion: 'morvelin-document-reading-tools/v1',
      dataEgress: { destination: 'morvelin-cloud', contentClass: 'full-content' } as const,
    };
    const card = { reason: readingToolOf(call.toolId).reason, target };
    const authorization = await authorizeFileCall(deps, request, card, { fileIds });
    if (authorization.ok) return authorization;
    // A rejection has its own code and isn't logged as a warning. Other refusals become DENIED,
    // and their reason goes only to the log.
    if (authorization.refusal === 'rejected') return refuse('REJECTED');
    logger.warn(`document reading denied by broker (${authorization.reason})`);
    return refuse('DENIED');
  }

  // Picks one of three forms: materials plus template, a list of materials, or a single document.
  async function buildInjection(
    { call }: ReadingRequest,
    { materials, skipped }: ReadingResult,
  ): Promise<(MaterialInjection & { readonly displayName: string }) | ToolEndpointOutcome> {
    const { toolId, sessionId, input } = call;
    const { length } = materials;
    if (toolId === 'element_indictment') {
      const template = await elementActions.loadTemplateView(
        sessionId,
        textOrEmpty(input.templateId),
        materials,
      );
      // A string is the template's text; anything else is a refusal to pass on.
      if (typeof template !== 'string') return template;
      const formatted = formatCaseRetrospectiveInjection({ materials });
      const injection = `${formatted.injection}\n\n${template}`;
      // The later keys override those from `formatted`, so the combined text and the parser name
      // win, while the counts still describe the materials alone.
      return { ...formatted, injection, parser: 'element-template', displayName: `${length} 份材料+模板` };
    }
    // One readable file is enough: with three files of which two are blank, the call goes on.
    const hasText = materials.some(({ text }) => !isBlank(text));
    // A tool that numbers paragraphs takes this branch even for one file; other tools need at
    // least two.
    if (readingToolOf(toolId).shouldNumberParagraphs || length > 1) {
      const skippedNote = skipped.length > 0 ? `（${skipped.length} 份材料超出本次处理范围）` : '';
      if (!hasText) return refuse('UNSUPPORTED', { message: `没有可在本地读取的材料${skippedNote}` });
      const formatted = formatCaseRetrospectiveInjection({ materials, outOfScope: skipped });
      return { ...formatted, displayName: `${length} 份材料` };
    }
    const [material] = materials;
    if (!material || !hasText) return refuse('UNSUPPORTED', { message: '文档中未提取到可识别文字' });
    return { ...formatDocumentReadingInjection(material), displayName: material.name };
  }

  return {
    noteModelCall: elementActions.noteModelCall,

    async handleDocumentReading({
      authOk,
      body,
      isAbandoned,
    }: ToolEndpointRequest): Promise<ToolEndpointOutcome> {
      // Checked before the body is parsed, so an unauthenticated caller learns nothing about its
      // format.
      if (!authOk) return refuse('UNAUTHENTICATED');
      const call = readMaterialCall(body);
      if ('status' in call) return call;
      const { toolId, sessionId, input } = call;
      // The note is a side task: if it throws, the call still goes on.
      try {
        deps.noteLocalTool(sessionId);
      } catch {}
      if (toolId === 'file_desensitization')
        return runOrJoinCall(call, isAbandoned, (isAbandonedByAll) => desensitize(call, isAbandonedByAll));
      // Only `prepare` reads materials, so it falls through to the reading path below. Other
      // actions are handled here and never reach `readReadingRequest`.
      if (toolId === 'element_indictment' && input.action !== 'prepare')
        return runOrJoinCall(call, isAbandoned, (isAbandonedByAll) =>
          elementActions.handle(call, isAbandonedByAll),
        );
      const request = readReadingRequest(call);
      if ('status' in request) return request;
      // An answer already stored for this call is returned without asking for permission or
      // reading the files again.
      return (
        storedAnswer(store, call) ??
        runOrJoinCall(call, isAbandoned, (isAbandonedByAll) => handleReading(request, isAbandonedByAll))
      );
    },
  };
}
