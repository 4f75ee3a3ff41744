// The tool with which the model fills in a court's form: it looks for the form, keeps the values, and has the document
// written. Reading the material, which comes in between, is the reading tools' work.
import { isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { type MaterialToolDeps, placeOf } from '../documentReading/materialTools.ts';
import { type MaterialCall, refuse } from '../documentReading/request.ts';
import { saveDocument } from '../documentWorker/saveDocument.ts';
import type { DocumentWorkerCall } from '../documentWorker/workerProcess.ts';
import { DSH_REDACTION_PLACEHOLDERS } from '../resourceContext/index.ts';
import { authorizeToolCall } from '../tools/authorizeToolCall.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import { type ElementValues, evaluateElementCompletion, hasValue } from './completion.ts';
import { createElementDrafts } from './drafts.ts';
import { formatElementTemplateView, readTemplate, SHOWN_VALUE_CHARS } from './template.ts';

const MAX_INVALID_CHOICES = 10;
const DEFAULT_FILE_NAME = '要素式文书.docx';

export function createElementActions(deps: MaterialToolDeps, logger: BoundedLogger) {
  const { readElementDraft, writeElementDraft } = createElementDrafts(deps.draftFolder);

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

  async function save({ sessionId, input }: MaterialCall): Promise<ToolEndpointOutcome> {
    const templateId = textOrEmpty(input.templateId);
    const { values: given = {} } = input;
    if (templateId === '' || !isRecord(given)) return refuse('BAD_REQUEST');
    const loaded = await loadTemplate(templateId);
    if ('status' in loaded) return loaded;
    const { fields } = loaded.template;

    const draft = readElementDraft(sessionId, templateId);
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
      sessionId,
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
    const draft = readElementDraft(sessionId, templateId);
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
    if (place && deps.ownerScope() !== place.ownerScope) return refuse('UNAVAILABLE');

    const { values, repeatGroups = [], ready, missingCount } = draft;
    const work = async (worker: DocumentWorkerCall) => {
      const filled = { template_id: templateId, values, repeat_groups: repeatGroups };
      const { artifact_b64, filename } = await worker('element_render', filled);
      const bytes = Buffer.from(textOrEmpty(artifact_b64), 'base64');
      if (bytes.length === 0) return refuse('WORKER_FAILED', { message: '渲染产物为空' });
      const name = (textOrEmpty(filename) || DEFAULT_FILE_NAME).replaceAll(':', ' ');
      const saved = place && (await saveDocument({ ...place, name, bytes }));
      if (saved) tellWritten({ ...saved, sessionId, workspaceId: place.workspaceId, size: bytes.length });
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

  function tellWritten(written: Parameters<MaterialToolDeps['onFileWritten']>[0]): void {
    const { sessionId, workspaceId, fileId, fileName, size } = written;
    try {
      deps.onFileWritten({ sessionId, workspaceId, fileId, fileName, size });
    } catch (error) {
      logger.warn(`pleading written, notice failed: ${String(error).slice(0, 120)}`);
    }
  }

  return {
    async handle(call: MaterialCall): Promise<ToolEndpointOutcome> {
      const action = textOrEmpty(call.input.action);
      if (action === 'query') return query(call);
      if (action === 'save') return save(call);
      if (action === 'render') return render(call);
      return refuse('BAD_REQUEST', { message: `未知动作：${action}` });
    },

    /** The form with what is filled in so far, for the model. */
    async templateView(sessionId: string, templateId: string): Promise<string | ToolEndpointOutcome> {
      const loaded = await loadTemplate(templateId);
      if ('status' in loaded) return loaded;
      return formatElementTemplateView(loaded.template, readElementDraft(sessionId, templateId));
    },
  };
}

function answer(body: object): ToolEndpointOutcome {
  return { status: 200, body: JSON.stringify(body) };
}

/** Those that say something new. The model sees neither personal data of the material nor the whole of a long value. */
function newValues(given: Readonly<Record<string, unknown>>, stored: ElementValues): ElementValues {
  const values = Object.entries(given)
    .filter((entry): entry is [string, string] => hasValue(entry[1]) && !holdsPlaceholder(entry[1]))
    .map(([id, value]) => [id, value.trim()] as const)
    .filter(([id, value]) => {
      const known = Object.hasOwn(stored, id) ? stored[id]! : '';
      return known.length <= SHOWN_VALUE_CHARS || value !== known.slice(0, SHOWN_VALUE_CHARS).trim();
    });
  return Object.fromEntries(values);
}

function holdsPlaceholder(text: string): boolean {
  return Object.values(DSH_REDACTION_PLACEHOLDERS).some((placeholder) => text.includes(placeholder));
}

/** In repeated parts such a text becomes empty, however deep it stands. */
function withoutPlaceholders(value: unknown): unknown {
  if (typeof value === 'string') return holdsPlaceholder(value) ? '' : value;
  if (Array.isArray(value)) return value.map(withoutPlaceholders);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withoutPlaceholders(member)]));
}
