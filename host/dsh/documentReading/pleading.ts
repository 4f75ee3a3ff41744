// The tool with which the model fills in a court's form: it looks for the form, keeps the values, and has the document
// written. Reading the material, which comes in between, is the reading tools' work.
import path from 'node:path';
import { isRecord, ownValue, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { isStoreError } from '../../localWorkspace/store/errors.ts';
import { placeOf } from '../documentWorker/documentTool.ts';
import type { DocumentWorkerCall } from '../documentWorker/workerProcess.ts';
import { evaluateElementCompletion } from '../elementIndictment/completion.ts';
import { leavingParties, partiesIn } from '../elementIndictment/parties.ts';
import { holdsPlaceholder, redactSensitiveContent } from '../resourceContext/index.ts';
import { authorizeToolCall } from '../tools/authorizeToolCall.ts';
import { askingSessionOf, type ToolEndpointOutcome } from '../tools/toolServices.ts';
import type { ReadingMaterial } from './materialTexts.ts';
import {
  type DocumentToKeep,
  keepDocument,
  type MaterialToolDeps,
  refusalMeanwhile,
  withoutColons,
} from './materialTools.ts';
import { createElementDrafts, noteNewsForDrafts } from './pleadingDrafts.ts';
import { findDraft, findNamedDraft, titleOf } from './pleadingParties.ts';
import { formatElementTemplateView, readTemplate } from './pleadingTemplate.ts';
import { askForWhole, fieldsWithNumbers, newValues, REPEATED } from './pleadingValues.ts';
import { type MaterialCall, refuse } from './request.ts';

const MAX_INVALID_CHOICES = 10;
const DEFAULT_TITLE = '要素式文书';
const NO_DRAFTS = '草稿目录不可用';

export function createElementActions(deps: MaterialToolDeps) {
  const { readElementDrafts, writeElementDrafts } = createElementDrafts(deps.draftFolder);

  /** A sub-agent fills in the form of the conversation that it works for. */
  const draftsOf = (sessionId: string, templateId: string) =>
    readElementDrafts(askingSessionOf(sessionId), templateId);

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
      return refuse(reason, { message: manager.needsRestart() ?? message });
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
    const { values: sent = {} } = input;
    if (templateId === '' || !isRecord(sent)) return refuse('BAD_REQUEST');
    const ownerScope = deps.ownerScope();
    const loaded = await loadTemplate(templateId);
    if ('status' in loaded) return loaded;
    if (deps.ownerScope() !== ownerScope) return refuse('UNAVAILABLE');
    // The conversation may have been deleted, and its drafts with it.
    if (allGone()) return refuse('CANCELLED');
    const { fields } = loaded.template;

    const { draft: meant, ...given } = sent;
    const kept = draftsOf(sessionId, templateId);
    const owner = findDraft(fields, kept, given, meant);
    if ('question' in owner) return refuse('BAD_REQUEST', { message: owner.question });
    const { draft } = owner;
    const stored = draft?.values ?? {};
    const { values, unclear } = newValues(given, stored, kept.drafts);
    const { invalidChoices } = evaluateElementCompletion(fields, values);
    if (invalidChoices.length > 0)
      return answer({
        status: 'invalid-choice',
        invalidChoices: invalidChoices.slice(0, MAX_INVALID_CHOICES),
        message: '存在不在模板允许选项内的选择值，请修正后再保存',
      });
    const merged = { ...stored, ...values };
    for (const id of leavingParties(partiesIn(fields, stored), partiesIn(fields, given))) delete merged[id];
    const sentConfirmed = Array.isArray(input.confirmed) ? input.confirmed : [];
    const confirmed = [...new Set([...(draft?.confirmed ?? []), ...sentConfirmed])].filter(
      (id) => typeof id === 'string' && Object.hasOwn(merged, id),
    );
    const { ready, missingCount, missingLabels } = evaluateElementCompletion(fields, merged);
    // A save may only say whose it is, or what the user has confirmed. Any other gives the repeated parts anew.
    const isChanged = Object.entries(values).some(([id, text]) => text !== ownValue(stored, id));
    const known = isChanged ? [] : (draft?.repeatGroups ?? []);
    const repeatGroups = Array.isArray(input.repeatGroups) ? input.repeatGroups : known;
    const saved = {
      templateId,
      sessionId: askingSessionOf(sessionId),
      values: merged,
      repeatGroups: repeatGroups.map(withoutPlaceholders),
      confirmed,
      ready,
      missingCount,
      updatedAt: new Date().toISOString(),
    };
    const others = kept.drafts.filter((other) => other !== draft);
    if (!writeElementDrafts(saved, others)) return refuse('UNAVAILABLE', { message: NO_DRAFTS });
    // What was read may hold other numbers, which the model doesn't see.
    const unseen = kept.hasNews ? fieldsWithNumbers(merged).filter((id) => !Object.hasOwn(values, id)) : [];
    const masked = holdsPlaceholder(JSON.stringify(repeatGroups)) ? [REPEATED] : [];
    const unchanged = [...new Set([...unclear, ...unseen, ...masked])];
    return answer({
      status: 'saved',
      ready,
      missingCount,
      missingLabels,
      filledCount: Object.keys(merged).length,
      confirmedCount: confirmed.length,
      ...(unchanged.length > 0 && { message: askForWhole(fields, unchanged) }),
    });
  }

  async function render(call: MaterialCall, allGone: () => boolean): Promise<ToolEndpointOutcome> {
    const { sessionId, input } = call;
    const templateId = textOrEmpty(input.templateId);
    const place = placeOf(deps, sessionId);
    const { drafts, hasNews } = draftsOf(sessionId, templateId);
    const [draft] = drafts;
    if (!draft || hasNews) return refuse('BAD_REQUEST', { message: '尚未保存要素草稿（请先执行 save）' });
    const request = {
      ...call,
      callId: '',
      arguments: { action: 'render' },
      capabilityVersion: 'morvelin-document-reading-tools/v1',
    };
    const target = async () => {
      const loaded = await loadTemplate(templateId);
      if ('status' in loaded) return DEFAULT_TITLE;
      const { title, fields } = loaded.template;
      return `《${title || DEFAULT_TITLE}》（${titleOf(fields, draft.values)}）`;
    };
    const card = { reason: '生成要素式文书（写入当前工作空间）', action: 'render', target };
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
      const name = withoutColons(textOrEmpty(filename) || `${DEFAULT_TITLE}.docx`);
      const saved = await keepPleading({ place, sessionId, name, bytes });
      return answer({
        status: 'rendered',
        ready,
        missingCount,
        fileName: redactSensitiveContent(saved?.fileName ?? name).text,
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

    /** The form for the model, with what is filled in so far for the parties whom the material names. */
    async templateView(
      sessionId: string,
      templateId: string,
      materials: readonly ReadingMaterial[],
    ): Promise<string | ToolEndpointOutcome> {
      const loaded = await loadTemplate(templateId);
      if ('status' in loaded) return loaded;
      const { template } = loaded;
      const { drafts } = draftsOf(sessionId, templateId);
      return formatElementTemplateView(template, findNamedDraft(template.fields, drafts, materials));
    },

    /** So that the next save has to say whether it is about the same parties. Null when the call may go on. */
    noteReading({ toolId, sessionId }: MaterialCall): ToolEndpointOutcome | null {
      const isNoted = noteNewsForDrafts(deps.draftFolder(), askingSessionOf(sessionId));
      return isNoted || toolId !== 'element_indictment'
        ? null
        : refuse('UNAVAILABLE', { message: NO_DRAFTS });
    },
  };
}

function answer(body: object): ToolEndpointOutcome {
  return { status: 200, body: JSON.stringify(body) };
}

/** In repeated parts such a text becomes empty, however deep it stands. */
function withoutPlaceholders(value: unknown): unknown {
  if (typeof value === 'string') return holdsPlaceholder(value) ? '' : value;
  if (Array.isArray(value)) return value.map(withoutPlaceholders);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withoutPlaceholders(member)]));
}
