// Decides whether a tool call of the agent is allowed, is denied, or needs the user's permission. Used for the host's
// tools and for the engine's own tools.
import type { DshAccessMode } from '#shared/accessMode.ts';
import { isLocalWorkspaceAutoAllowTool } from '#shared/autoAllowList.ts';
import { isRecord, ownValue } from '#shared/simpleValues.ts';
import {
  type ApprovalGrants,
  approvalCapabilityKey,
  DSH_FS_WRITE_TOOL_IDS,
  hasEgressContentClass,
} from './approvalGrants.ts';
import type { AllowedVia, BrokerDecision, ClientToolRequest } from './toolDecision.ts';

export interface PermissionBrokerDeps {
  readonly grants: ApprovalGrants;
  readonly accessMode?: {
    current(): DshAccessMode;
    /** The tier that applied when the prompt of the session's running turn was accepted. */
    currentFor?(sessionId: string): DshAccessMode;
  };
}

export type PermissionBroker = ReturnType<typeof createPermissionBroker>;

export const DOCUMENT_CAPABILITY_TOOL_ID = 'document_capability';
const ELEMENT_INDICTMENT_TOOL_ID = 'element_indictment';

/** Tools that may run without asking the user, unless they send file content away. */
export const BASIC_CAPABILITY_DIRECT_TOOL_IDS: readonly string[] = Object.freeze([
  'web_search',
  'kb_search',
  'legal_retrieval',
  'cloud_delegate',
  'spawn_agent',
  'load_skill',
  'case_search',
  'file_desensitization',
]);

/** For each tool, an action that creates a file. */
const WRITING_ACTIONS: Readonly<Record<string, string>> = {
  [DOCUMENT_CAPABILITY_TOOL_ID]: 'generate',
  [ELEMENT_INDICTMENT_TOOL_ID]: 'render',
};

function writingActionOf({ toolId, arguments: toolArguments }: ClientToolRequest): string | undefined {
  const writingAction = ownValue(WRITING_ACTIONS, toolId);
  return isRecord(toolArguments) && toolArguments.action === writingAction ? writingAction : undefined;
}

/**
 * True for calls of the host's tools that can write into the workspace. If the access tier allows writing, the user
 * isn't asked.
 */
function canWriteToWorkspace(toolId: string, action: string | undefined): boolean {
  return (
    toolId === DOCUMENT_CAPABILITY_TOOL_ID ||
    (toolId === ELEMENT_INDICTMENT_TOOL_ID && action === WRITING_ACTIONS[toolId])
  );
}

/**
 * True for calls of file and document tools that can write. Unless the call only reads a file, its card doesn't offer
 * to allow later calls.
 */
export function isLocalWriteCapability(toolId: string, action?: string): boolean {
  return DSH_FS_WRITE_TOOL_IDS.includes(toolId) || canWriteToWorkspace(toolId, action);
}

export function createPermissionBroker({ grants, accessMode }: PermissionBrokerDeps) {
  function decide(request: ClientToolRequest): BrokerDecision {
    const { runtimeOwner, sessionId, toolId, dataEgress } = request;
    if (runtimeOwner !== 'dsh_pc') return { kind: 'deny', reason: 'runtime-owner-unsupported' };
    const action = writingActionOf(request);
    const isEgress = hasEgressContentClass(request);
    const isWrite = !isEgress && isLocalWriteCapability(toolId, action);
    const { tier: grantTier, capabilityKey } = isWrite
      ? { tier: null, capabilityKey: approvalCapabilityKey({ toolId, action, dataEgress }) }
      : grants.check({ sessionId, toolId, dataEgress });
    if (!capabilityKey) return { kind: 'deny', reason: 'invalid-capability' };
    if (grantTier) return { kind: 'allow', via: `${grantTier}-grant`, capabilityKey };
    const via =
      (isEgress ? null : findAllowingRule(toolId)) ??
      (canWriteToWorkspace(toolId, action) ? findAllowingTier(sessionId) : null);
    return via === null ? { kind: 'ask', capabilityKey } : { kind: 'allow', via, capabilityKey };
  }

  function findAllowingTier(sessionId: string): AllowedVia | null {
    const tier = accessMode?.currentFor?.(sessionId) ?? accessMode?.current();
    if (tier === 'full') return 'mode-full-access';
    return tier === 'workspace-write' ? 'mode-workspace-write' : null;
  }

  return { grants, decide };
}

function findAllowingRule(toolId: string): AllowedVia | null {
  if (isLocalWorkspaceAutoAllowTool(toolId)) return 'read-only-workspace';
  return BASIC_CAPABILITY_DIRECT_TOOL_IDS.includes(toolId) ? 'basic-capability' : null;
}
