// The page runs a task as a conversation and answers with a receipt. Here the tasks wait for theirs.
import { isRecord, toText } from '../../../src/services/dsh/text.ts';
import type { PageRequest } from '../../../src/services/dsh/workspaceRequests.ts';
import type { Clock } from '../../common/clock.ts';

/** As it comes from the page, unchecked. */
export type TaskExecuteReceipt = PageRequest<'reportTaskExecuteResult'>;

export function createTaskReceipts(clock: Clock) {
  const releaseByTaskId = new Map<string, (receipt: TaskExecuteReceipt | null) => void>();
  return {
    /** Null when none comes in time, or nobody waits for it any more. */
    wait: (taskId: string, timeoutMs: number): Promise<TaskExecuteReceipt | null> =>
      new Promise((resolve) => {
        const release = (receipt: TaskExecuteReceipt | null) => {
          clock.clearTimeout(timer);
          if (releaseByTaskId.get(taskId) === release) releaseByTaskId.delete(taskId);
          resolve(receipt);
        };
        const timer = clock.setTimeout(() => release(null), timeoutMs);
        releaseByTaskId.set(taskId, release);
      }),

    /** Tells whether a task has waited for it. */
    resolve(receipt: unknown): boolean {
      if (!isRecord(receipt)) return false;
      const release = releaseByTaskId.get(toText(receipt.task_id).trim());
      release?.(receipt);
      return release !== undefined;
    },

    releaseAll(): void {
      for (const release of [...releaseByTaskId.values()]) release(null);
    },
  };
}

export type TaskReceipts = ReturnType<typeof createTaskReceipts>;
