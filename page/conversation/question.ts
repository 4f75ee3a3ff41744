// What the page knows of a question: what was sent with it, which turn answers it, and what was made for it.
import type { DshTurnView } from '#shared/messageProjection.ts';
import type { ArtifactRefDto } from '#shared/protocol/projectedEvents.ts';
import type { CaseFile } from '../files/caseFiles.ts';
import type { Draft } from './joinedDrafts.ts';

export interface AttachedFile
  extends Pick<CaseFile, 'id' | 'workspace_id' | 'name' | 'area' | 'content_hash'>,
    Partial<Pick<CaseFile, 'relative_path'>> {
  /** Set if the user wants to send only the beginning of a long file: at most this many bytes. */
  readonly truncationLimit?: number;
  /**
   * True if the file came from the web and got a number in its name, because its name was taken. The question still
   * uses the name without the number.
   */
  readonly isNumbered?: boolean;
}

export interface Question extends Draft {
  turnId: string | null;
  /** Names of attached files that the host couldn't send. */
  unsentFiles?: readonly string[];
  /** For each of these files, by its name: why it wasn't sent. */
  unsentReasons?: Readonly<Record<string, string>>;
  /** True until the turn for this question starts, or until the question is given up. */
  isWaiting: boolean;
  /** True if the user has stopped the answer. */
  isStopped?: boolean;
  /** True if the question was given up and another one was sent later. No turn will answer the question any more. */
  isLost?: boolean;
  /** Files that the agent has made for the answer. They are saved in the workspace or still in the cloud. */
  agentFiles?: readonly ArtifactRefDto[];
  /** The ids of the cloud tasks for this question. Their files may come long after the answer. */
  cloudTasks?: readonly string[];
  /** Cloud tasks that ended without a result: by the task's id, a message for the user. */
  undoneTasks?: Readonly<Record<string, string>>;
  /** The sub-agents that worked on parts of the question. */
  subAgents?: readonly SubAgentSession[];
}

export interface SubAgentSession {
  readonly callId: string;
  readonly subSessionId: string;
}

/** A question with the turn that answers it. */
export interface ShownTurn extends Readonly<Question> {
  readonly view: DshTurnView | null;
  /** True if the answer has failed and the user has asked the same question again. */
  readonly isAskedAgain?: boolean;
}
