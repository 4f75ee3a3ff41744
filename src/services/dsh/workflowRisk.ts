// How many files are saved without asking the user, and what the model is told if a task fails even after a retry.

/**
 * Once this many files of a turn have been saved, the user decides about the others. The limit doesn't apply to files
 * of cloud tasks.
 */
export const WORKFLOW_BATCH_FILE_THRESHOLD = 3;

export const WORKFLOW_RETRY_EXHAUSTED_GUIDANCE =
  '该任务失败后自动重试 1 次仍未成功，已停止自动重试。请向用户说明需要手动重新发起任务；在获得 Hollarvine 专业结果前，不要以通用回答替代。';

export function workflowRetryExhaustedNotices(outcome: {
  readonly terminalStatus: unknown;
  readonly retryExhausted: unknown;
}): string[] {
  const exhausted = outcome.terminalStatus === 'failed' && outcome.retryExhausted === true;
  return exhausted ? [WORKFLOW_RETRY_EXHAUSTED_GUIDANCE] : [];
}
