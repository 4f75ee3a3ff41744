// Explains to the user why a task has brought no result. The cloud's own explanation is used if it is in Chinese.
import type { CloudDelegateTerminalStatus } from '#shared/delegationQuality.ts';
import { toOneLine } from '#shared/simpleValues.ts';
import { CLOUD_AGENT_VERSION_CONFLICT_NOTICE, CloudAgentError } from './client.ts';
import { type TaskEnd, textOf } from './taskFollower.ts';

const REASON_BY_STATUS: Readonly<Record<CloudDelegateTerminalStatus, string>> = {
  completed: '云端没有给出内容',
  partial: '云端没有给出内容',
  unsupported: '云端暂不支持这项处理',
  needs_input: '还缺少必要的信息',
  failed: '云端处理时出错，请稍后重试',
  cancelled: '云端取消了这项处理',
};

/** Returns null if the task has a result, or may have one that the host hasn't received completely. */
export function noResultReasonOf(
  status: CloudDelegateTerminalStatus,
  end: TaskEnd,
  artifacts: readonly unknown[],
): string | null {
  const isDone = status === 'completed' || status === 'partial';
  if (isDone && (artifacts.length > 0 || end.knownFrom !== 'events')) return null;
  const isExplained = status === 'unsupported' || status === 'needs_input';
  const cloudReason = toOneLine((isExplained ? textOf(end) : end.errorMessage) ?? '');
  return /\p{Script=Han}/u.test(cloudReason) ? cloudReason : REASON_BY_STATUS[status];
}

export const reasonForNoEnd = (knownFrom: 'deadline' | 'not-found'): string =>
  knownFrom === 'deadline' ? '云端用时太久，已停止等待' : '云端已经没有这项处理的记录';

export const REASON_FOR_LOCAL_WORK = '材料已由本机工具处理，没有再交给云端';

export const REASON_FOR_UNCONFIRMED_WORK =
  '没有收到云端的确认。云端可能已经开始处理，再问一次可能会重复扣除积分';

export function reasonForFailedRequest(error: unknown): string {
  if (error instanceof CloudAgentError) {
    if (error.kind === 'version-conflict') return CLOUD_AGENT_VERSION_CONFLICT_NOTICE;
    if (error.mayBeDone) return REASON_FOR_UNCONFIRMED_WORK;
  }
  return '云端没有接受这项处理，请稍后重试';
}
