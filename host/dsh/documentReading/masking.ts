// The tool that masks personal data in files. The document worker makes a masked copy of each file, which is saved in
// the workspace. The model gets a report on what was masked, but not the files' text.
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { createNamePattern, spellingsOf } from '#shared/nameSpellings.ts';
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { cutText, isFilled, isRecord, parseJson, textOrEmpty, toText } from '#shared/simpleValues.ts';
import { wordsOf } from '#shared/wordLists.ts';
import { WORKSPACE_EXTRACTABLE_BINARY_EXTENSIONS } from '#shared/workspaceResourceRef.ts';
import { cutBeforePath, errorText } from '../../common/errorText.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { type CallScope, callScopeOf } from '../documentWorker/documentTool.ts';
import {
  prepareForOthers,
  readWorkspaceFileBytes,
  registerWorkerFile,
  type SourceForOthers,
  setWorkerScope,
  type WorkerFile,
  workerFileOf,
} from '../documentWorker/workerFiles.ts';
import type { DocumentWorkerCall } from '../documentWorker/workerProcess.ts';
import { type DesensitizeTurnSettings, MAX_EXTRA_TERMS } from '../fileDesensitization/turnSettings.ts';
import { decodeText } from '../resourceContext/fileText/extractedText.ts';
import {
  createDefaultWorkspaceResourceStoreAdapter,
  formatFileNameForModel,
  getDocumentExtraction,
  redactSensitiveContent,
  type WorkspaceFileEntry,
} from '../resourceContext/index.ts';
import { targetOfFiles } from '../tools/fileTarget.ts';
import { authorizeFileCall } from '../tools/guardedFiles.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import { maskFileName, maskNote, maskText } from './hiddenWords.ts';
import { AV_EXTENSIONS } from './materials.ts';
import type { SkippedMaterial } from './materialTexts.ts';
import {
  type MaterialToolDeps,
  refusalAfterWait,
  replaceColons,
  resolveFileRef,
  saveAndReportDocument,
} from './materialTools.ts';
import { readingToolOf } from './readingTools.ts';
import { type MaterialCall, refuse } from './request.ts';

const EXTENSIONS: readonly string[] = 'docx txt md csv log html xlsx pdf'.split(' ');
const MAX_TERM_LENGTH = DSH_BRIDGE_LIMITS.maxDesensitizationExtraTermLength;
const MAX_NOTES = 20;
/** At most this many characters of a file's text are searched for the words to mask. */
const SEARCHED_LENGTH = 4 * 1024 * 1024;
const LOCAL_BEAUTIFY_LAYOUT_UNAVAILABLE_NOTE =
  '智能排版需要云端大模型重排，本地脱敏（零出网）未执行智能排版，已保留原文行结构与分段。';
const SPELLINGS_LEFT_OUT_NOTE =
  '要遮盖的词写法太多，没有逐一查找（如中间有空格的姓名、大小写不同的外文名），请核对副本';

/** How the files of one call are masked: the user's settings, combined with what the model asks for. */
interface MaskingOptions {
  readonly maskChar: string;
  readonly extraTerms: readonly string[];
  /** A note for the model if there are too many words to mask all of them. Otherwise empty. */
  readonly unmaskedNotes: readonly string[];
  readonly supplementary: string;
  readonly settings: DesensitizeTurnSettings | null;
}

interface MaskedCopy {
  readonly name: string;
  readonly bytes: Uint8Array;
  /** Lists for the model: notes on the copy, and how often each kind of data was masked. Empty lists are left out. */
  readonly report: object;
}

export function createDesensitizeAction(deps: MaterialToolDeps, logger: BoundedLogger) {
  return async (call: MaterialCall, isAbandonedByAll: () => boolean): Promise<ToolEndpointOutcome> => {
    const { sessionId, requestId } = call;
    const scope = callScopeOf(deps, sessionId);
    if (scope === null) return refuse('UNAVAILABLE');
    const refusalNow = () => refusalAfterWait(deps, scope, isAbandonedByAll);
    const options = combineOptions(call, settingsOf(sessionId));
    const found = await findFiles(call, scope);
    if ('status' in found) return found;
    const { files, skipped } = found;
    if (files.length === 0) {
      const reasons = skipped.map(({ name, reason }) => `${name}：${reason}`).join('；');
      return refuse('UNSUPPORTED', { message: `没有可脱敏的材料。${reasons}` });
    }
    const request = {
      ...call,
      callId: requestId,
      arguments: { resources: files.map(({ name }) => name) },
      capabilityVersion: 'morvelin-file-desensitization-tools/v1',
    };
    const fileIds = files.map(({ fileId }) => fileId);
    const card = { reason: readingToolOf(call.toolId).reason, target: targetOfFiles(files) };
    const authorization = await authorizeFileCall(deps, request, card, { fileIds, isForModel: false });
    if (!authorization.ok) return refuse(authorization.refusal === 'denied' ? 'DENIED' : 'REJECTED');
    let refusal = refusalNow();
    if (refusal) return refusal;

    const manager = deps.getWorker();
    const worker = await manager?.ensure().catch(() => null);
    if (!worker) return refuse('UNAVAILABLE', { message: manager?.needsRestart?.() });
    try {
      await setWorkerScope(worker, scope);
    } catch {
      return refuse('WORKER_FAILED');
    }
    const desensitized: object[] = [];
    for (const file of files) {
      try {
        const source = await prepareForOthers(file);
        const spellings = await spellingsFor(source.file, options.extraTerms);
        refusal = refusalNow();
        if (refusal) return refusal;
        const stem = files.length === 1 ? options.settings?.outputStem : null;
        const { name, bytes, report } = await maskFile(worker, source, options, { stem, spellings });
        refusal = refusalNow();
        if (refusal) return refusal;
        const saved = await saveAndReportDocument(deps, { scope, sessionId, name, bytes });
        if (saved) deps.onMaskedCopySaved?.(sessionId);
        const output = saved?.fileName ?? `${name}（未落盘：工作空间不可用）`;
        desensitized.push({
          file: formatFileNameForModel(file),
          output: redactSensitiveContent(output).text,
          ...report,
        });
      } catch (error) {
        const text = errorText(error);
        logger.warn(`desensitize material failed: ${file.fileId}: ${text.slice(0, 200)}`);
        const detail = cutText(maskText(cutBeforePath(text), options.extraTerms), 120);
        skipped.push({
          name: formatFileNameForModel(file),
          reason: `脱敏处理失败${detail && `（${detail}）`}`,
        });
      }
    }
    const counts = `files=${desensitized.length} skipped=${skipped.length}`;
    logger.info(`desensitize done: ${counts} via=${authorization.via}`);
    return { status: 200, body: JSON.stringify(answerOf(call, options, desensitized, skipped)) };
  };

  async function findFiles(
    { sessionId, input }: MaterialCall,
    scope: CallScope,
  ): Promise<{ readonly files: WorkerFile[]; readonly skipped: SkippedMaterial[] } | ToolEndpointOutcome> {
    const adapter = await createDefaultWorkspaceResourceStoreAdapter();
    if (adapter === null) return refuse('UNAVAILABLE');
    const files: WorkerFile[] = [];
    const skipped: SkippedMaterial[] = [];
    const resources = Array.isArray(input.resources) ? input.resources.filter(isFilled) : [];
    for (const resource of resources) {
      const skip = (reason: string, file?: WorkspaceFileEntry) =>
        skipped.push({ name: file ? formatFileNameForModel(file) : resource, reason });
      const ref = resolveFileRef(deps, sessionId, scope.workspaceId, resource);
      if (ref?.workspaceId !== scope.workspaceId) {
        skip('文件不可访问');
        continue;
      }
      const found = await adapter.lookupFile(ref);
      if (!found.ok) {
        skip('文件不存在');
        continue;
      }
      const { entry } = found;
      const extension = entry.extension.toLowerCase();
      if (AV_EXTENSIONS.includes(extension)) skip('音视频本地暂不支持脱敏', entry);
      else if (!EXTENSIONS.includes(extension)) skip('本地暂不支持该格式', entry);
      else {
        const read = await readWorkspaceFileBytes(entry, adapter);
        if (read.ok) files.push(workerFileOf(entry, read.bytes));
        else skip('读取失败', entry);
      }
    }
    return { files, skipped };
  }

  function settingsOf(sessionId: string): DesensitizeTurnSettings | null {
    try {
      return deps.settingsOf(sessionId);
    } catch {
      return null;
    }
  }
}

async function maskFile(
  worker: DocumentWorkerCall,
  { file, notes }: SourceForOthers,
  options: MaskingOptions,
  { stem, spellings }: { readonly stem: string | null | undefined; readonly spellings: readonly string[] },
): Promise<MaskedCopy> {
  await registerWorkerFile(worker, file);
  const result = await worker('desensitize', workerRequest(file, options, spellings));
  const bytes = Buffer.from(textOrEmpty(result.artifact_b64), 'base64');
  if (bytes.length === 0) throw new Error('没有产出文件');
  const suffix = textOrEmpty(result.output_suffix) || '.docx';
  const { extraTerms, settings } = options;
  const maskedNote = (note: string) => maskNote(note, extraTerms, settings);
  const lists = {
    notes: [...notes, ...desensitizeStringList(result.condition_notes, maskedNote)],
    unresolvedConditions: [
      ...options.unmaskedNotes,
      ...(spellings.length > MAX_EXTRA_TERMS ? [SPELLINGS_LEFT_OUT_NOTE] : []),
      ...desensitizeStringList(result.unresolved_conditions, maskedNote),
    ].slice(0, MAX_NOTES),
    maskedSummary: desensitizeMaskedSummary(result.masked_summary, (text) => maskText(text, extraTerms)),
  };
  return {
    name: replaceColons(`${stem || maskFileName(path.parse(file.name).name, extraTerms)}_脱敏${suffix}`),
    bytes,
    report: Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length > 0)),
  };
}

function combineOptions({ input }: MaterialCall, settings: DesensitizeTurnSettings | null): MaskingOptions {
  const terms = allTerms(settings?.extraTerms ?? [], input.extraTerms);
  const extraTerms = terms.slice(0, MAX_EXTRA_TERMS);
  const rest = terms.length - extraTerms.length;
  return {
    maskChar: settings?.maskChar || textOrEmpty(input.maskChar) || '*',
    extraTerms,
    unmaskedNotes: rest > 0 ? [`另有 ${rest} 个词没有遮盖：一次最多 ${MAX_EXTRA_TERMS} 个`] : [],
    supplementary: settings?.supplementary || textOrEmpty(input.focus).trim(),
    settings,
  };
}

export function mergeDesensitizeExtraTerms(panelTerms: readonly string[], modelTerms: unknown): string[] {
  return allTerms(panelTerms, modelTerms).slice(0, MAX_EXTRA_TERMS);
}

/** Lists the user's own words first, because the callers leave out the last words if there are too many. */
function allTerms(panelTerms: readonly string[], modelTerms: unknown): string[] {
  const terms = [...panelTerms, ...wordsOf(readWordsToMask(modelTerms))]
    .map((term) => term.trim())
    .filter((term) => term !== '' && term.length <= MAX_TERM_LENGTH);
  return [...new Set(terms)];
}

/**
 * Reads the model's list of words. Some models send a string (plain or JSON) or nested lists instead of a simple list.
 */
function readWordsToMask(terms: unknown): string | readonly string[] {
  const list = Array.isArray(terms) ? terms : parseJson(textOrEmpty(terms));
  return Array.isArray(list) ? list.flat().filter(isFilled) : textOrEmpty(terms);
}

/**
 * Returns the texts that the worker has to look for, the most important first: the words themselves, then their
 * spellings in the file, such as 李 建 国. Usual spellings follow if the file may contain text that isn't searched here,
 * such as scanned pages and headers of Word files.
 */
async function spellingsFor({ bytes, extension }: WorkerFile, words: readonly string[]): Promise<string[]> {
  if (words.length === 0) return [];
  const isDocument = WORKSPACE_EXTRACTABLE_BINARY_EXTENSIONS.has(extension.toLowerCase());
  const text = isDocument ? await documentText(bytes, extension) : decodeText(bytes);
  const searched = text.slice(0, SEARCHED_LENGTH);
  const spellings = new Set(words);
  for (const word of words) {
    // Lets the application do other things between two searches in a long text.
    await setImmediate();
    for (const spelling of searched.match(createNamePattern(word)) ?? []) {
      // Leaves out short words in small letters: for the name An, the worker would also mask "an" inside other words.
      if (!/^[a-z]{1,3}$/.test(spelling)) spellings.add(spelling);
    }
  }
  const isWhole = !isDocument && searched === text;
  if (!isWhole) for (const spelling of words.flatMap(spellingsOf)) spellings.add(spelling);
  return [...spellings];
}

/**
 * Returns the document's text, but not the text of scanned pages. Returns an empty string if the document can't be
 * read.
 */
async function documentText(bytes: Uint8Array, extension: string): Promise<string> {
  const limits = { byteBudget: SEARCHED_LENGTH, maxPages: Number.MAX_SAFE_INTEGER };
  const read = await getDocumentExtraction().extractDocumentText({ bytes, extension, ...limits });
  return read.ok ? read.text : '';
}

function workerRequest(
  { name, bytes }: WorkerFile,
  { maskChar, supplementary, settings }: MaskingOptions,
  spellings: readonly string[],
): object {
  return {
    filename: name,
    content_b64: Buffer.from(bytes).toString('base64'),
    mask_char: maskChar,
    ...(spellings.length > 0 && { extra_terms: spellings.slice(0, MAX_EXTRA_TERMS) }),
    ...(supplementary && { supplementary_conditions: supplementary }),
    ...(settings?.policyJson && { policy_json: settings.policyJson }),
    ...(settings?.outputFormat && { output_format: settings.outputFormat }),
  };
}

/**
 * Builds the answer for the model. It repeats the words and conditions that the model has sent, but not the user's own.
 */
function answerOf(
  { input }: MaterialCall,
  { maskChar, extraTerms, supplementary, settings }: MaskingOptions,
  desensitized: readonly object[],
  outOfScope: readonly SkippedMaterial[],
): object {
  return {
    status: 'ok',
    desensitized,
    outOfScope,
    maskChar,
    extraTerms: mergeDesensitizeExtraTerms([], input.extraTerms).filter((term) => extraTerms.includes(term)),
    focus: textOrEmpty(input.focus),
    ...(supplementary && !settings?.supplementary && { supplementary }),
    ...(settings?.outputFormat && { outputFormat: settings.outputFormat }),
    settingsApplied: settings !== null,
    ...(settings?.beautifyLayout && { notes: [LOCAL_BEAUTIFY_LAYOUT_UNAVAILABLE_NOTE] }),
  };
}

/**
 * Cleans up a list of notes from the document worker. Masks each text before shortening it: otherwise part of a phone
 * number could remain at the end.
 */
export function desensitizeStringList(value: unknown, mask = (text: string) => text): string[] {
  return (Array.isArray(value) ? value : [])
    .map((text) => textOrEmpty(text).trim())
    .filter(Boolean)
    .slice(0, MAX_NOTES)
    .map((text) => cutText(mask(text), 300));
}

/** Cleans up the worker's report on how often each kind of data was masked. */
export function desensitizeMaskedSummary(
  value: unknown,
  mask = (text: string) => text,
): { category: string; count: number }[] {
  return (Array.isArray(value) ? value : [])
    .filter(isRecord)
    .map(({ category, count }) => ({ category: toText(category).trim(), count: Number(count) }))
    .filter(({ category, count }) => category !== '' && count > 0 && Number.isFinite(count))
    .slice(0, MAX_NOTES)
    .map(({ category, count }) => ({ category: cutText(mask(category), 40), count: Math.floor(count) }));
}
