// Creates the services behind the agent's tools. Each function in `TOOL_SERVICES` creates one service and registers it.
import type { DshAccessMode } from '#shared/accessMode.ts';
import { stackOrMessage } from '../../../common/errorText.ts';
import type { DocumentFileWritten } from '../../documentWorker/documentTool.ts';
import type { ApprovalChannel } from '../../permissionBroker/approvalChannel.ts';
import type { PermissionBroker } from '../../permissionBroker/permissionBroker.ts';
import type { Bridge } from '../bridge.ts';
import { makeCloudAgentService } from './cloudAgent.ts';
import { makeDocumentService } from './document.ts';
import { makeDocumentReadingService } from './documentReading.ts';
import {
  makeCaseSearchService,
  makeKbSearchService,
  makeLegalRetrievalService,
  makeSkillToolService,
  makeWebSearchService,
} from './searches.ts';
import { makeSpawnAgentService } from './spawnAgent.ts';
import { makeWorkspaceService } from './workspace.ts';

/** What the cloud agent's service gets from the bridge. The other tool services get a `ToolAssembly`. */
export interface BridgeHooks {
  readonly bridge: Bridge;
  readonly backend: ToolBackend;
  /** Shows the sources beside the answer. Doesn't pass them to the citation gate. */
  showCitations(sessionId: string, taskId: string, citations: readonly unknown[]): void;
}

export interface ToolAssembly extends BridgeHooks {
  readonly broker: PermissionBroker;
  readonly channel: ApprovalChannel;
  /** Null while nobody is signed in. */
  ownerScope(): string | null;
  /**
   * The workspace in which the session's running question was asked. Null if it is unknown and no workspace is open.
   */
  workspaceOf(sessionId: string): string | null;
  /** The access tier under which the session's running prompt was accepted. */
  tierOf(sessionId: string): DshAccessMode;
  /** Tells the page and the local workspace that a tool has written a file. */
  onFileWritten(written: DocumentFileWritten): void;
  /** Brings the engine's own permissions for the session in line with the access tier. */
  ensureSessionTier(sessionId: string): Promise<unknown>;
}

export interface ToolBackend {
  /** Both addresses are empty strings if no backend is configured. */
  readonly baseUrl: string;
  readonly datacenterBaseUrl: string;
  /** Null while nobody is signed in. */
  token(): string | null;
}

export type MakeToolService = (assembly: ToolAssembly) => void;

export const TOOL_SERVICES = {
  workspace: makeWorkspaceService,
  document: makeDocumentService,
  documentReading: makeDocumentReadingService,
  caseSearch: makeCaseSearchService,
  legalRetrieval: makeLegalRetrievalService,
  webSearch: makeWebSearchService,
  kbSearch: makeKbSearchService,
  skill: makeSkillToolService,
  spawnAgent: makeSpawnAgentService,
  /** Created separately by `makeCloudAgent`, because a prompt may need it before the other services exist. */
  cloudAgent: makeCloudAgentService,
} satisfies Record<string, MakeToolService>;

/** Creates all services except the cloud agent's. */
export function makeToolServices(assembly: ToolAssembly): void {
  for (const [name, make] of Object.entries(TOOL_SERVICES))
    if (name !== 'cloudAgent') tryMakeService(name, make, assembly);
}

export function makeCloudAgent(hooks: BridgeHooks): void {
  tryMakeService('cloudAgent', TOOL_SERVICES.cloudAgent, hooks);
}

/** Creates a tool service. If that fails, the tool answers that it is unavailable, and the other tools still work. */
function tryMakeService<Hooks extends BridgeHooks>(
  name: string,
  make: (hooks: Hooks) => void,
  hooks: Hooks,
): void {
  try {
    make(hooks);
  } catch (error) {
    hooks.bridge.logger.error(`tool service ${name} left out: ${stackOrMessage(error)}`);
  }
}
