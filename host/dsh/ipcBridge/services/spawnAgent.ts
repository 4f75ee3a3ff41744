// The tool for background assistants. What they find is shown to, and judged with, the session that they work for.
import { createSpawnAgentToolService } from '../../spawnAgent/service.ts';
import {
  getSharedCloudAgentToolService,
  registerSharedSpawnAgentToolService,
} from '../../tools/toolServices.ts';
import { clearSessionState } from '../turns/clearing.ts';
import { freeSourcesId } from '../turns/shownCitations.ts';
import type { MakeToolService } from './toolAssembly.ts';

export const makeSpawnAgentService: MakeToolService = ({ bridge, ensureSessionTier, showCitations }) => {
  const service = createSpawnAgentToolService({
    sidecarClientProvider: () => bridge.deps.getManager()?.getClient() ?? null,
    ensureSessionTier,
    onNormalizedCitations({ parentSessionId, callId, citations }) {
      bridge.gateInputs.noteCitations(parentSessionId, citations);
      const sourcesId = freeSourcesId(bridge, parentSessionId, `normalized:${callId}`);
      showCitations(parentSessionId, sourcesId, citations);
    },
    // Nobody follows such a session, so no end of its turn is heard elsewhere.
    onSubSessionSettled(subSessionId, hasConcluded) {
      clearSessionState(bridge, 'turnEnd', subSessionId);
      if (!hasConcluded) getSharedCloudAgentToolService()?.noteNothingConcluded(subSessionId);
    },
    logger: bridge.logger,
    clock: bridge.clock,
  });
  registerSharedSpawnAgentToolService(service);
};
