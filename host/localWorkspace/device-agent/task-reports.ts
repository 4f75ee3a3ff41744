// How a task ended, on its way to the cloud. A report that doesn't get through is tried again with the next claims, and
// kept on disk meanwhile, for the user for whom the task was claimed.
import { errorText } from '../../common/errorText.ts';
import { DeviceRequestError, type Errand } from './errand.ts';
import { type LocalWorkspaceTask, taskPath } from './task.ts';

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

  async function send(errand: Errand, report: TaskCompleteReport): Promise<void> {
    const { taskId, ownerScope, body } = report;
    try {
      await errand.post(taskPath(report, 'complete'), body);
    } catch (error) {
      report.attempts += 1;
      const { attempts } = report;
      if (error instanceof DeviceRequestError && error.statusCode === 409) noteDelivered(report);
      else if (attempts >= MAX_ATTEMPTS) log(`task complete report budget exhausted: ${taskId}`);
      else {
        pending.push(report);
        notify('persist', () => hooks.onReportDeadLetter?.({ ownerScope, taskId, payload: body, attempts }));
      }
      log(`task complete report failed: ${errorText(error)}`);
      return;
    }
    noteDelivered(report);
  }

  /** Also when the cloud held a final state already. */
  function noteDelivered({ taskId, ownerScope }: TaskCompleteReport): void {
    notify('purge', () => hooks.onReportDelivered?.(taskId, ownerScope));
  }

  function notify(subject: 'persist' | 'purge', tell: () => unknown): void {
    const complain = (error: unknown) => log(`report dead letter ${subject} failed: ${errorText(error)}`);
    try {
      Promise.resolve(tell()).catch(complain);
    } catch (error) {
      complain(error);
    }
  }

  return {
    pendingCount: () => pending.length,

    /** Never fails. */
    submit: (errand: Errand, { taskId }: LocalWorkspaceTask, body: object): Promise<void> =>
      send(errand, { taskId, body, ownerScope: errand.ownerScope, attempts: 0 }),

    /** Another user's reports are left to his next sign-in; they are on disk. */
    async flush(errand: Errand): Promise<void> {
      const reports = pending;
      pending = [];
      for (const report of reports) if (report.ownerScope === errand.ownerScope) await send(errand, report);
    },
  };
}

export type TaskReports = ReturnType<typeof createTaskReports>;
