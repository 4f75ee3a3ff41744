// Tasks that the cloud has accepted and whose results have not reached the user yet. Each has cost him points, so the
// notes outlast the host: with them a task is followed again. They hold none of its text.
import { filledText, hasShape, optional } from '../../../src/services/dsh/recordShape.ts';
import { createListDocument } from '../../common/listDocument.ts';
import type { DocumentFiles } from '../../common/smallDocument.ts';

const MAX_TASKS = 512;
const isId = filledText(512);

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

interface Relayed {
  readonly sessionId: string;
  /** The session itself, or its sub-agent's. */
  readonly to: string;
  /** When it was asked for, which tells the turn: its result may come just before the news of that turn's end. */
  readonly askedAt: number;
}

type Change = (tasks: readonly OpenTask[]) => readonly OpenTask[];

export function createOpenTasks(files: DocumentFiles & { readonly filePath: string }) {
  const document = createListDocument({
    ...files,
    member: 'tasks',
    isItem: isOpenTask,
    maxItems: MAX_TASKS,
  });
  /** What a full disk didn't take holds here all the same, and is written later. */
  let unwritten: readonly Change[] = [];
  const changed: Change = (tasks) => unwritten.reduce((before, next) => next(before), tasks);
  const list = () => changed(document.list());
  /** Those whose results the model of a running turn has: its answer will bring them to the user. */
  const relayed = new Map<string, Relayed>();
  /** Those whose end the user knows, though there may be more to fetch. */
  const told = new Set<string>();

  /** A disk that fails is no reason to fail a task. */
  function change(next: Change): void {
    unwritten = [...unwritten, next];
    write();
  }

  function write(): void {
    if (unwritten.length > 0 && document.change(changed)) unwritten = [];
  }

  function strike(isSettled: (task: OpenTask) => boolean): void {
    if (list().some(isSettled)) change((tasks) => tasks.filter((task) => !isSettled(task)));
  }

  return {
    note(task: OpenTask): void {
      change((tasks) => [...tasks.filter(({ taskId }) => taskId !== task.taskId), task]);
    },
    strike,
    noteTold: (taskId: string): void => void told.add(taskId),
    wasTold: ({ taskId }: OpenTask): boolean => told.has(taskId),
    noteRelayed: (taskId: string, how: Relayed): void => void relayed.set(taskId, how),
    forgetRelayedTo(sessionId: string): void {
      for (const [taskId, { to }] of relayed) if (to === sessionId) relayed.delete(taskId);
    },
    /** What was asked for later belongs to the next turn. */
    endTurn(sessionId: string, endedAt: number, isCompleted: boolean): void {
      const ofTurn = [...relayed]
        .filter(([, task]) => task.sessionId === sessionId && task.askedAt <= endedAt)
        .map(([taskId]) => taskId);
      for (const taskId of ofTurn) relayed.delete(taskId);
      if (isCompleted && ofTurn.length > 0) strike(({ taskId }) => ofTurn.includes(taskId));
      write();
    },
    /** Those that no running turn will bring to the user. */
    leftFor: (user: string): readonly OpenTask[] =>
      list().filter((task) => task.user === user && !relayed.has(task.taskId)),
  };
}
