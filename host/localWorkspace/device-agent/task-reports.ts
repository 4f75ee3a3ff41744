// How a task ended, on its way to the cloud. A report that doesn't get through is tried again with the next claims, and
// kept on disk meanwhile, for the user for whom the task was claimed.
import { errorText } from '../../common/errorText.ts';
import { type CloudAccess, DeviceRequestError } from './errand.ts';
import { buildTaskPath, type LocalWorkspaceTask } from './task.ts';

const MAX_ATTEMPTS = 5;

export interface ReportHooks {
  readonly onReportDeadLetter?: (report: {
    readonly ownerScope: string;
    readonly taskId: string;
    readonly payload: object;
    /** Failed sends so far. */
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

  /** Also when the cloud held a final state already. */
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

    /** Never fails. */
    submit: (cloudAccess: CloudAccess, { taskId }: LocalWorkspaceTask, body: object): Promise<void> =>
      send(cloudAccess, { taskId, body, ownerScope: cloudAccess.ownerScope, attempts: 0 }),

    /** Another user's reports are left to his next sign-in; they are on disk. */
    async flush(cloudAccess: CloudAccess): Promise<void> {
      const reports = pending;
      pending = [];
      for (const report of reports)
        if (report.ownerScope === cloudAccess.ownerScope) await send(cloudAccess, report);
    },
  };
}

export type TaskReports = ReturnType<typeof createTaskReports>;
