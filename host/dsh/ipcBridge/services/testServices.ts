// Registers the services for the cloud agent and for sub-agents in tests. They are real services without a connection
// to the cloud or the engine. A test can replace some of their functions.
import { createCloudAgentToolService } from '../../cloudAgent/service.ts';
import { createSpawnAgentToolService } from '../../spawnAgent/service.ts';
import {
  registerSharedCloudAgentToolService,
  registerSharedSpawnAgentToolService,
} from '../../tools/toolServices.ts';

type CloudAgent = Parameters<typeof registerSharedCloudAgentToolService>[0];
type SubAgents = Parameters<typeof registerSharedSpawnAgentToolService>[0];

export function registerTestCloudAgent(overrides: Partial<CloudAgent>): void {
  const service = createCloudAgentToolService({ baseUrl: '', voktTokenProvider: () => null });
  registerSharedCloudAgentToolService({ ...service, ...overrides });
}

export function registerTestSubAgents(overrides: Partial<SubAgents>): void {
  const service = createSpawnAgentToolService({ sidecarClientProvider: () => null });
  registerSharedSpawnAgentToolService({ ...service, ...overrides });
}
