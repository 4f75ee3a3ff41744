// What the rest of the host hears of a delegated task: its text as it is written, its stages, files and sources, and the
// conversation that the cloud keeps of it.
import {
  CLOUD_TASK_AT_WORK,
  CLOUD_TASK_OVER,
  CLOUD_TASK_OVER_AGAIN,
  CLOUD_TASK_UNDONE_STAGE,
  chosenWorkStage,
} from '../../../src/services/dsh/cloudTaskStages.ts';
import type { CitationRecord, CloudAgentArtifactSummary } from './client.ts';
import { type Delegation, isWanted } from './delegation.ts';
import type { TaskNews } from './taskFollower.ts';

type OfTask<Fields> = { readonly sessionId: string; readonly taskId: string } & Readonly<Fields>;

interface CloudArtifactNotice {
  readonly artifactId: string;
  readonly uri: string;
  readonly displayName: string;
  readonly mimeType: string | null;
  readonly version: null;
}

export interface TaskListeners {
  /** Text as it is written. Only while the turn that asked for the task runs, like `onCitations`. */
  readonly onLiveDelta?: (delta: OfTask<{ sequence: number; text: string; written: string }>) => void;
  readonly onProgress?: (progress: OfTask<{ capabilityId: string; stage: string; title: string }>) => void;
  /** Where the user has asked: that the cloud works on it, and how this ends. False where no page was there. */
  readonly onWork?: (work: OfTask<{ capabilityId: string; stage: string; title: string }>) => unknown;
  /** False where no page was there to show it. */
  readonly onArtifact?: (
    notice: OfTask<{ artifact: CloudArtifactNotice }>,
    work: Pick<Delegation, 'capabilityId' | 'workId'>,
  ) => unknown;
  readonly onCitations?: (found: OfTask<{ citations: readonly CitationRecord[] }>) => void;
  readonly onDelegatedConversation?: (notice: OfTask<{ conversationId: string }>) => void;
}

/** Work that the user knows of, whether the cloud was ever asked for it or not. */
interface ToldWork extends Pick<Delegation, 'askingSessionId' | 'taskId' | 'capabilityId'> {
  readonly call: Pick<Delegation['call'], 'callId'>;
}

export type TaskNotices = ReturnType<typeof createTaskNotices>;

export function createTaskNotices(listeners: TaskListeners) {
  function newsOf(delegation: Delegation, taskId: string): TaskNews {
    const { call, capabilityId } = delegation;
    const { sessionId } = call;
    return {
      onText(sequence, text, written) {
        if (delegation.turnEndedAt === null)
          tell(() => listeners.onLiveDelta?.({ sessionId, taskId, sequence, text, written }));
      },
      onStage: (stage, title) =>
        tell(() => listeners.onProgress?.({ sessionId, taskId, capabilityId, stage, title })),
      onArtifact: (artifact) => tellArtifact(delegation, taskId, artifact),
      onConversation: (conversationId) =>
        tell(() => listeners.onDelegatedConversation?.({ sessionId, taskId, conversationId })),
    };
  }

  function tellStage(
    { askingSessionId, taskId, call, capabilityId }: ToldWork,
    stage: { readonly stage: string; readonly title: string },
  ): boolean {
    const ofTask = { sessionId: askingSessionId, taskId: taskId ?? call.callId, capabilityId };
    return tell(() => listeners.onWork?.({ ...ofTask, ...stage }));
  }

  /** Nothing where the cloud can't have it. */
  function tellWork(delegation: Delegation, isAtWork: boolean): void {
    const { taskId, isUncertain, isResumed, workId, turnEndedAt } = delegation;
    // The next question may be under way.
    const atWork =
      workId && turnEndedAt !== null
        ? { ...CLOUD_TASK_AT_WORK, stage: chosenWorkStage(workId) }
        : CLOUD_TASK_AT_WORK;
    const over = isResumed ? CLOUD_TASK_OVER_AGAIN : CLOUD_TASK_OVER;
    if (taskId !== null || isUncertain) tellStage(delegation, isAtWork ? atWork : over);
  }

  /** Also where the cloud never had it: the user thinks that it has. False where he wasn't there to read why. */
  function tellUndone(delegation: ToldWork, reason: string): boolean {
    return tellStage(delegation, { stage: CLOUD_TASK_UNDONE_STAGE, title: reason });
  }

  /** A file is the user's, who sees what a sub-agent has made only where he has asked. */
  function tellArtifact(delegation: Delegation, taskId: string, artifact: CloudAgentArtifactSummary): void {
    const { artifactId, title, artifactType } = artifact;
    const notice: CloudArtifactNotice = {
      artifactId,
      uri: `cloud-artifact://${taskId}/${artifactId}`,
      displayName: title,
      mimeType: artifactType || null,
      version: null,
    };
    const { askingSessionId: sessionId } = delegation;
    const isTold =
      isWanted(delegation) &&
      tell(() => listeners.onArtifact?.({ sessionId, taskId, artifact: notice }, delegation));
    if (!isTold) delegation.unseenFiles = [...delegation.unseenFiles, artifact];
  }

  /** A page may have come since. True when all files have been seen. */
  function tellUnseenFiles(delegation: Delegation, taskId: string): boolean {
    const { unseenFiles } = delegation;
    delegation.unseenFiles = [];
    for (const file of unseenFiles) tellArtifact(delegation, taskId, file);
    return delegation.unseenFiles.length === 0;
  }

  function tellCitations(
    { call, turnEndedAt }: Delegation,
    taskId: string,
    citations: readonly CitationRecord[],
  ): void {
    const { sessionId } = call;
    if (citations.length > 0 && turnEndedAt === null)
      tell(() => listeners.onCitations?.({ sessionId, taskId, citations }));
  }

  return { newsOf, tellWork, tellUndone, tellArtifact, tellUnseenFiles, tellCitations };
}

/** Whoever listens can't break the delegation. False where he has failed, or says that nobody saw it. */
function tell(notify: () => unknown): boolean {
  try {
    return notify() !== false;
  } catch {
    return false;
  }
}
