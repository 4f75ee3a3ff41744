// Tools of the local workspace that may run without asking, and the kinds of call that no such rule lets through.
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
