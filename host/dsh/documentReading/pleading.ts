// The tool with which the model fills in a court form: `query` finds the form, `save` stores values in a draft, and
// `render` creates the document. service.ts handles `prepare`, which reads the user's files.
import path from 'node:path';
import { isRecord, parseJson, textOrEmpty } from '#shared/simpleValues.ts';
import { isStoreError } from '../../localWorkspace/store/errors.ts';
import { callScopeOf } from '../documentWorker/documentTool.ts';
import type { DocumentWorkerCall } from '../documentWorker/workerProcess.ts';
import { normalizePartyName, removeUnmeantBlanks, unquotePartyNames } from '../elementIndictment/parties.ts';
import { redactSensitiveContent } from '../resourceContext/index.ts';
import { authorizeToolCall } from '../tools/authorizeToolCall.ts';
import { idKey } from '../tools/idKey.ts';
import { answerCall, replaceMarkersInCall } from '../tools/toolCall.ts';
import { askingSessionOf, type ToolEndpointOutcome } from '../tools/toolServices.ts';
import type { ReadingMaterial } from './materialTexts.ts';
import {
  type CreatedDocument,
  type MaterialToolDeps,
  refusalAfterWait,
  replaceColons,
  saveAndReportDocument,
} from './materialTools.ts';
import {
  arePartiesUnclear,
  createElementDrafts,
  type ElementDraft,
  markNewFilesInDrafts,
} from './pleadingDrafts.ts';
import { describeNames, findDraft, findDraftForMaterials } from './pleadingParties.ts';
import { createPleadingSaves } from './pleadingSaves.ts';
import { formatElementTemplateView, readTemplate } from './pleadingTemplate.ts';
import { buildSaveMessage, computeDraftChange } from './pleadingValues.ts';
import { type MaterialCall, refuse } from './request.ts';

const MAX_NAMED_CHOICES = 10;
const DEFAULT_TITLE = '要素式文书';
const NO_DRAFT_FOLDER = '草稿目录不可用';
const SAVED_MEANWHILE = '文书未生成：草稿同时在保存。请先按各次 save 的结果处理，再单独执行 render';

export function createPleadingActions(deps: MaterialToolDeps) {
  const { readElementDrafts, writeElementDrafts } = createElementDrafts(deps.draftFolder);
  const saves = createPleadingSaves();

  /**
   * Returns the drafts that the sub-agent `sessionId` has saved itself. If there are none, or if `sessionId` is the
   * conversation itself, returns all drafts of the conversation.
   */
  const draftsOf = (sessionId: string, templateId: string) => {
    const draftState = readElementDrafts(askingSessionOf(sessionId), templateId);
    const ownDrafts = draftState.drafts.filter(({ subAgents }) => subAgents.includes(sessionId));
    return ownDrafts.length > 0 ? { ...draftState, drafts: ownDrafts } : draftState;
  };
  const formKeyOf = ({ sessionId, input }: MaterialCall) =>
    idKey(askingSessionOf(sessionId), textOrEmpty(input.templateId));

  /** Runs `work` with the document worker. If the worker fails, returns a refusal with `message`. */
  async function withWorker<Result>(
    work: (worker: DocumentWorkerCall) => Promise<Result>,
    message: string,
    reason: 'UNAVAILABLE' | 'WORKER_FAILED' = 'UNAVAILABLE',
  ): Promise<Result | ToolEndpointOutcome> {
    const manager = deps.getWorker();
    if (manager === null) return refuse('UNAVAILABLE');
    try {
      return await work(await manager.ensure());
    } catch {
      return refuse(reason, { message: manager.needsRestart?.() ?? message });
    }
  }

  const loadTemplate = (templateId: string) =>
    withWorker(async (worker) => {
      const template = readTemplate(await worker('element_template', { template_id: templateId }));
      return { template };
    }, '模板加载失败');

  async function findTemplates({ input }: MaterialCall): Promise<ToolEndpointOutcome> {
    const request = { query: textOrEmpty(input.query) };
    return withWorker(async (worker) => {
      const { templates, total } = await worker('element_templates', request);
      return answerCall({
        status: 'ok',
        templates: Array.isArray(templates) ? templates : [],
        total: typeof total === 'number' ? total : 0,
      });
    }, '模板目录加载失败');
  }

  async function save(
    { sessionId, input }: MaterialCall,
    ownerScope: string | null,
    isAbandonedByAll: () => boolean,
  ): Promise<ToolEndpointOutcome> {
    const templateId = textOrEmpty(input.templateId);
    const { values = {} } = input;
    const sentValues = typeof values === 'string' ? parseJson(values) : values;
    if (templateId === '' || !isRecord(sentValues)) return refuse('BAD_REQUEST');
    const loaded = await loadTemplate(templateId);
    if ('status' in loaded) return loaded;
    if (deps.ownerScope() !== ownerScope) return refuse('UNAVAILABLE');
    // The conversation may have been deleted with its drafts. Saving would create a draft again.
    if (isAbandonedByAll()) return refuse('CANCELLED');
    const { fields } = loaded.template;

    const { draft: givenDraftName, ...givenValues } = sentValues;
    const draftName = normalizePartyName(textOrEmpty(givenDraftName));
    const cleanedValues = unquotePartyNames(fields, removeUnmeantBlanks(fields, givenValues));
    const conversation = askingSessionOf(sessionId);
    const draftState = readElementDrafts(conversation, templateId);
    const markPartiesUnclear = () =>
      writeElementDrafts(conversation, templateId, { ...draftState, answer: null });
    const isSubAgent = sessionId !== conversation;
    const savedBy = draftState.drafts[0]?.subAgents ?? [];
    // If another sub-agent saved the latest draft, that draft may be about another client. So this save must name its
    // parties.
    const isSavedByOthers = isSubAgent && savedBy.length > 0 && !savedBy.includes(sessionId);
    const draftOrQuestion = findDraft(
      fields,
      isSavedByOthers ? { ...draftState, answer: null } : draftState,
      cleanedValues,
      draftName,
    );
    if ('question' in draftOrQuestion) {
      markPartiesUnclear();
      return refuse('BAD_REQUEST', { message: draftOrQuestion.question });
    }
    const { draft } = draftOrQuestion;
    const change = computeDraftChange(fields, draftState, draft, { ...input, values: cleanedValues });
    if (change.invalidChoices.length > 0) {
      // The model will save corrected choices, perhaps without naming the parties. The latest draft is about other
      // parties, so such a save must not change it.
      if (draft !== (draftState.drafts[0] ?? null)) markPartiesUnclear();
      return answerCall({
        status: 'invalid-choice',
        invalidChoices: change.invalidChoices.slice(0, MAX_NAMED_CHOICES),
        message: '存在不在模板允许选项内的选择值，请修正后再保存',
      });
    }
    const updatedAt = new Date().toISOString();
    const subAgents = isSubAgent ? [...new Set([...(draft?.subAgents ?? []), sessionId])] : [];
    const saved = { templateId, sessionId: conversation, ...change.draft, updatedAt, subAgents };
    const drafts = [saved, ...draftState.drafts.filter((other) => other !== draft)];
    const isWritten = writeElementDrafts(conversation, templateId, {
      drafts,
      hasNews: false,
      answer: draftName,
    });
    if (!isWritten) return refuse('UNAVAILABLE', { message: NO_DRAFT_FOLDER });
    const message = buildSaveMessage(fields, givenValues, change);
    return answerCall({
      status: 'saved',
      ready: saved.ready,
      missingCount: saved.missingCount,
      missingLabels: change.missingLabels,
      filledCount: Object.keys(saved.values).length,
      confirmedCount: saved.confirmed.length,
      ...(message && { message }),
    });
  }

  async function render(call: MaterialCall, isAbandonedByAll: () => boolean): Promise<ToolEndpointOutcome> {
    const { sessionId, input } = call;
    const templateId = textOrEmpty(input.templateId);
    const scope = callScopeOf(deps, sessionId);
    const hasModelReadSaves = () => saves.checkAnswersRead(formKeyOf(call), call);
    const areSavesRead = await hasModelReadSaves();
    const draftState = draftsOf(sessionId, templateId);
    if (draftState.drafts.length === 0 || arePartiesUnclear(draftState))
      return refuse('BAD_REQUEST', { message: '尚未保存要素草稿（请先执行 save）' });
    const savedMeanwhile = refuse('BAD_REQUEST', { message: SAVED_MEANWHILE });
    if (!areSavesRead) return savedMeanwhile;
    const request = {
      ...call,
      callId: '',
      arguments: { action: 'render' },
      capabilityVersion: 'morvelin-document-reading-tools/v1',
    };
    const loaded = await loadTemplate(templateId);
    const template = 'status' in loaded ? null : loaded.template;
    const bracketedPartiesOf = ({ values }: ElementDraft) =>
      template ? `（${describeNames(template.fields, values)}）` : '';
    const parties = bracketedPartiesOf(draftState.drafts[0]);
    const target = `《${template?.title || DEFAULT_TITLE}》${parties}`;
    const card = { reason: '生成要素式文书（写入当前工作空间）', action: 'render', target };
    const authorization = await authorizeToolCall(deps, request, card);
    if (!authorization.ok) return refuse(authorization.refusal === 'denied' ? 'DENIED' : 'REJECTED');
    const refusalNow = () => refusalAfterWait(deps, scope, isAbandonedByAll);
    const refusal = refusalNow();
    if (refusal) return refusal;

    /**
     * Loads the draft again, because the model may have changed it in the meantime. Returns undefined if it is now
     * about other parties, or if a save had an error or a message that the model hasn't read yet.
     */
    const reloadDraft = async () => {
      const areSavesRead = await hasModelReadSaves();
      const { drafts } = draftsOf(sessionId, templateId);
      return areSavesRead ? drafts.find((draft) => bracketedPartiesOf(draft) === parties) : undefined;
    };
    const renderDraft = async (worker: DocumentWorkerCall) => {
      const draft = await reloadDraft();
      if (!draft) return savedMeanwhile;
      const { values, repeatGroups, ready, missingCount } = draft;
      const renderParams = { template_id: templateId, values, repeat_groups: repeatGroups };
      const { artifact_b64, filename } = await worker('element_render', renderParams);
      const bytes = Buffer.from(textOrEmpty(artifact_b64), 'base64');
      if (bytes.length === 0) return refuse('WORKER_FAILED', { message: '渲染产物为空' });
      const isOld = (await reloadDraft())?.updatedAt !== draft.updatedAt;
      const refusal = refusalNow();
      if (refusal) return refusal;
      if (isOld) return savedMeanwhile;
      const name = replaceColons(textOrEmpty(filename) || `${DEFAULT_TITLE}.docx`);
      const saved = await savePleadingFile({ scope, sessionId, name, bytes });
      return answerCall({
        status: 'rendered',
        ready,
        missingCount,
        fileName: redactSensitiveContent(saved?.fileName ?? name).text,
        ...(saved && { fileId: saved.fileId }),
        savedToLocalWorkspace: saved !== null,
        // With several drafts, the model may have wanted another client's document. So tell it whose document this is.
        ...(draftState.drafts.length > 1 && {
          message: `生成的是${target}。要生成其他当事人的文书，先以其名称执行 save`,
        }),
      });
    };
    return withWorker(renderDraft, '法院模板渲染失败', 'WORKER_FAILED');
  }

  /**
   * Saves the document. If the name is taken, `saveAndReportDocument` adds a number. If all numbers are taken, the
   * current time is added instead.
   */
  async function savePleadingFile(pleading: CreatedDocument) {
    try {
      return await saveAndReportDocument(deps, pleading);
    } catch (error) {
      if (!isStoreError(error, 'FILE_NAME_CONFLICT')) throw error;
      const { name, ext } = path.parse(pleading.name);
      return saveAndReportDocument(deps, { ...pleading, name: `${name}-${Date.now()}${ext}` });
    }
  }

  return {
    noteModelCall: saves.markAnswersRead,

    async handle(call: MaterialCall, isAbandonedByAll: () => boolean): Promise<ToolEndpointOutcome> {
      const action = textOrEmpty(call.input.action);
      if (action === 'query') return findTemplates(call);
      if (action === 'save') {
        const ownerScope = deps.ownerScope();
        return saves.runSave(formKeyOf(call), call, () =>
          save(replaceMarkersInCall(call), ownerScope, isAbandonedByAll),
        );
      }
      if (action === 'render') return render(call, isAbandonedByAll);
      return refuse('BAD_REQUEST', { message: `未知动作：${action}` });
    },

    /** Returns the form as text for the model, with the saved values of the parties who are named in the files. */
    async loadTemplateView(
      sessionId: string,
      templateId: string,
      materials: readonly ReadingMaterial[],
    ): Promise<string | ToolEndpointOutcome> {
      const loaded = await loadTemplate(templateId);
      if ('status' in loaded) return loaded;
      const { template } = loaded;
      const { drafts } = draftsOf(sessionId, templateId);
      return formatElementTemplateView(template, findDraftForMaterials(template.fields, drafts, materials));
    },

    /**
     * Records in the drafts that files were read. The files may be about other parties, so the next save must name its
     * parties. Returns null if the call can go on.
     */
    markReading({ toolId, sessionId }: MaterialCall): ToolEndpointOutcome | null {
      const isMarked = markNewFilesInDrafts(deps.draftFolder(), askingSessionOf(sessionId));
      return isMarked || toolId !== 'element_indictment'
        ? null
        : refuse('UNAVAILABLE', { message: NO_DRAFT_FOLDER });
    },
  };
}
