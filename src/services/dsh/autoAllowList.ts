// The workspace tools that may run without asking the user, and the kinds of operation that must never be allowed
// automatically.
import { isOneOf } from './protocol/guards.ts';

export const LOCAL_WORKSPACE_AUTO_ALLOW_TOOL_IDS = Object.freeze([
  'workspace_read',
  'workspace_list',
  'workspace_search',
] as const);

export const LOCAL_WORKSPACE_HARD_GATES = Object.freeze([
  'data-egress',
  'paid-cloud-confirm',
  'out-of-boundary',
  'credential-system-account',
  'external-side-effects',
  'unrecoverable-delete',
  'unknown-capability',
] as const);

export function isLocalWorkspaceAutoAllowTool(toolId: unknown): boolean {
  return isOneOf(toolId, LOCAL_WORKSPACE_AUTO_ALLOW_TOOL_IDS);
}
