// Waits for the page's receipts. In a receipt, the page reports how a task ended.
import { isRecord, toText } from '#shared/text.ts';
import type { PageRequest } from '#shared/workspaceRequests.ts';
import type { Clock } from '../../common/clock.ts';

/** The page's report on how a task ended. Its fields haven't been checked. */
export type TaskExecuteReceipt = PageRequest<'reportTaskExecuteResult'>;

export function createTaskReceipts(clock: Clock) {
  const releaseByTaskId = new Map<string, (receipt: TaskExecuteReceipt | null) => void>();
  return {
    /** Resolves with the task's receipt, or with null after the timeout or a call of `releaseAll`. */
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

    /** Passes the receipt to the caller of `wait`. Returns false if nobody waits for this receipt. */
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
