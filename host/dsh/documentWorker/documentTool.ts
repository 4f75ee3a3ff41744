// Shared by the tools that work on the user's documents: what they need from the application, for which user and
// workspace a call works, and the HTTP statuses of their errors.
import type { WorkspacePushPayload } from '#shared/workspaceRequests.ts';
import { ownerScopeOf } from '../../localWorkspace/access.ts';
import type { ResourceContextStore } from '../resourceContext/index.ts';
import type { ToolAuthority } from '../tools/authorizeToolCall.ts';
import type { LogDelegate } from './logger.ts';
import type { DocumentWorkerSource } from './sharedManager.ts';

export type DocumentFileWritten = WorkspacePushPayload<'onDshFileWritten'>;

export interface DocumentToolDeps extends ToolAuthority {
  /** Null while nobody is signed in. */
  ownerScope(): string | null;
  /** The workspace in which the session's question was asked, or else the open workspace. Null if there is neither. */
  activeWorkspaceId(sessionId: string): string | null;
  /** Needed to find attached files by their numbers: r1, r2 and so on. */
  readonly resourceContextStore?: Pick<ResourceContextStore, 'findLatestBySession'>;
  readonly getWorker: DocumentWorkerSource;
  onFileWritten?(written: DocumentFileWritten): void;
  readonly logger?: LogDelegate;
}

/** The user and the workspace for which a tool call works. Determined once, when the call begins. */
export interface CallScope {
  readonly ownerScope: string;
  readonly workspaceId: string;
}

/** Returns null if nobody is signed in or no workspace is open. */
export function callScopeOf(
  deps: Pick<DocumentToolDeps, 'ownerScope' | 'activeWorkspaceId'>,
  sessionId: string,
): CallScope | null {
  const ownerScope = ownerScopeOf(deps);
  const workspaceId = deps.activeWorkspaceId(sessionId);
  return ownerScope && workspaceId ? { ownerScope, workspaceId } : null;
}

/**
 * The HTTP status for each reason to refuse a call. A tool's error code is its own prefix and the reason, such as
 * `DOCUMENT_TOOL_NOT_FOUND`.
 */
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
