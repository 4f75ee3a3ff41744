// Files that the cloud has made for the user, who has paid for them. A page may go just as it is told of one, so every
// page that comes to the conversation is told again, until the file is fetched or the conversation deleted.
import {
  CLOUD_TASK_AFTER_ANSWER_STAGE,
  CLOUD_TASK_AT_WORK,
  chosenWorkId,
  chosenWorkStage,
  fileStageOf,
} from '../../../../src/services/dsh/cloudTaskStages.ts';
import type { StageRequest } from '../../../../src/services/dsh/protocol/agentRequests.ts';
import type { ArtifactRef } from '../../../../src/services/dsh/protocol/index.ts';
import { resolveVoktTokenUserId } from '../../../common/backendToken.ts';
import { dropOldest } from '../../../common/dropOldest.ts';
import type { CloudDelegateProgressInput } from '../../eventProjection/hostInputs.ts';
import { type Bridge, subscriptionsOf, turnsOf } from '../bridge.ts';
import type { Subscription } from '../following/subscription.ts';

/** Many more than anybody leaves in the cloud. */
const MAX_KEPT = 512;

type OfSession<Fields> = Fields & { readonly sessionId: string; readonly taskId: string };

interface CloudFile extends OfSession<{ readonly artifact: ArtifactRef }> {
  /** Who was signed in when it came. */
  readonly user: string | null;
  isFetched: boolean;
}

export type CloudFiles = ReturnType<typeof createCloudFiles>;

export function createCloudFiles() {
  /** By task: what tells a page for which question it was begun. */
  const origins = new Map<string, CloudDelegateProgressInput>();
  const files = new Map<string, CloudFile>();
  return {
    /** The first time counts: later the next question may be under way. */
    noteOrigin(origin: CloudDelegateProgressInput): void {
      if (origins.has(origin.taskId)) return;
      origins.set(origin.taskId, origin);
      dropOldest(origins, MAX_KEPT);
    },
    originOf: (taskId: string) => origins.get(taskId),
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
    waitingIn: (sessionId: string, user: string | null): readonly CloudFile[] =>
      [...files.values()].filter(
        (file) => file.sessionId === sessionId && file.user === user && !file.isFetched,
      ),
    clear(sessionId: string): void {
      for (const [uri, file] of files) if (file.sessionId === sessionId) files.delete(uri);
    },
  };
}

function userOf({ deps }: Bridge): string | null {
  const token = deps.cloudAgentConfig?.voktTokenProvider();
  return token ? resolveVoktTokenUserId(token) : null;
}

export function noteCloudWork(
  bridge: Bridge,
  { sessionId, taskId, stage, capabilityId }: OfSession<CloudDelegateProgressInput>,
): void {
  const { runningTurnId } = turnsOf(bridge, sessionId);
  const isOfRunningTurn = stage === CLOUD_TASK_AT_WORK.stage && runningTurnId !== null;
  const named = isOfRunningTurn ? chosenWorkStage(chosenWorkId(runningTurnId)) : stage;
  if (named.startsWith(CLOUD_TASK_AFTER_ANSWER_STAGE))
    bridge.cloudFiles.noteOrigin({ taskId, capabilityId, stage: fileStageOf(named), title: '已生成文件' });
}

/** False where no page follows the session. One that doesn't know its turns yet is told with them. */
export function showCloudFile(bridge: Bridge, file: OfSession<{ readonly artifact: ArtifactRef }>): boolean {
  if (!bridge.cloudFiles.note({ ...file, user: userOf(bridge) })) return true;
  const following = subscriptionsOf(bridge, file.sessionId);
  for (const { pipeline, isUpToDate } of following)
    if (isUpToDate) pipeline.applyCloudDelegateArtifact(file.artifact);
  return following.length > 0;
}

export function showCloudFilesAgain(bridge: Bridge, { sessionId, pipeline }: Subscription): void {
  const { cloudFiles } = bridge;
  for (const { taskId, artifact } of cloudFiles.waitingIn(sessionId, userOf(bridge))) {
    const origin = cloudFiles.originOf(taskId);
    if (origin) pipeline.applyCloudDelegateProgress(origin);
    pipeline.applyCloudDelegateArtifact(artifact);
  }
}
