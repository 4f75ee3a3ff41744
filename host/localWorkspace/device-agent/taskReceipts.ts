// Waits for the page's receipts. In a receipt, the page reports how a task ended.
import { isRecord, toText } from '#shared/simpleValues.ts';
import type { PageRequest } from '#shared/workspaceRequests.ts';
import type { Clock } from '../../common/clock.ts';

/** The page's report on how a task ended. Its fields haven't been checked. */
export type TaskExecuteReceipt = PageRequest<'reportTaskExecuteResult'>;

export function createReceiptWaiter(clock: Clock) {
  const endWaitByTaskId = new Map<string, (receipt: TaskExecuteReceipt | null) => void>();
  return {
    /** Resolves with the task's receipt, or with null after the timeout or a call of `releaseAll`. */
    wait: (taskId: string, timeoutMs: number): Promise<TaskExecuteReceipt | null> =>
      new Promise((resolve) => {
        const endWait = (receipt: TaskExecuteReceipt | null) => {
          clock.clearTimeout(timer);
          if (endWaitByTaskId.get(taskId) === endWait) endWaitByTaskId.delete(taskId);
          resolve(receipt);
        };
        const timer = clock.setTimeout(() => endWait(null), timeoutMs);
        endWaitByTaskId.set(taskId, endWait);
      }),

    /** Passes the receipt to the caller of `wait`. Returns false if nobody waits for this receipt. */
    resolve(receipt: unknown): boolean {
      if (!isRecord(receipt)) return false;
      const endWait = endWaitByTaskId.get(toText(receipt.task_id).trim());
      endWait?.(receipt);
      return endWait !== undefined;
    },

    releaseAll(): void {
      for (const endWait of [...endWaitByTaskId.values()]) endWait(null);
    },
  };
}

export type ReceiptWaiter = ReturnType<typeof createReceiptWaiter>;
