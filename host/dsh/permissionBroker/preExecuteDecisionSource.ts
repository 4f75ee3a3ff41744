// Who decides about the engine's tool calls before they run. The host's own tools are let through here: their
// services ask for consent themselves once the call arrives.
import { createSlot } from '../../common/sharedSlot.ts';
import type { BrokerDecision, ClientToolRequest } from './toolDecision.ts';

export interface PreExecuteDecisionSource {
  decide(request: ClientToolRequest): BrokerDecision;
}

const decisionSource = createSlot<PreExecuteDecisionSource>('first');
export const registerSharedPreExecuteDecisionSource = decisionSource.register;
export const getSharedPreExecuteDecisionSource = decisionSource.get;

export const MAIN_OWNED_TOOL_IDS: readonly string[] = Object.freeze([
  'workspace_read',
  'workspace_list',
  'workspace_search',
  'cloud_delegate',
  'spawn_agent',
  'document_capability',
  'document_reading',
  'document_writing',
  'contract_review',
  'case_retrospective',
  'case_prediction',
  'evidence_organization',
  'element_indictment',
  'file_desensitization',
  'web_search',
  'kb_search',
  'legal_retrieval',
  'case_search',
  'load_skill',
]);

export function isMainOwnedTool(toolId: string): boolean {
  return MAIN_OWNED_TOOL_IDS.includes(toolId);
}

export function admitMainOwnedToolDecision(
  request: ClientToolRequest,
  fallback: PreExecuteDecisionSource['decide'],
): BrokerDecision {
  if (request.runtimeOwner !== 'dsh_pc' || !isMainOwnedTool(request.toolId)) return fallback(request);
  return { kind: 'allow', via: 'main-owned-admission', capabilityKey: `tool:${request.toolId}` };
}
