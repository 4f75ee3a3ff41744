// Tasks that the cloud has accepted and whose results have not reached the user yet. Each has cost him points, so the
// notes outlast the host: with them a task is followed again. They hold none of its text.
import { filledTextUpTo, hasShape, optional } from '../../../src/services/dsh/recordShape.ts';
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
  /** Names the question. Older notes have it only for work that the user has chosen and the model has not passed on. */
  readonly choiceId?: string;
}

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
  /** The session itself, or its sub-agent's. */
  readonly receiverSessionId: string;
  /** When it was asked for, which tells the turn: its result may come just before the news of that turn's end. */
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
  /** What a full disk didn't take holds here all the same, and is written later. */
  let unwritten: readonly Change[] = [];
  const applyUnwritten: Change = (tasks) => unwritten.reduce((before, next) => next(before), tasks);
  const list = () => applyUnwritten(document.list());
  /** Those whose results the model of a running turn has: its answer will bring them to the user. */
  const relayed = new Map<string, RelayedTask>();
  /** Those whose end the user knows, though there may be more to fetch. */
  const reported = new Set<string>();

  /** A disk that fails is no reason to fail a task. */
  function change(next: Change): void {
    unwritten = [...unwritten, next];
    write();
  }

  function write(): void {
    if (unwritten.length > 0 && document.change(applyUnwritten)) unwritten = [];
  }

  function removeWhere(matches: (task: OpenTask) => boolean): void {
    if (list().some(matches)) change((tasks) => tasks.filter((task) => !matches(task)));
  }

  return {
    add(task: OpenTask): void {
      change((tasks) => [...tasks.filter(({ taskId }) => taskId !== task.taskId), task]);
    },
    removeWhere,
    markReported: (taskId: string): void => void reported.add(taskId),
    wasReported: ({ taskId }: OpenTask): boolean => reported.has(taskId),
    markRelayed: (taskId: string, task: RelayedTask): void => void relayed.set(taskId, task),
    forgetRelayedTo(sessionId: string): void {
      for (const [taskId, { receiverSessionId }] of relayed)
        if (receiverSessionId === sessionId) relayed.delete(taskId);
    },
    /** What was asked for later belongs to the next turn. */
    endTurn(sessionId: string, endedAt: number, isCompleted: boolean): void {
      const taskIdsOfTurn = [...relayed]
        .filter(([, task]) => task.sessionId === sessionId && task.askedAt <= endedAt)
        .map(([taskId]) => taskId);
      for (const taskId of taskIdsOfTurn) relayed.delete(taskId);
      if (isCompleted && taskIdsOfTurn.length > 0)
        removeWhere(({ taskId }) => taskIdsOfTurn.includes(taskId));
      write();
    },
    /** Those that no running turn will bring to the user. */
    undeliveredTasksOf: (user: string): readonly OpenTask[] =>
      list().filter((task) => task.user === user && !relayed.has(task.taskId)),
  };
}
