// The tool with which the model fills in a court's form: it looks for the form, keeps the values, and has the document
// written. Reading the material, which comes in between, is the reading tools' work.
import path from 'node:path';
import { isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { isStoreError } from '../../localWorkspace/store/errors.ts';
import { placeOf } from '../documentWorker/documentTool.ts';
import { attachedToTurn } from '../documentWorker/turnResource.ts';
import type { DocumentWorkerCall } from '../documentWorker/workerProcess.ts';
import {
  type ElementFieldView,
  type ElementValues,
  evaluateElementCompletion,
} from '../elementIndictment/completion.ts';
import { compareParties } from '../elementIndictment/parties.ts';
import { holdsPlaceholder } from '../resourceContext/index.ts';
import { authorizeToolCall } from '../tools/authorizeToolCall.ts';
import { askingSessionOf, type ToolEndpointOutcome } from '../tools/toolServices.ts';
import {
  type DocumentToKeep,
  keepDocument,
  type MaterialToolDeps,
  refusalMeanwhile,
  withoutColons,
} from './materialTools.ts';
import { createElementDrafts, type ElementDraft, isKnownValue, noteInDrafts } from './pleadingDrafts.ts';
import {
  type DraftMaterial,
  hasNewFile,
  isOfOtherFiles,
  NO_MATERIAL,
  savedMaterial,
  withAttached,
  withReading,
} from './pleadingMaterial.ts';
import { formatElementTemplateView, readTemplate, shownValue } from './pleadingTemplate.ts';
import { type MaterialCall, refuse } from './request.ts';

const MAX_INVALID_CHOICES = 10;
const DEFAULT_FILE_NAME = '要素式文书.docx';
const NO_DRAFTS = '草稿目录不可用';

export function createElementActions(deps: MaterialToolDeps) {
  const { readElementDraft, writeElementDraft } = createElementDrafts(deps.draftFolder);

  /** A sub-agent fills in the form of the conversation that it works for. */
  const draftOf = (sessionId: string, templateId: string): ElementDraft | null =>
    readElementDraft(askingSessionOf(sessionId), templateId);

  /** What was read for the form, and for the question. */
  const materialOf = (draft: ElementDraft | null, sessionId: string): DraftMaterial =>
    withAttached(draft?.material ?? NO_MATERIAL, attachedToTurn(deps.contextStore, sessionId));

  /** Answers with `message` where the worker fails; without one where there is none. */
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
      return refuse(reason, { message });
    }
  }

  const loadTemplate = (templateId: string) =>
    withWorker(async (worker) => {
      const template = readTemplate(await worker('element_template', { template_id: templateId }));
      return { template };
    }, '模板加载失败');

  async function query({ input }: MaterialCall): Promise<ToolEndpointOutcome> {
    const request = { query: textOrEmpty(input.query) };
    return withWorker(async (worker) => {
      const { templates, total } = await worker('element_templates', request);
      return answer({
        status: 'ok',
        templates: Array.isArray(templates) ? templates : [],
        total: typeof total === 'number' ? total : 0,
      });
    }, '模板目录加载失败');
  }

  async function save(
    { sessionId, input }: MaterialCall,
    allGone: () => boolean,
  ): Promise<ToolEndpointOutcome> {
    const templateId = textOrEmpty(input.templateId);
    const { values: given = {} } = input;
    if (templateId === '' || !isRecord(given)) return refuse('BAD_REQUEST');
    const ownerScope = deps.ownerScope();
    const loaded = await loadTemplate(templateId);
    if ('status' in loaded) return loaded;
    if (deps.ownerScope() !== ownerScope) return refuse('UNAVAILABLE');
    // The conversation may have been deleted, and its drafts with it.
    if (allGone()) return refuse('CANCELLED');
    const { fields } = loaded.template;

    const current = draftOf(sessionId, templateId);
    const material = materialOf(current, sessionId);
    const { notGiven, hasOther, saysMore } = compareParties(fields, current?.values ?? {}, given);
    const hasNews = hasNewFile(material);
    // One file may tell of several clients, and so may the user. A save that gives nothing but names corrects them.
    const isAnother = hasOther && (hasNews || saysMore);
    if (notGiven.length > 0 && (hasNews || isAnother))
      return refuse('BAD_REQUEST', { message: askForParties(notGiven, hasNews) });
    const draft = isAnother ? null : current;
    const stored = draft?.values ?? {};
    const values = newValues(given, stored);
    const { invalidChoices } = evaluateElementCompletion(fields, values);
    if (invalidChoices.length > 0)
      return answer({
        status: 'invalid-choice',
        invalidChoices: invalidChoices.slice(0, MAX_INVALID_CHOICES),
        message: '存在不在模板允许选项内的选择值，请修正后再保存',
      });
    const merged = { ...stored, ...values };
    const sentConfirmed = Array.isArray(input.confirmed) ? input.confirmed : [];
    const confirmed = [...new Set([...(draft?.confirmed ?? []), ...sentConfirmed])].filter(
      (id) => typeof id === 'string' && Object.hasOwn(merged, id),
    );
    const { ready, missingCount, missingLabels } = evaluateElementCompletion(fields, merged);
    const isWritten = writeElementDraft({
      templateId,
      sessionId: askingSessionOf(sessionId),
      values: merged,
      repeatGroups: Array.isArray(input.repeatGroups) ? input.repeatGroups.map(withoutPlaceholders) : [],
      confirmed,
      ready,
      missingCount,
      updatedAt: new Date().toISOString(),
      material: savedMaterial(material, isAnother),
    });
    if (!isWritten) return refuse('UNAVAILABLE', { message: NO_DRAFTS });
    const filledCount = Object.keys(merged).length;
    const confirmedCount = confirmed.length;
    return answer({ status: 'saved', ready, missingCount, missingLabels, filledCount, confirmedCount });
  }

  async function render(call: MaterialCall, allGone: () => boolean): Promise<ToolEndpointOutcome> {
    const { sessionId, input } = call;
    const templateId = textOrEmpty(input.templateId);
    const place = placeOf(deps, sessionId);
    const draft = draftOf(sessionId, templateId);
    if (draft === null || isOfOtherFiles(materialOf(draft, sessionId)))
      return refuse('BAD_REQUEST', { message: '尚未保存要素草稿（请先执行 save）' });
    const request = {
      ...call,
      callId: '',
      arguments: { action: 'render' },
      capabilityVersion: 'morvelin-document-reading-tools/v1',
    };
    const card = { reason: '生成要素式文书（写入当前工作空间）', action: 'render' };
    const leave = await authorizeToolCall(deps, request, card);
    if (!leave.ok) return refuse(leave.refusal === 'denied' ? 'DENIED' : 'REJECTED');
    const refusalNow = () => refusalMeanwhile(deps, place, allGone);
    const refusal = refusalNow();
    if (refusal) return refusal;

    const { values, repeatGroups, ready, missingCount } = draft;
    const work = async (worker: DocumentWorkerCall) => {
      const filled = { template_id: templateId, values, repeat_groups: repeatGroups };
      const { artifact_b64, filename } = await worker('element_render', filled);
      const bytes = Buffer.from(textOrEmpty(artifact_b64), 'base64');
      if (bytes.length === 0) return refuse('WORKER_FAILED', { message: '渲染产物为空' });
      const refusal = refusalNow();
      if (refusal) return refusal;
      const name = withoutColons(textOrEmpty(filename) || DEFAULT_FILE_NAME);
      const saved = await keepPleading({ place, sessionId, name, bytes });
      return answer({
        status: 'rendered',
        ready,
        missingCount,
        fileName: saved?.fileName ?? name,
        ...(saved && { fileId: saved.fileId }),
        savedToLocalWorkspace: saved !== null,
      });
    };
    return withWorker(work, '法院模板渲染失败', 'WORKER_FAILED');
  }

  /** All of a form's documents have one name, so its numbers may run out. */
  async function keepPleading(pleading: DocumentToKeep) {
    try {
      return await keepDocument(deps, pleading);
    } catch (error) {
      if (!isStoreError(error, 'FILE_NAME_CONFLICT')) throw error;
      const { name, ext } = path.parse(pleading.name);
      return keepDocument(deps, { ...pleading, name: `${name}-${Date.now()}${ext}` });
    }
  }

  return {
    async handle(call: MaterialCall, allGone: () => boolean): Promise<ToolEndpointOutcome> {
      const action = textOrEmpty(call.input.action);
      if (action === 'query') return query(call);
      if (action === 'save') return save(call, allGone);
      if (action === 'render') return render(call, allGone);
      return refuse('BAD_REQUEST', { message: `未知动作：${action}` });
    },

    /** The form for the model, with what is filled in so far if any of these files has to do with it. */
    async templateView(
      sessionId: string,
      templateId: string,
      fileIds: readonly string[],
    ): Promise<string | ToolEndpointOutcome> {
      const loaded = await loadTemplate(templateId);
      if ('status' in loaded) return loaded;
      const draft = draftOf(sessionId, templateId);
      const isOfOthers = draft !== null && isOfOtherFiles(withReading(draft.material, fileIds));
      return formatElementTemplateView(loaded.template, isOfOthers ? null : draft);
    },

    /** So that the next save has to say whether the files are of the same case. Null when the call may go on. */
    noteReading(
      { toolId, sessionId, input }: MaterialCall,
      fileIds: readonly string[],
      allGone: () => boolean,
    ): ToolEndpointOutcome | null {
      const { promptId } = attachedToTurn(deps.contextStore, sessionId);
      const note = (material: DraftMaterial) => withReading(material, fileIds, promptId || undefined);
      const askingSession = askingSessionOf(sessionId);
      const isNoted = noteInDrafts(deps.draftFolder(), askingSession, note);
      if (toolId !== 'element_indictment') return null;
      // The conversation may have been deleted, and its drafts with it.
      if (allGone()) return refuse('CANCELLED');
      if (!isNoted) return refuse('UNAVAILABLE', { message: NO_DRAFTS });
      const templateId = textOrEmpty(input.templateId);
      if (draftOf(sessionId, templateId) === null)
        writeElementDraft({
          ...BLANK_DRAFT,
          templateId,
          sessionId: askingSession,
          material: note(NO_MATERIAL),
        });
      return null;
    },
  };
}

const BLANK_DRAFT = {
  values: {},
  repeatGroups: [],
  confirmed: [],
  ready: false,
  updatedAt: '',
} as const;

function askForParties(fields: readonly ElementFieldView[], hasNews: boolean): string {
  const names = fields.map(({ field_id: id, label }) => `${label}（${id}）`).join('、');
  const reason = hasNews ? '读取了新的材料' : '当事人与草稿不同';
  const correction = hasNews ? '' : '。如果只是更正名称，请先单独保存名称';
  return `${reason}，草稿可能属于另一案件，本次未保存。请在 values 中同时给出本案的这些内容：${names}；本案没有的写空文本${correction}`;
}

function answer(body: object): ToolEndpointOutcome {
  return { status: 200, body: JSON.stringify(body) };
}

/** Those that say something new. The model sees neither personal data of the material nor the whole of a long value. */
function newValues(given: Readonly<Record<string, unknown>>, stored: ElementValues): ElementValues {
  const values = Object.entries(given)
    .filter((entry): entry is [string, string] => isKnownValue(entry[1]))
    .map(([id, value]) => [id, value.trim()] as const)
    .filter(([id, value]) => {
      const known = Object.hasOwn(stored, id) ? stored[id]! : '';
      return shownValue(known) === known || value !== shownValue(known).trim();
    });
  return Object.fromEntries(values);
}

/** In repeated parts such a text becomes empty, however deep it stands. */
function withoutPlaceholders(value: unknown): unknown {
  if (typeof value === 'string') return holdsPlaceholder(value) ? '' : value;
  if (Array.isArray(value)) return value.map(withoutPlaceholders);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withoutPlaceholders(member)]));
}
