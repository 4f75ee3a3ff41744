// What the tools that work through the user's material need of the application, how they find a file, and where they put
// what they have made.
import type { WorkspaceFileRef } from '../../../src/services/dsh/workspaceResourceRef.ts';
import type { Clock } from '../../common/clock.ts';
import { getLocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import type { LogDelegate } from '../documentWorker/logger.ts';
import { type SavedDocument, saveDocument } from '../documentWorker/saveDocument.ts';
import type { DocumentWorkerSource } from '../documentWorker/sharedManager.ts';
import { resolveTurnResource, TURN_RESOURCE_PATTERN } from '../documentWorker/turnResource.ts';
import type { DesensitizeTurnSettings } from '../fileDesensitization/turnSettings.ts';
import type { ResourceContextStore } from '../resourceContext/index.ts';
import type { ToolAuthority } from '../tools/authorizeToolCall.ts';

export interface MaterialToolDeps extends ToolAuthority {
  /** Null while nobody is signed in. */
  ownerScope(): string | null;
  /** The workspace in which the session was asked; null where none is open. */
  workspaceOf(sessionId: string): string | null;
  readonly contextStore: Pick<ResourceContextStore, 'findLatestBySession'>;
  readonly getWorker: DocumentWorkerSource;
  /** The turn works on this computer, so nothing of it goes to the cloud agent. */
  noteLocalTool(sessionId: string): void;
  /** What the user has set for masking in this turn. */
  settingsOf(sessionId: string): DesensitizeTurnSettings | null;
  /** Where drafts of pleadings are kept; empty where there is no such place. */
  draftFolder(): string;
  onFileWritten(written: {
    readonly sessionId: string;
    readonly workspaceId: string;
    readonly fileId: string;
    readonly fileName: string;
    readonly size: number;
  }): void;
  readonly logger?: LogDelegate;
  readonly clock?: Clock;
}

/** For whom and where a call works: asked once at its start. */
export interface Place {
  readonly ownerScope: string;
  readonly workspaceId: string;
}

/** Null while nobody is signed in or no workspace is open. */
export function placeOf(
  { ownerScope, workspaceOf }: Pick<MaterialToolDeps, 'ownerScope' | 'workspaceOf'>,
  sessionId: string,
): Place | null {
  const place = { ownerScope: ownerScope() ?? '', workspaceId: workspaceOf(sessionId) ?? '' };
  return place.ownerScope && place.workspaceId ? place : null;
}

/** An attached file by its number, any other by its id. */
export function materialOf(
  { contextStore }: Pick<MaterialToolDeps, 'contextStore'>,
  sessionId: string,
  workspaceId: string,
  resource: string,
): WorkspaceFileRef | null {
  return TURN_RESOURCE_PATTERN.test(resource)
    ? resolveTurnResource(contextStore, sessionId, resource)
    : { workspaceId, fileId: resource };
}

/** Puts what a call has made into its workspace. Null where there is no workspace to put it into. */
export async function keepDocument(
  { onFileWritten }: Pick<MaterialToolDeps, 'onFileWritten'>,
  { place, sessionId, name, bytes }: DocumentToKeep,
): Promise<SavedDocument | null> {
  if (place === null || getLocalWorkspaceAccess() === null) return null;
  const saved = await saveDocument({ ...place, name, bytes });
  const { fileId, fileName } = saved;
  const { workspaceId } = place;
  try {
    onFileWritten({ sessionId, workspaceId, fileId, fileName, size: bytes.length });
  } catch {
    // The file is there, and will be seen with the next look at the folder.
  }
  return saved;
}

export interface DocumentToKeep {
  readonly place: Place | null;
  readonly sessionId: string;
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** Windows takes a colon for the beginning of something else than a name. */
export const withoutColons = (name: string): string => name.replaceAll(':', ' ');
