// Decides whether one tool call of the agent may run: it may, it may not, or the user is asked. Everybody asks here:
// the tools of the host, the engine for its own, and its guard before each call.
import type { DshAccessMode } from '../../../src/services/dsh/accessMode.ts';
import { isLocalWorkspaceAutoAllowTool } from '../../../src/services/dsh/autoAllowList.ts';
import { isRecord, ownValue } from '../../../src/services/dsh/text.ts';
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
    /** The tier under which the session's running turn was accepted. */
    currentFor?(sessionId: string): DshAccessMode;
  };
}

export type PermissionBroker = ReturnType<typeof createPermissionBroker>;

export const DOCUMENT_CAPABILITY_TOOL_ID = 'document_capability';
const ELEMENT_INDICTMENT_TOOL_ID = 'element_indictment';

/** Tools that work for the user's question alone and take nothing of his files along. */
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

/** The action with which a tool writes a new file. It is asked about apart from what the tool does otherwise. */
const WRITING_ACTIONS: Readonly<Record<string, string>> = {
  [DOCUMENT_CAPABILITY_TOOL_ID]: 'generate',
  [ELEMENT_INDICTMENT_TOOL_ID]: 'render',
};

function writingActionOf({ toolId, arguments: toolArguments }: ClientToolRequest): string | undefined {
  const writingAction = ownValue(WRITING_ACTIONS, toolId);
  return isRecord(toolArguments) && toolArguments.action === writingAction ? writingAction : undefined;
}

/** Tools of the host that write into the workspace, as far as the access tier lets them. */
function isWorkspaceWriting(toolId: string, action: string | undefined): boolean {
  return (
    toolId === DOCUMENT_CAPABILITY_TOOL_ID ||
    (toolId === ELEMENT_INDICTMENT_TOOL_ID && action === WRITING_ACTIONS[toolId])
  );
}

/** A consent to write is never kept for later calls. */
export function isLocalWriteCapability(toolId: string, action?: string): boolean {
  return DSH_FS_WRITE_TOOL_IDS.includes(toolId) || isWorkspaceWriting(toolId, action);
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
      (isEgress ? null : harmlessKindOf(toolId)) ??
      (isWorkspaceWriting(toolId, action) ? findAllowingTier(sessionId) : null);
    return via === null ? { kind: 'ask', capabilityKey } : { kind: 'allow', via, capabilityKey };
  }

  function findAllowingTier(sessionId: string): AllowedVia | null {
    const tier = accessMode?.currentFor?.(sessionId) ?? accessMode?.current();
    if (tier === 'full') return 'mode-full-access';
    return tier === 'workspace-write' ? 'mode-workspace-write' : null;
  }

  return { grants, decide };
}

function harmlessKindOf(toolId: string): AllowedVia | null {
  if (isLocalWorkspaceAutoAllowTool(toolId)) return 'read-only-workspace';
  return BASIC_CAPABILITY_DIRECT_TOOL_IDS.includes(toolId) ? 'basic-capability' : null;
}
