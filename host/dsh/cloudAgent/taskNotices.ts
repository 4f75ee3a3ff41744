// Reports to the rest of the host what happens to a cloud task: its text, progress, files and citations, and the id of
// its conversation in the cloud.
import {
  afterAnswerStageOf,
  CLOUD_TASK_ENDED,
  CLOUD_TASK_ENDED_AGAIN,
  CLOUD_TASK_RUNNING,
  CLOUD_TASK_WITHOUT_RESULT_STAGE,
} from '#shared/cloudTaskStages.ts';
import type { CitationRecord, CloudAgentArtifactSummary } from './client.ts';
import { canShowResult, type Delegation } from './delegation.ts';
import type { TaskHandlers } from './taskFollower.ts';

type OfTask<Fields> = { readonly sessionId: string; readonly taskId: string } & Readonly<Fields>;

interface CloudArtifactNotice {
  readonly artifactId: string;
  readonly uri: string;
  readonly displayName: string;
  readonly mimeType: string | null;
  readonly version: null;
}

export interface TaskListeners {
  /** New text of the result. Called only while the turn that requested the task is running, like `onCitations`. */
  readonly onLiveDelta?: (delta: OfTask<{ sequence: number; text: string; textSoFar: string }>) => void;
  readonly onProgress?: (progress: OfTask<{ capabilityId: string; stage: string; title: string }>) => void;
  /**
   * Called when a task is running, has ended or has brought no result. `sessionId` is the user's own conversation.
   * Returns false if no page could show the message.
   */
  readonly onWork?: (work: OfTask<{ capabilityId: string; stage: string; title: string }>) => unknown;
  /** Returns false if no page could show the file. */
  readonly onArtifact?: (
    notice: OfTask<{ artifact: CloudArtifactNotice }>,
    work: Pick<Delegation, 'capabilityId' | 'workId'>,
  ) => unknown;
  readonly onCitations?: (found: OfTask<{ citations: readonly CitationRecord[] }>) => void;
  readonly onDelegatedConversation?: (notice: OfTask<{ conversationId: string }>) => void;
}

/** What is needed to report a task to the user, even if it never reached the cloud. */
interface ReportedWork extends Pick<Delegation, 'askingSessionId' | 'taskId' | 'capabilityId'> {
  readonly call: Pick<Delegation['call'], 'callId'>;
}

export type TaskNotices = ReturnType<typeof createTaskNotices>;

export function createTaskNotices(listeners: TaskListeners) {
  function createTaskHandlers(delegation: Delegation, taskId: string): TaskHandlers {
    const { call, capabilityId } = delegation;
    const { sessionId } = call;
    return {
      onText(sequence, text, textSoFar) {
        if (delegation.turnEndedAt === null)
          notifyListener(() => listeners.onLiveDelta?.({ sessionId, taskId, sequence, text, textSoFar }));
      },
      onStage: (stage, title) =>
        notifyListener(() => listeners.onProgress?.({ sessionId, taskId, capabilityId, stage, title })),
      onArtifact: (artifact) => reportArtifact(delegation, taskId, artifact),
      onConversation: (conversationId) =>
        notifyListener(() => listeners.onDelegatedConversation?.({ sessionId, taskId, conversationId })),
    };
  }

  function reportStage(
    { askingSessionId, taskId, call, capabilityId }: ReportedWork,
    stage: { readonly stage: string; readonly title: string },
  ): boolean {
    const taskFields = { sessionId: askingSessionId, taskId: taskId ?? call.callId, capabilityId };
    return notifyListener(() => listeners.onWork?.({ ...taskFields, ...stage }));
  }

  /**
   * Tells the page whether the task is running. Does nothing until the cloud has accepted the task or is late to
   * respond.
   */
  function reportWork(delegation: Delegation, isRunning: boolean): void {
    const { taskId, mayBeAccepted, isResumed, workId, turnEndedAt } = delegation;
    // After the turn has ended, the stage names the task's question, because the next question may already be running.
    const runningStage =
      workId && turnEndedAt !== null
        ? { ...CLOUD_TASK_RUNNING, stage: afterAnswerStageOf(workId) }
        : CLOUD_TASK_RUNNING;
    const endStage = isResumed ? CLOUD_TASK_ENDED_AGAIN : CLOUD_TASK_ENDED;
    if (taskId !== null || mayBeAccepted) reportStage(delegation, isRunning ? runningStage : endStage);
  }

  /**
   * Tells the user why a task has brought no result, even if it never reached the cloud. Returns false if no page could
   * show the reason.
   */
  function reportNoResult(delegation: ReportedWork, reason: string): boolean {
    return reportStage(delegation, { stage: CLOUD_TASK_WITHOUT_RESULT_STAGE, title: reason });
  }

  /** Shows the file in the user's own conversation, even if a sub-agent requested the task. */
  function reportArtifact(delegation: Delegation, taskId: string, artifact: CloudAgentArtifactSummary): void {
    const { artifactId, title, artifactType } = artifact;
    const notice: CloudArtifactNotice = {
      artifactId,
      uri: `cloud-artifact://${taskId}/${artifactId}`,
      displayName: title,
      mimeType: artifactType || null,
      version: null,
    };
    const { askingSessionId: sessionId } = delegation;
    const isReported =
      canShowResult(delegation) &&
      notifyListener(() => listeners.onArtifact?.({ sessionId, taskId, artifact: notice }, delegation));
    if (!isReported) delegation.unseenFiles = [...delegation.unseenFiles, artifact];
  }

  /** Tries again to show the files that no page has shown yet. Returns true if all files have been shown. */
  function reportUnseenFiles(delegation: Delegation, taskId: string): boolean {
    const { unseenFiles } = delegation;
    delegation.unseenFiles = [];
    for (const file of unseenFiles) reportArtifact(delegation, taskId, file);
    return delegation.unseenFiles.length === 0;
  }

  function reportCitations(
    { call, turnEndedAt }: Delegation,
    taskId: string,
    citations: readonly CitationRecord[],
  ): void {
    const { sessionId } = call;
    if (citations.length > 0 && turnEndedAt === null)
      notifyListener(() => listeners.onCitations?.({ sessionId, taskId, citations }));
  }

  return {
    createTaskHandlers,
    reportWork,
    reportNoResult,
    reportArtifact,
    reportUnseenFiles,
    reportCitations,
  };
}

/** Calls a listener and ignores its errors. Returns false if the listener failed or no page could show the message. */
function notifyListener(notify: () => unknown): boolean {
  try {
    return notify() !== false;
  } catch {
    return false;
  }
}
