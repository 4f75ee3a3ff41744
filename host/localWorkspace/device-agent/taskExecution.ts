// Runs one task from the cloud. Usually, the page runs it as a conversation with the local agent. If the page can't,
// the host runs the task itself.
import { cutText, toText } from '#shared/simpleValues.ts';
import type { ClaimedTask, ReceiptFile } from '#shared/workspaceCopies.ts';
import type { Unchecked } from '#shared/workspaceRequests.ts';
import { errorText } from '../../common/errorText.ts';
import type { CloudAccess } from './cloudAccess.ts';
import { executeInHost, type HostRunHooks } from './executeInHost.ts';
import { copyServerFiles } from './serverFiles.ts';
import {
  buildTaskPath,
  type LocalWorkspaceTask,
  recordsIn,
  reportProgress,
  type TaskContext,
  TaskFailure,
  workspaceOf,
} from './task.ts';
import type { ReceiptWaiter, TaskExecuteReceipt } from './taskReceipts.ts';
import type { TaskReports } from './taskReports.ts';

/**
 * Applies to the text from the page as well as to that of a `TaskFailure`, as both go through
 * `sendFailure`.
 */
const MAX_ERROR_MESSAGE_LENGTH = 500;
/**
 * Must itself match the pattern in `toFailureCode`, because `reportDone` passes it through there
 * like any other code.
 */
const DEFAULT_FAILURE_CODE = 'failed_local_execution';

/**
 * The task runner only submits to `reports` and waits on `receipts`. Calling `flush` on the one
 * and `resolve` on the other for real receipts is up to the owner of these shared instances.
 */
export interface TaskExecutionContext extends TaskContext {
  readonly reports: TaskReports;
  readonly receipts: ReceiptWaiter;
  /**
   * When this time is over, the host runs the task itself, so it must be long enough for a
   * complete conversation in the page.
   */
  readonly receiptTimeoutMs: number;
  /** How long to wait after the page has reported a failure. The page may still report that the task succeeded. */
  readonly correctionWindowMs: number;
  /**
   * Optional: without `onTaskClaimedExecute`, tasks go straight to the host. Its return value
   * isn't used as a result; the outcome comes through `receipts`.
   */
  readonly hooks: HostRunHooks & { readonly onTaskClaimedExecute?: (task: ClaimedTask) => unknown };
}

/**
 * Resolves once the outcome has been handed over, which doesn't prove that the cloud has it: a
 * result may still be pending in `reports`, and a failed event may have been lost. It rejects if
 * the first request fails or on an error that isn't a `TaskFailure`.
 */
export async function executeTask(
  execution: TaskExecutionContext,
  cloudAccess: CloudAccess,
  claimedTask: LocalWorkspaceTask,
): Promise<void> {
  // If this request fails, the task isn't run.
  await cloudAccess.post(buildTaskPath(claimedTask, 'events'), {
    device_id: execution.deviceId(),
    claim_token: claimedTask.claimToken,
    status: 'running',
    message: '正在本机读取材料',
  });
  try {
    // The returned workspace isn't needed, only the exception. Inside the `try`, that exception is
    // turned into a failed event with the code `failed_workspace_unavailable`.
    workspaceOf(execution, cloudAccess, claimedTask);
    const requiredFileRefs = await copyServerFiles(execution, cloudAccess, claimedTask);
    // Page and host both get the file list that `copyServerFiles` returned instead of the claimed
    // one. The claimed task itself stays unchanged.
    const task = { ...claimedTask, requiredFileRefs };
    // True means that the page's outcome, good or bad, has been dealt with. Going on would run the
    // task a second time.
    if (await executeInPage(execution, cloudAccess, task)) return;
    cloudAccess.ensureCurrent();
    const { assistantMessage, assistantMessageId, artifacts } = await executeInHost(
      execution,
      execution.hooks,
      cloudAccess,
      task,
    );
    // Sends the text and, if there is one, the message id as well, whereas `reportDone` sends just
    // one of the two.
    await submitResult(execution, cloudAccess, task, {
      assistant_message: assistantMessage,
      ...(assistantMessageId ? { assistant_message_id: assistantMessageId } : {}),
      result_artifacts: artifacts,
    });
  } catch (error) {
    if (!(error instanceof TaskFailure)) throw error;
    await sendFailure(execution, cloudAccess, claimedTask, error.errorCode, error.message);
  }
}

/** Lets the page run the task. Returns false if the page can't, or if it doesn't report the end of the task in time. */
async function executeInPage(
  execution: TaskExecutionContext,
  cloudAccess: CloudAccess,
  task: LocalWorkspaceTask,
): Promise<boolean> {
  const { receipts, receiptTimeoutMs, correctionWindowMs, hooks, log } = execution;
  const { taskId } = task;
  if (!hooks.onTaskClaimedExecute) return false;
  // Comes before the wait, so if it throws because the workspace is no longer shared, no timer or
  // map entry is left behind.
  await reportProgress(execution, cloudAccess, task, '正在本机本地会话执行');
  // `wait` adds its entry synchronously. If it came after the hook, a receipt sent during the
  // hook's call would find no entry and be lost.
  const receiptPromise = receipts.wait(taskId, receiptTimeoutMs);
  try {
    Promise.resolve(hooks.onTaskClaimedExecute(toClaimedTask(task))).catch((error) =>
      log(`task claimed execute notify failed: ${errorText(error)}`),
    );
  } catch (error) {
    // A hook that throws at once won't lead to a receipt, so the wait is ended by hand. Otherwise
    // its timer would run for the full `receiptTimeoutMs`.
    receipts.resolve({ task_id: taskId });
    log(`task claimed execute notify failed, fallback: ${errorText(error)}`);
    return false;
  }
  const receipt = await receiptPromise;
  cloudAccess.ensureCurrent();
  // Null stands for the timeout, but also for `releaseAll`. `ensureCurrent` comes first, so that
  // its exception prevents the fallback in the host.
  if (receipt === null) {
    log(`task local execution receipt timeout, fallback: ${taskId}`);
    return false;
  }
  if (hasStatus(receipt, 'local-done')) {
    await reportDone(execution, cloudAccess, task, receipt);
    return true;
  }
  if (!hasStatus(receipt, 'local-failed')) return false;

  // Always waits after a reported failure, so the cloud hears of it only when a second receipt has
  // come or `correctionWindowMs` is over.
  const correctedReceipt = await receipts.wait(taskId, correctionWindowMs);
  cloudAccess.ensureCurrent();
  if (correctedReceipt && hasStatus(correctedReceipt, 'local-done')) {
    log(`task local failure corrected by durable truth receipt: ${taskId}`);
    await reportDone(execution, cloudAccess, task, correctedReceipt);
  } else {
    // Example: first `local-failed` with code `tool_error`, then `local-failed` with code
    // `disk_full` sends `disk_full`. With no second receipt, `tool_error` is sent.
    const { error_code, error_message } =
      correctedReceipt && hasStatus(correctedReceipt, 'local-failed') ? correctedReceipt : receipt;
    await sendFailure(execution, cloudAccess, task, error_code, error_message);
  }
  return true;
}

function toClaimedTask(task: LocalWorkspaceTask): ClaimedTask {
  return {
    task_id: task.taskId,
    conversation_id: task.conversationId,
    conversation_workspace_id: task.conversationWorkspaceId,
    local_workspace_id: task.localWorkspaceId,
    instruction: task.instruction,
    required_file_refs: task.requiredFileRefs,
  };
}

/**
 * The status comes unchecked from the page, so it is turned into text first. Spaces around it
 * don't matter, but upper and lower case do.
 */
function hasStatus({ status }: TaskExecuteReceipt, expected: 'local-done' | 'local-failed'): boolean {
  return toText(status).trim() === expected;
}

/** Reports the answer to the cloud. If the mirror has already copied the answer there, its message id is enough. */
async function reportDone(
  execution: TaskExecutionContext,
  cloudAccess: CloudAccess,
  task: LocalWorkspaceTask,
  receipt: TaskExecuteReceipt,
): Promise<void> {
  const answer = toText(receipt.assistant_message).trim();
  const messageId = toText(receipt.assistant_message_id).trim();
  // Either one is enough: a receipt with just a message id is a valid answer, because the id is
  // sent in place of the text.
  if (answer === '' && messageId === '') {
    await sendFailure(execution, cloudAccess, task, DEFAULT_FAILURE_CODE, '本地会话执行完成但未产出回答');
    return;
  }
  // `recordsIn` has already dropped items that aren't objects, and turns a missing list into an
  // empty one, so the filter can read both fields.
  const hasIdAndName = ({ artifact_id, name }: Unchecked<ReceiptFile>) =>
    toText(artifact_id).trim() !== '' && toText(name).trim() !== '';
  await submitResult(execution, cloudAccess, task, {
    ...(messageId ? { assistant_message_id: messageId } : { assistant_message: answer }),
    result_artifacts: recordsIn(receipt.artifacts).filter(hasIdAndName),
  });
}

async function submitResult(
  execution: TaskExecutionContext,
  cloudAccess: CloudAccess,
  task: LocalWorkspaceTask,
  result: object,
): Promise<void> {
  // The answer may quote files, so first check that the workspace is still shared.
  workspaceOf(execution, cloudAccess, task);
  // `result` is spread after the device id and the claim token, so it must not contain these keys,
  // or it would replace them. `preview_refs` comes last and is always empty.
  await execution.reports.submit(cloudAccess, task, {
    device_id: execution.deviceId(),
    claim_token: task.claimToken,
    ...result,
    preview_refs: [],
  });
}

/**
 * `deviceId` is taken out of the context and called on its own, so an implementation must not rely
 * on `this`.
 */
async function sendFailure(
  { deviceId }: TaskExecutionContext,
  cloudAccess: CloudAccess,
  task: LocalWorkspaceTask,
  code: unknown,
  message: unknown,
): Promise<void> {
  // An empty message is replaced by a general text, so the user gets some explanation. Code and
  // message may come unchecked from the page, hence `unknown`.
  const failure = {
    device_id: deviceId(),
    claim_token: task.claimToken,
    status: 'failed',
    error_code: toFailureCode(code),
    error_message: cutText(toText(message) || '本地会话执行失败', MAX_ERROR_MESSAGE_LENGTH),
  };
  await cloudAccess.post(buildTaskPath(task, 'events'), failure).catch(() => {});
}

/**
 * Every character outside a-z, 0-9 and the underscore becomes an underscore before the check:
 * `Disk full!` turns into `disk_full_` and is accepted, while `超时` turns into `__` and is replaced
 * by the default.
 */
function toFailureCode(code: unknown): string {
  const normalizedCode = toText(code)
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_]/g, '_');
  return /^[a-z][a-z0-9_]{3,63}$/.test(normalizedCode) ? normalizedCode : DEFAULT_FAILURE_CODE;
}
