// Serves the tools that work through the user's material. Six of them, and the first step towards a pleading, read the
// files that a call names, with the user's leave, and keep their text for the model behind a marker.
import { isBlank, textOrEmpty } from '../../../src/services/dsh/text.ts';
import type { WorkspaceFileRef } from '../../../src/services/dsh/workspaceResourceRef.ts';
import { realClock } from '../../common/clock.ts';
import { type Place, placeOf } from '../documentWorker/documentTool.ts';
import { documentToolsLogger } from '../documentWorker/logger.ts';
import {
  asTold,
  createDefaultWorkspaceResourceStoreAdapter,
  type WorkspaceFileEntry,
} from '../resourceContext/index.ts';
import { targetOfFiles } from '../tools/fileTarget.ts';
import { authorizeFileCall } from '../tools/guardedFiles.ts';
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';
import { joinCall, NO_ROOM_FOR_TEXT, registerAnswer, storedAnswer } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome, ToolEndpointRequest } from '../tools/toolServices.ts';
import { createDesensitizeAction } from './masking.ts';
import { type ReadMaterials, readMaterials, type StoreAdapter } from './materials.ts';
import {
  formatCaseRetrospectiveInjection,
  formatDocumentReadingInjection,
  type MaterialInjection,
} from './materialTexts.ts';
import { fileRefOf, type MaterialToolDeps } from './materialTools.ts';
import { createElementActions } from './pleading.ts';
import { readingTool } from './readingTools.ts';
import { type ReadingRequest, readMaterialCall, readReadingRequest, refuse } from './request.ts';

const { documentReading } = MARKER_TOKENS;

interface FoundFiles {
  readonly adapter: StoreAdapter;
  readonly files: readonly WorkspaceFileEntry[];
}

export function createDocumentReadingToolService(deps: MaterialToolDeps) {
  const logger = documentToolsLogger(deps.logger, 'reading');
  const store = documentReading.getSharedStore();
  const desensitize = createDesensitizeAction(deps, logger);
  const elements = createElementActions(deps);

  async function read(request: ReadingRequest, allGone: () => boolean): Promise<ToolEndpointOutcome> {
    const { call } = request;
    const { sessionId, requestId, toolId } = call;
    const place = placeOf(deps, sessionId);
    if (place === null) return refuse('UNAVAILABLE');
    const found = await findFiles(request, place);
    if ('status' in found) return found;
    const { adapter, files } = found;
    const fileIds = files.map(({ fileId }) => fileId);
    const leave = await authorize(request, { fileIds, target: targetOfFiles(files) });
    if ('status' in leave) return leave;

    const isForeign = () => deps.ownerScope() !== place.ownerScope;
    const { getWorker, clock = realClock } = deps;
    const around = { call, place, adapter, getWorker, clock, warn: logger.warn, allGone, isForeign };
    const read = await readMaterials(around, files);
    if ('status' in read) return read;
    const composed = await compose(request, read);
    if ('status' in composed) return composed;
    if (isForeign()) return refuse('UNAVAILABLE');
    const refusal = elements.noteReading(call);
    if (refusal) return refusal;

    const { injection, parser, extractedChars, truncated, truncatedMaterials, displayName } = composed;
    const { via } = leave;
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
    const cut =
      toolId === 'element_indictment' || truncatedMaterials.length === 0
        ? ''
        : ` truncatedMaterials=${truncatedMaterials.length}`;
    if (answer)
      logger.info(
        `document reading extracted: parser=${parser} chars=${extractedChars} truncated=${truncated ? 'yes' : 'no'}${cut} via=${via}`,
      );
    return answer ?? refuse('UNAVAILABLE', { message: NO_ROOM_FOR_TEXT });
  }

  async function findFiles(
    { call, resources }: ReadingRequest,
    { workspaceId }: Place,
  ): Promise<FoundFiles | ToolEndpointOutcome> {
    const { sessionId, toolId } = call;
    const refs: WorkspaceFileRef[] = [];
    for (const resource of resources) {
      const ref = fileRefOf(deps, sessionId, workspaceId, resource);
      if (ref === null) {
        const what = `tool=${toolId} session=${sessionId} resource=${resource}`;
        logger.warn(`document reading resource resolve failed: ${what}`);
        return refuse('NOT_FOUND');
      }
      if (ref.workspaceId !== workspaceId) {
        const where = `resolved=${ref.workspaceId} active=${workspaceId}`;
        logger.warn(`document reading workspace mismatch: tool=${toolId} ${where}`);
        return refuse('FORBIDDEN');
      }
      refs.push(ref);
    }
    const adapter = await createDefaultWorkspaceResourceStoreAdapter();
    if (adapter === null) return refuse('UNAVAILABLE');
    const files: WorkspaceFileEntry[] = [];
    for (const ref of refs) {
      const found = await adapter.lookupFile(ref);
      if (!found.ok) {
        if (found.reason === 'store-unavailable') return refuse('UNAVAILABLE');
        const where = `workspace=${workspaceId} file=${ref.fileId}`;
        logger.warn(`document reading lookup failed: tool=${toolId} reason=${found.reason} ${where}`);
        return refuse('NOT_FOUND');
      }
      files.push(asTold(found.entry));
    }
    return { adapter, files };
  }

  async function authorize(
    { call, details }: ReadingRequest,
    { fileIds, target }: { readonly fileIds: readonly string[]; readonly target: string },
  ): Promise<{ readonly via: string } | ToolEndpointOutcome> {
    const request = {
      ...call,
      arguments: details,
      capabilityVersion: 'morvelin-document-reading-tools/v1',
      dataEgress: { destination: 'morvelin-cloud', contentClass: 'full-content' } as const,
    };
    const card = { reason: readingTool(call.toolId).reason, target };
    const leave = await authorizeFileCall(deps, request, card, { fileIds });
    if (leave.ok) return leave;
    if (leave.refusal === 'rejected') return refuse('REJECTED');
    logger.warn(`document reading denied by broker (${leave.reason})`);
    return refuse('DENIED');
  }

  async function compose(
    { call }: ReadingRequest,
    { materials, skipped }: ReadMaterials,
  ): Promise<(MaterialInjection & { readonly displayName: string }) | ToolEndpointOutcome> {
    const { toolId, sessionId, input } = call;
    const { length } = materials;
    if (toolId === 'element_indictment') {
      const template = await elements.templateView(sessionId, textOrEmpty(input.templateId), materials);
      if (typeof template !== 'string') return template;
      const read = formatCaseRetrospectiveInjection({ materials });
      const injection = `${read.injection}\n\n${template}`;
      return { ...read, injection, parser: 'element-template', displayName: `${length} 份材料+模板` };
    }
    const hasText = materials.some(({ text }) => !isBlank(text));
    if (readingTool(toolId).isForCases || length > 1) {
      const beyond = skipped.length > 0 ? `（${skipped.length} 份材料超出本次处理范围）` : '';
      if (!hasText) return refuse('UNSUPPORTED', { message: `没有可在本地读取的材料${beyond}` });
      const read = formatCaseRetrospectiveInjection({ materials, outOfScope: skipped });
      return { ...read, displayName: `${length} 份材料` };
    }
    const [material] = materials;
    if (!material || !hasText) return refuse('UNSUPPORTED', { message: '文档中未提取到可识别文字' });
    return { ...formatDocumentReadingInjection(material), displayName: material.name };
  }

  return {
    noteModelCall: elements.noteModelCall,

    async handleDocumentReading({
      authOk,
      body,
      isAbandoned,
    }: ToolEndpointRequest): Promise<ToolEndpointOutcome> {
      if (!authOk) return refuse('UNAUTHENTICATED');
      const call = readMaterialCall(body);
      if ('status' in call) return call;
      const { toolId, sessionId, input } = call;
      try {
        deps.noteLocalTool(sessionId);
      } catch {}
      if (toolId === 'file_desensitization')
        return joinCall(call, isAbandoned, (allGone) => desensitize(call, allGone));
      if (toolId === 'element_indictment' && input.action !== 'prepare')
        return joinCall(call, isAbandoned, (allGone) => elements.handle(call, allGone));
      const request = readReadingRequest(call);
      if ('status' in request) return request;
      return storedAnswer(store, call) ?? joinCall(call, isAbandoned, (allGone) => read(request, allGone));
    },
  };
}
