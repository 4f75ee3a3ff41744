// Turns errors of the host into texts for the user. If the host's message is in Chinese, the user usually sees this
// message. For error codes, the texts are here or in `DSH_RUNTIME_FAILURE_COPY`.
import type { DshTurnView } from '#shared/messageProjection.ts';
import type { ArtifactDecisionOutcome } from '#shared/protocol/agentRequests.ts';
import {
  type DshBridgeError,
  type DshBridgeErrorCode,
  EXPORT_FAILURE_MESSAGES,
} from '#shared/protocol/bridgeTables.ts';
import {
  classifyDshRuntimeGate,
  DSH_RUNTIME_FAILURE_COPY,
  dshRuntimeFailureCopy,
} from '#shared/runtimeFailureCopy.ts';
import { ownValue } from '#shared/simpleValues.ts';
import { WORKSPACE_NOT_UTF8_NOTICE, WORKSPACE_UNAVAILABLE_NOTICE } from '#shared/workspaceResourceRef.ts';
import type { UserErrorCode } from '../../host/localWorkspace/store/errors.ts';

const NO_FOLDER_TEXT = '找不到工作空间的文件夹，改了名或移走的请用左上角的＋选它';

const WORKSPACE_FAILURES = {
  FILE_EXISTS: '已有同名文件',
  FILE_TOO_LARGE: '文件太大（文本最多 5 MB，其他最多 100 MB）',
  FORMAT_UNSUPPORTED: '不支持这种格式的文件',
  FILE_NOT_FOUND: '文件已不在原处',
  FILE_NAME_INVALID: '名称里不能有斜杠等特殊符号，也不能太长',
  SYMLINK_BLOCKED: '不能使用指向别处的链接',
  VERSION_CONFLICT: '文件已在别处改动，请先看看现在的内容',
  BACKUP_FAILED: '旧版本没能留存，所以没有改动文件：磁盘可能已满，或者文件超过 100 MB',
  BACKUP_NOT_FOUND: '这个版本已不在了',
  BACKUP_CORRUPT: '这个版本已损坏，无法恢复',
  WORKSPACE_UNAVAILABLE: NO_FOLDER_TEXT,
  WORKSPACE_NOT_ACTIVE_CANDIDATE: NO_FOLDER_TEXT,
  CONVERSATION_CACHE_TOO_LARGE: '对话太长，关闭后只能看到助手留存的部分',
  SYSTEM_OPEN_FAILED: '系统没能打开这份文件',
} satisfies Record<UserErrorCode, string>;

/** Texts for error codes of the operating system. */
const DISK_FAILURES = {
  ENOSPC: '磁盘已满，请先腾出空间',
  EROFS: '这个磁盘只能读取，不能写入',
  EACCES: '没有权限，或者文件正被其他程序使用',
  EPERM: '没有权限，或者文件正被其他程序使用',
  EBUSY: '没有权限，或者文件正被其他程序使用',
};

/**
 * Codes without a text in `AGENT_FAILURES`. Usually, the user sees the host's message or a text of
 * `DSH_RUNTIME_FAILURE_COPY`.
 */
type OtherAgentFailure =
  | 'not-implemented'
  | 'runtime-unavailable'
  | 'origin-rejected'
  | 'channel-rejected'
  | 'invalid-request'
  | 'field-limit-exceeded'
  | 'internal-error'
  | 'gateway-unreachable'
  | 'auth-required'
  | 'resource-not-found'
  | 'resource-forbidden'
  | 'resource-unsupported'
  | 'resource-too-large'
  | 'resource-version-mismatch';

const AGENT_FAILURES = {
  // `DSH_RUNTIME_FAILURE_COPY` also has a text for this code, but it is about an interrupted answer.
  'sidecar-rpc-failed': '助手没有回应，请再试一次',
  'payload-too-large': '内容太长，一次处理不了，请分成几次',
  'approval-settled': '这项请求不用再答复了',
  'approval-not-found': '这项请求已经失效',
  'question-settled': '这个问题不用再答复了',
  'question-not-found': '这个问题已经失效',
  [EXPORT_FAILURE_MESSAGES.workerUnavailable]: '文档组件还没有就绪，请稍后再试',
  [EXPORT_FAILURE_MESSAGES.exportFailed]: '没能生成文件，请稍后再试',
} satisfies Record<
  | Exclude<DshBridgeErrorCode, OtherAgentFailure>
  | (typeof EXPORT_FAILURE_MESSAGES)[keyof typeof EXPORT_FAILURE_MESSAGES],
  string
>;

/** Explains why a file that the agent has made wasn't saved, by the outcome of the request. */
const UNSAVED_FILE_TEXTS = {
  busy: '正在保存这份文件',
  'not-found': '这份文件已经处理过了。工作空间里没有的话，可以请助手再交付一次',
  expired: '这份文件放得太久，或者助手重新启动过，已经不能保存了。可以请助手再交付一次',
  'validation-failed': '这份文件有问题，没有保存',
  'turn-limit-exceeded': '这次回答的文件太多太大，没有保存',
  'workspace-unavailable': NO_FOLDER_TEXT,
  'version-mismatch': '原文件刚有改动，没有替换',
} satisfies Partial<Record<ArtifactDecisionOutcome['outcome'], string>>;

type UnsavedFileOutcome = keyof typeof UNSAVED_FILE_TEXTS;

/** Texts for reasons about which the user can do something. They replace the text in `UNSAVED_FILE_TEXTS`. */
const UNSAVED_REASONS = {
  CONTENT_MUTATED: '助手后来又改过这份文件，请让它重新给出',
  UNKNOWN:
    '没能写进工作空间的文件夹。原文件可能正在其他程序中打开，请先关闭它；也请看看磁盘是否已满，再试一次',
};

export const wordsForUnsavedFile = (outcome: UnsavedFileOutcome, reason = ''): string =>
  ownValue(UNSAVED_REASONS, reason) ?? UNSAVED_FILE_TEXTS[outcome];

/** The host can save texts only as UTF-8, so the user has to convert the file in another program. */
export const UTF8_ADVICE = '请在记事本里另存为 UTF-8 编码';

/** Returns the host's message about a file that wasn't sent. Replaces two of these messages with more helpful texts. */
export const wordsForUnsentFile = (message: string): string =>
  message
    .replace(WORKSPACE_NOT_UTF8_NOTICE, `不是 UTF-8 编码，${UTF8_ADVICE}，再附上来`)
    .replace(
      WORKSPACE_UNAVAILABLE_NOTICE,
      '附上的文件读不了：文件夹可能已改名、移走或断开，或者文件正被其他程序使用',
    );

export function wordsForAgentFailure({ code, message }: DshBridgeError, status: string): string {
  if (isForUser(message)) return wordsForUnsentFile(message);
  const words = ownValue(AGENT_FAILURES, code) ?? ownValue(AGENT_FAILURES, message);
  if (words) return words;
  if (code !== 'runtime-unavailable') {
    const row = Object.values(DSH_RUNTIME_FAILURE_COPY).find(({ bridgeCode }) => bridgeCode === code);
    return (row ?? DSH_RUNTIME_FAILURE_COPY.unknown).userCopy;
  }
  const gate = { managerStatus: status, gatewayStatus: null, canStartNewTurn: false, gatewayDetail: null };
  return dshRuntimeFailureCopy(classifyDshRuntimeGate(gate)).userCopy;
}

/** Texts for codes that can be in the turn's `failureCode` or `failureMessage`. */
const TURN_FAILURES = {
  POINT_BALANCE_INSUFFICIENT: '积分余额不足，请补充积分后重试',
  'needs-authorization': '助手不能自己读取文件，回答里缺少它要读的正文。勾选“可读文件”就允许它读取',
};

/** Explains why an answer has failed. Shows `failureMessage` only if it is in Chinese and contains no JSON. */
export function wordsForTurnFailure({
  failureCode,
  failureMessage,
}: Pick<DshTurnView, 'failureCode' | 'failureMessage'>): string {
  const failureText = `${failureCode} ${failureMessage}`;
  const known = Object.entries(TURN_FAILURES).find(([code]) => failureText.includes(code));
  if (known) return known[1];
  const isProse = failureMessage && isForUser(failureMessage) && !failureMessage.includes('{"');
  return isProse ? failureMessage : DSH_RUNTIME_FAILURE_COPY.unknown.userCopy;
}

/** True if the message contains Chinese characters. Messages without them are written for developers. */
export function isForUser(message: string): boolean {
  return /\p{Script=Han}/u.test(message);
}

/** Finds the store's error code at the end of the message. Electron adds its own text before the code. */
function findStoreErrorCode(error: unknown): UserErrorCode | undefined {
  const code = /[A-Z_]+$/.exec(String(error))?.[0];
  return (Object.keys(WORKSPACE_FAILURES) as UserErrorCode[]).find((known) => known === code);
}

/** True if the host refused to save a text because it is too long. Then it is useless to try again. */
export const isTooLongToSaveError = ({ cause }: Error): boolean =>
  findStoreErrorCode(cause) === 'CONVERSATION_CACHE_TOO_LARGE';

export function wordsForWorkspaceFailure(error: unknown): string {
  const code = findStoreErrorCode(error);
  if (code) return WORKSPACE_FAILURES[code];
  const [, diskCode, path] = /\b(E[A-Z]+): [^']*(?:'(.+)')?/s.exec(String(error)) ?? [];
  // For example, the user wants to restore a deleted file, but its folder is missing.
  if (diskCode === 'ENOENT' && path) return `找不到 ${path}，它可能已改名或移走`;
  // If the disk is full, the host's databases report this message instead of a system code.
  const isFull = String(error).endsWith('database or disk is full');
  return ownValue(DISK_FAILURES, isFull ? 'ENOSPC' : diskCode) ?? '没有完成，请稍后再试';
}

export const isCausedBy = (error: unknown, code: UserErrorCode): boolean =>
  error instanceof Error && String(error.cause).endsWith(code);
