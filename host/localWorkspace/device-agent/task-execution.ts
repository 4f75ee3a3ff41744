// Carries out one claimed task: the page runs it as a conversation with the local agent. Where it can't, the agent's own
// road is taken.
import { cutText, textForm } from '../../../src/services/dsh/text.ts';
import type { ClaimedTask, ReceiptFile } from '../../../src/services/dsh/workspaceCopies.ts';
import type { Unchecked } from '../../../src/services/dsh/workspaceRequests.ts';
import { errorText } from '../../common/errorText.ts';
import type { Errand } from './errand.ts';
import { type LegacyHooks, runLegacyChain } from './legacy-chain.ts';
import { copyServerFiles } from './server-files.ts';
import {
  type LocalWorkspaceTask,
  listOf,
  reportProgress,
  TaskFailure,
  type TaskSurroundings,
  taskPath,
  workspaceOf,
} from './task.ts';
import type { TaskExecuteReceipt, TaskReceipts } from './task-receipts.ts';
import type { TaskReports } from './task-reports.ts';

const MAX_ERROR_MESSAGE_LENGTH = 500;
/**
 * Used when `failureCode` rejects a code, and when the page finishes without an answer. It fits
 * `failureCode`'s own pattern, so it passes through unchanged.
 */
const UNNAMED_FAILURE = 'failed_local_execution';

/**
 * `receipts` has to be the same instance that the page's answers are passed to, because each
 * instance keeps its own map of waiting tasks.
 */
export interface TaskExecution extends TaskSurroundings {
  readonly reports: TaskReports;
  readonly receipts: TaskReceipts;
  /**
   * Covers the page's whole run, not just its acceptance of the task: the time starts just before
   * the hook is called.
   */
  readonly receiptTimeoutMs: number;
  /** After a failure the page looks once more at what is stored of the turn, and may correct itself. */
  readonly correctionWindowMs: number;
  readonly hooks: LegacyHooks & { readonly onTaskClaimedExecute?: (task: ClaimedTask) => unknown };
}

export async function executeTask(
  execution: TaskExecution,
  errand: Errand,
  claimed: LocalWorkspaceTask,
): Promise<void> {
  // When this one doesn't get through, the task is left as it is.
  await errand.post(taskPath(claimed, 'events'), {
    device_id: execution.deviceId(),
    claim_token: claimed.claimToken,
    status: 'running',
    message: '正在本机读取材料',
  });
  // From here on a `TaskFailure` becomes a failed event for the cloud, while any other error goes
  // to the caller without one.
  try {
    // Called for its check alone. A workspace that is gone or no longer shared ends the task
    // before any file is copied.
    workspaceOf(execution, errand, claimed);
    const requiredFileRefs = await copyServerFiles(execution, errand, claimed);
    const task = { ...claimed, requiredFileRefs };
    if (await executeLocally(execution, errand, task)) return;
    // Copying files or waiting for the page may have taken long, so this is asked again; if it
    // throws, the legacy chain doesn't start.
    errand.ensureCurrent();
    const { assistantMessage, assistantMessageId, artifacts } = await runLegacyChain(
      execution,
      execution.hooks,
      errand,
      task,
    );
    await submit(execution, errand, task, {
      assistant_message: assistantMessage,
      ...(assistantMessageId ? { assistant_message_id: assistantMessageId } : {}),
      result_artifacts: artifacts,
    });
  } catch (error) {
    if (!(error instanceof TaskFailure)) throw error;
    await sendFailure(execution, errand, claimed, error.errorCode, error.message);
  }
}

/** False when the page can't or doesn't run the task. */
async function executeLocally(
  execution: TaskExecution,
  errand: Errand,
  task: LocalWorkspaceTask,
): Promise<boolean> {
  const { receipts, receiptTimeoutMs, correctionWindowMs, hooks, log } = execution;
  const { taskId } = task;
  if (!hooks.onTaskClaimedExecute) return false;
  await reportProgress(execution, errand, task, '正在本机本地会话执行');
  // The wait is registered before the hook runs, because `resolve` drops a receipt for which
  // nobody waits, and the hook could answer at once.
  const answered = receipts.wait(taskId, receiptTimeoutMs);
  try {
    // A rejected promise is only logged. The wait goes on, since the page may still send its
    // receipt; otherwise the timeout leads to the fallback.
    Promise.resolve(hooks.onTaskClaimedExecute(claimedTaskPayload(task))).catch((error) =>
      log(`task claimed execute notify failed: ${errorText(error)}`),
    );
  } catch (error) {
    // Ends the wait just registered, which clears its timer and map entry. The receipt has no
    // status, and nothing reads it, as the method returns before `answered` is awaited.
    receipts.resolve({ task_id: taskId });
    log(`task claimed execute notify failed, fallback: ${errorText(error)}`);
    return false;
  }
  const receipt = await answered;
  errand.ensureCurrent();
  if (receipt === null) {
    log(`task local execution receipt timeout, fallback: ${taskId}`);
    return false;
  }
  if (isStatus(receipt, 'local-done')) {
    await reportDone(execution, errand, task, receipt);
    return true;
  }
  // A receipt with a missing or unknown status counts as not run, so the legacy chain gets the
  // task.
  if (!isStatus(receipt, 'local-failed')) return false;

  // The first receipt has ended its wait, so a second one needs a new entry under the same id. Any
  // receipt for this task ends the window early, whatever its status.
  const corrected = await receipts.wait(taskId, correctionWindowMs);
  errand.ensureCurrent();
  if (corrected && isStatus(corrected, 'local-done')) {
    log(`task local failure corrected by durable truth receipt: ${taskId}`);
    await reportDone(execution, errand, task, corrected);
  } else {
    // The later failure wins over the first. If the window passes in silence, or brings an unknown
    // status, the first receipt's code and message are sent.
    const { error_code, error_message } =
      corrected && isStatus(corrected, 'local-failed') ? corrected : receipt;
    await sendFailure(execution, errand, task, error_code, error_message);
  }
  // True after a failure too: the page has run the task and its end is reported, so the legacy
  // chain must not run it again.
  return true;
}

/**
 * Picks the fields one by one, so the claim token, the server file refs and the conversation
 * selection don't reach the page.
 */
function claimedTaskPayload(task: LocalWorkspaceTask): ClaimedTask {
  return {
    task_id: task.taskId,
    conversation_id: task.conversationId,
    conversation_workspace_id: task.conversationWorkspaceId,
    local_workspace_id: task.localWorkspaceId,
    instruction: task.instruction,
    required_file_refs: task.requiredFileRefs,
  };
}

function isStatus({ status }: TaskExecuteReceipt, expected: 'local-done' | 'local-failed'): boolean {
  return textForm(status).trim() === expected;
}

/** With a message's id the cloud links what has been mirrored already, and writes no second answer. */
async function reportDone(
  execution: TaskExecution,
  errand: Errand,
  task: LocalWorkspaceTask,
  receipt: TaskExecuteReceipt,
): Promise<void> {
  // Blanks count as nothing: a message of two spaces without an id is reported as a failure,
  // although the page said `local-done`.
  const answer = textForm(receipt.assistant_message).trim();
  const messageId = textForm(receipt.assistant_message_id).trim();
  if (answer === '' && messageId === '') {
    await sendFailure(execution, errand, task, UNNAMED_FAILURE, '本地会话执行完成但未产出回答');
    return;
  }
  // Both fields are needed: an artifact with the id `a1` and a blank name is left out, and the
  // others are still sent.
  const isNamed = ({ artifact_id, name }: Unchecked<ReceiptFile>) =>
    textForm(artifact_id).trim() !== '' && textForm(name).trim() !== '';
  await submit(execution, errand, task, {
    ...(messageId ? { assistant_message_id: messageId } : { assistant_message: answer }),
    result_artifacts: listOf(receipt.artifacts).filter(isNamed),
  });
}

/**
 * A `TaskFailure` from the check travels up to `executeTask`, which sends a failed event in place
 * of the answer. A send that fails doesn't throw here; the reports deal with it.
 */
async function submit(
  execution: TaskExecution,
  errand: Errand,
  task: LocalWorkspaceTask,
  result: object,
): Promise<void> {
  // The answer may hold what the files say.
  workspaceOf(execution, errand, task);
  await execution.reports.submit(errand, task, {
    device_id: execution.deviceId(),
    claim_token: task.claimToken,
    ...result,
    preview_refs: [],
  });
}

async function sendFailure(
  { deviceId }: TaskExecution,
  errand: Errand,
  task: LocalWorkspaceTask,
  code: unknown,
  message: unknown,
): Promise<void> {
  const failure = {
    device_id: deviceId(),
    claim_token: task.claimToken,
    status: 'failed',
    error_code: failureCode(code),
    error_message: cutText(textForm(message) || '本地会话执行失败', MAX_ERROR_MESSAGE_LENGTH),
  };
  // A failed post is swallowed, so it can't replace the outcome with a new error. Unlike a result,
  // it isn't queued in `reports`.
  await errand.post(taskPath(task, 'events'), failure).catch(() => {});
}

/**
 * Yields 4 to 64 characters that start with a letter. ` Tool-Timeout ` becomes `tool_timeout`;
 * `E42` becomes `e42`, which is too short, and `404_error` starts with a digit, so both give way
 * to the default.
 */
function failureCode(code: unknown): string {
  const plain = textForm(code)
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_]/g, '_');
  return /^[a-z][a-z0-9_]{3,63}$/.test(plain) ? plain : UNNAMED_FAILURE;
}
