// Grants: permissions that the user gave for more than one tool call. Grants for a session are lost when the
// application quits. Grants for a workspace are stored. Each grant is for one tool. If the tool sends file content
// away, the grant covers only one kind of content, such as excerpts.
import { isOneOf } from '#shared/protocol/guards.ts';
import { isFilled, isRecord } from '#shared/simpleValues.ts';
import type { ApprovalGrantStore } from '../../localWorkspace/access.ts';

/** A tool call for which a grant is looked up or recorded. */
export interface GrantCapabilitySource {
  readonly sessionId?: string;
  readonly toolId: string;
  readonly action?: string;
  readonly dataEgress?: { readonly contentClass?: 'none' | 'metadata' | 'excerpt' | 'full-content' };
}

export interface GrantCheckResult {
  readonly hit: boolean;
  /** What the grant that was found is valid for. This isn't the access tier. */
  readonly tier: 'session' | 'workspace' | null;
  /** Empty if the call is invalid and must be denied. */
  readonly capabilityKey: string;
}

export interface ApprovalGrantsDeps {
  readonly workspaceStore?: ApprovalGrantStore;
  readonly workspaceContext?: {
    /** Returns null or throws while nobody is signed in. */
    ownerScope(): string | null;
    /** The workspace in which the session works. */
    activeWorkspaceId(sessionId: string): string | null;
  };
  /** Returns the session that a sub-agent works for: the sub-agent uses the grants of that session. */
  readonly askingSessionOf?: (sessionId: string) => string;
}

export type ApprovalGrants = ReturnType<typeof createApprovalGrants>;

/** Stands for the engine's tools `write` and `edit` in the keys of grants. */
export const FS_WRITE_CAPABILITY_TOOL_ID = 'fs_write';
export const DSH_FS_WRITE_TOOL_IDS: readonly string[] = Object.freeze(['write', 'edit']);

const KEY_PART = /^[A-Za-z0-9._-]{1,64}$/;
const EGRESS_CLASSES = ['metadata', 'excerpt', 'full-content'] as const;

type WithEgress = Pick<GrantCapabilitySource, 'dataEgress'>;

/** Returns which kind of file content the call sends away from this computer. Null if nothing is sent. */
function egressClassOf({ dataEgress }: WithEgress): (typeof EGRESS_CLASSES)[number] | null {
  const contentClass = isRecord(dataEgress) ? dataEgress.contentClass : null;
  return isOneOf(contentClass, EGRESS_CLASSES) ? contentClass : null;
}

export function hasEgressContentClass(source: WithEgress): boolean {
  return egressClassOf(source) !== null;
}

/** Returns the key under which a grant for such calls is stored. Null if the call is invalid and must be denied. */
export function approvalCapabilityKey(source: GrantCapabilitySource): string | null {
  const { toolId, action, dataEgress } = source;
  if (!KEY_PART.test(toolId) || (action && !KEY_PART.test(action))) return null;
  const keyParts = ['tool', DSH_FS_WRITE_TOOL_IDS.includes(toolId) ? FS_WRITE_CAPABILITY_TOOL_ID : toolId];
  if (action) keyParts.push(action);
  const egressClass = egressClassOf(source);
  if (egressClass !== null) keyParts.push('egress', egressClass);
  else if (isRecord(dataEgress) && (dataEgress.contentClass ?? 'none') !== 'none') return null;
  return keyParts.join(':');
}

export function createApprovalGrants(deps: ApprovalGrantsDeps = {}) {
  const { workspaceStore, workspaceContext, askingSessionOf = (sessionId) => sessionId } = deps;
  /** The keys of the granted calls, by session. */
  const keysBySession = new Map<string, Set<string>>();

  /**
   * Calls `use` for the session's workspace. Returns null if the workspace or its owner is unknown, or if `use` throws.
   */
  function withWorkspace<T>(
    sessionId: string,
    use: (store: ApprovalGrantStore, scope: { ownerScope: string; workspaceId: string }) => T,
  ): T | null {
    try {
      const ownerScope = workspaceContext?.ownerScope();
      const workspaceId = workspaceContext?.activeWorkspaceId(sessionId);
      return workspaceStore && ownerScope && workspaceId
        ? use(workspaceStore, { ownerScope, workspaceId })
        : null;
    } catch {
      return null;
    }
  }

  /** Returns how many grants were removed. */
  function clearSession(sessionId: string): number {
    const count = keysBySession.get(sessionId)?.size ?? 0;
    keysBySession.delete(sessionId);
    return count;
  }

  return {
    check(source: GrantCapabilitySource): GrantCheckResult {
      const { sessionId = '' } = source;
      const capabilityKey = approvalCapabilityKey(source);
      if (capabilityKey === null) return { hit: false, tier: null, capabilityKey: '' };
      if (keysBySession.get(askingSessionOf(sessionId))?.has(capabilityKey))
        return { hit: true, tier: 'session', capabilityKey };
      const isStored = withWorkspace(sessionId, (store, scope) =>
        store.hasWorkspaceApprovalGrant({ ...scope, capabilityKey }),
      );
      return { hit: isStored === true, tier: isStored ? 'workspace' : null, capabilityKey };
    },

    recordSessionGrant(source: GrantCapabilitySource): boolean {
      const capabilityKey = approvalCapabilityKey(source);
      if (capabilityKey === null || !isFilled(source.sessionId)) return false;
      const askingSessionId = askingSessionOf(source.sessionId);
      keysBySession.set(
        askingSessionId,
        (keysBySession.get(askingSessionId) ?? new Set()).add(capabilityKey),
      );
      return true;
    },

    recordWorkspaceGrant(source: GrantCapabilitySource): boolean {
      const { sessionId = '', toolId } = source;
      const capabilityKey = approvalCapabilityKey(source);
      if (capabilityKey === null) return false;
      const contentClass = egressClassOf(source) ?? 'local-only';
      const stored = withWorkspace(sessionId, (store, scope) =>
        store.upsertWorkspaceApprovalGrant({ ...scope, capabilityKey, toolName: toolId, contentClass }),
      );
      return stored !== null;
    },

    clearSession,
    clearAllSessions: (): number =>
      [...keysBySession.keys()].reduce((sum, sessionId) => sum + clearSession(sessionId), 0),
  };
}
