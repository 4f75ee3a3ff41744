// What the tools that work on the user's documents have in common: what they need of the application, for whom and where
// a call works, and the statuses of their refusals.
import type { WorkspaceNews } from '../../../src/services/dsh/workspaceRequests.ts';
import type { ResourceContextStore } from '../resourceContext/index.ts';
import type { ToolAuthority } from '../tools/authorizeToolCall.ts';
import type { LogDelegate } from './logger.ts';
import type { DocumentWorkerSource } from './sharedManager.ts';

export type DocumentFileWritten = WorkspaceNews<'onDshFileWritten'>;

export interface DocumentToolDeps extends ToolAuthority {
  /** Null while nobody is signed in. */
  ownerScope(): string | null;
  /** The workspace in which the session was asked; null where none is open. */
  workspaceOf(sessionId: string): string | null;
  readonly contextStore: Pick<ResourceContextStore, 'findLatestBySession'>;
  readonly getWorker: DocumentWorkerSource;
  onFileWritten(written: DocumentFileWritten): void;
  readonly logger?: LogDelegate;
}

/** For whom and where a call works: asked once at its start. */
export interface Place {
  readonly ownerScope: string;
  readonly workspaceId: string;
}

/** Null while nobody is signed in or no workspace is open. */
export function placeOf(
  { ownerScope, workspaceOf }: Pick<DocumentToolDeps, 'ownerScope' | 'workspaceOf'>,
  sessionId: string,
): Place | null {
  const place = { ownerScope: ownerScope() ?? '', workspaceId: workspaceOf(sessionId) ?? '' };
  return place.ownerScope && place.workspaceId ? place : null;
}

/** By the ends of the tools' codes. */
export const DOCUMENT_REFUSALS = {
  UNAUTHENTICATED: 401,
  BAD_REQUEST: 400,
  DENIED: 403,
  REJECTED: 403,
  UNAVAILABLE: 503,
  NOT_FOUND: 404,
  FORBIDDEN: 403,
  UNSUPPORTED: 415,
  TOO_LARGE: 413,
  VERSION_MISMATCH: 409,
  WORKER_FAILED: 500,
  CANCELLED: 499,
} as const;
