// Saves a list of the tasks whose results haven't reached the user yet. He has paid for them, so the host follows the
// tasks again after a restart. The list contains no questions or results.
import { filledTextUpTo, hasShape, optional } from '#shared/recordShape.ts';
import { createListDocument } from '../../common/listDocument.ts';
import type { DocumentFiles } from '../../common/smallDocument.ts';

const MAX_TASKS = 512;
const isId = filledTextUpTo(512);

export interface OpenTask {
  readonly taskId: string;
  readonly capabilityId: string;
  /** The conversation in which the user has asked. */
  readonly sessionId: string;
  readonly user: string;
  /** Identifies the user's question, if it is known. */
  readonly choiceId?: string;
}

/**
 * True if the cloud hasn't confirmed that it has accepted the task. The task's id is then unknown, and the entry
 * contains the question's id in its place.
 */
export const isUnconfirmed = ({ taskId, choiceId }: OpenTask): boolean => taskId === choiceId;

const isOpenTask = (value: unknown): value is OpenTask =>
  hasShape(value, {
    taskId: isId,
    capabilityId: isId,
    sessionId: isId,
    user: isId,
    choiceId: optional(isId),
  });

export type OpenTasks = ReturnType<typeof createOpenTasks>;

interface RelayedTask {
  readonly sessionId: string;
  /** The session whose model received the result: `sessionId`, or one of its sub-agents. */
  readonly receiverSessionId: string;
  /** When the task was requested. This time shows to which turn the task belongs. */
  readonly askedAt: number;
}

type Change = (tasks: readonly OpenTask[]) => readonly OpenTask[];

export function createOpenTasks(files: DocumentFiles & { readonly filePath: string }) {
  const document = createListDocument({
    ...files,
    listKey: 'tasks',
    isItem: isOpenTask,
    maxItems: MAX_TASKS,
  });
  /** Changes that couldn't be saved yet, for example because the disk is full. In memory they already apply. */
  let unwrittenChanges: readonly Change[] = [];
  const applyUnwritten: Change = (tasks) => unwrittenChanges.reduce((before, next) => next(before), tasks);
  const list = () => applyUnwritten(document.list());
  /** Tasks whose results were given to the model in a running turn. The turn's answer should include them. */
  const relayedTasks = new Map<string, RelayedTask>();
  /** Tasks whose end was reported to the user, although their complete result may not have arrived yet. */
  const reportedTaskIds = new Set<string>();

  function change(next: Change): void {
    unwrittenChanges = [...unwrittenChanges, next];
    write();
  }

  function write(): void {
    if (unwrittenChanges.length > 0 && document.change(applyUnwritten)) unwrittenChanges = [];
  }

  function removeWhere(matches: (task: OpenTask) => boolean): void {
    if (list().some(matches)) change((tasks) => tasks.filter((task) => !matches(task)));
  }

  return {
    /** Also replaces the entry that was added before the cloud had confirmed the task. */
    add(task: OpenTask): void {
      const replacedIds = [task.taskId, task.choiceId];
      const isReplaced = ({ taskId, capabilityId }: OpenTask) =>
        replacedIds.includes(taskId) && capabilityId === task.capabilityId;
      change((tasks) => [...tasks.filter((other) => !isReplaced(other)), task]);
    },
    removeWhere,
    markReported: (taskId: string): void => void reportedTaskIds.add(taskId),
    wasReported: ({ taskId }: OpenTask): boolean => reportedTaskIds.has(taskId),
    markRelayed: (taskId: string, task: RelayedTask): void => void relayedTasks.set(taskId, task),
    forgetRelayedTo(sessionId: string): void {
      for (const [taskId, { receiverSessionId }] of relayedTasks)
        if (receiverSessionId === sessionId) relayedTasks.delete(taskId);
    },
    /**
     * Call this when a turn has ended. If the turn was completed, its answer included the results, so their tasks are
     * removed. Tasks requested after `endedAt` belong to the next turn.
     */
    endTurn(sessionId: string, endedAt: number, isCompleted: boolean): void {
      const taskIdsOfTurn = [...relayedTasks]
        .filter(([, task]) => task.sessionId === sessionId && task.askedAt <= endedAt)
        .map(([taskId]) => taskId);
      for (const taskId of taskIdsOfTurn) relayedTasks.delete(taskId);
      if (isCompleted && taskIdsOfTurn.length > 0)
        removeWhere(({ taskId }) => taskIdsOfTurn.includes(taskId));
      write();
    },
    /** The user's tasks, except those whose results will be in the answer of a running turn. */
    undeliveredTasksOf: (user: string): readonly OpenTask[] =>
      list().filter((task) => task.user === user && !relayedTasks.has(task.taskId)),
  };
}
