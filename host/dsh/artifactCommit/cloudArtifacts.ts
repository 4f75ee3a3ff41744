// Decides how the results of cloud tasks are stored as files in the engine's sandbox. After that, the host treats these
// files as if the engine had presented them. Each task counts as a turn of its own.
import { isTextualArtifactType } from '#shared/delegationQuality.ts';
import { CLOUD_TASK_TURN_PREFIX } from '#shared/protocol/bridgeTables.ts';
import { textOrEmpty, toText, utf8Size } from '#shared/simpleValues.ts';
import { sanitizeDisplayName } from '#shared/workspaceResourceRef.ts';
import { ARTIFACT_MAX_TEXT_BYTES } from './candidates.ts';
import { MEDIA_TYPE_BY_EXTENSION } from './fileTypes.ts';

export { isTextualArtifactType as isCloudArtifactTextualType };

export const CLOUD_ARTIFACT_STAGE_MAX_TEXT_BYTES = ARTIFACT_MAX_TEXT_BYTES;
const STAGING_FOLDER = 'cloud-artifacts';
const MAX_PATH_PART_LENGTH = 64;

export interface CloudArtifactStageKeys {
  readonly turnId: string;
  readonly turnNumber: number;
  readonly presentedEventSeq: number;
  /** The index of the artifact in the task's list of artifacts. */
  readonly presentedFileIndex: number;
  readonly callId: string;
}

export function cloudArtifactStageKeys({
  taskId,
  artifactIndex,
}: {
  readonly sessionId?: string;
  readonly taskId: string;
  readonly artifactIndex: number;
}): CloudArtifactStageKeys {
  const taskKey = toPathPart(taskId).slice(0, MAX_PATH_PART_LENGTH);
  return {
    turnId: CLOUD_TASK_TURN_PREFIX + taskKey,
    turnNumber: 0,
    presentedEventSeq: 0,
    presentedFileIndex: Math.max(0, Math.floor(Number(artifactIndex)) || 0),
    callId: `cloud-${taskKey}`,
  };
}

export type CloudArtifactStagePlan =
  | {
      readonly ok: true;
      readonly fileName: string;
      readonly content: string;
      readonly mediaType: string;
      readonly description: string;
    }
  | {
      readonly ok: false;
      readonly code: 'unsupported-artifact-type' | 'empty-content' | 'content-too-large';
    };

/**
 * Returns the name and content of the Markdown file for a text artifact. Returns an error code if the artifact isn't a
 * text, is empty or is too long.
 */
export function buildCloudArtifactStagePlan({
  artifactId,
  title,
  artifactType,
  answerText,
}: {
  readonly artifactId: string;
  readonly title?: unknown;
  readonly artifactType: unknown;
  readonly answerText: unknown;
}): CloudArtifactStagePlan {
  if (!isTextualArtifactType(artifactType)) return { ok: false, code: 'unsupported-artifact-type' };
  const content = textOrEmpty(answerText).trim();
  if (content === '') return { ok: false, code: 'empty-content' };
  if (utf8Size(content) > CLOUD_ARTIFACT_STAGE_MAX_TEXT_BYTES)
    return { ok: false, code: 'content-too-large' };
  // Windows can't save a name with a colon.
  const name = sanitizeDisplayName(toText(title ?? artifactId).replaceAll(':', ' '));
  return {
    ok: true,
    fileName: ensureEnding(name || 'hollarvine-result', '.md'),
    content,
    mediaType: MEDIA_TYPE_BY_EXTENSION['.md'],
    description: 'Hollarvine 云端委托产物',
  };
}

export function ensureEnding(title: string, ending: string): string {
  return title.toLowerCase().endsWith(ending.toLowerCase()) ? title : title + ending;
}

/** Returns a path relative to the sandbox. */
export function cloudArtifactBinaryStagingPath(
  taskId: string,
  artifactId: string,
  extension: string,
): string {
  const [task, artifact] = [taskId, artifactId].map((id) => toPathPart(id).slice(0, MAX_PATH_PART_LENGTH));
  return `${STAGING_FOLDER}/${task}-${artifact}${extension.startsWith('.') ? '' : '.'}${extension}`;
}

/** Returns a path relative to the sandbox. */
export function cloudArtifactTextStagingPath(taskId: string, artifactId: string): string {
  return `${STAGING_FOLDER}/${toPathPart(taskId)}-${toPathPart(artifactId)}.md`;
}

function toPathPart(id: string): string {
  return id.replace(/[^A-Za-z0-9._-]/g, '');
}
