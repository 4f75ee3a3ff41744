// Decides whether the engine may start a tool call. The host's own tools are allowed here, because they ask for
// permission themselves when the host gets the call.
import { createSlot } from '../../common/sharedSlot.ts';
import type { HostToolId } from '../tools/toolFaces.ts';
import type { BrokerDecision, ClientToolRequest } from './toolDecision.ts';

export interface PreExecuteDecisionSource {
  decide(request: ClientToolRequest): BrokerDecision;
}

const decisionSource = createSlot<PreExecuteDecisionSource>('first');
export const registerSharedPreExecuteDecisionSource = decisionSource.register;
export const getSharedPreExecuteDecisionSource = decisionSource.get;
/** For tests: removes the registered source, so that another source can be registered. */
export const resetSharedPreExecuteDecisionSource = decisionSource.reset;

/** All tools of the host; the type checks that none is missing. The user would be asked twice about a missing tool. */
const MAIN_OWNED = {
  workspace_read: true,
  workspace_list: true,
  workspace_search: true,
  cloud_delegate: true,
  spawn_agent: true,
  document_capability: true,
  document_reading: true,
  document_writing: true,
  contract_review: true,
  case_retrospective: true,
  case_prediction: true,
  evidence_organization: true,
  element_indictment: true,
  file_desensitization: true,
  web_search: true,
  kb_search: true,
  legal_retrieval: true,
  case_search: true,
  load_skill: true,
} satisfies Record<HostToolId, true>;

export const MAIN_OWNED_TOOL_IDS: readonly string[] = Object.freeze(Object.keys(MAIN_OWNED));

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
