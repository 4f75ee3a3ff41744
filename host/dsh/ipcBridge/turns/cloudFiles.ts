// Remembers the files that cloud tasks have made, until they are fetched. Each page that opens the conversation is told
// about them, because an earlier page may have closed before it could fetch them.
import { fileStageOf } from '#shared/cloudTaskStages.ts';
import type { CloudArtifactRequest } from '#shared/protocol/agentRequests.ts';
import type { ArtifactRef } from '#shared/protocol/index.ts';
import { resolveVoktTokenUserId } from '../../../common/backendToken.ts';
import { dropOldest } from '../../../common/dropOldest.ts';
import { type Bridge, subscriptionsOf } from '../bridge.ts';
import type { Subscription } from '../following/subscription.ts';

/** At most this many files are remembered. If there are more, the oldest are forgotten. */
const MAX_FILES = 512;

interface ReportedFile {
  readonly sessionId: string;
  readonly taskId: string;
  readonly capabilityId: string;
  /** The id of the question for which the file was made. Another question may already be running. */
  readonly workId?: string;
  readonly artifact: ArtifactRef;
}

interface CloudFile extends ReportedFile {
  /** The user who was signed in when the file was reported. */
  readonly userId: string | null;
  isFetched: boolean;
}

export type CloudFiles = ReturnType<typeof createCloudFileRegistry>;

export function createCloudFileRegistry() {
  const files = new Map<string, CloudFile>();
  return {
    /** Returns false if the file has already been fetched. */
    add(file: Omit<CloudFile, 'isFetched'>): boolean {
      const { uri } = file.artifact;
      const known = files.get(uri);
      if (known) return !known.isFetched;
      files.set(uri, { ...file, isFetched: false });
      dropOldest(files, MAX_FILES);
      return true;
    },
    markFetched({ taskId, artifactId }: Pick<CloudArtifactRequest, 'taskId' | 'artifactId'>): void {
      for (const file of files.values())
        if (file.taskId === taskId && file.artifact.artifactId === artifactId) file.isFetched = true;
    },
    listUnfetched: (userId: string | null): readonly CloudFile[] =>
      [...files.values()].filter((file) => file.userId === userId && !file.isFetched),
    clear(sessionId: string): void {
      for (const [uri, file] of files) if (file.sessionId === sessionId) files.delete(uri);
    },
  };
}

function signedInUserOf({ deps }: Bridge): string | null {
  const token = deps.cloudAgentConfig?.voktTokenProvider();
  return token ? resolveVoktTokenUserId(token) : null;
}

/**
 * Tells the session's pages about a new file. Returns false if no page could be told yet. In that case,
 * `showCloudFilesAgain` tells the next page.
 */
export function showCloudFile(bridge: Bridge, file: ReportedFile): boolean {
  if (!bridge.cloudFiles.add({ ...file, userId: signedInUserOf(bridge) })) return true;
  const subscriptions = subscriptionsOf(bridge, file.sessionId);
  for (const { pipeline, isUpToDate } of subscriptions)
    if (isUpToDate) pipeline.applyCloudDelegateArtifact(file.artifact);
  return subscriptions.some(({ delayedUpdates }) => !delayedUpdates);
}

/** Lists the signed-in user's files that haven't been fetched yet. */
export const listUnfetchedFiles = (bridge: Bridge) => bridge.cloudFiles.listUnfetched(signedInUserOf(bridge));

export function showCloudFilesAgain(bridge: Bridge, subscription: Subscription): void {
  const { pipeline } = subscription;
  for (const { sessionId, taskId, capabilityId, workId, artifact } of listUnfetchedFiles(bridge)) {
    if (sessionId !== subscription.sessionId) continue;
    const stage = workId && fileStageOf(workId);
    if (stage) pipeline.applyCloudDelegateProgress({ taskId, capabilityId, stage, title: '已生成文件' });
    pipeline.applyCloudDelegateArtifact(artifact);
  }
}
