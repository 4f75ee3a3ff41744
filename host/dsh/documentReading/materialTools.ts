// Shared by the tools that read files, mask files and fill in court forms: what they need from the application, and how
// they find files, stop early, and save new documents.
import type { WorkspaceFileRef } from '#shared/workspaceResourceRef.ts';
import type { Clock } from '../../common/clock.ts';
import { getLocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import type { CallScope, DocumentToolDeps } from '../documentWorker/documentTool.ts';
import { type SavedDocument, saveAsNewFile } from '../documentWorker/saveDocument.ts';
import { resolveTurnResource, TURN_RESOURCE_PATTERN } from '../documentWorker/turnResource.ts';
import type { DesensitizeTurnSettings } from '../fileDesensitization/turnSettings.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import { refuse } from './request.ts';

export interface MaterialToolDeps extends DocumentToolDeps {
  /** Called for each call of these tools. From then on, the running turn can't give tasks to the cloud agent. */
  noteLocalTool(sessionId: string): void;
  /** Returns the user's settings for masking files in the running turn, or null if there are none. */
  settingsOf(sessionId: string): DesensitizeTurnSettings | null;
  /** Called when a masked copy has been saved in the workspace. */
  onMaskedCopySaved?(sessionId: string): void;
  /** The folder for drafts of court forms. Empty if drafts can't be saved. */
  draftFolder(): string;
  readonly clock?: Clock;
}

/**
 * Returns a reference to a file. `resource` is the number of an attached file, such as r1, or else the file's id.
 * Returns null if no attached file has this number.
 */
export function resolveFileRef(
  { resourceContextStore }: Pick<MaterialToolDeps, 'resourceContextStore'>,
  sessionId: string,
  workspaceId: string,
  resource: string,
): WorkspaceFileRef | null {
  return TURN_RESOURCE_PATTERN.test(resource)
    ? resolveTurnResource(resourceContextStore, sessionId, resource)
    : { workspaceId, fileId: resource };
}

/**
 * Call this after waiting for something. Returns a refusal if the call's user has signed out or nobody waits for the
 * answer any more. Returns null if the call can go on.
 */
export function refusalAfterWait(
  { ownerScope }: Pick<MaterialToolDeps, 'ownerScope'>,
  scope: CallScope | null,
  isAbandonedByAll: () => boolean,
): ToolEndpointOutcome | null {
  if (scope !== null && ownerScope() !== scope.ownerScope) return refuse('UNAVAILABLE');
  return isAbandonedByAll() ? refuse('CANCELLED') : null;
}

export interface CreatedDocument {
  readonly scope: CallScope | null;
  readonly sessionId: string;
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** Saves a new document at the top of the workspace folder, and reports it. Returns null if there is no workspace. */
export async function saveAndReportDocument(
  { onFileWritten }: Pick<MaterialToolDeps, 'onFileWritten'>,
  { scope, sessionId, name, bytes }: CreatedDocument,
): Promise<SavedDocument | null> {
  if (scope === null || getLocalWorkspaceAccess() === null) return null;
  const saved = await saveAsNewFile({ ...scope, sessionId, name: name.replace(/[/\\]/g, ' '), bytes });
  const { fileId, fileName } = saved;
  const { workspaceId } = scope;
  try {
    onFileWritten?.({ sessionId, workspaceId, fileId, fileName, size: bytes.length });
  } catch {
    // The file is saved, so a failed report must not make the call fail.
  }
  return saved;
}

/** File names on Windows can't contain colons. */
export const replaceColons = (name: string): string => name.replaceAll(':', ' ');
