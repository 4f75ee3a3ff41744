// What the tools that work on the user's documents have in common: what they need of the application, for whom and where
// a call works, and the statuses of their refusals.
import type { WorkspacePushPayload } from '../../../src/services/dsh/workspaceRequests.ts';
import { ownerScopeOf } from '../../localWorkspace/access.ts';
import type { ResourceContextStore } from '../resourceContext/index.ts';
import type { ToolAuthority } from '../tools/authorizeToolCall.ts';
import type { LogDelegate } from './logger.ts';
import type { DocumentWorkerSource } from './sharedManager.ts';

export type DocumentFileWritten = WorkspacePushPayload<'onDshFileWritten'>;

export interface DocumentToolDeps extends ToolAuthority {
  /** Null while nobody is signed in. */
  ownerScope(): string | null;
  /** The workspace in which the session was asked; null where none is open. */
  activeWorkspaceId(sessionId: string): string | null;
  /** Without it no attached file is found by its number. */
  readonly resourceContextStore?: Pick<ResourceContextStore, 'findLatestBySession'>;
  readonly getWorker: DocumentWorkerSource;
  onFileWritten?(written: DocumentFileWritten): void;
  readonly logger?: LogDelegate;
}

/** For whom and where a call works: asked once at its start. */
export interface CallScope {
  readonly ownerScope: string;
  readonly workspaceId: string;
}

/** Null while nobody is signed in or no workspace is open. */
export function callScopeOf(
  deps: Pick<DocumentToolDeps, 'ownerScope' | 'activeWorkspaceId'>,
  sessionId: string,
): CallScope | null {
  const ownerScope = ownerScopeOf(deps);
  const workspaceId = deps.activeWorkspaceId(sessionId);
  return ownerScope && workspaceId ? { ownerScope, workspaceId } : null;
}

/** By the ends of the tools' codes. */
export const DOCUMENT_REFUSAL_STATUSES = {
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
