// What the rest of the host hears of a delegated task: its text as it is written, its stages, files and sources, and the
// conversation that the cloud keeps of it.
import {
  afterAnswerStageOf,
  CLOUD_TASK_ENDED,
  CLOUD_TASK_ENDED_AGAIN,
  CLOUD_TASK_RUNNING,
  CLOUD_TASK_WITHOUT_RESULT_STAGE,
} from '../../../src/services/dsh/cloudTaskStages.ts';
import type { CitationRecord, CloudAgentArtifactSummary } from './client.ts';
import { type Delegation, isWanted } from './delegation.ts';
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
interface ReportedWork extends Pick<Delegation, 'askingSessionId' | 'taskId' | 'capabilityId'> {
  readonly call: Pick<Delegation['call'], 'callId'>;
}

export type TaskNotices = ReturnType<typeof createTaskNotices>;

export function createTaskNotices(listeners: TaskListeners) {
  function createTaskHandlers(delegation: Delegation, taskId: string): TaskHandlers {
    const { call, capabilityId } = delegation;
    const { sessionId } = call;
    return {
      onText(sequence, text, written) {
        if (delegation.turnEndedAt === null)
          notifyListener(() => listeners.onLiveDelta?.({ sessionId, taskId, sequence, text, written }));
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

  /** Nothing where the cloud can't have it. */
  function reportWork(delegation: Delegation, isRunning: boolean): void {
    const { taskId, mayBeAccepted, isResumed, workId, turnEndedAt } = delegation;
    // The next question may be under way.
    const runningStage =
      workId && turnEndedAt !== null
        ? { ...CLOUD_TASK_RUNNING, stage: afterAnswerStageOf(workId) }
        : CLOUD_TASK_RUNNING;
    const endStage = isResumed ? CLOUD_TASK_ENDED_AGAIN : CLOUD_TASK_ENDED;
    if (taskId !== null || mayBeAccepted) reportStage(delegation, isRunning ? runningStage : endStage);
  }

  /** Also where the cloud never had it: the user thinks that it has. False where he wasn't there to read why. */
  function reportUndone(delegation: ReportedWork, reason: string): boolean {
    return reportStage(delegation, { stage: CLOUD_TASK_WITHOUT_RESULT_STAGE, title: reason });
  }

  /** A file is the user's, who sees what a sub-agent has made only where he has asked. */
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
      isWanted(delegation) &&
      notifyListener(() => listeners.onArtifact?.({ sessionId, taskId, artifact: notice }, delegation));
    if (!isReported) delegation.unseenFiles = [...delegation.unseenFiles, artifact];
  }

  /** A page may have come since. True when all files have been seen. */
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

  return { createTaskHandlers, reportWork, reportUndone, reportArtifact, reportUnseenFiles, reportCitations };
}

/** Whoever listens can't break the delegation. False where he has failed, or says that nobody saw it. */
function notifyListener(notify: () => unknown): boolean {
  try {
    return notify() !== false;
  } catch {
    return false;
  }
}
