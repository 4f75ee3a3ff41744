// Turns tool calls and cloud tasks into rows that the user sees next to the answer. A row has a Chinese title, a
// status, and a short summary without paths, tokens and phone numbers.
import { DELEGATION_CAPABILITY_ID_PATTERN } from './protocol/bridgeTables.ts';
import { dshCapabilityNameOf, dshCapabilityRiskOf } from './routeDecision/capabilities.ts';
import { maskMobileNumbers, pathOrUriStart, TOKEN_LIKE_RUN } from './sensitiveShapes.ts';
import { cutCodePoints, isFilled, isRecord, ownValue, textOrEmpty, withoutTrailing } from './simpleValues.ts';

export const TRACE_SLOT_TOOL = 'tool';
export const TRACE_SLOT_CLOUD_PROGRESS = 'cloud.progress';

export const DSH_TRACE_MASKED = '〈已脱敏〉';
export const DSH_TRACE_DEFAULT_MAX_LEN = 80;
export const DSH_TRACE_ELLIPSIS = '…';

export const DSH_TOOL_FALLBACK_NAME = '系统操作';
export const DSH_CLOUD_TRACE_TITLE = '专业任务处理';
export const RETRIEVAL_SUMMARY_PREFIX = '检索：';

export const DSH_CLOUD_DELEGATE_TOOL_ID = 'cloud_delegate';
export const CLOUD_DELEGATE_CAPABILITY_ID_MAX_LEN = 64;
export const CLOUD_DELEGATE_CAPABILITY_ID_PATTERN = DELEGATION_CAPABILITY_ID_PATTERN;
export const CLOUD_DELEGATE_AGENT_SUBJECT_SUFFIX = '专家';

/** If a tool call fails with one of these codes, its row is removed. */
export const DSH_TRACE_SUPPRESSED_QUOTA_ERROR_CODES: readonly string[] = Object.freeze([
  'LEGAL_RETRIEVAL_TURN_LIMIT',
]);

/** The search tools. Their rows show what they search for. */
export const RETRIEVAL_TOOL_IDS: readonly string[] = Object.freeze([
  'legal_retrieval',
  'web_search',
  'kb_search',
  'workspace_search',
]);

export const DSH_TOOL_DISPLAY_NAMES = Object.freeze({
  workspace_list: '查看文件清单',
  workspace_search: '搜索工作空间文件',
  workspace_read: '读取工作空间文件',
  document_capability: '文档处理',
  legal_retrieval: '法条检索',
  web_search: '联网搜索',
  kb_search: '知识库检索',
  cloud_delegate: DSH_CLOUD_TRACE_TITLE,
  spawn_agent: '拆分子任务处理',
  document_reading: '文档阅读',
  document_writing: '文书代笔',
  contract_review: '合同审核',
  case_prediction: '案件预测',
  case_retrospective: '案件复盘',
  evidence_organization: '证据梳理',
  case_search: '案例检索',
  element_indictment: '要素式起诉状',
  file_desensitization: '文件脱敏',
  load_skill: '加载技能',
  present: '交付文件',
  ask_user_question: '向你确认',
  exit_plan_mode: '提交执行计划',
  todo_write: '更新任务清单',
  subagent: '委派子任务',
  subagent_fork: '分派关联子任务',
  workflow: '任务编排',
  bash: '受限系统操作',
  pwsh: '受限系统操作',
});

/** A tool with a Chinese name that the user can read. */
export type NamedTool = keyof typeof DSH_TOOL_DISPLAY_NAMES;

const COMPLETED = '已完成';
/** The row's status already says that the call failed. So this text doesn't replace the row's summary. */
export const GENERIC_FAILURE = '失败';
const NEEDS_PERMISSION = '需要你的允许才能执行';

export const DSH_TOOL_FAILURE_COPY: Readonly<Record<string, string>> = Object.freeze({
  LEGAL_RETRIEVAL_TURN_LIMIT: '本轮检索次数已达上限',
  DOCUMENT_TOOL_NOT_FOUND: '引用的素材不存在',
  WORKSPACE_LIST_DENIED: NEEDS_PERMISSION,
  WORKSPACE_SEARCH_DENIED: NEEDS_PERMISSION,
  WORKSPACE_READ_DENIED: NEEDS_PERMISSION,
  WORKSPACE_READ_REJECTED: NEEDS_PERMISSION,
  WORKSPACE_READ_FORBIDDEN: NEEDS_PERMISSION,
  DOCUMENT_TOOL_DENIED: NEEDS_PERMISSION,
  DOCUMENT_TOOL_REJECTED: NEEDS_PERMISSION,
  WEB_SEARCH_DENIED: NEEDS_PERMISSION,
  WEB_SEARCH_REJECTED: NEEDS_PERMISSION,
  KB_SEARCH_DENIED: NEEDS_PERMISSION,
  KB_SEARCH_REJECTED: NEEDS_PERMISSION,
  LEGAL_RETRIEVAL_DENIED: NEEDS_PERMISSION,
  LEGAL_RETRIEVAL_REJECTED: NEEDS_PERMISSION,
  SKILL_LOAD_DENIED: NEEDS_PERMISSION,
  SKILL_LOAD_REJECTED: NEEDS_PERMISSION,
});

export interface TraceEntry {
  readonly key: string;
  readonly kind: 'tool' | 'cloud';
  readonly title: string;
  readonly summary: string;
  readonly status: 'running' | 'done' | 'failed';
  readonly sourceEventType: 'tool.proposed' | 'tool.started' | 'tool.completed' | 'cloud.progress';
  /** Rows of cloud tasks have neither `callId` nor `toolId`. */
  readonly callId?: string;
  readonly toolId?: string;
}

export interface SanitizeTraceTextOptions {
  /** At most this many characters, 80 by default. If the number is 0, negative or infinite, the text isn't cut. */
  readonly maxLen?: number;
  /** Keeps fractions and dates such as "1/3" and "2024/05/01", which would otherwise lose their slashes. */
  readonly keepNumberSlashes?: boolean;
}

/** All ASCII control characters except tab, line feed and carriage return. */
const CONTROL_CHARACTERS = /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/g;
/**
 * Text without white space, quotation marks, brackets or Chinese punctuation. If a path or URI begins in such a text, it
 * continues to the end of the text.
 */
const RUN_WITHOUT_DELIMITERS = /[^\s"'“”‘’「」『』《》〈〉（）()[\]{}，。；：、！？]+/g;
/** A slash between digits. Masks (〈已脱敏〉) and "…" count as digits, so that a sanitized text isn't changed again. */
const NUMBER_SLASH = /(?<=[0-9〉])\/(?=[0-9〈…])/g;
const TRAILING_PUNCTUATION = '.,;:!?%)]}\'"”’»…，。；：！？）】》〉」』';

export function sanitizeTraceText(text: unknown, options?: SanitizeTraceTextOptions): string {
  if (typeof text !== 'string') return '';
  const printable = text.replace(CONTROL_CHARACTERS, '');
  const withoutTokens = maskPathsAndUris(printable, options?.keepNumberSlashes === true).replace(
    TOKEN_LIKE_RUN,
    DSH_TRACE_MASKED,
  );
  const masked = maskMobileNumbers(withoutTokens, () => DSH_TRACE_MASKED);
  const maxLen = options?.maxLen;
  return truncateTraceText(masked.trim(), typeof maxLen === 'number' ? maxLen : DSH_TRACE_DEFAULT_MAX_LEN);
}

function maskPathsAndUris(text: string, keepNumberSlashes: boolean): string {
  // Hides the slashes in numbers from the search for the start of a path. Inside a path, they still separate folders.
  const textToSearch = keepNumberSlashes ? text.replace(NUMBER_SLASH, '|') : text;
  return text.replace(RUN_WITHOUT_DELIMITERS, (run, offset: number) => {
    const start = pathOrUriStart(textToSearch.slice(offset, offset + run.length));
    return start === -1 ? run : run.slice(0, start) + basenameOrMask(run.slice(start));
  });
}

export function basenameOrMask(token: string): string {
  const path = withoutTrailing(token, TRAILING_PUNCTUATION);
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  return (name || DSH_TRACE_MASKED) + token.slice(path.length);
}

export function truncateTraceText(text: string, maxLen: number): string {
  if (!Number.isFinite(maxLen) || maxLen <= 0) return text;
  const truncated = cutCodePoints(text, maxLen);
  return truncated === text ? text : truncated + DSH_TRACE_ELLIPSIS;
}

/** True if the text looks like the raw arguments of a tool call, which the user shouldn't see. */
export function isRawJsonShape(text: string): boolean {
  return /^\s*[[{]/.test(text) || text.includes('"toolId"');
}

export function toolDisplayName(toolId: unknown): string {
  return ownValue(DSH_TOOL_DISPLAY_NAMES, toolId) ?? DSH_TOOL_FALLBACK_NAME;
}

/** Returns the trimmed capability id, or an empty string if the value isn't a valid id. */
export function readCapabilityId(value: unknown): string {
  const id = textOrEmpty(value).trim();
  const isId =
    id.length <= CLOUD_DELEGATE_CAPABILITY_ID_MAX_LEN && CLOUD_DELEGATE_CAPABILITY_ID_PATTERN.test(id);
  return isId ? id : '';
}

/** Returns a title for the delegated task, such as 合同审核专家, or null if the capability is unknown. */
export function deriveCloudDelegateSubjectTitle(capabilityId: unknown): string | null {
  const id = readCapabilityId(capabilityId);
  const name = dshCapabilityNameOf(id);
  if (name === '') return null;
  const suffix = dshCapabilityRiskOf(id) === 'high' ? CLOUD_DELEGATE_AGENT_SUBJECT_SUFFIX : '';
  return sanitizeTraceText(name + suffix) || null;
}

export function summarizeToolProposal(toolId: unknown, summary: unknown): string | null {
  const text = sanitizeTraceText(summary);
  if (text === '' || isRawJsonShape(text)) return null;
  return typeof toolId === 'string' && RETRIEVAL_TOOL_IDS.includes(toolId)
    ? RETRIEVAL_SUMMARY_PREFIX + text
    : text;
}

export function summarizeToolOutcome(isError: unknown, errorCode: unknown): string {
  if (isError !== true) return COMPLETED;
  return ownValue(DSH_TOOL_FAILURE_COPY, errorCode) ?? GENERIC_FAILURE;
}

export function isQuotaRejectedToolCompleted(event: unknown): boolean {
  return (
    isRecord(event) &&
    event.type === 'tool.completed' &&
    event.isError === true &&
    typeof event.errorCode === 'string' &&
    DSH_TRACE_SUPPRESSED_QUOTA_ERROR_CODES.includes(event.errorCode)
  );
}

export function buildTraceEntryKey(
  sessionId: string,
  turnId: string | undefined,
  callId: string | undefined,
  slot: string,
): string {
  return [sessionId, turnId || '-', callId || '-', slot].join(':');
}

export function projectTraceEvent(event: unknown, context: unknown): TraceEntry | null {
  const source = isRecord(event) ? event : {};
  const { sessionId, turnId } = isRecord(context) ? context : {};
  if (!isFilled(sessionId)) return null;
  switch (source.type) {
    case 'tool.proposed':
    case 'tool.started':
    case 'tool.completed':
      return buildToolTraceEntry(source, source.type, sessionId, isFilled(turnId) ? turnId : undefined);
    case 'cloud.progress':
      return cloudStageToTraceEntry({ ...source, sessionId });
    default:
      return null;
  }
}

function buildToolTraceEntry(
  event: Readonly<Record<string, unknown>>,
  type: 'tool.proposed' | 'tool.started' | 'tool.completed',
  sessionId: string,
  turnId: string | undefined,
): TraceEntry | null {
  const { callId, toolId, summary, isError, errorCode } = event;
  if (!isFilled(callId) || !isFilled(toolId)) return null;
  const isDelegation = toolId === DSH_CLOUD_DELEGATE_TOOL_ID;
  const proposal = type === 'tool.proposed' && !isDelegation ? summarizeToolProposal(toolId, summary) : null;
  const endStatus = isError === true ? 'failed' : 'done';
  return {
    key: buildTraceEntryKey(sessionId, turnId, callId, TRACE_SLOT_TOOL),
    kind: 'tool',
    // When a delegation is proposed, its summary is the capability's id.
    title: isDelegation ? cloudTaskTitle(summary) : toolDisplayName(toolId),
    summary: type === 'tool.completed' ? summarizeToolOutcome(isError, errorCode) : (proposal ?? ''),
    status: type === 'tool.completed' ? endStatus : 'running',
    sourceEventType: type,
    callId,
    toolId,
  };
}

/**
 * Returns the row for a stage of a cloud task, or null if the stage is incomplete. All stages of a task share a row,
 * even if they arrive in different turns.
 */
export function cloudStageToTraceEntry(stage: unknown): TraceEntry | null {
  const { sessionId, taskId, title, capabilityId } = isRecord(stage) ? stage : {};
  if (!isFilled(sessionId) || !isFilled(taskId)) return null;
  const summary = sanitizeTraceText(title, { keepNumberSlashes: true });
  return {
    key: buildTraceEntryKey(sessionId, undefined, taskId, TRACE_SLOT_CLOUD_PROGRESS),
    kind: 'cloud',
    title: cloudTaskTitle(capabilityId),
    summary: isRawJsonShape(summary) ? '' : summary,
    status: 'running',
    sourceEventType: 'cloud.progress',
  };
}

function cloudTaskTitle(capabilityId: unknown): string {
  return deriveCloudDelegateSubjectTitle(capabilityId) ?? DSH_CLOUD_TRACE_TITLE;
}
