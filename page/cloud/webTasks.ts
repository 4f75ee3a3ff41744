// Handles instructions that the user has written on the web for this computer. Each instruction becomes a question in a
// local conversation. The copy of this turn brings the answer back to the web.
import { effect } from '@preact/signals';
import { isBlank, textOrEmpty } from '#shared/simpleValues.ts';
import type { ClaimedTask, TaskReceipt, TurnDigest } from '#shared/workspaceCopies.ts';
import { provideModelAccess, user } from '../account/account.ts';
import { desk, openInBackground } from '../activeWorkspace.ts';
import { isWaitingForUser } from '../cards/openCards.ts';
import { notifyFailure } from '../common/notices.ts';
import { pause } from '../common/pause.ts';
import { pickStoredFields } from '../conversation/attaching.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { Conversations } from '../conversation/conversations.ts';
import { discardUnsentConversation } from '../conversation/draft.ts';
import { explainIncompleteAnswer } from '../conversation/ending.ts';
import { answerWithWarnings } from '../conversation/findings.ts';
import type { ShownTurn } from '../conversation/question.ts';
import { adoptCurrentVersion } from '../files/userVersions.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import type { EndedTurn } from '../pageEvents.ts';
import { enqueueTurn, readTurnCopies, turnNumberOf } from './copiedTurns.ts';
import { findSharedWorkspace } from './sharedWorkspaces.ts';
import { DELAY_MESSAGES, trackWebMessages } from './webMessages.ts';

const COPY_LIMIT_MS = 20_000;
const COPY_POLL_MS = 500;
/** After this time, the web is told that the answer takes longer. Soon after, the host would do the task itself. */
const DELAY_REPORT_MS = 285_000;

interface RunningTask {
  /** Calls `reportDelay` unless the task's result is reported first. */
  readonly timer: number;
  conversationId?: string;
}

/**
 * Tasks from the host, by id, for which the web hasn't been told yet that the answer takes longer. Finished tasks stay
 * in the map, too.
 */
const tasksWithoutDelayReport = new Map<string, RunningTask>();
/** Conversations that are being opened or created for a task, by their ids in the cloud. */
const startingConversations = new Map<string, Promise<Conversation>>();

// A task may arrive before the page has opened a workspace. `runTask` waits for that.
hollarvineDesktop.onTaskClaimedExecute((task) => void runTask(task).catch(notifyFailure));

async function runTask(task: ClaimedTask): Promise<void> {
  const { task_id } = task;
  tasksWithoutDelayReport.set(task_id, { timer: setTimeout(() => reportDelay(task_id), DELAY_REPORT_MS) });
  await waitForWorkspace();
  // If the question can't be asked here, tell the host. It then does the task itself.
  const isAsked = await askHere(task).catch(() => false);
  if (
    isAsked ||
    (await reportResult(task_id, { status: 'not-here' })) ||
    tasksWithoutDelayReport.has(task_id)
  )
    return;
  // The delay was already reported, so the web still expects an answer.
  await askWorkspace('mirrorOutboxEnqueue', {
    turnId: task_id,
    taskId: task_id,
    resultVersion: 1,
    statusKind: 'completed',
    localWorkspaceId: task.local_workspace_id,
    serverConversationId: task.conversation_id,
    question: textOrEmpty(task.instruction.text),
    answer: '电脑没能处理这条指令，请再发一次。',
  });
}

/** Tells the web that the answer takes longer. The answer itself follows later, as the copy of its turn. */
async function reportDelay(taskId: string): Promise<void> {
  const isWaiting = isWaitingForUser(tasksWithoutDelayReport.get(taskId)?.conversationId ?? '');
  const assistant_message = isWaiting ? DELAY_MESSAGES.waiting : DELAY_MESSAGES.working;
  if (await reportResult(taskId, { status: 'local-done', assistant_message }))
    tasksWithoutDelayReport.delete(taskId);
}

/** Asks the task's question here. Returns false if the task's workspace isn't open, or if a file is missing. */
async function askHere(task: ClaimedTask): Promise<boolean> {
  const { workspaces, files, conversations } = desk.value;
  const text = textOrEmpty(task.instruction.text);
  if (!files || workspaces.active?.id !== task.local_workspace_id || isBlank(text)) return false;
  await files.refresh();
  const taskFiles = task.required_file_refs.flatMap(({ local_file_id, file_name }) => {
    const file = files.listed.value.find(({ id }) => id === local_file_id);
    return file ? { ...pickStoredFields(file), isNumbered: file_name !== undefined } : [];
  });
  if (taskFiles.length < task.required_file_refs.length) return false;

  await provideModelAccess();
  // The user may have switched to another workspace while the engine was starting. Don't ask the question there.
  if (desk.value.conversations !== conversations) return false;
  const { conversation_id: cloudId } = task;
  const opening = startingConversations.get(cloudId) ?? findOrStartConversation(cloudId, conversations, text);
  startingConversations.set(cloudId, opening);
  const conversation = await opening.finally(() => startingConversations.delete(cloudId));
  const id = conversation.id!;
  const runningTask = tasksWithoutDelayReport.get(task.task_id);
  if (runningTask) runningTask.conversationId = id;
  await askWorkspace('mirrorOutboxWatchConversation', {
    dshcConversationId: id,
    serverConversationId: task.conversation_id,
    serverWorkspaceId: task.conversation_workspace_id,
    localWorkspaceId: task.local_workspace_id,
    taskId: task.task_id,
  });
  try {
    const files = await Promise.all(taskFiles.map(adoptCurrentVersion));
    await conversation.ask({ text, files, taskId: task.task_id });
  } catch (error) {
    // The host will do the task itself. If the conversation was created for this question, remove it from the list.
    if (conversation.turns.length === 0) await discardUnsentConversation(conversation);
    throw error;
  }
  return true;
}

/** Opens the conversation to which the instruction belongs, or creates one. */
async function findOrStartConversation(cloudId: string, conversations: Conversations, text: string) {
  const knownEntry = conversations.entries.value.find((entry) => entry.cloudId === cloudId);
  const conversation = await openInBackground(knownEntry?.id ?? null);
  const id = conversation.id!;
  // Save the cloud id before the question is asked. The answer may be finished before `ask` returns, and needs this id.
  await conversations.addOrMoveToTop(id, text);
  await conversations.changeEntry(id, { cloudId, isFromWeb: knownEntry?.isFromWeb ?? !knownEntry });
  await trackWebMessages(conversations, id);
  return conversation;
}

/** Reports how a task has ended. If the answer has a copy in the cloud, sends the copy's id instead of the text. */
export async function reportAnswer({ conversation, turn }: EndedTurn): Promise<void> {
  const { taskId, view } = turn;
  const { id, conversations } = conversation;
  if (!taskId || !view || !id) return;
  const isCopied = findSharedWorkspace(conversations.workspaceId) !== undefined;
  if (view.status !== 'completed') {
    const words = explainIncompleteAnswer(turn);
    const isReported = await reportResult(taskId, { status: 'local-failed', error_message: words });
    if (isReported || tasksWithoutDelayReport.has(taskId) || !isCopied) return;
    // The host no longer waits for this task, but the web does. So send the reason as if it were the answer.
    const failedTurn: ShownTurn = { ...turn, view: { ...view, status: 'completed', answerText: words } };
    await enqueueTurn(conversations, id, failedTurn, turnNumberOf(conversation, turn));
    return;
  }
  const copy = await waitForCopy({ conversation, turn }, isCopied ? COPY_LIMIT_MS : 0);
  const messageId = copy?.assistantMessageId;
  const artifacts = (turn.agentFiles ?? []).map(({ artifactId, displayName }) => ({
    artifact_id: artifactId,
    name: displayName,
  }));
  const answer = messageId
    ? { assistant_message_id: messageId }
    : { assistant_message: answerWithWarnings(turn) };
  const isAccepted = await reportResult(taskId, { status: 'local-done', ...answer, artifacts });
  // The host no longer waits for this answer, so copy the turn to the cloud after all. Its copying was cancelled, so it
  // needs a higher version.
  if (!isAccepted && !messageId && isCopied)
    await enqueueTurn(conversations, id, turn, turnNumberOf(conversation, turn), 2);
}

/** Waits until the turn has been copied. After the timeout, cancels the copy: the web must not get the answer twice. */
async function waitForCopy(news: EndedTurn, withinMs: number): Promise<TurnDigest | undefined> {
  const readCopy = async () =>
    (await readTurnCopies(news.conversation.id!)).find(({ turnId }) => turnId === news.turn.turnId);
  let copy: TurnDigest | undefined;
  for (let waited = 0; isPending(copy) && waited < withinMs; waited += COPY_POLL_MS) {
    await pause(COPY_POLL_MS);
    copy = await readCopy();
  }
  if (!isPending(copy)) return copy;
  await askWorkspace('mirrorOutboxCancelPending', { turnId: news.turn.turnId ?? '' });
  return readCopy();
}

const isPending = (copy: TurnDigest | undefined) => !copy || copy.sendStatus === 'pending';

/** In conversations with tasks from the web, copies turns that the host didn't get before the page was closed. */
export async function copyMissedTurns(): Promise<void> {
  const { conversations } = desk.value;
  const watched = await askWorkspace('mirrorOutboxListWatchedConversations');
  for (const { dshcConversationId: id } of watched.conversations) {
    const entry = conversations.find(id);
    if (!entry || !findSharedWorkspace(conversations.workspaceId)) continue;
    const turns = await conversations.readTurns(id);
    if (desk.value.conversations !== conversations) return;
    // If a turn was unfinished, follow the conversation. When the turn ends, it is copied as usual.
    if (turns.some(isUnfinished)) openInBackground(id).catch(notifyFailure);
    const copiedTurnIds = new Set((await readTurnCopies(id)).map(({ turnId }) => turnId));
    for (const [index, turn] of turns.entries())
      if (index >= (entry.keptTurns ?? 0) && !copiedTurnIds.has(turn.turnId ?? ''))
        await enqueueTurn(conversations, id, turn, index + 1);
  }
}

const isUnfinished = ({ view }: ShownTurn) => view === null || view.status === 'streaming';

/** Returns false if the host no longer waits for this result. */
async function reportResult(task_id: string, receipt: Omit<TaskReceipt, 'task_id'>): Promise<boolean> {
  clearTimeout(tasksWithoutDelayReport.get(task_id)?.timer);
  const response = hollarvineDesktop.reportTaskExecuteResult({ task_id, ...receipt });
  return response.then(
    ({ accepted }) => accepted,
    () => false,
  );
}

/** Resolves when the user's workspace is open: `user` isn't set before that. */
function waitForWorkspace(): Promise<void> {
  return new Promise((resolve) => {
    const stop = effect(() => {
      if (user.value) queueMicrotask(() => stop());
      if (user.value) resolve();
    });
  });
}
