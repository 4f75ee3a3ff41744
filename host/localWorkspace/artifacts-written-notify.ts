// Tells the page that the host has written files into a shared workspace. The page then copies them to the cloud.
import { isRecord, textOrEmpty } from '#shared/simpleValues.ts';
import type { WorkspacePushPayload } from '#shared/workspaceRequests.ts';

type ArtifactsWrittenPayload = WorkspacePushPayload<'onArtifactsWritten'>;

/** Returns null if the workspace isn't shared, or if an id or all file names are missing. */
export function buildArtifactsWrittenPayload({
  workspace,
  ownerScope,
  names,
}: {
  readonly workspace: unknown;
  readonly ownerScope: string;
  readonly names: unknown;
}): ArtifactsWrittenPayload | null {
  if (!isRecord(workspace) || workspace.shared === false) return null;
  const payload = {
    localWorkspaceId: toTrimmedText(workspace.id),
    conversationWorkspaceId: toTrimmedText(workspace.conversation_workspace_id),
    ownerScope: toTrimmedText(ownerScope),
    names: [names].flat().map(toTrimmedText).filter(Boolean),
  };
  return Object.values(payload).every((value) => value.length > 0) ? payload : null;
}

/**
 * Sends the page a notice about the files. Returns false if no notice is needed, for example because the workspace
 * isn't shared, or if an error occurs.
 */
export function notifyArtifactsWritten({
  findWorkspaceById,
  ownerScope,
  workspaceId,
  names,
  broadcast,
}: {
  readonly findWorkspaceById: (request: { ownerScope: string; workspaceId: string }) => unknown;
  readonly ownerScope: string;
  readonly workspaceId: string;
  readonly names: unknown;
  readonly broadcast: (payload: ArtifactsWrittenPayload) => void;
}): boolean {
  try {
    const id = toTrimmedText(workspaceId);
    if (id === '') return false;
    const workspace = findWorkspaceById({ ownerScope, workspaceId: id });
    const payload = buildArtifactsWrittenPayload({ workspace, ownerScope, names });
    if (payload === null) return false;
    broadcast(payload);
    return true;
  } catch {
    return false;
  }
}

function toTrimmedText(value: unknown): string {
  return textOrEmpty(value).trim();
}
