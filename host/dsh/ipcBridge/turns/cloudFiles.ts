// Files that the cloud has made for the user, who has paid for them. A page may go just as it is told of one, so every
// page that comes to the conversation is told again, until the file is fetched or the conversation deleted.
import { fileStage } from '../../../../src/services/dsh/cloudTaskStages.ts';
import type { StageRequest } from '../../../../src/services/dsh/protocol/agentRequests.ts';
import type { ArtifactRef } from '../../../../src/services/dsh/protocol/index.ts';
import { resolveVoktTokenUserId } from '../../../common/backendToken.ts';
import { dropOldest } from '../../../common/dropOldest.ts';
import { type Bridge, subscriptionsOf } from '../bridge.ts';
import type { Subscription } from '../following/subscription.ts';

/** Many more than anybody leaves in the cloud. */
const MAX_KEPT = 512;

interface ToldFile {
  readonly sessionId: string;
  readonly taskId: string;
  readonly capabilityId: string;
  /** For which it was made. The next one may be under way. */
  readonly workId?: string;
  readonly artifact: ArtifactRef;
}

interface CloudFile extends ToldFile {
  /** Who was signed in when it came. */
  readonly user: string | null;
  isFetched: boolean;
}

export type CloudFiles = ReturnType<typeof createCloudFiles>;

export function createCloudFiles() {
  const files = new Map<string, CloudFile>();
  return {
    /** False for one that is fetched already. */
    note(file: Omit<CloudFile, 'isFetched'>): boolean {
      const { uri } = file.artifact;
      const known = files.get(uri);
      if (known) return !known.isFetched;
      files.set(uri, { ...file, isFetched: false });
      dropOldest(files, MAX_KEPT);
      return true;
    },
    noteFetched({ taskId, artifactId }: Pick<StageRequest, 'taskId' | 'artifactId'>): void {
      for (const file of files.values())
        if (file.taskId === taskId && file.artifact.artifactId === artifactId) file.isFetched = true;
    },
    waitingFor: (user: string | null): readonly CloudFile[] =>
      [...files.values()].filter((file) => file.user === user && !file.isFetched),
    clear(sessionId: string): void {
      for (const [uri, file] of files) if (file.sessionId === sessionId) files.delete(uri);
    },
  };
}

function userOf({ deps }: Bridge): string | null {
  const token = deps.cloudAgentConfig?.voktTokenProvider();
  return token ? resolveVoktTokenUserId(token) : null;
}

/** False where no page knows the session's turns yet. It is told with them. */
export function showCloudFile(bridge: Bridge, file: ToldFile): boolean {
  if (!bridge.cloudFiles.note({ ...file, user: userOf(bridge) })) return true;
  const following = subscriptionsOf(bridge, file.sessionId);
  for (const { pipeline, isUpToDate } of following)
    if (isUpToDate) pipeline.applyCloudDelegateArtifact(file.artifact);
  return following.some(({ untold }) => !untold);
}

/** For whoever is signed in. */
export const filesWaiting = (bridge: Bridge) => bridge.cloudFiles.waitingFor(userOf(bridge));

export function showCloudFilesAgain(bridge: Bridge, subscription: Subscription): void {
  const { pipeline } = subscription;
  for (const { sessionId, taskId, capabilityId, workId, artifact } of filesWaiting(bridge)) {
    if (sessionId !== subscription.sessionId) continue;
    const stage = workId && fileStage(workId);
    if (stage) pipeline.applyCloudDelegateProgress({ taskId, capabilityId, stage, title: '已生成文件' });
    pipeline.applyCloudDelegateArtifact(artifact);
  }
}
