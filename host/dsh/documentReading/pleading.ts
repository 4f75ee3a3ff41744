// The tool with which the model fills in a court's form: it looks for the form, keeps the values, and has the document
// written. Reading the material, which comes in between, is the reading tools' work.
import path from 'node:path';
import { isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { errorText } from '../../common/errorText.ts';
import { placeOf } from '../documentWorker/documentTool.ts';
import type { DocumentWorkerCall } from '../documentWorker/workerProcess.ts';
import { type ElementValues, evaluateElementCompletion } from '../elementIndictment/completion.ts';
import { authorizeToolCall } from '../tools/authorizeToolCall.ts';
import { askingSessionOf, type ToolEndpointOutcome } from '../tools/toolServices.ts';
import { type DocumentToKeep, keepDocument, type MaterialToolDeps, withoutColons } from './materialTools.ts';
import { createElementDrafts, type ElementDraft, holdsPlaceholder, isKnownValue } from './pleadingDrafts.ts';
import { formatElementTemplateView, readTemplate, shownValue } from './pleadingTemplate.ts';
import { type MaterialCall, refuse } from './request.ts';

const MAX_INVALID_CHOICES = 10;
const DEFAULT_FILE_NAME = '要素式文书.docx';

export function createElementActions(deps: MaterialToolDeps) {
  const { readElementDraft, writeElementDraft } = createElementDrafts(deps.draftFolder);

  /** A sub-agent fills in the form of the conversation that it works for. */
  const draftOf = (sessionId: string, templateId: string): ElementDraft | null =>
    readElementDraft(askingSessionOf(sessionId), templateId);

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

    const draft = draftOf(sessionId, templateId);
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
    });
    if (!isWritten) return refuse('UNAVAILABLE', { message: '草稿目录不可用' });
    const filledCount = Object.keys(merged).length;
    const confirmedCount = confirmed.length;
    return answer({ status: 'saved', ready, missingCount, missingLabels, filledCount, confirmedCount });
  }

  async function render(call: MaterialCall): Promise<ToolEndpointOutcome> {
    const { sessionId, input } = call;
    const templateId = textOrEmpty(input.templateId);
    const place = placeOf(deps, sessionId);
    const draft = draftOf(sessionId, templateId);
    if (draft === null) return refuse('BAD_REQUEST', { message: '尚未保存要素草稿（请先执行 save）' });
    const request = {
      ...call,
      callId: '',
      arguments: { action: 'render' },
      capabilityVersion: 'morvelin-document-reading-tools/v1',
    };
    const card = { reason: '生成要素式文书（写入当前工作空间）', action: 'render' };
    const leave = await authorizeToolCall(deps, request, card);
    if (!leave.ok) return refuse(leave.refusal === 'denied' ? 'DENIED' : 'REJECTED');
    const isForeign = () => place !== null && deps.ownerScope() !== place.ownerScope;
    if (isForeign()) return refuse('UNAVAILABLE');

    const { values, repeatGroups, ready, missingCount } = draft;
    const work = async (worker: DocumentWorkerCall) => {
      const filled = { template_id: templateId, values, repeat_groups: repeatGroups };
      const { artifact_b64, filename } = await worker('element_render', filled);
      const bytes = Buffer.from(textOrEmpty(artifact_b64), 'base64');
      if (bytes.length === 0) return refuse('WORKER_FAILED', { message: '渲染产物为空' });
      if (isForeign()) return refuse('UNAVAILABLE');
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
      if (errorText(error) !== 'FILE_NAME_CONFLICT') throw error;
      const { name, ext } = path.parse(pleading.name);
      return keepDocument(deps, { ...pleading, name: `${name}-${Date.now()}${ext}` });
    }
  }

  return {
    async handle(call: MaterialCall, allGone: () => boolean): Promise<ToolEndpointOutcome> {
      const action = textOrEmpty(call.input.action);
      if (action === 'query') return query(call);
      if (action === 'save') return save(call, allGone);
      if (action === 'render') return render(call);
      return refuse('BAD_REQUEST', { message: `未知动作：${action}` });
    },

    /** The form with what is filled in so far, for the model. */
    async templateView(sessionId: string, templateId: string): Promise<string | ToolEndpointOutcome> {
      const loaded = await loadTemplate(templateId);
      if ('status' in loaded) return loaded;
      return formatElementTemplateView(loaded.template, draftOf(sessionId, templateId));
    },
  };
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
