// What the page knows of a question: what was sent with it, which turn answers it, and what was made for it.
import type { DshTurnView } from '../../../src/services/dsh/messageProjection.ts';
import type { ArtifactRefDto } from '../../../src/services/dsh/protocol/projectedEvents.ts';
import type { CaseFile } from '../files/caseFiles.ts';
import type { Draft } from './joinedDrafts.ts';

export interface AttachedFile
  extends Pick<CaseFile, 'id' | 'workspace_id' | 'name' | 'area' | 'content_hash'>,
    Partial<Pick<CaseFile, 'relative_path'>> {
  /** So many bytes of the text go along, and no more. Otherwise the agent reads a long one by itself. */
  readonly truncationLimit?: number;
  /** It came from the web, and another file had its name here: the question calls it by that. */
  readonly isNumbered?: boolean;
}

export interface Question extends Draft {
  turnId: string | null;
  /** Names of those that the host couldn't send. */
  unsentFiles?: readonly string[];
  /** Why, by their names. */
  unsentReasons?: Readonly<Record<string, string>>;
  /** For its turn to start. False, too, once the engine that had the question is gone. */
  isWaiting: boolean;
  /** By the user. */
  isStopped?: boolean;
  /** It was given up, and a later one sent since. No turn will answer it any more. */
  isLost?: boolean;
  /** That the agent has made for the answer, and that are saved. */
  agentFiles?: readonly ArtifactRefDto[];
  /** That were begun for it in the cloud. Their files may come long after its answer. */
  cloudTasks?: readonly string[];
  /** Those of them that came to nothing, each with words for it. */
  undoneTasks?: Readonly<Record<string, string>>;
  /** Sessions in which parts of it were worked on. */
  subAgents?: readonly SubAgentSession[];
}

export interface SubAgentSession {
  readonly callId: string;
  readonly subSessionId: string;
}

/** A question with the turn that answers it. */
export interface ShownTurn extends Readonly<Question> {
  readonly view: DshTurnView | null;
  /** It has failed, and the same was asked later. */
  readonly isAskedAgain?: boolean;
}
