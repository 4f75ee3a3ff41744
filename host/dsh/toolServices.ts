// Where the loopback proxy finds the services behind the engine's tools. Each service is published here once it
// has been assembled; until then its routes answer that it is unavailable.
import { createSlot } from './sharedSlot.ts';

/** A tool call as the proxy hands it over. */
export interface ToolEndpointRequest {
  /** Whether the bearer check passed; only the case search route lets a failed one through. */
  readonly authOk: boolean;
  readonly body: string;
  /** True once the caller has hung up. */
  isAbandoned?(): boolean;
}

/** The answer, written as it is: an HTTP status and a JSON text. */
export interface ToolEndpointOutcome {
  readonly status: number;
  readonly body: string;
}

/** A service of which the proxy calls one operation. */
export type ToolService<Operation extends string> = Readonly<
  Record<Operation, (request: ToolEndpointRequest) => Promise<ToolEndpointOutcome>>
>;

const slots: { reset(): void }[] = [];

function serviceSlot<Operation extends string>(keeps: 'first' | 'last' = 'first') {
  const slot = createSlot<ToolService<Operation>>(keeps);
  slots.push(slot);
  return {
    /** Gives the service that is in force afterwards. */
    register(service: ToolService<Operation>): ToolService<Operation> {
      slot.register(service);
      return slot.get() ?? service;
    },
    get: slot.get,
  };
}

export const { register: registerSharedWorkspaceToolService, get: getSharedWorkspaceToolService } =
  serviceSlot<'handleWorkspaceRead'>();
export const { register: registerSharedCloudAgentToolService, get: getSharedCloudAgentToolService } =
  serviceSlot<'handleCloudDelegate'>();
export const { register: registerSharedDocumentToolService, get: getSharedDocumentToolService } =
  serviceSlot<'handleDocumentTool'>();
export const { register: registerSharedDocumentReadingService, get: getSharedDocumentReadingService } =
  serviceSlot<'handleDocumentReading'>();
export const { register: registerSharedCaseSearchService, get: getSharedCaseSearchService } =
  serviceSlot<'handleCaseSearch'>();
export const { register: registerSharedLegalRetrievalService, get: getSharedLegalRetrievalService } =
  serviceSlot<'handleLegalRetrieval'>();
export const { register: registerSharedWebSearchService, get: getSharedWebSearchService } =
  serviceSlot<'handleWebSearch'>();
export const { register: registerSharedKbSearchService, get: getSharedKbSearchService } =
  serviceSlot<'handleKbSearch'>();
export const { register: registerSharedSkillToolService, get: getSharedSkillToolService } =
  serviceSlot<'handleSkillLoad'>();
export const { register: registerSharedSpawnAgentToolService, get: getSharedSpawnAgentToolService } =
  serviceSlot<'handleSpawnAgent'>('last');

/** For tests, which must not meet each other's services. */
export function resetSharedToolServices(): void {
  for (const slot of slots) slot.reset();
}
