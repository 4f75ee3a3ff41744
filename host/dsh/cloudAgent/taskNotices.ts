// What the rest of the host hears of a delegated task: its text as it is written, its stages, files and sources, and the
// conversation that the cloud keeps of it.
import type { CitationRecord, CloudAgentArtifactSummary } from './client.ts';
import type { Delegation } from './delegation.ts';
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
  /** Where the user has asked: that the cloud works on it, and that this is over. */
  readonly onWork?: (work: OfTask<{ capabilityId: string; isAtWork: boolean }>) => void;
  /** False where no page was there to show it. */
  readonly onArtifact?: (notice: OfTask<{ artifact: CloudArtifactNotice }>) => boolean;
  readonly onCitations?: (found: OfTask<{ citations: readonly CitationRecord[] }>) => void;
  readonly onDelegatedConversation?: (notice: OfTask<{ conversationId: string }>) => void;
}

export type TaskNotices = ReturnType<typeof createTaskNotices>;

export function createTaskNotices(listeners: TaskListeners) {
  function newsOf(delegation: Delegation, taskId: string): TaskNews {
    const { call, capabilityId } = delegation;
    const { sessionId } = call;
    return {
      onText(sequence, text, written) {
        if (!delegation.isTurnOver)
          tell(() => listeners.onLiveDelta?.({ sessionId, taskId, sequence, text, written }));
      },
      onStage: (stage, title) =>
        tell(() => listeners.onProgress?.({ sessionId, taskId, capabilityId, stage, title })),
      onArtifact: (artifact) => tellArtifact(delegation, taskId, artifact),
      onConversation: (conversationId) =>
        tell(() => listeners.onDelegatedConversation?.({ sessionId, taskId, conversationId })),
    };
  }

  /** Nothing where the cloud never had it. */
  function tellWork({ askingSessionId, taskId, capabilityId }: Delegation, isAtWork: boolean): void {
    if (taskId !== null)
      tell(() => listeners.onWork?.({ sessionId: askingSessionId, taskId, capabilityId, isAtWork }));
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
    let isSeen = false;
    tell(() => {
      isSeen =
        listeners.onArtifact?.({ sessionId: delegation.askingSessionId, taskId, artifact: notice }) === true;
    });
    if (!isSeen) delegation.unseenFiles = [...delegation.unseenFiles, artifact];
  }

  /** A page may have come since. True when all files have been seen. */
  function tellUnseenFiles(delegation: Delegation, taskId: string): boolean {
    const { unseenFiles } = delegation;
    delegation.unseenFiles = [];
    for (const file of unseenFiles) tellArtifact(delegation, taskId, file);
    return delegation.unseenFiles.length === 0;
  }

  function tellCitations(
    { call, isTurnOver }: Delegation,
    taskId: string,
    citations: readonly CitationRecord[],
  ): void {
    const { sessionId } = call;
    if (citations.length > 0 && !isTurnOver)
      tell(() => listeners.onCitations?.({ sessionId, taskId, citations }));
  }

  return { newsOf, tellWork, tellArtifact, tellUnseenFiles, tellCitations };
}

/** Whoever listens can't break the delegation. */
function tell(notify: () => void): void {
  try {
    notify();
  } catch {}
}
