// Sends the results of tasks to the cloud. If that fails, the result is saved on disk, and sent again before the next
// tasks are fetched.
import { errorText } from '../../common/errorText.ts';
import { type CloudAccess, DeviceRequestError } from './cloudAccess.ts';
import { buildTaskPath, type LocalWorkspaceTask } from './task.ts';

const MAX_ATTEMPTS = 5;

export interface ReportHooks {
  readonly onReportDeadLetter?: (report: {
    readonly ownerScope: string;
    readonly taskId: string;
    readonly payload: object;
    /** How often sending this report has failed. */
    readonly attempts: number;
  }) => unknown;
  readonly onReportDelivered?: (taskId: string, ownerScope: string) => unknown;
}

interface TaskCompleteReport {
  readonly taskId: string;
  readonly body: object;
  readonly ownerScope: string;
  attempts: number;
}

export function createTaskReports(hooks: ReportHooks, log: (message: string) => void) {
  let pending: TaskCompleteReport[] = [];

  async function send(cloudAccess: CloudAccess, report: TaskCompleteReport): Promise<void> {
    const { taskId, ownerScope, body } = report;
    try {
      await cloudAccess.post(buildTaskPath(report, 'complete'), body);
    } catch (error) {
      report.attempts += 1;
      const { attempts } = report;
      if (error instanceof DeviceRequestError && error.statusCode === 409) notifyDelivered(report);
      else if (attempts >= MAX_ATTEMPTS) log(`task complete report budget exhausted: ${taskId}`);
      else {
        pending.push(report);
        callHook('persist', () =>
          hooks.onReportDeadLetter?.({ ownerScope, taskId, payload: body, attempts }),
        );
      }
      log(`task complete report failed: ${errorText(error)}`);
      return;
    }
    notifyDelivered(report);
  }

  /** Called when the cloud has the report, or when it no longer needs one because the task is closed (status 409). */
  function notifyDelivered({ taskId, ownerScope }: TaskCompleteReport): void {
    callHook('purge', () => hooks.onReportDelivered?.(taskId, ownerScope));
  }

  function callHook(action: 'persist' | 'purge', hook: () => unknown): void {
    const logFailure = (error: unknown) => log(`report dead letter ${action} failed: ${errorText(error)}`);
    try {
      Promise.resolve(hook()).catch(logFailure);
    } catch (error) {
      logFailure(error);
    }
  }

  return {
    pendingCount: () => pending.length,

    /** Sends the report. Doesn't throw if that fails. */
    submit: (cloudAccess: CloudAccess, { taskId }: LocalWorkspaceTask, body: object): Promise<void> =>
      send(cloudAccess, { taskId, body, ownerScope: cloudAccess.ownerScope, attempts: 0 }),

    /** Sends this user's failed reports again. Reports of other users are dropped here, but they are still on disk. */
    async flush(cloudAccess: CloudAccess): Promise<void> {
      const reports = pending;
      pending = [];
      for (const report of reports)
        if (report.ownerScope === cloudAccess.ownerScope) await send(cloudAccess, report);
    },
  };
}

export type TaskReports = ReturnType<typeof createTaskReports>;
