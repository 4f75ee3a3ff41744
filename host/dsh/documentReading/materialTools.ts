// What the tools that work through the user's material need of the application, how they find a file, when they give up,
// and where they put what they have made.
import type { WorkspaceFileRef } from '../../../src/services/dsh/workspaceResourceRef.ts';
import type { Clock } from '../../common/clock.ts';
import { getLocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import type { CallScope, DocumentToolDeps } from '../documentWorker/documentTool.ts';
import { type SavedDocument, saveDocument } from '../documentWorker/saveDocument.ts';
import { resolveTurnResource, TURN_RESOURCE_PATTERN } from '../documentWorker/turnResource.ts';
import type { DesensitizeTurnSettings } from '../fileDesensitization/turnSettings.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import { refuse } from './request.ts';

export interface MaterialToolDeps extends DocumentToolDeps {
  /** The turn works on this computer, so nothing of it goes to the cloud agent. */
  noteLocalTool(sessionId: string): void;
  /** What the user has set for masking in this turn. */
  settingsOf(sessionId: string): DesensitizeTurnSettings | null;
  /** Called once it lies in the workspace. */
  noteMaskedCopy?(sessionId: string): void;
  /** Where drafts of pleadings are kept; empty where there is no such place. */
  draftFolder(): string;
  readonly clock?: Clock;
}

/** An attached file by its number, any other by its id. */
export function fileRefOf(
  { resourceContextStore }: Pick<MaterialToolDeps, 'resourceContextStore'>,
  sessionId: string,
  workspaceId: string,
  resource: string,
): WorkspaceFileRef | null {
  return TURN_RESOURCE_PATTERN.test(resource)
    ? resolveTurnResource(resourceContextStore, sessionId, resource)
    : { workspaceId, fileId: resource };
}

/** Ends a call that has waited, where its user has left or nobody wants its result any more. */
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

/** Puts what a call has made at the top of its workspace. Null where there is no workspace to put it into. */
export async function saveAndReportDocument(
  { onFileWritten }: Pick<MaterialToolDeps, 'onFileWritten'>,
  { scope, sessionId, name, bytes }: CreatedDocument,
): Promise<SavedDocument | null> {
  if (scope === null || getLocalWorkspaceAccess() === null) return null;
  const saved = await saveDocument({ ...scope, name: name.replace(/[/\\]/g, ' '), bytes });
  const { fileId, fileName } = saved;
  const { workspaceId } = scope;
  try {
    onFileWritten?.({ sessionId, workspaceId, fileId, fileName, size: bytes.length });
  } catch {
    // The file is there, and will be seen with the next look at the folder.
  }
  return saved;
}

/** Windows takes a colon for the beginning of something else than a name. */
export const replaceColons = (name: string): string => name.replaceAll(':', ' ');
