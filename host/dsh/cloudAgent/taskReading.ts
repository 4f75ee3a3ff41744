// Reads the result of a task from the cloud again, if the user wants a file and the host doesn't have the complete
// result.
import { isTextualArtifactType } from '#shared/delegationQuality.ts';
import type { Clock } from '../../common/clock.ts';
import type { DelegatedTaskOutcome } from '../tools/toolServices.ts';
import { isGone } from './client.ts';
import type { TaskAccess } from './taskAccess.ts';
import { followTask, textOf } from './taskFollower.ts';
import { withAnswerFile } from './taskResult.ts';

const TEXT_TIMEOUT_MS = 30_000;
const NO_HANDLERS = { onText() {}, onStage() {}, onArtifact() {}, onConversation() {} };

/**
 * Reads the result of a task from the cloud. Returns null if the result isn't available now, and 'not-found' if the
 * task no longer exists. Reads the answer's text only if the wanted file has no other content.
 */
export async function readTaskOutcome(
  access: TaskAccess,
  { taskId, artifactId }: { readonly taskId: string; readonly artifactId: string },
  { clock, pollIntervalMs }: { readonly clock: Clock; readonly pollIntervalMs: number },
): Promise<DelegatedTaskOutcome | 'not-found' | null> {
  let task: Awaited<ReturnType<TaskAccess['getTask']>>;
  try {
    task = await access.getTask(taskId);
  } catch (error) {
    return isGone(error) ? 'not-found' : null;
  }
  if (!task.isTerminal) return null;
  const artifacts = withAnswerFile(taskId, task.capabilityId, task.artifacts);
  const wantedArtifact = artifacts.find((artifact) => artifact.artifactId === artifactId);
  if (!isTextualArtifactType(wantedArtifact?.artifactType)) return { answerText: '', artifacts };
  const end = await followTask({
    access,
    taskId,
    handlers: NO_HANDLERS,
    clock,
    deadlineMs: TEXT_TIMEOUT_MS,
    pollIntervalMs,
  });
  return end.knownFrom === 'events' && access.isSignedIn() ? { answerText: textOf(end), artifacts } : null;
}
